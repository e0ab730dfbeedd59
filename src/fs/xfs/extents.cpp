#include "fs/xfs/extents.h"

#include "base/rounding.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr uint16_t kMostLevels = 256;
constexpr uint64_t kLongestLink = 65536;

class cBmapWalk {
public:
    cBmapWalk(uint64_t inode, const sXfsGeometry &geometry, const cXfsBmapSource &source)
        : inode_(inode), geometry_(geometry), source_(source)
    {
    }

    // Any leaf will do: a damaged root may have lost its first child only.
    std::optional<uint64_t> FindFirstLeaf(uint64_t number, uint16_t level) const
    {
        std::optional<sXfsBmapBlock> block = Get(number, level);
        while (block && level > 0) {
            number = block->firstChild;
            block = Get(number, --level);
        }
        for (std::set<uint64_t> visited; block && block->left != kXfsNone; block = Get(number, 0)) {
            number = block->left;
            if (!visited.insert(number).second)
                return std::nullopt;
        }
        return block ? std::optional(number) : std::nullopt;
    }

    std::optional<std::vector<uint8_t>> ReadLeaves(uint64_t number, uint64_t fileEnd) const
    {
        std::vector<uint8_t> records;
        for (std::set<uint64_t> visited; number != kXfsNone;) {
            const std::optional<sXfsBmapBlock> leaf = Get(number, 0);
            if (!leaf || !visited.insert(number).second)
                return std::nullopt;
            records.insert(records.end(), leaf->records.begin(), leaf->records.end());
            const sXfsExtent last =
                UnpackXfsBmbtRecord(leaf->records.Sub(leaf->records.Size() - kXfsExtentSize));
            if (last.fileBlock > (fileEnd - 1) / geometry_.blockSize)
                break;
            number = leaf->right;
        }
        return records;
    }

private:
    std::optional<sXfsBmapBlock> Get(uint64_t number, uint16_t level) const
    {
        const std::optional<int64_t> position = geometry_.PositionOfBlocks(number);
        const std::optional<sXfsBmapBlock> block = position ? source_(*position) : std::nullopt;
        if (!block || block->level != level || (block->owner != 0 && block->owner != inode_) ||
            block->records.Size() >= geometry_.blockSize)
            return std::nullopt;
        return block;
    }

    const uint64_t inode_;
    const sXfsGeometry &geometry_;
    const cXfsBmapSource &source_;
};

} // namespace

sXfsExtent UnpackXfsBmbtRecord(cByteView record)
{
    const uint64_t high = record.U64Be(0);
    const uint64_t low = record.U64Be(8);
    return {.isUnwritten = high >> 63 != 0,
            .fileBlock = high << 1 >> 10,
            .startBlock = (high & 0x1FF) << 43 | low >> 21,
            .blockCount = static_cast<uint32_t>(low & 0x1FFFFF)};
}

std::optional<cByteView> TakeXfsExtents(cByteView fork, uint64_t count)
{
    if (count > fork.Size() / kXfsExtentSize)
        return std::nullopt;
    return fork.Sub(0, count * kXfsExtentSize);
}

std::optional<cExtentMap> MapXfsExtents(cByteView records, const sXfsGeometry &geometry,
                                        std::optional<uint64_t> size, eXfsOverlap overlap)
{
    cExtentMap runs(eGaps::Lost);
    uint64_t end = 0;
    for (uint64_t at = 0; records.Has(at, kXfsExtentSize); at += kXfsExtentSize) {
        const sXfsExtent extent = UnpackXfsBmbtRecord(records.Sub(at));
        const auto position = geometry.PositionOfBlocks(extent.startBlock, extent.blockCount);
        if (extent.blockCount == 0 || !position ||
            extent.fileBlock > cExtentMap::kLongest / geometry.blockSize)
            return std::nullopt;
        const uint64_t offset = extent.fileBlock * geometry.blockSize;
        const uint64_t length = uint64_t{extent.blockCount} * geometry.blockSize;
        if (offset < end && overlap == eXfsOverlap::Fails)
            return std::nullopt;
        if (offset < end)
            runs.TruncateAt(offset);
        else
            runs.InsertRun(end, kSparse, offset - end);

        const auto lost = static_cast<uint64_t>(std::max<int64_t>(-*position, 0));
        if (extent.isUnwritten)
            runs.InsertRun(offset, kSparse, length);
        else if (lost < length)
            runs.InsertRun(offset + lost, std::max<int64_t>(*position, 0), length - lost);
        end = offset + length;
    }
    if (size && *size > end && !runs.InsertRun(end, kSparse, *size - end))
        return std::nullopt;
    runs.TruncateAt(size.value_or(end));
    return runs;
}

