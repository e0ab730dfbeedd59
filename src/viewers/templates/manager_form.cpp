/*
 * Runs a modal form over the definitions of a store: a list with a tool bar, a context menu and a
 * button bar. RunStructManager owns the result, which the form fills in by reference: Accept
 * stores the chosen definition, and ImportDefinitions notes that a file was loaded. FillList reads
 * the store into rows_ and the list together, and GetSelected turns list ids back into definitions
 * through rows_. So after a change to the store, FillList has to run before the selection is used
 * again.
 */
#include "viewers/templates/manager_form.h"

#include "base/settings/application_config.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/views/list_view_child.h"
#include "viewers/hex/data/hex_settings.h"
#include "viewers/templates/details_form.h"
#include "viewers/templates/parser.h"

namespace tessaro {
namespace {

enum eText {
    kTitle,
    kImport,
    kApply,
    kClose,
    kName,
    kDescription,
    kApplyInMenu,
    kViewDetails,
    kDelete,
    kChooserTitle,
    kTextFiles,
    kImported,
    kImportFailed,
    kInternalError,
    kSyntaxError,
    kTypeExists,
    kTypeUndefined,
    kBadFile,
    kNoField,
    kArrayOverflow,
    kDuplicate,
    kImportHint,
    kDetailsHint,
    kDeleteHint,
    kDeleteQuestion,
};

// A code that is not in the table comes out as a syntax error. Several codes share one text, so it
// is the number shown beside it that tells them apart.
eText ReasonOf(eStructError code)
{
    using enum eStructError;
    constexpr std::pair<eStructError, eText> kReasons[] = {
        {IncompleteExpression, kInternalError},
        {ImpossibleSize, kInternalError},
        {TypeExists, kTypeExists},
        {UnknownFieldType, kTypeUndefined},
        {UnknownStructure, kTypeUndefined},
        {UnreadableFile, kBadFile},
        {FileTooLarge, kBadFile},
        {UnknownMember, kNoField},
        {IndexTooLarge, kArrayOverflow},
        {MemberExists, kDuplicate},
    };
    for (const auto &[known, reason] : kReasons)
        if (known == code)
            return reason;
    return kSyntaxError;
}

// Says where the right button was pressed, after the row there is selected.
class cTemplateList : public cListViewChild {
public:
    // Has to be set before the first right click, since calling an empty function throws.
    std::function<void(sPoint onScreen)> onMenu;

private:
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override
    {
        cListViewChild::OnMouseButton(at, button, isDown, held);
        if (button == platform::eMouseButton::Right && !isDown)
            onMenu({GetScreenPos().x + at.x, GetScreenPos().y + at.y});
    }
};

class cRawStructMgrForm : public cCustomForm {
public:
    cRawStructMgrForm(cStructDefinitionStore &store, sStructChoice &choice)
        : store_(store), choice_(choice),
          list_(GetBody().AddAnchoredChild(std::make_unique<cTemplateList>(), {0, 0, -1, -1}))
    {
        list_.SetMultipleSelection(true);
        list_.onMenu = [this](sPoint at) { ShowMenu(at); };
    }

    bool KeyDown(int key, platform::sModifiers held) override
    {
        // The modifiers have to be exactly Control; with Shift as well, the key goes to the base.
        if (key != 'O' || held != platform::sModifiers{.control = true})
            return cCustomForm::KeyDown(key, held);
        ImportDefinitions();
        return true;
    }

private:
    // Equal to kImportTool, so ShowMenu has to look for it before it passes a choice on to
    // UseTool, which would start an import for 1.
    static constexpr int kApplyButton = 1;
    // Of the tool bar; the menu has Apply in place of the first.
    enum eTool { kImportTool = 1, kDetailsTool, kDeleteTool };
    enum eColumn { kNameColumn = 1, kDescriptionColumn };

    std::string_view GetLangSectionName() const override { return "wyhex::strcfg"; }
    bool Cancel() override { return End(0); }

    void OnInit() override
    {
        cCustomForm::OnInit();
        buttons_ = &AddButtonBar({{LangText(kApply), kOkPicture}, {LangText(kClose), kCancelPicture}});
        // In the order of eTool, whose ids count from 1.
        const sButton tools[] = {{LangText(kImport), kOpenPicture},
                                 {LangText(kViewDetails), kDefaultsPicture},
                                 {LangText(kDelete), kCancelPicture}};
        tools_ = &AddTopBar(tools);
        tools_->SetButtonHint(kImportTool, LangText(kImportHint));
        tools_->SetButtonHint(kDetailsTool, LangText(kDetailsHint));
        tools_->SetButtonHint(kDeleteTool, LangText(kDeleteHint));
    }

    bool OnFormReady() override
    {
        list_.AddColumn(kNameColumn, LangText(kName), 100);
        // The two columns leave 24 of the width free: in a list of 400 this one gets 276, beside
        // the 100 of the first.
        list_.AddColumn(kDescriptionColumn, LangText(kDescription), list_.GetWidth() - 124);
        FillList();
        list_.RequestFocus();
        return true;
    }

