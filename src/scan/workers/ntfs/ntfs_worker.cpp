/*
 * Finds the NTFS volumes in a range of sectors and turns them into file trees. Attach comes first;
 * MapIntactVolume may then import a mounted volume, and ScanSectors gathers structures in found_.
 * BuildResults assigns these to volumes and builds the trees, and CollectResults hands them over,
 * best score first. The volumes share occupied_, so the order in which they are built matters.
 * stage_ tells whether building has run and whether it may run again.
 */
#include "scan/workers/ntfs/ntfs_worker.h"

#include "scan/workers/common/open_range.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/result_trees.h"
#include "scan/workers/ntfs/tree/log_evidence.h"
#include "scan/workers/ntfs/tree/mounted_volume.h"
#include "scan/workers/ntfs/volumes/hidden_tables.h"
#include "scan/workers/ntfs/volumes/volume_finder.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <utility>

namespace tessaro {

using namespace ntfs_scan;

namespace {
constexpr double kPercentToFind = 10; // the volumes, before they are built
} // namespace

// What the volumes have in common.
struct cVRFSUniScanWorkerNTFS::sEvidence {
    cFileParts files;
    cFolderNames folderNames;
    const cFileByTypeInfoProvider *fileTypes;
};

bool cVRFSUniScanWorkerNTFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    disk_ = OpenRange(source);
    // source_ stays unset when this fails, unless an earlier call set it, and BuildResults does
    // nothing without it.
    if (!disk_)
        return false;
    // Only the pointer is kept, so the source has to outlive the work with it.
    source_ = &source;
    readsLog_ = settings.readsNtfsLog;
    readsIndexes_ = settings.readsMountedIndexes;
    keepsVolumesWithoutFiles_ = settings.keepsVolumesWithoutFiles;
    occupied_.emplace(source.GetBlockCount());
    return true;
}

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerNTFS::MapIntactVolume(cVFS &mounted,
                                                                        cProgressNotifyTarget &progress)
{
    auto *volume = dynamic_cast<cVNTFS *>(&mounted);
    // Another file system makes the cast give null, and then no import is begun.
    if (!volume || !BeginImport())
        return std::nullopt;
    const sBuildContext context{disk_, nullptr, progress, *occupied_, imported_->result->GetStore()};
    return cMountedVolume(*volume, imported_->candidate, context).Import(readsIndexes_);
}

bool cVRFSUniScanWorkerNTFS::BeginImport()
{
    // The highest possible score puts the imported volume at the front in CollectResults.
    imported_ = sVolume{{.origin = eOrigin::Mounted, .score = UINT64_MAX}, MakeResult()};
    if (!imported_->result)
        imported_.reset();
    return imported_.has_value();
}

// Afterwards only the live files of the imported volume occupy space.
void cVRFSUniScanWorkerNTFS::ResetOccupiedSpace()
{
    // Starts from an empty map, since the marks of the former build belong to trees that are about
    // to be replaced.
    occupied_.emplace(source_->GetBlockCount());
    if (!imported_)
        return;
    for (const cVRFSObjPtr *object : imported_->result->GetStore().GetObjects()) {
        if ((object->flags & vrfs_flag::kDeleted) == 0)
            occupied_->Mark(object->GetRunList());
    }
}

std::unique_ptr<cVirtualRFS> cVRFSUniScanWorkerNTFS::MakeResult() const
{
    return MakeResultTree(*source_, eFsType::Ntfs, kRootNumber);
}

void cVRFSUniScanWorkerNTFS::ScanSectors(const cScanChunk &chunk)
{
    const cByteView bytes = chunk.From(0);
    // Examine answers at least 1, so the loop ends; a record at the end may carry i beyond the
    // count, which does no harm. Each call gets the bytes behind its sector too, because a
    // structure can span several.
    for (uint32_t i = 0; i < chunk.GetCount();)
        i += found_.Examine(chunk.GetFirstSector() + i, bytes.Sub(uint64_t{i} * kBlockSize));
}

bool cVRFSUniScanWorkerNTFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return found_.HasAnyIn(firstSector, sectorCount);
}

