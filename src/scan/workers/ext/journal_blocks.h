// The journal of ext3 and ext4: a ring of transactions, each with whole copies of the metadata blocks that it
// changed. They stay until the ring comes round. All numbers are big-endian.
//
//   every block but a copy   0 magic C0 3B 39 98, 4 type, 8 sequence of its transaction
//   superblock, types 3, 4   12 block size, 20 first block of the ring, 24 sequence, 40 features
//   descriptor, type 1       from 12 on a tag for each copy that follows: 0 block, 7 flags, 8 block's high
//   half

#pragma once

#include "scan/workers/ext/inode_converter.h"

namespace tessaro::ext_scan {

struct sJournalCopy {
    uint64_t block = 0;     // of the volume
    int64_t time = 0;       // its transaction, counted from that of the journal's superblock
    uint32_t index = 0;     // of the journal's block that holds it
    bool isEscaped = false; // it began with the journal's magic, which was taken out
};

class cJournalBlocks {
public:
    // The runs are those of the journal file on the range.
    cJournalBlocks(const cSource &source, cExtentMap runs, uint32_t blockSize);

    // False when this is no journal of such blocks.
    bool ReadSuperblock();
    // Finds the copies; none when this is no journal of such blocks. False when the person asked to stop.
    bool FindCopies(cProgressNotifyTarget &progress);

    // In the order of their blocks, and those of one block in that of their times.
    std::span<const sJournalCopy> GetCopies() const { return copies_; }
    std::span<const sJournalCopy> GetCopiesOf(uint64_t firstBlock, uint64_t endBlock) const;
    // The newest copy that is not newer than the time, or null.
    const sJournalCopy *FindCopy(uint64_t block, int64_t time) const;

    // The buffer takes the first bytes of the copy, at most a block.
    bool Read(const sJournalCopy &copy, std::span<uint8_t> buffer) const;
    // The byte of the range at which a block of the journal lies.
    int64_t PlaceOf(uint32_t index) const { return runs_.MapOffset(uint64_t{index} * blockSize_); }

private:
    std::vector<sJournalCopy> ReadTags(cByteView descriptor, uint32_t index) const;
    uint32_t Next(uint32_t index) const { return index + 1 < blockCount_ ? index + 1 : firstOfRing_; }

    const cSource &source_;
    cExtentMap runs_;
    uint32_t blockSize_;
    uint32_t blockCount_;
    uint32_t firstOfRing_ = 1;
    uint32_t sequence_ = 0;
    uint32_t features_ = 0;
    std::vector<sJournalCopy> copies_;
};

} // namespace tessaro::ext_scan
