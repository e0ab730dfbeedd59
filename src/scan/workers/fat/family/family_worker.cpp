/*
 * Turns the volumes and folder sectors that a scan has gathered into finished trees. Attach comes
 * first, since all reading needs disk_ and source_. An intact mounted volume is imported ahead of
 * the rebuild, as imported_ and a record in volumes_. BuildResults weighs the boot sectors, lets
 * the volumes take their folders in order of certainty, shares out what is left and fills
 * results_, which CollectResults empties. It leaves volumes_ and the bytes in sectors_ in place,
 * so it can run again.
 */
#include "scan/workers/fat/family/family_worker.h"

#include "scan/workers/common/open_range.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/result_trees.h"
#include "scan/workers/fat/family/lone_folders.h"
#include "scan/workers/fat/family/saved_parts.h"
#include "scan/workers/fat/family/sharing_out.h"

#include <algorithm>

namespace tessaro::fat_scan {
namespace {

// The mounted volume has this key wherever its clusters lie, and LoadImported looks for it there.
// A boot sector met later at sector 0 finds the key taken and changes nothing.
constexpr uint64_t kMountedKey = 0;

// Formatters leave room before and behind the FAT and need not clear it: the first folders of the volume that
// was there before may lie in it. So the units begin before the clusters do.
sFreeSpaceHolder MapUsedSpace(const sVolumeGeometry &geometry, const cBitMap &usedClusters)
{
    // With clusters of 64 sectors and dataStart 1000, 15 units come before the clusters and the
    // first unit begins at sector 40. The first cluster is then unit 15, at 40 + 15 * 64 = 1000,
    // so units and clusters share their borders.
    const uint64_t unitsBefore = geometry.dataStart / geometry.GetClusterSectors();
    sFreeSpaceHolder space{.used = {},
                           .firstSector = geometry.dataStart % geometry.GetClusterSectors(),
                           .sectorsPerUnit = geometry.GetClusterSectors()};
    space.used.Create(unitsBefore + usedClusters.GetSize() - kFirstCluster, false);

    // With a root area, all from the first FAT up to the clusters is in use. Without one, only the
    // FATs are, and the gap behind them stays free to be searched.
    const uint64_t tablesEnd = geometry.HasRootArea() ? geometry.dataStart : geometry.GetFatsEnd();
    cExtentMap tables;
    tables.AppendRun(static_cast<int64_t>(geometry.fat1 * kBlockSize),
                     (std::clamp(geometry.dataStart, geometry.fat1, tablesEnd) - geometry.fat1) * kBlockSize);
    space.MarkUsed(tables.GetExtents());
    // The condition itself skips the clear clusters, so the body begins at a set one, or the loop
    // ends at the end of the map.
    for (uint64_t at = kFirstCluster; (at += usedClusters.CountClearRun(at)) < usedClusters.GetSize();) {
        const uint64_t count = usedClusters.CountSetRun(at);
        space.used.SetRange(unitsBefore + at - kFirstCluster, count, true);
        at += count;
    }
    return space;
}

} // namespace

bool cFamilyWorker::Attach(sPartRecord &source, const sScanSettings &settings)
{
    disk_ = OpenCachedRange(source);
    if (!disk_)
        return false;
    source_ = &source;
    codePage_ = settings.dosCodePage;
    return true;
}

std::array<uint8_t, kBlockSize> cFamilyWorker::ReadSector(uint64_t sector) const
{
    std::array<uint8_t, kBlockSize> bytes;
    // A failed read may have left part of the buffer written, so all of it is cleared.
    if (sector >= GetSourceSectors() ||
        disk_->ReadBlocksAt(static_cast<int64_t>(sector), bytes.data(), 1) != 1)
        bytes.fill(0);
    return bytes;
}

cExtentMap cFamilyWorker::RunOfSectors(uint64_t first, uint64_t count) const
{
    cExtentMap runs;
    if (first < GetSourceSectors())
        runs.AppendRun(static_cast<int64_t>(first * kBlockSize), count * kBlockSize);
    return runs;
}

void cFamilyWorker::RegisterVolume(cByteView bootSector, uint64_t position, const sVolumeGeometry &geometry)
{
    // A boot sector 6 sectors behind its original looks for a volume at its own position less 6.
    // Distance 0 finds the sector itself if it is known already. A volume there with entries of
    // another width is a different one, so this sector is still registered.
    const auto original = volumes_.find(position - GetBackupDistance(bootSector));
    if (original == volumes_.end() || original->second.geometry.entryBits != geometry.entryBits)
        volumes_.try_emplace(position, sVolumeRec{geometry, eOrigin::BootSector});
}

bool cFamilyWorker::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    // A folder has to begin in the range: a recorded sector with none recorded just before it, or
    // one with a head. Sectors that only go on from a run before the range do not claim it. For
    // sector 0 the subtraction wraps to a number that is not found, so it counts as a beginning.
    for (auto at = sectors_.FindCeil(firstSector);
         at != sectors_.GetAll().end() && at->sector - firstSector < sectorCount; ++at) {
        if (!sectors_.Find(at->sector - 1) || GetFormat().GetHead(at->GetBytes()))
            return true;
    }
    return false;
}

