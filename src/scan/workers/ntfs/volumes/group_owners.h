// Gives groups of records to the volumes that they are of, and adds the volumes that only groups tell of.
//
//   A group belongs to a volume that it lies in, when its numbers go with its place in the table, or when its
//   folders have their indexes where the volume's clusters would be; and only when it was written after the
//   volume was formatted. Else it is left of the volume that was there before. Partitions that began alike
//   have some indexes in the same clusters, so the best match counts.
//
//   Groups that fit no volume tell of one themselves: a folder's record names the cluster of its index, and
//   the index names its folder. Two such pairs give the start and the cluster size.
//
//   What tells nothing at all belongs to the volume that it lies in.

#pragma once

#include "base/job.h"
#include "scan/workers/ntfs/found/found_record.h"
#include "scan/workers/ntfs/volumes/record_groups.h"
#include "scan/workers/ntfs/volumes/record_matcher.h"
#include "scan/workers/ntfs/volumes/volume.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace tessaro::ntfs_scan {

// The order in which volumes are asked for records.
std::vector<uint32_t> OrderByScore(const std::vector<sVolumeCandidate> &volumes);

class cGroupOwners {
public:
    // A group is assigned when its records have a volume. Nobody else adds volumes meanwhile.
    cGroupOwners(cFoundRecords &records, std::span<const sRecordGroup> groups, const cRecordMatcher &matcher,
                 uint64_t rangeSectors, std::vector<sVolumeCandidate> &volumes);

    bool IsAssigned(const sRecordGroup &group) const
    {
        return records_[group.first].volume != sFoundRecord::kNoVolume;
    }

    // Assigns the groups that fit a volume, and adds volumes by indexes as long as these tell of new ones.
    // False when nobody wants the result any more.
    bool AssignByEvidence(cProgressNotifyTarget &progress);
    // Adds a volume for the first of these groups and those of its piece of the MFT, unless one begins there.
    void AddVolumeOf(std::span<const sRecordGroup> groups, sShape shape);
    // Assigns the rest by nothing but its place. Answers those groups, in their order.
    std::vector<const sRecordGroup *> AssignByPlace();

private:
    std::optional<uint32_t> FindOwner(const sRecordGroup &group);
    bool FitsElsewhere(const sRecordGroup &group, const sVolumeCandidate &volume,
                       uint32_t foldersFound) const;
    bool AddVolumeByIndexes();
    uint32_t FormerOf(uint32_t volume, uint32_t clusterSize);
    uint32_t AddVolume(sVolumeCandidate volume);
    void Assign(const sRecordGroup &group, uint32_t volume);

    cFoundRecords &records_;
    const std::span<const sRecordGroup> groups_;
    const cRecordMatcher &matcher_;
    const uint64_t rangeSectors_;
    std::vector<sVolumeCandidate> &volumes_;
    std::vector<uint32_t> byScore_;
};

} // namespace tessaro::ntfs_scan
