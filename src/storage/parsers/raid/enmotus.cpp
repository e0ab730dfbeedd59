// The records by which Enmotus joins a fast and a slow disk. The last block says at 96 where they begin; each
// has "ENMOTUS " at 8, and big-endian numbers.
//
//   block + 1   80  8        kept as it is
//   block + 20  80  u64      this disk
//   block + 37  168 2 x u64  the two disks; u32 at 220 and 236

#include "storage/parsers/raid/enmotus.h"

namespace tessaro {
namespace {

bool IsRecord(cByteView block) { return block.Sub(8).StartsWith("ENMOTUS "); }

void ReadPair(const sPartStart &root, uint64_t base, cEnmotusFuzeInfo &info)
{
    const std::vector<uint8_t> disk = root.ReadBlocks(base + 20);
    if (!IsRecord(disk))
        return;
    info.pairedValue = cByteView(disk).U64Be(80);

    const std::vector<uint8_t> bytes = root.ReadBlocks(base + 37);
    const cByteView pair(bytes);
    if (pair.IsEmpty() || (pair.U64Be(168) != info.pairedValue && pair.U64Be(176) != info.pairedValue))
        return;
    info.matchSide = pair.U64Be(168) == info.pairedValue ? 0 : 1;
    info.partnerValue = pair.U64Be(info.matchSide == 0 ? 176 : 168);
    info.countValue = pair.U32Be(220);
    info.quarterValue = pair.U32Be(236) / 4;
    info.tierPosition = static_cast<int64_t>(base + 39);
}

} // namespace

void ReadEnmotusTiering(const sPartStart &root)
{
    const uint64_t lastBlock = root.item.record.GetBlockCount() - 1;
    const std::vector<uint8_t> last = root.ReadBlocks(lastBlock);
    const uint64_t base = cByteView(last).U64Be(96);
    if (!IsRecord(last) || base >= lastBlock)
        return;
    const std::vector<uint8_t> first = root.ReadBlocks(base + 1);
    if (!IsRecord(first))
        return;

    auto info = std::make_unique<cEnmotusFuzeInfo>();
    info->rawValue = cByteView(first).U64(80);
    ReadPair(root, base, *info);
    root.item.record.SetExtension(std::move(info));
}

} // namespace tessaro
