// What the readers of ext and UFS do alike. An object's id is its inode number.

#pragma once

#include "fs/core/vfs.h"
#include "fs/unix/dir_entries.h"
#include "fs/unix/inode.h"

namespace tessaro {

class cVUnixFS : public cVFS {
public:
    const sUnixFormat &GetFormat() const { return format_; }
    uint32_t GetBlockSize() const override { return format_.unitSize; }
    bool CanReportFreeSpace() const override { return true; }

    uint64_t GetRootId() const override { return kRootInode; }
    // An inode tells neither name nor folder. A folder finds both through its ".."; a file is called after
    // its number.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override { return GetInodeOffset(object.id); }
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override
    {
        return OpenInodeHandle(object.id);
    }

    // From the volume's first byte; -1 when there is no such inode.
    virtual int64_t GetInodeOffset(uint64_t number) const = 0;
    // The data of a file or folder, or null.
    std::unique_ptr<cObjectHandle> OpenInodeHandle(uint64_t number) const;

protected:
    virtual std::optional<sInodeInfo> ReadInodeCore(uint64_t number) const = 0;
    virtual std::optional<cExtentMap> MapData(const sInodeInfo &inode) const;

    void SetFormat(sUnixFormat format);
    // The field holds UTF-8 up to its first zero. False, and nothing changes, when it is empty.
    bool NamePartition(cByteView field);
    cReadVolume MetadataReader() const;

    // Nothing when the object is no folder. A folder whose blocks cannot be found is damaged from its start.
    std::optional<sFolderWalk> WalkFolder(const cFSObject &folder, const cOnDirEntry &onEntry) const;
    static eListing ListingOf(const std::optional<sFolderWalk> &walk);
    // Hands an entry over, unless it is empty or leads to a device, a pipe or a socket. False when the
    // callback did not want more.
    bool DeliverEntry(const cFSObject &folder, const sDirEntry &entry, const cFolderCallback &callback);

private:
    // Without a name. Bad when the inode is lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> MakeObject(uint64_t number);
    std::string ReadLinkTarget(const sInodeInfo &link) const;

    sUnixFormat format_;
};

} // namespace tessaro
