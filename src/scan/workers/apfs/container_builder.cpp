#include "scan/workers/apfs/container_builder.h"

#include "base/text/format.h"
#include "scan/store/last_owners.h"
#include "scan/workers/apfs/orphan_leaves.h"
#include "scan/workers/apfs/volume_trees.h"
#include "scan/workers/common/empty_folders.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/volume_import.h"

#include <algorithm>
#include <deque>
#include <ranges>
#include <unordered_set>

namespace tessaro::apfs_scan {

using namespace apfs;

namespace {

constexpr int32_t kMostVolumes = 100; // of a container

const sVolumeKeySet *KeysOf(const sNotes &notes, const sContainerRec &container)
{
    const auto found = notes.keySets.find(container.start);
    return found == notes.keySets.end() ? nullptr : &found->second;
}

void PutVolumeKeys(const sVolumeKeySet *keys, sContainerRec &container)
{
    if (!keys || keys->count == 0)
        return;
    cSecretBytes content(8 + cAPFSDecrypt::kKeySize * keys->count);
    std::ranges::copy(std::bit_cast<std::array<uint8_t, 8>>(container.start), content.Span().begin());
    for (const auto &[uuid, key] : keys->keys) {
        if (const auto slot = static_cast<size_t>(key.index); slot < keys->count)
            std::ranges::copy(key.bytes, &content.Span()[8 + slot * key.bytes.size()]);
    }
    cVFSRSharedMemoryStorageV4 &store = container.result->GetStore();
    store.PutDataFile(kVolumeKeysId, {store.GetRootId(), u".volumekeys"}, content.View());
    store.AddFlags(kVolumeKeysId, vrfs_flag::kHidden | vrfs_flag::kSystem);
}

void PutVolumeFolder(cVFSRSharedMemoryStorageV4 &store, uint64_t id, std::string_view name, bool isLocked)
{
    if (cVRFSObjPtr *folder = store.PutFolder(id, {store.GetRootId(), name, sVRFSTimes(0)}))
        folder->flags &= static_cast<uint16_t>(~vrfs_flag::kEncrypted);
    if (isLocked)
        store.AddFlags(id, vrfs_flag::kEncrypted);
}

void PutSnapshotFolder(cVFSRSharedMemoryStorageV4 &store, uint64_t id, std::string_view name)
{
    store.PutFolder(kSnapshotsFolderId, {store.GetRootId(), kSnapshotsFolderName, sVRFSTimes(0)});
    store.PutFolder(id, {kSnapshotsFolderId, name, sVRFSTimes(0)});
}

// Linking brings a folder into the tree with its first file. Empty ones that exist must be seen too, and so
// must that of a locked volume.
void LinkTree(sContainerRec &container, cProgressNotifyTarget &progress)
{
    cVFSRSharedMemoryStorageV4 &store = container.result->GetStore();
    store.LinkObjectsIntoTree(&progress);
    std::vector<uint64_t> folders;
    for (const cVRFSObjPtr *object : store.GetObjects()) {
        const uint64_t id = object->GetId();
        if (object->IsFolder() && (id > kNumberMask ? (id & kNumberMask) != kPrivateFolder
                                                    : (object->flags & vrfs_flag::kEncrypted) != 0))
            folders.push_back(id);
    }
    LinkLiveFolders(store, folders);
}

// Equal shares of a piece of work.
cPartialProgress ShareOf(cProgressNotifyTarget &whole, size_t index, size_t count)
{
    const double share = 100 / static_cast<double>(count);
    return {whole, share * static_cast<double>(index), share * static_cast<double>(index + 1)};
}

class cContainerImport {
public:
    cContainerImport(cVAPFS &mounted, const sSource &source, const sNotes &notes, sContainerRec &container)
        : mounted_(mounted), entries_(mounted.GetVolumes()), source_(source), keys_(KeysOf(notes, container)),
          container_(container), store_(container.result->GetStore())
    {
    }

