// RAID0: the array is cut into stripes, which go to the members in turn.

#pragma once

#include "io/raid/raid_io.h"

namespace tessaro {

class cRaid0IO : public cRaidIO {
public:
    bool OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool parallel, bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid0; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    bool HasSameParameters(const cRaidIO &other) const override;
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

    uint32_t stripe_ = 0;
};

} // namespace tessaro
