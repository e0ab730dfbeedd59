#include "scan/workers/common/disk_clues.h"

#include "io/views/subrange_io.h"
#include "storage/tree_builder.h"

#include <array>

namespace tessaro {

std::vector<uint64_t> FindPartitionStarts(const sPartRecord &source)
{
    std::vector<uint64_t> starts;
    if (source.GetFirstBlock() != 0)
        starts.push_back(0);
    std::unique_ptr<cBaseIO> device = source.GetIO()->Clone();
    if (!device)
        return starts;
    cSubrangeIO range(std::move(device), static_cast<int64_t>(source.GetFirstBlock()),
                      static_cast<int64_t>(source.GetBlockCount()));
    cPartTree tree;
    cPartTreeBuilder(tree).BuildPartitionTree(range);
    tree.ForEachItem([&](const cPartTreeItem &item) {
        if (item.GetParent() != nullptr && item.record.GetIO() == &range)
            starts.push_back(item.record.GetFirstBlock());
    });
    return starts;
}

bool CanTellItsEnd(uint64_t size)
{
    constexpr uint64_t kFewestZeros = 8;
    const uint64_t used = size % kBlockSize;
    return used != 0 && used <= kBlockSize - kFewestZeros;
}

bool EndsInSector(const sPartRecord &source, uint64_t size, uint64_t sector)
{
    std::array<uint8_t, kBlockSize> bytes;
    return sector < source.GetBlockCount() &&
           source.GetIO()->ReadBytesExact(bytes.data(), (source.GetFirstBlock() + sector) * kBlockSize,
                                          kBlockSize) &&
           cByteView(bytes).Text().find_last_not_of('\0') == size % kBlockSize - 1;
}

} // namespace tessaro
