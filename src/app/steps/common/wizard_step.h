// What the six steps have in common: the frame with its title, the way back, the help page, and the places
// of further buttons. A step is built once and then only hidden and shown.
//
// Texts 0, 1 and 2 of a step's section are its title, its subtitle and the hint of the way back.
//
// A step's children outlive its members: a child with a job that uses them is stopped in the step's
// destructor.

#pragma once

#include "app/steps/common/wizard.h"
#include "app/widgets/layout_child.h"
#include "app/widgets/wizard_message.h"
#include "gui/look/wizard_buttons.h"

namespace tessaro {

class cCtxHexpWindow;

class cWizardStep : public cNVWLayoutChild {
public:
    // Stops the step's jobs, waits for them, and forgets all that it was handed and all that it made of it.
    // Actions that those jobs have posted may still arrive, and must find nothing to do. Also called when
    // there is nothing to drop, from within the step's own handlers, and before the wizard goes.
    virtual void DropState() {}

    // Null in the first step.
    cSimpleCircButton *GetBackButton() const { return back_; }
    cSimpleCircButton &GetHelpButton() const { return *helpButton_; }

protected:
    cWizardStep(cWizard &wizard, eStep step);

    cWizard &GetWizard() const { return wizard_; }

    // Builds the frame, with the help shown; to be called first. What follows may be used from then on.
    void OnInit() override;
    // What people work with here. It gets the focus with the step, and by a click beside all that is in it.
    // While there is none, or it is hidden, the help button does: pressing that changes nothing.
    virtual cChildElement *GetMainElement() const { return nullptr; }
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    // The way back was pressed.
    virtual void OnBack() {}
    // Of the way back, of the help button, which shows the help again, and of clicks beside all else.
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnResized() override { LayOutFooter(); }

    // Ends the wizard if CanCloseSelf agrees.
    void CloseWizard();
    // The question for CanCloseSelf. It says what will be forgotten.
    bool AskToClose(eMessageIcon icon = eMessageIcon::Warning);

    // The step's own title with its number; or another one without.
    void ShowTitle();
    void ShowTitle(std::u16string_view title);

    // In the header, left of what stands there already and in the middle of the height.
    template <class Child> Child &AddToHeader(std::unique_ptr<Child> child, sSize size, int gap = 10)
    {
        Child &added = GetHeader().AddChild(std::move(child));
        PlaceInHeader(added, size, gap);
        return added;
    }
    cSimpleCircButton &AddHeaderButton(eRoundPicture picture, std::u16string_view hint);

    // Where the help stands in the body.
    sPlace GetSidePanelPlace() const;
    // Shows a child of the body in place of the panel that is there. Its button, if it has one, stays down.
    void ShowSidePanel(cChildElement &panel, cGenButtonChild *button = nullptr);
    void ShowHelp();

    // In the footer: round ones from the left, and the one that leads on at the right.
    cBottomCircButton &AddFooterButton(eRoundPicture picture, std::u16string_view caption);
    cNVWBtButton &AddMainButton(std::u16string_view caption);
    // After one of them was shown, hidden or given another caption. Where room is short, the last round ones
    // show their caption as a hint.
    void LayOutFooter();

private:
    int GetStageIndex() const final;
    std::string_view GetLangSectionName() const final;

    cSimpleCircButton &AddRoundButton(eRoundPicture picture, std::u16string_view hint);
    void PlaceInHeader(cChildElement &child, sSize size, int gap);
    void SetHeader(std::u16string_view title, std::u16string_view subtitle, int number);

    cWizard &wizard_;
    const eStep step_;
    cSimpleCircButton *back_ = nullptr;
    cSimpleCircButton *helpButton_ = nullptr;
    cCtxHexpWindow *help_ = nullptr;
    int headerUsed_ = 0; // from its right edge
    cChildElement *sidePanel_ = nullptr;
    cGenButtonChild *sideButton_ = nullptr;
    std::vector<cBottomCircButton *> footerButtons_;
    cNVWBtButton *mainButton_ = nullptr;
};

// The page that explains the settings of the scan, for ShellOpenFile. It lies beside the program.
_guardchar<char16_t> GetSettingsHelpLink();

} // namespace tessaro
