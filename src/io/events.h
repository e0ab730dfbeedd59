// What devices tell the log.

#pragma once

#include "base/events.h"
#include "io/base_io.h"

#include <cstdint>

namespace tessaro {

// Whose error numbers an event carries: the operating system's, ASC * 256 + ASCQ, or status * 256 + error.
enum class eIOProtocol { System = 0, Scsi = 1, Ata = 2 };

struct sIOEvent : sEvent {
    sIOEvent(eSeverity howBad, int number, const cBaseIO &about)
        : sEvent(howBad, eEventCategory::IO, number), device(about)
    {
    }
    const cBaseIO &device;
};

// One for each run of unreadable blocks, when its first one is met.
struct sReadFailed : sIOEvent {
    static constexpr int kCode = 1;
    static constexpr int kLost = -1;       // an error of Scsi: the device answers no more
    static constexpr int kFoundAgain = -2; // and answers again

    sReadFailed(const cBaseIO &about, int64_t at, eIOProtocol whose, int number)
        : sIOEvent(eSeverity::Error, kCode, about), block(at), protocol(whose), error(number)
    {
    }
    int64_t block;
    eIOProtocol protocol;
    int error;
};

// The device gave less than was asked and named no bad block.
struct sPartialRead : sIOEvent {
    static constexpr int kCode = 2;

    sPartialRead(const cBaseIO &about, int64_t at, uint32_t wanted, uint32_t got, eIOProtocol whose,
                 int number)
        : sIOEvent(eSeverity::Warning, kCode, about), block(at), asked(wanted), delivered(got),
          protocol(whose), error(number)
    {
    }
    int64_t block;
    uint32_t asked;
    uint32_t delivered;
    eIOProtocol protocol;
    int error;
};

struct sWriteFailed : sIOEvent {
    static constexpr int kCode = 3;

    sWriteFailed(const cBaseIO &about, int64_t at, eIOProtocol whose, int number)
        : sIOEvent(eSeverity::Error, kCode, about), block(at), protocol(whose), error(number)
    {
    }
    int64_t block;
    eIOProtocol protocol;
    int error;
};

// Sectors that are no multiple of 512 bytes.
struct sOddSectorSize : sIOEvent {
    static constexpr int kCode = 4;

    sOddSectorSize(const cBaseIO &about, uint32_t bytes)
        : sIOEvent(eSeverity::Warning, kCode, about), sectorSize(bytes)
    {
    }
    uint32_t sectorSize;
};

struct sResizeFailed : sIOEvent {
    static constexpr int kCode = 5;

    sResizeFailed(const cBaseIO &about, int64_t wantedBlocks, int number)
        : sIOEvent(eSeverity::Error, kCode, about), blockCount(wantedBlocks), error(number)
    {
    }
    int64_t blockCount;
    int error; // the operating system's
};

// A scan asked only for some blocks of an area, and could read none of them.
struct sPassedOver : sIOEvent {
    static constexpr int kCode = 6;

    sPassedOver(const cBaseIO &about, int64_t firstBlock, int64_t blocks)
        : sIOEvent(eSeverity::Warning, kCode, about), first(firstBlock), count(blocks)
    {
    }
    int64_t first;
    int64_t count;
};

// These blocks are missing in an image: ddrescue could not read them. That the disk is failing is known by
// now.
struct sNotRescued : sIOEvent {
    static constexpr int kCode = 8;

    sNotRescued(const cBaseIO &about, int64_t firstBlock, int64_t blocks)
        : sIOEvent(eSeverity::Warning, kCode, about), first(firstBlock), count(blocks)
    {
    }
    int64_t first;
    int64_t count;
};

// The map of ddrescue that lies beside an image is that of another one.
struct sRescueMapRefused : sIOEvent {
    static constexpr int kCode = 7;

    explicit sRescueMapRefused(const cBaseIO &about) : sIOEvent(eSeverity::Warning, kCode, about) {}
};

} // namespace tessaro
