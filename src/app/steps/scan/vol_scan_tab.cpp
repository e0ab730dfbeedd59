#include "app/steps/scan/vol_scan_tab.h"

namespace tessaro {

cNWVVolScanTab::cNWVVolScanTab(cWizard &wizard) : cWizardStep(wizard, eStep::Scan) {}

bool cNWVVolScanTab::StartScan(sPartRecord & /*area*/) { return false; }

void cNWVVolScanTab::DropState() { results_.clear(); }

void cNWVVolScanTab::OnBack() { GetWizard().ReturnToSelection(); }

} // namespace tessaro
