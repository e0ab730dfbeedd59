// The third step: scans an area for every kind of file system. Leads on with ShowScanResults, or with
// ReturnToSelection when the person gave up what was found.

#pragma once

#include "app/steps/common/scan_results.h"
#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cNWVVolScanTab : public cWizardStep {
public:
    explicit cNWVVolScanTab(cWizard &wizard);

    // False when the job cannot be started.
    bool StartScan(sPartRecord &area);
    // Of the scan that has ended; empty once the state was dropped.
    cScanResultList &GetResults() { return results_; }
    void DropState() override;

private:
    void OnBack() override;

    cScanResultList results_;
};

// Looks for NTFS, FAT and exFAT, and for files by their content.
class cTEVolScanTab : public cNWVVolScanTab {
public:
    using cNWVVolScanTab::cNWVVolScanTab;
};

} // namespace tessaro
