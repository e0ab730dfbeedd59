// What there is to choose on a storage: its partitions, and the larger gaps between them.

#pragma once

#include "storage/part_tree.h"

#include <list>

namespace tessaro {

// Where the partition ends; a table may name any start and length, so the sum saturates.
uint64_t EndOf(const sPartRecord &record);
bool EndsBeyondDevice(const sPartRecord &record);
// How much of it there is: the device may be a part of an array, or an image that was cut off.
uint64_t CountBlocksOnDevice(const sPartRecord &record);
// Whether it holds only a share of an array's data: every member does but that of a mirror.
bool IsArrayComponent(const sPartRecord &record);

class cPartitionList {
public:
    // Without a tree the whole storage is one gap.
    cPartitionList(cBaseIO &storage, const cPartTree *tree);
    cPartitionList(const cPartitionList &) = delete;
    cPartitionList &operator=(const cPartitionList &) = delete;

    // By their first sectors. Those of the gaps belong to the list, the others to the tree.
    const std::vector<sPartRecord *> &GetRecords() const { return records_; }
    bool ReachesBeyondEnd() const { return reachesBeyondEnd_; }

private:
    std::list<sPartRecord> gaps_;
    std::vector<sPartRecord *> records_;
    bool reachesBeyondEnd_ = false;
};

} // namespace tessaro
