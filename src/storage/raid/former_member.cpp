#include "storage/raid/former_member.h"

#include "storage/parsers/tables/mbr.h"
#include "storage/parsers/volumes/lvm2.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <array>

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

// For each member of an array the blocks, counted from its first, that a volume beside it uses: a sample of
// them. A volume older than the array tells nothing. Where the array was never synchronised, the parity does
// not fit the old blocks, nor what was written over them.
using cSamples = std::vector<std::vector<uint64_t>>;

// What stands below a member is the array's.
bool BelongsToMember(const cPartTreeItem *item)
{
    while (item && !item->record.Find<cPartSoftRAIDInfo>())
        item = item->GetParent();
    return item != nullptr;
}

// An old partition table may lead to the first stripe of a volume on the array.
bool IsVolumeOfArray(const sPartRecord &record, uint64_t stripeBlocks)
{
    return HasCopyInPlace(*record.GetIO(), record.GetFirstBlock(), stripeBlocks) == false;
}

std::vector<uint64_t> SampleForeignBlocks(const sPartRecord &member, cQRNLStorageManager &storages)
{
    constexpr uint64_t kSamples = 64;
    const cPartSoftRAIDInfo &info = *member.Find<cPartSoftRAIDInfo>();
    const uint64_t stripeBlocks = info.stripeBytes / kBlockSize;
    std::vector<uint64_t> blocks;
    if (info.isInDoubt)
        blocks.push_back(0);
    for (const sStorage &storage : storages.GetStorages()) {
        if (storage.io.get() != member.GetIO())
            continue;
        storage.tree.ForEachItem([&](const cPartTreeItem &item) {
            if (BelongsToMember(&item) || IsVolumeOfArray(item.record, stripeBlocks))
                return;
            for (const uint64_t used :
                 storages.GetDetector().SampleUsedBlocks(item.record, kSamples, info.madeAt))
                if (const uint64_t block = item.record.GetFirstBlock() + used - member.GetFirstBlock();
                    block < member.GetBlockCount())
                    blocks.push_back(block);
        });
    }
    return blocks;
}

// How many of the member's blocks are not what the rest of the array makes of them.
int CountForeignBlocks(const cRaidIO &array, int32_t member, const std::vector<uint64_t> &blocks)
{
    int foreign = 0;
    CompareWithOthers(array, member, blocks, 1, [&](cByteView own, cByteView expected) {
        foreign += own != expected;
        return true;
    });
    return foreign;
}

// Where one member has other contents, the rest of the array is wrong about the others too. So it must have
// by far the most; in an array that was never synchronised, none has.
std::optional<int32_t> FindFormerMember(const cRaidIO &array, const cSamples &samples)
{
    int32_t former = 0;
    int most = 0, second = 0;
    for (int32_t i = 0; i < array.GetMemberCount(); ++i) {
        const int foreign =
            array.IsMissing(i) ? 0 : CountForeignBlocks(array, i, samples[static_cast<size_t>(i)]);
        second = std::max(second, std::min(most, foreign));
        if (foreign > most) {
            most = foreign;
            former = i;
        }
    }
    return most > 2 * second ? std::optional(former) : std::nullopt;
}

// Tells an array that lost its start, when the disk of its first member was formatted by mistake, from one
// whose disks all hold volumes of their own by now.
bool IsStillInUse(const cRaidIO &array, const cSamples &samples, uint32_t mostMissing)
{
    if (array.GetMembers().CountMissingMembers() < static_cast<int32_t>(mostMissing))
        return CountForeignBlocks(array, 0, samples[0]) == 0;
    for (int32_t i = 1; i < array.GetMemberCount(); ++i)
        if (!array.IsMissing(i) && !samples[static_cast<size_t>(i)].empty())
            return false;
    return true;
}

} // namespace

void CompareWithOthers(const cRaidIO &array, int32_t member, std::span<const uint64_t> blocks,
                       int mostFailures, const std::function<bool(cByteView own, cByteView expected)> &visit)
{
    const std::unique_ptr<cBaseIO> rest = blocks.empty() ? nullptr : array.Clone();
    if (!rest || !static_cast<cRaidIO &>(*rest).SetMember(member, nullptr))
        return;
    const auto &own = array.GetMembers().GetMembers().at(member);
    for (const uint64_t block : blocks) {
        const auto [status, offset] = array.MemberToArrayOffset(member, block * kBlockSize);
        std::array<uint8_t, kBlockSize> bytes, expected;
        if (status != cRaidIO::sArrayOffset::Data || offset >= static_cast<uint64_t>(array.GetByteSize()))
            continue;
        const bool areRead =
            own.io->ReadBlocksAt(own.firstBlock + static_cast<int64_t>(block), bytes.data(), 1) == 1 &&
            rest->ReadBlocksAt(static_cast<int64_t>(offset / kBlockSize), expected.data(), 1) == 1;
        if (areRead ? !visit(bytes, expected) : --mostFailures <= 0)
            return;
    }
}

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

bool TakeOutFormerMembers(cRaidIO &array, const std::vector<const sPartRecord *> &members,
                          uint32_t mostMissing, cQRNLStorageManager &storages)
{
    const bool isFirstInDoubt = members[0] && members[0]->Find<cPartSoftRAIDInfo>()->isInDoubt;
    if (mostMissing == 0 && !isFirstInDoubt)
        return true;

    cSamples samples;
    for (const sPartRecord *member : members)
        samples.push_back(member ? SampleForeignBlocks(*member, storages) : std::vector<uint64_t>());
    while (const std::optional<int32_t> former = FindFormerMember(array, samples))
        if (!array.SetMember(*former, nullptr))
            break;
    return !isFirstInDoubt || array.IsMissing(0) || IsStillInUse(array, samples, mostMissing);
}

} // namespace tessaro
