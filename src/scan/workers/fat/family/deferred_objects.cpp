#include "scan/workers/fat/family/deferred_objects.h"

#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/repair_names.h"

#include <algorithm>
#include <numeric>
#include <tuple>

namespace tessaro::fat_scan {

cDeferredObjects::cDeferredObjects(cDeferredEntries entries, const sVolumeGeometry &geometry,
                                   cEvidence &evidence, cFATWrapper &fat, cObjectWriter &writer)
    : entries_(std::move(entries)), geometry_(geometry), evidence_(evidence), fat_(fat), writer_(writer),
      used_(writer.GetUsedClusters()), guessed_(fat.GetMapSize()), waiting_(fat.GetMapSize())
{
}

bool cDeferredObjects::Place(cProgressNotifyTarget &progress)
{
    cPartialProgress reading(progress, 0, 30);
    cPartialProgress restoring(progress, 30, 50);
    cUpperHalves upperHalves(entries_, geometry_, evidence_, fat_, writer_);
    if (!ReadEndings(upperHalves, reading) || !upperHalves.Restore(restoring))
        return false;
    byCluster_.resize(entries_.GetCount());
    std::iota(byCluster_.begin(), byCluster_.end(), 0);
    std::ranges::sort(byCluster_, {}, [this](uint32_t i) { return sFilePlace(entries_[i]); });
    habits_ = cWriterHabits(entries_, geometry_, evidence_, writer_);
    isPlaced_.resize(entries_.GetCount());
    GiveBackSavedClusters();
    const std::vector<bool> isIntact = FindIntactFiles();
    const std::vector<uint8_t> nameRanks = RankNames(entries_, byCluster_, writer_);

    // Folders have the first right to their ids. Guesses go around what is certain, and of two objects in one
    // place the newer one has the data.
    std::vector<uint32_t> order = byCluster_;
    std::ranges::sort(order, std::greater(), [&](uint32_t i) {
        const sEntryFacts &entry = entries_[i];
        return std::tuple(entry.isFolder, entry.HasCertainPlace(), bool{isIntact[i]}, !entry.IsDeleted(),
                          entry.GetWritten(), nameRanks[i], i);
    });
    const size_t firstSecondTry = order.size();
    for (size_t done = 0; done < order.size(); ++done) {
        const sDirEntry entry = entries_.GetWithName(order[done]);
        if (entry.isFolder) {
            if (evidence_.MayHoldFolder(geometry_, entry))
                writer_.PutFolder(entry);
        } else if (writer_.HasFile(entry)) {
            writer_.PutInBetterFolder(entry);
        } else if (!isPlaced_[order[done]] &&
                   !PutDeletedFile(entry, isIntact[order[done]], done < firstSecondTry)) {
            order.push_back(order[done]);
        }
        if (!progress.ReportPercent(50 + 50 * static_cast<double>(done) / static_cast<double>(order.size())))
            return false;
    }
    return true;
}

// In two passes over the disk: first where the files most likely begin and end, then where else those may lie
// that have lost the upper half of their cluster.
bool cDeferredObjects::ReadEndings(const cUpperHalves &upperHalves, cProgressNotifyTarget &progress)
{
    std::vector<uint64_t> sectors;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        const uint32_t cluster = upperHalves.GetLikeliestCluster(file);
        if (!file.HasData() || !geometry_.HasCluster(cluster) || used_.TestBit(cluster))
            continue;
        sectors.push_back(geometry_.SectorOf(cluster) + file.size / kBlockSize);
        if (!evidence_.HasItsTypeAt(geometry_, cluster, entries_.GetNameBytes(i)))
            sectors.push_back(geometry_.SectorOf(cluster));
    }
    cPartialProgress first(progress, 0, 50);
    cPartialProgress second(progress, 50, 100);
    return evidence_.ReadAhead(std::move(sectors), first) &&
           evidence_.ReadAhead(upperHalves.GetSectorsToRead(), second);
}

// --- What a repair of the volume has saved

