// FAT32 and exFAT keep a copy of the boot sector, some sectors behind it. How large those are stands only in
// the boot sector, so each size is tried.

#pragma once

#include "io/base_io.h"

#include <array>
#include <cstdint>
#include <optional>

namespace tessaro {

// The layout by that copy; nothing unless it lies where it says itself.
template <class Layout>
std::optional<Layout> ReadBackupLayout(cBaseIO &volume, int64_t backupSector,
                                       std::optional<Layout> (*readBootSector)(cByteView))
{
    for (const int64_t blocksPerSector : {1, 2, 4, 8}) {
        const int64_t place = backupSector * blocksPerSector;
        std::array<uint8_t, kBlockSize> block;
        if (volume.ReadBlocksAt(place, block.data(), 1) != 1)
            continue;
        const std::optional<Layout> layout = readBootSector(block);
        if (layout && layout->backupStart == static_cast<uint64_t>(place) * kBlockSize)
            return layout;
    }
    return std::nullopt;
}

} // namespace tessaro
