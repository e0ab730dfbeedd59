// RAID0: the array is cut into stripes, which go to the members in turn. Where the shorter members end, the
// array either ends too, or its stripes go on over the longer ones:
//
//   0 1 2
//   3 4 5
//   6   7

#pragma once

#include "io/raid/raid_io.h"

namespace tessaro {

enum class eLongerMembers {
    Unused,
    InTurn,         // the first of those that are left begins anew
    InTurnFromZero, // the stripe's number in the whole array tells whose turn it is
};

class cRaid0IO : public cRaidIO {
public:
    bool OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool parallel, bool readOnly,
                        eLongerMembers longer = eLongerMembers::Unused);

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

private:
    // A run of rows over the same members.
    struct sZone {
        int64_t firstStripe; // of the array
        int64_t firstRow;    // of the members
        std::vector<int32_t> members;
    };

    int64_t FirstTurn(const sZone &zone) const;

    std::vector<sZone> zones_;
    eLongerMembers longer_ = eLongerMembers::Unused;
};

} // namespace tessaro
