// exFAT.
//
// An object's id is the place of its entries: the first cluster of the folder in the upper 32 bits, then 8
// bits for the number of entries and 24 for the first one's. The root has the id 0. An id has a meaning only
// when its folder has been listed, by this file system or by a clone.
//
// A damaged folder gives what is left of it: behind the damage, an entry set counts when its sum is right.

#pragma once

#include "fs/exfat/boot_sector.h"
#include "fs/exfat/entry_set.h"
#include "fs/exfat/folder_index.h"
#include "fs/exfat/lost_links.h"
#include "fs/fat/vfat_family.h"

#include <memory>
#include <optional>

namespace tessaro {

class cVExFAT : public cVFATFamily {
public:
    cVExFAT() = default;
    cVExFAT(const cVExFAT &other);

    // Whether a volume begins here, and whether one was here that has lost its boot sector.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);
    static bool ProbeBackup(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::ExFat; }
    bool HasUnicodeNames() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint32_t GetRootCluster() const { return rootCluster_; }
    uint64_t GetRootId() const override { return 0; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    bool MountVolume() override;
    sClusterChain FindData(const sExFatData &data);
    sClusterChain FindFolder(const sExFatData &data);
    std::optional<sExFatData> ReadDataOf(uint64_t id);
    std::unique_ptr<cObjectHandle> OpenEntries(const sClusterChain &chain) const;
    std::optional<sExFatEntrySet> ReadEntrySet(uint64_t id);
    cFSObject MakeObject(sExFatEntrySet set, uint64_t id, uint64_t parentId);

    uint32_t rootCluster_ = 0;
    std::shared_ptr<cVExFATIndex> index_;
    cExFatLostLinks lostLinks_;
    // The entries of the folder from which an object was last read by its id.
    std::unique_ptr<cObjectHandle> lastFolder_;
    uint32_t lastFolderCluster_ = 0;
};

} // namespace tessaro
