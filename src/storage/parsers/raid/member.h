// What the readers of RAID metadata share.

#pragma once

#include "storage/raid/soft_raid_info.h"
#include "storage/tree_builder.h"

namespace tessaro {

// A child of the item that says which member of which array it is; null when there is no place for it. The
// first block counts from the item's.
cPartTreeItem *AddMember(const sPartStart &start, cPartTreeBuilder &builder, uint64_t firstBlock,
                         uint64_t blockCount, const cPartSoftRAIDInfo &info);

// Whether a member of an array stands in the item, or of that one array.
bool HoldsMember(const cPartTreeItem &item, std::string_view arrayId = {});

// Whether these blocks were lost, where metadata should be: they could not be read, or are zeros in an image.
// On a disk, zeros were written by who took it out of its array.
bool IsLostMetadata(const sPartStart &start, cByteView blocks);

// Makes the array of the record one of the members of an array above it. Without that, members of several
// lower arrays would pass for those of one.
void SetArrayAbove(cPartSoftRAIDInfo &info, eSoftRaidLevel level, uint32_t stripeBytes, uint32_t index,
                   uint32_t count, uint64_t eventCount);

// A name in a field of fixed size.
_guardchar<char16_t> ReadArrayName(cByteView field);

// Controllers export a single disk as an array of one, which begins where the disk does and nearly fills it.
bool IsNearlyWholeDisk(const sPartStart &root, uint64_t blockCount);

} // namespace tessaro