std::unique_ptr<cVirtualRFS> cFamilyWorker::MakeResult(const sVolumeRec &volume) const
{
    return MakeResultTree(*source_, type_, volume.geometry.GetRootId(), codePage_);
}

sBuildContext cFamilyWorker::MakeContext(const cFileByTypeInfoProvider *fileTypes)
{
    return {disk_, GetFormat(), sectors_, cEvidence(*disk_, GetFormat(), sectors_, fileTypes),
            cOccupiedSpace(GetSourceSectors())};
}

std::optional<sFreeSpaceHolder> cFamilyWorker::MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress)
{
    const std::optional<sVolumeGeometry> geometry = GetMountedGeometry(mounted);
    if (!geometry)
        return std::nullopt;
    sVolumeRec &volume = volumes_[kMountedKey] = {*geometry, eOrigin::Mounted};
    if (const auto *name = mounted.GetRecord().Find<cPartNameData>())
        volume.label = name->name;
    imported_ = MakeResult(volume);
    if (!imported_)
        return std::nullopt;

    sBuildContext context = MakeContext(nullptr);
    cVolumeBuilder builder(volume, 0, imported_->GetStore(), context);
    if (!builder.AddLiveTree(progress))
        return std::nullopt;
    return MapUsedSpace(*geometry, builder.EndImport());
}

void cFamilyWorker::BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                                 eImported imported)
{
    results_.clear();
    // Owners are numbers of builders, which are given out anew below; those of an earlier rebuild
    // would name the wrong volumes.
    sectors_.ForgetUses();
    sBuildContext context = MakeContext(fileTypes);
    CheckBootSectors(context.evidence);

    // The surer a volume is, the earlier it takes its sectors.
    std::vector<sBuild> builds;
    cPartialProgress beginning(progress, 0, 20);
    bool goesOn = true;
    // The callback cannot tell its callers to stop. Once a volume has been broken off, goesOn
    // makes the later calls do nothing, and it is checked before the sharing out.
    const cOnVolume begin = [&](cVolumes::iterator volume) {
        goesOn = goesOn && BeginVolume(volume, builds, context, beginning, imported);
    };
    for (const eOrigin origin :
         {eOrigin::Mounted, eOrigin::BootSector, eOrigin::Inferred, eOrigin::Subfolders}) {
        for (auto volume = volumes_.begin(); volume != volumes_.end(); ++volume) {
            if (volume->second.origin == origin)
                begin(volume);
        }
    }
    InferVolumes(context, begin, beginning);
    FindVolumesOfLoneFolders(
        context, volumes_, [&](sShape shape) { AddInferredVolume(shape, context, begin); }, beginning);

    // The order has to stay that of builds: each builder got its index there as its number, so
    // builders[n] is the one with number n.
    std::vector<cVolumeBuilder *> builders;
    for (const sBuild &build : builds)
        builders.push_back(build.builder.get());
    cPartialProgress sharing(progress, 20, 30);
    if (!goesOn || !ShareOutSectors(builders, context, sharing))
        return;

    // With 6 volumes each gets 10 percent, half for folders and half for files, and the last ends
    // at 90. Only a complete run reports 100.
    const double share = 70 / static_cast<double>(builds.size() + 1);
    double done = 30;
    for (sBuild &build : builds) {
        cPartialProgress folders(progress, done, done + share / 2);
        cPartialProgress files(progress, done + share / 2, done + share);
        done += share;
        // Left out only now, after it has taken its sectors, so that they do not go to other
        // volumes.
        if (!IsWanted(build.builder->GetVolume()))
            continue;
        // Volumes handed over before a break stay in results_.
        if (!build.builder->AddLostFolders(folders) || !build.builder->Finish(files))
            return;
        HandOver(build);
    }
    progress.ReportPercent(100);
}

