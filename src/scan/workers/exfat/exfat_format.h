// The folders of exFAT, as the rebuild reads them.

#pragma once

#include "scan/workers/fat/family/folder_format.h"

namespace tessaro::exfat_scan {

class cExFatFormat : public fat_scan::cFolderFormat {
public:
    uint64_t GetMostFolderBytes() const override;
    fat_scan::sFolderContent Read(cByteView folder, eStart start,
                                  const fat_scan::sVolumeGeometry &geometry) const override;
    eFit Continues(cByteView folder, cByteView sector) const override;
    bool HasHeads() const override { return false; }
};

// Hidden and system, as vrfs_flag names them.
uint16_t FlagsOf(uint32_t attributes);

} // namespace tessaro::exfat_scan
