#include "fs/exfat/lost_links.h"

#include "base/bit_map.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/exfat/dir_sector.h"
#include "fs/exfat/entry_set.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kLongestSet = 19 * kExFatEntrySize;

std::vector<uint8_t> Read(cBaseIO &volume, uint64_t offset, uint32_t length)
{
    std::vector<uint8_t> bytes(length);
    bytes.resize(volume.ReadBytes(bytes.data(), offset, length));
    return bytes;
}

// The entry set that the end of a folder's cluster cuts, as far as it stands there.
cByteView FindCutSet(cByteView endOfCluster)
{
    for (size_t length = kExFatEntrySize; length <= endOfCluster.Size(); length += kExFatEntrySize) {
        const cByteView rest = endOfCluster.Sub(endOfCluster.Size() - length);
        const cExFatEntry entry(rest);
        if (!entry.IsSecondary() || !entry.IsInUse())
            return entry.GetCode() == cExFatEntry::kFile && entry.IsInUse() && entry.GetSetLength() > length
                       ? rest
                       : cByteView();
    }
    return {};
}

} // namespace

void cExFatLostLinks::Mend(sClusterChain &chain, cClusterChains &chains, cBaseIO &volume)
{
    constexpr int kMostGaps = 64; // a hostile folder may lead in a circle
    const sClusterLayout &layout = chains.GetLayout();
    uint32_t cluster = chain.unlisted;
    for (int gap = 0; gap < kMostGaps && layout.HasCluster(cluster); ++gap) {
        const uint64_t start = layout.PositionOf(cluster);
        // A cluster without an entry may also be free.
        if (!IsExFatDirSector(Read(volume, start, kBlockSize), layout.GetCapacity()))
            return;
        chain.extents.AppendRun(static_cast<int64_t>(start), layout.clusterSize);
        if (!next_.contains(cluster))
            next_.emplace(cluster, FindNext(cluster, layout, volume)); // may take thousands of reads
        const uint32_t next = next_.at(cluster);
        const sClusterChain rest = next != 0 ? chains.Follow(next, kMostExFatFolderBytes) : sClusterChain();
        for (const sExtent &run : rest.extents.GetExtents())
            chain.extents.AppendRun(run.volumeOffset, run.length);
        cluster = rest.unlisted;
    }
}

uint32_t cExFatLostLinks::FindNext(uint32_t cluster, const sClusterLayout &layout, cBaseIO &volume)
{
    const uint32_t endSize = std::min(kLongestSet, layout.clusterSize);
    const std::vector<uint8_t> end =
        Read(volume, layout.PositionOf(cluster) + layout.clusterSize - endSize, endSize);
    const cByteView cut = FindCutSet(end);
    if (cut.IsEmpty())
        return 0;
    const auto hasRest = [&](uint32_t candidate) {
        const auto missing = static_cast<uint32_t>(cExFatEntry(cut).GetSetLength() - cut.Size());
        const std::vector<uint8_t> rest = layout.HasCluster(candidate)
                                              ? Read(volume, layout.PositionOf(candidate), missing)
                                              : std::vector<uint8_t>();
        std::vector<uint8_t> set(cut.begin(), cut.end());
        set.insert(set.end(), rest.begin(), rest.end());
        return rest.size() == missing && cExFatEntry(rest).IsSecondary() && HasRightSum(set);
    };

    if (!loose_)
        loose_ = FindLooseClusters(layout, volume);
    if (const auto found = std::ranges::find_if(*loose_, hasRest); found != loose_->end())
        return *found;
    // Its own entry may have been lost as well, for disks lose 4096 bytes at once.
    constexpr uint64_t kPhysicalSector = 4096;
    const uint64_t lost =
        (layout.fatStart + uint64_t{cluster} * sizeof(uint32_t)) / kPhysicalSector * kPhysicalSector;
    const uint64_t lostEnd = lost + kPhysicalSector - layout.fatStart;
    for (uint64_t at = std::max(lost, layout.fatStart) - layout.fatStart; at < lostEnd;
         at += sizeof(uint32_t)) {
        if (const auto candidate = static_cast<uint32_t>(at / sizeof(uint32_t)); hasRest(candidate))
            return candidate;
    }
    return 0;
}

std::vector<uint32_t> cExFatLostLinks::FindLooseClusters(const sClusterLayout &layout, cBaseIO &volume) const
{
    constexpr size_t kMost = 4096; // each costs a read
    constexpr uint32_t kStep = 16384;
    cBitMap used, isLedTo;
    const uint64_t end = uint64_t{layout.clusterCount} + kFirstCluster;
    if (!used.Create(end, false) || !isLedTo.Create(end, false))
        return {};
    std::vector<uint8_t> entries(kStep * sizeof(uint32_t));
    for (uint64_t first = 0; first < end; first += kStep) {
        const uint64_t offset = first * sizeof(uint32_t);
        entries.resize(std::min<uint64_t>(entries.size(), layout.fatSize - std::min(offset, layout.fatSize)));
        if (!ReadAllocation(volume, layout.fatStart + offset, entries, {.isTolerant = true}))
            return {};
        for (uint32_t i = 0; i < entries.size() / sizeof(uint32_t); ++i) {
            const uint32_t next = FatEntryAt(entries, layout.entryBits, i);
            used.SetBit(first + i, next != 0 && first + i >= kFirstCluster);
            isLedTo.SetBit(next, true);
        }
    }
    std::vector<uint32_t> loose;
    for (uint64_t at = used.CountClearRun(0); at < end && loose.size() < kMost;
         at += 1 + used.CountClearRun(at + 1)) {
        if (!isLedTo.TestBit(at))
            loose.push_back(static_cast<uint32_t>(at));
    }
    return loose;
}

} // namespace tessaro