// The files that may have had these clusters, the newest one first. On FAT a repair saves each chain for
// itself. On exFAT, where most files have no chain, it saves what lies side by side as one.
std::vector<cDeferredObjects::sFit> cDeferredObjects::FindFilesIn(const cClusterRuns &saved) const
{
    const bool isOneFile = geometry_.entryBits != 32;
    std::vector<sFit> files;
    for (const sClusterRun &run : saved) {
        const auto clusterOf = [this](uint32_t i) { return entries_[i].cluster; };
        for (auto at = std::ranges::lower_bound(byCluster_, run.first, {}, clusterOf);
             at != byCluster_.end() && clusterOf(*at) < run.first + run.count; ++at) {
            const sEntryFacts &file = entries_[*at];
            const sClusterRun own{file.cluster, geometry_.CountClusters(file.size)};
            const bool fits = isOneFile
                                  ? own.first == saved.front().first && own.count == CountClusters(saved)
                                  : own.first + own.count <= run.first + run.count;
            if (fits && file.HasData() && !IsMadeByRepair(entries_.GetNameBytes(*at), file.size))
                files.push_back({*at, isOneFile ? saved : cClusterRuns{own}});
        }
    }
    std::ranges::stable_sort(files, std::greater(),
                             [this](const sFit &fit) { return entries_[fit.number].GetWritten(); });
    return files;
}

void cDeferredObjects::GiveBackSavedClusters()
{
    for (const sSavedClusters &saved : writer_.GetSavedClusters()) {
        for (const auto &[number, runs] : FindFilesIn(saved.runs)) {
            sDirEntry file = entries_.GetWithName(number);
            if (used_.HasAnyOf(runs))
                continue;
            isPlaced_[number] = true;
            if (!IsSeenToBeOther(file, runs)) {
                writer_.PutLiveFile(file, runs);
            } else {
                file.flags |= vrfs_flag::kOverwritten;
                writer_.PutGuessedFile(file, runs);
            }
        }
        writer_.SettleSavedClusters(saved);
    }
    // Such files may have been deleted since, or have lost their own chain.
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        if (!file.HasData() || !geometry_.HasCluster(file.cluster) ||
            !IsMadeByRepair(entries_.GetNameBytes(i), file.size))
            continue;
        isPlaced_[i] = std::ranges::any_of(
            FindFilesIn({{file.cluster, geometry_.CountClusters(file.size)}}),
            [this](const sFit &fit) { return !IsSeenToBeOther(entries_.GetWithName(fit.number), fit.runs); });
    }
}

// --- The clusters of a file

// A file that begins inside another one was overwritten by it, or else the other one lies in pieces around
// it. Answers those that show themselves to be there. Where neither of two shows anything, the outer one is
// in doubt as well, unless the inner one was deleted and lacks the header that its name promises.
std::vector<bool> cDeferredObjects::FindIntactFiles()
{
    std::vector<bool> isIntact(byCluster_.size());
    sEntryFacts *outer = nullptr;
    uint64_t reach = 0; // of the outer one, with all that it lies around
    for (size_t at = 0; at < byCluster_.size(); ++at) {
        const uint32_t i = byCluster_[at];
        sEntryFacts &file = entries_[i];
        if (at != 0 && sFilePlace(entries_[byCluster_[at - 1]]) == sFilePlace(file)) { // another name of it
            isIntact[i] = isIntact[byCluster_[at - 1]];
            continue;
        }
        if (file.isFolder || !geometry_.HasCluster(file.cluster) || used_.TestBit(file.cluster))
            continue;
        const uint64_t length = geometry_.CountClusters(file.size);
        if (file.cluster < reach) {
            const bool hasOwnStart = file.cluster != outer->cluster;
            const cVRFSName name = entries_.GetWithName(i).name;
            isIntact[i] = (!used_.AnySet(file.cluster, length) &&
                           evidence_.EndsAtItsSize(geometry_, file.cluster, file.size)) ||
                          (hasOwnStart && evidence_.HasItsTypeAt(geometry_, file.cluster, name));
            const bool isGone = file.IsDeleted() && evidence_.WouldShowItsType(name);
            if (!isIntact[i] && hasOwnStart && !isGone &&
                !evidence_.EndsAtItsSize(geometry_, outer->cluster, outer->size))
                outer->flags |= vrfs_flag::kOverwritten;
        }
        if (isIntact[i]) {
            reach += length;
        } else if (file.cluster + length > reach) {
            outer = &file;
            reach = file.cluster + length;
        }
    }
    // Where the other pieces of a file lie is only a guess, which has to go around all that is intact.
    for (uint32_t i = 0; i < entries_.GetCount(); ++i)
        isIntact[i] = isIntact[i] && !HasLostItsPieces(entries_[i]);
    return isIntact;
}

