// The folders of FAT12, FAT16 and FAT32, as the rebuild reads them.

#pragma once

#include "fs/fat/dir_entry.h"
#include "scan/workers/fat/family/folder_format.h"

namespace tessaro::fat_scan {

// Whether the scan keeps the sector. One that a very long name fills has no file in it.
bool CheckDirSector(cByteView sector);

// Deleted, hidden and system, as vrfs_flag names them.
uint16_t FlagsOf(const cFatDirEntry &entry);

class cFatFormat : public cFolderFormat {
public:
    int codePage = 0; // of labels

    uint64_t GetMostFolderBytes() const override { return kMostFatFolderBytes; }
    sFolderContent Read(cByteView folder, eStart start, const sVolumeGeometry &geometry) const override;
    eFit Continues(cByteView folder, cByteView sector) const override;
    bool HasHeads() const override { return true; }
    std::optional<sFolderHead> GetHead(cByteView sector) const override;
};

} // namespace tessaro::fat_scan
