/*
 * The two scroll bars hold the position, and position_ is a copy of it that FollowBars takes over.
 * Sizes, steps and the frame lead to UpdateScrollBars, which decides which bars show, gives them
 * their ranges and then calls FollowBars. ScrollTo writes to the bars and calls it too, and
 * HandleAction does so when a bar reports a change. OnScrolled therefore comes from one place,
 * after position_ is up to date. Painting moves a canvas by that position so that DrawContent can
 * work in coordinates of the content.
 */
#include "gui/controls/panels/scrollable_element.h"

#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

// Fills the square between the ends of the two bars. Without a picture in the theme the plain
// background remains.
class cScrollCorner : public cChildElement {
    void OnPaint(cCanvas &canvas) override
    {
        cChildElement::OnPaint(canvas);
        if (const cPictureRef picture = GetUiTheme().GetPicture(kScrollCorner))
            canvas.DrawPictureBlended({}, *picture, GetSize());
    }
};

// The position from which `length` shows the part, nearest to the present one.
int Reach(int position, int length, int start, int end)
{
    // The start is applied last and wins when the part is too long: for position 0, length 100 and
    // a part from 50 to 250 the end asks for 150, but the result is 50.
    return std::min(std::max(position, end - length), start);
}

} // namespace

// The bars and the corner are pinned in both directions because they are children like the content
// and must not scroll away with it. The element owns them; the members only refer to them.
cScrollableElement::cScrollableElement()
    : horizontal_(AddChild(std::make_unique<cHScroll>(), ePin::Both)),
      vertical_(AddChild(std::make_unique<cVScroll>(), ePin::Both)),
      corner_(AddChild(std::make_unique<cScrollCorner>(), ePin::Both))
{
    horizontal_.SetFocusOnClick(false);
    vertical_.SetFocusOnClick(false);
    corner_.SetFocusOnClick(false);
    SetRedrawsOnResize(true);
    // Replaces the range of 100 that a new bar has by 0 and hides the bars, as there is no content
    // yet.
    UpdateScrollBars();
}

void cScrollableElement::SetContentWidth(int width)
{
    // A negative width is ignored and the old one stays.
    if (width < 0 || width == content_.width)
        return;
    Change(content_.width, width);
    UpdateScrollBars();
}

void cScrollableElement::SetContentHeight(int height)
{
    if (height < 0 || height == content_.height)
        return;
    Change(content_.height, height);
    UpdateScrollBars();
}

void cScrollableElement::SetPageSteps(int horizontal, int vertical)
{
    // Kept here and not just in the bars, because a step of 0 stands for the room, which has to be
    // worked out again after each resize.
    pageSteps_ = {horizontal, vertical};
    UpdateScrollBars();
}

void cScrollableElement::SetLineSteps(int horizontal, int vertical)
{
    // A negative step becomes 0, which the bar ignores, so its old step stays. Cast directly, -1
    // would be a step of over four billion.
    horizontal_.SetLineStep(uint32_t(std::max(horizontal, 0)));
    vertical_.SetLineStep(uint32_t(std::max(vertical, 0)));
}

void cScrollableElement::SetFrameColour(uint32_t colour)
{
    // The border comes first, since UpdateScrollBars reads it to place the bars inside the frame.
    SetBorderWidth(1);
    Change(frameColour_, colour);
    UpdateScrollBars();
}

// A bar takes room, which may make the other one necessary.
void cScrollableElement::UpdateScrollBars()
{
    const int thickness = GetUiTheme().GetMetric(kScrollBarThickness);
    const int border = GetBorderWidth();
    const sRect inside{border, border, GetWidth() - border, GetHeight() - border};
    // Room is negative when the element is smaller than a bar is thick. Counting it as 0 keeps
    // empty content from asking for a bar.
    const auto isTooLong = [](int content, int room) { return content > std::max(room, 0); };
    // Three tests settle how the bars depend on each other. With 200 by 100 units, bars 16 thick
    // and content of 190 by 120, the width fits at first, the height does not, and the 184 units
    // then left are too few for the width, so both bars show.
    const int below = isTooLong(content_.width, GetWidth()) ? thickness : 0;
    const bool isDown = isTooLong(content_.height, GetHeight() - below);
    const bool isAcross = isTooLong(content_.width, GetWidth() - (isDown ? thickness : 0));
    // Has to be set before GetClientRect is asked below, which subtracts it.
    bars_ = {isDown ? thickness : 0, isAcross ? thickness : 0};
    const int right = inside.right - bars_.width;
    const int bottom = inside.bottom - bars_.height;

    const auto update = [](cScrollBar &bar, bool isShown, const sRect &rect, int length, int room, int page) {
        bar.Show(isShown);
        bar.SetRect(rect);
        // The range is what does not fit: content of 300 in a room of 184 gives 116, where its
        // last unit touches the edge. A hidden bar gets 0, which takes the position back to the
        // start.
        bar.SetRange(uint64_t(isShown ? length - room : 0));
        bar.SetPageStep(uint32_t(page > 0 ? page : std::max(room, 0)));
    };
    // Named with its class so that an override in a derived class does not change the ranges.
    const sSize room = cScrollableElement::GetClientRect().Size(); // with what is pinned above the content
    update(horizontal_, isAcross, {inside.left, bottom, right, inside.bottom}, content_.width, room.width,
           pageSteps_.width);
    update(vertical_, isDown, {right, inside.top, inside.right, bottom}, content_.height, room.height,
           pageSteps_.height);
    corner_.Show(isAcross && isDown);
    corner_.SetRect({right, bottom, inside.right, inside.bottom});
    LayOutChildren();
    // Comes last because a smaller range may have pulled a bar's position back.
    FollowBars();
}

