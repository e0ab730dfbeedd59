// How the folder tree is made.
//
// No object knows its children, only its parent, and that parent may be lost, be no folder, or lie below the
// object itself. So each file walks up from folder to folder until it meets one that stands in the tree
// already; folders of which nothing but the id is known are made on the way. Where the way up ends without
// the root, what stands there goes into a group under "$LostFiles".

#include "base/text/format.h"
#include "scan/store/vrfs_storage.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kFirstMadeId = cVFSRSharedMemoryStorageV4::kFirstMadeId;
// When a parent id now names a file, the lost folder that had the id before is made under the id plus this.
constexpr uint64_t kFormerFolderIds = uint64_t{1} << 57;
constexpr uint32_t kMostInGroup = 10'000;
constexpr uint32_t kObjectsPerReport = 65536;

void AddSize(uint64_t &sum, uint64_t size) { sum = std::min(sum + size, cExtentMap::kLongest); }

} // namespace

class cVFSRSharedMemoryStorageV4::cLinker {
public:
    explicit cLinker(cVFSRSharedMemoryStorageV4 &store) : store_(store), objects_(store.objects_) {}

    void Link(cProgressNotifyTarget *progress)
    {
        store_.ClearTree();
        PutRoot();
        MakeHardLinks();

        const std::set<uint64_t> holders = FindStreamHolders();
        const std::vector<uint32_t> slots = objects_.GetSlotsById();
        places_.reserve(slots.size());
        for (size_t i = 0; i < slots.size(); ++i) {
            if (progress && i % kObjectsPerReport == 0)
                progress->ReportPercent(static_cast<double>(i) * 100 / static_cast<double>(slots.size()));
            // A folder comes into the tree with the first file in it, and the keys of volumes never do.
            const cVRFSObjPtr &object = objects_[slots[i]];
            if ((!object.IsFile() && !object.IsHardLink()) || object.GetId() == kVolumeKeysId)
                continue;
            if (object.parent == kNoObject && holders.contains(object.GetId()))
                continue;
            Attach(slots[i]);
            Count(object);
        }
        FillFolders();
    }

private:
    struct sPlace {
        uint32_t folder;
        uint32_t object;
    };

    void PutRoot()
    {
        const uint64_t root = store_.rootId_;
        if (const cVRFSObjPtr *object = store_.FindObject(root); object && !object->IsFolder())
            store_.EraseObject(root);
        if (!store_.FindObject(root))
            store_.PutFolder(root, {.parent = root});
        store_.FindObject(root)->flags |= vrfs_flag::kLinked;
    }

    std::set<uint64_t> FindStreamHolders() const
    {
        std::set<uint64_t> holders;
        for (const auto &[key, stream] : *store_.extAttrs_) {
            if (stream.kind == sVRFSExtAttr::eKind::Object)
                holders.insert(stream.value.U64(0));
        }
        return holders;
    }

    void MakeHardLinks()
    {
        for (const sFurtherName &further : std::exchange(store_.furtherNames_, {})) {
            cVRFSObjPtr *object = store_.FindObject(further.object);
            if (!object || !object->IsFile() ||
                (object->parent == further.folder && object->GetName() == further.name))
                continue;
            store_.PutHardLink(store_.NewObjectId(),
                               {further.folder, cVRFSName(further.name, further.isInCodePage), {}},
                               further.object);
            object->flags |= vrfs_flag::kHardLinked;
        }
    }

    void Attach(uint32_t slot)
    {
        walk_.clear();
        while ((objects_[slot].flags & vrfs_flag::kLinked) == 0) {
            cVRFSObjPtr &object = objects_[slot];
            object.flags |= vrfs_flag::kMet;
            walk_.push_back(slot);
            uint32_t folder = FolderOf(object);
            if (folder == cVRFSObjectTable::kNone || (objects_[folder].flags & vrfs_flag::kMet) != 0) {
                folder = LostGroup();
                object.parent = objects_[folder].GetId();
            }
            Place(folder, slot);
            slot = folder;
        }
        for (const uint32_t met : walk_)
            objects_[met].flags &= static_cast<uint16_t>(~vrfs_flag::kMet);
    }

