// The partition label of Snap appliances.
//
//     0  u32     57 45 56 82, and again at 244
//   288  8 x 16  slices: blocks u32, first block u32 (of the disk), 4 bytes, kind u8
//
// The third slice stands for the whole disk.

#include "storage/parsers/tables/snap.h"

#include "storage/partition_type.h"

namespace tessaro {
namespace {

constexpr uint32_t kMagic = 0x82564557;

bool RecogniseSnap(const sPartStart &start)
{
    return start.blocks.U32(0) == kMagic && start.blocks.U32(244) == kMagic;
}

bool ParseSnap(const sPartStart &start, cPartTreeBuilder &builder)
{
    bool isAnyFound = false;
    for (uint64_t i = 0; i < 8; ++i) {
        const cByteView slice = start.blocks.Sub(288 + 16 * i, 16);
        if (i == 2 || slice.U8(12) == 0)
            continue;
        const auto type = static_cast<uint16_t>(partition_type::kSlice + slice.U8(12));
        isAnyFound |= builder.AddChild(start.item, slice.U32(4), slice.U32(0), type) != nullptr;
    }
    return isAnyFound;
}

} // namespace

constinit const sPartFormat kSnapFormat = {ePartParser::Snap, RecogniseSnap, ParseSnap};

} // namespace tessaro