    bool Run(bool readsSnapshots, sFreeSpaceHolder &used, cProgressNotifyTarget &progress)
    {
        PutVolumeKeys(keys_, container_);
        container_.hasLostVolumes = isDamaged_ = mounted_.HasLostVolumes();
        // Each snapshot costs as much memory as its volume, so the volumes come first.
        std::vector<size_t> order;
        for (size_t i = 0; i < entries_.size(); ++i) {
            PutVolumeFolder(store_, i + 1, entries_[i].name, false);
            if (!entries_[i].parent || readsSnapshots)
                order.push_back(i);
        }
        std::ranges::stable_partition(order, [this](size_t i) { return !entries_[i].parent; });
        for (size_t done = 0; done < order.size(); ++done) {
            cPartialProgress share = ShareOf(progress, done, order.size());
            if (!ImportVolumeTree(order[done], used, share))
                return false;
        }
        return !isDamaged_ || MarkDamagedFolders(mounted_, store_, progress);
    }

private:
    bool ImportVolumeTree(size_t index, sFreeSpaceHolder &used, cProgressNotifyTarget &progress)
    {
        const cVAPFS::sVolEntry &entry = entries_[index];
        if (const size_t volume = entry.parent.value_or(index);
            std::exchange(openVolume_, volume) != volume) {
            trees_.emplace(source_, container_, entries_[volume].uuid, entry.isLocked, keys_);
            objects_ = trees_->ReadVolumeOmap(entry.objectMap);
        }
        if (entry.parent) {
            PutSnapshotFolder(store_, index + 1, entry.name);
        } else {
            PutVolumeFolder(store_, index + 1, entry.name, trees_->IsLocked());
            container_.volumes[entry.uuid] = {entry.xid,
                                              static_cast<int32_t>(index),
                                              entry.name,
                                              {{entry.xid, {entry.objectMap, entry.rootTreeId}}}};
            container_.importedVolumes[static_cast<int32_t>(index)] = entry.uuid;
        }
        const cLeafIndex leaves = trees_->CollectTreeLeaves(objects_, entry.rootTreeId, entry.xid);
        if (!trees_->ParseLeafSet(leaves, {index + 1, eTree::Live, true, &used}, progress))
            return false;
        isDamaged_ |= leaves.empty() || trees_->HasLostLeaves();
        return true;
    }

    cVAPFS &mounted_;
    const std::vector<cVAPFS::sVolEntry> &entries_;
    const sSource &source_;
    const sVolumeKeySet *keys_;
    sContainerRec &container_;
    cVFSRSharedMemoryStorageV4 &store_;
    std::optional<size_t> openVolume_; // of the two below
    std::optional<cVolumeTrees> trees_;
    cObjectMap objects_;
    bool isDamaged_ = false;
};

class cContainerBuilder {
public:
    cContainerBuilder(const sSource &source, sNotes &notes, sContainerRec &container)
        : source_(source), notes_(notes), keys_(KeysOf(notes, container)), container_(container),
          store_(container.result->GetStore())
    {
    }

    bool Run(const sOwnLeaves &own, cProgressNotifyTarget &progress)
    {
        PutVolumeKeys(keys_, container_);
        PutVolumeFolders();
        cPartialProgress newest(progress, 0, 30), snapshots(progress, 30, 45), older(progress, 45, 70),
            orphans(progress, 70, 95), linking(progress, 95, 100);
        if (!ForEachVolume(&cContainerBuilder::ParseNewestVersion, newest) ||
            !ForEachVolume(&cContainerBuilder::ParseSnapshots, snapshots) ||
            !ForEachVolume(&cContainerBuilder::ParseOlderVersions, older))
            return false;
        ShareOutOrphans(own);
        if (!ForEachVolume(&cContainerBuilder::ParseOrphans, orphans))
            return false;
        FlagOverwritten(own.ofObjectMaps);
        RepairParents(store_);
        LinkTree(container_, linking);
        return true;
    }

private:
    struct sVolume {
        sUuid uuid;
        const sVolumeRec &record;
        uint64_t folder;
        cVolumeTrees trees;
        std::optional<uint64_t> importedXid = {};
        eTree newestIs = eTree::Live;
        // Of the newest version that can be read.
        uint64_t xid = 0;
        cObjectMap objects = {};
        cLeafIndex leaves = {};
        std::vector<sOrphan> orphans = {};
    };

    bool ForEachVolume(bool (cContainerBuilder::*work)(sVolume &, cProgressNotifyTarget &),
                       cProgressNotifyTarget &progress)
    {
        for (size_t i = 0; i < volumes_.size(); ++i) {
            cPartialProgress share = ShareOf(progress, i, volumes_.size());
            if (!(this->*work)(volumes_[i], share))
                return false;
        }
        return true;
    }

