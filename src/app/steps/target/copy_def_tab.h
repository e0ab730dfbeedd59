// The fifth step: where the files are to go. Leads on with GoToCopying, and keeps the list that it hands over
// until its state is dropped.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cNVWCopyDefTab : public cWizardStep {
public:
    explicit cNVWCopyDefTab(cWizard &wizard);

    // Collects what is ticked in the background, and then offers the places that can take it.
    void Activate(cCopySelectionSource &selection);

private:
    void OnBack() override;
};

} // namespace tessaro
