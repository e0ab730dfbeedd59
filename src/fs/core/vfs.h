// A file system: folders, objects and their data, read from a partition and never written to.
//
// Every reader derives from this class, and so does the file system that a scan puts together. A mounted one
// hangs on the record of its partition. It serves one thread at a time; another thread takes a Clone, which
// shares nothing that changes.
//
// Whatever stands on the volume is hostile: no size, offset, count or chain is trusted, and a folder may
// contain itself. Failures are answers; nothing here throws.

#pragma once

#include "base/job.h"
#include "base/text/code_pages.h"
#include "fs/core/fs_object.h"
#include "fs/core/object_handle.h"
#include "fs/core/space/free_space.h"
#include "storage/fs_type.h"
#include "storage/part_record.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

// Folders below this one are not entered, and their listing counts as damaged.
constexpr size_t kMostFolderLevels = 450;

// How the listing of a folder ended.
enum class eListing {
    Complete,
    Stopped,   // by the callback
    Damaged,   // some of it could not be read; the entries that could have been delivered
    NotFolder, // there is no such folder
};

// Gets each entry of a folder; false ends the listing. The object lives for the call. The callback may open
// and list other objects of the same file system.
using cFolderCallback = std::function<bool(const cFSObject &)>;

struct sFsStream {
    _guardchar<char16_t> name;
    uint64_t size = 0;
};

// One of several copies of the allocation metadata; sFreeSpaceOptions chooses by the index.
struct sMetadataCopy {
    uint32_t index = 0;
    _guardchar<char16_t> name;

    friend bool operator==(const sMetadataCopy &, const sMetadataCopy &) = default;
};

class cVFS : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::FileSystem;
    eExtension GetKind() const final { return kKind; }

    // --- Mounting

    // Mounts what the partition holds. False leaves an object that is good for nothing but being deleted.
    bool Mount(sPartRecord &record);
    // The same volume for another thread, with a partition record of its own, so that it also outlives the
    // tree of partitions; or null.
    virtual std::unique_ptr<cVFS> Clone() const = 0;

    // Of a mounted file system only.
    sPartRecord &GetRecord() const { return *record_; }
    bool IsMountedOn(const sPartRecord &record) const { return record_ == &record; }
    virtual bool UsedBackupMetadata() const { return false; }
    // The mount had to guess where the metadata of some groups of blocks lies.
    virtual bool HasRebuiltDescriptors() const { return false; }
    // It was not unmounted, and changes wait in its log. No log is played, so files of the last seconds
    // before may be missing, or be shown as they were.
    bool LacksLastChanges() const { return lacksLastChanges_; }

    // --- The volume

    virtual eFsType GetTypeCode() const = 0;
    // Equal for two mounts of the same volume.
    virtual std::vector<uint8_t> GetIdentity() const;
    // The usual form of it: the type code, then each number in 8 bytes, little-endian.
    std::vector<uint8_t> MakeIdentity(std::initializer_list<uint64_t> numbers) const;
    // Unix seconds, UTC.
    virtual uint32_t GetCreationTime() { return kNoTime; }
    virtual bool IsCaseSensitive() const { return true; }
    virtual bool HasUnicodeNames() const { return false; }
    // In which 8-bit names are written, where the volume does not say.
    void SetCodePage(int codePage) { codePage_ = codePage; }
    int GetCodePage() const { return codePage_; }
    // Whether folders also list the files of which the volume itself is made, such as $MFT. Not at first.
    void SetListsMetadata(bool lists) { listsMetadata_ = lists; }

    // Allocation units: their size in bytes, their number, and the sectors before the first one.
    virtual uint32_t GetBlockSize() const = 0;
    virtual uint64_t GetBlockCount() const = 0;
    virtual uint64_t GetDataStartSector() const { return 0; }
    // From the volume's first sector to the end of its last unit.
    uint64_t GetSectorCount() const
    {
        return GetBlockCount() * (GetBlockSize() / kBlockSize) + GetDataStartSector();
    }

    virtual bool CanReportFreeSpace() const { return false; }
    // Nothing when the file system does not tell, its allocation metadata cannot be read, or the progress
    // target asked to stop.
    virtual std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget * /*progress*/,
                                                                const sFreeSpaceOptions & /*options*/)
    {
        return std::nullopt;
    }
    // None where the volume keeps only one.
    virtual std::vector<sMetadataCopy> ListMetadataCopies() const { return {}; }
    bool HasMetadataCopies() const { return !ListMetadataCopies().empty(); }

    // --- Objects

    virtual uint64_t GetRootId() const = 0;
    // An empty file may have the root's id.
    bool IsRoot(const cFSObject &object) const { return object.IsFolder() && object.id == GetRootId(); }
    virtual std::optional<cFSObject> GetObjectById(uint64_t id) = 0;
    virtual eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) = 0;

    // The first entry of that name, compared as the file system compares names.
    std::optional<cFSObject> FindChildByName(const cFSObject &folder, std::u16string_view name);
    // The folder or file in this folder that has the id.
    std::optional<cFSObject> FindChildById(const cFSObject &folder, uint64_t id);
    // A path separated by '/', from the root when it begins with one, else from the given folder. An empty
    // path is the root.
    std::optional<cFSObject> FindObjectByPath(std::u16string_view path, uint64_t startFolderId);
    // "/" for the root; nothing when a folder on the way up is missing, or the way does not end.
    std::optional<_guardchar<char16_t>> GetObjectPath(const cFSObject &object);
    // Where the object's record stands, counted from the volume's first byte; -1 when that has no answer.
    virtual int64_t GetObjectRecordOffset(const cFSObject &) { return -1; }

    // --- Data

    // The object's data, or null.
    virtual std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) = 0;
    // The same for readers whose ids lead to data that no folder lists; null for all others.
    virtual std::unique_ptr<cObjectHandle> OpenObjectById(uint64_t /*id*/) { return nullptr; }
    // False when it is known beforehand that the object's data cannot be decoded.
    virtual bool CheckObject(uint64_t /*id*/) { return true; }

    // Named streams and extended attributes.
    virtual bool HasStreams() const { return false; }
    virtual std::vector<sFsStream> GetStreams(const cFSObject &) { return {}; }
    virtual std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &, std::u16string_view /*name*/)
    {
        return nullptr;
    }

