// The numbers of the kinds of files that are known by their content. A saved scan holds them.
//
//   0             none
//   1 to 999      binary files          4000 to 4999   custom signatures on binary data
//   1000 to 1999  UTF-16 text           5000 to 5999   on UTF-16 text
//   2000 to 2999  8-bit text            6000 to 6999   on 8-bit text
//   3000          the folder of all custom signatures

#pragma once

#include <cstdint>

namespace tessaro {

// In the order of their ranges of ids.
enum class eRawContent { Binary, WideText, Text };

constexpr uint32_t kRawIdsPerRange = 1000;
constexpr uint32_t kCustomFolderType = 3000;
constexpr uint32_t kFirstCustomType = 4000;

constexpr eRawContent ContentOfType(uint32_t type)
{
    const uint32_t range = (type < kFirstCustomType ? type : type - kFirstCustomType) / kRawIdsPerRange;
    return range <= 2 ? static_cast<eRawContent>(range) : eRawContent::Binary;
}

// The kind of file that begins at a sector.
struct sRawMatch {
    uint32_t type = 0;
    uint64_t size = 0; // of the whole file, where its header states one
    friend bool operator==(const sRawMatch &, const sRawMatch &) = default;
};

} // namespace tessaro
