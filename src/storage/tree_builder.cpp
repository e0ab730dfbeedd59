#include "storage/tree_builder.h"

#include "base/rounding.h"
#include "storage/parsers/encrypted/bitlocker.h"
#include "storage/parsers/formats.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/parsers/raid/linux_md.h"
#include "storage/parsers/tables/mbr.h"
#include "storage/partition_type.h"
#include "storage/raid/membership.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace tessaro {
namespace {

constexpr int kMostLevels = 16;
constexpr int kMostLostVolumes = 256; // a virtual disk of terabytes can show one megabyte everywhere
constexpr uint64_t kSwapSign = 7;     // the last sector that mkswap writes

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

struct sFoundVolume {
    uint64_t firstSector;
    uint64_t sectorCount;
    uint64_t sign = 0; // the sector that shows it, from its first
};

// One that begins there and has at most so many sectors.
std::optional<sFoundVolume> FindVolumeAt(cBaseIO &io, uint64_t sector, uint64_t limit)
{
    uint8_t start[8 * kBlockSize];
    if (io.ReadBlocksAt(static_cast<int64_t>(sector), start, 8) < 8)
        return std::nullopt;
    if (const auto size = FsSizeFromBootSector(start, limit, sector))
        return sFoundVolume{sector, *size};
    // Swap space holds no files, but the next partition begins behind it. It tells its last page.
    const cByteView swap(start);
    if (const uint64_t pages = uint64_t{swap.U32(1028)} + 1;
        swap.Sub(4086).StartsWith("SWAPSPACE2") && pages <= limit / 8)
        return sFoundVolume{sector, pages * 8, kSwapSign};
    if (const auto volume = FindFarVolume(io, sector, limit))
        return sFoundVolume{sector, volume->sectorCount, volume->sign};
    return std::nullopt;
}

std::optional<sFoundVolume> FindVolumeBehind(cBaseIO &io, uint64_t sector,
                                             std::initializer_list<uint32_t> distances)
{
    const auto end = static_cast<uint64_t>(io.GetBlockCount());
    for (const uint32_t distance : distances) {
        const uint64_t first = sector + distance;
        if (const auto volume = first < end ? FindVolumeAt(io, first, end - first) : std::nullopt)
            return volume;
    }
    return std::nullopt;
}

// The next lost partition.
std::optional<sFoundVolume> FindVolumeAfter(cBaseIO &io, const sFoundVolume &before)
{
    const uint64_t next = before.firstSector + before.sectorCount;
    const uint64_t aligned = RoundUp(next, 2048);
    auto volume = FindVolumeBehind(io, next, {0, 2048, 32768, 262144});
    if (!volume && aligned != next)
        volume = FindVolumeBehind(io, aligned, {0, 2048, 32768, 262144});
    return volume;
}

// Whether the record of a logical partition may have stood there, which begins behind it. That of the first
// one is left when the extended partition was deleted.
bool IsPlaceOfRecord(const sPartStart &table, uint64_t sector)
{
    uint8_t block[kBlockSize] = {};
    return IsExtendedPartitionType(table.item.record.GetType()) ||
           (table.GetIO().ReadBlocksAt(static_cast<int64_t>(sector), block, 1) == 1 &&
            cByteView(block).U16(510) == kMbrSignature);
}

// Those that begin in the gaps between the item's children, from this block of the device on.
std::vector<sFoundVolume> FindVolumesInGaps(const sPartStart &start, uint64_t firstBlock,
                                            uint64_t smallestGap, decltype(FindVolumeAt) *find)
{
    const sPartRecord &table = start.item.record;
    std::vector<sFoundVolume> known = {{table.GetFirstBlock() + table.GetBlockCount(), 0}};
    for (const auto &item : start.item.GetChildren())
        known.push_back({item->record.GetFirstBlock(), item->record.GetBlockCount()});
    std::ranges::sort(known, {}, &sFoundVolume::firstSector);

    std::vector<sFoundVolume> found;
    uint64_t at = firstBlock;
    int left = kMostLostVolumes;
    for (const sFoundVolume &next : known) {
        const uint64_t end = next.firstSector;
        while (at < end && end - at >= smallestGap && left-- > 0) {
            // A partition begins where the one before it ends, or at the next megabyte.
            std::optional<sFoundVolume> volume = find(start.GetIO(), at, end - at);
            if (!volume) {
                const uint64_t aligned = RoundUp(IsPlaceOfRecord(start, at) ? at + 1 : at, 2048);
                if (aligned != at && aligned < end)
                    volume = find(start.GetIO(), aligned, end - aligned);
            }
            if (!volume)
                break;
            found.push_back(*volume);
            at = volume->firstSector + volume->sectorCount;
        }
        at = std::max(at, end + next.sectorCount);
    }
    return found;
}

// A GPT leaves the entry that guards it, and Windows a reserved partition.
bool HasNoPartitions(const cPartTreeItem &table)
{
    return std::ranges::all_of(table.GetChildren(), [](const auto &item) {
        const uint16_t type = item->record.GetType();
        return type == partition_type::kMicrosoftReserved ||
               (type == partition_type::kProtective && HasNoPartitions(*item));
    });
}

// Someone has deleted all partitions. The boot sector of a volume passes for an MBR without entries, too.
bool IsEmptiedTable(const sPartStart &root)
{
    const auto *parser = root.item.record.Find<cPartParser>();
    return parser && (parser->id == ePartParser::Mbr || parser->id == ePartParser::Gpt) &&
           HasNoPartitions(root.item) &&
           (!root.item.GetChildren().empty() ||
            (!RecogniseVolume(root.GetIO(), 0) &&
             !IsVolumeAt(root.GetIO(), 0, root.item.record.GetBlockCount())));
}

constexpr uint64_t kClearedByBtrfs = 4096; // of a disk or partition that is formatted

bool IsBtrfs(cBaseIO &io)
{
    constexpr uint64_t kSuperblock = 128;
    uint8_t block[kBlockSize];
    return io.ReadBlocksAt(kSuperblock, block, 1) == 1 &&
           IdentifyVolume(kSuperblock, block, [](eFsType type) { return type == eFsType::Btrfs; });
}

// Whether any partition of the table is in use: formatted, encrypted, or a member of an array or a volume
// group.
bool HoldsVolume(cBaseIO &io, const cPartTreeItem &table)
{
    return std::ranges::any_of(table.GetChildren(), [&io](const auto &item) {
        const auto *parser = item->record.template Find<cPartParser>();
        return (parser && parser->id != ePartParser::Mbr && parser->id != ePartParser::Gpt) ||
               (item->GetChildren().empty()
                    ? IsVolumeAt(io, item->record.GetFirstBlock(), item->record.GetBlockCount())
                    : HoldsVolume(io, *item));
    });
}

// Whether the whole disk is a volume, too, of a kind that may have left the sign of the lost one where it
// was. Which of them is the older one does not show.
bool IsAlsoOneVolume(cBaseIO &io, const sFoundVolume &lost)
{
    if (IsBtrfs(io)) {
        // Until it is used, swap space takes only 4 KiB from a disk that was partitioned by mistake. A volume
        // behind it shows that the partitions were used.
        if (lost.sign == kSwapSign)
            return !FindVolumeAfter(io, lost);
        return lost.sign != 0 && lost.firstSector + lost.sign >= kClearedByBtrfs;
    }
    uint8_t block[kBlockSize] = {};
    io.ReadBlocksAt(64, block, 1);
    const cByteView start(block);
    const auto whole = RecogniseVolume(io, 0);
    return start.StartsWith("JFS1") || start.Sub(1).StartsWith("BEA01") || // UDF
           (whole && (whole->type == eFsType::Ufs || whole->type == eFsType::UfsBigEndian));
}

} // namespace

