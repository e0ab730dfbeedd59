#include "gui/controls/fields/popup_list.h"

#include "gui/controls/buttons/button_child.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kSeparator = 3; // high, with the line in its middle

class cPopupSplitter : public cChildElement {
public:
    explicit cPopupSplitter(uint32_t line) : line_(line) {}

private:
    void OnPaint(cCanvas &canvas) override
    {
        constexpr int kMargin = 5;
        cChildElement::OnPaint(canvas);
        canvas.DrawLine({kMargin, 1}, {GetWidth() - kMargin, 1}, line_);
    }

    const uint32_t line_;
};

bool IsShown(const sPopupItem &item) { return !item.text.empty() || item.picture; }

int HeightOf(const sPopupItem &item, const cFont *font)
{
    const int picture = item.picture ? item.picture->GetHeight() : 0;
    const int letters = (font ? font : CreateNormalFont())->Height();
    return item.height > 0 ? item.height : std::max(letters, picture) + 7;
}

void SetLook(cButtonChild &button, cButtonChild::eState state, const sPopupLook &look)
{
    if (look.face)
        button.SetStatePictureRef(state, look.face);
    if (look.frame)
        button.SetStateColourPair(state, *look.frame, *look.frame);
}

std::unique_ptr<cButtonChild> MakeButton(const sPopupItem &item, const sPopupStyle &style)
{
    using eState = cButtonChild::eState;
    auto button = std::make_unique<cButtonChild>(item.text);
    button->SetFrameStyle(style.normal.face ? cButtonChild::eFrame::Simple : cButtonChild::eFrame::Hidden);
    button->SetFont(style.font);
    button->SetPicture(item.picture);
    button->SetHint(item.hint);
    if (style.back)
        button->SetBackColour(*style.back);
    if (style.text)
        button->SetTextColours(*style.text);
    SetLook(*button, eState::Normal, style.normal);
    for (const eState state : {eState::Focused, eState::Hovered, eState::Pressed})
        SetLook(*button, state, style.hovered);
    SetLook(*button, eState::Pressed, style.pressed);
    return button;
}

// On the side of the point that has room for it, or more room; with the frame.
sRect PlaceOnScreen(const sRect &wanted, const sRect &screen)
{
    const int height = wanted.Height() + 2;
    const int below = screen.bottom - wanted.top;
    const int above = wanted.top - screen.top;
    const bool isAbove = height > below && above > below;
    const sSize size{wanted.Width(), std::min(height, isAbove ? above : below)};
    const int x = std::max(std::min(wanted.left, screen.right - size.width), screen.left);
    return sRect::At({x, isAbove ? wanted.top - size.height : wanted.top}, size);
}

} // namespace

sPopupLook sPopupLook::Solid(uint32_t colour)
{
    return {std::make_shared<const cPicture>(sSize{1, 1}, 0xFF000000 | WithRedAndBlueSwapped(colour)),
            colour};
}

sSize cPopupMaster::Measure(const cPopupItems &items, const cFont *font)
{
    sSize size;
    cButtonChild button;
    button.SetFont(font);
    for (const auto &[id, item] : items) {
        if (!IsShown(item))
            continue;
        button.SetText(item.text);
        button.SetPicture(item.picture);
        size.width = std::max(size.width, button.GetPreferredWidth() + 2);
        size.height += HeightOf(item, font) + (item.hasSeparator ? kSeparator : 0);
    }
    return size;
}

