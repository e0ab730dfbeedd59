#include "scan/workers/exfat/volume_finder.h"

#include "base/rounding.h"
#include "fs/exfat/entry_set.h"
#include "scan/workers/fat/family/sharing_out.h"

#include <algorithm>
#include <climits>
#include <tuple>

namespace tessaro::exfat_scan {
namespace {

using namespace fat_scan;

constexpr int kEntryBits = 32;
constexpr uint32_t kMostClusterSectors = 0x10000;
constexpr uint64_t kMostClusters = 0xFFFFFFF5;

std::optional<sExFatData> FindTable(cByteView root, cExFatEntry::eCode code)
{
    for (size_t at = 0; at < root.Size(); at += kExFatEntrySize) {
        if (const cExFatEntry entry(root.Sub(at)); entry.GetCode() == code && entry.IsInUse())
            return entry.GetTable();
    }
    return std::nullopt;
}

// The last of the sectors that lies before this one.
std::optional<uint64_t> FindBefore(const std::set<uint64_t> &sectors, uint64_t sector)
{
    const auto behind = sectors.lower_bound(sector);
    return behind == sectors.begin() ? std::nullopt : std::optional(*std::prev(behind));
}

// The sectors per cluster that formatters choose for a volume of this size.
uint32_t GetUsualClusterSectors(uint64_t volumeSectors)
{
    return volumeSectors < 0x80000 ? 8 : volumeSectors < 0x4000000 ? 64 : 256;
}

// Sectors of a folder that no volume has yet.
struct sListing {
    uint64_t sector;
    std::vector<sDirEntry> entries;
};

class cVolumeFinder {
public:
    cVolumeFinder(sBuildContext &context, const sLandmarks &landmarks, uint64_t sourceSectors)
        : context_(context), landmarks_(landmarks), sourceSectors_(sourceSectors)
    {
    }

    sVolumeGeometry MakeGeometry(sShape vote, uint64_t clusterCount) const;
    sVolumeGeometry FitRoot(const sDirSectorRec &root) const;

    // The first sectors of the unowned folders that list subfolders. Notes where all unowned folders begin.
    std::vector<uint64_t> FindParents();
    bool Explains(const sVolumeRec &volume, uint64_t parent) const;
    std::optional<sVolumeGeometry> FitSubfolders(std::span<const uint64_t> parents) const;

private:
    std::vector<sDirEntry> ReadAt(uint64_t sector) const;
    int CountFileSigns(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries,
                       int &budget) const;
    int WeighRoot(const sVolumeGeometry &geometry, const sDirSectorRec &root,
                  std::span<const sDirEntry> entries) const;
    std::vector<sShape> Vote(std::span<const sListing> parents) const;
    int WeighVote(const sVolumeGeometry &geometry, std::span<const sListing> parents) const;