    // --- Folders

    std::optional<uint64_t> NextFolder()
    {
        return lastFolder_ < kMostVolumeFolders ? std::optional(++lastFolder_) : std::nullopt;
    }

    // A volume keeps the index that it had in the container, unless another one has it.
    void PutVolumeFolders()
    {
        while (store_.FindObject(lastFolder_ + 1) && NextFolder()) {
        }
        for (auto &[uuid, record] : container_.volumes) {
            const auto imported = container_.importedVolumes.find(record.index);
            const bool isImported = imported != container_.importedVolumes.end() && imported->second == uuid;
            const auto folder = static_cast<uint64_t>(int64_t{record.index} + 1);
            if (record.index >= 0 && (isImported ? folder <= lastFolder_
                                                 : record.index < kMostVolumes && !store_.FindObject(folder)))
                AddVolume(uuid, record, folder, isImported);
            else
                record.index = sVolumeRec::kNoIndex;
        }
        for (auto &[uuid, record] : container_.volumes) {
            if (const std::optional<uint64_t> folder = record.index < 0 ? NextFolder() : std::nullopt) {
                record.index = static_cast<int32_t>(*folder - 1);
                AddVolume(uuid, record, *folder, false);
            }
        }
    }

    sVolume &AddVolume(const sUuid &uuid, const sVolumeRec &record, uint64_t folder, bool isImported)
    {
        lastFolder_ = std::max(lastFolder_, folder);
        // The import got nothing of a locked volume, but its key may have come since.
        const bool wasLocked = isImported && (store_.FindObject(folder)->flags & vrfs_flag::kEncrypted) != 0;
        sVolume &volume = volumes_.emplace_back(sVolume{
            uuid, record, folder, {source_, container_, uuid, wasLocked || record.isEncrypted, keys_}});
        // A volume that a mounted container does not have was deleted.
        if (container_.level == eLevel::Mounted && !wasLocked && (isImported || !container_.hasLostVolumes))
            volume.newestIs = eTree::Old;
        if (isImported && !wasLocked)
            volume.importedXid = record.importedXid;
        PutVolumeFolder(store_, folder, isImported ? "" : record.name, volume.trees.IsLocked());
        return volume;
    }

    // --- Versions

    cObjectMap ReadObjects(sVolume &volume, const sVolumeVersion &version)
    {
        cObjectMap objects = volume.trees.ReadVolumeOmap(version.objectMap);
        for (const sMapping &mapping : objects.GetMappings()) {
            std::vector<sVolume *> &owners = owners_[mapping.id];
            if (std::ranges::find(owners, &volume) == owners.end())
                owners.push_back(&volume);
        }
        return objects;
    }

    bool ParseNewestVersion(sVolume &volume, cProgressNotifyTarget &progress)
    {
        for (const auto &[xid, version] : volume.record.versions | std::views::reverse) {
            // No older version stands in for one that is merely locked.
            if ((volume.importedXid && xid != volume.importedXid) ||
                (volume.trees.IsLocked() && xid != volume.record.xid))
                continue;
            volume.objects = ReadObjects(volume, version);
            volume.leaves = volume.trees.CollectTreeLeaves(volume.objects, version.rootTreeId, xid);
            if (volume.leaves.empty())
                continue;
            volume.xid = xid;
            if (volume.importedXid) {
                volume.trees.PassOver(volume.leaves);
                continue;
            }
            const bool goesOn = volume.trees.ParseLeafSet(
                volume.leaves, {volume.folder, volume.newestIs, xid == volume.record.xid}, progress);
            if (volume.trees.HasLostLeaves() && !volume.trees.IsLocked())
                store_.FindObject(volume.folder)->SetLostEntries();
            return goesOn;
        }
        return true;
    }

    bool ParseSnapshots(sVolume &volume, cProgressNotifyTarget &progress)
    {
        const cObjectMap objects = std::move(volume.objects);
        const auto snapshots = notes_.snapshots.find(volume.uuid);
        if (snapshots == notes_.snapshots.end() || volume.newestIs == eTree::Old)
            return true;
        size_t done = 0;
        for (const auto &[xid, snapshot] : snapshots->second | std::views::reverse) {
            cPartialProgress share = ShareOf(progress, done++, snapshots->second.size());
            const cLeafIndex leaves = xid < volume.xid
                                          ? volume.trees.CollectTreeLeaves(objects, snapshot.rootTreeId, xid)
                                          : cLeafIndex();
            const std::optional<uint64_t> folder = leaves.empty() ? std::nullopt : NextFolder();
            if (!folder)
                continue;
            PutSnapshotFolder(store_, *folder, NameOfSnapshot(volume, snapshot));
            if (!volume.trees.ParseLeafSet(leaves, {*folder, eTree::Live}, share))
                return false;
        }
        return true;
    }

