// What the scan recognises of NTFS in raw sectors, and where:
//
//   "FILE", "BAAD"    records of master file tables                   found_record.h
//   "INDX"            blocks of folder indexes                        fs/ntfs/folder_index.h
//   "NTFS    " at 3   boot sectors, and their copies at volumes' ends  fs/ntfs/boot_sector.h
//
// Which volumes these belong to is found out later; see volumes/volume_finder.h.

#pragma once

#include "base/containers/arena.h"
#include "fs/ntfs/boot_sector.h"
#include "fs/ntfs/folder_index.h"
#include "scan/workers/ntfs/found/found_record.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace tessaro::ntfs_scan {

// The first record of a master file table, which tells where the others are; or the copy of it that every
// volume keeps in its mirror.
struct sFoundTable {
    uint64_t sector = 0;
    uint32_t recordSize = 0;
    uint32_t clusterSize = 0;   // 0 when it is not known
    uint64_t firstCluster = 0;  // of the table
    uint64_t mirrorCluster = 0; // 0 when it is not known
    uint64_t formatted = 0;     // when it was made, in the units of Windows
};

struct sFoundIndex {
    uint64_t sector = 0;
    uint64_t folder = 0;  // reference
    bool isFirst = false; // block of the index
};

// What an index says of a folder in it. The name of a folder whose record is lost is known from there.
struct sFoundFolder {
    uint64_t folder = 0; // references
    uint64_t parent = 0;
    uint64_t sector = 0;   // of the index
    uint64_t changed = 0;  // in the units of Windows
    std::string_view name; // UTF-8
};

struct sFoundBootSector {
    uint64_t sector = 0;
    uint64_t sectorCount = 0; // of the volume
    sNtfsGeometry geometry;
    bool hasLoader = false; // follows it: then a volume begins here

    // Whether it is the boot sector of that volume, or the copy behind the volume's last sector.
    bool IsOf(uint64_t start, uint32_t clusterSize) const
    {
        return (sector == start || sector - sectorCount == start) && geometry.clusterSize == clusterSize;
    }
};

// The entries of the index block that the bytes begin with; they stand in the copy. Nothing when it is none.
std::optional<cNtfsIndexEntries> CopyIndexBlock(cByteView bytes, std::vector<uint8_t> &block);

class cFoundStructures {
public:
    // Looks at the sector that the bytes begin with; what stands there may go on behind it. Answers how many
    // sectors need not be looked at any more, which is at least one.
    uint32_t Examine(uint64_t sector, cByteView bytes);
    // Puts everything into the order of the disk again, after some was examined out of it.
    void Sort();
    void Clear();
    // Whether a record, an index block or a boot sector with its loader begins in these sectors.
    bool HasAnyIn(uint64_t firstSector, uint64_t sectorCount) const;

    // Notes an entry of an index when it is the long name of a folder.
    void AddFolder(uint64_t sector, uint64_t folder, const cNtfsFileName &name);
    // Keeps a copy of the name.
    void AddFolder(sFoundFolder folder);

    cFoundRecords records;
    std::vector<sFoundTable> tables;
    std::vector<sFoundIndex> indexes; // in the order of the disk, as the records and boot sectors
    std::vector<sFoundFolder> folders;
    std::vector<sFoundBootSector> bootSectors;

private:
    uint32_t AddRecord(uint64_t sector, cByteView bytes);
    void AddTable();
    void AddIndexBlock(uint64_t sector, cByteView bytes);
    void AddBootSector(uint64_t sector, cByteView bytes);

    std::vector<uint8_t> block_;
    cArena names_;
};

} // namespace tessaro::ntfs_scan
