// The traditional file system of NetWare. It has no sign of its own: the table of the NetWare partition says
// where its FAT and its directory begin (cNWPartData). Compressed and sparse files are listed and do not
// open.
//
// An object's id is the number of its entry in the directory, which is one file for the whole volume.

#pragma once

#include "fs/core/vfs.h"

#include <map>

namespace tessaro {

class cVNWFS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Nwfs; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    uint32_t GetBlockSize() const override { return blockSize_; }
    uint64_t GetBlockCount() const override { return GetPartitionSectors() * kBlockSize / blockSize_; }
    bool IsBlockInUse(uint32_t block) const;

    uint64_t GetRootId() const override { return 0; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    struct sFatEntry {
        uint32_t position; // of the block in its chain
        uint32_t next;
    };
    struct sEntry {
        uint32_t number;
        uint32_t parent;
        uint32_t attributes;
        uint32_t size;
        uint32_t firstBlock;
        std::string name;
    };
    // What one pass over the directory has found.
    struct sIndex {
        std::vector<sEntry> entries;                 // of files and folders, by parent and number
        std::map<uint32_t, uint32_t> tailFileStarts; // by the sectors of a tail
        bool isWhole = true;
    };

    bool MountVolume() override;
    bool ReadMapped(const cExtentMap &file, uint64_t offset, std::span<uint8_t> record) const;
    std::optional<sFatEntry> ReadFatEntry(uint32_t block) const;
    std::optional<uint32_t> FollowChain(uint32_t block, uint64_t size, cExtentMap &runs) const;
    bool MapWholeChain(uint32_t block, cExtentMap &runs) const;
    const cExtentMap *FindTailFile(uint32_t sectors);
    sEntry ParseEntry(uint32_t number, cByteView bytes) const;
    std::optional<sEntry> ReadEntry(uint64_t id) const;
    sIndex IndexDirectory() const;
    cFSObject MakeObject(const sEntry &entry);

    uint32_t blockSize_ = 0;
    cExtentMap fat_;
    cExtentMap directory_;
    std::shared_ptr<const sIndex> index_;
    std::map<uint32_t, std::optional<cExtentMap>> tailFiles_; // those that were needed so far
};

} // namespace tessaro