    uint32_t FolderOf(cVRFSObjPtr &object)
    {
        const auto isTaken = [&](uint32_t slot) {
            return objects_[slot].GetKindNumber() != 0 && !objects_[slot].IsFolder();
        };
        if (object.parent == kNoObject)
            return cVRFSObjectTable::kNone;
        uint32_t folder = store_.SlotOf(object.parent);
        if (isTaken(folder) && object.parent < kFormerFolderIds) {
            object.parent += kFormerFolderIds;
            folder = store_.SlotOf(object.parent);
        }
        if (isTaken(folder))
            return cVRFSObjectTable::kNone;
        if (!objects_[folder].IsFolder())
            store_.PutFolder(object.parent, {});
        return folder;
    }

    uint32_t LostGroup()
    {
        if (group_ == cVRFSObjectTable::kNone || inGroup_ == kMostInGroup) {
            const uint32_t lostFiles = LostFiles();
            const uint64_t id = store_.NewObjectId();
            store_.PutFolder(id, {objects_[lostFiles].GetId(), FormatWideText(u"$Group%08llX", id), {}});
            group_ = store_.SlotOf(id);
            inGroup_ = 0;
            Place(lostFiles, group_);
        }
        ++inGroup_;
        return group_;
    }

    uint32_t LostFiles()
    {
        const cVRFSObjPtr *known = store_.FindObject(store_.lostFilesId_);
        if (!known || !known->IsFolder()) {
            store_.lostFilesId_ = store_.NewObjectId();
            store_.PutFolder(store_.lostFilesId_, {store_.rootId_, u"$LostFiles", {}});
        }
        const uint32_t slot = store_.SlotOf(store_.lostFilesId_);
        if ((objects_[slot].flags & vrfs_flag::kLinked) == 0)
            Place(store_.SlotOf(store_.rootId_), slot);
        return slot;
    }

    void Place(uint32_t folder, uint32_t slot)
    {
        places_.push_back({folder, slot});
        ++objects_[folder].childRoom_.all;
        objects_[slot].flags |= vrfs_flag::kLinked;
    }

    void Count(const cVRFSObjPtr &object)
    {
        const auto add = [&](sVRFSStatistics::sFiles &files) {
            ++files.count;
            AddSize(files.bytes, object.GetSize());
        };
        add(store_.statistics_.all);
        if ((object.flags & vrfs_flag::kSystem) != 0)
            add(store_.statistics_.system);
        if ((object.flags & vrfs_flag::kDeleted) != 0)
            add(store_.statistics_.deleted);
    }

    // Only now it is known how much room each folder needs, so that none is wasted.
    void FillFolders()
    {
        for (const sPlace &place : places_) {
            cVRFSObjPtr &folder = objects_[place.folder];
            if (!folder.children_)
                folder.children_ = store_.NewChildList(folder.childRoom_.all);
            folder.children_[folder.childRoom_.used++] = objects_[place.object].GetId();
        }
    }

    cVFSRSharedMemoryStorageV4 &store_;
    cVRFSObjectTable &objects_;
    std::vector<sPlace> places_;
    std::vector<uint32_t> walk_;
    uint32_t group_ = cVRFSObjectTable::kNone;
    uint32_t inGroup_ = 0;
};

void cVFSRSharedMemoryStorageV4::LinkObjectsIntoTree(cProgressNotifyTarget *progress)
{
    cLinker(*this).Link(progress);
}

void cVFSRSharedMemoryStorageV4::ClearTree()
{
    for (uint32_t slot = 0; slot < objects_.GetCount(); ++slot)
        objects_[slot].LeaveTree();
    childPages_.Release();
    statistics_ = {};
}

void cVFSRSharedMemoryStorageV4::RemoveSyntheticFolders()
{
    const auto isMade = [this](uint64_t id) {
        const cVRFSObjPtr *folder = id < kFirstMadeId || id == rootId_ ? nullptr : FindObject(id);
        return folder && folder->IsFolder();
    };

    ClearTree();
    // A folder that took over the id of another object is made again under the same id.
    for (uint32_t slot = 0; slot < objects_.GetCount(); ++slot) {
        cVRFSObjPtr &object = objects_[slot];
        if (object.parent < kFormerFolderIds && isMade(object.parent))
            object.parent = kNoObject;
    }
    nextId_ = kFirstMadeId;
    for (uint32_t slot = 0; slot < objects_.GetCount(); ++slot) {
        const uint64_t id = objects_[slot].GetId();
        if (isMade(id))
            EraseObject(id);
        else if (objects_[slot].GetKindNumber() != 0)
            nextId_ = std::max(nextId_, id < kEndOfDiskIds ? id + 1 : 0);
    }
    lostFilesId_ = kNoObject;
}