protected:
    cVFS() = default;
    // Copies the file system for Clone. The copy reads through views of its own: a derived class has to give
    // them to the handles that it keeps. Without views to be had the copy is not mounted.
    cVFS(const cVFS &other);
    // A Clone for derived classes, which must be copyable.
    template <class Reader> static std::unique_ptr<cVFS> CloneOf(const Reader &reader)
    {
        auto clone = std::make_unique<Reader>(reader);
        return clone->metadata_ ? std::move(clone) : nullptr;
    }

    // Reads what the file system needs to know. OpenVolume has been called.
    virtual bool MountVolume() = 0;
    // Whether the volume's log, or a mark elsewhere, says that changes wait there. Asked once, behind the
    // mount.
    virtual bool HasChangesInLog() { return false; }
    // Makes the record and the views below stand. Only for readers that also mount in other ways than Mount.
    bool OpenVolume(sPartRecord &record);

    // The volume from its first byte on, for the handles of its objects. It goes on to the end of the device,
    // because a partition table may be wrong about where the volume ends.
    const std::shared_ptr<cBaseIO> &Volume() const { return volume_; }
    // The same through a cache, for metadata.
    const std::shared_ptr<cBaseIO> &Metadata() const { return metadata_; }
    // Reads a node or a record at a byte of the volume, with zeros in place of bad sectors. False when its
    // first sector is one, or the volume ends before.
    bool ReadMetadata(uint64_t offset, std::span<uint8_t> buffer) const;
    // For metadata in which such zeros would pass for holes or free space: all of it, or the answer is false.
    bool ReadWholeMetadata(uint64_t offset, std::span<uint8_t> buffer) const;
    uint64_t GetPartitionSectors() const { return record_->GetBlockCount(); }

    // Tells the log; the offset is where the damage was seen, or -1.
    void ReportDamagedFolder(const cFSObject &folder, int64_t offset) const;

    int codePage_ = kUtf8CodePage;
    bool listsMetadata_ = false;

private:
    // What the record of a clone stands on.
    struct sOwnPartition {
        sOwnPartition(std::unique_ptr<cBaseIO> device, const sPartRecord &original);

        std::unique_ptr<cBaseIO> io;
        sPartRecord record;
    };

    std::unique_ptr<sOwnPartition> own_;
    sPartRecord *record_ = nullptr;
    std::shared_ptr<cBaseIO> volume_;
    std::shared_ptr<cBaseIO> metadata_;
    bool lacksLastChanges_ = false;
};

} // namespace tessaro
