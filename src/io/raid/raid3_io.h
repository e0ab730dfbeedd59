// RAID3: stripes of a few bytes, so that every block is spread over the members. The last one holds parity.

#pragma once

#include "io/raid/member_band.h"

namespace tessaro {

class cRaid3IO : public cRaidIO {
public:
    // A unit is a power of two, up to 256.
    bool OpenWithLayout(const cBaseIoResource &members, uint32_t unitBytes, bool parallel, bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid3; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return 1; }
    bool HasSameParameters(const cRaidIO &other) const override;
    // The block of the members that holds all of it, on the one with its first byte.
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    uint32_t GetDataMembers() const { return static_cast<uint32_t>(GetMemberCount() - 1); }
    void LoadDataMembers(uint32_t from, uint32_t count);
    bool Gather(uint32_t block, uint8_t *to) const;

    uint32_t unitBytes_ = 0;
    cMemberBand band_;
};

} // namespace tessaro
