//     0  u64  a count   8  u32  entry size   12  u32  block size   16  u32  0xCAFEFEED or 0xDEADBEEF
//   entry size 128:    160  128  the name of the one volume
//   entry size 2048:    44  u32  volumes   48  u32  the highest id
//                      from block 8 on, for each volume:  0  u32  id   4  132  name, filled with zeros

#include "storage/parsers/marks/ssd_cache.h"

#include "storage/parsers/bounds.h"

#include <algorithm>

namespace tessaro {
namespace {

using cVolumes = std::vector<cSSDCacheInfo::sVolume>;

constexpr uint32_t kMainSignature = 0xCAFEFEED;

cVolumes ReadSSDCacheSingle(cByteView header)
{
    return {{0, std::string(UpToZero(header.Sub(160, 128).Text()))}};
}

bool IsName(std::string_view field)
{
    const std::string_view name = UpToZero(field);
    return !name.empty() && field.find_first_not_of('\0', name.size()) == std::string_view::npos &&
           std::ranges::all_of(cByteView(name), [](uint8_t byte) { return byte >= 0x20 && byte <= 0x7F; });
}

// None when anything in the table is amiss.
cVolumes ReadSSDCacheTable(const sPartStart &start)
{
    constexpr uint32_t kEntrySize = 136, kMostVolumes = 271;
    const uint32_t count = start.blocks.U32(44);
    if (count > kMostVolumes)
        return {};
    const std::vector<uint8_t> table =
        start.ReadBlocks(8, (count * kEntrySize + kBlockSize - 1) / kBlockSize);
    cVolumes volumes;
    for (uint32_t i = 0; i < count; ++i) {
        const cByteView entry = cByteView(table).Sub(i * kEntrySize, kEntrySize);
        const uint32_t id = entry.U32(0);
        if (id == 0 || id > start.blocks.U32(48) || !IsName(entry.Sub(4).Text()) ||
            std::ranges::count(volumes, id, &cSSDCacheInfo::sVolume::id) != 0)
            return {};
        volumes.push_back({id, std::string(UpToZero(entry.Sub(4).Text()))});
    }
    return volumes;
}

} // namespace

bool DetectSSDCache(const sPartStart &start)
{
    const cByteView header = start.blocks;
    cSSDCacheInfo info;
    info.firstValue = header.U64(0);
    info.entrySize = header.U32(8);
    info.blockSize = header.U32(12);
    info.hasMainSignature = header.U32(16) == kMainSignature;
    if ((!info.hasMainSignature && header.U32(16) != 0xDEADBEEF) || info.firstValue == 0 ||
        !IsBlockSize(info.blockSize) || info.blockSize > 4096)
        return false;

    if (info.entrySize == 128 && info.firstValue < uint64_t{1} << 41) {
        info.layout = cSSDCacheInfo::eLayout::Single;
        info.volumes = ReadSSDCacheSingle(header);
    } else if (info.entrySize == 2048 && info.firstValue < uint64_t{1} << 37) {
        info.volumes = ReadSSDCacheTable(start);
    }
    if (info.volumes.empty())
        return false;
    start.item.record.SetExtension(info.CloneExtension());
    return true;
}

} // namespace tessaro
