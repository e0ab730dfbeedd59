// The last step: copies the datasets one after the other, and tells how that went.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cNVWCopyingTab : public cWizardStep {
public:
    explicit cNVWCopyingTab(cWizard &wizard);

    // Into the folder, or into a numbered one inside it for each dataset when there are several.
    void StartCopying(std::u16string_view targetFolder, cCopySelectionList &chosen);

private:
    void OnBack() override;
};

} // namespace tessaro
