#include "storage/tree_builder.h"

#include "storage/parsers/gpt.h"
#include "storage/parsers/mbr.h"
#include "storage/parsers/snap.h"
#include "storage/volume_signs.h"

#include <optional>
#include <vector>

namespace tessaro {
namespace {

constexpr int kMostLevels = 16;

// On a whole storage, and inside of what a parser found.
constexpr const sPartFormat *kStorageFormats[] = {&kMbrFormat, &kGptFormat, &kSnapFormat};
constexpr const sPartFormat *kNestedFormats[] = {&kGptFormat, &kMbrFormat};

bool DetectSwapSpace(const sPartStart &start)
{
    if (!start.blocks.Sub(4086).StartsWith("SWAPSPACE2"))
        return false;
    start.item.record.SetExtension(std::make_unique<cSWAPIndicator>());
    return true;
}

bool DetectDroboVolume(const sPartStart &start)
{
    if (start.blocks.U32(0) != 0xFEEDBEEF || start.blocks.U32(92) != 0xDEADC01D)
        return false;
    uint8_t second[kBlockSize] = {};
    start.GetIO().ReadBlocksAt(static_cast<int64_t>(start.item.record.GetFirstBlock() + 1152), second, 1);
    if (!cByteView(second).StartsWith("RMMD"))
        return false;
    start.item.record.SetExtension(std::make_unique<cDroboIndicator>());
    return true;
}

// Volumes that are no table of partitions, and say so at their start.
constexpr bool (*kVolumeMetadata[])(const sPartStart &start) = {DetectSwapSpace, DetectDroboVolume};

bool RecogniseVolumeMetadata(const sPartStart &start)
{
    for (const auto recognise : kVolumeMetadata)
        if (recognise(start))
            return true;
    return false;
}

// Nothing when no block could be read at all.
std::optional<std::vector<uint8_t>> ReadStart(const cPartTreeItem &item)
{
    std::vector<uint8_t> blocks(sPartStart::kBlocks * kBlockSize);
    bool isAnyRead = false;
    for (uint32_t at = 0; at < sPartStart::kBlocks;) {
        const uint32_t read =
            item.record.GetIO()->ReadBlocksAt(static_cast<int64_t>(item.record.GetFirstBlock() + at),
                                              &blocks[at * kBlockSize], sPartStart::kBlocks - at);
        isAnyRead = isAnyRead || read > 0;
        at += read + 1;
    }
    return isAnyRead ? std::optional(std::move(blocks)) : std::nullopt;
}

// Whether the item may be looked into: it stands neither too deep nor for the same blocks as one above it.
bool IsNewGround(const cPartTreeItem &item)
{
    int levels = 0;
    for (const cPartTreeItem *above = item.GetParent(); above; above = above->GetParent()) {
        if (++levels >= kMostLevels || (above->record.GetIO() == item.record.GetIO() &&
                                        above->record.GetFirstBlock() == item.record.GetFirstBlock() &&
                                        above->record.GetBlockCount() == item.record.GetBlockCount()))
            return false;
    }
    return true;
}

std::optional<uint64_t> FsSizeAtSector(cBaseIO &io, uint64_t sector)
{
    const auto blocks = static_cast<uint64_t>(io.GetBlockCount());
    uint8_t start[8 * kBlockSize];
    if (sector >= blocks || io.ReadBlocksAt(static_cast<int64_t>(sector), start, 8) < 8)
        return std::nullopt;
    return FsSizeFromBootSector(start, blocks - sector, sector);
}

struct sFoundVolume {
    uint64_t firstSector;
    uint64_t sectorCount;
};
std::optional<sFoundVolume> FindVolumeBehind(cBaseIO &io, uint64_t sector,
                                             std::initializer_list<uint32_t> distances)
{
    for (const uint32_t distance : distances)
        if (const auto size = FsSizeAtSector(io, sector + distance))
            return sFoundVolume{sector + distance, *size};
    return std::nullopt;
}

} // namespace

bool cPartTreeBuilder::BuildPartitionTree(cBaseIO &io)
{
    if (!CreatePartTreeRoot(tree_, io))
        return false;
    cPartTreeItem &root = *tree_.GetItems().front();
    const auto blocks = ReadStart(root);
    if (!blocks)
        return false;

    const sPartStart start{root, *blocks};
    for (const sPartFormat *format : kStorageFormats) {
        if (format->recognise(start)) {
            root.record.SetExtension(std::make_unique<cPartParser>(format->id));
            return format->parse(start, *this);
        }
    }
    return RecogniseVolumeMetadata(start) ||
           FsSizeFromBootSector(start.blocks.Sub(0, 8 * kBlockSize), root.record.GetBlockCount() + 8, 0) ||
           SearchDeletedPartitions(root);
}

bool cPartTreeBuilder::BuildNestedContents(cPartTreeItem &item, bool allowMbr)
{
    if (!IsNewGround(item))
        return false;
    const auto blocks = ReadStart(item);
    if (!blocks)
        return false;

    const sPartStart start{item, *blocks};
    for (const sPartFormat *format : kNestedFormats) {
        if ((allowMbr || format->id != ePartParser::Mbr) && format->recognise(start)) {
            item.record.SetExtension(std::make_unique<cPartParser>(format->id));
            return format->parse(start, *this);
        }
    }
    return RecogniseVolumeMetadata(start);
}

cPartTreeItem *cPartTreeBuilder::AddChild(cPartTreeItem &parent, uint64_t firstBlock, uint64_t blockCount,
                                          uint16_t type)
{
    if (itemsLeft_ <= 0)
        return nullptr;
    cPartTreeItem *child = AddPartTreeChild(tree_, &parent, firstBlock, blockCount);
    if (child) {
        --itemsLeft_;
        child->record.SetType(type);
    }
    return child;
}

// The table is gone, but partitioning tools put partitions at few places: behind the start of the disk, and
// behind each other.
bool cPartTreeBuilder::SearchDeletedPartitions(cPartTreeItem &root)
{
    cBaseIO &io = *root.record.GetIO();
    if (io.GetIOKind() == eIOKind::LogicalVolume)
        return false;

    auto volume = FindVolumeBehind(io, 0, {2048, 63, 40, 34, 32768, 239616, 409640, 1052672, 264192});
    if (!volume)
        return false;
    while (volume) {
        cPartTreeItem *item = AddChild(root, volume->firstSector, volume->sectorCount, 0);
        if (!item)
            break;
        item->record.SetExtension(std::make_unique<cDeletedPartIndication>());

        const uint64_t next = volume->firstSector + volume->sectorCount;
        const uint64_t aligned = (next + 2047) / 2048 * 2048;
        volume = FindVolumeBehind(io, next, {0, 2048, 32768, 262144});
        if (!volume && aligned != next)
            volume = FindVolumeBehind(io, aligned, {0, 2048, 32768, 262144});
    }
    return true;
}

} // namespace tessaro
