// What the scan step found, as the explorer gets it.

#pragma once

#include "storage/fs_type.h"
#include "storage/part_record.h"

#include <list>
#include <unordered_map>

namespace tessaro {

struct sFoundFileSystem {
    enum eFolderFlag : uint8_t { kHoldsLost = 1, kHoldsAvailable = 2 }; // in the folder, or anywhere below it

    // The scanned area. Its extensions are the rebuilt file system, which points back to this record, and
    // the map of file headers if content was looked for.
    sPartRecord record;
    _guardchar<char16_t> name;       // may be empty
    eFsType type = eFsType::Unknown; // of the volume that was lost; Unknown for files found by their content
    uint32_t quality = 0;            // 0 and 1 are the best
    bool hasLostFiles = false;
    bool hasAvailableFiles = false;
    bool hasFileWithData = false; // one that is not empty
    // Of files found by their content: the area's own file system holds most of them with their names.
    bool areMostlyNamed = false;
    std::unordered_map<uint64_t, uint8_t> folderFlags; // by the folder's id; none for an unknown type
};

using cScanResultList = std::list<sFoundFileSystem>; // they stay where they are

} // namespace tessaro
