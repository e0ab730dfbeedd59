#include "gui/forms/custom_form.h"

#include "gui/controls/bars/tool_bar_child.h"
#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"
#include "gui/forms/message_form.h"

#include <algorithm>

namespace tessaro {
namespace {

using eButtons = cMessageForm::eButtons;
using eIcon = cMessageForm::eIcon;
using eTitle = cMessageForm::eTitle;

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

cToolBarChild &cCustomForm::AddBar(std::span<const sButton> buttons)
{
    cToolBarChild &bar = AddChild(std::make_unique<cToolBarChild>());
    bar.SetTransparent(true);
    bar.SetStatePictureList(cButtonChild::eState::Normal, &GetUiTheme().GetPictures());
    int number = 0;
    for (const sButton &button : buttons)
        bar.SetButton(++number, button.caption, button.picture);
    return bar;
}

cToolBarChild &cCustomForm::AddButtonBar(std::span<const sButton> buttons)
{
    const cWYTheme &theme = GetUiTheme();
    cToolBarChild &bar = AddBar(buttons);
    const int width = bar.GetTotalWidth();
    const int height = theme.GetMetric(kButtonBarHeight);
    bar.SetPlace({-(theme.GetMetric(kButtonBarRight) + width),
                  -(theme.GetMetric(kButtonBarBelow) + 1 + height), width, height});
    buttonBar_ = &bar;
    return bar;
}

cToolBarChild &cCustomForm::AddTopBar(std::span<const sButton> buttons)
{
    const cWYTheme &theme = GetUiTheme();
    cToolBarChild &bar = AddBar(buttons);
    const int left = theme.GetMetric(kTopBarLeft);
    bar.SetPlace({left, theme.GetMetric(kTopBarTop), -(2 * left + 1), theme.GetMetric(kTopBarHeight)});
    return bar;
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
    if (&origin == buttonBar_ && action.kind == cToolBarChild::kButtonPressed) {
        OnButton(static_cast<cToolBarChild::cTbButtonAction &>(action).id);
        return true;
    }
    if (&origin == this && action.kind == kFormReady && OnFormReady())
        return true;
    return cChildElement::HandleAction(origin, action);
}

// --- Messages

void cCustomForm::ShowInformation(cChildElement &owner, std::u16string_view text, std::u16string_view title)
{
    cMessageForm::ShowMessage(owner, text, title, eTitle::Information, eIcon::Information, eButtons::Ok);
}

void cCustomForm::ShowWarning(cChildElement &owner, std::u16string_view text, std::u16string_view title)
{
    cMessageForm::ShowMessage(owner, text, title, eTitle::Warning, eIcon::Warning, eButtons::Ok);
}

void cCustomForm::ShowError(cChildElement &owner, std::u16string_view text, std::u16string_view title)
{
    cMessageForm::ShowMessage(owner, text, title, eTitle::Error, eIcon::Error, eButtons::Ok);
}

bool cCustomForm::AskConfirm(cChildElement &owner, std::u16string_view text, std::u16string_view title)
{
    return cMessageForm::ShowMessage(owner, text, title, eTitle::Confirm, eIcon::Question, eButtons::YesNo) ==
           1;
}

bool cCustomForm::AskConfirmWarning(cChildElement &owner, std::u16string_view text, std::u16string_view title)
{
    return cMessageForm::ShowMessage(owner, text, title, eTitle::Confirm, eIcon::Warning, eButtons::YesNo) ==
           1;
}

} // namespace tessaro
