// By what a drive is known again that was unplugged and has come back: a few pieces of what was read from it
// before, from all over. Its model and serial number do not tell enough: a dock gives its own for every disk
// that is put into it, and sticks and cards of one make often have none.

#pragma once

#include "platform/files.h"

#include <cstdint>
#include <mutex>
#include <random>
#include <span>
#include <vector>

namespace tessaro::platform {

class cFingerprint {
public:
    // For everything that is read.
    void Note(uint64_t offset, std::span<const uint8_t> read);
    // Whether the drive still has what was noted. A few changes are let pass, for many systems mount a drive
    // when it is plugged in, and mark the volumes as being in use.
    bool Fits(const cFile &drive) const;

private:
    struct sPiece {
        uint64_t offset;
        std::vector<uint8_t> bytes;
    };

    mutable std::mutex mutex_;
    std::vector<sPiece> pieces_;
    uint64_t noted_ = 0;
    std::minstd_rand random_;
};

} // namespace tessaro::platform
