// What all records of a file say of it together: the base record, and its extensions where there was no room.

#pragma once

#include "scan/workers/ntfs/found/found_record.h"

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace tessaro::ntfs_scan {

class cFileParts {
public:
    // The records must stay as they are: it is known which volumes they belong to.
    explicit cFileParts(const cFoundRecords &records);

    // In the order of their kinds, streams by name and the pieces of each in the order of the file. They stay
    // until the next call.
    std::span<const sFoundPart> Collect(const sFoundRecord &base);

private:
    void AddPartsOf(const sFoundRecord &record);

    const cFoundRecords &records_;
    std::vector<std::pair<uint64_t, uint32_t>> extensions_; // reference to the base record, index
    std::vector<sFoundPart> parts_;
};

// The parts of one kind, from what Collect answered.
std::span<const sFoundPart> PartsOfKind(std::span<const sFoundPart> parts, sFoundPart::eKind kind);
// Takes the pieces of the first stream away from those of several.
std::span<const sFoundPart> TakeStream(std::span<const sFoundPart> &parts);

} // namespace tessaro::ntfs_scan
