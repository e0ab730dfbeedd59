#include "scan/workers/ext/journal_blocks.h"

#include <algorithm>
#include <map>

namespace tessaro::ext_scan {
namespace {

constexpr std::array<uint8_t, 4> kMagic = {0xC0, 0x3B, 0x39, 0x98};
constexpr uint32_t kDescriptorType = 1;

constexpr uint32_t kWideBlockNumbers = 0x2;
constexpr uint32_t kChecksums2 = 0x8;
constexpr uint32_t kChecksums3 = 0x10;

constexpr uint8_t kTagEscaped = 0x1;
constexpr uint8_t kTagWithoutUuid = 0x2;
constexpr uint8_t kTagLast = 0x8;

bool HasMagic(cByteView block) { return block.Sub(0, kMagic.size()) == cByteView(kMagic); }

std::pair<uint64_t, int64_t> OrderOf(const sJournalCopy &copy) { return {copy.block, copy.time}; }

} // namespace

cJournalBlocks::cJournalBlocks(const cSource &source, cExtentMap runs, uint32_t blockSize)
    : source_(source), runs_(std::move(runs)), blockSize_(blockSize),
      blockCount_(static_cast<uint32_t>(
          std::min<uint64_t>(std::min(runs_.GetEnd(), source.GetSize()) / blockSize, UINT32_MAX)))
{
}

bool cJournalBlocks::ReadSuperblock()
{
    std::array<uint8_t, kBlockSize> bytes{};
    const cByteView superblock(bytes);
    if (!source_.Read(PlaceOf(0), bytes) || !HasMagic(superblock) ||
        (superblock.U32Be(4) != 3 && superblock.U32Be(4) != 4) || superblock.U32Be(12) != blockSize_)
        return false;
    firstOfRing_ = std::max(superblock.U32Be(20), 1u);
    if (superblock.U32Be(16) > firstOfRing_)
        blockCount_ = std::min(blockCount_, superblock.U32Be(16));
    sequence_ = superblock.U32Be(24);
    features_ = superblock.U32Be(40);
    return firstOfRing_ < blockCount_;
}

std::vector<sJournalCopy> cJournalBlocks::ReadTags(cByteView descriptor, uint32_t index) const
{
    const bool isWide = (features_ & kWideBlockNumbers) != 0;
    const uint32_t tagSize =
        features_ & kChecksums3 ? 16 : 8 + (isWide ? 4 : 0) + (features_ & kChecksums2 ? 2 : 0);
    const uint32_t tail = features_ & (kChecksums2 | kChecksums3) ? 4 : 0;
    const auto time = static_cast<int32_t>(descriptor.U32Be(8) - sequence_);

    std::vector<sJournalCopy> copies;
    for (cByteView tag = descriptor.Sub(12, blockSize_ - 12 - tail); tag.Has(0, tagSize);) {
        const uint8_t flags = tag.U8(7);
        index = Next(index);
        copies.push_back({(isWide ? uint64_t{tag.U32Be(8)} << 32 : 0) | tag.U32Be(0), time, index,
                          (flags & kTagEscaped) != 0});
        if (flags & kTagLast)
            break;
        tag = tag.Sub(tagSize + (flags & kTagWithoutUuid ? 0 : 16));
    }
    return copies;
}

bool cJournalBlocks::FindCopies(cProgressNotifyTarget &progress)
{
    if (!ReadSuperblock())
        return true;

    // The copies of a descriptor count once the next block with the magic is one of the same transaction, and
    // stands right behind them. Else they were never written, or something newer lies on them.
    std::vector<sJournalCopy> open;
    std::vector<uint8_t> bytes(blockSize_);
    const cByteView block(bytes);
    // The last transaction may go on at the start of the ring.
    for (uint64_t step = 0, index = firstOfRing_;
         step < blockCount_ - firstOfRing_ || (!open.empty() && step < 2 * uint64_t{blockCount_});
         ++step, index = Next(static_cast<uint32_t>(index))) {
        if (!progress.ReportPercent(std::min(100.0, 100.0 * static_cast<double>(step) / blockCount_)))
            return false;
        const int64_t place = PlaceOf(static_cast<uint32_t>(index));
        if (!source_.Read(place, std::span(bytes).first(12)) || !HasMagic(block))
            continue;
        if (!open.empty() && Next(open.back().index) == index &&
            static_cast<int32_t>(block.U32Be(8) - sequence_) == open.back().time)
            copies_.insert(copies_.end(), open.begin(), open.end());
        open.clear();
        if (step < blockCount_ - firstOfRing_ && block.U32Be(4) == kDescriptorType &&
            source_.Read(place, bytes))
            open = ReadTags(block, static_cast<uint32_t>(index));
    }
    std::ranges::sort(copies_, {}, OrderOf);
    return true;
}

std::span<const sJournalCopy> cJournalBlocks::GetCopiesOf(uint64_t firstBlock, uint64_t endBlock) const
{
    return {std::ranges::lower_bound(copies_, firstBlock, {}, &sJournalCopy::block),
            std::ranges::lower_bound(copies_, endBlock, {}, &sJournalCopy::block)};
}

const sJournalCopy *cJournalBlocks::FindCopy(uint64_t block, int64_t time) const
{
    const auto next = std::ranges::upper_bound(copies_, std::pair(block, time), {}, OrderOf);
    return next != copies_.begin() && std::prev(next)->block == block ? &*std::prev(next) : nullptr;
}

bool cJournalBlocks::Read(const sJournalCopy &copy, std::span<uint8_t> buffer) const
{
    if (buffer.size() > blockSize_ || !source_.Read(PlaceOf(copy.index), buffer))
        return false;
    if (copy.isEscaped)
        std::copy_n(kMagic.begin(), std::min(kMagic.size(), buffer.size()), buffer.begin());
    return true;
}

} // namespace tessaro::ext_scan