    void FillList()
    {
        // The id of an item is used as its index in rows_, so the list is emptied and then filled
        // in the order of rows_.
        rows_ = store_.Enumerate();
        list_.ClearAll();
        for (const cStructPtr &definition : rows_) {
            const int item = list_.AddItem(kNameColumn, Utf8ToWideText(definition->name));
            list_.SetItem(item, kDescriptionColumn, definition->description);
        }
        UpdateButtons();
    }

    std::vector<cStructPtr> GetSelected() const
    {
        std::vector<cStructPtr> selected;
        for (int item = list_.GetNextSelectedItemId(); item >= 0; item = list_.GetNextSelectedItemId(item))
            selected.push_back(rows_.at(static_cast<size_t>(item)));
        return selected;
    }

    void UpdateButtons()
    {
        const size_t count = GetSelected().size();
        buttons_->EnableButton(kApplyButton, count == 1);
        tools_->EnableButton(kDetailsTool, count == 1);
        tools_->EnableButton(kDeleteTool, count > 0);
    }

    bool Accept() override
    {
        const std::vector<cStructPtr> selected = GetSelected();
        // HandleAction calls this for an activated row without a look at the button, so the count
        // is checked here again. With none or several selected the form stays open.
        if (selected.size() != 1)
            return false;
        choice_.applied = selected[0];
        return End(1);
    }

    void UseTool(int tool)
    {
        // The menu passes its choice on to this function too; a value that is no tool falls
        // through and does nothing.
        const std::vector<cStructPtr> selected = GetSelected();
        if (tool == kImportTool)
            ImportDefinitions();
        else if (tool == kDetailsTool && selected.size() == 1)
            ShowStructDetails(*this, selected[0], store_);
        else if (tool == kDeleteTool && !selected.empty())
            DeleteSelected();
    }

    void ShowMenu(sPoint at)
    {
        const size_t count = GetSelected().size();
        if (count == 0)
            return;
        cPopupItems items;
        if (count == 1) {
            items[kApplyButton].text = LangText(kApplyInMenu);
            items[kDetailsTool].text = LangText(kViewDetails);
        }
        items[kDeleteTool].text = LangText(kDelete);
        const int chosen = ShowPopupMenuAt(*this, items, at);
        if (chosen == kApplyButton)
            Accept();
        else
            UseTool(chosen);
    }

    void ImportDefinitions()
    {
        sFileChooseRequest request{
            .filters = {{_guardchar<char16_t>(LangText(kTextFiles)), u"*.txt", u"txt"}}};
        if (!ChooseInStoredFolder(ChooseFileToOpen, *this, LangText(kChooserTitle), request,
                                  settings::kHexStructuresFolder))
            return;

        const std::optional<sStructFailure> failure = LoadStructDefinitions(request.path, store_);
        // Set even when loading failed, and the list is refilled as well, because what was read
        // before the error stays in the store.
        choice_.hasImported = true;
        FillList();
        if (!failure)
            return ShowInformation(*this, LangText(kImported));
        // For a structure whose name is taken, the reason is the text of kTypeExists and the
        // number is 5.
        ShowError(*this, FormatWideText(LangText(kImportFailed), request.path, failure->position,
                                        LangText(ReasonOf(failure->code)), static_cast<int>(failure->code)));
    }

    void DeleteSelected()
    {
        if (!AskConfirmWarning(*this, LangText(kDeleteQuestion)))
            return;
        // The selection is fetched once, before the first removal, and its pointers keep the
        // definitions alive, so the name passed to Remove stays valid.
        for (const cStructPtr &definition : GetSelected())
            store_.Remove(definition->name);
        FillList();
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // The cast relies on the kind tested here. Presses in the button bar are not caught and go
        // to the base.
        if (&origin == tools_ && action.kind == cToolBarChild::kButtonPressed)
            UseTool(static_cast<cToolBarChild::cTbButtonAction &>(action).id);
        else if (&origin == &list_ && action.kind == cListViewChild::kSelectionChanged)
            UpdateButtons();
        else if (&origin == &list_ && action.kind == cListViewChild::kItemActivated)
            Accept();
        else
            return cCustomForm::HandleAction(origin, action);
        return true;
    }

    cStructDefinitionStore &store_;
    sStructChoice &choice_;
    std::vector<cStructPtr> rows_; // by the ids of the list
    cTemplateList &list_;
    // Null until OnInit has run, like tools_. UpdateButtons uses both without a check, so FillList
    // must not be called earlier.
    cToolBarChild *buttons_ = nullptr;
    cToolBarChild *tools_ = nullptr;
};

} // namespace

sStructChoice RunStructManager(cChildElement &owner, cStructDefinitionStore &store)
{
    sStructChoice choice;
    auto form = std::make_unique<cRawStructMgrForm>(store, choice);
    // Fetched in a statement of its own: as an argument of the call below it might be evaluated
    // after form was moved from, since the order of arguments is not fixed.
    const std::u16string_view title = form->LangTextOf(owner, kTitle);
    owner.RunModalForm(title, {400, 400}, std::move(form));
    return choice;
}

} // namespace tessaro
