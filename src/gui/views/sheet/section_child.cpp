#include "gui/views/sheet/section_child.h"

#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/link_element.h"
#include "gui/controls/panels/splitter_child.h"
#include "gui/controls/selectable_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

#include <ranges>

namespace tessaro {
namespace {

enum eText { kHideHint, kExpandHint, kChangeHint };
enum ePane { kLabels, kValues };

constexpr int kToggleSize = 16;
constexpr int kButtonWidth = 19;

// The sheet's colour shows between the rows, but not behind their change buttons.
class cWTPanelChild : public cChildElement {
    void OnPaint(cCanvas &canvas) override
    {
        canvas.Fill({0, 0, GetWidth(), GetHeight()}, GetUiTheme().GetColour(kSheetFill));
    }
};

std::unique_ptr<cChildElement> MakeLabel(std::unique_ptr<cStaticElement> label, int textColour)
{
    const cWYTheme &theme = GetUiTheme();
    label->SetColours(theme.GetColour(textColour), theme.GetColour(kSheetRowFill),
                      theme.GetColour(kSheetRowFill));
    return label;
}

// Without a frame until the mouse or the focus come.
void Flatten(cEditChild &edit, int frameColour)
{
    const cWYTheme &theme = GetUiTheme();
    edit.SetStateColours(cEditChild::eState::Normal, theme.GetColour(kSheetRowFill),
                         theme.GetColour(kSheetText));
    edit.SetStateFrameColour(cEditChild::eState::Normal, theme.GetColour(frameColour));
}

std::unique_ptr<cChildElement> MakeEdit(bool isReadOnly, int frameColour)
{
    auto edit = std::make_unique<cEditChild>();
    Flatten(*edit, frameColour);
    edit->SetReadOnly(isReadOnly);
    if (isReadOnly) {
        for (const auto state : {cEditChild::eState::Focused, cEditChild::eState::Hovered})
            edit->SetStateFrameColour(state, GetUiTheme().GetColour(kEditFill + 1));
    }
    return edit;
}

std::unique_ptr<cChildElement> MakeCombo()
{
    auto combo = std::make_unique<cComboBoxChild>();
    combo->SetEditable(false);
    combo->SetMaxSize({}); // it fills its row, however many lines the label has
    Flatten(combo->GetEdit(), kSheetRowFill);
    return combo;
}

// Null for a type that does not exist.
std::unique_ptr<cChildElement> MakeEditor(eRowType type)
{
    switch (type) {
    case eRowType::Static:
    case eRowType::StaticWithButton:
        return MakeLabel(std::make_unique<cStaticElement>(), kSheetText);
    case eRowType::Link:
        return MakeLabel(std::make_unique<cLinkElement>(), kLinkText);
    case eRowType::Edit:
        return MakeEdit(false, kFill);
    case eRowType::ReadOnlyEditWithButton:
        return MakeEdit(true, kSheetRowFill);
    case eRowType::ReadOnlyEdit:
        return MakeEdit(true, kFill);
    case eRowType::Combo:
        return MakeCombo();
    }
    return nullptr;
}

std::unique_ptr<cButtonChild> MakeChangeButton()
{
    auto button = std::make_unique<cButtonChild>();
    button->SetTransparent(true);
    button->SetFrameStyle(cButtonChild::eFrame::Simple);
    button->SetPicture(GetUiTheme().GetPicture(kChangeMark));
    return button;
}

int HeightOf(const sSheetRow &row)
{
    const auto *value = dynamic_cast<const cStaticElement *>(row.editor);
    if (!value)
        return row.type == eRowType::Combo ? 19 : 18;
    const int height = value->GetPreferredSize().height;
    return (height > 0 ? height : row.label->GetPreferredSize().height) + 4;
}

// Answers the height that the label needs in that width; 0 when it stays in one line, as it does without one.
int Wrap(cStaticElement &label, int width)
{
    constexpr int kMargins = 6;
    const bool wraps = width > kMargins && label.GetPreferredSize().width > width;
    label.SetTextMode(wraps ? cStaticElement::eMode::Wrapped : cStaticElement::eMode::Cut);
    return wraps
               ? WrapText(*CreateNormalFont(), label.GetText(), width - kMargins, eAlign::Left).size.height +
                     4
               : 0;
}

std::vector<cChildElement *> ElementsOf(const sSheetRow &row)
{
    std::vector<cChildElement *> elements{row.label, row.editor};
    if (row.changeButton)
        elements.push_back(row.changeButton);
    return elements;
}

} // namespace

std::optional<int> sSheetRow::Translate(const cChildElement &origin, int kind) const
{
    const bool isEdit = dynamic_cast<const cEditChild *>(editor) != nullptr;
    const struct {
        const cChildElement *from;
        int kind;
        int meaning;
    } meanings[] = {
        {label, cSelectableElement::kSelected, cPropSheetChild::kRowSelected},
        {label, cSelectableElement::kActivated, cPropSheetChild::kRowActivated},
        {changeButton, kPressed, cPropSheetChild::kChangePressed},
        {type == eRowType::Link ? editor : nullptr, kPressed, cPropSheetChild::kLinkPressed},
        {type == eRowType::Combo ? editor : nullptr, cComboBoxChild::kChanged,
         cPropSheetChild::kComboChanged},
        {isEdit ? editor : nullptr, cEditChild::kEntered, cPropSheetChild::kEditEntered},
        {isEdit ? editor : nullptr, cEditChild::kFocusLost, cPropSheetChild::kEditLeft},
    };
    for (const auto &entry : meanings) {
        if (entry.from == &origin && entry.kind == kind)
            return entry.meaning;
    }
    return std::nullopt;
}

cSectionChild::cSectionChild()
    : header_(AddChild(std::make_unique<cStaticElement>())),
      toggle_(header_.AddChild(std::make_unique<cButtonChild>())),
      title_(header_.AddChild(std::make_unique<cStaticElement>())),
      splitter_(AddChild(std::make_unique<cSplitterChild>())),
      labels_(*splitter_.SetPane(kLabels, std::make_unique<cChildElement>(), 50)),
      values_(*splitter_.SetPane(kValues, std::make_unique<cWTPanelChild>(), 50))
{
    const cWYTheme &theme = GetUiTheme();
    const int height = theme.GetMetric(kSheetHeaderHeight);
    const int margin = (height - kToggleSize) / 2;
    header_.SetPlace({0, 0, -1, height});
    header_.SetFocusOnClick(true);
    toggle_.SetPlace({margin, margin, kToggleSize, kToggleSize});
    toggle_.SetCursorShape(platform::eCursor::Hand);
    toggle_.SetFrameStyle(cButtonChild::eFrame::Hidden);
    title_.SetPlace({height + 2, 1, -height - 4, -3});
    title_.SetFont(CreateBoldFont());
    labels_.SetBackColour(theme.GetColour(kSheetFill));
}

void cSectionChild::SetTitle(std::u16string_view title) { title_.SetText(title); }

void cSectionChild::SetLabelPercent(int percent)
{
    labelPercent_ = percent;
    DivideColumns();
}

bool cSectionChild::AddRow(int id, std::u16string_view label, std::u16string_view hint,
                           std::u16string_view value, eRowType type)
{
    std::unique_ptr<cChildElement> editor = MakeEditor(type);
    if (!editor || rows_.contains(id))
        return false;
    const bool hasButton = type == eRowType::StaticWithButton || type == eRowType::ReadOnlyEditWithButton;
    const sSheetRow &row =
        rows_[id] = {type, &labels_.AddChild(std::make_unique<cSelectableElement>(label)),
                     &values_.AddChild(std::move(editor)),
                     hasButton ? &values_.AddChild(MakeChangeButton()) : nullptr, _guardchar<char16_t>(hint)};
    const cWYTheme &theme = GetUiTheme();
    row.label->SetNormalColours(
        {theme.GetColour(kSheetText), theme.GetColour(kSheetRowFill), theme.GetColour(kSheetRowFill)});
    row.editor->SetText(value);

    // Tab follows the numbers.
    for (const auto &[number, later] : std::ranges::subrange(rows_.upper_bound(id), rows_.end())) {
        for (cChildElement *element : ElementsOf(later))
            element->GetParent()->MoveChildToEnd(*element);
    }
    return true;
}

bool cSectionChild::RemoveRow(int id)
{
    const auto removed = rows_.extract(id);
    if (!removed)
        return false;
    for (cChildElement *element : ElementsOf(removed.mapped()))
        element->GetParent()->RemoveChild(*element);
    return true;
}

int cSectionChild::LayOut(const cPropSheetChild::sStyle &style)
{
    DressHeader(style);
    const int top = style.hasHeaders ? header_.GetHeight() : 0;
    const int rows = isCollapsed_ ? 0 : LayOutRows(style);
    splitter_.Show(!isCollapsed_);
    splitter_.SetPlace({0, top, -1, rows});
    return top + rows;
}

void cSectionChild::DressHeader(const cPropSheetChild::sStyle &style)
{
    const cWYTheme &theme = GetUiTheme();
    header_.Show(style.hasHeaders);
    header_.SetColours(0, style.headerBack, style.headerFrame);
    title_.SetColours(style.headerText, style.headerBack, style.headerBack);
    toggle_.SetBackColour(style.headerBack);
    toggle_.SetPicture(theme.GetPicture(isCollapsed_ ? kSectionClosed : kSectionOpen));
    toggle_.SetHint(LangText(isCollapsed_ ? kExpandHint : kHideHint));
}

int cSectionChild::LayOutRows(const cPropSheetChild::sStyle &style)
{
    int y = 0;
    for (const auto &[id, row] : rows_) {
        const int height =
            std::max(HeightOf(row), Wrap(*row.label, style.wrapsLabels ? splitter_.GetPaneSize(kLabels) : 0));
        row.label->SetPlace({0, y, -1, height});
        row.label->SetHint(style.hasRowHints ? row.hint : std::u16string_view());
        row.label->SetFocusable(y == 0);
        row.editor->SetPlace({0, y, row.changeButton ? -kButtonWidth - 1 : -1, height});
        if (row.changeButton) {
            row.changeButton->SetPlace({-kButtonWidth - 1, y, kButtonWidth, height});
            row.changeButton->SetHint(LangText(kChangeHint));
        }
        y += height + 1;
    }
    return y;
}

// In another width the bar between the columns goes back to where it was at first, and labels wrap anew.
void cSectionChild::OnResized()
{
    if (std::exchange(dividedWidth_, GetWidth()) == GetWidth())
        return;
    DivideColumns();
    PostActionKind(kNeedsLayout);
}

void cSectionChild::DivideColumns()
{
    labels_.SetMinSize({GetWidth() / 10, 0});
    values_.SetMinSize({GetWidth() / 10, 0});
    splitter_.Relayout();
    splitter_.SetPaneSize(kLabels, GetWidth() * labelPercent_ / 100 - 3);
    splitter_.SetPaneSize(kValues, GetWidth() * (100 - labelPercent_) / 100 - 3);
}

// From a label that the arrows led to, Tab goes on to what can be changed in its row, or behind it.
bool cSectionChild::FocusNextTabStop(bool isForward)
{
    const auto isCurrent = [](const auto &row) { return row.second.label->HasFocus(); };
    const auto current = std::ranges::find_if(rows_, isCurrent);
    if (!isForward || current == rows_.end())
        return cChildElement::FocusNextTabStop(isForward);
    return std::any_of(current, rows_.end(), [](const auto &row) {
        return row.second.editor->FocusNextTabStop(true) ||
               (row.second.changeButton && row.second.changeButton->FocusNextTabStop(true));
    });
}

bool cSectionChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    const bool isToggled = &origin == &toggle_ && action.kind == kPressed;
    if (!isToggled && (&origin != &splitter_ || action.kind != cSplitterChild::kPanesChanged))
        return cChildElement::HandleAction(origin, action);
    isCollapsed_ = isCollapsed_ != isToggled;
    return PostActionKind(kNeedsLayout);
}

} // namespace tessaro
