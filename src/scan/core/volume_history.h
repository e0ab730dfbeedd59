// Which volumes lay in one place, one after the other, and which of them people use today.

#pragma once

#include "scan/core/scan_result.h"

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace tessaro {

class cExtentMap;
class cVFS;
class cVFSRSharedMemoryStorageV4;
class cVRFSObjPtr;
class sPartRecord;

// All sectors are counted from the first one of the scanned range.
struct sLivingVolume {
    cVFS &fileSystem;     // the mounted one
    uint64_t head;        // its partition's first sector
    uint64_t sectorCount; // of the partition

    bool Contains(uint64_t sector) const { return sector - head < sectorCount; }
};

struct sScannedVolume {
    sScanResultEntry *result;
    uint64_t head; // the sector of its boot sector
    uint32_t lastUse = 0;
    bool isLiving = false; // it shows the files of a volume that is mounted
    bool isInImage = false;

    cVFSRSharedMemoryStorageV4 &GetStore() const;
    // What orders volumes in one place. Cameras have wrong clocks, so times decide last.
    auto GetRank() const { return std::pair(isLiving, lastUse); }
};

struct sVolumeHistory {
    std::vector<sLivingVolume> living;
    // The last used comes first. Those in disk images are left out: an image and its volume do each other no
    // harm.
    std::vector<sScannedVolume> volumes;

    std::span<const sScannedVolume> GetLiving() const;
    std::span<const sScannedVolume> GetOthers() const; // which may also lie beside those that are mounted
};

bool IsExistingFile(const cVRFSObjPtr &object);

struct sVolumeInFile {
    size_t head;   // the index of its first sector among those that were asked about
    int64_t shift; // from the offsets in the file to those on the range, where the volume begins
};
// Which of these sectors, in ascending order, begin a volume inside the file. The file then is an image of a
// disk. An old one may also lie around the start of a newer volume by chance, but is too short to hold it.
std::vector<sVolumeInFile> FindVolumesIn(const cExtentMap &file, std::span<const uint64_t> heads,
                                         const sPartRecord &range);

// The results lie on the range. Tells those of former volumes that they are (sScanResultEntry::isFormer).
sVolumeHistory TraceVolumes(std::span<sScanResultEntry> results, sPartRecord &range);

} // namespace tessaro
