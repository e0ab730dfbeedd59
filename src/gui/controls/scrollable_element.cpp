#include "gui/controls/scrollable_element.h"

#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

class cScrollCorner : public cChildElement {
    void OnPaint(cCanvas &canvas) override
    {
        cChildElement::OnPaint(canvas);
        if (const cPictureRef picture = GetUiTheme().GetPicture(kScrollCorner))
            canvas.StretchPictureBlended({0, 0, GetWidth(), GetHeight()}, *picture);
    }
};

// The position from which `length` shows the part, nearest to the present one.
int Reach(int position, int length, int start, int end)
{
    return std::min(std::max(position, end - length), start);
}

} // namespace

cScrollableElement::cScrollableElement()
    : horizontal_(AddChild(std::make_unique<cHScroll>(), {}, ePin::Both)),
      vertical_(AddChild(std::make_unique<cVScroll>(), {}, ePin::Both)),
      corner_(AddChild(std::make_unique<cScrollCorner>(), {}, ePin::Both))
{
    SetRedrawsOnResize(true);
    UpdateBars();
}

void cScrollableElement::SetContentSize(sSize size)
{
    if (content_ == size)
        return;
    content_ = size;
    UpdateBars();
    Invalidate();
}

void cScrollableElement::SetLineSteps(int horizontal, int vertical)
{
    horizontal_.SetLineStep(uint32_t(std::max(horizontal, 0)));
    vertical_.SetLineStep(uint32_t(std::max(vertical, 0)));
}

void cScrollableElement::SetFrameColour(uint32_t colour)
{
    SetBorderWidth(1);
    Change(frameColour_, colour);
    UpdateBars();
}

// A bar takes room, which may make the other one necessary.
void cScrollableElement::UpdateBars()
{
    const int thickness = GetUiTheme().GetMetric(kScrollBarThickness);
    const int border = GetBorderWidth();
    const sRect inside{border, border, GetWidth() - border, GetHeight() - border};
    const auto isTooLong = [](int content, int room) { return content > std::max(room, 0); };
    const int below = isTooLong(content_.width, inside.Width()) ? thickness : 0;
    const bool isDown = isTooLong(content_.height, inside.Height() - below);
    const bool isAcross = isTooLong(content_.width, inside.Width() - (isDown ? thickness : 0));
    bars_ = {isDown ? thickness : 0, isAcross ? thickness : 0};
    const int right = inside.right - bars_.width;
    const int bottom = inside.bottom - bars_.height;

    const auto update = [](cScrollBar &bar, bool isShown, const sRect &rect, int length, int room) {
        bar.Show(isShown);
        bar.SetRect(rect);
        bar.SetRange(uint64_t(isShown ? length - room : 0));
        bar.SetPageStep(uint32_t(std::max(room, 0)));
    };
    update(horizontal_, isAcross, {inside.left, bottom, right, inside.bottom}, content_.width,
           right - inside.left);
    update(vertical_, isDown, {right, inside.top, inside.right, bottom}, content_.height,
           bottom - inside.top);
    corner_.Show(isAcross && isDown);
    corner_.SetRect({right, bottom, inside.right, inside.bottom});
    position_ = {int(horizontal_.GetPosition()), int(vertical_.GetPosition())};
    LayOutChildren();
}

sSize cScrollableElement::GetClientSize() const
{
    const sSize size = cChildElement::GetClientSize();
    return {std::max(size.width - bars_.width, content_.width),
            std::max(size.height - bars_.height, content_.height)};
}

sRect cScrollableElement::GetClientRect() const
{
    return {0, 0, GetWidth() - bars_.width, GetHeight() - bars_.height};
}

// --- The position

sRect cScrollableElement::GetShownContent() const
{
    const sRect inside = GetInsideRect();
    const int border = GetBorderWidth();
    return sRect::At({inside.left - border + position_.x, inside.top - border + position_.y}, inside.Size());
}

void cScrollableElement::ScrollTo(sPoint position)
{
    horizontal_.SetPosition(uint64_t(std::max(position.x, 0)), false);
    vertical_.SetPosition(uint64_t(std::max(position.y, 0)), false);
    Change(position_, {int(horizontal_.GetPosition()), int(vertical_.GetPosition())});
}

bool cScrollableElement::ScrollIntoView(const sRect &part)
{
    const sPoint before = position_;
    const sRect shown = GetShownContent();
    ScrollTo({position_.x + Reach(shown.left, shown.Width(), part.left, part.right) - shown.left,
              position_.y + Reach(shown.top, shown.Height(), part.top, part.bottom) - shown.top});
    return position_ != before;
}

void cScrollableElement::ShowDescendant(const cChildElement &element)
{
    const cChildElement *child = &element;
    while (child->GetParent() != this)
        child = child->GetParent();
    sRect part = FindDescendantRect(element);
    const sRect shown = GetShownContent();
    if (child->IsPinnedAcross()) {
        part.left = shown.left;
        part.right = shown.right;
    }
    if (child->IsPinnedDown()) {
        part.top = shown.top;
        part.bottom = shown.bottom;
    }
    ScrollIntoView(part);
}

bool cScrollableElement::OnMouseWheel(sPoint /*at*/, bool isUp, int notches, platform::sModifiers held)
{
    cScrollBar &bar = held.control ? horizontal_ : vertical_;
    const uint64_t distance = uint64_t(notches) * bar.GetLineStep();
    if (isUp)
        bar.MoveBack(distance);
    else
        bar.MoveForward(distance);
    return true;
}

bool cScrollableElement::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &horizontal_ || &origin == &vertical_) {
        Change(position_, {int(horizontal_.GetPosition()), int(vertical_.GetPosition())});
        return true;
    }
    if (action.kind == kFocused && IsAncestorOf(origin))
        ShowDescendant(origin);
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
    if (const std::optional<cCanvas> part = canvas.CreateSubCanvas(inside)) {
        const sSize size{std::max(content_.width, shown.right), std::max(content_.height, shown.bottom)};
        if (std::optional<cCanvas> content =
                part->CreateSubCanvas(sRect::At({-shown.left, -shown.top}, size)))
            DrawContent(*content);
    }
}

} // namespace tessaro
