/*
 * Runs a small modal form with one field and writes the answer into the caller's string. The form
 * holds a reference to that string from its construction on, so the string must outlive it. Accept
 * is the only place that writes to it, which leaves the proposed name untouched after a cancel.
 */
#include "gui/forms/new_folder_name_req_form.h"

#include "gui/controls/fields/edit_child.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

enum eText { kCue, kAccept, kCancel, kTitle };

} // namespace

bool cNewFolderNameReqForm::AskNewFolderName(cChildElement &owner, _guardchar<char16_t> &name)
{
    return AskNewFolderName(owner, std::make_unique<cNewFolderNameReqForm>(name));
}

bool cNewFolderNameReqForm::AskNewFolderName(cChildElement &owner,
                                             std::unique_ptr<cNewFolderNameReqForm> form)
{
    // Read while the form is still here; the next line gives it away.
    const std::u16string_view title = form->LangTextOf(owner, kTitle);
    return owner.RunModalForm(title, {250, 100}, std::move(form)) == 1;
}

cNewFolderNameReqForm::cNewFolderNameReqForm(_guardchar<char16_t> &name)
    : name_(name), edit_(GetBody().AddAnchoredChild(std::make_unique<cEditChild>(name), {5, 0, -11, 20}))
{
}

void cNewFolderNameReqForm::OnInit()
{
    cCustomForm::OnInit();
    edit_.SetCueText(LangText(kCue));
    edit_.RequestFocus();
    AddButtonBar({{LangText(kAccept), kOkPicture}, {LangText(kCancel), kCancelPicture}});
}

bool cNewFolderNameReqForm::Accept()
{
    // Returning false without End keeps the form open. Only an empty text is refused; a single
    // blank passes.
    if (edit_.GetTextView().empty()) {
        edit_.RequestFocus();
        return false;
    }
    name_ = edit_.GetText();
    return End(1);
}

} // namespace tessaro
