// FAT12, FAT16 and FAT32.
//
// An object's id is its first cluster. So all empty files have the id 0, which is also that of the root of
// FAT12 and FAT16; the root of FAT32 is a folder like any other.
//
// A damaged folder gives what is left of it: the listing goes on at the next sector that holds entries beyond
// doubt.

#pragma once

#include "fs/fat/boot_sector.h"
#include "fs/fat/dir_entry.h"
#include "fs/fat/vfat_family.h"

#include <memory>
#include <optional>

namespace tessaro {

class cVFAT : public cVFATFamily {
public:
    // Whether a volume begins here, and whether one was here that has lost its boot sector.
    static bool ProbeFat(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeFat32(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeFat32Backup(cBaseIO &volume, const sPartRecord &record);

    // Mounts a FAT12 or FAT16 volume from its first FAT on, when nothing is left of what lies before.
    struct sHint {
        int entryBits = 0;
        uint32_t clusterSize = 0;
        uint32_t clusterCount = 0;
    };
    bool MountFromHint(sPartRecord &record, const sHint &hint);
    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return layout_.IsFat32() ? eFsType::Fat32 : eFsType::Fat; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;
    std::vector<sMetadataCopy> ListMetadataCopies() const override;

    uint64_t GetRootId() const override { return layout_.rootCluster; }
    // A file's first cluster does not lead to its folder entry, so a file found by id has no name and no
    // dates.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    bool MountVolume() override;
    sClusterChain FindFolder(uint64_t id);
    uint64_t GetIdOf(const cFatDirEntry &entry) const;
    cFSObject MakeObject(const cFatDirEntry &entry, std::u16string_view longName, uint64_t parentId);

    sFatLayout layout_;
    bool isMountedFromHint_ = false; // then the number of FATs is a guess
};

} // namespace tessaro
