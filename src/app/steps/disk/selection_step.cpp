#include "app/steps/disk/selection_step.h"

#include "app/steps/disk/settings_window.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/language/language.h"

#include <algorithm>

namespace tessaro {

void cSelectionStep::AddSettings(std::u16string_view hint)
{
    settingsButton_ = &AddHeaderButton(eRoundPicture::Settings, hint);
    settings_ = &GetBody().AddChild(std::make_unique<cSettingsWindow>());
    settings_->Hide();
}

void cSelectionStep::AddCloseButton(std::u16string_view caption)
{
    close_ = &AddFooterButton(eRoundPicture::Close, caption);
}

void cSelectionStep::AddSkipScanBox(std::u16string_view caption, int left)
{
    skipScan_ =
        &GetBody().AddAnchoredChild(std::make_unique<cCheckBoxChild>(caption), {left, -36, -left - 321, 22});
    skipScan_->SetFont(GetWizardSmallFont());
    skipScan_->SetColours(palette::kCheckBoxText, palette::kBody, palette::kBody);
    ShowSkipScanBox(true);
}

void cSelectionStep::ReloadSettings() { settings_->Load(); }

bool cSelectionStep::OffersSkipping() const { return !OptionalText(skipScan_->GetText()).empty(); }

void cSelectionStep::ShowSkipScanBox(bool isVisible) { skipScan_->Show(isVisible && OffersSkipping()); }

void cSelectionStep::SetSkipsScan(bool skips) { skipScan_->SetChecked(skips); }

bool cSelectionStep::SkipsScan() const { return OffersSkipping() && skipScan_->IsChecked(); }

bool cSelectionStep::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind == kPressed && &origin == settingsButton_) {
        ReloadSettings();
        ShowSidePanel(*settings_, settingsButton_);
    } else if (action.kind == kPressed && &origin == close_) {
        CloseWizard();
    } else {
        return cWizardStep::HandleAction(origin, action);
    }
    return true;
}

// On a low screen the settings reach down to the footer.
void cSelectionStep::OnResized()
{
    constexpr int kLeastHeight = 250;
    cWizardStep::OnResized();
    if (!settings_)
        return;
    const sPlace help = GetSidePanelPlace();
    const int below = GetBody().GetHeight() - help.y;
    settings_->SetPlace(
        {help.x, help.y, help.width, std::clamp(below - 40, std::min(kLeastHeight, below - 4), below)});
}

} // namespace tessaro
