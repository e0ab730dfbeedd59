#include "scan/workers/fat/family/sharing_out.h"

#include <algorithm>

namespace tessaro::fat_scan {
namespace {

cVolumeBuilder *FindVolumeOfHead(std::span<cVolumeBuilder *const> builders, uint64_t sector, sFolderHead head)
{
    const auto found = std::ranges::find_if(builders, [&](const cVolumeBuilder *builder) {
        const sVolumeGeometry &geometry = builder->GetVolume().geometry;
        return geometry.HasCluster(head.self) && geometry.SectorOf(head.self) == sector;
    });
    return found == builders.end() ? nullptr : *found;
}

// `lastOwned` has the last sector so far that each volume owns, by the number of the volume.
cVolumeBuilder *FindBestVolume(std::span<cVolumeBuilder *const> builders, uint64_t sector,
                               std::span<const sDirEntry> entries, const cEvidence &evidence,
                               const std::map<uint32_t, uint64_t> &lastOwned)
{
    std::vector<std::pair<cVolumeBuilder *, int>> rivals;
    for (cVolumeBuilder *builder : builders) {
        if (const std::optional<int> weight = builder->Weigh(sector, entries))
            rivals.emplace_back(builder, *weight);
    }
    cVolumeBuilder *best = nullptr;
    std::pair<int, uint64_t> bestRank;
    for (auto [builder, weight] : rivals) {
        if (rivals.size() > 1)
            weight += evidence.LookForFiles(builder->GetVolume().geometry, entries).seen;
        const auto owned = lastOwned.find(builder->GetNumber());
        const uint64_t before =
            owned == lastOwned.end() ? builder->GetVolume().geometry.dataStart : owned->second;
        const std::pair rank(weight, ~(sector - before));
        if (!best || rank > bestRank) {
            best = builder;
            bestRank = rank;
        }
    }
    return best;
}

} // namespace

cFolderSectors::cRange GetStretch(cFolderSectors::cList::iterator first, sBuildContext &context)
{
    const auto most = static_cast<ptrdiff_t>(context.format.GetMostFolderBytes() / kBlockSize);
    auto last = first;
    for (auto next = std::next(last); next != context.sectors.GetAll().end() && next - first < most;
         last = next++) {
        if (!last->IsFull() || next->sector != last->sector + 1 || next->isUsed ||
            context.format.GetHead(next->GetBytes()))
            break;
    }
    return {first, std::next(last)};
}

std::vector<sDirEntry> ReadStretch(const cFolderSectors::cRange &stretch, const cFolderFormat &format)
{
    std::vector<uint8_t> bytes;
    for (const sDirSectorRec &record : stretch)
        record.AppendTo(bytes);
    return format.Read(bytes, cFolderFormat::eStart::Entries, {.entryBits = 28}).entries;
}

bool ShareOutSectors(std::span<cVolumeBuilder *const> builders, sBuildContext &context,
                     cProgressNotifyTarget &progress)
{
    cFolderSectors::cList &sectors = context.sectors.GetAll();
    std::map<uint32_t, uint64_t> lastOwned;
    for (auto at = sectors.begin(); at != sectors.end();) {
        if (at->isUsed) {
            lastOwned[at->owner] = at->sector;
            ++at;
            continue;
        }
        const cFolderSectors::cRange stretch = GetStretch(at, context);
        const std::vector<sDirEntry> entries = ReadStretch(stretch, context.format);
        cVolumeBuilder *owner = nullptr;
        if (at->owner != kNoOwner)
            owner = *std::ranges::find(builders, at->owner, &cVolumeBuilder::GetNumber);
        else if (const std::optional<sFolderHead> head = context.format.GetHead(at->GetBytes()))
            owner = FindVolumeOfHead(builders, at->sector, *head);
        else if (!entries.empty())
            owner = FindBestVolume(builders, at->sector, entries, context.evidence, lastOwned);
        if (owner) {
            owner->TakeSectors(stretch, entries);
            lastOwned[owner->GetNumber()] = at->sector;
        }
        at = stretch.end();
        if (!progress.ReportPercent(100 * static_cast<double>(at - sectors.begin()) /
                                    static_cast<double>(sectors.size())))
            return false;
    }
    return true;
}

} // namespace tessaro::fat_scan
