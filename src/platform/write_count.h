// Tells whether a drive is written to while the program works on what it has read from it.

#pragma once

#include <cstdint>

namespace tessaro::platform {

class cDrive;

// How many sectors of 512 bytes were written since the drive was plugged in. While others write to the same
// drive it is known only roughly.
struct sWriteCount {
    int64_t least = 0;
    int64_t most = 0;

    sWriteCount &operator+=(const sWriteCount &other)
    {
        least += other.least;
        most += other.most;
        return *this;
    }
    bool HasGrownSince(const sWriteCount &before) const
    {
        const bool isPluggedInAnew = most < before.least;
        return least > (isPluggedInAnew ? 0 : before.most);
    }
};

// What the system has written to this part of the drive, in bytes, by whatever program. Nothing is known of
// images.
sWriteCount CountWrites(const cDrive &drive, uint64_t start, uint64_t size);

} // namespace tessaro::platform