// With headers the target comes in pieces, one for each extent: "XSLM", u32 offset, u32 bytes.
std::string ReadXfsRemoteLink(const cExtentMap &runs, uint64_t size, bool hasHeaders, uint32_t blockSize,
                              const cXfsRead &read)
{
    if (size > kLongestLink || runs.GetEnd() > 2 * kLongestLink)
        return {};
    std::vector<uint8_t> stored(runs.GetEnd());
    uint64_t end = 0;
    for (const sExtent &run : runs.GetExtents()) {
        if (run.IsSparse() || run.fileOffset != end ||
            !read(run.volumeOffset, std::span(stored).subspan(end, run.length)))
            return {};
        end = run.End();
    }

    std::string target(hasHeaders ? "" : cByteView(stored).Sub(0, size).Text());
    for (cByteView piece = stored;
         hasHeaders && piece.StartsWith("XSLM") && piece.U32Be(4) == target.size();) {
        const uint64_t length = piece.U32Be(8);
        target += piece.Sub(kXfsRemoteHeader, length).Text();
        piece = piece.Sub(RoundUp(kXfsRemoteHeader + length, blockSize));
    }
    return target.size() == size ? target : std::string();
}

std::optional<sXfsBmapBlock> ReadXfsBmapBlock(cByteView block)
{
    const bool isVersion5 = block.StartsWith("BMA3");
    const uint64_t header = isVersion5 ? 72 : 24;
    const uint16_t level = block.U16Be(4);
    const std::optional<cByteView> records = TakeXfsExtents(block.Sub(header), block.U16Be(6));
    if ((!isVersion5 && !block.StartsWith("BMAP")) || level > kMostLevels || !records || records->IsEmpty())
        return std::nullopt;
    return sXfsBmapBlock{.level = level,
                         .owner = isVersion5 ? block.U64Be(56) : 0,
                         .left = block.U64Be(8),
                         .right = block.U64Be(16),
                         .firstChild = block.U64Be(header + (block.Size() - header) / 16 * 8),
                         .records = level == 0 ? *records : cByteView()};
}

sXfsBmapRoot ReadBmapRoot(const sXfsInode &inode, uint32_t leastInodeSize, uint32_t mostInodeSize)
{
    const cByteView fork = inode.GetDataFork();
    sXfsBmapRoot root{.level = fork.U16Be(0), .candidates = {}};
    if (root.level == 0 || root.level > kMostLevels)
        return root;
    const auto add = [&](uint64_t slot) {
        if (const uint64_t block = fork.U64Be(4 + 8 * slot); block != 0)
            root.candidates.push_back(block);
    };

    if (!inode.HasAttrFork()) {
        for (uint32_t size = leastInodeSize; size <= mostInodeSize; size *= 2)
            add((size - inode.GetCoreSize() - 4) / 16);
        return root;
    }
    const uint64_t slots = (fork.Size() - 4) / 8;
    for (uint64_t slot = slots / 2; slots >= 2 && slot < slots; ++slot)
        add(slot);
    return root;
}

sXfsBmapRoot ReadFreedBmapRoot(cByteView fork)
{
    constexpr uint16_t kDeepestTree = 8;
    sXfsBmapRoot root{.level = fork.U16Be(0), .candidates = {}};
    const uint64_t keys = fork.U16Be(2);
    const bool beginsWithFile = fork.U64Be(4) == 0;
    if (root.level == 0 || root.level > kDeepestTree || keys == 0 || !beginsWithFile)
        return {};
    for (uint64_t at = 4 + 8 * keys; fork.Has(at, 8); at += 8) {
        if (const uint64_t block = fork.U64Be(at); block != 0)
            root.candidates.push_back(block);
    }
    return root;
}

std::optional<std::vector<uint8_t>> WalkBmapTree(const sXfsBmapRoot &root, uint64_t inode, uint64_t fileEnd,
                                                 const sXfsGeometry &geometry, const cXfsBmapSource &source)
{
    const cBmapWalk walk(inode, geometry, source);
    std::set<uint64_t> tried;
    for (const uint64_t candidate : root.candidates) {
        const auto first = walk.FindFirstLeaf(candidate, static_cast<uint16_t>(root.level - 1));
        if (!first || !tried.insert(*first).second)
            continue;
        if (auto records = walk.ReadLeaves(*first, fileEnd))
            return records;
    }
    return std::nullopt;
}

} // namespace tessaro
