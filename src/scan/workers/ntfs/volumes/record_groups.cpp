#include "scan/workers/ntfs/volumes/record_groups.h"

#include <algorithm>

namespace tessaro::ntfs_scan {

std::vector<sRecordGroup> CollectGroups(const cFoundRecords &records)
{
    std::vector<sRecordGroup> groups;
    for (uint32_t i = 0; i < records.GetCount(); ++i) {
        const sFoundRecord &record = records[i];
        if (record.volume != sFoundRecord::kNoVolume || record.number == kNoNumber)
            continue;
        const uint64_t position = record.sector * kBlockSize - uint64_t{record.number} * record.Size();
        const auto goesOn = [&](const sRecordGroup &group) {
            return group.end == i && group.tablePosition == position &&
                   records[i - 1].End() == record.sector && records[i - 1].sectors == record.sectors &&
                   (group.clusterSize == 0 || record.clusterShift == 0 ||
                    group.clusterSize == record.ClusterSize());
        };
        if (groups.empty() || !goesOn(groups.back()))
            groups.push_back(
                {.first = i, .end = i, .tablePosition = position, .changed = 0, .clusterSize = 0});
        sRecordGroup &group = groups.back();
        group.end = i + 1;
        group.clusterSize = std::max(group.clusterSize, record.ClusterSize());
        // The system files have the second in which the volume was formatted, and everything else is later.
        group.changed =
            std::max(group.changed, record.changed + (record.number < kFirstUserNumber ? kSecond : 0));
    }
    return groups;
}

} // namespace tessaro::ntfs_scan
