#include "app/steps/copying/copying_tab.h"

namespace tessaro {

cNVWCopyingTab::cNVWCopyingTab(cWizard &wizard) : cWizardStep(wizard, eStep::Copying) {}

void cNVWCopyingTab::StartCopying(std::u16string_view /*targetFolder*/, cCopySelectionList & /*chosen*/) {}

void cNVWCopyingTab::OnBack() { GetWizard().ReturnToExplorer(); }

} // namespace tessaro
