// The message box: a heading beside a picture, further lines below it, and Ok, or Yes and No. Most callers
// want cCustomForm::ShowError and its kin.

#pragma once

#include "gui/forms/custom_form.h"

namespace tessaro {

class cMessageForm : public cCustomForm {
public:
    enum class eIcon { Information, Question, Warning, Error };
    enum class eButtons { Ok, YesNo, YesNoWithNoFocused };
    // Texts of its section.
    enum class eTitle { Information = 3, Warning, Error, Confirm };

    // 1 for Ok and Yes, 0 for No and a closed window, -1 when there is none. It is as large as the text needs
    // and the screen allows; what finds no room ends in "...". `usualTitle` stands in for an empty title.
    static int ShowMessage(cChildElement &owner, std::u16string_view text, std::u16string_view title,
                           eTitle usualTitle, eIcon icon, eButtons buttons);

    cMessageForm(std::u16string_view text, eIcon icon, eButtons buttons);

    // Of its window, within `room`. Leaves out the lines that find no place there.
    sSize FitInto(sSize room);

private:
    void OnInit() override;
    bool Accept() override { return End(1); }
    bool Cancel() override { return End(0); }
    std::string_view GetLangSectionName() const override { return "wyom::messages"; }

    std::vector<_guardchar<char16_t>> lines_;
    const eIcon icon_;
    const eButtons buttons_;
};

} // namespace tessaro
