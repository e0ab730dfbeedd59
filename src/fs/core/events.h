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
    static constexpr int kLacksLastChanges = 5; // they wait in its log

    sFileSystemEvent(eSeverity howBad, int number, const cVFS &about)
        : sEvent(howBad, eEventCategory::FileSystems, number), fileSystem(about)
    {
    }
    const cVFS &fileSystem;
};

// The volume was recognised and does not mount. Only its type and its record may be asked for.
struct sMetadataLost : sFileSystemEvent {
    static constexpr int kCode = 3;

    sMetadataLost(const cVFS &about, int64_t seenAt)
        : sFileSystemEvent(eSeverity::Error, kCode, about), offset(seenAt)
    {
    }
    int64_t offset; // of the metadata; -1 when that has no answer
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
