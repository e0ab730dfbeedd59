#include "scan/workers/fat/family/deferred_objects.h"

#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/repair_names.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <ranges>
#include <tuple>
#include <utility>

namespace tessaro::fat_scan {
namespace {

constexpr uint32_t kHighWord = 0x10000;
constexpr int kMostPlacesRead = 32; // for a file that has lost the upper half of its cluster

std::string_view KindOf(std::string_view name) { return name.substr(name.rfind('.') + 1); }

// Also a short name that has lost its first letter.
bool IsTemporary(std::string_view name)
{
    return name.starts_with('~') || name.ends_with(".tmp") || name.ends_with(".TMP");
}

// The same for all names that one file has had. The larger of two files comes first.
std::tuple<uint32_t, uint64_t, uint32_t> PlaceOf(const sEntryFacts &entry)
{
    return {entry.cluster, ~entry.size, entry.modified};
}

} // namespace

cDeferredObjects::cDeferredObjects(cDeferredEntries entries, const sVolumeGeometry &geometry,
                                   cEvidence &evidence, cFATWrapper &fat, cObjectWriter &writer)
    : entries_(std::move(entries)), geometry_(geometry), evidence_(evidence), fat_(fat), writer_(writer),
      used_(writer.GetUsedClusters()), guessed_(fat.GetMapSize())
{
}

bool cDeferredObjects::Place(cProgressNotifyTarget &progress)
{
    cPartialProgress reading(progress, 0, 30);
    cPartialProgress finding(progress, 30, 50);
    if (!ReadEndings(reading) || !FindHighWords(finding))
        return false;
    byCluster_.resize(entries_.GetCount());
    std::iota(byCluster_.begin(), byCluster_.end(), 0);
    std::ranges::sort(byCluster_, {}, [this](uint32_t i) { return PlaceOf(entries_[i]); });
    showsEndings_ = !byCluster_.empty() && ShowsEndings();
    if (showsEndings_)
        foreignKinds_ = FindForeignKinds();
    hasChainsForAll_ = HasChainsForAll();
    isPlaced_.resize(entries_.GetCount());
    GiveBackSavedClusters();
    const std::vector<bool> isIntact = FindIntactFiles();
    const std::vector<bool> hasFinalName = FindFinalNames();

    // Folders have the first right to their ids. Guesses go around what is certain, and of two objects in one
    // place the newer one has the data.
    std::vector<uint32_t> order = byCluster_;
    std::ranges::sort(order, std::greater(), [&](uint32_t i) {
        const sEntryFacts &entry = entries_[i];
        return std::tuple(entry.isFolder, entry.HasCertainPlace(), bool{isIntact[i]}, !entry.IsDeleted(),
                          entry.GetWritten(), bool{hasFinalName[i]}, i);
    });
    for (size_t done = 0; done < order.size(); ++done) {
        const sDirEntry entry = entries_.GetWithName(order[done]);
        if (entry.isFolder && IsChildOfItsParent(entry))
            writer_.PutFolder(entry);
        else if (!entry.isFolder && !isPlaced_[order[done]] && !writer_.HasFile(entry, entry.name))
            PutDeletedFile(entry, isIntact[order[done]]);
        if (!progress.ReportPercent(50 + 50 * static_cast<double>(done) / static_cast<double>(order.size())))
            return false;
    }
    return true;
}

// One cluster cannot lie in pieces, but what was deleted may have been written over.
bool cDeferredObjects::IsEndingChecked(const sEntryFacts &file) const
{
    return file.HasData() && (file.IsDeleted() || file.size > geometry_.clusterSize);
}

// In two passes over the disk: first where the files most likely begin and end, then all places of those that
// have lost the upper half of their cluster and do not end there.
bool cDeferredObjects::ReadEndings(cProgressNotifyTarget &progress)
{
    std::vector<uint64_t> sectors;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        const uint32_t cluster = GetLikeliestCluster(file);
        if (!IsEndingChecked(file) || !geometry_.HasCluster(cluster) || used_.TestBit(cluster))
            continue;
        sectors.push_back(geometry_.SectorOf(cluster) + file.size / kBlockSize);
        if (file.IsDeleted() && !evidence_.HasHeaderAt(geometry_, cluster))
            sectors.push_back(geometry_.SectorOf(cluster));
    }
    cPartialProgress first(progress, 0, 50);
    if (!evidence_.ReadAhead(std::move(sectors), first))
        return false;

