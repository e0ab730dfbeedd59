// The first step: which storage held the files. Leads on with ChooseStorage, and keeps the row that it hands
// over until the next refresh.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cDiskSelectionTab : public cWizardStep {
public:
    explicit cDiskSelectionTab(cWizard &wizard);

    // Looks for storages, after DropStateAfter(eStep::Disk). Called when the wizard starts.
    void Activate();
    // The person came back to it.
    void Reset();
};

} // namespace tessaro
