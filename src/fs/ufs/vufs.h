// UFS1 and UFS2, little-endian; the two classes below it read the big-endian ones and those of Snap servers.

#pragma once

#include "fs/ufs/ufs_layout.h"
#include "fs/unix/vunix.h"

namespace tessaro {

class cVUFS : public cVUnixFS {
public:
    cVUFS() = default;

    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    // Mounts a volume whose superblock is not in its place. The hint's type must be the reader's.
    using sHint = sUfsGeometry;
    bool MountFromHint(sPartRecord &record, const sHint &hint);
    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return geometry_.type; }
    std::vector<uint8_t> GetIdentity() const override;
    uint64_t GetBlockCount() const override { return geometry_.fragmentCount; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    const sUfsGeometry &GetGeometry() const { return geometry_; }
    uint64_t GetVolumeId() const { return GetUfsVolumeId(superblock_, geometry_.type); }
    int64_t GetInodeOffset(uint64_t number) const override;

    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

protected:
    explicit cVUFS(eFsType type) : geometry_{type} {}

private:
    bool MountVolume() override;
    std::optional<sInodeInfo> ReadInodeCore(uint64_t number) const override;
    bool ReadFreeMap(uint32_t group, std::span<uint8_t> used, const sFreeSpaceOptions &options) const;

    sUfsGeometry geometry_;
    std::array<uint8_t, kUfsSuperblockSize> superblock_{};
};

class cVUFSBs : public cVUFS {
public:
    cVUFSBs() : cVUFS(eFsType::UfsBigEndian) {}
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
};

class cVSnapUFS : public cVUFS {
public:
    cVSnapUFS() : cVUFS(eFsType::AdaptecUfs) {}
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
};

} // namespace tessaro
