// The address space of a Btrfs volume as its files see it: of data that is stored more than once, each sector
// comes from a copy that has the right checksum. So the mirror of a disk that was away for a while, and has
// old data, is as good as any other.
//
//   checksum item   one for each sector from the address on that is the offset of its key
//
// A sector without a right copy, or without a checksum (`nodatacow`), is read as from a single disk: the
// first that was not found to be out of date.

#pragma once

#include "fs/btrfs/trees.h"

namespace tessaro {

class cBtrfsDataIO : public cBaseIO {
public:
    cBtrfsDataIO(const cBtrfsSuperblock &superblock, std::shared_ptr<cBtrfsLogicalIO> logical);

    const cBtrfsLogicalIO &GetLogical() const { return *logical_; }

    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    bool IsGone() const override { return logical_->IsGone(); }
    int64_t GetBlockCount() const override { return logical_->GetBlockCount(); }
    eIOKind GetIOKind() const override { return eIOKind::MappedStorage; }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    // Of the sectors from an address on; empty where there is none.
    std::vector<std::string> FindChecksums(uint64_t address, size_t sectors);
    // From the first copy that has the right sector at the address, as far as it is right. Empty when none
    // has.
    std::vector<uint8_t> ReadRightSectors(uint64_t address, size_t sectors);

    cBtrfsSuperblock superblock_;
    std::shared_ptr<cBtrfsLogicalIO> logical_;
    cBtrfsTrees trees_;
    std::optional<sBtrfsPointer> checksumTree_; // looked for when it is needed first
};

} // namespace tessaro
