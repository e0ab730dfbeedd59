#include "app/steps/explorer/encoding_form.h"

#include "app/widgets/wizard_message.h"
#include "base/text/code_pages.h"
#include "gui/controls/fields/combo_box_child.h"

namespace tessaro {
namespace {

class cEncodingSelectionForm : public cNVWDialog {
public:
    explicit cEncodingSelectionForm(int &codePage) : codePage_(codePage) {}

private:
    std::string_view GetLangSectionName() const override { return "nvw::fnenc"; }

    void OnInit() override
    {
        cNVWDialog::OnInit();
        SetFooterHeight(40);
        list_ = &GetBody().AddAnchoredChild(std::make_unique<cComboBoxChild>(), {5, 0, -11, 21});
        list_->SetEditable(false);
        list_->SetMaximumListHeight(240);
        list_->GetEdit().SetFont(GetWizardSmallFont());
        list_->GetEdit().SetStateColours(cEditChild::eState::Normal, palette::kBody, 0x5A514A);
        for (int index = 0; const sCodePageName &page : CodePageTable())
            list_->AddItem(index++, page.name);
        list_->SelectItem(FindCodePageIndex(codePage_));
        list_->RequestFocus();
        AddButtons(LangText(1), LangText(2), {.margin = 5, .above = 35, .height = 30});
    }

    bool Accept() override
    {
        const std::optional<int> chosen = CodePageAtIndex(list_->GetSelectedId());
        if (!chosen) {
            list_->RequestFocus();
            return true;
        }
        codePage_ = *chosen;
        return End(1);
    }

    int &codePage_;
    cComboBoxChild *list_ = nullptr;
};

} // namespace

std::optional<int> AskForCodePage(cChildElement &element, int current)
{
    auto form = std::make_unique<cEncodingSelectionForm>(current);
    const std::u16string_view title = form->LangTextOf(element, 0);
    if (element.RunModalForm(title, {360, 125}, std::move(form)) != 1)
        return std::nullopt;
    return current;
}

} // namespace tessaro
