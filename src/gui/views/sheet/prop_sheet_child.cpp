#include "gui/views/sheet/prop_sheet_child.h"

#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/number_text.h"
#include "gui/controls/selectable_element.h"
#include "gui/draw/theme.h"
#include "gui/views/sheet/section_child.h"

#include <algorithm>

namespace tessaro {

cPropSheetChild::cPropSheetChild()
    : style_{GetUiTheme().GetColour(kSheetHeaderFill), GetUiTheme().GetColour(kSheetHeaderFrame),
             GetUiTheme().GetColour(kSheetHeaderText)}
{
    SetBackColour(GetUiTheme().GetColour(kSheetFill));
    SetConsumesArrowKeys(true);
    SetLineSteps(5, 13);
}

// --- Sections and rows

bool cPropSheetChild::SetSectionTitle(int section, std::u16string_view title)
{
    if (title.empty())
        return false;
    if (!HasSection(section)) {
        sections_[section] = &AddChild(std::make_unique<cSectionChild>());
        Relayout();
    }
    sections_[section]->SetTitle(title);
    return true;
}

bool cPropSheetChild::SetLabelPercent(int section, int percent)
{
    if (HasSection(section))
        sections_[section]->SetLabelPercent(percent);
    return HasSection(section);
}

bool cPropSheetChild::RemoveSection(int section)
{
    const auto removed = sections_.extract(section);
    if (!removed)
        return false;
    RemoveChild(*removed.mapped());
    Relayout();
    return true;
}

void cPropSheetChild::RemoveAllSections()
{
    for (const auto &[id, section] : std::exchange(sections_, {}))
        RemoveChild(*section);
    Relayout();
}

bool cPropSheetChild::AddRow(int section, int row, std::u16string_view label, std::u16string_view hint,
                             std::u16string_view value, eRowType type)
{
    if (!HasSection(section) || !sections_[section]->AddRow(row, label, hint, value, type))
        return false;
    Relayout();
    return true;
}

bool cPropSheetChild::RemoveRow(int section, int row)
{
    if (!HasSection(section) || !sections_[section]->RemoveRow(row))
        return false;
    Relayout();
    return true;
}

sSheetRow *cPropSheetChild::FindRow(int section, int row) const
{
    if (!HasSection(section))
        return nullptr;
    std::map<int, sSheetRow> &rows = sections_.at(section)->GetRows();
    const auto found = rows.find(row);
    return found == rows.end() ? nullptr : &found->second;
}

template <class Editor> Editor *cPropSheetChild::FindEditor(int section, int row) const
{
    const sSheetRow *found = FindRow(section, row);
    return found ? dynamic_cast<Editor *>(found->editor) : nullptr;
}

// --- Values

bool cPropSheetChild::SetRowValueText(int section, int row, std::u16string_view text)
{
    auto *editor = FindEditor<cChildElement>(section, row);
    if (editor)
        editor->SetText(text);
    return editor != nullptr;
}

bool cPropSheetChild::SetRowValueNumber(int section, int row, int64_t value, bool isHex, char16_t separator)
{
    return SetRowValueText(section, row, NumberText(value, isHex, separator));
}

_guardchar<char16_t> cPropSheetChild::GetRowText(int section, int row) const
{
    const auto *editor = FindEditor<cChildElement>(section, row);
    return editor ? editor->GetText() : u"";
}

int64_t cPropSheetChild::GetRowNumber(int section, int row) const
{
    const cEditChild *edit = GetRowEdit(section, row);
    return edit ? edit->GetNumber() : HasRow(section, row) ? 0 : -1;
}

cEditChild *cPropSheetChild::GetRowEdit(int section, int row) const
{
    const auto *combo = FindEditor<cComboBoxChild>(section, row);
    return combo ? &combo->GetEdit() : FindEditor<cEditChild>(section, row);
}

bool cPropSheetChild::AddComboRowItem(int section, int row, int item, intptr_t userValue,
                                      std::u16string_view text, bool isSelected)
{
    auto *combo = FindEditor<cComboBoxChild>(section, row);
    return combo && combo->AddItem(item, text, userValue) && (!isSelected || combo->SelectItem(item));
}

bool cPropSheetChild::SelectComboRowItem(int section, int row, int item)
{
    auto *combo = FindEditor<cComboBoxChild>(section, row);
    return combo && combo->SelectItem(item);
}

int cPropSheetChild::GetComboRowSelection(int section, int row) const
{
    const auto *combo = FindEditor<cComboBoxChild>(section, row);
    return combo ? combo->GetSelectedId() : -1;
}

bool cPropSheetChild::SetRowUserData(int section, int row, intptr_t data)
{
    sSheetRow *found = FindRow(section, row);
    if (found)
        found->userData = data;
    return found != nullptr;
}

intptr_t cPropSheetChild::GetRowUserData(int section, int row) const
{
    const sSheetRow *found = FindRow(section, row);
    return found ? found->userData : 0;
}

bool cPropSheetChild::SetRowPicture(int section, int row, int pictureId)
{
    auto *value = FindEditor<cStaticElement>(section, row);
    if (!value)
        return false;
    value->SetPicture(pictures_ ? pictures_->Find(pictureId) : nullptr);
    Relayout(); // the row may be higher now
    return true;
}

// --- The layout

void cPropSheetChild::EndUpdate()
{
    isUpdating_ = false;
    if (needsLayout_)
        Relayout();
}

void cPropSheetChild::Relayout()
{
    needsLayout_ = isUpdating_;
    if (isUpdating_)
        return;
    int y = 0;
    for (const auto &[id, section] : sections_) {
        section->SetPlace({0, y, -1, section->GetHeight()}); // its labels need to know their width
        const int height = section->LayOut(style_);
        section->SetPlace({0, y, -1, height});
        MoveChildToEnd(*section); // Tab follows the numbers
        y += height;
    }
    SetContentHeight(y);
}

// --- What people do

bool cPropSheetChild::SelectRow(int section, int row, bool notify)
{
    const sSheetRow *found = FindRow(section, row);
    if (found)
        found->label->Select(notify);
    return found != nullptr;
}

bool cPropSheetChild::FocusRowEditor(int section, int row)
{
    if (cEditChild *edit = GetRowEdit(section, row))
        edit->RequestFocus();
    return HasRow(section, row);
}

bool cPropSheetChild::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyUp && key != platform::kKeyDown)
        return cScrollableElement::KeyDown(key, held);
    std::vector<cSelectableElement *> labels;
    for (const auto &[id, section] : sections_) {
        for (const auto &[number, row] : section->GetRows()) {
            if (row.label->IsVisibleInTree())
                labels.push_back(row.label);
        }
    }
    if (key == platform::kKeyUp)
        std::ranges::reverse(labels);
    const auto focused = std::ranges::find_if(labels, &cChildElement::HasFocus);
    if (focused == labels.end())
        return cScrollableElement::KeyDown(key, held);
    if (focused + 1 != labels.end())
        focused[1]->Select(true);
    return true;
}

bool cPropSheetChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    for (const auto &[sectionId, section] : sections_) {
        if (section == &origin && action.kind == cSectionChild::kNeedsLayout) {
            Relayout();
            return true;
        }
        for (const auto &[rowId, row] : section->GetRows()) {
            if (const std::optional<int> meaning = row.Translate(origin, action.kind))
                return PostAction(std::make_shared<cPropSheetAction>(*meaning, sectionId, rowId));
        }
    }
    return cScrollableElement::HandleAction(origin, action);
}

} // namespace tessaro
