// Tells by the content of files where the volume of an MFT begins when nothing else does, or when too much
// does.
//
//   The volume begins with a partition, or where partitions mostly do. The rest of a file's last sector is
//   filled with zeros: with the right start, the data of files stops where their records say.
//
//   An MFT whose start is proven so goes to no volume that begins elsewhere.
//
//   An MFT of which nothing else is known was given to the volume that it lies in. When none of its files
//   ends as it should there, it is of another volume, and nobody knows where the data of its files is.

#pragma once

#include "base/job.h"
#include "scan/workers/ntfs/found/found_record.h"
#include "scan/workers/ntfs/volumes/group_owners.h"
#include "scan/workers/ntfs/volumes/record_groups.h"
#include "scan/workers/ntfs/volumes/record_matcher.h"
#include "scan/workers/ntfs/volumes/volume.h"
#include "storage/part_record.h"

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <vector>

namespace tessaro::ntfs_scan {

class cContentProof {
public:
    // The volumes may grow from one call to the next.
    cContentProof(cFoundRecords &records, std::span<sRecordGroup> groups, const cRecordMatcher &matcher,
                  const sPartRecord &source, const std::vector<sVolumeCandidate> &volumes);

    // Notes in the groups what their files prove. False when nobody wants the result any more.
    bool ProveStarts(cProgressNotifyTarget &progress);
    // Adds volumes for the MFTs that are not assigned yet.
    void AddVolumes(cGroupOwners &owners);
    // Marks the records of those MFTs that were assigned by their place alone and whose files are not there.
    void RefuteGuesses(std::span<const sRecordGroup *const> guessed);

private:
    using cGroups = std::span<sRecordGroup>;

    bool BeginsTable(const sRecordGroup &group) const;
    std::vector<cGroups> SplitAtTables() const;
    std::optional<uint64_t> PartitionOf(const sRecordGroup &group);
    void ProveCopiesOf(const sRecordGroup &original, sShape shape);
    bool Repeats(const sRecordGroup &group, const sRecordGroup &other) const;
    std::set<uint64_t> ProposeStarts(const sRecordGroup &group);
    std::optional<sShape> FindShapeByEnds(cGroups groups);
    bool IsInBarePartition(const sRecordGroup &group);
    std::optional<sShape> VoteByContent(cGroups groups);

    cFoundRecords &records_;
    const cGroups groups_;
    const std::vector<cGroups> pieces_; // of MFTs, the largest
    const cRecordMatcher &matcher_;
    const sPartRecord &source_;
    const std::vector<sVolumeCandidate> &volumes_;
    std::optional<std::vector<uint64_t>> partitions_; // their starts, once they were needed
};

} // namespace tessaro::ntfs_scan
