// What an image knows of each of its sectors beside the data: one byte, its state.

#pragma once

#include "io/base_io.h"

namespace tessaro {

// Any other value may be stored too.
enum eSectorState : uint8_t { kSectorUnknown, kSectorWritten, kSectorUnreadable, kSectorHoldsData };

// Counts are cut at the end of the image, and before what cannot be read or written.
class cIODefectsProvider : public cXInterface {
public:
    virtual bool HasStateMap() const { return true; }
    virtual uint32_t GetStateUnitSize() const = 0;
    virtual size_t GetSectorStates(uint64_t first, std::span<uint8_t> states) = 0;

    // Unknown after any failure.
    uint8_t GetSectorState(uint64_t sector)
    {
        uint8_t state = kSectorUnknown;
        GetSectorStates(sector, {&state, 1});
        return state;
    }
};

class cIODefectsWriter : public cXInterface {
public:
    virtual uint32_t GetStateUnitSize() const = 0;
    virtual size_t SetSectorStates(uint64_t first, size_t count, uint8_t state) = 0;
    virtual size_t WriteSectorStates(uint64_t first, cByteView states) = 0;

    bool SetSectorState(uint64_t sector, uint8_t state) { return SetSectorStates(sector, 1, state) == 1; }
};

} // namespace tessaro
