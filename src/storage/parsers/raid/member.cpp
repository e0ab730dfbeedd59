#include "storage/parsers/raid/member.h"

#include "base/text/utf8.h"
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
    bool holdsSomething = false;
    for (const sPartRecord *partition : ListPartitions(root.item)) {
        const sPartRecord &record = *partition;
        if (FindDiskMembership(record) || record.Find<cDeletedPartIndication>())
            continue;
        if (EndsBehind(record, root.item.record.GetBlockCount()))
            return false;
        const uint64_t first = record.GetFirstBlock();
        if (!holdsSomething && first >= stripeBlocks)
            holdsSomething =
                record.Find<cPartParser>() || IsVolumeAt(root.GetIO(), first, record.GetBlockCount());
    }
    return holdsSomething;
}

// A disk that was formatted as one volume, and kept the metadata of its former array, looks like a member on
// which an older volume was never overwritten. Only the first member cannot be one: the array begins there.
bool IsVolumeInPlace(const sPartStart &start)
{
    const sPartRecord &record = start.item.record;
    return HasCopyInPlace(start.GetIO(), record.GetFirstBlock()) == true &&
           IsVolumeAt(start.GetIO(), record.GetFirstBlock(), record.GetBlockCount() + 8);
}

} // namespace

cPartTreeItem *AddMember(const sPartStart &start, cPartTreeBuilder &builder, uint64_t firstBlock,
                         uint64_t blockCount, const cPartSoftRAIDInfo &info)
{
    constexpr uint64_t kMostBlocks = uint64_t{1} << 48;
    if (firstBlock > kMostBlocks || blockCount > kMostBlocks)
        return nullptr;
    if (firstBlock == 0 && info.memberIndex != 0 && info.IsOnlyAPiece() &&
        info.level != eSoftRaidLevel::Span && IsVolumeInPlace(start))
        builder.AddChild(start.item, start.item.record.GetFirstBlock(), start.item.record.GetBlockCount(), 0);
    cPartTreeItem *member =
        builder.AddChild(start.item, start.item.record.GetFirstBlock() + firstBlock, blockCount, 0);
    if (member)
        member->record.SetExtension(info.CloneExtension());
    return member;
}

_guardchar<char16_t> ReadArrayName(cByteView field) { return Utf8ToWideText(UpToZero(field.Text())); }

bool IsNearlyWholeDisk(const sPartStart &root, uint64_t blockCount)
{
    return root.item.record.GetBlockCount() < blockCount * 10 / 9;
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
    const bool isVolume = piece.level != eSoftRaidLevel::Span && IsVolumeInPlace(root);
    if (isVolume && piece.memberIndex == 0)
        DeletePartTreeItem(tree, **found);
    if (isVolume || HasTableOfItsOwn(root, piece.stripeBytes / kBlockSize))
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
