// What the first two steps have in common: the settings in place of the help, the box that skips the scan,
// and the button that closes the wizard.

#pragma once

#include "app/steps/common/wizard_step.h"

namespace tessaro {

class cCheckBoxChild;
class cSettingsWindow;

class cSelectionStep : public cWizardStep {
protected:
    using cWizardStep::cWizardStep;

    // For OnInit.
    void AddSettings(std::u16string_view hint);
    void AddCloseButton(std::u16string_view caption);
    // It is never shown when the language has no caption for it (see OptionalText).
    void AddSkipScanBox(std::u16string_view caption, int left);

    void ReloadSettings();
    void ShowSkipScanBox(bool isVisible);
    void SetSkipsScan(bool skips);
    bool SkipsScan() const;

    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnResized() override;

private:
    bool OffersSkipping() const;

    cSimpleCircButton *settingsButton_ = nullptr;
    cSettingsWindow *settings_ = nullptr;
    cBottomCircButton *close_ = nullptr;
    cCheckBoxChild *skipScan_ = nullptr;
};

} // namespace tessaro
