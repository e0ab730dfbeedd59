// The log of the program: keeps the last events as lines that a person can read.
//
//   cQRNLSysLog log([](int number) { return section.GetString(number); });
//   InstallEventSink(&log);
//
// Everything may be called on any thread. Events come one at a time, on the thread where they happened.

#pragma once

#include "base/date_time.h"
#include "copyout/log/event_texts.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace tessaro {

struct sLogEntry {
    uint64_t number = 0; // counts the entries of a log from 1 on; none has the number of another
    eSeverity severity = eSeverity::Notice;
    cDateTime time; // local
    _guardchar<char16_t> text;
};

// "09:05:03 2024-01-02"
_guardchar<char16_t> FormatLogTime(const cDateTime &time);
// As it stands in a log file: "[W] 09:05:03 2024-01-02: text", and the end of the line.
_guardchar<char16_t> FormatLogLine(const sLogEntry &entry);

// The most derived class, because a sink is uninstalled before anything of it is gone.
class cQRNLSysLog final : public cEventSink {
public:
    static constexpr size_t kMostEntries = 100'000;

    // Both are called while the log is locked, so that nobody is inside one that was taken away. They may
    // read the log, and must not wait for other threads.
    class cLogUpdateNotifyTarget {
    public:
        virtual ~cLogUpdateNotifyTarget() = default;
        // Null when the log was cleared.
        virtual void OnLogUpdated(const sLogEntry *entry) = 0;
    };
    class cLogFilterTarget {
    public:
        virtual ~cLogFilterTarget() = default;
        // False keeps the event out of the log.
        virtual bool AcceptEvent(const sEvent &event) = 0;
    };

    explicit cQRNLSysLog(cLogTexts texts) : texts_(std::move(texts)) {}
    ~cQRNLSysLog() override { UninstallEventSink(*this); }

    // False, and nothing changes, beyond 1 to kMostEntries.
    bool SetMaxEntries(size_t count);
    size_t GetMaxEntries() const;
    // Less severe events are not even shown to the filter.
    void SetMinLevel(eSeverity severity) { minLevel_ = severity; }
    eSeverity GetMinLevel() const { return minLevel_; }
    // Null for none.
    void SetUpdateNotifyTarget(cLogUpdateNotifyTarget *target);
    void SetFilterTarget(cLogFilterTarget *target);

    void AddEvent(const sEvent &event) override;
    void Clear();

    // What a window that shows the log needs to follow it: the newer entries, the oldest first, and which of
    // those that it has are still kept.
    struct sNews {
        uint64_t firstKept; // greater than every number when none is
        std::vector<sLogEntry> entries;
    };
    sNews GetEntriesAfter(uint64_t number) const;

private:
    const cLogTexts texts_;
    std::atomic<eSeverity> minLevel_ = eSeverity::Notice;

    mutable std::recursive_mutex mutex_; // guards what follows
    std::deque<sLogEntry> entries_;      // the oldest first
    uint64_t lastNumber_ = 0;
    size_t maxEntries_ = 10'000;
    cLogUpdateNotifyTarget *listener_ = nullptr;
    cLogFilterTarget *filter_ = nullptr;
};

} // namespace tessaro
