// The sectors that belong to the files of the file systems that a scan found. Nothing that begins there is
// offered a second time, and a lost file that runs into them goes on behind them. Deleted files claim
// nothing: what lies in their place may be newer than they are. Nor does what a repair has saved, as nobody
// can open a photo that is called FILE0000.CHK.

#pragma once

#include "scan/core/scan_plan.h"
#include "scan/core/scan_result.h"

#include <span>
#include <vector>

namespace tessaro::raw_scan {

class cClaimedRanges {
public:
    // Those of all volumes, or only of those that do not begin behind that sector.
    explicit cClaimedRanges(std::span<const sScanResultEntry> results, uint64_t lastStart = INT64_MAX);

    // The range that holds the sector, or else the next one; behind the last an empty one at UINT64_MAX.
    sSectorRun FindFrom(uint64_t sector) const;
    bool Contains(uint64_t sector) const { return FindFrom(sector).first <= sector; }

private:
    void CollectClaimedRanges(const cVirtualRFS &fileSystem);

    std::vector<sSectorRun> ranges_; // in ascending order, and none touches another
};

} // namespace tessaro::raw_scan