    sectors.clear();
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        if (!file.HasData() || !MayHaveLostHighWord(file))
            continue;
        const uint32_t likeliest = GetLikeliestCluster(file);
        if (!used_.TestBit(likeliest) && evidence_.EndsAtItsSize(geometry_, likeliest, file.size))
            continue;
        for (const uint32_t cluster :
             GetCandidates(file, file.nearCluster) | std::views::take(kMostPlacesRead)) {
            if (!used_.TestBit(cluster)) {
                sectors.push_back(geometry_.SectorOf(cluster));
                sectors.push_back(geometry_.SectorOf(cluster) + file.size / kBlockSize);
            }
        }
    }
    cPartialProgress second(progress, 50, 100);
    return evidence_.ReadAhead(std::move(sectors), second);
}

uint32_t cDeferredObjects::GetLikeliestCluster(const sEntryFacts &file) const
{
    if (!MayHaveLostHighWord(file))
        return file.cluster;
    const std::vector<uint32_t> candidates = GetCandidates(file, file.nearCluster);
    return candidates.empty() ? 0 : candidates.front();
}

// False for a deleted folder whose cluster now holds a folder with another parent in its "..".
bool cDeferredObjects::IsChildOfItsParent(const sEntryFacts &folder) const
{
    const std::optional<sFolderHead> head = evidence_.FindHead(geometry_, folder.cluster);
    return !head || !folder.IsDeleted() || folder.parent == kUnknownParent ||
           folder.parent == (head->parent == 0 ? geometry_.GetRootId() : head->parent);
}

// --- The upper half of the first cluster

bool cDeferredObjects::MayHaveLostHighWord(const sEntryFacts &entry) const
{
    return geometry_.entryBits == 28 && geometry_.HasCluster(kHighWord) && entry.IsDeleted() &&
           entry.cluster < kHighWord;
}

// The clusters whose lower half is that of the entry, the nearest one first.
std::vector<uint32_t> cDeferredObjects::GetCandidates(const sEntryFacts &entry, uint32_t near) const
{
    std::vector<uint32_t> candidates;
    for (uint64_t cluster = entry.cluster; cluster < std::min<uint64_t>(used_.GetSize(), 1 << 28);
         cluster += kHighWord) {
        if (cluster >= kFirstCluster)
            candidates.push_back(static_cast<uint32_t>(cluster));
    }
    std::ranges::stable_sort(candidates, {}, [near](uint32_t cluster) {
        return std::max(cluster, near) - std::min(cluster, near);
    });
    return candidates;
}

// A file is expected behind the one before it in its folder.
bool cDeferredObjects::FindHighWords(cProgressNotifyTarget &progress)
{
    const sEntryFacts *before = nullptr;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        sEntryFacts &entry = entries_[i];
        if (!MayHaveLostHighWord(entry))
            continue;
        uint32_t near = entry.nearCluster;
        if (before && before->parent == entry.parent && before->nearCluster == entry.nearCluster)
            near = static_cast<uint32_t>(before->cluster + geometry_.CountClusters(before->size));
        if (entry.isFolder)
            FindHighWordOfFolder(entry, near);
        else
            FindHighWordOfFile(i, near);
        before = &entry;
        if (!progress.ReportPercent(100.0 * i / entries_.GetCount()))
            return false;
    }
    return true;
}

void cDeferredObjects::FindHighWordOfFolder(sEntryFacts &folder, uint32_t near) const
{
    sEntryFacts tried = folder;
    for (const uint32_t cluster : GetCandidates(folder, near)) {
        tried.cluster = cluster;
        if (evidence_.HasFolderAt(geometry_, cluster) && IsChildOfItsParent(tried)) {
            folder.cluster = cluster;
            return;
        }
    }
}

