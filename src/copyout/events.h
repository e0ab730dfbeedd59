// What copying tells the log, and the events of long activities that a person started.

#pragma once

#include "base/events.h"

#include <string_view>

namespace tessaro {

struct sActivityEvent : sEvent {
    enum class eActivity { StorageScan = 0, FileCopying = 1 };
    enum class eState {
        Started = 0,
        Finished = 1,
        Paused = 2,
        Resumed = 3,
        Interrupted = 4,
        AsksAboutConflict = 5,
        AsksAboutFailure = 6,
    };

    sActivityEvent(eSeverity howBad, eActivity activity, eState newState)
        : sEvent(howBad, eEventCategory::Activities, static_cast<int>(activity)), state(newState)
    {
    }
    eState state;
};

inline void LogCopying(sActivityEvent::eState state)
{
    using enum sActivityEvent::eState;
    const eSeverity severity = state == AsksAboutConflict || state == AsksAboutFailure ? eSeverity::Error
                               : state == Paused || state == Interrupted               ? eSeverity::Warning
                                                                                       : eSeverity::Notice;
    DispatchGlobalEvent(sActivityEvent(severity, sActivityEvent::eActivity::FileCopying, state));
}

// A file or folder arrived, but something of it did not.
struct sCopyEvent : sEvent {
    static constexpr int kStreamLost = 2;     // a named stream or an extended attribute
    static constexpr int kStillEncrypted = 3; // the file holds its encrypted data and their keys

    sCopyEvent(int number, std::u16string_view where, std::u16string_view name = {})
        : sEvent(eSeverity::Warning, eEventCategory::Activities, number), path(where), stream(name)
    {
    }
    std::u16string_view path;
    std::u16string_view stream;
};

} // namespace tessaro
