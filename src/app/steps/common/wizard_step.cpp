#include "app/steps/common/wizard_step.h"

#include "app/steps/common/help_pages.h"
#include "base/text/utf8.h"
#include "gui/core/window_holder.h"
#include "gui/language/language.h"
#include "platform/program.h"
#include "viewers/docs/help_window.h"

#include <algorithm>
#include <ranges>

namespace tessaro {
namespace {

constexpr int kLeftMargin = 40;
constexpr int kRightMargin = 20;

struct sStepFacts {
    int stage; // people count them from 1, as steps
    std::string_view section;
    int helpHint; // its number in the section
    const cByteView &help;
    int helpTop;
    int helpBottom; // what is left free below it
    const cByteView &helpForAllDisks = help;
};

const sStepFacts &FactsOf(eStep step)
{
    static constexpr sStepFacts kFacts[] = {
        {0, "nvw::disksel", 19, embedded::kDiskHelp, 80, 40},
        {0, "nvw::partsel", 5, embedded::kPartitionHelp, 80, 40},
        {1, "nvw::scan", 5, embedded::kScanHelp, 80, 40, embedded::kScanAllHelp},
        {2, "nvw::explorer", 6, embedded::kExplorerHelp, 65, 44},
        {3, "nvw::cpdef", 5, embedded::kTargetHelp, 80, 40},
        {4, "nvw::copying", 4, embedded::kCopyingHelp, 68, 14},
    };
    return kFacts[size_t(step)];
}

} // namespace

cWizardStep::cWizardStep(cWizard &wizard, eStep step) : wizard_(wizard), step_(step) {}

int cWizardStep::GetStageIndex() const { return FactsOf(step_).stage; }

std::string_view cWizardStep::GetLangSectionName() const { return FactsOf(step_).section; }

void cWizardStep::OnInit()
{
    cNVWLayoutChild::OnInit();
    if (step_ != eStep::Disk) {
        back_ = &AddRoundButton(eRoundPicture::Back, LangText(2));
        const sSize size = back_->GetPictureSize();
        back_->SetPlace({kLeftMargin, (cNVWHeaderChild::kHeight - size.height) / 2, size.width, size.height});
    }
    helpButton_ = &AddHeaderButton(eRoundPicture::Help, LangText(FactsOf(step_).helpHint));
    help_ = &GetBody().AddAnchoredChild(std::make_unique<cCtxHexpWindow>(), GetSidePanelPlace());
    help_->SetDocument(wizard_.IsForAllDisks() ? FactsOf(step_).helpForAllDisks : FactsOf(step_).help);
    ShowHelp();
}

// At once: the next key may be waiting already.
void cWizardStep::OnFocusChanged(eFocusReason reason, platform::sModifiers held)
{
    cChildElement *main = GetMainElement();
    GetWindow()->Focus(main && main->IsVisibleInTree() ? main : helpButton_, reason, held);
}

bool cWizardStep::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind == kFocused && &origin == &GetBody()) {
        RequestFocus();
        return true;
    }
    if (action.kind != kPressed || (&origin != back_ && &origin != helpButton_))
        return cNVWLayoutChild::HandleAction(origin, action);
    if (&origin == helpButton_)
        ShowHelp();
    else if (IsVisible()) // a second press may have waited behind the first
        OnBack();
    return true;
}

void cWizardStep::CloseWizard()
{
    if (CanCloseSelf())
        EndModal(0);
}

bool cWizardStep::AskToClose(eMessageIcon icon)
{
    constexpr int kQuestion = 2;
    constexpr int kForgotten = 3;
    const cLangStringTable &texts = *FindLangSection("nvw::gen");
    _guardchar<char16_t> question(texts.GetString(kQuestion));
    if (wizard_.HasScanResults())
        question.append(u" ").append(texts.GetString(kForgotten));
    return AskWizardQuestion(*this, question, icon);
}

// --- The header

void cWizardStep::ShowTitle() { SetHeader(LangText(0), LangText(1), GetStageIndex() + 1); }