// The nearest free place with the most signs of the file. Without a sign of its own the file may as well have
// lain in a nearer place that is used now.
void cDeferredObjects::FindHighWordOfFile(uint32_t number, uint32_t near)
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
        if (writer_.HasFile(file, file.name)) {
            placed.cluster = cluster;
            return;
        }
        if (used_.TestBit(cluster)) {
            hasPassedUsed = true;
            continue;
        }
        const bool hasType = evidence_.HasItsTypeAt(geometry_, cluster, file.name);
        if (!hasType && ++reads > kMostPlacesRead)
            continue;
        const sChain chain = fat_.Follow(cluster, length);
        const int signs = hasType + evidence_.EndsAtItsSize(geometry_, cluster, file.size) +
                          (chain.hasEnded && chain.length == length);
        const std::tuple rank(signs, !used_.AnySet(cluster, length),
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
    const uint32_t *before = nullptr;
    for (const uint32_t &i : byCluster_) {
        sEntryFacts &file = entries_[i];
        const uint32_t *last = std::exchange(before, &i);
        if (last && PlaceOf(entries_[*last]) == PlaceOf(file)) {
            isIntact[i] = isIntact[*last];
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
    return isIntact;
}

// Programs save into a file with another extension, which then gets the name of the document. In a full
// folder that name may stand before the other one.
std::vector<bool> cDeferredObjects::FindFinalNames() const
{
    std::vector<bool> isFinal(byCluster_.size());
    for (size_t at = 1; at < byCluster_.size(); ++at) {
        const uint32_t pair[] = {byCluster_[at - 1], byCluster_[at]};
        if (!entries_[pair[0]].HasData() || PlaceOf(entries_[pair[0]]) != PlaceOf(entries_[pair[1]]))
            continue;
        for (const uint32_t i : pair) {
            const sDirEntry other = entries_.GetWithName(i == pair[0] ? pair[1] : pair[0]);
            if (IsTemporary(other.name.Bytes()))
                isFinal[i] =
                    evidence_.HasItsTypeAt(geometry_, entries_[i].cluster, entries_.GetWithName(i).name);
        }
    }
    return isFinal;
}

// Whether whoever wrote the volume filled last sectors with zeros, by a sample of its files: some that are
// certain, and the smallest of the lost ones, which lie in pieces least often. On a volume that several
// drivers have written, the files of the others are doubted without reason.
bool cDeferredObjects::ShowsEndings() const
{
    constexpr size_t kSample = 64;
    std::vector<uint64_t> ends = writer_.GetFileEnds(kSample);
    std::vector<std::pair<uint64_t, uint64_t>> lost; // their sizes, and where they end
    const auto collect = [&](bool isDeleted) {
        for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
            const sEntryFacts &file = entries_[i];
            if (file.HasData() && file.IsDeleted() == isDeleted && geometry_.HasCluster(file.cluster) &&
                !used_.TestBit(file.cluster))
                lost.emplace_back(file.size, geometry_.SectorOf(file.cluster) * kBlockSize + file.size);
        }
    };
    collect(false);
    if (lost.empty() && ends.empty()) // somebody has deleted all
        collect(true);
    const auto smallest =
        std::ranges::subrange(lost.begin(), lost.begin() + std::min<ptrdiff_t>(kSample, std::ssize(lost)));
    std::ranges::partial_sort(lost, smallest.end());
    std::ranges::copy(smallest | std::views::values, std::back_inserter(ends));

    std::map<eEnding, int> counts;
    for (const uint64_t end : ends)
        ++counts[evidence_.CheckEnding(end)];
    return counts[eEnding::Fits] >= sFileSigns::kLeastProof &&
           counts[eEnding::Fits] > 2 * counts[eEnding::Differs];
}

// Many cameras give each file on exFAT a chain, also one that lies in one piece.
bool cDeferredObjects::HasChainsForAll() const
{
    constexpr int kRare = 4;
    constexpr int kFewest = 16; // a few files may all lie in pieces
    int chains = 0;
    int pieces = 0;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        if (entries_[i].size > geometry_.clusterSize)
            ++(entries_[i].isOnePiece ? pieces : chains);
    }
    return chains >= kFewest && chains > kRare * pieces;
}

