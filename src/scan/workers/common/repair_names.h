// A repair of a volume makes files of the clusters that no folder leads to: Windows FILE0000.CHK, Linux
// FSCK0000.REC, and FILE0000000.CHK on exFAT. They are what people have deleted or lost, under no name of its
// own.

#pragma once

#include <algorithm>
#include <string_view>

namespace tessaro {

// Once such a file is deleted on FAT, its first letter is lost.
inline bool IsNameOfRepair(std::string_view name)
{
    constexpr size_t kShort = 12, kOnExFat = 15;
    const std::string_view rest = name.substr(std::min<size_t>(1, name.size()));
    const bool isOfFile = rest.starts_with("ILE") && rest.ends_with(".CHK");
    return (name.size() == kShort && (isOfFile || (rest.starts_with("SCK") && rest.ends_with(".REC")))) ||
           (name.size() == kOnExFat && isOfFile);
}

} // namespace tessaro
