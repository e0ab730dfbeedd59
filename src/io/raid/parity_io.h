// What RAID5 and RAID6 have in common. A row is one stripe of every member; one or two neighbours in it hold
// parity, the others data. Four members with one parity:
//
//   LeftSymmetric    LeftAsymmetric    RightSymmetric    RightAsymmetric
//   0 1 2 P          0 1 2 P           P 0 1 2           P 0 1 2
//   4 5 P 3          3 4 P 5           5 P 3 4           3 P 4 5

#pragma once

#include "io/raid/member_band.h"

namespace tessaro {

enum class eParityLayout {
    LeftSymmetric = 0,
    LeftAsymmetric = 1,
    RightSymmetric = 2,
    RightAsymmetric = 3,
    ParityLast = 4, // RAID4
    LeftByTwo = 5,  // symmetric
    RightByTwo = 6, // asymmetric; RAID6 only
};

struct sParityLayout {
    eParityLayout kind = eParityLayout::LeftSymmetric;
    uint32_t stripeBlocks = 0;
    uint32_t parityDelay = 1;   // rows that keep the parity in one place
    int32_t rotationOffset = 0; // where in the rotation the first row stands

    bool operator==(const sParityLayout &) const = default;
};

class cParityRaidIO : public cRaidIO {
protected:
    explicit cParityRaidIO(int32_t parityCount) : parityCount_(parityCount) {}

    // The member with the row's first parity, before it is taken modulo their number.
    virtual int64_t PlaceParity(int64_t step) const = 0;
    virtual sParityEquations GetEquations(int64_t row) const = 0;

    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return parityCount_; }
    bool HasSameParameters(const cRaidIO &other) const override;
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

    int32_t WrapMember(int64_t member) const;
    int32_t GetParityMember(int64_t row) const;
    int32_t GetDataMember(int64_t row, int32_t position) const;

    sParityLayout layout_;

private:
    std::vector<cMemberBand::sRange> MoveBandTo(int64_t first, uint32_t count);

    int32_t parityCount_;
    cMemberBand band_;
};

// RAID5, and RAID4.
class cRaid5IO : public cParityRaidIO {
public:
    cRaid5IO() : cParityRaidIO(1) {}
    bool OpenWithLayout(const cBaseIoResource &members, const sParityLayout &layout, bool parallel,
                        bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid5; }
    _guardchar<char16_t> Describe() const override;
    uint32_t SetTransferLimit(uint32_t blocks) override;

protected:
    int64_t PlaceParity(int64_t step) const override;
    sParityEquations GetEquations(int64_t row) const override;
};

} // namespace tessaro
