#include "scan/workers/common/volume_import.h"

#include "base/text/utf8.h"
#include "fs/core/walk.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/open_ended_progress.h"

#include <algorithm>

namespace tessaro {
namespace {

// No format keeps more inside its records.
constexpr uint64_t kMostInMemory = uint64_t{1} << 20;

std::span<const sExtent> ExtentsOf(const cObjectHandle *data)
{
    return data ? data->GetExtents() : std::span<const sExtent>();
}

// Nothing for data that has extents of its own, or cannot be read.
std::optional<std::vector<uint8_t>> ReadInlineData(cObjectHandle &data)
{
    return data.GetExtents().empty() ? data.ReadAll(kMostInMemory) : std::nullopt;
}

void NoteEndOf(cVFSRSharedMemoryStorageV4 &store, uint64_t folder, eListing ended)
{
    const bool isDamaged = ended == eListing::Damaged || ended == eListing::NotFolder;
    cVRFSObjPtr *stored = isDamaged ? store.FindObject(folder) : nullptr;
    if (stored && stored->IsFolder())
        stored->SetLostEntries();
}

class cVolumeImport : private cFolderVisitor {
public:
    cVolumeImport(cVFS &mounted, cVFSRSharedMemoryStorageV4 &store, const sImportRules &rules)
        : mounted_(mounted), store_(store), rules_(rules)
    {
    }

    std::optional<sFreeSpaceHolder> Run(cProgressNotifyTarget &progress)
    {
        const std::optional<cFSObject> root = mounted_.GetObjectById(mounted_.GetRootId());
        space_ = MakeFreeSpace(mounted_, mounted_.GetRecord().GetBlockCount());
        if (!root || !space_)
            return std::nullopt;
        Finish(*root, store_.GetRootId(), store_.GetRootId(), mounted_.OpenObject(*root).get());

        steps_.emplace(progress, rules_.objectsAtHalf);
        folders_ = {store_.GetRootId()};
        const eListing ended = WalkFolders(mounted_, *root, *this);
        if (ended == eListing::Stopped)
            return std::nullopt;
        NoteEndOf(store_, store_.GetRootId(), ended);
        return std::move(space_);
    }

private:
    eWalk Visit(const sWalkStep &step) override
    {
        folders_.resize(step.level + 1);
        folders_.push_back(Import(step.object, folders_.back()));
        return steps_->Step() ? eWalk::Continue : eWalk::Stop;
    }

    bool Leave(const sWalkStep &step, eListing ended) override
    {
        NoteEndOf(store_, folders_[step.level + 1], ended);
        return true;
    }

    // Answers the object's id in the store.
    uint64_t Import(const cFSObject &object, uint64_t folder)
    {
        if (object.kind == eFsObject::Deleted || object.kind == eFsObject::VolumeName) {
            Tell({object, kNoObject, folder, {}});
            return kNoObject;
        }
        uint64_t id = rules_.idOf ? rules_.idOf(object) : object.id;
        const cVRFSObjPtr *known = store_.FindObject(id);
        if (known && known->IsFile() && (object.attributes & fs_attribute::kHardLinked) != 0 &&
            !object.IsFolder()) {
            store_.AddDirEntry(id, folder, object.name, eDirEntry::Primary);
            Tell({object, id, folder, {}});
            return id;
        }
        if (known || id == kNoObject)
            id = store_.NewObjectId();

        const sVRFSEntry entry{folder, object.name, {object.modified, object.accessed, object.created}};
        const bool hasData = object.IsFolder() || object.kind == eFsObject::File;
        const std::unique_ptr<cObjectHandle> data = hasData ? mounted_.OpenObject(object) : nullptr;
        if (object.IsFolder())
            store_.PutFolder(id, entry);
        else if (object.kind == eFsObject::Link)
            store_.PutSymbolicLink(id, entry, WideToUtf8Text(object.linkTarget), object.target);
        else if (object.kind == eFsObject::File && object.size == 0)
            store_.PutDataFile(id, entry, {});
        else if (!data || !PutData(id, entry, *data))
            store_.PutUndecodableFile(id, entry, object.size);
        store_.AddFlags(id, FlagsFromAttributes(object.attributes));
        Finish(object, id, folder, data.get());
        return id;
    }

