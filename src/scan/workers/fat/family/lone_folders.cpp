#include "scan/workers/fat/family/lone_folders.h"

#include "scan/workers/fat/family/sharing_out.h"

#include <algorithm>
#include <set>

namespace tessaro::fat_scan {
namespace {

constexpr uint32_t kMostClusterSectors = 0x10000;
// Every try reads the disk, and a disk may hold any number of sectors that belong nowhere.
constexpr int kMostTries = 32;

bool IsExplained(const cVolumes &volumes, const sDirSectorRec &first, std::span<const sDirEntry> entries,
                 const sBuildContext &context)
{
    const bool hasHead = context.format.GetHead(first.GetBytes()).has_value();
    return std::ranges::any_of(volumes, [&](const auto &volume) {
        const sVolumeGeometry &geometry = volume.second.geometry;
        const uint32_t cluster = geometry.ClusterAt(first.sector);
        if (cluster == 0 || hasHead)
            return context.evidence.FindHead(geometry, cluster).has_value();
        const sFileSigns signs = context.evidence.LookForFiles(geometry, entries);
        return 2 * signs.seen >= signs.asked;
    });
}

// Whether these are deleted files of a known volume. By clusters without their upper halves that seems to
// begin so many clusters farther back.
bool IsOfKnownVolume(const cVolumes &volumes, const sShape &shape, uint64_t sector,
                     std::span<const sDirEntry> entries)
{
    const auto isLive = [](const sDirEntry &entry) { return entry.HasData() && !entry.IsDeleted(); };
    if (std::ranges::any_of(entries, isLive))
        return false;
    return std::ranges::any_of(volumes, [&](const auto &volume) {
        const sVolumeGeometry &geometry = volume.second.geometry;
        return geometry.entryBits == 28 && !volume.second.IsOpenEnded() && geometry.ClusterAt(sector) != 0 &&
               geometry.GetClusterSectors() == shape.clusterSectors &&
               (shape.dataStart - geometry.dataStart) % (uint64_t{kUpperHalfStep} * shape.clusterSectors) ==
                   0;
    });
}

// The clusters in which a folder without "." may lie: beside its first files, or among the first of the
// volume. A card's first folder is made right after the format, and may have been emptied and filled again
// since.
std::set<uint64_t> GuessOwnClusters(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries)
{
    constexpr int kNearFiles = 4;
    constexpr uint64_t kFirstFolders = 12;
    std::set<uint64_t> clusters;
    int left = kNearFiles;
    for (const sDirEntry &file : entries) {
        if (file.HasData() && file.cluster >= kFirstCluster && left-- > 0)
            clusters.insert({file.cluster - 1, file.cluster + geometry.CountClusters(file.size)});
    }
    for (uint64_t cluster = kFirstCluster; cluster < kFirstCluster + kFirstFolders; ++cluster)
        clusters.insert(cluster);
    return clusters;
}

std::optional<sShape> FitFolder(const sDirSectorRec &first, std::span<const sDirEntry> entries,
                                const sBuildContext &context)
{
    const std::optional<sFolderHead> head = context.format.GetHead(first.GetBytes());
    std::optional<sShape> best;
    std::pair bestRank(0, 0);
    for (uint32_t sectors = 1; sectors <= kMostClusterSectors; sectors *= 2) {
        sVolumeGeometry geometry{.clusterSize = sectors * kBlockSize, .clusterCount = UINT32_MAX};
        const int spacing = WeighClusterSize(geometry.clusterSize, entries);
        if (spacing < 0)
            continue;
        for (const uint64_t cluster :
             head ? std::set<uint64_t>{head->self} : GuessOwnClusters(geometry, entries)) {
            if (cluster < kFirstCluster || (cluster - kFirstCluster) * sectors > first.sector)
                continue;
            geometry.dataStart = first.sector - (cluster - kFirstCluster) * sectors;
            const sFileSigns signs = context.evidence.LookForFiles(geometry, entries);
            if (const std::pair rank(signs.seen, spacing); signs.IsProof() && rank > bestRank) {
                best = {geometry.dataStart, sectors};
                bestRank = rank;
            }
        }
    }
    return best;
}

} // namespace

void FindVolumesOfLoneFolders(sBuildContext &context, const cVolumes &volumes,
                              const std::function<void(sShape)> &onShape, cProgressNotifyTarget &progress)
{
    cFolderSectors::cList &sectors = context.sectors.GetAll();
    int tries = 0;
    for (auto at = sectors.begin();
         at != sectors.end() && tries < kMostTries && progress.ReportPercent(100);) {
        if (at->owner != kNoOwner) {
            ++at;
            continue;
        }
        const cFolderSectors::cRange stretch = GetStretch(at, context);
        const std::vector<sDirEntry> entries = ReadStretch(stretch, context.format);
        if (std::ranges::count_if(entries, &sDirEntry::HasData) >= sFileSigns::kLeastProof &&
            !IsExplained(volumes, *at, entries, context)) {
            ++tries;
            const std::optional<sShape> shape = FitFolder(*at, entries, context);
            if (shape && !IsOfKnownVolume(volumes, *shape, at->sector, entries))
                onShape(*shape);
        }
        at = stretch.end();
    }
}

} // namespace tessaro::fat_scan
