// Which of its names a deleted file had last.
//
// Whoever renames a file on FAT leaves the former entry, deleted, with the same place, size and date. In a
// full folder new entries take the room of old ones, so their order does not tell which is the later one.
// Programs save a document into a temporary file that then gets its name, and rename the version before that,
// mostly to a temporary name too. So a name counts less when a newer file has it, and then when it is
// temporary.

#pragma once

#include "scan/workers/fat/family/object_writer.h"

#include <span>

namespace tessaro::fat_scan {

// The same for all names of one file. The larger of two files in one cluster comes first.
struct sFilePlace {
    explicit sFilePlace(const sEntryFacts &entry)
        : cluster(entry.cluster), smallness(~entry.size), modified(entry.modified)
    {
    }
    auto operator<=>(const sFilePlace &) const = default;

    uint32_t cluster;
    uint64_t smallness;
    uint32_t modified;
};

// For each entry how likely its name is the last one, to be compared among the names of one file. `byPlace`
// has the numbers of the entries in the order of their places.
std::vector<uint8_t> RankNames(const cDeferredEntries &entries, std::span<const uint32_t> byPlace,
                               const cObjectWriter &writer);

} // namespace tessaro::fat_scan
