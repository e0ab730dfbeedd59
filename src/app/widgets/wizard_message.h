// How the wizard asks, warns and reports errors.

#pragma once

#include "gui/forms/custom_form.h"
#include "gui/look/wizard_buttons.h"

#include <functional>

namespace tessaro {

// A modal form that is white, with its buttons on a band of the accent colour. Ends with 1 when it is
// accepted, and with 0 otherwise.
class cNVWDialog : public cCustomForm {
protected:
    // For OnInit. From the right: `margin` to the edge and between them, and `above` from their top to the
    // bottom of the form. There is no second one without a caption for it.
    struct sButtonRow {
        int margin;
        int above;
        int height;
    };
    void AddButtons(std::u16string_view accept, std::u16string_view cancel, const sButtonRow &row);
    void FocusCancel() { cancel_->RequestFocus(); }

    // An override calls this one first.
    void OnInit() override;
    void PaintFrame(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    bool Accept() override { return End(1); }
    bool Cancel() override { return End(0); }

private:
    cNVWBtButton *accept_ = nullptr;
    cNVWBtButton *cancel_ = nullptr;
};

enum class eMessageTitle { Information = 3, Warning, Error, Confirm };
enum class eMessageIcon { Information, Question, Warning, Error };
enum class eMessageButtons {
    Ok,
    YesNo,
    YesNoWithNoFocused,
};

// Before the window of the element, until it is answered. The first line of the text is its heading. True
// only for Ok or Yes: not when it was closed, nor when it could not be shown.
//
// Actions are delivered meanwhile, so what was true before the question may not be afterwards.
bool ShowWizardMessage(cChildElement &element, std::u16string_view text, eMessageTitle title,
                       eMessageIcon icon, eMessageButtons buttons);

// The usual ones. A question comes before something is lost, so one Enter too many says no.
inline bool AskWizardQuestion(cChildElement &element, std::u16string_view text,
                              eMessageIcon icon = eMessageIcon::Warning)
{
    return ShowWizardMessage(element, text, eMessageTitle::Confirm, icon,
                             eMessageButtons::YesNoWithNoFocused);
}
inline void ShowWizardError(cChildElement &element, std::u16string_view text)
{
    ShowWizardMessage(element, text, eMessageTitle::Error, eMessageIcon::Error, eMessageButtons::Ok);
}

// Says what is waited for, until it is over. False when the person does not want to wait any longer. `isOver`
// is asked several times a second.
bool ShowWizardWait(cChildElement &element, std::u16string_view text, std::function<bool()> isOver);

} // namespace tessaro
