#include "app/steps/target/copy_def_tab.h"

namespace tessaro {

cNVWCopyDefTab::cNVWCopyDefTab(cWizard &wizard) : cWizardStep(wizard, eStep::Target) {}

void cNVWCopyDefTab::Activate(cCopySelectionSource & /*selection*/) {}

void cNVWCopyDefTab::OnBack() { GetWizard().ReturnToExplorer(); }

} // namespace tessaro
