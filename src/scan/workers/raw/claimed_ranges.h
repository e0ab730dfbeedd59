// The sectors that belong to the files of the file systems that a scan found. Nothing that begins there is
// offered a second time, and a lost file that runs into them goes on behind them. Deleted files claim
// nothing: what lies in their place may be newer than they are. Nor does what a repair has saved, as nobody
// can open a photo that is called FILE0000.CHK. Nor does a file of a former volume, unless it still begins as
// its name promises: files may lie there of which the volume in use remembers nothing.

#pragma once

#include "rawdetect/raw_detect.h"
#include "scan/core/scan_plan.h"
#include "scan/core/scan_result.h"

#include <set>
#include <span>
#include <utility>
#include <vector>

namespace tessaro::raw_scan {

class cClaimedRanges {
public:
    // Those of all volumes, or only of those that do not begin behind that sector.
    cClaimedRanges(std::span<const sScanResultEntry> results, const cIRawDetect &detector,
                   uint64_t lastStart = INT64_MAX);

    // The range that holds the sector, or else the next one; behind the last an empty one at UINT64_MAX.
    sSectorRun FindFrom(uint64_t sector) const;
    bool Contains(uint64_t sector) const { return FindFrom(sector).first <= sector; }
    // Whether a file of a former volume begins there and has that size, whatever its name promises.
    bool HasFormerFile(uint64_t sector, uint64_t size) const { return formerFiles_.contains({sector, size}); }

private:
    enum class eClaim { Nothing, Beginning, All };

    // The choice is called with each file.
    template <class Choice> void CollectClaimedRanges(const cVirtualRFS &fileSystem, const Choice &choose);

    std::vector<sSectorRun> ranges_; // in ascending order, and none touches another
    std::set<std::pair<uint64_t, uint64_t>> formerFiles_;
};

} // namespace tessaro::raw_scan
