// JFS of Linux, and JFS2 of AIX. The journal is not replayed.
//
// The root "$" is the aggregate, with a folder for each fileset. Any other id has the fileset in its upper
// half and the inode in the lower. A file does not know its folder: asked for by its id, it has a made-up
// name and lies in the root.

#pragma once

#include "fs/core/vfs.h"
#include "fs/jfs/format.h"

#include <optional>
#include <vector>

namespace tessaro {

class cVJFS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::LinuxJfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return superblock_.blockSize; }
    uint64_t GetBlockCount() const override { return superblock_.blockCount; }

    uint64_t GetRootId() const override { return jfs::kRootId; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override { return FindInode(object.id); }

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

    // Where the inode maps of the aggregate and of its filesets lie.
    std::vector<cExtentMap> GetInodeMaps();

protected:
    bool MountVolume() override;
    bool HasChangesInLog() override { return superblock_.isMounted; }
    bool MountAggregate(const std::optional<jfs::sSuperblock> &superblock);
    virtual std::u16string_view GetFileNamePattern() const { return u"file%lld"; }
    // The folder that ".." stands for.
    virtual uint64_t GetParentId(const cFSObject &folder, const jfs::sInode &) const
    {
        return folder.parentId;
    }

private:
    jfs::sTrees Trees() const;
    // These answer a byte of the volume, or -1.
    int64_t FindInode(const cExtentMap &inodeMap, uint32_t number) const;
    int64_t FindInode(uint64_t id);
    std::optional<jfs::sInode> ReadInodeAt(int64_t place) const;
    // Nothing also when the inode says that it is another one.
    std::optional<jfs::sInode> ReadInode(uint64_t id);
    // Nothing for what is no regular file.
    std::optional<cExtentMap> AttachToInode(const std::optional<jfs::sInode> &inode) const;
    std::vector<uint32_t> ListFilesets() const;

    cFSObject MakeObject(eFsObject kind, uint64_t id, std::u16string_view name = {});
    // A bad object when its inode is lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> LoadObject(uint64_t id);
    std::optional<std::vector<uint8_t>> ReadLinkTarget(const jfs::sInode &link) const;
    _guardchar<char16_t> FindName(const cFSObject &object);
    eListing EnumerateRoot(const cFolderCallback &callback);

    jfs::sSuperblock superblock_;
    cExtentMap aggregateMap_;
    // The inode map of the fileset that was used last; empty when it is damaged.
    uint32_t heldFileset_ = 0;
    cExtentMap filesetMap_;
};

class cVJ2FS : public cVJFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::AixJ2fs; }
    uint32_t GetCreationTime() override { return creationTime_; }
    bool HasUnicodeNames() const override { return false; }

private:
    bool MountVolume() override;
    std::u16string_view GetFileNamePattern() const override { return u"file%llX"; }
    uint64_t GetParentId(const cFSObject &folder, const jfs::sInode &inode) const override;

    uint32_t creationTime_ = kNoTime;
};

} // namespace tessaro