sSize cScrollableElement::GetClientSize() const
{
    const sSize size = GetClientRect().Size();
    // At least what shows, so that children can use the whole area when the content is smaller.
    return {std::max(size.width, content_.width), std::max(size.height, content_.height)};
}

sRect cScrollableElement::GetClientRect() const
{
    return {0, 0, GetWidth() - bars_.width, GetHeight() - bars_.height};
}

// --- The position

sRect cScrollableElement::GetShownContent() const
{
    // In coordinates of the content: with an inside that begins at 1 and a position of 40, the
    // shown part begins at 41.
    const sRect inside = GetInsideRect();
    return sRect::At({inside.left + position_.x, inside.top + position_.y}, inside.Size());
}

void cScrollableElement::FollowBars()
{
    const sPoint position{int(horizontal_.GetPosition()), int(vertical_.GetPosition())};
    // Without a move OnScrolled is not called, so this may be called at any time.
    if (position == position_)
        return;
    Change(position_, position);
    OnScrolled();
}

void cScrollableElement::ScrollTo(sPoint position)
{
    // A negative position would turn into a huge one in the cast and lead to the far end. The bars
    // limit the other side. Both are set before FollowBars looks, so a diagonal move calls
    // OnScrolled once.
    horizontal_.SetPosition(uint64_t(std::max(position.x, 0)), false);
    vertical_.SetPosition(uint64_t(std::max(position.y, 0)), false);
    FollowBars();
}

bool cScrollableElement::ScrollRectIntoView(const sRect &part, sScrollLocks locks)
{
    const sPoint before = position_;
    const sRect shown = GetShownContent();
    const int dx = Reach(shown.left, shown.Width(), part.left, part.right) - shown.left;
    const int dy = Reach(shown.top, shown.Height(), part.top, part.bottom) - shown.top;
    ScrollTo({position_.x + (locks.horizontal ? 0 : dx), position_.y + (locks.vertical ? 0 : dy)});
    // Compared after the bars have limited the move, so a wish that they cut down to nothing gives
    // false.
    return position_ != before;
}

void cScrollableElement::EnsureChildVisible(const cChildElement &element, sScrollLocks locks)
{
    // Climbs to the direct child that holds the element, since its pins decide whether scrolling
    // moves the element at all. For an element that is not inside this one the climb ends at null
    // and nothing happens.
    const cChildElement *child = &element;
    while (child && child->GetParent() != this)
        child = child->GetParent();
    if (child)
        ScrollRectIntoView(FindDescendantRect(element), {locks.horizontal || child->IsPinnedAcross(),
                                                         locks.vertical || child->IsPinnedDown()});
}

bool cScrollableElement::OnMouseWheel(sPoint /*at*/, bool isUp, int notches, platform::sModifiers held)
{
    const auto lines = uint32_t(notches);
    if (held.control)
        isUp ? horizontal_.LineLeft(lines) : horizontal_.LineRight(lines);
    else
        isUp ? vertical_.LineUp(lines) : vertical_.LineDown(lines);
    return true;
}

bool cScrollableElement::OnKeyDown(int key, platform::sModifiers held)
{
    if (key == platform::kKeyLeft || key == platform::kKeyRight)
        return horizontal_.OnKeyDown(key, held);
    return vertical_.OnKeyDown(key, held);
}

// A click on a bar leaves the focus where it is inside.
void cScrollableElement::FocusAtPoint(sPoint at, platform::sModifiers held)
{
    if (!IsOnFocusPath() || GetInsideRect().Contains(at))
        cChildElement::FocusAtPoint(at, held);
}

bool cScrollableElement::HandleAction(cChildElement &origin, cChildAction &action)
{
    // The position is read from the bars, not from the action, and the action ends here. Others go
    // on to the base class, even after they have scrolled something into view.
    if (&origin == &horizontal_ || &origin == &vertical_) {
        FollowBars();
        return true;
    }
    if (action.kind == kFocused && IsAncestorOf(origin))
        EnsureChildVisible(origin);
    return cChildElement::HandleAction(origin, action);
}

// --- The looks

void cScrollableElement::OnPaint(cCanvas &canvas)
{
    const sRect whole{0, 0, GetWidth(), GetHeight()};
    if (frameColour_)
        canvas.DrawRect(whole, GetBackColour(), *frameColour_);
    else
        cChildElement::OnPaint(canvas);

    const sRect inside = GetInsideRect();
    const sRect shown = GetShownContent();
    // The first canvas keeps the content off the frame and the bars, the second moves the origin.
    // With an inside from 1 and a position of 40 it begins at -41, so unit 41 of the content lands
    // just inside the frame.
    if (const std::optional<cCanvas> part = canvas.CreateSubCanvas(inside)) {
        // Reaches at least to the end of the shown part, so that DrawContent can draw there when
        // the content is smaller.
        const sSize size{std::max(content_.width, shown.right), std::max(content_.height, shown.bottom)};
        if (std::optional<cCanvas> content =
                part->CreateSubCanvas(sRect::At({-shown.left, -shown.top}, size)))
            DrawContent(*content);
    }
}

} // namespace tessaro
