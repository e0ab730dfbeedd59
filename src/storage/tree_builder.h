// Finds out what a storage holds: partition tables, volume managers and what stands inside their partitions.
//
// Which formats there are, and in which order they are tried, is told by the tables of
// parsers/formats.cpp; a new one joins by a line. The first that recognises the blocks at the start of an
// item takes it, and makes the item's children.
//
// Tables contain each other on a hostile disk, and themselves. So the tree has a depth and a size that it
// never passes, and nothing looks twice at the same range below itself.

#pragma once

#include "base/byte_view.h"
#include "storage/part_marks.h"
#include "storage/part_tree.h"
#include "storage/probe_io.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <vector>

namespace tessaro {

struct sPartStart;
struct sPartFormat;

class cPartTreeBuilder {
public:
    explicit cPartTreeBuilder(cPartTree &tree) : tree_(tree) {}

    // Builds the tree anew. The answer tells whether anything was recognised; the root item is there anyway,
    // unless the storage is empty.
    bool BuildPartitionTree(cBaseIO &io);

    // For the parsers: a range of the item's device as its last child, or null when there is no place for it.
    // It counts in blocks of 512 bytes, and from the start of the device, also inside a partition.
    cPartTreeItem *AddChild(cPartTreeItem &parent, uint64_t firstBlock, uint64_t blockCount, uint16_t type);
    // Looks for tables, arrays and volume managers inside an item that a parser made. The parser calls it,
    // when its partitions may hold such. No MBR is looked for inside a partition of an MBR.
    bool BuildNestedContents(cPartTreeItem &item, bool allowMbr);
    // For a table that has lost entries: adds the volumes that begin in the gaps between the item's children,
    // from this block of the device on.
    void AddVolumesInGaps(const sPartStart &start, uint64_t firstBlock);
    // For a sound table: only those of deleted partitions that no scan would find.
    void AddUnscannedVolumesInGaps(const sPartStart &start, uint64_t firstBlock);
    // Gives the item to a parser: the one that recognised it, or one that another hands over to.
    bool Parse(const sPartFormat &format, const sPartStart &start);

    // The item's device as the parsers read it; see cProbeIO. It lives as long as the builder.
    const std::shared_ptr<cProbeIO> &GetProbe(const cPartTreeItem &item);

private:
    std::vector<uint8_t> ReadStart(const cPartTreeItem &item);
    bool SearchDeletedPartitions(const sPartStart &root);
    void AddVolumeBesideTable(const sPartStart &root);

    cPartTree &tree_;
    std::map<const cBaseIO *, std::shared_ptr<cProbeIO>> probes_;
    int itemsLeft_ = 65536;
};

// What a parser gets to see: the item, and its first blocks. Those that cannot be read are zeros.
struct sPartStart {
    static constexpr uint32_t kBlocks = 40;

    cPartTreeItem &item;
    cByteView blocks;
    cBaseIO &probe;

    // To read from. What outlives the builder takes the device of the item's record.
    cBaseIO &GetIO() const { return probe; }
    // The blocks in one sector of the device.
    uint32_t GetSectorBlocks() const { return std::max(probe.GetGeometry().bytesPerSector / kBlockSize, 1u); }
    // Blocks counted from the item's first; empty unless all of them can be read. Limit the count first.
    std::vector<uint8_t> ReadBlocks(uint64_t first, uint32_t count = 1) const;
};

// A kind of partition table or volume manager. Parse makes the children; it answers false when the table is
// damaged, and what it found until then stays.
struct sPartFormat {
    ePartParser id;
    bool (*recognise)(const sPartStart &start);
    bool (*parse)(const sPartStart &start, cPartTreeBuilder &builder);
};

} // namespace tessaro
