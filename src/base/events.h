// What happens in the program, told to whoever keeps the log.
//
// Each folder derives the records of its own events from sEvent, with what the log's line about them needs.
// An event is told while it happens: the sink reads the record and keeps nothing of it.

#pragma once

#include "base/text/text.h"

#include <cstdint>
#include <memory>

namespace tessaro {

enum class eSeverity { Notice, Warning, Error, Critical };
enum class eEventCategory { Software = 1, IO, FileSystems, Storages, Activities };

struct sEvent {
    sEvent(eSeverity howBad, eEventCategory about, int number)
        : severity(howBad), category(about), code(number)
    {
    }
    virtual ~sEvent() = default;

    eSeverity severity;
    eEventCategory category;
    int code; // names the message within its category
};

// A message that is already a text: code 0, in any category.
struct sTextEvent : sEvent {
    sTextEvent(eSeverity howBad, eEventCategory about, _guardchar<char16_t> message)
        : sEvent(howBad, about, 0), text(std::move(message))
    {
    }
    _guardchar<char16_t> text;
};

// Something threw, and GuardedCall stopped it there.
struct sCaughtException : sEvent {
    static constexpr int kInCall = 3;
    static constexpr int kInJob = 4;

    enum class eFault : uint32_t { NotThrown, FailedCheck, NoMemory, OfLibrary, Unknown };

    sCaughtException(int where, std::string message)
        : sEvent(eSeverity::Critical, eEventCategory::Software, where), what(std::move(message))
    {
    }
    std::string what;
    eFault fault = eFault::NotThrown;
    uint64_t address = 0; // of the guard; the stack above it is unwound by then
};

class cEventSink {
public:
    virtual ~cEventSink() = default;
    // On whatever thread the event happened, one event at a time. May dispatch events itself.
    virtual void AddEvent(const sEvent &event) = 0;
};

// Installs the sink of the program, or none. When this returns, no thread is inside the previous one.
void InstallEventSink(cEventSink *sink);
// The same, when it is this one that is installed: the last thing before a sink is destroyed.
void UninstallEventSink(const cEventSink &sink);

// While it lives, nobody hears of what happens on its thread: something is only tried.
class cUnheardEvents {
public:
    cUnheardEvents();
    ~cUnheardEvents();
    cUnheardEvents(const cUnheardEvents &) = delete;
    cUnheardEvents &operator=(const cUnheardEvents &) = delete;

private:
    const bool wereHeard_;
};

// Tells the installed sink; nobody, when there is none.
void DispatchGlobalEvent(const sEvent &event);

} // namespace tessaro
