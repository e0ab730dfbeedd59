#include "scan/workers/reiser/reiser_worker.h"

#include "fs/core/reading/unix_mode.h"
#include "fs/reiser/vreiser.h"
#include "scan/workers/common/open_ended_progress.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/volume_import.h"
#include "scan/workers/reiser/volume_finder.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>
#include <unordered_map>

namespace tessaro {
namespace reiser_scan {
namespace {

using cStore = cVFSRSharedMemoryStorageV4;

// An object as its items describe it.
struct sObject {
    uint64_t id = kNoObject;
    eFsObject kind = eFsObject::File;
    uint64_t size = 0;
    sVRFSTimes times = {};
    uint16_t flags = 0;
    cExtentMap runs{eGaps::Lost}; // holes have block numbers too, so a gap is a leaf that was lost

    void PutInto(cStore &store)
    {
        const sVRFSEntry entry{.times = times};
        runs.TruncateAt(size);
        sVRFSTransform transform;
        if (kind == eFsObject::Link)
            transform = {eVRFSTransform::SymbolicLink, static_cast<uint64_t>(eFsTarget::Unknown)};

        if (kind == eFsObject::Folder)
            store.PutFolder(id, entry);
        else if (kind == eFsObject::File && size == 0)
            store.PutDataFile(id, entry, {});
        else if (cVRFSObjPtr *file = store.PutFile(id, entry, runs, transform))
            store.SetSize(*file, size);
        else
            store.PutUndecodableFile(id, entry, size);
        store.AddFlags(id, flags);
    }
};

// Takes over a mounted volume in the order of its tree, which also reaches what lost folders held.
class cImport {
public:
    cImport(cStore &store, sFreeSpaceHolder &space, uint32_t blockSize)
        : store_(store), space_(space), blockSize_(blockSize)
    {
    }

    void ImportItem(const reiser::sItem &item, uint32_t block)
    {
        if (const std::optional<reiser::sStatData> stat = item.GetStatData()) {
            FlushPendingObject();
            if (const std::optional<eFsObject> kind = KindOfUnixMode(stat->mode))
                pending_ = {item.object,
                            *kind,
                            stat->size,
                            {stat->modified, stat->accessed, stat->changed},
                            FlagsFromAttributes(AttributesOfUnixMode(stat->mode, stat->links))};
        } else if (item.type == reiser::eItem::Folder) {
            item.ForEachEntry([&](uint64_t target, std::string_view name) {
                if (!reiser::IsDots(name))
                    store_.AddDirEntry(target, item.object, name, eDirEntry::Primary);
                return true;
            });
        } else if (pending_ && pending_->id == item.object) {
            item.AddRunsTo(pending_->runs, block, blockSize_);
        }
    }

    void FlushPendingObject()
    {
        if (!pending_)
            return;
        space_.MarkUsed(pending_->runs.GetExtents());
        pending_->PutInto(store_);
        pending_.reset();
    }

private:
    cStore &store_;
    sFreeSpaceHolder &space_;
    const uint32_t blockSize_;
    std::optional<sObject> pending_;
};

// Puts the objects of one volume together. Its leaves hold many forms of the same object, and of others that
// had its id before; the stat item that is trusted most decides which one is meant.
class cRebuild {
public:
    cRebuild(const sVolumeHypRec &volume, std::span<const sAttachedLeaf> leaves, cStore &store)
        : volume_(volume), leaves_(leaves), store_(store)
    {
    }

    bool Run(cProgressNotifyTarget &progress)
    {
        std::vector<sFound> items;
        for (const sAttachedLeaf &leaf : leaves_) {
            for (const cL1Item &item : leaf.leaf->items)
                items.push_back({item.object, &item, &leaf});
        }
        std::ranges::stable_sort(items, {}, &sFound::object);
        for (auto first = items.begin(); first != items.end();) {
            const auto end = std::find_if(first, items.end(),
                                          [&](const sFound &one) { return one.object != first->object; });
            // What the import has put stays as it is.
            if (!store_.FindObject(first->object))
                PutObject({first, end});
            first = end;
            if (!progress.ReportPercent(static_cast<double>(first - items.begin()) * 100 /
                                        static_cast<double>(items.size())))
                return false;
        }
        AddEntries();
        return true;
    }