    bool PutData(uint64_t id, const sVRFSEntry &entry, cObjectHandle &data)
    {
        if (const auto bytes = ReadInlineData(data))
            return store_.PutDataFile(id, entry, *bytes) != nullptr;

        cVRFSObjPtr *file = nullptr;
        if (const cExtentMap *plain = data.GetPlainRuns()) {
            file = store_.PutFile(id, entry, *plain);
        } else if (const auto transform = rules_.transformOf ? rules_.transformOf(data) : std::nullopt) {
            cExtentMap runs;
            for (const sExtent &run : data.GetExtents())
                runs.InsertRun(run.fileOffset, run.volumeOffset, run.length);
            file = store_.PutFile(id, entry, runs, *transform);
        }
        if (file)
            store_.SetSize(*file, data.GetSize());
        return file != nullptr;
    }

    // What the root needs too.
    void Finish(const cFSObject &object, uint64_t id, uint64_t folder, const cObjectHandle *data)
    {
        for (const sFsStream &stream : mounted_.GetStreams(object))
            PutStream(object, id, stream);
        Occupy(ExtentsOf(data), !object.IsFolder() || rules_.marksFolders);
        Tell({object, id, folder, ExtentsOf(data)});
    }

    void PutStream(const cFSObject &object, uint64_t id, const sFsStream &stream)
    {
        const _guardchar<char> name = WideToUtf8Text(stream.name);
        const std::unique_ptr<cObjectHandle> data = mounted_.OpenStream(object, stream.name);
        Occupy(ExtentsOf(data.get()), true);
        if (const auto bytes = data ? ReadInlineData(*data) : std::nullopt) {
            store_.PutExtAttrData(id, name, *bytes);
            return;
        }
        const uint64_t holder = store_.NewObjectId();
        if (!data || !PutData(holder, {}, *data))
            store_.PutUndecodableFile(holder, {}, stream.size);
        store_.PutExtAttrObject(id, name, holder);
    }

    void Occupy(std::span<const sExtent> extents, bool isLeftOutOfScan)
    {
        if (isLeftOutOfScan)
            space_->MarkUsed(extents);
        if (rules_.occupied)
            rules_.occupied->Mark(extents);
    }

    void Tell(const sImportedObject &imported) const
    {
        if (rules_.onObject)
            rules_.onObject(imported);
    }

    cVFS &mounted_;
    cVFSRSharedMemoryStorageV4 &store_;
    const sImportRules &rules_;
    std::optional<sFreeSpaceHolder> space_;
    std::optional<cOpenEndedProgress> steps_;
    std::vector<uint64_t> folders_; // on the way to the object, by level; their ids in the store
};

class cDamagedFolders : public cFolderVisitor {
public:
    cDamagedFolders(cVFSRSharedMemoryStorageV4 &store, cProgressNotifyTarget &progress,
                    const cImportedId &idOf)
        : store_(store), progress_(progress), idOf_(idOf), folders_{store.GetRootId()}
    {
    }

private:
    uint64_t IdOf(const cFSObject &folder) const { return idOf_ ? idOf_(folder) : folder.id; }

    eWalk Visit(const sWalkStep &step) override
    {
        if (!progress_.ReportPercent(100))
            return eWalk::Stop;
        folders_.resize(step.level + 1);
        if (step.object.kind == eFsObject::Bad) // only its name is left
            NoteEndOf(store_, folders_.back(), eListing::Damaged);
        folders_.push_back(IdOf(step.object));
        // What a locked volume holds may still be read once its key is known.
        const bool isLocked = (step.object.attributes & fs_attribute::kLockedVolume) != 0;
        return isLocked || !store_.FindObject(IdOf(step.object)) ? eWalk::Skip : eWalk::Continue;
    }

    bool Leave(const sWalkStep &folder, eListing ended) override
    {
        NoteEndOf(store_, IdOf(folder.object), ended);
        return true;
    }

    cVFSRSharedMemoryStorageV4 &store_;
    cProgressNotifyTarget &progress_;
    const cImportedId &idOf_;
    std::vector<uint64_t> folders_; // on the way to the object, by level
};

} // namespace

std::optional<sFreeSpaceHolder> ImportVolume(cVFS &mounted, cVFSRSharedMemoryStorageV4 &store,
                                             cProgressNotifyTarget &progress, const sImportRules &rules)
{
    return cVolumeImport(mounted, store, rules).Run(progress);
}

bool MarkDamagedFolders(cVFS &mounted, cVFSRSharedMemoryStorageV4 &store, cProgressNotifyTarget &progress,
                        const cImportedId &idOf)
{
    const std::optional<cFSObject> root = mounted.GetObjectById(mounted.GetRootId());
    cDamagedFolders visitor(store, progress, idOf);
    const eListing ended = root ? WalkFolders(mounted, *root, visitor) : eListing::Damaged;
    NoteEndOf(store, store.GetRootId(), ended);
    return ended != eListing::Stopped;
}

} // namespace tessaro
