#include "storage/raid/assembly/former_members.h"

#include "storage/raid/soft_raid_info.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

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

bool DoOverlap(const sPartRecord &one, const sPartRecord &other)
{
    return one.GetFirstBlock() < other.GetFirstBlock() + other.GetBlockCount() &&
           other.GetFirstBlock() < one.GetFirstBlock() + one.GetBlockCount();
}

std::vector<uint64_t> SampleForeignBlocks(const sPartRecord &member, cQRNLStorageManager &storages)
{
    constexpr uint64_t kSamples = 64;
    int volumesLeft = 16; // a disk can be made to claim thousands in one place
    const cPartSoftRAIDInfo &info = *member.Find<cPartSoftRAIDInfo>();
    const uint64_t stripeBlocks = info.stripeBytes / kBlockSize;
    std::vector<uint64_t> blocks;
    if (info.isInDoubt)
        blocks.push_back(0);
    for (const sStorage &storage : storages.GetStorages()) {
        if (storage.io.get() != member.GetIO())
            continue;
        storage.tree.ForEachItem([&](const cPartTreeItem &item) {
            if (volumesLeft == 0 || !DoOverlap(item.record, member) || BelongsToMember(&item) ||
                IsVolumeOfArray(item.record, stripeBlocks))
                return;
            const std::vector<uint64_t> sample =
                storages.GetDetector().SampleUsedBlocks(item.record, kSamples, info.madeAt);
            volumesLeft -= !sample.empty();
            for (const uint64_t used : sample)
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
