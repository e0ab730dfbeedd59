// ext2, ext3 and ext4.
//
// The journal is not replayed: a volume that was not unmounted is shown as it was some seconds earlier. Files
// whose data is inline or encrypted are listed and do not open; such folders are damaged.

#pragma once

#include "fs/ext/ext_inode.h"
#include "fs/ext/superblock.h"
#include "fs/unix/vunix.h"

namespace tessaro {

class cVExt23 : public cVUnixFS {
public:
    // Whether a volume begins here, and whether one has lost its superblock but not its backups.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    // Mounts a volume of which no superblock is left.
    struct sHint {
        uint32_t blockSize = 0;
        uint32_t inodeSize = 0;
        uint32_t inodesPerGroup = 0;
        uint32_t inodeCount = 0;
        uint64_t blockCount = 0;
        std::vector<sExtGroup> groups;
    };
    bool MountFromHint(sPartRecord &record, const sHint &hint);
    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    bool UsedBackupMetadata() const override { return usedBackup_; }
    bool HasRebuiltDescriptors() const override { return hasRebuiltDescriptors_; }

    eFsType GetTypeCode() const override { return eFsType::Ext; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    uint64_t GetBlockCount() const override { return superblock_.blockCount; }
    bool CanReportFreeSpace() const override { return !superblock_.hasClusters; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    const sExtSuperblock &GetSuperblock() const { return superblock_; }
    const std::vector<sExtGroup> &GetGroups() const { return groups_; }
    // -1 when it is not known.
    int64_t GetInodeTableBlock(uint64_t group) const;
    int64_t GetInodeOffset(uint64_t number) const override;

    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

private:
    bool MountVolume() override;
    bool HasChangesInLog() override;
    uint32_t CountGroupsToRead() const;
    bool ReadDescriptors();
    std::vector<uint32_t> FindBackupGroups() const;
    // The blocks of the volume that repeat a block of descriptors.
    std::vector<uint64_t> ListDescriptorBackups(uint32_t descriptorBlock,
                                                std::span<const uint32_t> groups) const;
    bool ReadBlockBitmap(uint32_t group, cBitMap &used, const sFreeSpaceOptions &options) const;
    void MarkMetadata(uint32_t group, cBitMap &used) const;
    void ClearUnwrittenMetadata(uint32_t group, cBitMap &used) const;

    bool ReadInode(uint64_t number, std::span<uint8_t> bytes) const;
    std::optional<sInodeInfo> ReadInodeCore(uint64_t number) const override;
    std::optional<cExtentMap> MapData(const sInodeInfo &inode) const override;
    void ForEachAttribute(uint64_t number,
                          const std::function<void(const sExtAttribute &)> &onAttribute) const;

    sExtSuperblock superblock_;
    std::vector<sExtGroup> groups_;
    bool usedBackup_ = false;
    bool hasRebuiltDescriptors_ = false;
};

} // namespace tessaro