// Unknown where endings tell nothing.
eEnding cDeferredObjects::CheckEnding(const sDirEntry &file, const cClusterRuns &runs) const
{
    // One cluster cannot lie in pieces, but what was deleted may have been written over.
    const bool isChecked = file.HasData() && (file.IsDeleted() || file.size > geometry_.clusterSize);
    if (!isChecked || !habits_.FillsEndings(file.name))
        return eEnding::Unknown;
    const cExtentMap extents = geometry_.ToExtents(runs, file.size);
    return extents.GetEnd() == file.size
               ? evidence_.CheckEnding(static_cast<uint64_t>(extents.MapOffset(file.size - 1)) + 1)
               : eEnding::Unknown;
}

// For a file that does not end where it was guessed to: it may lie around deleted files that show no sign of
// their own. Tries it without those that begin unlike it, and answers nothing unless its ending fits then.
std::optional<cClusterRuns> cDeferredObjects::GoAroundOthers(sDirEntry file, uint64_t guessedEnd)
{
    constexpr ptrdiff_t kMostOthers = 256;
    const auto first = std::ranges::upper_bound(byCluster_, file.cluster, {},
                                                [this](uint32_t i) { return entries_[i].cluster; });
    cClusterRuns others;
    for (const uint32_t i : std::span(first, first + std::min(kMostOthers, byCluster_.end() - first))) {
        const sEntryFacts &other = entries_[i];
        const sClusterRun run{other.cluster, geometry_.CountClusters(other.size)};
        if (run.first >= guessedEnd)
            break;
        if (other.HasData() && !used_.AnySet(run.first, run.count) &&
            evidence_.BeginUnlike(geometry_, file.cluster, other.cluster)) {
            others.push_back(run);
            used_.SetRange(run.first, run.count, true);
            guessedEnd += run.count;
        }
    }
    if (others.empty())
        return std::nullopt;
    cClusterRuns runs = GuessClusters(file);
    for (const sClusterRun &run : others)
        used_.SetRange(run.first, run.count, false);
    return CheckEnding(file, runs) == eEnding::Fits ? std::optional(std::move(runs)) : std::nullopt;
}

// What was written over it may have been deleted too, and have lain in pieces: then nothing else tells. But a
// file that was never deleted may have lost no more than its folder or its chain. Where it ends as it should,
// its beginning is just unusual.
bool cDeferredObjects::BeginsOtherwise(const sDirEntry &file) const
{
    return file.HasData() && geometry_.HasCluster(file.cluster) &&
           evidence_.BeginsOtherwise(geometry_, file.cluster, file.name) &&
           (file.IsDeleted() || !evidence_.EndsAtItsSize(geometry_, file.cluster, file.size));
}

bool cDeferredObjects::IsSeenToBeOther(const sDirEntry &file, const cClusterRuns &runs) const
{
    return BeginsOtherwise(file) || CheckEnding(file, runs) == eEnding::Differs;
}

// exFAT keeps chains only for what lies in pieces.
bool cDeferredObjects::LiesInPieces(const sEntryFacts &file) const
{
    return geometry_.entryBits == 32 && !file.isOnePiece && file.size > geometry_.clusterSize &&
           !habits_.GivesAllFilesChains();
}

