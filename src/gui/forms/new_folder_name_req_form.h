// Asks for the name of a new folder.

#pragma once

#include "gui/forms/custom_form.h"

namespace tessaro {

class cEditChild;

class cNewFolderNameReqForm : public cCustomForm {
public:
    // `name` is proposed, and has the person's answer after true. That is not empty, but may be any text.
    static bool AskNewFolderName(cChildElement &owner, _guardchar<char16_t> &name);
    // The same with a form of the caller's, which was given the name when it was made.
    static bool AskNewFolderName(cChildElement &owner, std::unique_ptr<cNewFolderNameReqForm> form);

    explicit cNewFolderNameReqForm(_guardchar<char16_t> &name);

private:
    void OnInit() override;
    bool Accept() override;
    bool Cancel() override { return End(0); }
    std::string_view GetLangSectionName() const override { return "wyom::filechoose"; }

    _guardchar<char16_t> &name_;
    cEditChild &edit_;
};

} // namespace tessaro
