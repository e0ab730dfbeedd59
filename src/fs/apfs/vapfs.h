// An APFS container, shown as one tree: a folder for each volume, and ".Snapshots" with one for each
// snapshot.
//
//   objects.h         superblocks and nodes, and where blocks lie
//   records.h         inodes, folder entries, attributes and extents; the ids of objects
//   trees.h           object maps and file-system trees
//   encryption.h      keybags
//   vapfs.cpp         checkpoints, the list of volumes, free space
//   vapfs_files.cpp   folders, files and streams
//
// The folder of a volume that is encrypted, sealed or damaged at its root answers eListing::Damaged, and so
// does the root where a volume or a snapshot is lost. Files that macOS compressed have their true size and do
// not open.

#pragma once

#include "fs/apfs/encryption.h"
#include "fs/core/vfs.h"

#include <mutex>

namespace tessaro {

class cVAPFS : public cVFS {
public:
    // A volume or a snapshot. The folder of entry i has the id i + 1.
    struct sVolEntry {
        uint64_t position = 0; // of its superblock
        apfs::sUuid uuid;
        uint64_t rootTreeId = 0;
        uint64_t objectMap = 0;
        uint64_t objectMapTree = 0;
        uint64_t xid = 0;
        _guardchar<char> name;
        bool isLocked = false;
        std::optional<size_t> parent; // of a snapshot: the entry of its volume
    };

    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    // Whether there is a container that has lost its first block.
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    const std::vector<sVolEntry> &GetVolumes() const { return volumes_->entries; }
    // The container has more volumes or snapshots than could be read.
    bool HasLostVolumes() const { return volumes_->hasLost; }
    const apfs::cEncryptionInfo &GetEncryptionInfo() const { return volumes_->keys; }

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    bool UsedBackupMetadata() const override { return usedBackup_; }

    eFsType GetTypeCode() const override { return eFsType::Apfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetBlockSize() const override { return layout_.blockSize; }
    uint64_t GetBlockCount() const override { return blockCount_; }

    bool CanReportFreeSpace() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;
    // The space managers of the checkpoints, the oldest first, from index 1 on; 0 is the current one.
    std::vector<sMetadataCopy> ListMetadataCopies() const override;

    uint64_t GetRootId() const override { return 0; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

protected:
    bool MountVolume() override;
    bool HasChangesInLog() override;

private:
    // Made by whichever clone needs them first, and never changed.
    struct sVolumeIndex {
        std::once_flag hasObjects;
        apfs::cObjectMap objects; // a snapshot uses that of its volume
        std::once_flag hasLeaves;
        apfs::cLeafIndex leaves;
    };
    // What clones share.
    struct cVolsInfo {
        std::vector<sVolEntry> entries;
        bool hasLost = false;
        std::vector<sVolumeIndex> indexes;
        apfs::cEncryptionInfo keys;
    };
    using cCheckpoints = std::map<uint64_t, std::vector<uint8_t>>; // their superblocks by transaction

    apfs::sBlockSource Blocks() const;
    cCheckpoints ReadCheckpoints() const;
    std::optional<uint64_t> FindObjectMapTree(const std::vector<uint8_t> &checkpoint) const;
    void CollectVolumes(uint64_t tree);
    void CollectSnapshots(uint64_t tree);

    uint64_t FindSpaceManager(const apfs::cContainerSuperblock &checkpoint) const;
    std::map<uint64_t, uint64_t> FindSpaceManagers() const;
    bool FillChunkBitmaps(uint64_t chunkInfo, uint64_t blockCount, const sFreeSpaceOptions &options,
                          cBitMap &used) const;

    bool IsVolumeFolder(uint64_t id) const { return id >= 1 && id <= GetVolumes().size(); }
    apfs::cFileTree EnsureVolumeIndex(uint64_t volumeFolder);
    cFSObject MakeFolder(uint64_t id, uint64_t parentId, std::u16string_view name);
    cFSObject MakeVolumeFolder(uint64_t id, uint64_t shownNumber);
    // Bad when its inode is lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> LoadObject(uint64_t volumeFolder, uint64_t number);
    std::string ReadLinkTarget(uint64_t volumeFolder, uint64_t number);
    eListing EnumerateVolumes(uint64_t folder, const cFolderCallback &callback);
    eListing EnumerateEntries(const cFSObject &folder, uint64_t volumeFolder, uint64_t number,
                              const cFolderCallback &callback);
    std::vector<apfs::sAttribute> ReadStreams(uint64_t id);
    std::unique_ptr<cObjectHandle> OpenDataStream(uint64_t volumeFolder, uint64_t number, uint64_t size);

    apfs::sLayout layout_;
    apfs::sUuid uuid_;
    uint64_t blockCount_ = 0;
    uint64_t descriptorBase_ = 0;
    uint32_t descriptorBlocks_ = 0;
    bool usedBackup_ = false;
    uint64_t shownXid_ = 0;       // the transaction whose state is shown
    uint32_t nextDescriptor_ = 0; // where the checkpoint behind it stands in its area
    uint64_t spaceManager_ = 0;   // its block, or 0
    std::shared_ptr<cVolsInfo> volumes_;
    std::shared_ptr<const apfs::sLoadedLeaf> lastLeaf_;
};

} // namespace tessaro