cPopupMaster::cPopupMaster(const cPopupItems &items, const sPopupStyle &style)
{
    const cWYTheme &theme = GetUiTheme();
    const uint32_t back = style.back.value_or(theme.GetColour(kFill));
    const uint32_t text = style.text.value_or(theme.GetColour(kText));
    SetBackColour(back);
    SetFrameColour(style.frame.value_or(theme.GetColour(kFrame)));

    int y = 1; // below the frame
    for (const auto &[id, item] : items) {
        if (!IsShown(item))
            continue;
        if (item.hasSeparator) {
            auto splitter = std::make_unique<cPopupSplitter>(platform::Blended(back, text, 100));
            splitter->SetBackColour(back);
            AddAnchoredChild(std::move(splitter), {1, y, -3, kSeparator});
            y += kSeparator;
        }
        const int height = HeightOf(item, style.font);
        cButtonChild &added = AddAnchoredChild(MakeButton(item, style), {1, y, -3, height});
        y += height;
        buttons_[&added] = id;
        if (id == style.selected)
            added.RequestFocus();
    }
    SetContentHeight(y + 1);
    if (!buttons_.empty())
        SetLineSteps(0, std::max((y - 1) / int(buttons_.size()), 1));
}

// A page is as many whole items as show.
void cPopupMaster::OnResized()
{
    const int line = std::max(int(GetVerticalBar().GetLineStep()), 1);
    SetPageSteps(0, GetHeight() / line * line);
}

// The popup has all of the mouse, so a press anywhere else comes here too.
void cPopupMaster::OnMouseButton(sPoint at, platform::eMouseButton /*button*/, bool isDown,
                                 platform::sModifiers /*held*/)
{
    if (isDown && !sRect::At({}, GetSize()).Contains(at))
        EndModal(-1);
}

bool cPopupMaster::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEscape)
        return FocusItemForKey(key) || cScrollableElement::KeyDown(key, held);
    EndModal(-1);
    return true;
}

// Keys that scroll take the focus along, or Enter would choose an item that no longer shows.
bool cPopupMaster::FocusItemForKey(int key)
{
    std::vector<cChildElement *> items;
    for (const auto &child : GetChildren()) {
        if (buttons_.contains(child.get()))
            items.push_back(child.get());
    }
    if (items.empty())
        return false;
    const auto last = std::ssize(items) - 1;
    const auto found = std::ranges::find_if(items, &cChildElement::HasFocus);
    const auto focused = found == items.end() ? 0 : found - items.begin();
    const auto page = std::max<ptrdiff_t>(GetHeight() / items.front()->GetHeight() - 1, 1);
    ptrdiff_t next = 0;
    if (key == platform::kKeyEnd)
        next = last;
    else if (key == platform::kKeyPageUp)
        next = std::max<ptrdiff_t>(focused - page, 0);
    else if (key == platform::kKeyPageDown)
        next = std::min(focused + page, last);
    else if (key != platform::kKeyHome)
        return false;
    items[size_t(next)]->RequestFocus();
    return true;
}

bool cPopupMaster::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto chosen = buttons_.find(&origin);
    if (chosen == buttons_.end() || action.kind != kPressed)
        return cScrollableElement::HandleAction(origin, action);
    EndModal(chosen->second);
    return true;
}

int ShowPopupMenu(cChildElement &owner, const cPopupItems &items, const sRect &place,
                  const sPopupStyle &style)
{
    if (place.IsEmpty())
        return -1;
    return owner.RunModalFormAt(PlaceOnScreen(place, owner.GetWorkArea()),
                                std::make_unique<cPopupMaster>(items, style));
}

int ShowPopupMenuAt(cChildElement &owner, const cPopupItems &items, sPoint at, const sPopupStyle &style)
{
    const sSize whole = cPopupMaster::Measure(items, style.font);
    sSize size = whole;
    if (style.maximumHeight > 0)
        size.height = std::min(size.height, style.maximumHeight - 2);
    if (PlaceOnScreen(sRect::At(at, size), owner.GetWorkArea()).Height() < whole.height + 2)
        size.width += GetUiTheme().GetMetric(kScrollBarThickness);
    size.width = std::max(size.width, style.minimumWidth);
    return ShowPopupMenu(owner, items, sRect::At(at, size), style);
}

int ShowPopupMenuList(cChildElement &owner, const cPopupItems &items, sPoint at, const sPopupStyle &style)
{
    return ShowPopupMenuAt(owner, items, at, style);
}

} // namespace tessaro