std::vector<uint8_t> sPartStart::ReadBlocks(uint64_t first, uint32_t count) const
{
    std::vector<uint8_t> bytes(size_t{count} * kBlockSize);
    const uint64_t place = item.record.GetFirstBlock() + first;
    if (place < first || probe.ReadBlocksAt(static_cast<int64_t>(place), bytes.data(), count) < count)
        bytes.clear();
    return bytes;
}

bool cPartTreeBuilder::BuildPartitionTree(cBaseIO &io)
{
    if (!CreatePartTreeRoot(tree_, io))
        return false;
    cPartTreeItem &root = *tree_.GetItems().front();
    const std::vector<uint8_t> blocks = ReadStart(root);
    const sPartStart start{root, blocks, *GetProbe(root)};

    if (ReadFirmwareRecords(start, *this))
        return true;
    bool isRecognised = false;
    if (const sPartFormat *format = RecogniseStorageFormat(start)) {
        isRecognised = Parse(*format, start);
        ReadMDMemberBesideTable(start, *this);
        const size_t leftItems = root.GetChildren().size();
        // Or the table was written onto a disk that is one volume, and has not hit its start.
        if (IsEmptiedTable(start) &&
            (SearchDeletedPartitions(start) || IsVolumeAt(start.GetIO(), 0, root.record.GetBlockCount()) ||
             FindFarVolume(start.GetIO(), 0, root.record.GetBlockCount()))) {
            isRecognised = true;
            // What an empty table still lists holds no files, and covers the deleted partitions.
            for (size_t i = 0; i < leftItems; ++i)
                DeletePartTreeItem(tree_, *root.GetChildren().front());
            if (root.GetChildren().empty())
                ReadZFSLabel(start);
        } else {
            AddVolumeBesideTable(start);
        }
    } else {
        isRecognised =
            MarkStorage(start) ||
            FsSizeFromBootSector(start.blocks.Sub(0, 8 * kBlockSize), root.record.GetBlockCount() + 8, 0) ||
            SearchDeletedPartitions(start);
    }
    DropItemsOfArray(tree_, start);
    return isRecognised;
}