    sBuildContext &context_;
    const sLandmarks &landmarks_;
    const uint64_t sourceSectors_;
    std::vector<uint64_t> starts_;
};

std::vector<sDirEntry> cVolumeFinder::ReadAt(uint64_t sector) const
{
    const cFolderSectors::cRange found = context_.sectors.GetRange(sector, 1);
    return found.empty() ? std::vector<sDirEntry>()
                         : ReadStretch(GetStretch(found.begin(), context_), context_.format);
}

// The volume gets the last FAT before its clusters, unless a folder lies between or the gap is far more than
// a FAT needs.
sVolumeGeometry cVolumeFinder::MakeGeometry(sShape vote, uint64_t clusterCount) const
{
    constexpr uint64_t kEntriesInSector = kBlockSize / 4;
    constexpr uint64_t kMostAlignment = 0x20000;
    sVolumeGeometry geometry{.entryBits = kEntryBits,
                             .dataStart = vote.dataStart,
                             .clusterSize = vote.clusterSectors * kBlockSize,
                             .clusterCount = static_cast<uint32_t>(std::min(clusterCount, kMostClusters))};
    geometry.EndBefore(sourceSectors_ + vote.clusterSectors - 1);
    const std::optional<uint64_t> fat = FindBefore(landmarks_.fats, vote.dataStart);
    const uint64_t room = vote.dataStart - fat.value_or(0);
    if (fat && room <= geometry.clusterCount / kEntriesInSector + kMostAlignment &&
        !context_.evidence.HasEntriesIn(*fat, room)) {
        geometry.fat1 = *fat;
        geometry.fatSize = static_cast<uint32_t>(room);
        geometry.clusterCount =
            static_cast<uint32_t>(std::min<uint64_t>(geometry.clusterCount, room * kEntriesInSector));
    }
    return geometry;
}

// Files that are seen to lie where their entries say. Each one that is looked at costs one of the budget.
int cVolumeFinder::CountFileSigns(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries,
                                  int &budget) const
{
    int signs = 0;
    for (const sDirEntry &file : entries) {
        if (file.isFolder || !geometry.HasCluster(file.cluster) || budget-- <= 0)
            continue;
        signs += context_.evidence.HasItsTypeAt(geometry, file.cluster, file.name);
        signs += context_.evidence.EndsAtItsSize(geometry, file.cluster, file.size);
    }
    return signs;
}

// --- With the root

sVolumeGeometry cVolumeFinder::FitRoot(const sDirSectorRec &root) const
{
    const sExFatData table = *FindTable(root.GetBytes(), cExFatEntry::kUpCase);
    const sExFatData map = *FindTable(root.GetBytes(), cExFatEntry::kBitmap);
    const std::optional<uint64_t> tableSector = FindBefore(landmarks_.upCaseTables, root.sector);
    const std::vector<sDirEntry> entries = ReadAt(root.sector);

    sVolumeGeometry best;
    std::pair bestRank(INT_MIN, false);
    for (uint32_t sectors = 1; sectors <= kMostClusterSectors; sectors *= 2) {
        std::set<uint64_t> distances{DivideUp(table.size, uint64_t{sectors} * kBlockSize)};
        if (tableSector && (root.sector - *tableSector) % sectors == 0)
            distances.insert((root.sector - *tableSector) / sectors);
        for (const uint64_t distance : distances) {
            const auto cluster = static_cast<uint32_t>(table.firstCluster + distance);
            const uint64_t dataStart = root.sector - uint64_t{cluster - kFirstCluster} * sectors;
            sVolumeGeometry geometry =
                MakeGeometry({dataStart, sectors}, std::min(map.size, kMostClusters) * 8);
            geometry.rootCluster = cluster;
            const std::pair rank(WeighRoot(geometry, root, entries),
                                 sectors == GetUsualClusterSectors(sourceSectors_ - root.sector));
            if (rank > bestRank) {
                best = geometry;
                bestRank = rank;
            }
        }
    }
    return best;
}

// The tables alone often fit two cluster sizes. What the root lists tells those apart.
int cVolumeFinder::WeighRoot(const sVolumeGeometry &geometry, const sDirSectorRec &root,
                             std::span<const sDirEntry> entries) const
{
    const sExFatData table = *FindTable(root.GetBytes(), cExFatEntry::kUpCase);
    const sExFatData map = *FindTable(root.GetBytes(), cExFatEntry::kBitmap);
    if (!geometry.HasCluster(geometry.rootCluster))
        return -1;
    const bool hasAllClusters = geometry.clusterCount / 8 + uint64_t{1} >= map.size;
    int budget = 8;
    return 2 * landmarks_.upCaseTables.contains(geometry.SectorOf(table.firstCluster)) +
           2 * (table.firstCluster + geometry.CountClusters(table.size) == geometry.rootCluster) +
           2 * (map.firstCluster + geometry.CountClusters(map.size) == table.firstCluster) + hasAllClusters +
           context_.evidence.CountFoundFolders(geometry, entries) +
           WeighClusterSize(geometry.clusterSize, entries) + CountFileSigns(geometry, entries, budget);
}

// --- Without it

std::vector<uint64_t> cVolumeFinder::FindParents()
{
    std::vector<uint64_t> parents;
    cFolderSectors::cList &sectors = context_.sectors.GetAll();
    for (auto at = sectors.begin(); at != sectors.end();) {
        const cFolderSectors::cRange stretch = GetStretch(at, context_);
        const std::vector<sDirEntry> entries =
            at->owner == kNoOwner ? ReadStretch(stretch, context_.format) : std::vector<sDirEntry>();
        if (!entries.empty())
            starts_.push_back(at->sector);
        if (std::ranges::any_of(entries, &sDirEntry::isFolder))
            parents.push_back(at->sector);
        at = stretch.end();
    }
    return parents;
}

bool cVolumeFinder::Explains(const sVolumeRec &volume, uint64_t parent) const
{
    if (!volume.geometry.BeginsCluster(parent))
        return false;
    const std::vector<sDirEntry> entries = ReadAt(parent);
    return CanHold(volume, parent, entries) &&
           2 * context_.evidence.CountFoundFolders(volume.geometry, entries) >=
               std::ranges::count_if(entries, &sDirEntry::isFolder);
}

// The places with the most votes.
std::vector<sShape> cVolumeFinder::Vote(std::span<const sListing> parents) const
{
    constexpr ptrdiff_t kNearStarts = 512; // on either side
    constexpr size_t kMostWinners = 48;
    int subfoldersLeft = 128;
    std::vector<sShape> votes;
    for (const sListing &parent : parents) {
        const auto own = std::ranges::lower_bound(starts_, parent.sector);
        const std::span near(own - std::min(kNearStarts, own - starts_.begin()),
                             own + std::min(kNearStarts, starts_.end() - own));
        for (const sDirEntry &folder : parent.entries) {
            if (!folder.isFolder || folder.cluster < kFirstCluster || subfoldersLeft-- <= 0)
                continue;
            // A folder has whole clusters.
            for (uint32_t sectors = 1;
                 sectors <= kMostClusterSectors && folder.size % (sectors * kBlockSize) == 0; sectors *= 2) {
                for (const uint64_t start : near) {
                    const uint64_t dataStart = start - uint64_t{folder.cluster - kFirstCluster} * sectors;
                    if (start != parent.sector && (start - parent.sector) % sectors == 0 &&
                        dataStart <= parent.sector)
                        votes.push_back({dataStart, sectors});
                }
            }
        }
    }
    std::ranges::sort(votes);
    std::vector<std::tuple<size_t, uint32_t, uint64_t>> counted;
    for (size_t first = 0, end = 0; first < votes.size(); first = end) {
        while (end < votes.size() && votes[end] == votes[first])
            ++end;
        counted.emplace_back(end - first, votes[first].clusterSectors, ~votes[first].dataStart);
    }
    std::ranges::sort(counted, std::greater());
    votes.clear();
    for (const auto &[count, sectors, place] :
         std::span(counted).first(std::min(counted.size(), kMostWinners)))
        votes.push_back({~place, sectors});
    return votes;
}

// Among many folders, a few lie where any shape wants them. So a shape needs files that bear it out, or else
// most of its subfolders. 0 when it has neither.
int cVolumeFinder::WeighVote(const sVolumeGeometry &geometry, std::span<const sListing> parents) const
{
    const sVolumeRec volume{geometry, eOrigin::Subfolders};
    int listed = 0;
    int found = 0;
    int signs = 0;
    int spacing = 0;
    int budget = 32;
    for (const sListing &parent : parents) {
        if (!CanHold(volume, parent.sector, parent.entries))
            continue;
        signs += CountFileSigns(geometry, parent.entries, budget);
        spacing += WeighClusterSize(geometry.clusterSize, parent.entries);
        for (const sDirEntry &folder : parent.entries) {
            const uint64_t sector = geometry.SectorOf(folder.cluster);
            listed += folder.isFolder && !folder.IsDeleted();
            if (!folder.isFolder || sector == parent.sector || !std::ranges::binary_search(starts_, sector))
                continue;
            ++found;
            if (budget > 0)
                signs += CountFileSigns(geometry, ReadAt(sector), budget);
        }
    }
    const bool isBorneOut = signs >= 2 || (found + signs >= 3 && 3 * found >= 2 * listed && spacing >= 0);
    return found > 0 && isBorneOut ? found + 2 * signs : 0;
}

std::optional<sVolumeGeometry> cVolumeFinder::FitSubfolders(std::span<const uint64_t> parents) const
{
    std::vector<sListing> listings;
    for (const uint64_t sector : parents)
        listings.push_back({sector, ReadAt(sector)});
    std::optional<sVolumeGeometry> best;
    int bestWeight = 0;
    for (const sShape &vote : Vote(listings)) {
        const sVolumeGeometry geometry = MakeGeometry(vote, kMostClusters);
        if (const int weight = WeighVote(geometry, listings); weight > bestWeight) {
            best = geometry;
            bestWeight = weight;
        }
    }
    return best;
}

} // namespace

bool BeginsRoot(cByteView sector)
{
    return FindTable(sector, cExFatEntry::kUpCase) && FindTable(sector, cExFatEntry::kBitmap);
}

sVolumeGeometry MakeGeometry(sShape shape, sBuildContext &context, const sLandmarks &landmarks,
                             uint64_t sourceSectors)
{
    return cVolumeFinder(context, landmarks, sourceSectors).MakeGeometry(shape, kMostClusters);
}

void FindVolumes(sBuildContext &context, const sLandmarks &landmarks, uint64_t sourceSectors,
                 cVolumes &volumes, const cOnVolume &onVolume, cProgressNotifyTarget &progress)
{
    constexpr size_t kParentsAtOnce = 64;
    constexpr int kMostRounds = 32;
    cVolumeFinder finder(context, landmarks, sourceSectors);
    for (const sDirSectorRec &record : context.sectors.GetAll()) {
        if (record.owner == kNoOwner && BeginsRoot(record.GetBytes()))
            AddNewVolume(volumes, finder.FitRoot(record), eOrigin::Inferred, onVolume);
        if (!progress.ReportPercent(100))
            return;
    }

    std::vector<uint64_t> parents = finder.FindParents();
    const auto dropExplained = [&](const sVolumeRec &volume) {
        return std::erase_if(parents, [&](uint64_t parent) { return finder.Explains(volume, parent); });
    };
    for (const auto &[key, volume] : volumes)
        dropExplained(volume);
    for (int round = 0; round < kMostRounds && !parents.empty() && progress.ReportPercent(100); ++round) {
        const size_t count = std::min(parents.size(), kParentsAtOnce);
        const std::optional<sVolumeGeometry> geometry = finder.FitSubfolders(std::span(parents).first(count));
        if (geometry)
            AddNewVolume(volumes, *geometry, eOrigin::Subfolders, onVolume);
        if (!geometry || dropExplained({*geometry, eOrigin::Subfolders}) == 0)
            parents.erase(parents.begin(), parents.begin() + static_cast<ptrdiff_t>(count));
    }
}

} // namespace tessaro::exfat_scan
