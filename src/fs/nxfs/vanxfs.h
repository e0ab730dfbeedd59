// NxFS, with which dashboard cameras fill their cards. It has up to 16 folders and nothing below them. Each
// folder owns a ring of clusters, in which the newest recording overwrites the oldest.
//
// The root has the id 0, a folder its number, a file 2^32 and the number of its allocation entry.

#pragma once

#include "fs/core/vfs.h"

#include <map>

namespace tessaro {

class cVANxFS : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::NxFs; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    uint32_t GetBlockSize() const override { return clusterSize_; }
    uint64_t GetBlockCount() const override { return clusterCount_; }
    uint64_t GetDataStartSector() const override { return kDataSector; }

    uint64_t GetRootId() const override { return 0; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

    // The handle's size is what the clusters hold, which may differ from the listed one.
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    static constexpr uint64_t kDataSector = 128148;

    struct sFolder {
        _guardchar<char16_t> name;
        uint32_t firstEntry;
        uint32_t endEntry;
        uint32_t ringFirst;
        uint32_t ringLast;
    };
    struct sFile {
        _guardchar<char16_t> name;
        uint64_t folderId;
        uint32_t signature;
        uint32_t firstCluster;
        uint32_t lastCluster;
        uint32_t size;
        uint32_t modified;
    };
    // Both by id.
    struct sTables {
        std::map<uint64_t, sFolder> folders;
        std::map<uint64_t, sFile> files;
        bool isWhole = true;
    };

    bool MountVolume() override;
    std::vector<uint8_t> ReadTable(uint64_t sector, size_t size, sTables &tables) const;
    bool ReadFolders(sTables &tables) const;
    void ReadFiles(sTables &tables) const;

    uint32_t clusterSize_ = 0;
    uint64_t clusterCount_ = 0;
    std::shared_ptr<const sTables> tables_;
};

} // namespace tessaro