bool cPartTreeBuilder::BuildNestedContents(cPartTreeItem &item, bool allowMbr)
{
    if (!IsNewGround(item))
        return false;
    const std::vector<uint8_t> blocks = ReadStart(item);
    const sPartStart start{item, blocks, *GetProbe(item)};

    const sPartFormat *format = RecogniseNestedFormat(start, allowMbr);
    if (!format)
        return MarkNested(start);
    const bool isParsed = Parse(*format, start);
    ReadMDMemberBesideTable(start, *this);
    return isParsed;
}

void cPartTreeBuilder::AddVolumesInGaps(const sPartStart &start, uint64_t firstBlock)
{
    const auto find = [](cBaseIO &io, uint64_t sector, uint64_t limit) {
        std::optional<sFoundVolume> volume = FindVolumeAt(io, sector, limit);
        if (!volume && IsVolumeAt(io, sector, limit))
            volume = sFoundVolume{sector, limit};
        return volume;
    };
    for (const sFoundVolume &volume : FindVolumesInGaps(start, firstBlock, 1, find))
        AddChild(start.item, volume.firstSector, volume.sectorCount, partition_type::kUnknown);
}

void cPartTreeBuilder::AddUnscannedVolumesInGaps(const sPartStart &start, uint64_t firstBlock)
{
    constexpr uint64_t kSmallest = 32768; // none of them is smaller
    for (const sFoundVolume &volume : FindVolumesInGaps(start, firstBlock, kSmallest, FindVolumeAt)) {
        if (!FindFarVolume(start.GetIO(), volume.firstSector, volume.sectorCount))
            continue;
        if (cPartTreeItem *item =
                AddChild(start.item, volume.firstSector, volume.sectorCount, partition_type::kUnknown))
            item->record.SetExtension(std::make_unique<cDeletedPartIndication>());
    }
}

