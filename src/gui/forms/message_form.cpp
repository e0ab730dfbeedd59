/*
 * Shows a text in a modal window and returns how it was ended. ShowMessage makes the form, has
 * FitInto cut the lines to the screen and reckon the size, and only then runs it; OnInit later
 * places the lines that are left. FitInto and OnInit share one layout, so the room that one counts
 * and the places that the other gives must change together.
 */
#include "gui/forms/message_form.h"

#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText { kOk, kYes, kNo };

constexpr int kIconRoom = 37;
constexpr int kIconHeight = 29;
constexpr int kMargins = 30;      // beside the widest line
constexpr int kLeastWidth = 240;  // for the buttons and the title
constexpr int kEmptyHeight = 105; // without a text
constexpr int kLeastHeight = 115; // with the heading alone
constexpr double kLineStep = 1.5; // in heights of a line

int LineHeight() { return std::max(CreateNormalFont()->Height(), CreateBoldFont()->Height()); }

} // namespace

int cMessageForm::ShowMessage(cChildElement &owner, std::u16string_view text, std::u16string_view title,
                              eTitle usualTitle, eIcon icon, eButtons buttons)
{
    auto form = std::make_unique<cMessageForm>(text, icon, buttons);
    const sSize size = form->FitInto(owner.GetMaxClientSize());
    if (title.empty())
        title = form->LangTextOf(owner, int(usualTitle));
    return owner.RunModalForm(title, size, std::move(form));
}

cMessageForm::cMessageForm(std::u16string_view text, eIcon icon, eButtons buttons)
    : lines_(SplitIntoLines(text)), icon_(icon), buttons_(buttons)
{
}

sSize cMessageForm::FitInto(sSize room)
{
    if (lines_.empty())
        return {kLeastWidth, kEmptyHeight};
    const double step = kLineStep * LineHeight();
    const size_t most = 1 + size_t(std::max(room.height - kLeastHeight, 0) / step);
    if (lines_.size() > most) {
        lines_.resize(most);
        lines_.back() += u"...";
    }
    // Only the heading stands beside the picture and needs kIconRoom. Measuring comes after the
    // cut, so that the dots count too.
    int widest = kIconRoom + CreateBoldFont()->Measure(lines_.front()).width;
    for (const _guardchar<char16_t> &line : std::span(lines_).subspan(1))
        widest = std::max(widest, CreateNormalFont()->Measure(line).width);
    return {std::max(std::min(widest + kMargins, room.width), kLeastWidth),
            kLeastHeight + int(step * double(lines_.size() - 1))};
}

void cMessageForm::OnInit()
{
    cCustomForm::OnInit();
    const auto add = [&](std::u16string_view text, const sPlace &place) -> cStaticElement & {
        cStaticElement &label = GetBody().AddAnchoredChild(std::make_unique<cStaticElement>(text), place);
        label.SetTransparent(true);
        return label;
    };
    // The theme's pictures must follow one another in the order of eIcon.
    add({}, {5, 0, 33, kIconHeight}).SetPicture(GetUiTheme().GetPicture(kInformationPicture + int(icon_)));
    const int height = LineHeight();
    if (!lines_.empty()) {
        cStaticElement &heading =
            add(lines_.front(), {5 + kIconRoom, (kIconHeight - height) / 2, -48, height + 2});
        heading.SetFont(CreateBoldFont());
        heading.SetTextColourValue(GetUiTheme().GetColour(kMessageHeading));
    }
    for (size_t i = 1; i < lines_.size(); ++i)
        add(lines_[i], {5, 42 + int(i - 1) * int(kLineStep * height), -11, height + 2});

    cToolBarChild &bar = buttons_ == eButtons::Ok
                             ? AddButtonBar({{LangText(kOk), kOkPicture}})
                             : AddButtonBar({{LangText(kYes), kOkPicture}, {LangText(kNo), kCancelPicture}});
    // Buttons count from 1 in the order given above, so 2 is No.
    bar.GetButton(buttons_ == eButtons::YesNoWithNoFocused ? 2 : 1)->RequestFocus();
}

} // namespace tessaro
