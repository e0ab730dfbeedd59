// A ZFS pool: one disk, one half of a mirror, what one disk of a striped pool holds, or all vdevs when the
// item is an assembled pool. The root is that of the pool's own dataset; every other file system is a folder
// in its parent's root, and every volume a file there. Snapshots are not shown.
//
// The id of an object is
//
//   dataset << 48 | object   inside a file system
//   1 << 63 | dataset        for the root of one
//   3 << 62 | DSL dataset    for a volume
//
// and three from kMetadataId on are made-up folders with all datasets and volumes, which no folder lists.

#pragma once

#include "fs/core/vfs.h"
#include "fs/zfs/datasets.h"
#include "storage/parsers/marks/zfs_label.h"

namespace tessaro {

class cVZFS : public cVFS {
public:
    static constexpr uint64_t kMetadataId = 0xFFFF000000000000;

    // A member of a RAID-Z set holds no whole block, and is not taken.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override;

    eFsType GetTypeCode() const override { return eFsType::Zfs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetBlockSize() const override { return kBlockSize; }
    uint64_t GetBlockCount() const override { return GetPartitionSectors(); }

    uint64_t GetRootId() const override;
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    // An encrypted dataset has kLockedVolume, and answers Damaged.
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

protected:
    bool MountVolume() override;

private:
    bool MountMember();
    bool MountAssembled();
    // The labels are those of the disks, in the same order.
    bool OpenPool(std::map<uint32_t, cZfsPool::sVdev> vdevs, std::span<const std::shared_ptr<cBaseIO>> disks,
                  std::vector<cZFSComponentInfo> labels);

    const sZfsDataset *FindDataset(uint64_t number) const;
    std::optional<uint64_t> GetRootDirectory(uint64_t number);
    std::optional<cZfsDnode> ReadDnode(uint64_t id);
    cFSObject MakeDataset(size_t number);
    cFSObject MakeVolume(uint64_t head);
    // Without its name. Bad when its dnode is lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> BuildObject(uint64_t id);
    _guardchar<char16_t> DecodeName(std::string_view name) const;

    std::vector<cFSObject> ListMadeUpFolder(uint64_t id);
    eListing EnumerateDirectory(const cFSObject &folder, const cFolderCallback &callback);
    eListing EnumerateDataset(const cFSObject &folder, const sZfsDataset &dataset,
                              const cFolderCallback &callback);

    std::shared_ptr<cZfsPool> pool_;
    std::shared_ptr<const sZfsContents> contents_;                // shared with the clones
    std::map<uint64_t, std::optional<uint64_t>> rootDirectories_; // by the number of the dataset
};

} // namespace tessaro
