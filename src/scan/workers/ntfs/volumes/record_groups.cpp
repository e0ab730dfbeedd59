#include "scan/workers/ntfs/volumes/record_groups.h"

#include <algorithm>

namespace tessaro::ntfs_scan {
namespace {

// A table that was begun by Windows 2000 has records of both kinds: those without a number have the next one
// to that of their neighbour.
void NumberOldRecords(cFoundRecords &records)
{
    const auto number = [&records](uint32_t i, uint32_t neighbour, uint32_t step) {
        sFoundRecord &record = records[i];
        const sFoundRecord &known = records[neighbour];
        const sFoundRecord &before = step == 1 ? known : record;
        if (record.number == kNoNumber && known.number != kNoNumber && record.sectors == known.sectors &&
            before.End() == std::max(record.sector, known.sector))
            record.number = known.number + step; // kNoNumber again in front of number 0
    };
    for (uint32_t i = 1; i < records.GetCount(); ++i)
        number(i, i - 1, 1);
    for (uint32_t i = records.GetCount(); i > 1; --i)
        number(i - 2, i - 1, UINT32_MAX);
}

} // namespace

std::vector<sRecordGroup> CollectGroups(cFoundRecords &records)
{
    NumberOldRecords(records);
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
