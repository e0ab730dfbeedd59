// A Btrfs volume on one disk, on one half of a mirror, or on the members of a concatenation.
//
// The root folder is made up: it holds the subvolumes and snapshots, each of which is a tree of its own. They
// are numbered from 1 in the order of their tree ids, and that number is the top 16 bits of an object's id;
// the rest is its inode. The log tree is not replayed.

#pragma once

#include "fs/btrfs/data_io.h"
#include "storage/part_marks.h"

namespace tessaro {

struct sBtrfsSubvolume {
    uint64_t treeId;
    sBtrfsPointer rootNode;
    uint64_t topFolder;
    _guardchar<char16_t> name = {}; // no two have the same
};

class cVBTRFS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override;

    bool UsedBackupMetadata() const override { return usedBackup_; }

    eFsType GetTypeCode() const override { return eFsType::Btrfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetBlockSize() const override { return superblock_.GetSectorSize(); }
    uint64_t GetBlockCount() const override { return superblock_.GetTotalBytes() / GetBlockSize(); }

    bool CanReportFreeSpace() const override { return true; }
    // Of chunks that are striped nothing counts as used.
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint64_t GetRootId() const override;
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

protected:
    bool MountVolume() override;
    bool HasChangesInLog() override { return superblock_.GetLogTree() != 0; }

private:
    using cAttributeVisitor = std::function<bool(_guardchar<char16_t> name, cByteView value)>;

    void AttachVolumeInfo();
    std::unique_ptr<cBtrfsLogicalIO> FindDevices();
    bool MapChunks();
    void OpenTrees(std::shared_ptr<cBtrfsLogicalIO> logical);
    void FindSubvolumes();
    // When its item in the root tree is lost.
    void AddTopSubvolume();

    const sBtrfsSubvolume *FindSubvolume(uint64_t id) const;
    // Visits the items of one type that an object has.
    eListing Search(uint64_t id, eBtrfsItem type, const cBtrfsTrees::cVisitor &visitor);
    cFSObject MakeFolder(uint64_t id, std::u16string_view name);
    // Without name and parent. Bad when its inode is lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> MakeObject(uint64_t id);
    eListing EnumerateSubvolumes(const cFolderCallback &callback);
    std::unique_ptr<cObjectHandle> OpenFileData(uint64_t id, uint64_t size);
    void VisitAttributes(uint64_t id, const cAttributeVisitor &visitor);
    _guardchar<char16_t> DecodeName(cByteView name) const;

    cBtrfsSuperblock superblock_;
    std::shared_ptr<cBtrfsLogicalIO> logical_;
    std::shared_ptr<cBtrfsDataIO> data_;
    std::optional<cBtrfsTrees> trees_;
    std::vector<sBtrfsSubvolume> subvolumes_;
    bool lacksSubvolumes_ = false;
    bool usedBackup_ = false;
    sBtrfsPointer oldestRoot_; // the newest one that each of the disks knows
};

} // namespace tessaro
