/*
 * Lays out a row of buttons and reports which one was chosen. The buttons are kept by id, and that
 * order is also their order from left to right. Changes to the looks go through Dress, which
 * copies the bar's settings to a button, and then Layout, since they may alter widths. What does
 * not fit moves into a menu behind the overflow button; a choice there posts the same
 * cTbButtonAction as a press on the button itself, so the owner need not tell them apart.
 */
#include "gui/controls/bars/tool_bar_child.h"

#include "gui/controls/fields/popup_list.h"
#include "gui/draw/theme.h"

#include <algorithm>
#include <climits>
#include <ranges>

namespace tessaro {
namespace {

constexpr int kMenuHeight = 200; // at most

} // namespace

cToolBarChild::cToolBarChild()
    : overflowButton_(AddChild(std::make_unique<cButtonChild>())), textColour_(GetUiTheme().GetColour(kText)),
      frameColour_(GetUiTheme().GetColour(kFrame))
{
    SetRedrawsOnResize(true);
    overflowButton_.SetFrameStyle(cButtonChild::eFrame::Even);
    overflowButton_.SetPicture(GetUiTheme().GetPicture(kOverflowMark));
    overflowButton_.Hide();
}

// --- The buttons

bool cToolBarChild::SetButton(int id, std::u16string_view caption, int pictureId)
{
    // A button with neither caption nor picture is a request to remove it; the result is then
    // false if there was none.
    if (caption.empty() && pictureId < 0)
        return RemoveButton(id);
    const bool isNew = !buttons_.contains(id);
    if (isNew) {
        std::unique_ptr<cButtonChild> created = CreateButton();
        if (!created)
            return false;
        buttons_[id] = {&AddChild(std::move(created), ePin::Both), pictureId};
    }
    sButton &button = buttons_[id];
    // Repeating the same values costs no new layout.
    if (!isNew && button.pictureId == pictureId && button.element->GetText() == caption)
        return true;
    button.pictureId = pictureId;
    button.element->SetText(caption);
    Dress(button);
    // OnButtonCreated may refuse the new button, which is then taken out again. It sees the button
    // already dressed, but not yet placed.
    if (isNew && !OnButtonCreated(id, *button.element)) {
        RemoveButton(id);
        return false;
    }
    Layout();
    return true;
}

bool cToolBarChild::RemoveButton(int id)
{
    // Taken out of the map first, so that the map does not point to a removed child.
    const auto removed = buttons_.extract(id);
    if (!removed)
        return false;
    RemoveChild(*removed.mapped().element);
    Layout();
    return true;
}

void cToolBarChild::RemoveAllButtons()
{
    for (const auto &[id, button] : std::exchange(buttons_, {}))
        RemoveChild(*button.element);
    Layout();
}

cButtonChild *cToolBarChild::GetButton(int id) const
{
    const auto found = buttons_.find(id);
    return found == buttons_.end() ? nullptr : found->second.element;
}

bool cToolBarChild::ShowButton(int id, bool isShown)
{
    if (!buttons_.contains(id))
        return false;
    // Kept apart from the element's visibility, which Layout also turns off for buttons in the
    // menu. The check above matters because [] would add an entry without an element.
    buttons_[id].isHidden = !isShown;
    Layout();
    return true;
}

bool cToolBarChild::EnableButton(int id, bool isEnabled)
{
    cButtonChild *button = GetButton(id);
    if (button)
        button->Enable(isEnabled);
    return button != nullptr;
}

bool cToolBarChild::SetButtonHint(int id, std::u16string_view text)
{
    cButtonChild *button = GetButton(id);
    if (button)
        button->SetHint(text);
    return button != nullptr;
}

// --- The looks

void cToolBarChild::Dress(const sButton &button) const
{
    cButtonChild &element = *button.element;
    element.SetTransparent(IsTransparent());
    element.SetFocusOnClick(buttonsTakeFocus_);
    element.SetTabStop(buttonsTakeFocus_);
    element.SetFrameStyle(frame_);
    // Without a colour of its own the normal state follows the bar, which is why a new back colour
    // has to dress the buttons again.
    element.SetBackColour(normalBack_.value_or(GetBackColour()));
    element.SetTextColours(textColour_);
    element.SetStateTextColour(cButtonChild::eState::Normal, normalText_.value_or(textColour_));
    element.SetPictureLayout(pictureLayout_);
    element.SetCaptionAlignment(eAlign::Centre);
    element.SetFont(font_);
    for (const auto &[state, pictures] : pictures_)
        element.SetStatePicture(state, pictures ? pictures->Find(button.pictureId) : nullptr);
}

void cToolBarChild::DressAll()
{
    for (const auto &[id, button] : buttons_)
        Dress(button);
    overflowButton_.SetTransparent(IsTransparent());
    overflowButton_.SetFocusOnClick(buttonsTakeFocus_);
    overflowButton_.SetTabStop(buttonsTakeFocus_);
    Layout();
}

void cToolBarChild::SetStatePictureList(cButtonChild::eState state, const cPictureMap *pictures)
{
    // Only the pointer is kept, and it is read at each later dressing, so the list must live as
    // long as it is set here. Null leaves the state without pictures.
    pictures_[state] = pictures;
    DressAll();
}

void cToolBarChild::SetButtonTextColour(uint32_t colour)
{
    textColour_ = colour;
    DressAll();
}

void cToolBarChild::SetNormalColours(std::optional<uint32_t> text, std::optional<uint32_t> back)
{
    normalText_ = text;
    normalBack_ = back;
    DressAll();
}

void cToolBarChild::SetButtonFont(const cFont *font)
{
    font_ = font;
    DressAll();
}

void cToolBarChild::SetButtonFrameStyle(cButtonChild::eFrame frame)
{
    Change(frame_, frame);
    DressAll();
}

void cToolBarChild::SetPictureLayout(cButtonChild::ePictureLayout layout)
{
    pictureLayout_ = layout;
    DressAll();
}

void cToolBarChild::SetButtonsTakeFocus(bool on)
{
    buttonsTakeFocus_ = on;
    DressAll();
    // The focus may be on a button that can no longer have it, so the bar takes it over.
    if (!on && IsOnFocusPath())
        RequestFocus();
}

void cToolBarChild::SetBackColour(uint32_t colour)
{
    // The base goes first, because Dress reads the colour back from it.
    cChildElement::SetBackColour(colour);
    DressAll();
}

void cToolBarChild::SetTransparent(bool isTransparent)
{
    cChildElement::SetTransparent(isTransparent);
    DressAll();
}

void cToolBarChild::OnPaint(cCanvas &canvas)
{
    if (IsTransparent())
        return;
    // Without a frame the edge is drawn in the back colour and so disappears.
    const bool isFramed = frameColour_ && frame_ != cButtonChild::eFrame::Hidden;
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, GetBackColour(),
                    isFramed ? *frameColour_ : GetBackColour());
}

