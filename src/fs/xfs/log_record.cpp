#include "fs/xfs/log_record.h"

#include "base/rounding.h"
#include "fs/xfs/extents.h"

#include <vector>

namespace tessaro {
namespace {

constexpr uint64_t kSector = 512;
constexpr uint64_t kWordsInHead = 64; // for the sectors of 32 KiB

// The operations, up to the first sector that another round has written over.
std::vector<uint8_t> RestoreBody(cByteView record)
{
    const uint32_t round = record.U32Be(4);
    const uint64_t heads = std::max<uint64_t>(DivideUp(record.U32Be(320), kWordsInHead * kSector), 1);
    std::vector<uint8_t> body;
    for (cByteView left = record.Sub(heads * kSector, record.U32Be(12)); left.U32Be(0) == round;
         left = left.Sub(kSector)) {
        const uint64_t sector = body.size() / kSector;
        const uint64_t list = sector / kWordsInHead * kSector + (sector < kWordsInHead ? 44 : 4);
        const cByteView word = record.Sub(list + sector % kWordsInHead * 4, 4);
        const cByteView rest = left.Sub(4, kSector - 4);
        body.insert(body.end(), word.begin(), word.end());
        body.insert(body.end(), rest.begin(), rest.end());
    }
    return body;
}

cByteView TakeOperation(cByteView &operations)
{
    const cByteView data = operations.Sub(12, operations.U32Be(4));
    operations = operations.Sub(12 + data.Size());
    return data;
}

} // namespace

bool ReadXfsLogRecord(cByteView bytes, const std::function<void(const sXfsLoggedInode &)> &visit)
{
    constexpr uint32_t kMagic = 0xFEEDBABE; // is never the number of a round
    constexpr uint16_t kInode = 0x123B;
    constexpr uint32_t kExtents = 4;
    if (bytes.U32Be(0) != kMagic || bytes.U32Be(4) == kMagic || bytes.U32Be(4) == 0)
        return false;
    const std::vector<uint8_t> body = RestoreBody(bytes);
    for (cByteView operations = body; !operations.IsEmpty();) {
        const cByteView change = TakeOperation(operations);
        if (change.U16(0) != kInode || change.Size() != 56)
            continue;
        const cByteView core = TakeOperation(operations);
        const bool hasExtents = (change.U32(4) & kExtents) != 0;
        const cByteView extents = hasExtents ? TakeOperation(operations) : cByteView();
        if (core.StartsWith("NI") && core.U8(4) == 3)
            visit({.number = change.U64(16),
                   .generation = core.U32(92),
                   .size = core.U64(56),
                   .extents = extents.Sub(0, extents.Size() / kXfsExtentSize * kXfsExtentSize),
                   .logPosition = bytes.U64Be(16),
                   .volumeUuid = bytes.Sub(304, 16)});
    }
    return true;
}

} // namespace tessaro
