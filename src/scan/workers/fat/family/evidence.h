// Signs that entries belong to a volume, or that a file lies where it is thought to.

#pragma once

#include "scan/core/scan_settings.h"
#include "scan/workers/fat/family/folder_format.h"
#include "scan/workers/fat/family/folder_sectors.h"

#include <span>

namespace tessaro::fat_scan {

class cEvidence {
public:
    // The file types may be null.
    cEvidence(cBaseIO &disk, const cFolderFormat &format, const cFolderSectors &sectors,
              const cFileByTypeInfoProvider *fileTypes)
        : disk_(disk), format_(format), sectors_(sectors), fileTypes_(fileTypes)
    {
    }

    // The head in the cluster, when it names this cluster as its own.
    std::optional<sFolderHead> FindHead(const sVolumeGeometry &geometry, uint32_t cluster) const;
    // Whether a folder was seen to begin in the cluster.
    bool HasFolderAt(const sVolumeGeometry &geometry, uint32_t cluster) const;
    // Whether any of these sectors lists something. A sector of a FAT may pass for that of a folder, but an
    // empty one.
    bool HasEntriesIn(uint64_t first, uint64_t count) const;
    int CountFoundFolders(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries) const;

    // Whether the content of a known type begins in the cluster; whether it is that of the file's extension.
    bool HasHeaderAt(const sVolumeGeometry &geometry, uint32_t cluster) const;
    bool HasItsTypeAt(const sVolumeGeometry &geometry, uint32_t cluster, const cVRFSName &name) const;
    // Most drivers fill the last sector of a file with zeros. Where they begin just at its size, the file
    // very likely lies in one piece from this cluster on. That they do not says nothing. Reads the disk.
    bool EndsAtItsSize(const sVolumeGeometry &geometry, uint32_t cluster, uint64_t size) const;
    // Whether the cluster begins as memory does that was never written. Reads the disk.
    bool IsBlank(const sVolumeGeometry &geometry, uint32_t cluster) const;

private:
    cBaseIO &disk_;
    const cFolderFormat &format_;
    const cFolderSectors &sectors_;
    const cFileByTypeInfoProvider *fileTypes_;
};

// Files that were written one after the other follow each other without a gap, but only when they are
// measured in the right clusters. The neighbours that fit this size, less those that fit only another one.
// On a volume that was much used few fit any, and the answer may be a little below zero by chance.
int WeighClusterSize(uint32_t clusterSize, std::span<const sDirEntry> entries);

// Whether a sector with these entries can belong to the volume. Where nothing tells its end, one that lies
// far behind all that its entries name is rather of the next volume.
bool CanHold(const sVolumeRec &volume, uint64_t sector, std::span<const sDirEntry> entries);

} // namespace tessaro::fat_scan