// --- The layout

void cToolBarChild::SetFixedButtonWidth(int width)
{
    fixedWidth_ = width;
    Layout();
}

void cToolBarChild::SetMinimumButtonWidth(int width)
{
    minimumWidth_ = width;
    Layout();
}

void cToolBarChild::SetOverflowMode(eOverflow mode)
{
    overflow_ = mode;
    Layout();
}

void cToolBarChild::SetLeadingCount(int count)
{
    // FindOverflow compares this with ids rather than counting buttons: 2 sets apart those with
    // ids below 2.
    leadingCount_ = std::max(count, 0);
    Layout();
}

int cToolBarChild::WidthOf(const sButton &button) const
{
    if (button.isHidden)
        return 0;
    // A fixed width overrides both the preferred and the minimum one; 0 or less turns it off.
    return fixedWidth_ > 0 ? fixedWidth_ : std::max(button.element->GetPreferredWidth(), minimumWidth_);
}

// Counts buttons in the menu as well, so the result does not depend on the present layout.
int cToolBarChild::GetTotalWidth() const
{
    int width = 0;
    for (const auto &[id, button] : buttons_)
        width += WidthOf(button);
    return width;
}

// The buttons that go into the menu.
std::optional<cToolBarChild::sIds> cToolBarChild::FindOverflow() const
{
    if (overflow_ == eOverflow::None || GetTotalWidth() <= GetWidth())
        return std::nullopt;
    // From here on the overflow button is sure to be needed, so its width is set aside first.
    int room = GetWidth() - overflowButton_.GetPreferredWidth();
    // Each call uses up room, so every button must be passed just once and in the order in which
    // it may claim a place.
    const auto overflows = [&](const auto &entry) { return (room -= WidthOf(entry.second)) < 0; };
    if (overflow_ == eOverflow::End) {
        // With a width of 100, an overflow button of 20 and buttons 1 to 4 of 30 each, room goes
        // 80, 50, 20, -10: button 3 and all after it go into the menu.
        const auto first = std::ranges::find_if(buttons_, overflows);
        return first == buttons_.end() ? std::nullopt : std::optional(sIds{first->first, INT_MAX});
    }
    const auto others = buttons_.lower_bound(leadingCount_);
    // The leading buttons stay even if they alone exceed the room. The copy of the lambda made
    // here still counts down the same room.
    std::for_each(buttons_.begin(), others, overflows);
    const auto backwards = std::ranges::subrange(others, buttons_.end()) | std::views::reverse;
    // The rest are served from the right end, so the gap opens in the middle. With the same sizes,
    // ids 0 to 3 and a leading count of 1, room goes 50, 20, -10: 1 and 2 go into the menu, 0 and
    // 3 stay.
    const auto last = std::ranges::find_if(backwards, overflows);
    return last == backwards.end() ? std::nullopt : std::optional(sIds{leadingCount_, last->first});
}

