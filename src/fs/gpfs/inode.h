// An inode of GPFS, and where its data lies. All numbers are big-endian.
//
//    8  u8   8: the data lies in blocks, however small it is       16  u64  size       24  u64  blocks
//   40  u32  changed     48  u32  modified     56  u32  accessed    70  u16  Unix mode
//  128  the data, or addresses of 24 bytes: u32 disk, from 1 on or 0xFFFFFFFF for a hole; u64 sector on it
//
// An indirect block begins with 11 2D F3 07; it has its level as u32 at 24, and addresses from 44 on.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "io/base_io.h"

namespace tessaro {

struct sGpfsLayout {
    static constexpr uint32_t kLargestBlock = 16 << 20;

    uint32_t blockSize = 0;
    uint32_t inodeSize = 0;
    uint32_t indirectSize = 0;
    uint64_t volumeSize = 0;
    // The first sector of each disk in the volume, and a limit for the last disk.
    std::vector<uint64_t> diskStarts;

    // The byte of the volume; nothing when the volume has no such disk, or the disk no such sector.
    std::optional<uint64_t> PositionOf(uint32_t disk, uint64_t sector) const;
};

struct sGpfsInode {
    static constexpr uint32_t kHeadSize = 128;
    enum class eType { Folder = 4, File = 8, Link = 0xA };

    std::vector<uint8_t> bytes;

    cByteView View() const { return bytes; }
    uint64_t GetSize() const { return View().U64Be(16); }
    uint64_t GetBlockCount() const { return View().U64Be(24); }
    uint16_t GetMode() const { return View().U16Be(70); }
    eType GetType() const { return static_cast<eType>(GetMode() >> 12); }
    bool HoldsData() const
    {
        return GetSize() == 0 || (View().Has(kHeadSize, GetSize()) && (View().U8(8) & 8) == 0);
    }

    // Of data that the inode does not hold. Nothing when the addresses cannot be followed to the end of the
    // data.
    std::optional<cExtentMap> MapData(cBaseIO &volume, const sGpfsLayout &layout) const;
};

} // namespace tessaro
