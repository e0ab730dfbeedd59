// The arrays that keep copies. A read ends at a block of which no copy can be read.

#pragma once

#include "io/raid/raid_io.h"

namespace tessaro {

// RAID1: every member holds everything.
class cRaid1IO : public cRaidIO {
public:
    // With balance a read begins at the member that has failed least often, otherwise at the first.
    bool OpenWithLayout(const cBaseIoResource &members, bool parallel, bool readOnly, bool balance);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid1; }
    _guardchar<char16_t> Describe() const override;

    int32_t GetPreferredMember() const;

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return GetMemberCount() - 1; }
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    std::vector<sIORequest> ShareAmongMembers(int64_t first, uint8_t *buffer, uint32_t count) const;
    void FinishFromOtherCopies(sIORequest &request);

    std::vector<uint64_t> errors_; // of each member
    bool balances_ = false;
};

// RAID 1E and RAID10: stripes as in RAID0, each of them twice. With three members:
//
//   Offset   0 1 2     Adjacent   0 0 1
//            2 0 1                1 2 2
enum class eMirrorVariant { Offset = 0, Adjacent = 1 };
class cRaid1EIO : public cRaidIO {
public:
    bool OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, eMirrorVariant variant,
                        bool readOnly);

    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eRaidLevel GetRaidLevel() const override { return eRaidLevel::Raid1E; }
    _guardchar<char16_t> Describe() const override;

protected:
    std::optional<int64_t> Measure() override;
    int32_t GetMostMissing() const override { return 1; }
    bool HasSameParameters(const cRaidIO &other) const override;
    sPlace Locate(int64_t block) const override;
    sArrayOffset FindInArray(int32_t member, uint64_t offset) const override;
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    sPlace LocateCopy(int64_t block, int copy) const;

    uint32_t stripe_ = 0;
    eMirrorVariant variant_ = eMirrorVariant::Offset;
};

} // namespace tessaro
