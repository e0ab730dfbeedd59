// For tests that change the pages of a JFS image.

#pragma once

#include "fs/jfs/format.h"
#include "support/fs/image_volume.h"

namespace tessaro {

// The first byte of the first leaf page of a large folder.
inline uint64_t FindFirstJfsLeaf(cImageVolume &image, std::u16string_view folder)
{
    const cByteView bytes = image.Bytes();
    uint64_t page = image.RecordOf(folder) + jfs::kInodeSize - jfs::kRootSize;
    for (uint64_t table = 24; !jfs::IsLeaf(bytes.Sub(page)); table = jfs::kSlotSize * bytes.U8(page + 21))
        page = uint64_t{4096} * bytes.U32(page + jfs::kSlotSize * bytes.U8(page + table) + 4);
    return page;
}

} // namespace tessaro
