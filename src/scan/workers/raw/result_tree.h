// The folders and names of the files that were found by their content:
//
//   PNG Images/0001A2C0.png                                    by kind, and by the sector of the header
//   Photos/Nikon/D90/IMG_20200102_030405 (0001B000).jpg        by camera, where a photo names one
//   $Custom/Parent/Child/0001C000.ext                          as the custom signatures are nested
//
// A file's id is its sector. Those of the folders lie above all sectors.

#pragma once

#include "scan/store/vrfs_storage.h"
#include "scan/workers/raw/content_naming.h"

#include <map>

namespace tessaro::raw_scan {

class cResultTree {
public:
    static constexpr uint64_t kRootId = UINT64_MAX - 1;

    cResultTree(cVFSRSharedMemoryStorageV4 &store, const cIRawDetect &detector, uint64_t sectorCount)
        : store_(store), detector_(detector), sectorCount_(sectorCount)
    {
    }

    void AddFile(uint64_t sector, const cExtentMap &extents, const sNaming &naming);

private:
    using cCameraFolders = std::map<_guardchar<char>, uint64_t>;

    uint64_t FolderOfType(uint32_t type);
    uint64_t FolderOfCamera(const sPhotoNames &camera);
    uint64_t FolderNamed(std::string_view name, uint64_t parent, cCameraFolders &known);

    cVFSRSharedMemoryStorageV4 &store_;
    const cIRawDetect &detector_;
    const uint64_t sectorCount_;
    cCameraFolders makes_;
    cCameraFolders models_;
};

} // namespace tessaro::raw_scan
