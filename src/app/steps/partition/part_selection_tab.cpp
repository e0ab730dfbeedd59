#include "app/steps/partition/part_selection_tab.h"

namespace tessaro {

cPartSelectionTab::cPartSelectionTab(cWizard &wizard) : cWizardStep(wizard, eStep::Partition) {}

bool cPartSelectionTab::ShowStorage(sDiskRow & /*row*/, bool /*skipsScan*/) { return true; }

void cPartSelectionTab::Reset() {}

void cPartSelectionTab::OnBack() { GetWizard().ReturnToDisks(); }

} // namespace tessaro
