// Takes over a volume that is whole: every object of it, deleted ones too, from its master file table. The
// scan then looks for more in the clusters that it does not use.

#pragma once

#include "fs/core/space/free_space.h"
#include "fs/ntfs/folder_index.h"
#include "fs/ntfs/vntfs.h"
#include "scan/workers/ntfs/tree/volume_builder.h"

#include <functional>
#include <optional>
#include <vector>

namespace tessaro::ntfs_scan {

class cMountedVolume {
public:
    // Fills the candidate and the store, which are empty.
    cMountedVolume(cVNTFS &mounted, sVolumeCandidate &volume, const sBuildContext &context);

    // Which clusters are in use; nothing when there is no table to speak of, or nobody wants the result any
    // more. The indexes know names that the records of the files may lack.
    std::optional<sFreeSpaceHolder> Import(bool readsIndexes);

private:
    bool ReadTable(cProgressNotifyTarget &progress);
    void AddRecord(uint64_t number, cByteView bytes);
    void MarkUsed(const cNtfsMftRecord &record);

    using cEntryVisitor = std::function<void(const sFoundRecord &folder, const cNtfsIndexEntry &entry)>;
    using cOnFolder = std::function<void(const sFoundRecord &folder)>;
    void VisitIndexes(const cEntryVisitor &visit, const cOnFolder &onDamage = {});
    const sFoundRecord *FindRecord(uint64_t number) const;
    void AddIndexedNames();
    void NameUnreadFolders(cVolumeBuilder &builder);
    bool LacksRecords();
    void MarkDamagedFolders();

    cVNTFS &mounted_;
    cNtfsMft &table_;
    sVolumeCandidate &volume_;
    const sBuildContext &context_;

    cFoundStructures found_; // records by number
    std::vector<sNtfsRun> runs_;
    sFreeSpaceHolder space_;
};

} // namespace tessaro::ntfs_scan
