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
#include "fs/core/free_space.h"
#include "fs/core/fs_object.h"
#include "fs/core/fs_type.h"
#include "fs/core/object_handle.h"
#include "storage/part_record.h"

#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace tessaro {

// How the listing of a folder ended.
enum class eListing {
    Complete,
    Stopped,   // by the callback
    Damaged,   // some of it could not be read; the entries that could have been delivered
    NotFolder, // there is no such folder
};

// Gets each entry of a folder; false ends the listing. The object lives for the call.
using cFolderCallback = std::function<bool(const cFSObject &)>;

struct sFsStream {
    _guardchar<char16_t> name;
    uint64_t size = 0;
};

class cVFS : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::FileSystem;
    eExtension GetKind() const final { return kKind; }

    // --- Mounting

    // Mounts what the partition holds. False leaves an object that is good for nothing but being deleted.
    bool Mount(sPartRecord &record);
    // The same volume for another thread, or null.
    virtual std::unique_ptr<cVFS> Clone() const = 0;

    sPartRecord &GetRecord() const { return *record_; }
    virtual bool UsedBackupMetadata() const { return false; }

    // --- The volume

    virtual eFsType GetTypeCode() const = 0;
    // Equal for two mounts of the same volume.
    virtual std::vector<uint8_t> GetIdentity() const;
    virtual std::optional<int64_t> GetCreationTime() { return std::nullopt; }
    virtual bool IsCaseSensitive() const { return true; }
    virtual bool HasUnicodeNames() const { return false; }
    // In which 8-bit names are written, where the volume does not say.
    void SetCodePage(int codePage) { codePage_ = codePage; }

    // Allocation units: their size in bytes, their number, and the sectors before the first one.
    virtual uint32_t GetBlockSize() const = 0;
    virtual uint64_t GetBlockCount() const = 0;
    virtual uint64_t GetDataStartSector() const { return 0; }

    // Nothing when the file system does not tell, or its allocation metadata cannot be read.
    virtual std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget * /*progress*/,
                                                                const sFreeSpaceOptions & /*options*/)
    {
        return std::nullopt;
    }

    // --- Objects

    virtual uint64_t GetRootId() const = 0;
    virtual std::optional<cFSObject> GetObjectById(uint64_t id) = 0;
    virtual eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) = 0;

    // The first entry of that name, compared as the file system compares names.
    std::optional<cFSObject> FindChildByName(const cFSObject &folder, std::u16string_view name);
    // A path separated by '/', from the root when it begins with one, else from the given folder.
    std::optional<cFSObject> FindObjectByPath(std::u16string_view path, uint64_t startFolderId);
    // "/" for the root; nothing when a folder on the way up is missing or is met twice.
    std::optional<_guardchar<char16_t>> GetObjectPath(const cFSObject &object);
    // Where the object's record stands, counted from the volume's first byte; -1 when that has no answer.
    virtual int64_t GetObjectRecordOffset(const cFSObject &) { return -1; }

    // --- Data

    // The object's data, or null.
    virtual std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) = 0;

    // Named streams and extended attributes.
    virtual bool HasStreams() const { return false; }
    virtual std::vector<sFsStream> GetStreams(const cFSObject &) { return {}; }
    virtual std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &, std::u16string_view /*name*/)
    {
        return nullptr;
    }

    // How the files that are opened from now on read bad sectors.
    void SetBadSectors(eBadSectors policy) { badSectors_ = policy; }

protected:
    cVFS() = default;
    // For Clone: the same partition through views of its own. IsMounted tells whether that worked.
    cVFS(const cVFS &other);
    bool IsMounted() const { return volume_ != nullptr; }

    // Reads what the file system needs to know. Volume() and Metadata() stand.
    virtual bool MountVolume() = 0;

    // The volume from its first byte on. It goes on to the end of the device, because a partition table may
    // be wrong about where the volume ends.
    cBaseIO &Volume() const { return *volume_; }
    // The same through a cache, for the many small reads of metadata.
    cBaseIO &Metadata() const { return *metadata_; }
    uint64_t GetPartitionSectors() const { return record_->GetBlockCount(); }

    int codePage_ = 65001;
    eBadSectors badSectors_ = eBadSectors::Global;

private:
    bool OpenViews(cBaseIO &io, uint64_t firstBlock);

    sPartRecord *record_ = nullptr;
    std::unique_ptr<cBaseIO> ownIO_; // of a clone, with the record over it
    std::unique_ptr<sPartRecord> ownRecord_;
    std::unique_ptr<cBaseIO> volume_;
    std::unique_ptr<cBaseIO> metadata_;
};

} // namespace tessaro
