// One scan, on a thread of its own. It tells an element how it goes, by direct actions.

#pragma once

#include "app/steps/common/scan_results.h"
#include "gui/core/child_element.h"
#include "scan/core/uni_scan.h"

namespace tessaro {

class cScanJob final : public cJob, private cProgressNotifyTarget {
public:
    enum eKind { kEnded = 6, kNewStage, kNewPercent, kWaiting }; // kEnded also follows an exception

    class cScanAction : public cChildAction {
    public:
        cScanAction(eKind what, std::weak_ptr<const void> from, double number)
            : cChildAction(what), job(std::move(from)), value(number)
        {
        }

        const std::weak_ptr<const void> job; // expired once the job is destroyed
        const double value;                  // the eScanStage, the percent, or whether it waits for its disk
    };

    // The area serves nobody else until the job has ended. All the workers take part.
    cScanJob(cChildElement &owner, sPartRecord &area, const std::vector<sScanWorkerKind> &workers,
             const sScanSettings &settings);
    // Throws a scan out that still runs.
    ~cScanJob() override;

    // RequestStop ends the scan with what was found so far. This one ends it with nothing.
    void Abandon();

    // After kEnded.
    cScanResultList TakeResults() { return std::move(results_); }
    // How far it came, in percent, when it is not complete and nobody had asked it to end.
    std::optional<double> GetBreakOff() const { return breakOff_; }

private:
    int Run() override;
    void OnFinished(int result) override;
    bool ReportPercent(double percent) override;
    void ReportStage(int stage) override { Tell(kNewStage, stage); }
    void ReportWaiting(bool isWaiting) override { Tell(kWaiting, isWaiting); }

    void Tell(eKind kind, double value);
    void KeepResult(sScanResultEntry &result);
    void CompareWithOwnFiles();

    cChildElement &owner_;
    cVFS *const own_; // the area's file system; may be null
    sPartRecord &area_;
    const sScanSettings settings_;
    const std::shared_ptr<const void> life_ = std::make_shared<char>();

    std::mutex mutex_;                   // for the pointer; the job's thread reads it without
    std::unique_ptr<cUniRScan> scanner_; // until the job has no more use for it
    std::atomic<bool> isAbandoned_ = false;
    uint64_t lastPercentTime_;
    cScanResultList results_;
    std::optional<double> breakOff_;
};

} // namespace tessaro
