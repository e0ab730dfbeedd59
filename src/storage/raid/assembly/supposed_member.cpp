/*
 * Judges a disk by its contents: as a member of an array, or as a copy of another disk. If the
 * array can do without a member, sampled blocks of the disk must equal what the others yield. If
 * not, the objects on the array are counted with the disk, with zeros in its place, and with zeros
 * in place of the others. The array passed in must already hold the disk as that member; trials
 * run on clones of it.
 */
#include "storage/raid/assembly/supposed_member.h"

#include "base/events.h"
#include "base/guards/guarded_call.h"
#include "base/zeros.h"
#include "storage/raid/assembly/former_members.h"
#include "storage/tree_builder.h"

#include <algorithm>

namespace tessaro {
namespace {

// In place of a member that is there, while cDummyIO stands for a missing one.
class cBlankDisk : public cBaseIO {
public:
    explicit cBlankDisk(int64_t blockCount) : blockCount_(blockCount) {}

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cBlankDisk>(*this); }
    bool IsSameSource(const cBaseIO & /*other*/) const override { return false; }
    int64_t GetBlockCount() const override { return blockCount_; }
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }

private:
    // Counts every block as read, so the array takes the zeros for data and does not treat the
    // member as failed.
    uint32_t ReadRange(int64_t /*first*/, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/) override
    {
        std::fill_n(buffer, size_t{count} * kBlockSize, uint8_t{0});
        return count;
    }

    const int64_t blockCount_;
};

// Blocks all over a member, most of them near its start, where little data would lie.
std::vector<uint64_t> SpreadSamples(int64_t blockCount, int samples)
{
    std::vector<uint64_t> blocks;
    for (int i = 0; i < samples; ++i) {
        const double part = static_cast<double>(i) / samples;
        // The cube draws samples to the start: of 256 on 1000000 blocks, number 128 is block
        // 125000. The factor stays below 1, so no sample reaches the end.
        blocks.push_back(static_cast<uint64_t>(static_cast<double>(blockCount) * part * part * part));
    }
    // Small numbers round to the same block, but never fall, so equal ones are neighbours.
    blocks.erase(std::ranges::unique(blocks).begin(), blocks.end());
    return blocks;
}

bool AgreesWithOthers(const cRaidIO &array, int32_t member)
{
    constexpr int kSamples = 256, kMostFailures = 4, kEnough = 8;
    const int64_t blockCount = array.GetMembers().GetMembers().at(member).blockCount;
    int alike = 0;
    bool areAlike = true;
    // The first difference ends this with false. The fourth unreadable block ends it too, but what
    // agreed until then still counts.
    CompareWithOthers(array, member, SpreadSamples(blockCount, kSamples), kMostFailures,
                      [&](cByteView own, cByteView expected) {
                          areAlike = own == expected;
                          // Zeros agree on empty areas of any disk, so they are no evidence.
                          alike += !IsZeroFilled(own);
                          return areAlike;
                      });
    return areAlike && alike >= kEnough;
}

// 0 when a folder is damaged, too.
uint64_t CountObjects(cBaseIO &array, const cFileSystemDetector &detector)
{
    cPartTree tree;
    uint64_t count = 0;
    bool isWhole = true;
    cPartTreeBuilder(tree).BuildPartitionTree(array);
    tree.ForEachItem([&](cPartTreeItem &item) {
        if (isWhole && item.GetChildren().empty() && !item.record.Find<cPartSoftRAIDInfo>())
            isWhole = detector.CountObjects(item.record, count);
    });
    return isWhole ? count : 0;
}

// The array with blank disks in place of that member, or of all others.
uint64_t CountObjectsWithBlanks(const cRaidIO &array, int32_t member, bool areOthersBlank,
                                const cFileSystemDetector &detector)
{
    const std::unique_ptr<cBaseIO> trial = array.Clone();
    for (const auto &[i, one] : array.GetMembers().GetMembers()) {
        const cBlankDisk blank(one.blockCount);
        // Without areOthersBlank only the member itself is replaced, with it all but the member.
        if ((i != member) == areOthersBlank &&
            (!trial || !static_cast<cRaidIO &>(*trial).SetMember(i, &blank)))
            return UINT64_MAX;
    }
    return CountObjects(*trial, detector);
}

// A volume that lies on the others alone does not tell, and one on the disk alone is its own.
bool CompletesVolumes(const cRaidIO &array, int32_t member, const cFileSystemDetector &detector)
{
    const std::unique_ptr<cBaseIO> whole = array.Clone();
    const uint64_t count = whole ? CountObjects(*whole, detector) : 0;
    // With 100 objects in the whole array and 40 without the disk, it contributes; with 100 in
    // both, it proves nothing.
    return count > 0 && count > CountObjectsWithBlanks(array, member, false, detector) &&
           count > CountObjectsWithBlanks(array, member, true, detector);
}

} // namespace

bool HasContentsOfMember(const cRaidIO &array, const cPartSoftRAIDInfo &info,
                         const cFileSystemDetector &detector)
{
    const cUnheardEvents areOnlyTried;
    const auto member = static_cast<int32_t>(info.memberIndex);
    bool hasThem = false;
    // The answer stays false unless a check runs to its end.
    GuardedCall([&] {
        hasThem = info.GetMostMissing() > 0 ? AgreesWithOthers(array, member)
                                            : CompletesVolumes(array, member, detector);
    });
    return hasThem;
}

bool AreCopies(const sPartRecord &one, const sPartRecord &other, uint64_t firstBlock)
{
    constexpr int kSamples = 64;
    // The minimum keeps the unsigned difference from wrapping when firstBlock lies behind the end.
    const uint64_t count = one.GetBlockCount() - std::min(firstBlock, one.GetBlockCount());
    int alike = 0, different = 0;
    for (const uint64_t block : SpreadSamples(static_cast<int64_t>(count), kSamples)) {
        const auto read = [&](const sPartRecord &record) {
            return ReadWithZeros(*record.GetIO(), record.GetFirstBlock() + firstBlock + block, 1);
        };
        const std::vector<uint8_t> bytes = read(one), others = read(other);
        // Data against zeros is a difference, while zeros on both sides count for neither.
        if (bytes != others)
            ++different;
        else
            alike += !IsZeroFilled(bytes);
    }
    // A tie passes, even 0 to 0.
    return alike >= different;
}

} // namespace tessaro
