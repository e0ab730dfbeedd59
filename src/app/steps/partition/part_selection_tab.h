// The second step: which part of the storage. Leads on with OpenPartition or ScanArea; the records that it
// hands over last until its state is dropped.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cPartSelectionTab : public cWizardStep {
public:
    explicit cPartSelectionTab(cWizard &wizard);

    // True when the step is to be shown. False when there is only one thing to choose: then it has called
    // OpenPartition, or the person has said no.
    bool ShowStorage(sDiskRow &row, bool skipsScan);
    // The person came back to it.
    void Reset();

private:
    void OnBack() override;
};

} // namespace tessaro
