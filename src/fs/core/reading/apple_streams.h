// What HFS+ and APFS keep beside a file's data.
//
// A file that macOS compressed has no data of its own. It carries a BSD flag and the attribute
// "com.apple.decmpfs", and the compressed bytes follow that attribute's head or lie in the resource fork.
// The head is little-endian on both file systems:
//
//     0  4   "fpmc"
//     4  u32 method
//     8  u64 size of the file

#pragma once

#include "base/byte_view.h"

#include <optional>
#include <string_view>

namespace tessaro {

constexpr std::u16string_view kResourceForkStream = u"com.apple.ResourceFork";
constexpr std::u16string_view kFinderInfoStream = u"com.apple.FinderInfo";
constexpr std::u16string_view kDecmpfsStream = u"com.apple.decmpfs";

// Among the owner's BSD flags of a file.
constexpr uint32_t kBsdCompressed = 0x20;
constexpr size_t kDecmpfsHeadSize = 16;

// The true size of a compressed file; nothing when the attribute does not begin with the head.
inline std::optional<uint64_t> DecmpfsFileSize(cByteView attribute)
{
    if (!attribute.Has(0, kDecmpfsHeadSize) || !attribute.StartsWith("fpmc"))
        return std::nullopt;
    return attribute.U64(8);
}

} // namespace tessaro
