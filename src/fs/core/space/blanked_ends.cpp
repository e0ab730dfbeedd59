#include "fs/core/space/blanked_ends.h"

#include <algorithm>

namespace tessaro {
namespace {

// In bytes, as the formatting tools do it.
struct sBlanked {
    eFsType type;
    uint64_t first;
    uint64_t last;
};
constexpr sBlanked kBlanked[] = {
    {eFsType::Ext, 0, 64 << 10},
    {eFsType::Xfs, 128 << 10, 128 << 10},
    {eFsType::Btrfs, 1 << 20, 2 << 20},
    {eFsType::Ntfs, 0, 512}, // the copy of the boot sector
};

} // namespace

std::array<sExtent, 2> GetBlankedEnds(eFsType type, uint64_t volumeSize)
{
    const auto found = std::ranges::find(kBlanked, type, &sBlanked::type);
    const sBlanked blanked = found == std::end(kBlanked) ? sBlanked() : *found;
    const uint64_t last = std::min(blanked.last, volumeSize);
    return {sExtent{0, 0, std::min(blanked.first, volumeSize)},
            sExtent{0, static_cast<int64_t>(volumeSize - last), last}};
}

} // namespace tessaro