    bool IsInTree(uint64_t id) const { return !looseObjects_.contains(id); }

private:
    struct sFound {
        uint64_t object;
        const cL1Item *item;
        const sAttachedLeaf *leaf;

        template <class Item> const Item *As() const { return std::get_if<Item>(&item->content); }
        // Of several stat items, the one in the tree counts, else the newest, else the one with the largest
        // size: deleting a file cuts it down in steps, and leaves its time as it was.
        auto Trust() const
        {
            const auto *file = As<cL1StatFileItem>();
            const auto *folder = As<cL1StatFolderItem>();
            const uint32_t changed = file ? file->changed : folder ? folder->modified : 0;
            return std::tuple(file || folder, (file || folder) && leaf->isReferred, changed,
                              folder || As<cL1dirDataItem>(), file ? file->size : 0);
        }
    };

    void PutObject(std::span<sFound> items)
    {
        const sFound best = *std::ranges::max_element(items, {}, &sFound::Trust);
        if (!best.leaf->isReferred)
            looseObjects_[best.object] = best.leaf->sector;
        const auto *file = best.As<cL1StatFileItem>();
        const auto *folder = best.As<cL1StatFolderItem>();
        sObject object{.id = best.object,
                       .times = file     ? sVRFSTimes(file->modified, kNoTime, file->changed)
                                : folder ? folder->modified
                                         : sVRFSTimes(0),
                       .flags = volume_.IsImported() ? vrfs_flag::kDeleted : uint16_t{0}};
        if (folder || best.As<cL1dirDataItem>()) {
            object.kind = eFsObject::Folder;
            object.PutInto(store_);
            return;
        }

        // Of two runs for the same part of the file, the one that is added first stays. So the leaf with the
        // stat item comes first, then the others by their distance from the object.
        std::ranges::stable_sort(items, {}, [&](const sFound &one) {
            return std::tuple(one.leaf != best.leaf, GetDistance(*one.leaf, one.object));
        });
        const bool isInTree = file && best.leaf->isReferred;
        for (const sFound &one : items) {
            if (one.leaf->isReferred || (!isInTree && !IsTailOfLongerFile(one, file)))
                AddRuns(one, object.runs);
        }
        // What a lost leaf of the tree held may still stand in the journal, the latest copy behind the
        // others.
        if (isInTree && object.runs.CountMapped() < file->size) {
            for (const sFound &one : std::views::reverse(items)) {
                if (!one.leaf->isReferred && !IsTailOfLongerFile(one, file))
                    AddRuns(one, object.runs);
            }
        }
        object.kind = file && file->isLink ? eFsObject::Link : eFsObject::File;
        object.size = file && (file->size != 0 || isInTree) ? file->size : object.runs.GetEnd();
        object.PutInto(store_);
    }

    // A direct item is padded to 8 bytes.
    static bool IsTailOfLongerFile(const sFound &found, const cL1StatFileItem *file)
    {
        const auto *direct = found.As<cL1PtrItem>();
        return direct && file && file->size != 0 && direct->fileOffset + direct->length > file->size + 7;
    }

    void AddRuns(const sFound &found, cExtentMap &runs) const
    {
        if (const auto *direct = found.As<cL1PtrItem>())
            runs.InsertRun(direct->fileOffset, found.leaf->sector * kBlockSize + direct->position,
                           direct->length);
        if (const auto *indirect = found.As<cL1InderectItem>())
            reiser::InsertRuns(runs, indirect->fileOffset, indirect->runs, volume_.blockSize,
                               volume_.start * kBlockSize);
    }

    // The first name of an object stays.
    void AddEntries()
    {
        struct sName {
            int64_t distance;
            uint64_t folder;
            const cL1dirDataItem::sEntry *entry;
        };
        std::vector<sName> names;
        for (const sAttachedLeaf &leaf : leaves_) {
            for (const cL1Item &item : leaf.leaf->items) {
                const auto *list = std::get_if<cL1dirDataItem>(&item.content);
                const cVRFSObjPtr *folder = list ? store_.FindObject(item.object) : nullptr;
                if (!folder)
                    continue;
                for (const auto &entry : list->entries)
                    names.push_back({GetDistance(leaf, entry.target),
                                     folder->IsFolder() ? item.object : kNoObject, &entry});
            }
        }
        std::ranges::stable_sort(names, {}, &sName::distance);
        for (const auto &[distance, folder, entry] : names)
            store_.AddDirEntry(entry->target, folder, entry->name, eDirEntry::Secondary);
    }

