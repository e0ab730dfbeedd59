// The sectors that belong to the files and folders of the file systems that a scan found. Nothing that begins
// there is offered a second time, and a lost file that runs into them goes on behind them. Deleted files
// claim nothing: what lies in their place may be newer than they are. Nor does what a repair has saved, as
// nobody can open a photo that is called FILE0000.CHK.
//
// A former volume's files may have been overwritten by others that were deleted since, and of which the
// volume in use remembers nothing. So they claim no more than their first sector, and that only while it
// still begins as their name promises. Nor does any file claim more that is marked as overwritten. That
// leaves much to be found by its content; what is listed by name with the same sectors is not offered again,
// nor is a file on a disc whose image is listed.

#pragma once

#include "scan/core/scan_plan.h"
#include "scan/core/scan_result.h"

#include <map>
#include <span>
#include <vector>

namespace tessaro {

class cVRFSObjPtr;
class cVRFSUniScanWorkerIRaw;
class sPartRecord;

namespace raw_scan {

class cFoundFile;

class cClaimedRanges {
public:
    // Those of all volumes, or only of those that do not begin behind that sector.
    cClaimedRanges(std::span<const sScanResultEntry> results, const cVRFSUniScanWorkerIRaw &found,
                   uint64_t lastStart = INT64_MAX);

    // The range that holds the sector, or else the next one; behind the last an empty one at UINT64_MAX.
    sSectorRun FindFrom(uint64_t sector) const;
    bool Contains(uint64_t sector) const { return FindFrom(sector).first <= sector; }
    // Whether a volume lists a file that has the very same sectors, as far as it claims nothing: a deleted
    // one, one with a name that is unusual for what it holds, or one inside the image of a disc. Content that
    // does not tell its length, as that of music, may run on to the end of the cluster.
    bool IsListed(const cFoundFile &found) const;

private:
    struct sUnclaimed {
        cExtentMap runs;
        uint64_t size;
        uint32_t clusterSize;
    };

    void Claim(const cExtentMap &runs);
    void ClaimFolders(const sScanResultEntry &volume);
    void ClaimStart(const cVRFSObjPtr &file, const sScanResultEntry &volume);
    void NoteUnclaimed(const cExtentMap &runs, uint64_t size, uint32_t clusterSize);
    void NoteFilesOnDisc(const cVRFSObjPtr &image, const sPartRecord &range);
    void JoinRanges();

    const cVRFSUniScanWorkerIRaw &found_;
    std::vector<sSectorRun> ranges_;                // in ascending order, and none touches another
    std::multimap<uint64_t, sUnclaimed> unclaimed_; // by first sector
};

} // namespace raw_scan
} // namespace tessaro
