#include "viewers/picture/password_dialog.h"

#include "base/text/code_pages.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"
#include "gui/views/sheet/prop_sheet_child.h"

#include <functional>

namespace tessaro {
namespace {

constexpr std::string_view kTexts = "viewer::pwd";
enum eText { kTitle, kOk, kCancel, kSectionTitle, kUserName, kSecurityId, kPassword, kFirstStatus };
constexpr int kSection = 1;

std::u16string_view TextOf(int number)
{
    const cLangStringTable *texts = FindLangSection(kTexts);
    return texts ? texts->GetString(number) : std::u16string_view();
}

// The labels of the rows.
std::vector<eText> RowsOf(eCredentials kind)
{
    switch (kind) {
    case eCredentials::Password:
        return {kPassword};
    case eCredentials::IdAndPassword:
        return {kSecurityId, kPassword};
    case eCredentials::UserAndPassword:
        return {kUserName, kPassword};
    }
    return {};
}

// The job may be stopped while the window runs, so the action owns all that the window uses.
struct sRequestAction : cSentChildAction {
    std::function<void(sRequestAction &)> run;
    sSecurityDetails details;
    bool isAccepted = false;
};

} // namespace

bool cPasswordDialogProvider::RequestCredentials(eCredentials kind, sSecurityDetails &details)
{
    const auto request = std::make_shared<sRequestAction>();
    request->details = details;
    request->run = [&owner = owner_, kind](sRequestAction &action) {
        const std::u16string_view title = action.details.title;
        action.isAccepted = owner.RunModalForm(title.empty() ? TextOf(kTitle) : title, {400, 140},
                                               std::make_unique<cPasswordForm>(kind, action.details)) > 0;
    };
    if (!owner_.SendDirectAction(request))
        return false;
    details = std::move(request->details);
    return request->isAccepted;
}

bool cPasswordDialogProvider::ReportError(const sSecurityStatus &status)
{
    if (status.detail != 0 || status.code < sSecurityStatus::None || status.code > sSecurityStatus::BadData)
        return false;
    if (status.code == sSecurityStatus::None)
        return true;
    const auto request = std::make_shared<sRequestAction>();
    request->run = [&owner = owner_, code = status.code](sRequestAction &) {
        cCustomForm::ShowError(owner, TextOf(kFirstStatus + code - 1));
    };
    return owner_.SendDirectAction(request);
}

bool cPasswordDialogProvider::HandleRequest(cChildAction &action)
{
    auto *request = dynamic_cast<sRequestAction *>(&action);
    if (request)
        request->run(*request);
    return request != nullptr;
}

cPasswordForm::cPasswordForm(eCredentials kind, sSecurityDetails &details)
    : kind_(kind), details_(details),
      sheet_(GetBody().AddAnchoredChild(std::make_unique<cPropSheetChild>(), {0, 0, -1, -1}))
{
}

std::string_view cPasswordForm::GetLangSectionName() const { return kTexts; }

void cPasswordForm::OnInit()
{
    cCustomForm::OnInit();
    sheet_.SetSectionTitle(kSection, LangText(kSectionTitle));
    int row = 0;
    for (const eText label : RowsOf(kind_)) {
        sheet_.AddRow(kSection, ++row, LangText(label), {}, {}, eRowType::Edit);
        cEditChild &edit = *sheet_.GetRowEdit(kSection, row);
        edit.SetMasked(label != kUserName);
        edit.SetStateColours(cEditChild::eState::Focused, 0xFFFFFF, 0x404060);
        edit.SetStateColours(cEditChild::eState::Normal, 0xFFFFFF, 0x404060);
    }
    sheet_.FocusRowEditor(kSection, 1);
    AddButtonBar({{LangText(kOk), kOkPicture}, {LangText(kCancel), kCancelPicture}});
}

bool cPasswordForm::Accept()
{
    const auto rows = int(RowsOf(kind_).size());
    for (int row = 1; row <= rows; ++row) {
        const std::u16string_view text = sheet_.GetRowEdit(kSection, row)->GetTextView();
        if (text.empty())
            return sheet_.FocusRowEditor(kSection, row);
        (row == 1 ? details_.first : details_.second) = WideToMultiByteText(text, kUtf8CodePage);
    }
    return rows > 0 && End(1);
}

} // namespace tessaro
