#include "storage/raid/membership.h"

#include "storage/parsers/tables/mbr.h"
#include "storage/parsers/volumes/lvm2.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>

namespace tessaro {
namespace {

// Null unless the item is a member that no table led to.
const cPartSoftRAIDInfo *FindDiskMembership(const sPartRecord &record)
{
    using enum eRaidMetadata;
    const auto *info = record.Find<cPartSoftRAIDInfo>();
    const eRaidMetadata metadata = info ? info->metadata : None;
    return metadata == LinuxMd || metadata == IntelMatrix || metadata == Ddf || metadata == SiliconImage
               ? info
               : nullptr;
}

bool EndsBehind(const sPartRecord &record, uint64_t end)
{
    return record.GetFirstBlock() > end || record.GetBlockCount() > end - record.GetFirstBlock();
}

// Two members with parity, or with each stripe twice, are a mirror. The mirrors of a RAID10 are striped.
bool IsStriped(const cPartSoftRAIDInfo &info)
{
    const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(info.arrayExtension.get());
    return info.IsOnlyAPiece() && info.level != eSoftRaidLevel::Span &&
           (info.level == eSoftRaidLevel::Stripe || info.memberCount > 2 || (above && IsStriped(*above)));
}

// Where the partitions of an MBR begin. None when one of them does not fit the item: then the table is that
// of an array, whose disks may still hold the volumes of older tables, at the usual places.
std::vector<uint64_t> ListFittingPartitions(const sPartStart &start, uint64_t firstBlock)
{
    const std::vector<uint8_t> table = start.ReadBlocks(firstBlock);
    if (cByteView(table).U16(510) != kMbrSignature)
        return {};
    std::vector<uint64_t> partitions;
    for (const sMbrEntry &entry : ReadMbrEntries(table)) {
        partitions.push_back(firstBlock + entry.start);
        if (partitions.back() + entry.count > start.item.record.GetBlockCount())
            return {};
    }
    return partitions;
}

// Those of a GPT stand below the entry that guards it.
std::vector<const sPartRecord *> ListPartitions(const cPartTreeItem &table)
{
    std::vector<const sPartRecord *> partitions;
    for (const auto &item : table.GetChildren()) {
        const auto *parser = item->record.Find<cPartParser>();
        if (parser && parser->id == ePartParser::Gpt)
            std::ranges::copy(ListPartitions(*item), std::back_inserter(partitions));
        else
            partitions.push_back(&item->record);
    }
    return partitions;
}

// Tells a disk that was partitioned anew, and only kept the metadata of its former array, from a member: its
// partitions fit the disk, and one of them holds something behind the first stripe, where a member has other
// blocks of the array. It errs on a disk whose only known contents begin within that stripe.
bool HasTableOfItsOwn(const sPartStart &root, uint64_t stripeBlocks)
{
    if (IsLvm2OfThisDisk(root))
        return true;
    bool holdsSomething = false;
    for (const sPartRecord *partition : ListPartitions(root.item)) {
        const sPartRecord &record = *partition;
        if (FindDiskMembership(record) || record.Find<cDeletedPartIndication>())
            continue;
        const uint64_t first = record.GetFirstBlock(), count = record.GetBlockCount();
        if (EndsBehind(record, root.item.record.GetBlockCount()))
            return false;
        if (!holdsSomething && first >= stripeBlocks)
            holdsSomething = record.Find<cPartParser>() || IsVolumeAt(root.GetIO(), first, count) ||
                             IsVolumeBefore(root.GetIO(), first + count);
    }
    return holdsSomething;
}

} // namespace

std::optional<bool> AreContentsInPlace(const sPartStart &start, uint64_t firstBlock, uint64_t stripeBlocks)
{
    const auto isInPlace = [&](uint64_t block) {
        return HasCopyInPlace(start.GetIO(), start.item.record.GetFirstBlock() + block, stripeBlocks);
    };
    std::optional<bool> areInPlace = isInPlace(firstBlock);
    for (const uint64_t partition : ListFittingPartitions(start, firstBlock)) {
        if (areInPlace == true)
            break;
        if (const std::optional<bool> isPartition = isInPlace(partition))
            areInPlace = isPartition;
    }
    return areInPlace;
}

bool IsFirstMemberInDoubt(const sPartStart &start, uint64_t firstBlock, const cPartSoftRAIDInfo &info)
{
    return IsStriped(info) && info.memberIndex == 0 &&
           ((firstBlock == 0 && IsLvm2OfThisDisk(start)) ||
            AreContentsInPlace(start, firstBlock, info.stripeBytes / kBlockSize) == true);
}

bool HoldsVolumeBeside(const sPartStart &start, const cPartSoftRAIDInfo &info)
{
    const sPartRecord &record = start.item.record;
    const uint64_t first = record.GetFirstBlock(), most = record.GetBlockCount() + 8;
    if (info.level == eSoftRaidLevel::Span) // whose own volume is larger than a disk
        return info.IsOnlyAPiece() &&
               FsSizeFromBootSector(start.blocks.Sub(0, 8 * kBlockSize), most, first).has_value();
    return IsStriped(info) && HasCopyInPlace(start.GetIO(), first, info.stripeBytes / kBlockSize) == true &&
           IsVolumeAt(start.GetIO(), first, most);
}

void DropItemsOfArray(cPartTree &tree, const sPartStart &root)
{
    const auto &items = root.item.GetChildren();
    const auto found = std::ranges::find_if(items, [](const auto &item) {
        const cPartSoftRAIDInfo *info = FindDiskMembership(item->record);
        return info && info->IsOnlyAPiece() && item->record.GetFirstBlock() == 0;
    });
    if (found == items.end())
        return;
    const cPartSoftRAIDInfo &piece = *FindDiskMembership((*found)->record);
    const uint64_t end = (*found)->record.GetBlockCount();
    if (HoldsVolumeBeside(root, piece) || HasTableOfItsOwn(root, piece.stripeBytes / kBlockSize))
        return;

    // The first member of a span is the array as far as it goes.
    const bool isSpan = piece.level == eSoftRaidLevel::Span;
    for (size_t i = items.size(); i-- > 0;) {
        const sPartRecord &record = items[i]->record;
        const bool leavesPiece = record.GetFirstBlock() < end && EndsBehind(record, end);
        if (!FindDiskMembership(record) && (!isSpan || leavesPiece))
            DeletePartTreeItem(tree, *items[i]);
    }
}

} // namespace tessaro