bool cPartTreeBuilder::Parse(const sPartFormat &format, const sPartStart &start)
{
    start.item.record.SetExtension(std::make_unique<cPartParser>(format.id));
    const bool isParsed = format.parse(start, *this);
    // The boot sector of an older volume passes for a table, and ZFS may leave it before its label.
    if (start.item.GetChildren().empty() && HasZfsLabel(start.probe, start.item.record.GetFirstBlock()))
        ReadZFSLabel(start);
    return isParsed;
}

// ZFS on a whole disk leaves the table that the disk had before, at its start or at its end. And who
// partitions a disk by mistake leaves the Btrfs volume that it was, until a partition is formatted. No scan
// looks for these.
void cPartTreeBuilder::AddVolumeBesideTable(const sPartStart &root)
{
    const auto *parser = root.item.record.Find<cPartParser>();
    const auto &items = root.item.GetChildren();
    const uint64_t count = root.item.record.GetBlockCount();
    if (!parser || (parser->id != ePartParser::Mbr && parser->id != ePartParser::Gpt) || items.empty() ||
        !(HasZfsLabel(root.probe, 0) || (IsBtrfs(root.probe) && !HoldsVolume(root.probe, root.item))))
        return;
    const auto isWholeDisk = [count](const auto &item) {
        return item->record.GetFirstBlock() == 0 && item->record.GetBlockCount() == count;
    };
    const auto found = std::ranges::find_if(items, isWholeDisk);
    if (cPartTreeItem *volume = found != items.end() ? found->get() : AddChild(root.item, 0, count, 0))
        ReadZFSLabel({*volume, root.blocks, root.probe});
}

const std::shared_ptr<cProbeIO> &cPartTreeBuilder::GetProbe(const cPartTreeItem &item)
{
    std::shared_ptr<cProbeIO> &probe = probes_[item.record.GetIO()];
    if (!probe)
        probe = std::make_shared<cProbeIO>(*item.record.GetIO());
    return probe;
}

std::vector<uint8_t> cPartTreeBuilder::ReadStart(const cPartTreeItem &item)
{
    // The recognisers look at a dozen places near both ends; two requests bring them all into the probe. The
    // second goes on into the start of what follows, which is the next partition as a rule.
    constexpr uint32_t kNear = 256;
    cProbeIO &probe = *GetProbe(item);
    const uint64_t first = item.record.GetFirstBlock();
    const uint64_t count = item.record.GetBlockCount();
    probe.ReadAhead(static_cast<int64_t>(first), kNear);
    if (count > kNear)
        probe.ReadAhead(static_cast<int64_t>(first + count - kNear), 2 * kNear);
    return ReadWithZeros(probe, first, sPartStart::kBlocks);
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
bool cPartTreeBuilder::SearchDeletedPartitions(const sPartStart &root)
{
    cBaseIO &io = root.GetIO();
    if (io.GetIOKind() == eIOKind::LogicalVolume)
        return false;

    auto volume = FindVolumeBehind(io, 0, {2048, 63, 40, 34, 32768, 239616, 409640, 1052672, 264192});
    // What begins behind the place that Btrfs has cleared is older, or lies in a file.
    if (!volume || (volume->firstSector >= kClearedByBtrfs && IsBtrfs(io)))
        return false;
    if (IsAlsoOneVolume(io, *volume))
        AddChild(root.item, 0, root.item.record.GetBlockCount(), 0);
    for (int left = kMostLostVolumes; volume && left > 0; --left) {
        cPartTreeItem *item = AddChild(root.item, volume->firstSector, volume->sectorCount, 0);
        if (!item)
            break;
        item->record.SetExtension(std::make_unique<cDeletedPartIndication>());
        DetectBitLockerVolume({*item, ReadStart(*item), io}); // To Go has the boot sector of FAT
        volume = FindVolumeAfter(io, *volume);
    }
    return true;
}

} // namespace tessaro
