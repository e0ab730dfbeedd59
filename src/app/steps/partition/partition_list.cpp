#include "app/steps/partition/partition_list.h"

#include "app/steps/disk/storage_facts.h"
#include "storage/raid/soft_raid_info.h"

#include <algorithm>

namespace tessaro {

uint64_t EndOf(const sPartRecord &record)
{
    return record.GetFirstBlock() + std::min(record.GetBlockCount(), UINT64_MAX - record.GetFirstBlock());
}

bool EndsBeyondDevice(const sPartRecord &record)
{
    return EndOf(record) > static_cast<uint64_t>(record.GetIO()->GetBlockCount());
}

uint64_t CountBlocksOnDevice(const sPartRecord &record)
{
    const uint64_t end = std::min(EndOf(record), static_cast<uint64_t>(record.GetIO()->GetBlockCount()));
    return end - std::min(end, record.GetFirstBlock());
}

bool IsArrayComponent(const sPartRecord &record)
{
    const auto *member = record.Find<cPartSoftRAIDInfo>();
    return member && member->IsOnlyAPiece();
}

cPartitionList::cPartitionList(cBaseIO &storage, const cPartTree *tree)
{
    std::vector<sPartRecord *> partitions = tree ? GetLeaves(*tree) : std::vector<sPartRecord *>();
    std::ranges::stable_sort(partitions, {}, &sPartRecord::GetFirstBlock);

    uint64_t covered = 0;
    const auto addGapUpTo = [&](uint64_t end) {
        if (end > covered && end - covered > kLargestPadding)
            records_.push_back(&gaps_.emplace_back(storage, covered, end - covered));
    };
    for (sPartRecord *partition : partitions) {
        addGapUpTo(partition->GetFirstBlock());
        records_.push_back(partition);
        covered = std::max(covered, EndOf(*partition));
    }
    const auto end = static_cast<uint64_t>(storage.GetBlockCount());
    addGapUpTo(end);
    reachesBeyondEnd_ = covered > end;
}

} // namespace tessaro
