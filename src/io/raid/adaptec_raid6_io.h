// Adaptec's RAID6, which survives two members with XOR alone. Every member is cut into groups of some data
// stripes and one of parity; the array is the data of the first group of each member, then that of the
// second. Each data stripe goes into the parities of two other members.

#pragma once

#include "io/raid/member_band.h"

namespace tessaro {

class cRaid6AIO : public cRaidIO {
public:
    // With 4 to 16 members. Which stripes a parity covers is known for 4 to 8 and for 14; with the other
    // numbers nothing is rebuilt.
    bool OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::AdaptecRaid6; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return 2; }
    bool HasSameParameters(const cRaidIO &other) const override;
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    // Of one member's part of a group.
    uint32_t GetDataStripes() const;
    uint32_t GetDataBlocks() const { return GetDataStripes() * stripe_; }
    uint32_t GetGroupBlocks() const { return GetDataBlocks() + stripe_; }

    void RebuildGroup(cMemberBand::eEffort effort);

    uint32_t stripe_ = 0;
    cMemberBand band_;
};

} // namespace tessaro
