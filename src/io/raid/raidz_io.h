// A RAID-Z set of ZFS. Its space is cut into units as that of RAID0, but holds parity too. That stands in no
// rows: each block of the pool begins with its own, and then has its data in columns. So only who knows a
// block's start and size can read it. Five members, one parity, blocks of 6 and 3 units:
//
//   Pa  a0  a2  a4  a5
//   Pa  a1  a3  Pb  b0
//   b1  b2
//
// ReadBlocks delivers the space as it lies there, parity included.

#pragma once

#include "io/raid/stripe_io.h"

namespace tessaro {

class cRaidZIO : public cRaid0IO {
public:
    // Every vdev begins with 4 MiB of labels. The members are given without them.
    static constexpr int64_t kLabelBlocks = 8192;

    bool OpenWithLayout(const cBaseIoResource &members, uint32_t unitBlocks, uint32_t parityColumns);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::RaidZ; }
    _guardchar<char16_t> Describe() const override;

    // The data of a whole block of the pool, at most 1 MiB; its start counts from that of the vdev, labels
    // included. As many columns may be unreadable as there are parities.
    bool ReadRaidZData(uint8_t *buffer, uint32_t count, int64_t block);

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return static_cast<int32_t>(parity_); }
    bool HasSameParameters(const cRaidIO &other) const override;

private:
    std::vector<sIORequest> LayOutColumns(int64_t first, uint32_t count) const;
    bool RebuildLostColumns(std::span<const sIORequest> parities, std::span<const sIORequest> data);

    uint32_t parity_ = 0;
};

} // namespace tessaro
