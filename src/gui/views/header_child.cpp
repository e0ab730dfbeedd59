/*
 * Builds a list header out of a splitter whose panes are flat buttons, one for each column. The
 * splitter owns the buttons, while buttons_ maps column ids to them, both to change a column and
 * to tell which one was pressed. HandleAction turns such a press into a cColumnClickAction for the
 * owner and leaves the rest to the splitter.
 */
#include "gui/views/header_child.h"

#include "gui/draw/theme.h"

namespace tessaro {
namespace {

std::unique_ptr<cButtonChild> MakeButton()
{
    auto button = std::make_unique<cButtonChild>();
    button->SetFrameStyle(cButtonChild::eFrame::Hidden);
    button->SetFocusOnClick(false);
    button->SetBackColour(GetUiTheme().GetColour(kFormFill));
    return button;
}

} // namespace

cHeaderChild::cHeaderChild()
{
    const int height = GetUiTheme().GetMetric(kListHeaderHeight);
    SetMinSize({1, height});
    SetMaxSize({0, height});
    SetFocusOnClick(false);
    SetProportional(false);
    SetColours(GetUiTheme().GetColour(kFrame), GetUiTheme().GetColour(kFormFill));

    std::unique_ptr<cButtonChild> filler = MakeButton();
    // The filler looks like a column but cannot be pressed.
    filler->Disable();
    // The plain pointer has to be taken before the button is moved away on the next line.
    filler_ = filler.get();
    SetFiller(0, std::move(filler));
}

bool cHeaderChild::SetColumn(int id, std::optional<std::u16string_view> title, int width, eAlign align)
{
    cButtonChild *button = GetColumnButton(id);
    if (button)
        SetPaneSize(id, width);
    else
        button = SetPane(id, MakeButton(), width);
    // The splitter may refuse the pane. The map is written after this check, so it holds no null
    // buttons.
    if (!button)
        return false;
    buttons_[id] = button;
    if (title)
        button->SetText(*title);
    button->SetCaptionAlignment(align);
    return true;
}

int cHeaderChild::GetColumnWidth(int id) const
{
    const cButtonChild *button = GetColumnButton(id);
    return button ? button->GetWidth() : 0;
}

cButtonChild *cHeaderChild::GetColumnButton(int id) const
{
    const auto found = buttons_.find(id);
    return found == buttons_.end() ? nullptr : found->second;
}

bool cHeaderChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    for (const auto &[id, button] : buttons_) {
        // The button is known by its address. The filler is not in the map, so its actions go on
        // to the splitter.
        if (button == &origin && action.kind == kPressed) {
            PostAction(std::make_shared<cColumnClickAction>(id));
            return true;
        }
    }
    return cSplitterChild::HandleAction(origin, action);
}

} // namespace tessaro
