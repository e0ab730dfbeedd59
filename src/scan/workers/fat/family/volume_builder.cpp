#include "scan/workers/fat/family/volume_builder.h"

#include "fs/core/object_handle.h"
#include "fs/fat/dir_entry.h"
#include "scan/workers/common/open_ended_progress.h"
#include "scan/workers/fat/family/deferred_objects.h"

#include <algorithm>

namespace tessaro::fat_scan {

using eStart = cFolderFormat::eStart;
using eFit = cFolderFormat::eFit;

namespace {

// Whether a sector that could not be read stands before the end of the folder.
bool LacksSectors(cByteView folder)
{
    for (size_t at = 0; at < folder.Size() && folder.U8(at) != 0; at += kFatEntrySize) {
        const cByteView sector = folder.Sub(at, kBlockSize);
        if (at % kBlockSize == 0 && std::ranges::count(sector, kBadSectorMarker) == kBlockSize)
            return true;
    }
    return false;
}

} // namespace

cVolumeBuilder::cVolumeBuilder(sVolumeRec &volume, uint32_t number, cVFSRSharedMemoryStorageV4 &store,
                               sBuildContext &context)
    : volume_(volume), geometry_(volume.geometry), number_(number), context_(context),
      fat_(context.disk, volume), writer_(volume, fat_.GetMapSize(), store, context.occupied),
      walked_(fat_.GetMapSize()), folderRuns_(volume.folderRuns), deferred_(volume.deferred)
{
}

uint64_t cVolumeBuilder::GetMostClusters(const sFolder &folder) const
{
    const uint64_t most = context_.format.GetMostFolderBytes();
    if (folder.size == 0)
        return folder.isOnePiece ? 1 : geometry_.CountClusters(most);
    return geometry_.CountClusters(std::min(folder.size, most));
}

sChain cVolumeBuilder::FindClusters(uint32_t first, uint64_t length, bool isOnePiece)
{
    if (!isOnePiece)
        return fat_.Follow(first, length);
    if (!geometry_.HasCluster(first) || !geometry_.HasCluster(first + length - 1))
        return {};
    return {{{first, length}}, length, true};
}

// Appends the sectors up to the end of the folder. True when that is not among them.
bool cVolumeBuilder::AppendSectors(uint64_t first, uint64_t count, std::vector<uint8_t> &bytes)
{
    uint64_t next = first;
    for (sDirSectorRec &record : context_.sectors.GetRange(first, count)) {
        if (record.isUsed || (!bytes.empty() && context_.format.GetHead(record.GetBytes())))
            return false;
        if (record.sector != next) // no name goes across a sector that is lost
            bytes.resize(bytes.size() + kBlockSize, kBadSectorMarker);
        record.AppendTo(bytes);
        record.isUsed = true;
        record.owner = number_;
        next = record.sector + 1;
        const uint32_t cluster = geometry_.ClusterAt(record.sector);
        // A sector with room left is the folder's last one, but the rest of its cluster is the folder's too.
        const uint64_t end =
            cluster == 0 || record.IsFull() ? record.sector + 1 : geometry_.SectorOf(cluster + 1);
        folderRuns_.AppendRun(static_cast<int64_t>(record.sector * kBlockSize),
                              (end - record.sector) * kBlockSize);
        if (cluster != 0)
            writer_.GetUsedClusters().SetBit(cluster, true);
        if (!record.IsFull())
            return false;
    }
    return next == first + count;
}

std::vector<sDirEntry> cVolumeBuilder::ReadEntries(cByteView bytes, uint32_t id, uint32_t cluster,
                                                   eStart start)
{
    sFolderContent content = context_.format.Read(bytes, start, geometry_);
    if (id == geometry_.GetRootId() && !content.label.empty() && (!IsMounted() || volume_.label.empty()))
        volume_.label = content.label;
    uint32_t near = cluster;
    for (sDirEntry &entry : content.entries) {
        entry.parent = id;
        entry.nearCluster = near;
        if (geometry_.HasCluster(entry.cluster) && (!entry.IsDeleted() || entry.cluster > UINT16_MAX))
            near = static_cast<uint32_t>(entry.cluster + geometry_.CountClusters(entry.size));
    }
    return std::move(content.entries);
}

// --- What the root leads to

bool cVolumeBuilder::AddLiveTree(cProgressNotifyTarget &progress)
{
    constexpr uint64_t kEntriesAtHalf = 100;
    cOpenEndedProgress steps(progress, kEntriesAtHalf);
    std::vector<sFolder> folders;
    if (geometry_.HasRootArea())
        steps.Step(AddLiveEntries(ReadRootArea(), geometry_.GetRootId(), folders));
    else if (geometry_.HasCluster(geometry_.rootCluster))
        folders.push_back({geometry_.rootCluster});

    for (size_t i = 0; i < folders.size(); ++i) {
        const sFolder folder = folders[i];
        if (!steps.Step(AddLiveEntries(ReadLiveFolder(folder), folder.cluster, folders)))
            return false;
    }
    return true;
}

std::vector<uint8_t> cVolumeBuilder::ReadRootArea()
{
    constexpr uint64_t kUsualSectors = 32;

    const uint64_t count =
        std::min(geometry_.HasFat() ? geometry_.dataStart - geometry_.GetFatsEnd() : kUsualSectors,
                 context_.format.GetMostFolderBytes() / kBlockSize);
    const uint64_t first = geometry_.dataStart - count;
    std::vector<uint8_t> bytes;
    if (!IsMounted()) {
        AppendSectors(first, count, bytes);
        return bytes;
    }
    bytes.resize(count * kBlockSize);
    bytes.resize(ReadBytesTolerant(*context_.disk, first * kBlockSize, bytes, eBadSectors::Mark));
    folderRuns_.AppendRun(static_cast<int64_t>(first * kBlockSize), bytes.size());
    return bytes;
}

// The bytes of the folder; none when it was read before, which ends loops.
std::vector<uint8_t> cVolumeBuilder::ReadLiveFolder(const sFolder &folder)
{
    if (!geometry_.HasCluster(folder.cluster) || walked_.TestBit(folder.cluster))
        return {};
    sChain chain = FindClusters(folder.cluster, GetMostClusters(folder), folder.isOnePiece);
    if (chain.runs.empty() || walked_.HasAnyOf(chain.runs))
        chain = {{{folder.cluster, 1}}, 1};
    walked_.Mark(chain.runs);
    return IsMounted() ? ImportFolder(chain) : CollectFolderSectors(folder, chain);
}

std::vector<uint8_t> cVolumeBuilder::ImportFolder(const sChain &chain)
{
    writer_.GetUsedClusters().Mark(chain.runs);
    const cExtentMap extents = geometry_.ToExtents(chain.runs, context_.format.GetMostFolderBytes());
    for (const sExtent &run : extents.GetExtents())
        folderRuns_.AppendRun(run.volumeOffset, run.length);
    std::vector<uint8_t> bytes(extents.GetEnd());
    cDirectlyMappedObjectHandle handle(context_.disk, extents, bytes.size(), eBadSectors::Mark);
    bytes.resize(handle.ReadAt(0, bytes));
    if (bytes.size() < extents.GetEnd()) // the disk ends before the folder
        bytes.resize(bytes.size() + kBlockSize, kBadSectorMarker);
    return bytes;
}

// The bytes of the folder, from the sectors that the scan kept. A folder whose chain breaks off at a full
// cluster gives none: AddLostFolders will guess how it goes on.
std::vector<uint8_t> cVolumeBuilder::CollectFolderSectors(const sFolder &folder, const sChain &chain)
{
    sDirSectorRec *first = context_.sectors.Find(geometry_.SectorOf(folder.cluster));
    if (first && context_.format.GetHead(first->GetBytes()) &&
        !context_.evidence.FindHead(geometry_, folder.cluster))
        return {};
    const uint64_t end = geometry_.SectorOf(chain.runs.back().first + chain.runs.back().count);
    const sDirSectorRec *last = context_.sectors.Find(end - 1);
    if (!chain.hasEnded && chain.length < GetMostClusters(folder) && last && last->IsFull()) {
        lostFolders_[folder.cluster] = folder;
        if (first && !first->isUsed)
            first->owner = number_;
        return {};
    }

    std::vector<uint8_t> bytes;
    for (const sClusterRun &run : chain.runs) {
        // A sector that was not recognised does not end the folder, but no name goes across it.
        if (!AppendSectors(geometry_.SectorOf(run.first), run.count * geometry_.GetClusterSectors(), bytes) &&
            !bytes.empty())
            bytes.resize(bytes.size() + kBlockSize, kBadSectorMarker);
    }
    return bytes;
}

size_t cVolumeBuilder::AddLiveEntries(cByteView bytes, uint32_t id, std::vector<sFolder> &subfolders)
{
    const eStart start = IsMounted() && id != geometry_.GetRootId() ? eStart::Unknown : eStart::Entries;
    const std::vector<sDirEntry> entries = ReadEntries(bytes, id, id, start);
    for (const sDirEntry &entry : entries) {
        if (entry.isFolder && !entry.IsDeleted()) {
            writer_.PutFolder(entry);
            subfolders.push_back({entry.cluster, entry.size, entry.isOnePiece});
        } else if (entry.isFolder || entry.IsDeleted() || !TryPutLiveFile(entry)) {
            Defer(entry);
        }
    }
    if (IsMounted() && LacksSectors(bytes))
        writer_.NoteLostEntries(id);
    return entries.size();
}

// False when its chain is not whole. What a mounted volume says counts as it does for its reader; elsewhere
// the FAT may be that of another time, and the chain has to fit the file exactly.
bool cVolumeBuilder::TryPutLiveFile(const sDirEntry &entry)
{
    const uint64_t length = geometry_.CountClusters(entry.size);
    const sChain chain =
        length == 0 ? sChain{.hasEnded = true} : FindClusters(entry.cluster, length, entry.isOnePiece);
    const bool isWhole = IsMounted() ? chain.hasEnded || chain.length == length
                                     : chain.hasEnded && chain.length == length &&
                                           !writer_.GetUsedClusters().HasAnyOf(chain.runs);
    if (isWhole)
        writer_.PutLiveFile(entry, chain.runs);
    return isWhole;
}

void cVolumeBuilder::Defer(const sDirEntry &entry)
{
    if (!entry.isFolder && entry.size == 0)
        writer_.PutGuessedFile(entry, {});
    else if (entry.size <= geometry_.GetSectorCount() * kBlockSize || (IsMounted() && !entry.IsDeleted()))
        deferred_.Add(entry);
}

const cBitMap &cVolumeBuilder::EndImport()
{
    volume_.folderRuns = std::move(folderRuns_);
    volume_.deferred = std::move(deferred_);
    return writer_.GetUsedClusters();
}

// --- What only the scan has seen

std::optional<int> cVolumeBuilder::Weigh(uint64_t sector, std::span<const sDirEntry> entries) const
{
    constexpr int kLeastWeight = -2; // what chance gives
    // A folder may have grown far behind its files, which show themselves then.
    const bool isPossible =
        CanHold(volume_, sector, entries) || (volume_.IsOpenEnded() && geometry_.ClusterAt(sector) != 0 &&
                                              context_.evidence.LookForFiles(geometry_, entries).IsProof());
    if (!isPossible)
        return std::nullopt;
    const int folders = context_.evidence.CountFoundFolders(geometry_, entries);
    const int weight = folders + WeighClusterSize(geometry_.clusterSize, entries);
    if (weight < kLeastWeight)
        return std::nullopt;
    // A folder does not lie inside a file, and goes on at the start of a cluster unless that sector is lost.
    const bool isLikelyPlace =
        !writer_.IsUsed(geometry_.ClusterAt(sector)) && (geometry_.BeginsCluster(sector) || weight > 0);
    if (isLikelyPlace || folders > 0 || context_.evidence.LookForFiles(geometry_, entries).IsProof())
        return weight;
    return std::nullopt;
}

void cVolumeBuilder::TakeSectors(const cFolderSectors::cRange &sectors, std::span<const sDirEntry> entries)
{
    for (sDirSectorRec &record : sectors)
        record.owner = number_;
    if (const std::optional<sFolderHead> head = context_.format.GetHead(sectors.front().GetBytes()))
        lostFolders_.try_emplace(head->self, sFolder{head->self});
    for (const sDirEntry &entry : entries) {
        if (entry.isFolder && !context_.format.HasHeads())
            lostFolders_.try_emplace(entry.cluster, sFolder{entry.cluster, entry.size, entry.isOnePiece});
    }
}

bool cVolumeBuilder::AddLostFolders(cProgressNotifyTarget &progress)
{
    const std::vector<uint32_t> liveFolders = writer_.GetFolders();
    for (uint32_t i = 0; i < deferred_.GetCount() && !context_.format.HasHeads(); ++i) {
        if (const sEntryFacts &entry = deferred_[i]; entry.isFolder)
            lostFolders_.try_emplace(entry.cluster, sFolder{entry.cluster, entry.size, entry.isOnePiece});
    }
    const auto isWaiting = [this](const sDirSectorRec *record) {
        return record && !record->isUsed && record->owner == number_;
    };
    double done = 0;
    for (const auto &[cluster, folder] : lostFolders_) {
        if (geometry_.HasCluster(cluster) && isWaiting(context_.sectors.Find(geometry_.SectorOf(cluster))))
            AddLostFolder(folder, geometry_.SectorOf(cluster), cluster);
        if (!progress.ReportPercent(90 * done++ / static_cast<double>(lostFolders_.size())))
            return false;
    }
    ContinueCutFolders(liveFolders);
    // Without a head, a folder of FAT is the middle of one that nobody knows. One of exFAT may be whole.
    for (const sDirSectorRec &record :
         context_.sectors.GetRange(geometry_.dataStart, geometry_.GetSectorCount())) {
        if (!isWaiting(&record))
            continue;
        const uint32_t cluster = geometry_.ClusterAt(record.sector);
        AddLostFolder({cluster}, record.sector, context_.format.HasHeads() ? kUnknownParent : cluster);
        if (!progress.ReportPercent(90))
            return false;
    }
    return true;
}

// Where both FATs are damaged, a mounted volume shows the beginning of a folder alone.
void cVolumeBuilder::ContinueCutFolders(std::span<const uint32_t> folders)
{
    if (!IsMounted() || !context_.format.HasHeads()) // folders of exFAT mostly have no chain
        return;
    for (const uint32_t folder : folders) {
        const sChain chain = fat_.Follow(folder, GetMostClusters({folder}));
        if (chain.hasEnded)
            continue;
        const uint64_t last =
            chain.runs.empty() ? folder : chain.runs.back().first + chain.runs.back().count - 1;
        std::vector<uint8_t> bytes(geometry_.clusterSize);
        bytes.resize(ReadBytesTolerant(*context_.disk, geometry_.SectorOf(last) * kBlockSize, bytes,
                                       eBadSectors::Short));
        const bool isFull = bytes.size() == geometry_.clusterSize &&
                            !cFatDirEntry(cByteView(bytes).Sub(bytes.size() - kFatEntrySize)).IsEnd();
        if (const uint32_t next = isFull ? GuessNextCluster(bytes, static_cast<uint32_t>(last)) : 0)
            AddLostFolder({next}, geometry_.SectorOf(next), folder);
    }
}

void cVolumeBuilder::AddLostFolder(const sFolder &folder, uint64_t sector, uint32_t id)
{
    std::vector<uint8_t> bytes;
    uint32_t cluster = folder.cluster;
    for (uint64_t left = GetMostClusters(folder);
         AppendSectors(sector, geometry_.SectorOf(cluster + uint64_t{1}) - sector, bytes) && --left != 0;) {
        const uint32_t next = folder.isOnePiece ? cluster + 1 : fat_.GetNext(cluster);
        if (FindFreeContinuation(next))
            cluster = next;
        else
            cluster = folder.isOnePiece || fat_.IsEndOfChain(next) ? 0 : GuessNextCluster(bytes, cluster);
        if (cluster == 0)
            break;
        sector = geometry_.SectorOf(cluster);
    }

    if (const std::optional<sFolderHead> head = context_.format.GetHead(bytes))
        writer_.PutNamelessFolder(id, head->parent == 0 ? geometry_.GetRootId() : head->parent);
    else if (id != kUnknownParent)
        writer_.PutNamelessFolder(id, kUnknownParent);
    for (sDirEntry &entry : ReadEntries(bytes, id, folder.cluster, eStart::Entries)) {
        entry.isUnreachable = IsMounted();
        if (entry.isFolder || entry.IsDeleted() || entry.isUnreachable || entry.isOnePiece ||
            !TryPutLiveFile(entry))
            Defer(entry);
    }
}

// The first sector of the cluster, when that holds entries which no folder has or begins with.
const sDirSectorRec *cVolumeBuilder::FindFreeContinuation(uint32_t cluster) const
{
    const sDirSectorRec *record =
        geometry_.HasCluster(cluster) ? context_.sectors.Find(geometry_.SectorOf(cluster)) : nullptr;
    const bool isFree = record && !record->isUsed && !lostFolders_.contains(cluster) &&
                        (record->owner == number_ || record->owner == kNoOwner) &&
                        !context_.format.GetHead(record->GetBytes());
    return isFree ? record : nullptr;
}

// A folder gets a further cluster when a file is written for which it has no room. So that cluster is looked
// for behind the folder's last file, and behind the folder itself. A name that goes across the border tells
// for sure. Without one, the first cluster counts if no other folder begins before it; that errs when the
// folder was just full, and then files come into the wrong folder. 0 when nothing fits.
uint32_t cVolumeBuilder::GuessNextCluster(cByteView bytes, uint32_t cluster) const
{
    constexpr int kMostCandidates = 16;
    constexpr int kMostSectors = 4096;
    constexpr size_t kTail = 4 * kBlockSize;
    const cByteView tail = bytes.Sub(bytes.Size() - std::min(bytes.Size(), kTail));
    uint32_t lastFile = cluster;
    for (const sDirEntry &entry : context_.format.Read(tail, eStart::Entries, geometry_).entries) {
        if (!entry.isFolder && geometry_.HasCluster(entry.cluster))
            lastFile = entry.cluster;
    }

    uint32_t possible = 0;
    const cFolderSectors &sectors = context_.sectors;
    for (const uint32_t from : {std::max(lastFile, cluster), cluster, lastFile}) {
        const auto otherFolder = lostFolders_.upper_bound(from);
        auto record = sectors.FindCeil(geometry_.SectorOf(from));
        for (int seen = 0, tried = 0;
             record != sectors.GetAll().end() && seen < kMostSectors && tried < kMostCandidates;
             ++record, ++seen) {
            const uint32_t next = geometry_.ClusterAt(record->sector);
            if (record->isUsed || !geometry_.BeginsCluster(record->sector) || !FindFreeContinuation(next))
                continue;
            const eFit fit = context_.format.Continues(tail, record->GetBytes());
            if (fit == eFit::Sure)
                return next;
            if (tried++ == 0 && possible == 0 && fit == eFit::Possible && record->owner == number_ &&
                (otherFolder == lostFolders_.end() || otherFolder->first > next))
                possible = next;
        }
    }
    return possible;
}

bool cVolumeBuilder::Finish(cProgressNotifyTarget &progress)
{
    if (!cDeferredObjects(std::move(deferred_), geometry_, context_.evidence, fat_, writer_).Place(progress))
        return false;
    writer_.LinkTree(nullptr);
    return true;
}

} // namespace tessaro::fat_scan