    static _guardchar<char> NameOfSnapshot(const sVolume &volume, const sSnapshotSbRec &snapshot)
    {
        const cDateTime time = UnixTimeToDateTime(snapshot.localTime);
        return (volume.record.name.empty() ? FormatText("FS%d", volume.folder) : volume.record.name) +
               FormatText(".%04d-%02d-%02d-%02d%02d%02d", time.year, time.month, time.day, time.hour,
                          time.minute, time.second);
    }

    bool ParseOlderVersions(sVolume &volume, cProgressNotifyTarget &progress)
    {
        size_t done = 0;
        for (const auto &[xid, version] : volume.record.versions | std::views::reverse) {
            cPartialProgress share = ShareOf(progress, done++, volume.record.versions.size());
            if (xid == volume.xid)
                continue;
            const cLeafIndex leaves =
                volume.trees.CollectTreeLeaves(ReadObjects(volume, version), version.rootTreeId, xid);
            if (!share.ReportPercent(0) ||
                !volume.trees.ParseLeafSet(leaves, {volume.folder, eTree::Old}, share))
                return false;
        }
        volume.trees.ForgetNodes();
        for (const uint64_t block : volume.trees.GetParsedBlocks()) {
            if (const auto leaf = notes_.leaves.find(container_.SectorOf(block)); leaf != notes_.leaves.end())
                leaf->second.isUsed = true;
        }
        return true;
    }

    // --- Leaves without a tree

    void ShareOutOrphans(const sOwnLeaves &own)
    {
        sVolume *only = volumes_.size() == 1 ? &volumes_.front() : nullptr;
        sVolume *unknown = nullptr;
        for (const sOmapNodeRec *node : own.ofObjectMaps) {
            sVolume *owner = FindOwner(*node);
            if (!owner && only && MayHaveWritten(*only, node->xid))
                owner = only;
            for (const sOmapNodeEntry &entry : node->entries) {
                const auto leaf = notes_.leaves.find(container_.SectorOf(entry.target));
                if (leaf == notes_.leaves.end() || leaf->second.id != entry.id ||
                    std::exchange(leaf->second.isUsed, true))
                    continue;
                if (const std::optional<uint64_t> folder = owner || unknown ? std::nullopt : NextFolder())
                    unknown = &AddVolume({}, nameless_, *folder, false);
                if (sVolume *volume = owner ? owner : unknown)
                    volume->orphans.push_back({entry.target, entry.id, leaf->second.xid});
            }
        }
        if (only && !unknown)
            AddNamelessLeaves(own.ofFileTrees, *only);
    }

    // The nodes of an object map are often used again before the leaves that they named. A leaf does not say
    // whose it is, so this is only for a volume that nothing can be mistaken for.
    void AddNamelessLeaves(std::span<const uint64_t> sectors, sVolume &volume)
    {
        for (const uint64_t sector : sectors) {
            const sFsLeafRec &leaf = notes_.leaves.at(sector);
            const uint64_t block = (sector - container_.start) / (container_.blockSize / kBlockSize);
            if (!leaf.isUsed && sector == container_.SectorOf(block) && MayHaveWritten(volume, leaf.xid))
                volume.orphans.push_back({block, leaf.id, leaf.xid});
        }
    }

    // A container that was made anew counts its transactions from 1 again, so a node from the future was left
    // by the one before it. One transaction may have been under way after the last checkpoint.
    bool MayHaveWritten(const sVolume &volume, uint64_t xid) const
    {
        return container_.checkpointXid == 0 ||
               xid <= std::max(container_.checkpointXid, volume.record.xid) + 1;
    }

