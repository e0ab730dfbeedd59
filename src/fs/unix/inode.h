// What ext and UFS have in common: inodes in tables, whose data is found by block pointers, and folders that
// are files of names and inode numbers.
//
//   inode.h         the unpacked inode, and what has to be known of a volume to follow it
//   block_map.h     from the fifteen block pointers to runs
//   dir_entries.h   the entries of a folder
//   vunix.h         the part of a reader that is the same for both

#pragma once

#include "base/containers/ordered_view.h"
#include "storage/fs_type.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <span>

namespace tessaro {

constexpr uint32_t kRootInode = 2;

// The upper four bits of the mode. Devices, pipes and sockets have other values.
enum class eInodeType : uint8_t { None = 0, Folder = 4, File = 8, Link = 10 };

// What the pointer area of an inode holds.
enum class eInodeData : uint8_t {
    BlockMap,
    ExtentTree,
    LinkTarget,
    Undecodable, // the data is inline or encrypted
};

struct sInodeInfo {
    eInodeType type = eInodeType::None;
    eInodeData data = eInodeData::BlockMap;
    uint8_t permissions = 0; // of the owner: read 4, write 2, execute 1
    uint16_t linkCount = 0;
    uint32_t modified = 0; // Unix seconds
    uint32_t accessed = 0;
    uint32_t changed = 0;
    uint64_t size = 0;
    std::array<uint8_t, 120> area{}; // as on the disk; only UFS2 has more than 60 bytes
    uint64_t sectors = 0;            // that its data, pointers and attributes take; 0 when not known
    uint32_t attributeBytes = 0;     // of attributes that have blocks of their own
    uint32_t changedNanoseconds = 0; // where ext has room for them

    void SetMode(uint16_t mode)
    {
        type = static_cast<eInodeType>(mode >> 12);
        permissions = mode >> 6 & 7;
    }
    void SetArea(cByteView bytes) { std::ranges::copy(bytes.Sub(0, area.size()), area.begin()); }
    bool IsObject() const
    {
        return type == eInodeType::Folder || type == eInodeType::File || type == eInodeType::Link;
    }
    std::string_view GetLinkTarget() const { return cByteView(area).Sub(0, size).Text(); }
};

struct sUnixFormat {
    eFsType type = eFsType::Ext;
    uint32_t unitSize = 0;  // in which pointers count: the block of ext, the fragment of UFS
    uint32_t blockSize = 0; // what one pointer maps
    uint32_t pointerSize = 4;
    uint64_t deviceBytes = 0; // from the volume's first byte to the end of what holds it
    uint64_t volumeBytes = 0; // as the volume says, which is more where an image broke off; 0 when not known

    uint64_t GetVolumeEnd() const { return std::max(deviceBytes, volumeBytes); }
    bool IsBigEndian() const { return type == eFsType::UfsBigEndian; }
};

// Reads at a byte of the volume: all of it, or the answer is false.
using cReadVolume = std::function<bool(uint64_t offset, std::span<uint8_t> buffer)>;

} // namespace tessaro