    // Leaves outside the tree also hold names and data of the files that had the object's id before or after
    // it. Its own went into the journal together with its stat item, so the nearest are trusted most; outside
    // the journal that is a guess.
    int64_t GetDistance(const sAttachedLeaf &leaf, uint64_t object) const
    {
        const auto loose = looseObjects_.find(object);
        return leaf.isReferred || loose == looseObjects_.end() ? 0 : std::abs(leaf.sector - loose->second);
    }

    const sVolumeHypRec &volume_;
    const std::span<const sAttachedLeaf> leaves_;
    cStore &store_;
    // The objects that no leaf of the tree describes, with the sector of the leaf that does.
    std::unordered_map<uint64_t, int64_t> looseObjects_;
};

} // namespace
} // namespace reiser_scan

bool cVRFSUniScanWorkerReiserFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    source_ = &source;
    treeCodePage_ = settings.unixCodePage;
    found_.Clear();
    return true;
}

// The journal is not marked as used: it is where deleted files are found.
std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerReiserFS::MapIntactVolume(cVFS &mounted,
                                                                            cProgressNotifyTarget &progress)
{
    auto *volume = dynamic_cast<cVReiser *>(&mounted);
    if (!volume)
        return std::nullopt;
    auto space = MakeFreeSpace(mounted, source_->GetBlockCount());
    if (!space)
        return std::nullopt;

    std::unique_ptr<cVirtualRFS> tree = MakeTree();
    reiser_scan::cImport import(tree->GetStore(), *space, volume->GetBlockSize());
    cOpenEndedProgress steps(progress, 100'000);
    const auto onItem = [&](const reiser::sItem &item, uint32_t block) {
        import.ImportItem(item, block);
        return steps.Step(item.type == reiser::eItem::Stat);
    };
    const auto onNode = [&](uint32_t block) { space->used.SetBit(block, true); };
    const eListing ended = volume->GetTree().Search(0, UINT64_MAX, onItem, onNode);
    // Where the root is lost, or bad sectors lie in it and in other nodes, little is known to be live, and
    // what the scan finds is not to be called deleted.
    const bool isRootLost = !space->used.AnySet(0, space->used.GetSize()) ||
                            (ended == eListing::Damaged && volume->GetTree().HasBadSectorsInRoot());
    if (ended == eListing::Stopped || isRootLost)
        return std::nullopt;
    import.FlushPendingObject();
    if (ended == eListing::Damaged && !MarkDamagedFolders(mounted, tree->GetStore(), progress))
        return std::nullopt;
    KeepImported(std::move(tree), volume->GetBlockSize());
    return space;
}

bool cVRFSUniScanWorkerReiserFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    return HasKeyIn(found_.GetNodes(), firstSector, sectorCount) ||
           HasKeyIn(found_.GetLeaves(), firstSector, sectorCount);
}

void cVRFSUniScanWorkerReiserFS::BuildResults(const cFileByTypeInfoProvider *,
                                              cProgressNotifyTarget &progress, eImported imported)
{
    ResetTrees(imported);
    const auto leaves = reiser_scan::FindVolumes(
        found_, volumes_, std::bind_front(&cVRFSUniScanWorkerReiserFS::FindOrAddVolume, this), progress);
    for (size_t i = 0; leaves && i < volumes_.size(); ++i) {
        const double share = 100 / static_cast<double>(volumes_.size());
        cPartialProgress part(progress, share * static_cast<double>(i), share * static_cast<double>(i + 1));
        reiser_scan::cRebuild rebuild(volumes_[i], (*leaves)[i], StoreOf(volumes_[i]));
        if (!rebuild.Run(part))
            return;
        FinishTree(volumes_[i], [&rebuild](uint64_t id) { return rebuild.IsInTree(id); });
    }
}

bool cVRFSUniScanWorkerReiserFS::SaveState(cFileIOTarget &stream) const
{
    cScanStateWriter out(stream);
    if (!SaveVolumes(out))
        return false;
    found_.Save(out);
    return out.Finish();
}

bool cVRFSUniScanWorkerReiserFS::LoadState(cFileIOTarget &stream)
{
    cScanStateReader in(stream);
    return LoadVolumes(in, reiser::IsBlockSize) && found_.Load(in);
}

} // namespace tessaro
