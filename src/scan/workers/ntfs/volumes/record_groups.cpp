#include "scan/workers/ntfs/volumes/record_groups.h"

#include <algorithm>

namespace tessaro::ntfs_scan {

void NumberOldRecords(cFoundRecords &records)
{
    const auto followsItsNeighbour = [&records](uint32_t i) {
        return records[i - 1].End() == records[i].sector && records[i - 1].sectors == records[i].sectors;
    };
    for (uint32_t i = 1; i < records.GetCount(); ++i) {
        const uint32_t before = records[i - 1].number;
        if (records[i].number == kNoNumber && before != kNoNumber && followsItsNeighbour(i))
            records[i].number = before + 1;
    }
    for (uint32_t i = records.GetCount(); i-- > 1;) {
        const uint32_t next = records[i].number;
        if (records[i - 1].number == kNoNumber && next != kNoNumber && next != 0 && followsItsNeighbour(i))
            records[i - 1].number = next - 1;
    }
}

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
