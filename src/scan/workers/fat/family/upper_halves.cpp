#include "scan/workers/fat/family/upper_halves.h"

#include <algorithm>
#include <ranges>
#include <tuple>

namespace tessaro::fat_scan {
namespace {

constexpr int kMostPlacesRead = 32; // for one file

} // namespace

bool cUpperHalves::MayBeLost(const sEntryFacts &entry) const
{
    return geometry_.entryBits == 28 && geometry_.HasCluster(kUpperHalfStep) && entry.IsDeleted() &&
           entry.cluster < kUpperHalfStep;
}

// The clusters whose lower half is that of the entry, the nearest one first.
std::vector<uint32_t> cUpperHalves::GetCandidates(const sEntryFacts &entry, uint32_t near) const
{
    std::vector<uint32_t> candidates;
    for (uint64_t cluster = entry.cluster; cluster < std::min<uint64_t>(fat_.GetMapSize(), 1 << 28);
         cluster += kUpperHalfStep) {
        if (cluster >= kFirstCluster)
            candidates.push_back(static_cast<uint32_t>(cluster));
    }
    std::ranges::stable_sort(candidates, {}, [near](uint32_t cluster) {
        return std::max(cluster, near) - std::min(cluster, near);
    });
    return candidates;
}

uint32_t cUpperHalves::GetLikeliestCluster(const sEntryFacts &entry) const
{
    if (!MayBeLost(entry))
        return entry.cluster;
    const std::vector<uint32_t> candidates = GetCandidates(entry, entry.nearCluster);
    return candidates.empty() ? 0 : candidates.front();
}

std::vector<uint64_t> cUpperHalves::GetSectorsToRead() const
{
    std::vector<uint64_t> sectors;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        if (!file.HasData() || !MayBeLost(file))
            continue;
        const std::vector<uint32_t> candidates = GetCandidates(file, file.nearCluster);
        if (candidates.empty() || (!writer_.IsUsed(candidates.front()) &&
                                   evidence_.EndsAtItsSize(geometry_, candidates.front(), file.size)))
            continue;
        for (const uint32_t cluster : candidates | std::views::take(kMostPlacesRead)) {
            if (!writer_.IsUsed(cluster)) {
                sectors.push_back(geometry_.SectorOf(cluster));
                sectors.push_back(geometry_.SectorOf(cluster) + file.size / kBlockSize);
            }
        }
    }
    return sectors;
}

// A file is expected behind the one before it in its folder.
bool cUpperHalves::Restore(cProgressNotifyTarget &progress)
{
    const sEntryFacts *before = nullptr;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        sEntryFacts &entry = entries_[i];
        if (!MayBeLost(entry))
            continue;
        uint32_t near = entry.nearCluster;
        if (before && before->parent == entry.parent && before->nearCluster == entry.nearCluster)
            near = static_cast<uint32_t>(before->cluster + geometry_.CountClusters(before->size));
        if (entry.isFolder)
            RestoreFolder(entry, near);
        else
            RestoreFile(i, near);
        before = &entry;
        if (!progress.ReportPercent(100.0 * i / entries_.GetCount()))
            return false;
    }
    return true;
}

void cUpperHalves::RestoreFolder(sEntryFacts &folder, uint32_t near) const
{
    sEntryFacts tried = folder;
    for (const uint32_t cluster : GetCandidates(folder, near)) {
        tried.cluster = cluster;
        if (evidence_.HasFolderAt(geometry_, cluster) && evidence_.MayHoldFolder(geometry_, tried)) {
            folder.cluster = cluster;
            return;
        }
    }
}

// The nearest free place with the most signs of the file. Without a sign of its own the file may as well have
// lain in a nearer place that is used now.
void cUpperHalves::RestoreFile(uint32_t number, uint32_t near)
{
    sDirEntry file = entries_.GetWithName(number);
    const std::vector<uint32_t> candidates = GetCandidates(file, near);
    const uint64_t length = geometry_.CountClusters(file.size);
    sEntryFacts &placed = entries_[number];
    if (candidates.empty())
        return;
    placed.cluster = candidates.front();

    std::tuple<int, bool, bool> best{-1, false, false};
    bool hasPassedUsed = false;
    bool isDoubtful = false;
    int reads = 0;
    for (const uint32_t cluster : candidates) {
        file.cluster = cluster;
        if (writer_.HasFile(file)) {
            placed.cluster = cluster;
            return;
        }
        if (writer_.IsUsed(cluster)) {
            hasPassedUsed = true;
            continue;
        }
        const bool hasType = evidence_.HasItsTypeAt(geometry_, cluster, file.name);
        if (!hasType && ++reads > kMostPlacesRead)
            continue;
        const sChain chain = fat_.Follow(cluster, length);
        const int signs = hasType + evidence_.EndsAtItsSize(geometry_, cluster, file.size) +
                          (chain.hasEnded && chain.length == length);
        const std::tuple rank(signs, !writer_.GetUsedClusters().AnySet(cluster, length),
                              evidence_.HasHeaderAt(geometry_, cluster));
        if (rank <= best || (signs == 0 && evidence_.IsBlank(geometry_, cluster)))
            continue;
        best = rank;
        placed.cluster = cluster;
        isDoubtful = signs == 0 && hasPassedUsed;
        if (signs != 0 && cluster == candidates.front())
            break;
    }
    if (isDoubtful)
        placed.flags |= vrfs_flag::kOverwritten;
}

} // namespace tessaro::fat_scan
