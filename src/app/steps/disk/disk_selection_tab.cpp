#include "app/steps/disk/disk_selection_tab.h"

namespace tessaro {

cDiskSelectionTab::cDiskSelectionTab(cWizard &wizard) : cWizardStep(wizard, eStep::Disk) {}

void cDiskSelectionTab::Activate() { GetWizard().DropStateAfter(eStep::Disk); }

void cDiskSelectionTab::Reset() {}

} // namespace tessaro
