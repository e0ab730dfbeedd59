// The scan of one range of a disk: finds the file systems that were lost there.
//
//   cUniRScan scan(GetScanWorkers());
//   scan.EnableFSType(eFsType::Ntfs);
//   scan.Run(partition, settings, progress);
//   for (sScanResultEntry &found : scan.GetResults()) ...
//
// The range is read once, from its first sector to its last, and every worker sees every sector. Where it
// holds a file system that is still whole, that becomes a result as it is, and only the space that it does
// not use is read. Single bad sectors cost nothing but what stood in them; a larger bad area is passed over
// (see cCarefulReader). For a disk that was unplugged the scan waits.
//
// There are two ways to end a scan early. When the progress target answers false, or the job that the scan
// runs in is asked to stop, the results are made of what was seen so far. RequestStop drops them.

#pragma once

#include "base/guards/guarded_call.h"
#include "scan/core/scan_worker.h"
#include "scan/core/scan_worker_pool.h"

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

// What the progress target hears; then the percents begin anew.
enum class eScanStage {
    MapVolume = 0, // only when there is one that is whole
    ReadSectors = 1,
    BuildResults = 2, // for each worker
};

class cUniRScan {
public:
    // All workers that there are. One takes part when its type is enabled; the worker of a file system that
    // is mounted on the range always does, and the raw worker unless the settings say otherwise.
    explicit cUniRScan(std::vector<sScanWorkerKind> kinds,
                       cVRFSUniScanWorkerThreadPool::sPatience patience = {});

    // False when there is no worker for such file systems.
    bool EnableFSType(eFsType type);
    // Null when it does not take part, or no longer.
    cVRFSUniScanWorker *FindWorker(eFsType type);

    // Once for each scan, in which the range and the file system on it serve nobody else. False when there
    // was nothing to scan, when the scan was stopped, and when a worker failed in the end; what the others
    // found is there all the same. The results lie on GetRangeToScan(range).
    bool Run(sPartRecord &range, const sScanSettings &settings, cProgressNotifyTarget *progress);
    // How much of the range could be read in the last run: less than 100 when it was ended early, when
    // sectors were bad, and when the device ends before the range or its volume does, as an image that broke
    // off.
    double GetPercentRead() const { return percentRead_; }
    // From any thread.
    void RequestStop() { isStopRequested_ = true; }

    std::vector<sScanResultEntry> &GetResults() { return results_; }

private:
    class cProgress;
    struct sMember {
        const sScanWorkerKind *kind;
        std::shared_ptr<cVRFSUniScanWorker> worker;
    };
    using cMembers = std::map<eFsType, sMember>;

    cMembers::iterator FindMember(eFsType type);
    // Runs a call of a worker; false when it threw.
    template <class Call> bool Guard(eScanFault what, eFsType worker, Call &&call) const;

    bool Attach(const cMembers::value_type &member, sPartRecord &source) const;
    std::optional<sFreeSpaceHolder> MapMountedVolume(sPartRecord &source, cProgress &progress);
    void ReadSectors(cScanReader &reader, cProgress &progress);
    bool BuildResults(sPartRecord &source, uint64_t sectorsRead, cProgress &progress);

    const std::vector<sScanWorkerKind> kinds_;
    const cVRFSUniScanWorkerThreadPool::sPatience patience_;
    std::atomic<bool> isStopRequested_ = false;

    sScanSettings settings_;
    cMembers members_;
    std::vector<sScanResultEntry> results_;
    double percentRead_ = 0;
};

} // namespace tessaro