// Sectors that lie near each other are read in one call.
void cVRFSUniScanWorkerNTFS::ReadAgain(std::span<const uint64_t> sectors)
{
    // The sectors have to be in ascending order, because the distances are unsigned. The limit is
    // on the distance between the first and the last start in one read.
    constexpr uint64_t kMostAtOnce = 8192;
    constexpr uint64_t kLongest = cNtfsMftRecord::kLargest / kBlockSize;
    std::vector<uint8_t> buffer;
    cByteView came;
    uint64_t first = 0;
    for (size_t i = 0; i < sectors.size(); ++i) {
        const uint64_t sector = sectors[i];
        // There must be room for the largest record behind the sector, or a record could be cut
        // off. Nothing has come at the start, so the first sector leads to a read.
        if (!came.Has((sector - first) * kBlockSize, kLongest * kBlockSize)) {
            size_t last = i;
            // With sectors 100, 5000 and 9000 the first read covers 100 and 5000; 9000 is 8900
            // away from 100 and begins another.
            while (last + 1 < sectors.size() && sectors[last + 1] - sector < kMostAtOnce)
                ++last;
            buffer.resize((sectors[last] - sector + kLongest) * kBlockSize);
            // After a short read the view is shorter than the buffer, and a sector that is not
            // fully covered gets a read of its own.
            came = cByteView(buffer).Sub(0, ReadBytesTolerant(*disk_, sector * kBlockSize, buffer));
            first = sector;
        }
        found_.Examine(sector, came.Sub((sector - first) * kBlockSize));
    }
}

void cVRFSUniScanWorkerNTFS::BuildResults(const cFileByTypeInfoProvider *fileTypes,
                                          cProgressNotifyTarget &progress, eImported imported)
{
    if (!source_ || stage_ == eStage::UsedUp)
        return;
    // A second build must not find the space taken by the files of the first one.
    if (stage_ == eStage::Built)
        ResetOccupiedSpace();
    // Set before anything is built, because BuildVolume passes on to the builder whether the stage
    // is UsedUp.
    stage_ = imported == eImported::Keep ? eStage::Built : eStage::UsedUp;
    volumes_.clear();
    if (imported_ && imported == eImported::HandOver) {
        // Handing over moves the imported tree out for good. Otherwise imported_ stays, and the
        // volume takes part with the tree that TakeImportedTree gives; without one it is left out.
        volumes_.push_back(*std::exchange(imported_, std::nullopt));
    } else if (auto copy = imported_ ? TakeImportedTree(imported_->result, imported) : nullptr) {
        volumes_.push_back({imported_->candidate, std::move(copy)});
    }
    cPartialProgress finding(progress, 0, kPercentToFind);
    // A stop leaves no half-built volumes behind, and the imported one goes from the list with
    // them.
    if (!FindVolumes(fileTypes, finding) || !BuildVolumes(fileTypes, progress))
        volumes_.clear();
}

// This and the functions below answer false when the progress target asks to stop.
bool cVRFSUniScanWorkerNTFS::FindVolumes(const cFileByTypeInfoProvider *fileTypes,
                                         cProgressNotifyTarget &progress)
{
    std::vector<sVolumeCandidate> candidates;
    // At this point the list holds the imported volume or nothing.
    if (!volumes_.empty()) {
        ReadAgain(FindHiddenRecords(*disk_, volumes_.front().candidate, found_));
        // The hidden records were read out of the order of the disk, and some perhaps for the
        // second time.
        found_.Sort();
        candidates.push_back(std::move(volumes_.front().candidate));
    }
    const bool isWanted = ntfs_scan::FindVolumes(found_, *source_, fileTypes, candidates, progress);
    // The imported tree stays in the first entry through the resize, so its candidate has to be
    // still the first one when the candidates are moved back.
    volumes_.resize(candidates.size());
    for (size_t i = 0; i < candidates.size(); ++i)
        volumes_[i].candidate = std::move(candidates[i]);
    return isWanted;
}

