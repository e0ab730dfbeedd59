// XFS, versions 4 and 5. An object's id is its inode number.
//
//   superblock.h      the geometry, and where a block or an inode lies
//   inode.h           an inode; extents.h, directory.h and attributes.h: what its forks hold
//   log.cpp           whether the log holds changes; log_record.h: what it tells of files
//   group_trees.cpp   the free space and the inode chunks of the allocation groups
//
// The log is not replayed. Devices, pipes and sockets are not listed. A real-time file has its data on
// another device: it is listed and does not open.

#pragma once

#include "fs/core/vfs.h"
#include "fs/xfs/attributes.h"
#include "fs/xfs/directory.h"

#include <array>
#include <memory>
#include <optional>

namespace tessaro {

class cVXFS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    // Mounts a volume whose first superblock is lost, by what a copy of it says.
    using sHint = sXfsSuperblock;
    bool MountFromHint(sPartRecord &record, const sHint &hint);
    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    const sXfsSuperblock &GetSuperblock() const { return superblock_; }
    eFsType GetTypeCode() const override { return eFsType::Xfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    uint32_t GetBlockSize() const override { return Geometry().blockSize; }
    uint64_t GetBlockCount() const override { return Geometry().blockCount; }
    bool CanReportFreeSpace() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;
    // All inode chunks in a row; null when there are none. Only version 4 has such a table: the chunks of
    // version 5 may have holes with other data in them.
    std::unique_ptr<cObjectHandle> OpenInodeTableHandle() const;

    uint64_t GetRootId() const override { return superblock_.rootInode; }
    // An inode does not tell the folder of a file: that one is "file" and its number, in the root.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

    // Reads metadata, for as long as the file system lives.
    cXfsRead GetReader() const;
    // The extent records of the data fork, at least up to `fileEnd`. The blocks of a tree come from `read`.
    std::optional<std::vector<uint8_t>> ReadExtentRecords(uint64_t number, const sXfsInode &inode,
                                                          uint64_t fileEnd, const cXfsRead &read) const;

private:
    using cInodeBytes = std::array<uint8_t, kXfsLargestInode>;
    class cListing;

    bool MountVolume() override;
    bool HasChangesInLog() override;
    const sXfsGeometry &Geometry() const { return superblock_.geometry; }
    // A view of the bytes.
    std::optional<sXfsInode> ReadInode(uint64_t number, cInodeBytes &bytes) const;
    std::optional<cFSObject> BuildObject(uint64_t number, const sXfsInode &inode);
    std::optional<cExtentMap> MapData(uint64_t number, const sXfsInode &inode,
                                      std::optional<uint64_t> size) const;
    std::string ReadLinkTarget(uint64_t number, const sXfsInode &inode) const;
    void ReadXattrs(uint64_t number, const std::function<bool(const sXfsAttribute &)> &take) const;

    bool WalkFreeSpaceBtree(uint64_t group, cBitMap &used) const;
    void ReadAgInodeChunks(uint64_t group, cExtentMap &chunks) const;

    sXfsSuperblock superblock_;
};

} // namespace tessaro