    // A node maps the virtual ids of one volume. Only a volume of a former container uses the same ids; of
    // the two, the one with fewer transactions is taken for the present one.
    sVolume *FindOwner(const sOmapNodeRec &node) const
    {
        sVolume *found = nullptr;
        for (const sOmapNodeEntry &entry : node.entries) {
            const auto owners = owners_.find(entry.id);
            if (owners == owners_.end())
                continue;
            for (sVolume *owner : owners->second) {
                if (MayHaveWritten(*owner, node.xid) && (!found || owner->record.xid < found->record.xid))
                    found = owner;
            }
        }
        return found;
    }

    bool ParseOrphans(sVolume &volume, cProgressNotifyTarget &progress)
    {
        cRecordReader reader = volume.trees.MakeReader({volume.folder, eTree::Old});
        return ParseOrphanLeaves(volume.orphans, source_.BlocksOf(container_), volume.leaves, reader,
                                 progress);
    }

    // --- Deleted files whose blocks were used again

    // A file shares blocks by right with its own versions, also those in snapshots, and with its clones.
    void FlagOverwritten(std::span<const sOmapNodeRec *const> nodes)
    {
        cOccupiedSpace occupied(source_.record->GetBlockCount(),
                                static_cast<int64_t>(container_.start * kBlockSize), container_.blockSize);
        cLastOwners owners(occupied);
        const auto ownerOf = [](const cVRFSObjPtr &file) {
            return file.GetId() << 32 | file.GetCreateTime();
        };
        std::unordered_set<uint64_t> deleted;
        for (const sVolume &volume : volumes_) {
            for (const auto &[id, changed] : volume.trees.GetOldUnclonedFiles()) {
                if (const cVRFSObjPtr *file = store_.FindObject(id)) {
                    deleted.insert(ownerOf(*file));
                    owners.Add({id, ownerOf(*file), changed}, RunsOf(*file));
                }
            }
        }
        if (deleted.empty())
            return;

        MarkNodes(nodes, occupied);
        for (const cVRFSObjPtr *object : store_.GetObjects()) {
            // An object without a name holds a stream, maybe that of a deleted file.
            if (!object->IsFile() || (object->flags & vrfs_flag::kDeleted) != 0 || object->GetName().empty())
                continue;
            if (deleted.contains(ownerOf(*object)))
                owners.AddLive(ownerOf(*object), RunsOf(*object));
            else
                occupied.Mark(RunsOf(*object));
        }
        owners.Flag(store_);
    }

    // A block that holds a node, of whatever age, holds the data of no file.
    void MarkNodes(std::span<const sOmapNodeRec *const> nodes, cOccupiedSpace &occupied) const
    {
        const sLayout layout = source_.LayoutOf(container_);
        const auto mark = [&](uint64_t block) {
            if (const std::optional<uint64_t> position = layout.PositionOf(block))
                occupied.Mark(std::array{sExtent{0, static_cast<int64_t>(*position), layout.blockSize}});
        };
        for (const sOmapNodeRec *node : nodes)
            mark(node->id);
        for (const sVolume &volume : volumes_) {
            std::ranges::for_each(volume.trees.GetParsedBlocks(), mark);
            std::ranges::for_each(volume.orphans, mark, &sOrphan::block);
        }
    }

    const sSource &source_;
    sNotes &notes_;
    const sVolumeKeySet *keys_;
    sContainerRec &container_;
    cVFSRSharedMemoryStorageV4 &store_;
    const sVolumeRec nameless_;
    std::deque<sVolume> volumes_;
    std::unordered_map<uint64_t, std::vector<sVolume *>> owners_; // by virtual id
    uint64_t lastFolder_ = 0;
};

} // namespace

std::optional<sFreeSpaceHolder> ImportContainer(cVAPFS &mounted, bool readsSnapshots, const sSource &source,
                                                const sNotes &notes, sContainerRec &container,
                                                cProgressNotifyTarget &progress)
{
    auto space = MakeFreeSpace(mounted, mounted.GetRecord().GetBlockCount());
    cPartialProgress reading(progress, 0, 95), linking(progress, 95, 100);
    if (!space || !cContainerImport(mounted, source, notes, container).Run(readsSnapshots, *space, reading))
        return std::nullopt;
    LinkTree(container, linking);
    return space;
}

bool BuildContainer(const sSource &source, sNotes &notes, const sOwnLeaves &leaves, sContainerRec &container,
                    cProgressNotifyTarget &progress)
{
    return cContainerBuilder(source, notes, container).Run(leaves, progress);
}

} // namespace tessaro::apfs_scan
