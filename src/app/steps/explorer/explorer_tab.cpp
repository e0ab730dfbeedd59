#include "app/steps/explorer/explorer_tab.h"

namespace tessaro {

cNVWExplorerTab::cNVWExplorerTab(cWizard &wizard) : cWizardStep(wizard, eStep::Explorer) {}

void cNVWExplorerTab::ShowResults(cScanResultList & /*results*/, sPartRecord & /*area*/) {}

cCopySelectionSource &cNVWExplorerTab::GetSelection()
{
    static class : public cCopySelectionSource {
        void Collect(cCopySelectionList &, sCopySelectionSummary &) override {}
    } nothing;
    return nothing;
}

void cNVWExplorerTab::OnBack() { GetWizard().ReturnToSelection(); }

} // namespace tessaro
