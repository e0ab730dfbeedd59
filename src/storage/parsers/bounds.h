// What parsers do with counts and sizes that a disk told them, and that may be anything.

#pragma once

#include "storage/tree_builder.h"

#include <bit>
#include <optional>

namespace tessaro {

// No table of a partition map or a volume manager is larger.
constexpr uint64_t kMostTableBytes = 64 << 20;

// A table at a block of the item. Nothing when it is too large, leaves the item, or cannot be read whole.
std::optional<std::vector<uint8_t>> ReadTable(const sPartStart &start, uint64_t firstBlock, uint64_t bytes);

// Volume managers count in extents of one size, from some block of the device on.
struct sExtentGrid {
    uint64_t origin = 0;
    uint64_t extentBlocks = 1;

    // Both answer UINT64_MAX for what 64 bits cannot hold.
    uint64_t BlocksOf(uint64_t extents) const;
    uint64_t PlaceOf(uint64_t extent) const;
};

// As cPartTreeBuilder::AddChild, but null also for a range whose bytes no device could number.
cPartTreeItem *AddBoundedChild(cPartTreeBuilder &builder, cPartTreeItem &parent, uint64_t firstBlock,
                               uint64_t blockCount, uint16_t type = 0);

constexpr bool IsBlockSize(uint64_t bytes) { return bytes >= kBlockSize && std::has_single_bit(bytes); }

// For cPartSoftRAIDInfo; 0, which no array accepts, when it does not fit.
uint32_t StripeBytesOf(uint64_t blocks);

} // namespace tessaro