void cWizardStep::ShowTitle(std::u16string_view title) { SetHeader(title, {}, 0); }

void cWizardStep::SetHeader(std::u16string_view title, std::u16string_view subtitle, int number)
{
    const int left = back_ ? back_->PictureWidth() + 65 : kLeftMargin;
    GetHeader().SetHeader(left, std::max(160, headerUsed_ + 10), title, subtitle, number);
}

cSimpleCircButton &cWizardStep::AddRoundButton(eRoundPicture picture, std::u16string_view hint)
{
    cSimpleCircButton &button = GetHeader().AddChild(std::make_unique<cSimpleCircButton>());
    button.SetPicture(picture, palette::kHeaderText, palette::kHeader);
    button.SetHint(hint);
    return button;
}

cSimpleCircButton &cWizardStep::AddHeaderButton(eRoundPicture picture, std::u16string_view hint)
{
    cSimpleCircButton &button = AddRoundButton(picture, hint);
    PlaceInHeader(button, button.GetPictureSize(), headerUsed_ == 0 ? kRightMargin : 10);
    return button;
}

void cWizardStep::PlaceInHeader(cChildElement &child, sSize size, int gap)
{
    headerUsed_ += gap + size.width;
    child.SetPlace({-headerUsed_ - 1, (cNVWHeaderChild::kHeight - size.height) / 2, size.width, size.height});
    ShowTitle();
}

// --- The side panel

sPlace cWizardStep::GetSidePanelPlace() const
{
    const sStepFacts &facts = FactsOf(step_);
    return {-320, facts.helpTop, 310, -facts.helpTop - facts.helpBottom - 1};
}

void cWizardStep::ShowSidePanel(cChildElement &panel, cGenButtonChild *button)
{
    if (sidePanel_ && sidePanel_ != &panel)
        sidePanel_->Hide();
    if (sideButton_)
        sideButton_->SetToggle(false);
    sidePanel_ = &panel;
    sideButton_ = button;
    panel.Show();
    if (button)
        button->SetToggle(true);
}

void cWizardStep::ShowHelp() { ShowSidePanel(*help_, helpButton_); }

// --- The footer

cBottomCircButton &cWizardStep::AddFooterButton(eRoundPicture picture, std::u16string_view caption)
{
    cBottomCircButton &button = GetFooter().AddChild(std::make_unique<cBottomCircButton>(caption));
    button.SetPicture(picture, palette::kLight, palette::kAccent);
    footerButtons_.push_back(&button);
    LayOutFooter();
    return button;
}

cNVWBtButton &cWizardStep::AddMainButton(std::u16string_view caption)
{
    mainButton_ = &GetFooter().AddChild(std::make_unique<cNVWBtButton>(caption));
    LayOutFooter();
    return *mainButton_;
}

void cWizardStep::LayOutFooter()
{
    constexpr int kGap = 20;
    const int main = mainButton_ ? mainButton_->GetPreferredWidth() : 0;
    if (mainButton_)
        mainButton_->SetPlace({-main - kRightMargin - 1, 17, main, cNVWBtButton::kHeight});

    int missing = kLeftMargin + main + kRightMargin - GetWidth();
    std::vector<std::pair<cBottomCircButton *, int>> widths;
    for (cBottomCircButton *button : footerButtons_) {
        if (button->IsVisible())
            missing += widths.emplace_back(button, CircButtonPreferredWidth(*button)).second + kGap;
    }
    for (auto &[button, width] : widths | std::views::reverse) {
        button->SetHint(missing > 0 ? button->GetText() : u"", eHintPlace::Above);
        if (const int bare = button->PictureWidth() + 10; missing > 0)
            missing -= std::exchange(width, bare) - bare;
    }
    int x = kLeftMargin;
    for (const auto &[button, width] : widths) {
        button->SetPlace({x, (kFooterHeight - button->PictureHeight()) / 2, width, button->PictureHeight()});
        x += width + kGap;
    }
}

_guardchar<char16_t> GetSettingsHelpLink()
{
    return HostToWideText(platform::FindCompanion("share", "help/settings.html"));
}

} // namespace tessaro
