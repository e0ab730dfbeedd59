// A directory lists tables, and a table where each grain of the disk stands. All is counted in sectors; 0 and
// 1 stand for grains that are not stored.
//
//   12  u64  size of the disk     44  u32  entries of a table
//   20  u64  size of a grain      56  u64  the directory; all ones when a footer tells its place

#include "rawdetect/metadata/vmdk.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {

std::optional<uint64_t> VmdkSize(cFileIOTarget &stream)
{
    constexpr uint64_t kSector = 512, kTableEntries = 512;
    constexpr uint64_t kLargestGrain = 1 << 16, kMostTables = 1 << 20;

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, kSector);
    const cByteView header(bytes);
    const uint64_t disk = header.U64(12), grain = header.U64(20), directoryAt = header.U64(56);
    if (grain == 0 || grain > kLargestGrain || header.U32(44) != kTableEntries || directoryAt > UINT32_MAX)
        return std::nullopt;
    const uint64_t tables = DivideUp(disk, grain * kTableEntries);
    if (tables > kMostTables)
        return std::nullopt;
    const std::vector<uint8_t> directory = ReadAllOf(stream, directoryAt * kSector, 4 * tables);

    uint64_t lastGrain = 0;
    for (cByteView table(directory); !table.IsEmpty(); table = table.Sub(4)) {
        if (table.U32(0) == 0)
            continue;
        const std::vector<uint8_t> grains = ReadAllOf(stream, table.U32(0) * kSector, 4 * kTableEntries);
        if (grains.empty())
            return std::nullopt;
        for (cByteView entry(grains); !entry.IsEmpty(); entry = entry.Sub(4))
            lastGrain = std::max<uint64_t>(lastGrain, entry.U32(0));
    }
    const uint64_t end = (lastGrain + grain) * kSector;
    return lastGrain > 1 && end <= stream.GetSize() ? std::optional(end) : std::nullopt;
}

} // namespace tessaro
