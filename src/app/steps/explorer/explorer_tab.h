// The fourth step: what was found, to be looked at and ticked. Leads on with GoToCopyDefinition, while none
// of its jobs runs: the later steps use its ticks and file systems until it is shown again.

#pragma once

#include "app/steps/common/scan_results.h"
#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cNVWExplorerTab : public cWizardStep {
public:
    explicit cNVWExplorerTab(cWizard &wizard);

    // The area's own file system, if it has one, and those that were found: none when there was no scan.
    void ShowResults(cScanResultList &results, sPartRecord &area);
    // The ticks, for the job that collects them.
    cCopySelectionSource &GetSelection();

private:
    void OnBack() override;
};

} // namespace tessaro