bool cDeferredObjects::HasLostItsPieces(const sEntryFacts &file)
{
    if (!LiesInPieces(file))
        return false;
    const uint64_t length = geometry_.CountClusters(file.size);
    const sChain chain = fat_.Follow(file.cluster, length);
    return !chain.hasEnded || chain.length != length;
}

// A file that does not end where it was guessed to may wait until it is known what lies among its clusters.
// False then.
bool cDeferredObjects::PutDeletedFile(sDirEntry file, bool isIntact, bool mayWait)
{
    cClusterRuns runs = GuessClusters(file);
    const eEnding ending = CheckEnding(file, runs);
    if (ending == eEnding::Differs && mayWait) {
        waiting_.SetBit(file.cluster, true);
        return false;
    }
    if (ending == eEnding::Differs) {
        file.flags |= vrfs_flag::kOverwritten;
        if (file.size > geometry_.clusterSize)
            runs = GoAroundOthers(file, runs.back().first + runs.back().count).value_or(runs);
    } else if (ending == eEnding::Fits && runs.size() > 1 && !used_.HasAnyOf(runs)) {
        file.flags &= ~vrfs_flag::kOverwritten; // it does lie around the others
    }
    if ((file.flags & vrfs_flag::kOverwritten) == 0 &&
        (guessed_.HasAnyOf(runs) || (mayWait && waiting_.HasAnyOf(runs)) || BeginsOtherwise(file)))
        file.flags |= vrfs_flag::kOverwritten;
    if ((isIntact || file.HasCertainPlace()) && (file.flags & vrfs_flag::kOverwritten) == 0)
        used_.Mark(runs);
    // Of a file that ends elsewhere only the beginning is known.
    if (ending == eEnding::Differs)
        guessed_.SetBit(file.cluster, true);
    else
        guessed_.Mark(runs);
    writer_.PutGuessedFile(file, runs);
    return true;
}

// Sets the flag for "overwritten" where the guess meets live data.
cClusterRuns cDeferredObjects::GuessClusters(sEntryFacts &file)
{
    constexpr size_t kMostPieces = 4096;
    if (!geometry_.HasCluster(file.cluster))
        return {};
    if (used_.TestBit(file.cluster)) {
        file.flags |= vrfs_flag::kOverwritten;
        return {{file.cluster, 1}};
    }
    const uint64_t length = geometry_.CountClusters(file.size);
    const uint64_t end = uint64_t{geometry_.clusterCount} + kFirstCluster;

    // exFAT leaves the chain of a deleted file, and a damaged FAT may know how a live one begins.
    sChain chain = file.isOnePiece ? sChain() : fat_.Follow(file.cluster, length);
    const bool isOwn = (chain.length == length && chain.hasEnded) ||
                       (!file.IsDeleted() && !chain.hasEnded && !used_.HasAnyOf(chain.runs));
    if (!isOwn && chain.length != 0)
        file.flags |= vrfs_flag::kOverwritten;
    cClusterRuns runs = isOwn ? std::move(chain.runs) : cClusterRuns();
    uint64_t left = length - (isOwn ? chain.length : 0);
    uint64_t at = runs.empty() ? file.cluster : runs.back().first + runs.back().count;
    if (!runs.empty() && left != 0) {
        if (const uint32_t next = fat_.GetNext(static_cast<uint32_t>(at - 1)); geometry_.HasCluster(next))
            at = next;
    }
    if ((LiesInPieces(file) && left > 0) || used_.HasAnyOf(runs) || used_.AnySet(at, left))
        file.flags |= vrfs_flag::kOverwritten;

    while (left != 0 && at < end && runs.size() < kMostPieces) {
        const uint64_t wanted = std::min(left, end - at);
        const uint64_t clear = used_.CountClearRun(at, at + wanted);
        const uint64_t free = file.isOnePiece || at + clear >= used_.GetSize() ? wanted : clear;
        AppendClusters(runs, {at, free});
        left -= free;
        at += free;
        at += left == 0 ? 0 : used_.CountSetRun(at);
    }
    return runs;
}

} // namespace tessaro::fat_scan