eEnding cDeferredObjects::CheckEnding(const cClusterRuns &runs, uint64_t size) const
{
    const cExtentMap extents = geometry_.ToExtents(runs, size);
    return extents.GetEnd() == size
               ? evidence_.CheckEnding(static_cast<uint64_t>(extents.MapOffset(size - 1)) + 1)
               : eEnding::Unknown;
}

// For a file that does not end where it was guessed to: it may lie around deleted files that show no sign of
// their own. Tries it without those that begin unlike it, and answers nothing unless its ending fits then.
std::optional<cClusterRuns> cDeferredObjects::GoAroundOthers(sEntryFacts file, uint64_t guessedEnd)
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
    return CheckEnding(runs, file.size) == eEnding::Fits ? std::optional(std::move(runs)) : std::nullopt;
}

// The extensions of files that end where they should next to never, though there are some: all that a camera
// has written, on a card on which a PC fills last sectors with zeros.
std::set<std::string_view> cDeferredObjects::FindForeignKinds() const
{
    constexpr int kLeastFiles = 8;
    std::map<std::string_view, std::map<eEnding, int>> kinds;
    for (uint32_t i = 0; i < entries_.GetCount(); ++i) {
        const sEntryFacts &file = entries_[i];
        if (file.HasData() && file.IsDeleted() && geometry_.HasCluster(file.cluster) &&
            !used_.TestBit(file.cluster))
            ++kinds[KindOf(entries_.GetNameBytes(i))]
                   [evidence_.CheckEnding(geometry_.SectorOf(file.cluster) * kBlockSize + file.size)];
    }
    std::set<std::string_view> foreign;
    for (auto &[kind, endings] : kinds) {
        if (endings[eEnding::Differs] >= kLeastFiles * std::max(endings[eEnding::Fits], 1))
            foreign.insert(kind);
    }
    return foreign;
}

bool cDeferredObjects::EndsElsewhere(const sDirEntry &file, const cClusterRuns &runs) const
{
    return showsEndings_ && IsEndingChecked(file) && !foreignKinds_.contains(KindOf(file.name.Bytes())) &&
           CheckEnding(runs, file.size) == eEnding::Differs;
}

// What was written over it may have been deleted too, and have lain in pieces: then nothing else tells.
bool cDeferredObjects::BeginsOtherwise(const sDirEntry &file) const
{
    return file.IsDeleted() && file.HasData() && geometry_.HasCluster(file.cluster) &&
           evidence_.BeginsOtherwise(geometry_, file.cluster, file.name);
}

bool cDeferredObjects::IsSeenToBeOther(const sDirEntry &file, const cClusterRuns &runs) const
{
    return BeginsOtherwise(file) || EndsElsewhere(file, runs);
}

void cDeferredObjects::PutDeletedFile(sDirEntry file, bool isIntact)
{
    cClusterRuns runs = GuessClusters(file);
    if (EndsElsewhere(file, runs)) {
        file.flags |= vrfs_flag::kOverwritten;
        if (file.size > geometry_.clusterSize)
            runs = GoAroundOthers(file, runs.back().first + runs.back().count).value_or(runs);
    }
    if (guessed_.HasAnyOf(runs) || BeginsOtherwise(file))
        file.flags |= vrfs_flag::kOverwritten;
    if ((isIntact || file.HasCertainPlace()) && (file.flags & vrfs_flag::kOverwritten) == 0)
        used_.Mark(runs);
    guessed_.Mark(runs);
    writer_.PutGuessedFile(file, runs);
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
    // Computers keep chains on exFAT only for what lies in pieces.
    const bool liesInPieces =
        geometry_.entryBits == 32 && !file.isOnePiece && length > 1 && !hasChainsForAll_;
    if ((liesInPieces && left > 0) || used_.HasAnyOf(runs) || used_.AnySet(at, left))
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
