// The file system that a scan puts together: the objects of a store, read from the range that was scanned.
//
// A worker makes one for each file system that it rebuilds, mounts it on the scanned partition and fills its
// store:
//
//   auto result = std::make_unique<cVirtualRFS>(eFsType::Ntfs, kRootId);
//   if (result->Mount(source))
//       result->GetStore().PutFile(...);
//
// From then on people browse it as any other. Clones share the store, which nobody changes any more.

#pragma once

#include "fs/core/vfs.h"
#include "platform/write_count.h"
#include "scan/store/transforms.h"
#include "scan/store/vrfs_storage.h"

#include <memory>

namespace tessaro {

class cMSDeduplication;

// The vrfs_flag bits for which a listed object has these fs_attribute bits.
uint16_t FlagsFromAttributes(uint32_t attributes);

class cVirtualRFS : public cVFS {
public:
    // The kind of the file system that was lost; Unknown for files that were found by their content.
    cVirtualRFS(eFsType scannedType, uint64_t rootId);

    cVFSRSharedMemoryStorageV4 &GetStore() { return *store_; }
    const cVFSRSharedMemoryStorageV4 &GetStore() const { return *store_; }
    eFsType GetScannedType() const { return scannedType_; }
    // Clones share them.
    cVTransformers &GetTransformers() { return *transformers_; }

    // Whether folders list the objects that have these flags.
    bool showsHidden = true;
    bool showsSystem = true;
    // The store's times are what the clock on the wall showed, as cameras write them, and people are to see
    // them unchanged. Objects are listed in UTC all the same.
    bool keepsTimes = false;

    // The vrfs_flag bits of a listed object. Whether it was deleted say kAnyLost (for those who browse; files
    // that were found by their content are lost all the same) and kAnyDeleted (for those who copy).
    uint16_t GetObjectFlags(const cFSObject &object) const;
    // Where the object's data begins on the scanned range, or kSparse.
    int64_t GetObjectDataStart(const cFSObject &object) const;

    // When and how much was scanned for it. The times are UTC, the sectors those of the device.
    struct sScan {
        uint32_t began = kNoTime;
        uint32_t ended = kNoTime;
        uint64_t firstSector = 0;
        uint64_t endSector = 0;
        platform::sWriteCount writesBefore{}; // to the scanned range, whoever they came from
    };
    sScan scan;

    // --- As every file system

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Recovered; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return kBlockSize; }
    uint64_t GetBlockCount() const override { return GetPartitionSectors(); }
    bool CanReportFreeSpace() const override { return true; }
    // What the found files use.
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint64_t GetRootId() const override { return store_->GetRootId(); }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStoredObject(uint64_t id) const;
    bool CheckObject(uint64_t id) override;

    bool HasStreams() const override { return store_->HasExtAttrs(); }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

protected:
    bool MountVolume() override { return true; }

private:
    _guardchar<char16_t> GetName(const cVRFSObjPtr &object, uint64_t id) const;
    uint32_t ToUtc(uint32_t time) const;
    const cVTransformer *FindTransformer(const cVRFSObjPtr &file) const;
    sVRFSStoredData GetStoredData(const cVRFSObjPtr &file) const;
    std::unique_ptr<cObjectHandle> OpenStream(const sVRFSExtAttr &stream) const;
    std::unique_ptr<cObjectHandle> OpenByDedupDescriptor(cByteView descriptor) const;

    std::shared_ptr<cVFSRSharedMemoryStorageV4> store_;
    std::shared_ptr<cVTransformers> transformers_ = std::make_shared<cVTransformers>();
    std::shared_ptr<const cMSDeduplication> chunkStores_; // those among the found files
    eFsType scannedType_;
};

} // namespace tessaro
