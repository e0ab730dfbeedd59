#include "scan/workers/refs/family_worker.h"

#include "base/text/utf8.h"
#include "fs/dedup/dedup_obj.h"
#include "fs/refs/vrefs_family.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/open_ended_progress.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/result_trees.h"
#include "scan/workers/common/volume_import.h"
#include "scan/workers/refs/tree_writer.h"

#include <functional>
#include <set>
#include <utility>

namespace tessaro::refs_scan {
namespace {

using eKind = sReFsEntry::eKind;

class cImport {
public:
    cImport(cVReFSFamily &mounted, cVFSRSharedMemoryStorageV4 &store, cProgressNotifyTarget &progress,
            std::function<void(const sReFsPage &)> onPage)
        : mounted_(mounted), tables_(mounted.GetTables()), store_(store), progress_(progress),
          steps_(progress, kRowsAtHalf), onPage_(std::move(onPage))
    {
    }

    std::optional<sFreeSpaceHolder> Run()
    {
        space_ = MakeFreeSpace(mounted_, mounted_.GetRecord().GetBlockCount());
        if (!space_)
            return std::nullopt;
        const uint64_t first = tables_.GetVersion() == eReFs::Version1 ? kReFsFirstFolder : kReFsRootFolder;
        std::set<uint64_t> folders;
        const eListing ended =
            tables_.WalkObjects(first, Rules(0), [&](uint64_t id, const cReFsPageRef &root) {
                return steps_.Step() &&
                       (id > kReFsLastFolder || !folders.insert(id).second || ImportFolder(id, root));
            });
        // Without any folder, all that the scan finds would pass for deleted.
        if (ended == eListing::Stopped || folders.empty())
            return std::nullopt;
        for (const uint64_t folder : folders)
            PutUnlistedFolder(folder);
        isDamaged_ |= ended == eListing::Damaged;
        if (isDamaged_ && !MarkDamagedFolders(mounted_, store_, progress_))
            return std::nullopt;
        return std::move(space_);
    }

private:
    static constexpr uint64_t kRowsAtHalf = 100'000;

    sReFsWalk Rules(uint64_t table)
    {
        return {.tables = {table}, .onPage = [this](const sReFsPage &page) {
                    space_->MarkUsed(page.GetExtents());
                    onPage_(page);
                }};
    }

    // False when it was stopped; damage costs only its branch.
    bool ImportFolder(uint64_t folder, const cReFsPageRef &root)
    {
        const auto import = [&](const cReFsRow &row, const sReFsPage *page) {
            const sReFsEntry entry = ReadReFsEntry(tables_.GetVersion(), row);
            isDamaged_ |= entry.kind == eKind::Damaged;
            if (cVRFSObjPtr *object = entry.IsName() ? Put(entry, folder, page->PlaceOf(row)) : nullptr)
                object->flags |= FlagsOfEntriesIn(folder);
            return steps_.Step();
        };
        const eListing ended = tables_.WalkTree(root, Rules(folder), import);
        isDamaged_ |= ended == eListing::Damaged;
        return ended != eListing::Stopped;
    }

    // One that no folder lists, or whose entry is lost, stands where its own record says.
    void PutUnlistedFolder(uint64_t folder)
    {
        const uint64_t id = IdOfReFsFolder(folder);
        const std::optional<cFSObject> own =
            store_.FindObject(id) ? std::nullopt : mounted_.GetObjectById(id);
        if (!own || (folder < kReFsRootFolder && own->name.empty()))
            return;
        store_.PutFolder(id, {own->parentId, own->name, {own->modified, own->accessed, own->created}});
        store_.AddFlags(id, FlagsOfEntriesIn(folder));
    }

    cVRFSObjPtr *Put(const sReFsEntry &entry, uint64_t folder, uint64_t rowPlace)
    {
        const sVRFSEntry named = StoreEntryOf(entry, folder);
        const bool isFolder = entry.kind == eKind::Folder;
        const uint64_t id = isFolder ? IdOfReFsFolder(entry.folder) : IdOfReFsFile(rowPlace);
        if (isFolder && store_.FindObject(id))
            return nullptr;
        if (entry.HasReparsePoint()) {
            cFSObject link = entry.Describe();
            mounted_.ReadReparsePoint(entry, link);
            if (link.kind == eFsObject::Link)
                return store_.PutSymbolicLink(id, named, WideToUtf8Text(link.linkTarget), link.target);
        }
        return isFolder ? store_.PutFolder(id, named) : PutFile(entry, named, rowPlace);
    }

