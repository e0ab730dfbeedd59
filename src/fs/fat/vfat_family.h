// What FAT12, FAT16, FAT32 and exFAT have in common: clusters, their chains, and a label among the entries of
// the root.

#pragma once

#include "fs/core/vfs.h"
#include "fs/fat/cluster_chains.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace tessaro {

class cVFATFamily : public cVFS {
public:
    bool UsedBackupMetadata() const override { return usedBackup_; }
    // Their serial numbers are often equal or zero, so the partition's first sector is the identity.
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    uint32_t GetBlockSize() const override { return Clusters().clusterSize; }
    uint64_t GetBlockCount() const override { return Clusters().clusterCount; }
    uint64_t GetDataStartSector() const override { return Clusters().dataStart / kBlockSize; }
    bool CanReportFreeSpace() const override { return true; }

    const sClusterLayout &Clusters() const { return chains_.GetLayout(); }

protected:
    cVFATFamily() = default;
    cVFATFamily(const cVFATFamily &other);

    // False for many more clusters than the device has blocks.
    bool SetClusters(const sClusterLayout &clusters);
    // Names the partition as its volume: by the label in the root, else by the given one.
    void NamePartition(std::u16string_view bootLabel);

    // The data of an object as far as its chain leads; null when that leads nowhere.
    std::unique_ptr<cObjectHandle> OpenChain(sClusterChain chain, uint64_t size) const;
    cFSObject MakeFolder(uint64_t id, uint64_t parentId, std::u16string_view name = {});

    bool usedBackup_ = false;
    cClusterChains chains_;
};

} // namespace tessaro