void cToolBarChild::Layout()
{
    int x = 0;
    const auto place = [&](cButtonChild &button, int width) {
        button.SetRect(sRect::At({x, 0}, {width, GetHeight()}));
        MoveChildToEnd(button); // Tab goes from left to right
        x += width;
    };
    const std::optional<sIds> overflow = FindOverflow();
    bool hasMenu = false;
    for (const auto &[id, button] : buttons_) {
        const bool isInMenu = overflow && id >= overflow->first && id <= overflow->last;
        // The overflow button takes the place of the first button in the menu, once only.
        if (isInMenu && !std::exchange(hasMenu, true))
            place(overflowButton_, overflowButton_.GetPreferredWidth());
        button.element->Show(!button.isHidden && !isInMenu);
        // Hidden buttons and those in the menu do not advance x, so no gaps remain.
        if (button.element->IsVisible())
            place(*button.element, WidthOf(button));
    }
    overflowButton_.Show(hasMenu);
}

// --- What people do

void cToolBarChild::OnMouseButton(sPoint /*at*/, platform::eMouseButton button, bool isDown,
                                  platform::sModifiers /*held*/)
{
    if (button == platform::eMouseButton::Left && isDown)
        PostActionKind(kBarPressed);
}

bool cToolBarChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind != kPressed)
        return cChildElement::HandleAction(origin, action);
    if (&origin == &overflowButton_) {
        ShowOverflowMenu();
        return true;
    }
    for (const auto &[id, button] : buttons_) {
        if (button.element == &origin)
            return PostAction(std::make_shared<cTbButtonAction>(id));
    }
    return cChildElement::HandleAction(origin, action);
}

void cToolBarChild::ShowOverflowMenu()
{
    // May be null, and the items then have no pictures.
    const cPictureMap *pictures = pictures_[cButtonChild::eState::Normal];
    cPopupItems items;
    for (const auto &[id, button] : buttons_) {
        // Takes what Layout removed for want of room, not what the owner has hidden; disabled
        // buttons are left out.
        if (!button.isHidden && !button.element->IsVisible() && button.element->IsEnabled())
            items[id] = {.text = button.element->GetText(),
                         .picture = pictures ? pictures->Find(button.pictureId) : nullptr,
                         .height = GetHeight()};
    }
    const sSize whole = cPopupMaster::Measure(items, font_);
    const int scrollBar = whole.height > kMenuHeight ? GetUiTheme().GetMetric(kScrollBarThickness) : 0;
    // A tenth wider than measured, plus the scroll bar when the height is cut: 150 wide and 300
    // high becomes 165 plus the bar, by 200.
    const sSize size{whole.width * 11 / 10 + scrollBar, std::min(whole.height, kMenuHeight)};
    const sPoint corner = overflowButton_.GetScreenPos();

    // The bar may be destroyed while the menu is open, so it is touched afterwards only if the
    // reference still holds.
    const cElementRef self(this);
    const int chosen = ShowPopupMenu(*this, items, sRect::At({corner.x, corner.y + GetHeight() + 1}, size),
                                     {.font = font_, .back = GetBackColour(), .text = textColour_});
    if (self && chosen >= 0)
        PostAction(std::make_shared<cTbButtonAction>(chosen));
}

} // namespace tessaro
