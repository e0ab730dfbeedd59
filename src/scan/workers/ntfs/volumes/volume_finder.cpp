#include "scan/workers/ntfs/volumes/volume_finder.h"

#include "scan/workers/ntfs/volumes/content_proof.h"
#include "scan/workers/ntfs/volumes/group_owners.h"
#include "scan/workers/ntfs/volumes/record_groups.h"
#include "scan/workers/ntfs/volumes/record_matcher.h"
#include "scan/workers/ntfs/volumes/tables.h"

namespace tessaro::ntfs_scan {

bool FindVolumes(cFoundStructures &found, const sPartRecord &source, const cFileByTypeInfoProvider *fileTypes,
                 std::vector<sVolumeCandidate> &volumes, cProgressNotifyTarget &progress)
{
    const uint64_t rangeSectors = source.GetBlockCount();
    const cRecordMatcher matcher(found, source, fileTypes);
    FindDescribedVolumes(found, matcher, rangeSectors, volumes);

    NumberOldRecords(found.records);
    std::vector<sRecordGroup> groups = CollectGroups(found.records);
    cContentProof proof(found.records, groups, matcher, source, volumes);
    if (!proof.ProveStarts(progress))
        return false;
    cGroupOwners owners(found.records, groups, matcher, rangeSectors, volumes);
    if (!owners.AssignByEvidence(progress))
        return false;
    proof.AddVolumes(owners);
    proof.RefuteGuesses(owners.AssignByPlace());

    ReadLabelsAndSizes(found, volumes);
    for (sVolumeCandidate &volume : volumes) {
        if (volume.origin >= eOrigin::Indexes && volume.sectorCount == sVolumeCandidate::kUnknownSize)
            volume.sectorCount = rangeSectors - volume.start;
    }
    return true;
}

} // namespace tessaro::ntfs_scan
