// The third step: scans an area for every kind of file system. Leads on with ShowScanResults, or with
// ReturnToSelection when the person gave up what was found.

#pragma once

#include "app/steps/common/scan_results.h"
#include "app/steps/common/wizard_step.h"
#include "scan/core/scan_worker.h"

namespace tessaro {

class cProgLinesChild;
class cScanJob;

class cNWVVolScanTab : public cWizardStep {
public:
    explicit cNWVVolScanTab(cWizard &wizard);
    ~cNWVVolScanTab() override;

    // False when the job cannot be started.
    bool StartScan(sPartRecord &area);
    // Of the scan that has ended; empty once the state was dropped.
    cScanResultList &GetResults() { return results_; }
    void DropState() override;

    // The workers that take part, and what the person's settings tell them.
    virtual std::vector<sScanWorkerKind> RegisterScanWorkers() const;
    void FillScanSettings(sScanSettings &scan) const;

    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    // Where the person wants to be when the scan is over. A later wish replaces an earlier one.
    enum class eWish { Explore, GoBack, Close };

    void OnInit() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnBack() override { AskToStop(eWish::GoBack); }
    bool CanCloseSelf() override;

    void OnProgress(int kind, double value);
    void AskToStop(eWish wish);
    void EnableStopping(bool isEnabled);
    void LeaveIfOver();
    void TellBreakOff();

    cScanResultList results_;
    std::unique_ptr<cScanJob> job_; // until its end is known here
    eWish wish_ = eWish::Explore;
    bool isAsking_ = false;
    std::optional<double> breakOff_; // still to be told

    cProgLinesChild *progress_ = nullptr;
    cChildElement *skip_ = nullptr;
};

// Looks for NTFS, FAT and exFAT, and for files by their content.
class cTEVolScanTab : public cNWVVolScanTab {
public:
    using cNWVVolScanTab::cNWVVolScanTab;

    std::vector<sScanWorkerKind> RegisterScanWorkers() const override;
};

} // namespace tessaro
