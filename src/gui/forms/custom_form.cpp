#include "gui/forms/custom_form.h"

#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kFormReady = 6; // an action of a form to itself

int WithinLimits(int length, int metric)
{
    return std::clamp(length, GetUiTheme().GetMinimum(metric), GetUiTheme().GetMaximum(metric));
}

} // namespace

cCustomForm::cCustomForm()
    : body_(AddChild(std::make_unique<cPanelChild>())),
      headerHeight_(GetUiTheme().GetMetric(kFormHeaderHeight)),
      footerHeight_(GetUiTheme().GetMetric(kFormFooterHeight))
{
    SetBackColour(GetUiTheme().GetColour(kFormFill));
    SetRedrawsOnResize(true);
    PlaceBody();
}

// --- The layout

void cCustomForm::BuildLayout()
{
    PlaceBody();
    PostDirectAction(std::make_shared<cChildAction>(kFormReady));
}

void cCustomForm::SetHeaderHeight(int height)
{
    Change(headerHeight_, WithinLimits(height, kFormHeaderHeight));
    PlaceBody();
}

void cCustomForm::SetFooterHeight(int height)
{
    Change(footerHeight_, WithinLimits(height, kFormFooterHeight));
    PlaceBody();
}

void cCustomForm::PlaceBody()
{
    const int margin = GetUiTheme().GetMetric(kFormSideMargin);
    body_.SetPlace({margin, headerHeight_, -(2 * margin + 1), -(headerHeight_ + footerHeight_ + 1)});
}

// The pictures stand on bands of plain colour, which show where they are smaller than the frame.
void cCustomForm::PaintFrame(cCanvas &canvas)
{
    const cWYTheme &theme = GetUiTheme();
    const int width = GetWidth();
    const int height = GetHeight();
    canvas.Fill({0, 0, width, headerHeight_}, theme.GetColour(kFormHeaderFill));
    canvas.Fill({0, headerHeight_, width, height - footerHeight_}, theme.GetColour(kFormSideFill));
    canvas.Fill({0, height - footerHeight_, width, height}, theme.GetColour(kFormFooterFill));

    enum ePiece { TopLeft, Top, TopRight, Left, Right, BottomLeft, Bottom, BottomRight };
    const auto size = [&](ePiece piece) { return theme.GetPictureInfo(kFormFrame + int{piece}).size; };
    const auto draw = [&](ePiece piece, const sRect &rect) {
        if (const cPictureRef picture = theme.GetPicture(kFormFrame + int{piece}))
            canvas.DrawPictureBlended(rect.Corner(), *picture, rect.Size());
    };
    const sRect topLeft = sRect::At({}, size(TopLeft));
    const sRect topRight = sRect::At({width - size(TopRight).width, 0}, size(TopRight));
    const sRect bottomLeft = sRect::At({0, height - size(BottomLeft).height}, size(BottomLeft));
    const sRect bottomRight{width - size(BottomRight).width, height - size(BottomRight).height, width,
                            height};
    draw(TopLeft, topLeft);
    draw(TopRight, topRight);
    draw(Top, {topLeft.right, 0, topRight.left, size(Top).height});
    draw(BottomLeft, bottomLeft);
    draw(BottomRight, bottomRight);
    draw(Left, {0, topLeft.bottom, size(Left).width, bottomLeft.top});
    draw(Right, {width - size(Right).width, topRight.bottom, width, bottomRight.top});
    draw(Bottom, {bottomLeft.right, height - size(Bottom).height, bottomRight.left, height});
}

// --- Ending it

bool cCustomForm::End(int result)
{
    EndModal(result);
    return true;
}

bool cCustomForm::IsEnterForFocused() const
{
    const cWindowHolder *window = GetWindow();
    const cChildElement *at = window ? window->GetFocused() : nullptr;
    while (at && at != this && !(at->ConsumesEnterKey() && at->IsEnabledInTree()))
        at = at->GetParent();
    return at && at != this;
}

bool cCustomForm::KeyDown(int key, platform::sModifiers held)
{
    const cElementRef self(this);
    if (held == platform::sModifiers{}) {
        if (key == platform::kKeyEnter && !IsEnterForFocused() && Accept())
            return true;
        if (key == platform::kKeyEscape && Cancel())
            return true;
    }
    return !self || cChildElement::KeyDown(key, held);
}

void cCustomForm::OnButton(int number)
{
    if (number == 1)
        Accept();
    else if (number == 2)
        Cancel();
}

bool cCustomForm::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == this && action.kind == kFormReady && OnFormReady())
        return true;
    return cChildElement::HandleAction(origin, action);
}

} // namespace tessaro
