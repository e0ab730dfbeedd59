// What file systems tell the log.

#pragma once

#include "base/events.h"

#include <cstdint>

namespace tessaro {

class cVFS;
struct cFSObject;

struct sFileSystemEvent : sEvent {
    static constexpr int kDetected = 1;
    static constexpr int kDetectedByBackup = 2; // its first metadata was lost

    sFileSystemEvent(eSeverity howBad, int number, const cVFS &about)
        : sEvent(howBad, eEventCategory::FileSystems, number), fileSystem(about)
    {
    }
    const cVFS &fileSystem;
};

struct sFolderDamaged : sFileSystemEvent {
    static constexpr int kCode = 4;

    sFolderDamaged(const cVFS &about, const cFSObject &damaged, int64_t seenAt)
        : sFileSystemEvent(eSeverity::Error, kCode, about), folder(damaged), offset(seenAt)
    {
    }
    const cFSObject &folder;
    int64_t offset; // the byte where the reader saw the damage; -1 when that has no answer
};

} // namespace tessaro