bool cVRFSUniScanWorkerNTFS::BuildVolumes(const cFileByTypeInfoProvider *fileTypes,
                                          cProgressNotifyTarget &progress)
{
    std::vector<std::vector<uint32_t>> members(volumes_.size());
    for (uint32_t i = 0; i < found_.records.GetCount(); ++i) {
        // The number kept in a record is an index into volumes_, so the volumes must not change
        // places until the members are gathered.
        if (const uint16_t volume = found_.records[i].volume; volume != sFoundRecord::kNoVolume)
            members[volume].push_back(i);
    }

    // The volume that was formatted last is built first: its files have overwritten those of the earlier
    // ones.
    std::vector<size_t> order(volumes_.size());
    std::iota(order.begin(), order.end(), 0);
    // Sorts indexes and leaves volumes_ alone, since the members go by the same indexes. A time of
    // 0 comes last, and equal times keep their order.
    std::ranges::stable_sort(order, std::greater(),
                             [this](size_t i) { return volumes_[i].candidate.formatted; });
    sEvidence evidence{cFileParts(found_.records), cFolderNames(found_.folders), fileTypes};
    double done = kPercentToFind;
    for (const size_t i : order) {
        const double from = done;
        // Each volume gets its share of the 90 percent by its records: 500 members of 999 records
        // give 45. The 1 that is added avoids a division by zero when there are no records.
        done += (100 - kPercentToFind) * static_cast<double>(members[i].size()) /
                static_cast<double>(found_.records.GetCount() + 1);
        cPartialProgress part(progress, from, done);
        // Without members there is nothing to build, except for the imported volume, which brings
        // its tree along.
        if ((volumes_[i].result || !members[i].empty()) &&
            !BuildVolume(volumes_[i], std::move(members[i]), evidence, part))
            return false;
    }
    return true;
}

bool cVRFSUniScanWorkerNTFS::BuildVolume(sVolume &volume, std::vector<uint32_t> members, sEvidence &evidence,
                                         cProgressNotifyTarget &progress)
{
    if (!volume.result) {
        volume.result = MakeResult();
        // A tree that cannot be made costs this volume only; false would stop the others as well.
        if (!volume.result)
            return true;
    }
    cPartialProgress building(progress, 0, 70);
    cPartialProgress readingLog(progress, 70, 75);
    cPartialProgress linking(progress, 75, 100);
    const sBuildContext context{disk_,      evidence.fileTypes,        building,
                                *occupied_, volume.result->GetStore(), stage_ != eStage::UsedUp};
    cVolumeBuilder builder(found_.records, evidence.files, volume.candidate, context);
    // The log is opened from the tree itself, so the records must have been built into it before.
    if (!builder.Build(std::move(members)) || (readsLog_ && !AddLogEvidence(builder, volume, readingLog)))
        return false;
    builder.NameLostFolders(evidence.folderNames);
    builder.LinkTree(linking);
    // The entry stays in volumes_ without a tree, and CollectResults passes over it.
    if (!keepsVolumesWithoutFiles_ && !volume.result->GetStore().HasUserFiles())
        volume.result.reset();
    return true;
}

bool cVRFSUniScanWorkerNTFS::AddLogEvidence(cVolumeBuilder &builder, const sVolume &volume,
                                            cProgressNotifyTarget &progress)
{
    // Record 2 of an NTFS table is $LogFile.
    constexpr uint64_t kLogRecord = 2;
    const std::unique_ptr<cObjectHandle> log = volume.result->OpenStoredObject(kLogRecord);
    // A volume without a log is no reason to stop, it just has no such evidence.
    if (!log)
        return true;
    cLogEvidence evidence(builder, volume.candidate, found_.indexes);
    if (!evidence.Read(*log, progress))
        return false;
    evidence.MakeFiles();
    // Folders known from the log are named first; BuildVolume then goes on to the names from the
    // indexes on the disk.
    builder.NameLostFolders(cFolderNames(evidence.GetFolders()), vrfs_flag::kDeleted);
    return true;
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerNTFS::CollectResults()
{
    // Nothing was built after the import, so the imported tree is handed out as it is.
    if (stage_ == eStage::Scanning && imported_)
        volumes_.push_back(*std::exchange(imported_, std::nullopt));
    std::ranges::stable_sort(volumes_, std::greater(),
                             [](const sVolume &one) { return one.candidate.score; });
    std::vector<sScanResultEntry> results;
    for (auto &[volume, result] : volumes_) {
        if (!result)
            continue;
        cVFSRSharedMemoryStorageV4 &store = result->GetStore();
        if (!store.RootHasChildren()) // as when building failed before its end
            store.LinkObjectsIntoTree(nullptr);
        // A tree that is still empty after linking is not worth a result.
        if (!store.RootHasChildren())
            continue;
        // This moves the tree away, so store must not be used any more.
        results.push_back({.fileSystem = std::move(result),
                           .name = volume.label,
                           .firstSector = volume.start,
                           .sectorCount = volume.sectorCount,
                           .blockSize = volume.clusterSize,
                           .type = eFsType::Ntfs,
                           .rating = static_cast<uint32_t>(volume.origin)});
    }
    volumes_.clear();
    return results;
}

} // namespace tessaro
