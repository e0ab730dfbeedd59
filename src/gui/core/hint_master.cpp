#include "gui/core/hint_master.h"

#include "gui/draw/fonts.h"
#include "gui/draw/text_layout.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kMarginX = 4;
constexpr int kMarginY = 2;
constexpr int kGap = 2; // to the element

} // namespace

cHintMaster::cHintMaster(std::u16string_view text, const sHintStyle &style)
    : textColour_(style.text.value_or(GetUiTheme().GetColour(kHintText))),
      frameColour_(style.frame.value_or(GetUiTheme().GetColour(kHintFrame))), lines_(SplitIntoLines(text))
{
    SetBackColour(style.back.value_or(GetUiTheme().GetColour(kHintFill)));
    for (const _guardchar<char16_t> &line : lines_) {
        const sSize size = CreateNormalFont()->Measure(line);
        line_ = {std::max(line_.width, size.width), std::max(line_.height, size.height)};
    }
}

sSize cHintMaster::GetPreferredSize() const
{
    if (line_.width == 0)
        return {};
    return {line_.width + 2 * kMarginX, line_.height * int(lines_.size()) + 2 * kMarginY};
}

void cHintMaster::OnPaint(cCanvas &canvas)
{
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, GetBackColour(), frameColour_);
    canvas.SetTextColours(textColour_);
    for (size_t i = 0; i < lines_.size(); ++i)
        canvas.DrawText({kMarginX, kMarginY + int(i) * line_.height}, lines_[i]);
}

std::unique_ptr<cWindowHolder> cHintMaster::ShowHint(const cChildElement &element, std::u16string_view text,
                                                     const sHintStyle &style)
{
    const cWindowHolder *window = element.GetWindow();
    if (!window)
        return nullptr;
    auto hint = std::make_unique<cHintMaster>(text, style);
    const sSize size = hint->GetPreferredSize();

    // On the side that was asked for, unless there is no room.
    const sRect screen = element.GetWorkArea();
    const sPoint corner = style.at.value_or(element.GetScreenPos());
    const int above = corner.y - size.height - kGap;
    const int below = style.at ? corner.y : corner.y + element.GetHeight() + kGap;
    const bool isAbove =
        style.place == eHintPlace::Above ? above >= screen.top : below + size.height > screen.bottom;
    const int left = style.at ? corner.x : corner.x + kGap;
    const int x = std::max(std::min(left, screen.right - size.width), screen.left);
    return cWindowHolder::Open(window->GetMaker(),
                               {.kind = platform::eWindowKind::Hint,
                                .owner = &window->GetHost(),
                                .position = sPoint{x, isAbove ? above : below},
                                .size = size},
                               std::move(hint));
}

} // namespace tessaro