    cVRFSObjPtr *PutFile(const sReFsEntry &entry, const sVRFSEntry &named, uint64_t rowPlace)
    {
        sReFsData data = mounted_.MapFile(entry);
        space_->MarkUsed(data.runs.GetExtents());
        eVRFSTransform transform = eVRFSTransform::None;
        const auto opened = data.form == sReFsData::eForm::Deduplicated ? mounted_.OpenData(data) : nullptr;
        if (const auto *chunks = dynamic_cast<const cMSDeduplicationObj *>(opened.get())) {
            data.form = sReFsData::eForm::Runs;
            data.runs = chunks->GetRunsWithMarkers();
            transform = eVRFSTransform::WindowsDedup;
        }
        cVRFSObjPtr *file = PutFileData(store_, named, data, rowPlace, transform);
        if (file && entry.IsEncrypted())
            file->flags |= vrfs_flag::kEncrypted;
        return file;
    }

    cVReFSFamily &mounted_;
    const cReFsTables &tables_;
    cVFSRSharedMemoryStorageV4 &store_;
    cProgressNotifyTarget &progress_;
    cOpenEndedProgress steps_;
    const std::function<void(const sReFsPage &)> onPage_;
    std::optional<sFreeSpaceHolder> space_;
    bool isDamaged_ = false;
};

} // namespace

bool cFamilyWorker::Attach(sPartRecord &source, const sScanSettings & /*settings*/)
{
    disk_ = OpenRange(source);
    if (!disk_)
        return false;
    source_ = &source;
    return true;
}

sReFsPlace cFamilyWorker::PlaceOfVolume(uint64_t firstSector) const
{
    const uint64_t sectors = std::min(GetSectorCount(), static_cast<uint64_t>(disk_->GetBlockCount()));
    return {disk_, firstSector * kBlockSize, sectors * kBlockSize};
}

std::unique_ptr<cVirtualRFS> cFamilyWorker::MakeTree() const
{
    return source_ ? MakeResultTree(*source_, type_, IdOfReFsFolder(kReFsRootFolder)) : nullptr;
}

// --- The mounted volume

std::optional<sFreeSpaceHolder> cFamilyWorker::ImportMountedFS(cVReFSFamily &mounted,
                                                               cProgressNotifyTarget &progress)
{
    std::unique_ptr<cVirtualRFS> tree = MakeTree();
    const auto onPage = [this](const sReFsPage &page) { NoteLivePage(page); };
    auto space = tree ? cImport(mounted, tree->GetStore(), progress, onPage).Run() : std::nullopt;
    if (space)
        imported_ = std::move(tree);
    return space;
}

bool cFamilyWorker::SaveImported(cScanStateWriter &out) const
{
    out.Number(HasImported(), 1);
    if (!imported_)
        return true;
    imported_->GetStore().LinkObjectsIntoTree(nullptr);
    return VRFSSaveState(imported_->GetStore(), out) == eScanState::Done;
}

bool cFamilyWorker::LoadImported(cScanStateReader &in)
{
    imported_.reset();
    if (in.Number(1) == 0)
        return !in.HasFailed();
    std::unique_ptr<cVirtualRFS> tree = MakeTree();
    if (tree && VRFSLoadState(tree->GetStore(), in) == eScanState::Done)
        imported_ = std::move(tree);
    return HasImported();
}

// --- Results

cVFSRSharedMemoryStorageV4 *cFamilyWorker::AddResult(const sResultShape &shape,
                                                     std::unique_ptr<cVirtualRFS> tree)
{
    if (!tree)
        return nullptr;
    results_.push_back({.fileSystem = std::move(tree),
                        .name = {},
                        .firstSector = shape.firstSector,
                        .sectorCount = GetSectorCount() - shape.firstSector,
                        .blockSize = shape.blockSize,
                        .type = eFsType::ReFs, // for both versions
                        .rating = shape.origin});
    return &results_.back().fileSystem->GetStore();
}

cVFSRSharedMemoryStorageV4 *cFamilyWorker::BeginResult(const sResultShape &shape)
{
    return AddResult(shape, MakeTree());
}

cVFSRSharedMemoryStorageV4 *cFamilyWorker::BeginImportedResult(const sResultShape &shape, eImported imported)
{
    std::unique_ptr<cVirtualRFS> tree = TakeImportedTree(imported_, imported);
    if (tree) // it was linked to be saved
        tree->GetStore().RemoveSyntheticFolders();
    return AddResult(shape, std::move(tree));
}

std::vector<sScanResultEntry> cFamilyWorker::CollectResults()
{
    for (const sScanResultEntry &result : results_) {
        cVFSRSharedMemoryStorageV4 &store = result.fileSystem->GetStore();
        store.LinkObjectsIntoTree(nullptr);
        LinkLiveFolders(store);
    }
    std::erase_if(results_,
                  [](const auto &result) { return !result.fileSystem->GetStore().RootHasChildren(); });
    return std::exchange(results_, {});
}

} // namespace tessaro::refs_scan
