// What stands for a device that is missing: a member of an array that was not found. It has no end, reads as
// zeros, and tells in the read map that none of them is data.

#pragma once

#include "io/base_io.h"

namespace tessaro {

class cDummyIO : public cBaseIO {
public:
    cDummyIO();

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cDummyIO>(*this); }
    bool IsSameSource(const cBaseIO &other) const override { return other.GetIOKind() == eIOKind::NoDevice; }
    int64_t GetBlockCount() const override { return kEndless; }
    int64_t GetByteSize() const override { return kEndless; }
    eIOKind GetIOKind() const override { return eIOKind::NoDevice; }
    eResourceKind GetResourceKind() const override { return eResourceKind::Placeholder; }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
};

} // namespace tessaro