// A boot sector may be the copy of one that is lost. One that nothing bears out in either place is a pattern
// in some program or all that is left of its volume, and would only take the folders of others.
void cFamilyWorker::CheckBootSectors(const cEvidence &evidence)
{
    for (auto at = volumes_.begin(); at != volumes_.end();) {
        const auto &[key, volume] = *at;
        bool isKept = volume.origin != eOrigin::BootSector;
        if (!isKept) {
            // A boot sector at 2054 with distance 6 is weighed there and as if it stood at 2048.
            // If it weighs 1 in place and 3 when moved, a record for 2048 is added, unless one
            // exists, and that for 2054 goes. On a tie it stays where it was found, provided that
            // it weighs more than 0.
            const uint64_t distance = GetBackupDistance(ReadSector(key));
            const sVolumeGeometry moved = volume.geometry.MovedBack(distance);
            const int weight = WeighBootSector(volume.geometry, evidence);
            const bool isCopy = WeighBootSector(moved, evidence) > weight;
            if (isCopy)
                volumes_.try_emplace(key - distance, sVolumeRec{moved, eOrigin::BootSector});
            isKept = !isCopy && weight > 0;
        }
        at = isKept ? std::next(at) : volumes_.erase(at);
    }
}

bool cFamilyWorker::BeginVolume(cVolumes::iterator at, std::vector<sBuild> &builds, sBuildContext &context,
                                cProgressNotifyTarget &progress, eImported imported)
{
    sVolumeRec &volume = at->second;
    // The import has already filled the tree and the folder runs of this volume, so they are kept
    // and AddLiveTree is not run again. Other volumes start afresh, without what an earlier
    // rebuild noted.
    const bool isImported = volume.origin == eOrigin::Mounted && imported_;
    if (!isImported) {
        volume.folderRuns.Clear();
        volume.deferred = {};
    }
    std::unique_ptr<cVirtualRFS> result =
        isImported ? TakeImportedTree(imported_, imported) : MakeResult(volume);
    // A volume without a tree is passed over; false would end the whole rebuild.
    if (!result)
        return true;

    auto builder = std::make_unique<cVolumeBuilder>(volume, static_cast<uint32_t>(builds.size()),
                                                    result->GetStore(), context);
    builds.push_back({at->first, std::move(result), std::move(builder)});
    return isImported || builds.back().builder->AddLiveTree(progress);
}

// An inferred volume ends before the next one at the latest.
uint64_t cFamilyWorker::CountSectors(const cVolumeBuilder &builder) const
{
    // A copy, so that the shortening below does not reach the volume itself.
    sVolumeGeometry geometry = builder.GetVolume().geometry;
    // The next volume is looked for behind the last folder run, not behind the start of this
    // volume. With folders at sectors 5000 and 90000 and other volumes at 60000 and 200000, the
    // end is set before 200000; the one at 60000 would cut off a folder.
    uint64_t lastFolder = 0;
    for (const sExtent &run : builder.GetFolderRuns().GetExtents())
        lastFolder = std::max(lastFolder, static_cast<uint64_t>(run.volumeOffset) / kBlockSize);
    if (const auto next = volumes_.upper_bound(lastFolder);
        next != volumes_.end() && builder.GetVolume().origin >= eOrigin::Inferred)
        geometry.EndBefore(next->first);
    return geometry.GetSectorCount();
}

