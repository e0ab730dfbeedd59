// A repair of a volume makes files of the clusters that no folder leads to: Windows FILE0000.CHK, Linux
// FSCK0000.REC, and FILE0000000.CHK on exFAT. They are what people have deleted or lost, under no name of its
// own. As nobody knows its size either, such a file is as long as its clusters.

#pragma once

#include "io/base_io.h"

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace tessaro {

// Once such a file is deleted on FAT, its first letter is lost. One of another size is somebody's own.
inline bool IsMadeByRepair(std::string_view name, uint64_t size)
{
    constexpr size_t kShort = 12, kOnExFat = 15;
    const std::string_view rest = name.substr(std::min<size_t>(1, name.size()));
    const bool isOfFile = rest.starts_with("ILE") && rest.ends_with(".CHK");
    const bool hasName =
        (name.size() == kShort && (isOfFile || (rest.starts_with("SCK") && rest.ends_with(".REC")))) ||
        (name.size() == kOnExFat && isOfFile);
    return hasName && size % kBlockSize == 0;
}

} // namespace tessaro
