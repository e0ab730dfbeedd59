// A pool of Novell Storage Services, on one partition. Its volumes are the folders of the root.
//
// The root has the id 0. Any other id is the number of the volume, from 1 on, in the upper 16 bits and the
// number of the object in the lower 48; the top folder of a volume is its object 127.
//
// Nothing is known by which compressed or encrypted files could be told: they read as they are stored.

#pragma once

#include "fs/core/vfs.h"
#include "fs/nss/records.h"

#include <array>

namespace tessaro {

struct sNSSVolume {
    _guardchar<char16_t> name;
    uint64_t objectTree = 0;    // the records of its objects, by their numbers
    uint64_t directoryTree = 0; // its names, by their folders
};

class cVNSS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Nss; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return kNssBlockSize; }
    uint64_t GetBlockCount() const override { return Superblock().U64(196); }

    uint64_t GetRootId() const override { return 0; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    struct sFoundRecord {
        std::vector<uint8_t> bytes; // empty when there is none
        int64_t position = -1;
    };

    cByteView Superblock() const { return superblock_; }
    bool Is64Bit() const { return Superblock().StartsWith("SB64"); }
    uint64_t BlockNumberAt(cByteView bytes) const { return Is64Bit() ? bytes.U64(0) : bytes.U32(0); }
    std::vector<uint8_t> ReadBlock(uint64_t block) const;
    bool IsObjectTree(uint64_t block) const;
    bool IsDirectoryTree(uint64_t block) const;
    bool WalkLeafChain(uint64_t first, const std::function<bool(cNssRecord)> &callback) const;

    bool MountVolume() override;
    bool AddVolume(cNssRecord record);
    void FindVolumeTrees(uint64_t first, sNSSVolume &volume) const;
    bool WalkVolumeTree(uint64_t root);

    const sNSSVolume *FindVolume(uint64_t id) const;
    sFoundRecord SearchObjectTree(uint64_t id) const;
    eListing ListVolumes(const cFolderCallback &callback);
    eListing ForEachName(uint64_t root, uint64_t folderNumber,
                         const std::function<bool(cByteView)> &callback) const;
    eListing ListDirectory(const sNSSVolume &volume, uint64_t folderId, const cFolderCallback &callback);

    std::array<uint8_t, 572> superblock_{};
    std::vector<sNSSVolume> volumes_;
};

} // namespace tessaro