void cFamilyWorker::HandOver(sBuild &build)
{
    const sVolumeRec &volume = build.builder->GetVolume();
    const sVolumeGeometry &geometry = volume.geometry;
    if (!build.result->GetStore().RootHasChildren())
        return;
    // Added after the test for an empty root, so metadata alone does not make a result.
    for (const sMetadataFile &file : GetMetadataFiles(build.key, *build.builder))
        build.builder->GetWriter().AddMetadataFile(file.number, file.name, file.runs);

    results_.push_back({.fileSystem = std::move(build.result),
                        .name = volume.label,
                        .firstSector = geometry.dataStart,
                        .sectorCount = CountSectors(*build.builder),
                        .blockSize = geometry.clusterSize,
                        .type = type_,
                        .rating = static_cast<uint32_t>(volume.origin),
                        .bootSector = build.key,
                        .folders = build.builder->GetFolderRuns()});
    // The builder works on the store of the tree that has just been given away, so it ends here.
    build.builder.reset();
}

std::vector<sScanResultEntry> cFamilyWorker::CollectResults()
{
    // Rating 0 comes first, the others follow by place alone. The cast puts clusters that begin
    // before the range, whose sector has wrapped around, in front: 2^64 - 8 sorts as -8.
    std::ranges::stable_sort(results_, {}, [](const sScanResultEntry &result) {
        return std::pair(result.rating != 0, static_cast<int64_t>(result.firstSector));
    });
    return std::exchange(results_, {});
}

bool cFamilyWorker::SaveVolumes(cScanStateWriter &out, cSaveVolume write) const
{
    out.Number(volumes_.size(), 4);
    for (const auto &[key, volume] : volumes_) {
        out.Number(key, 8);
        write(volume, out);
    }
    out.Number(imported_ ? 1 : 0, 1);
    if (!imported_)
        return true;
    // Linking changes the store, so it is done on a copy and the imported tree stays as it is for
    // the next rebuild.
    cVFSRSharedMemoryStorageV4 linked;
    linked.CopyFrom(imported_->GetStore());
    linked.LinkObjectsIntoTree(nullptr);
    return VRFSSaveState(linked, out) == eScanState::Done;
}

// False for a volume that cannot be read, is not possible or repeats a key; those read before it
// then remain in volumes_. The folder sectors are not part of what SaveVolumes writes, so sectors_
// is left empty here.
bool cFamilyWorker::LoadVolumes(cScanStateReader &in, const cLoadVolume &read)
{
    volumes_.clear();
    sectors_.Clear();
    for (uint64_t left = in.Number(4); left > 0; --left) {
        const uint64_t key = in.Number(8);
        sVolumeRec volume;
        if (!read(key, volume) || in.HasFailed() || !IsPossibleVolume(volume) ||
            !volumes_.emplace(key, std::move(volume)).second)
            return false;
    }
    return LoadImported(in);
}

bool cFamilyWorker::LoadImported(cScanStateReader &in)
{
    imported_.reset();
    if (in.Number(1) == 0)
        return !in.HasFailed();
    // The tree needs the record of its volume, from which MakeResult takes the root id.
    // LoadVolumes has to have read the volumes first.
    const auto volume = volumes_.find(kMountedKey);
    if (volume == volumes_.end() || volume->second.origin != eOrigin::Mounted)
        return false;
    imported_ = MakeResult(volume->second);
    if (!imported_ || VRFSLoadState(imported_->GetStore(), in) != eScanState::Done)
        return false;
    // Without a root area the root is a cluster chain, and its first cluster is taken from the
    // tree just loaded. With one, the id in the tree has to match the geometry as it stands.
    sVolumeGeometry &geometry = volume->second.geometry;
    if (!geometry.HasRootArea())
        geometry.rootCluster = static_cast<uint32_t>(imported_->GetRootId());
    return imported_->GetRootId() == geometry.GetRootId();
}

} // namespace tessaro::fat_scan
