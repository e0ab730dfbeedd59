// Signs that entries belong to a volume, or that a file lies where it is thought to.

#pragma once

#include "scan/core/scan_settings.h"
#include "scan/workers/fat/family/folder_format.h"
#include "scan/workers/fat/family/folder_sectors.h"

#include <array>
#include <span>
#include <vector>

namespace tessaro::fat_scan {

// What the last sector of a file shows. Most drivers fill it up with zeros.
enum class eEnding {
    Unknown, // the file leaves too little of it, or ends in zeros itself
    Fits,    // the zeros begin just at the file's size
    Differs, // there is data behind the file's size
};

// How many files were looked for, and how many of them were seen where their entries say.
struct sFileSigns {
    static constexpr int kLeastProof = 3;

    int asked = 0;
    int seen = 0;

    // A few files fit a wrong place by chance where many have one size or one type; most of them do not.
    bool IsProof() const { return seen >= kLeastProof && 3 * seen >= 2 * asked; }
};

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
    // False for a deleted folder whose cluster now holds a folder with another parent in its "..".
    bool MayHoldFolder(const sVolumeGeometry &geometry, const sEntryFacts &folder) const;
    // Whether any of these sectors lists something. A sector of a FAT may pass for that of a folder, but an
    // empty one.
    bool HasEntriesIn(uint64_t first, uint64_t count) const;
    int CountFoundFolders(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries) const;

    // Whether the content of a known type begins in the cluster; whether it is that of the file's extension.
    bool HasHeaderAt(const sVolumeGeometry &geometry, uint32_t cluster) const;
    bool HasItsTypeAt(const sVolumeGeometry &geometry, uint32_t cluster, const cVRFSName &name) const;
    // Whether the search by content knows the extension.
    bool WouldShowItsType(const cVRFSName &name) const;

    // --- These read the disk

    // Remembers what these sectors show, so that the questions below need not read them one by one, each with
    // a seek. False when the progress target asks to stop.
    bool ReadAhead(std::vector<uint64_t> sectors, cProgressNotifyTarget &progress);

    // Looks at the last sector of a file that ends before this byte of the range.
    eEnding CheckEnding(uint64_t end) const;
    // True shows that the file very likely lies in one piece from this cluster on. False shows nothing.
    bool EndsAtItsSize(const sVolumeGeometry &geometry, uint32_t cluster, uint64_t size) const;
    // Looks for the first few files of a folder, by their type and by their ending.
    sFileSigns LookForFiles(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries) const;
    // Whether one cluster begins with far more different bytes than the other: packed data beside text, or
    // text beside a pattern. The header of a file may differ as much from its own body.
    bool BeginUnlike(const sVolumeGeometry &geometry, uint32_t cluster, uint32_t other) const;
    // Whether a file of that name begins otherwise than the cluster, unless that is blank.
    bool BeginsOtherwise(const sVolumeGeometry &geometry, uint32_t cluster, const cVRFSName &name) const;
    // Whether the cluster begins as memory does that was never written.
    bool IsBlank(const sVolumeGeometry &geometry, uint32_t cluster) const;

private:
    struct sSectorSigns {
        uint64_t sector = 0;
        uint16_t filledBytes = 0; // up to the last one that is not zero
        bool isBlank = true;
        std::array<uint8_t, kTellingBytes> start = {};
    };
    static sSectorSigns GetSigns(uint64_t sector, cByteView bytes);
    sSectorSigns ReadSigns(uint64_t sector) const;

    cBaseIO &disk_;
    const cFolderFormat &format_;
    const cFolderSectors &sectors_;
    const cFileByTypeInfoProvider *fileTypes_;
    std::vector<sSectorSigns> readAhead_; // by sector
};

// Files that were written one after the other follow each other without a gap, but only when they are
// measured in the right clusters. The neighbours that fit this size, less those that fit only another one.
// On a volume that was much used few fit any, and the answer may be a little below zero by chance.
int WeighClusterSize(uint32_t clusterSize, std::span<const sDirEntry> entries);

// Whether a sector with these entries can belong to the volume. Where nothing tells its end, one that lies
// far behind all that its entries name is rather of the next volume.
bool CanHold(const sVolumeRec &volume, uint64_t sector, std::span<const sDirEntry> entries);

} // namespace tessaro::fat_scan
