#include "viewers/hex/forms/hex_form.h"

#include "base/text/numbers.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/draw/theme.h"

namespace tessaro {

std::optional<int64_t> NumberIn(const cChildElement &field) { return ParseWholeNumber(field.GetText()); }

cStaticElement &AddLabel(cChildElement &parent, std::u16string_view text, const sPlace &place)
{
    cStaticElement &label = parent.AddAnchoredChild(std::make_unique<cStaticElement>(text), place);
    label.SetTransparent(true);
    return label;
}

bool cHexForm::Run(cChildElement &owner, sSize size, std::unique_ptr<cHexForm> form)
{
    const std::u16string_view title = form->LangText(0);
    return owner.RunModalForm(title, size, std::move(form)) == 1;
}

cStaticElement &cHexForm::AddLabel(int text, const sPlace &place)
{
    return tessaro::AddLabel(GetBody(), LangText(text), place);
}

cComboBoxChild &cHexForm::AddChoice(int firstText, int lastText, const sPlace &place)
{
    cComboBoxChild &choice = Add<cComboBoxChild>(place);
    choice.SetEditable(false);
    choice.SetMaximumListHeight(240);
    for (int text = firstText; text <= lastText; ++text)
        choice.AddItem(text - firstText + 1, LangText(text));
    return choice;
}

int cHexForm::MeasureTexts(std::initializer_list<int> texts) const
{
    int width = 0;
    for (const int text : texts)
        width = std::max(width, cStaticElement(LangText(text)).GetPreferredSize().width);
    return width;
}

// True, so that Enter counts as handled: a combo box would take it for a choice from its list.
bool cHexForm::Refuse(cChildElement &field)
{
    field.FocusSelfOrParent();
    return true;
}

void cHexForm::OnInit()
{
    cCustomForm::OnInit();
    AddButtonBar({{LangText(1), kOkPicture}, {LangText(2), kCancelPicture}});
}

// The first field gets the focus.
bool cHexForm::OnFormReady() { return GetBody().FocusNextTabStop(true); }

bool cHexForm::HandleAction(cChildElement &origin, cChildAction &action)
{
    const bool isChosen = action.kind == cComboBoxChild::kChanged && dynamic_cast<cComboBoxChild *>(&origin);
    const bool isTicked = action.kind == kPressed && dynamic_cast<cCheckBoxChild *>(&origin);
    if (!isChosen && !isTicked)
        return cCustomForm::HandleAction(origin, action);
    OnChanged(origin);
    return true;
}

} // namespace tessaro