void cVFSRSharedMemoryStorageV4::SumFolderSizes()
{
    struct sStep {
        cVRFSObjPtr *folder;
        size_t next;
    };
    std::vector<sStep> path;
    const auto enter = [&path](cVRFSObjPtr &folder) {
        folder.flags |= vrfs_flag::kMet;
        folder.size_ = 0;
        path.push_back({&folder, 0});
    };

    if (cVRFSObjPtr *root = FindObject(rootId_); root && root->IsFolder())
        enter(*root);
    while (!path.empty()) {
        sStep &step = path.back();
        const std::span<const uint64_t> children = step.folder->GetChildren();
        if (step.next == children.size()) {
            const uint64_t size = step.folder->size_;
            path.pop_back();
            if (!path.empty())
                AddSize(path.back().folder->size_, size);
            continue;
        }
        cVRFSObjPtr *child = FindObject(children[step.next++]);
        if (child && child->IsHardLink()) {
            child = FindObject(child->GetHardLinkTarget());
            if (child && !child->IsFile())
                continue;
        }
        // A folder that was met before is listed in two places, or in itself.
        if (child && child->IsFolder() && (child->flags & vrfs_flag::kMet) == 0)
            enter(*child);
        else if (child)
            AddSize(step.folder->size_, child->GetSize());
    }
    for (uint32_t slot = 0; slot < objects_.GetCount(); ++slot)
        objects_[slot].flags &= static_cast<uint16_t>(~vrfs_flag::kMet);
}

bool cVFSRSharedMemoryStorageV4::SubtractFromTotal(uint64_t folderId, uint64_t bytes)
{
    cVRFSObjPtr *folder = FindObject(folderId);
    if (!folder || !folder->IsFolder())
        return false;
    folder->size_ -= std::min(folder->size_, bytes);
    return true;
}

// --- Objects that join a tree which is linked already

uint64_t cVFSRSharedMemoryStorageV4::NewObjectId()
{
    while (FindObject(nextId_))
        ++nextId_;
    return nextId_++;
}

void cVFSRSharedMemoryStorageV4::AddChild(cVRFSObjPtr &folder, cVRFSObjPtr &object)
{
    if (!folder.IsFolder() || &folder == &object)
        return;
    cVRFSObjPtr::sRoom &room = folder.childRoom_;
    if (room.used == room.all) {
        room.all = std::max(uint32_t{4}, 2 * room.all);
        uint64_t *children = NewChildList(room.all);
        std::ranges::copy(folder.GetChildren(), children);
        folder.children_ = children;
    }
    folder.children_[room.used++] = object.GetId();
    object.parent = folder.GetId();
    object.flags |= vrfs_flag::kLinked;
}

void cVFSRSharedMemoryStorageV4::DropMovedChildren(cVRFSObjPtr &folder)
{
    if (!folder.IsFolder())
        return;
    const std::span children(folder.children_, folder.childRoom_.used);
    const auto moved = std::ranges::remove_if(children, [&](uint64_t id) {
        const cVRFSObjPtr *child = FindObject(id);
        return child && child->parent != folder.GetId();
    });
    folder.childRoom_.used -= static_cast<uint32_t>(moved.size());
}

cVRFSObjPtr &cVFSRSharedMemoryStorageV4::CopyRecord(const cVRFSObjPtr &object)
{
    const uint64_t id = NewObjectId();
    cVRFSObjPtr &copy = objects_[SlotOf(id)];
    copy = object;
    copy.id_ = id;
    copy.LeaveTree();
    for (const auto &[name, attribute] : GetExtAttrs(object.GetId()))
        extAttrs_->GetOrInsert({id, name}) = attribute;
    return copy;
}

uint64_t *cVFSRSharedMemoryStorageV4::NewChildList(uint32_t room)
{
    return static_cast<uint64_t *>(childPages_.allocate(room * sizeof(uint64_t), alignof(uint64_t)));
}

} // namespace tessaro
