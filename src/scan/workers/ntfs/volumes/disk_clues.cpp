#include "scan/workers/ntfs/volumes/disk_clues.h"

#include "fs/ntfs/run_list.h"
#include "io/views/subrange_io.h"
#include "storage/tree_builder.h"

#include <algorithm>
#include <array>

namespace tessaro::ntfs_scan {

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

std::optional<bool> EndsInPlace(const sPartRecord &source, const sFoundPart &data, uint64_t start,
                                uint32_t clusterSize)
{
    constexpr uint64_t kFewestZeros = 8;

    const uint64_t used = data.size % kBlockSize;
    std::vector<sNtfsRun> runs;
    if (data.isResident || data.unit != 0 || used == 0 || used > kBlockSize - kFewestZeros ||
        !DecodeNtfsRunList(data.value, data.firstVcn, runs))
        return std::nullopt;
    const uint64_t vcn = data.size / clusterSize;
    const auto run =
        std::ranges::find_if(runs, [vcn](const sNtfsRun &one) { return vcn - one.vcn < one.length; });
    if (run == runs.end() || run->cluster == kSparse)
        return std::nullopt;

    const uint64_t cluster = static_cast<uint64_t>(run->cluster) + (vcn - run->vcn);
    const uint64_t sector = start + (cluster * clusterSize + data.size % clusterSize) / kBlockSize;
    std::array<uint8_t, kBlockSize> bytes;
    if (sector >= source.GetBlockCount() ||
        !source.GetIO()->ReadBytesExact(bytes.data(), (source.GetFirstBlock() + sector) * kBlockSize,
                                        kBlockSize))
        return false;
    return cByteView(bytes).Text().find_last_not_of('\0') == used - 1;
}

} // namespace tessaro::ntfs_scan
