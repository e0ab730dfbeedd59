// GPFS, IBM's file system for clusters. A volume of several disks is mounted on a spanned array of them, in
// the order of their numbers.
//
// An object's id is the number of its inode. The id 0 is the file of all inodes, which the root lists as
// ".inodes".
//
// Nothing is known by which compressed or encrypted files could be told: they read as they are stored.

#pragma once

#include "fs/core/vfs.h"
#include "fs/gpfs/inode.h"

namespace tessaro {

class cVGPFS : public cVFS {
public:
    cVGPFS() = default;
    cVGPFS(const cVGPFS &other);

    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Gpfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    uint32_t GetBlockSize() const override { return layout_.blockSize; }
    uint64_t GetBlockCount() const override { return layout_.volumeSize / layout_.blockSize; }

    uint64_t GetRootId() const override { return 3; }
    // A file comes without a name, and with the root as its parent.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    // Here the id is the byte of the volume at which an inode stands, inside the inode file or not.
    std::unique_ptr<cObjectHandle> OpenObjectById(uint64_t id) override;

private:
    using cEntryCallback = std::function<bool(uint32_t inode, std::string_view name)>;

    bool MountVolume() override;
    std::optional<sGpfsInode> ReadInodeAt(uint64_t position) const;
    std::optional<sGpfsInode> ReadInode(uint64_t id);
    std::unique_ptr<cObjectHandle> AttachGpfsInode(const std::optional<sGpfsInode> &inode,
                                                   std::shared_ptr<cBaseIO> source) const;
    std::optional<cFSObject> GetGpfsInode(uint64_t id);
    eListing ForEachEntry(uint64_t folderId, const cEntryCallback &callback);
    uint64_t FindParent(uint64_t folderId);

    sGpfsLayout layout_;
    uint32_t created_ = 0;
    uint64_t inodeFileInode_ = 0; // its byte in the volume
    std::optional<cDirectlyMappedObjectHandle> inodeFile_;
};

} // namespace tessaro
