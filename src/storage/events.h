// What the list of storages tells the log.

#pragma once

#include "base/events.h"
#include "io/base_io.h"

namespace tessaro {

struct sStorageEvent : sEvent {
    static constexpr int kRescanStarted = 0;
    static constexpr int kRescanFinished = 1;
    static constexpr int kAdded = 2;
    static constexpr int kCannotEnumerate = 3;
    static constexpr int kCannotOpen = 4;
    static constexpr int kOpenRefused = 5; // the system's reason, before kCannotOpen
    static constexpr int kCannotRead = 6;
    static constexpr int kRemoved = 7;

    sStorageEvent(eSeverity howBad, int number, const cBaseIO *about = nullptr, std::u16string_view path = {})
        : sEvent(howBad, eEventCategory::Storages, number), storage(about), device(path)
    {
    }
    const cBaseIO *storage;      // that was added or removed
    _guardchar<char16_t> device; // that cannot be opened or read
    int error = 0;               // of kOpenRefused
};

} // namespace tessaro
