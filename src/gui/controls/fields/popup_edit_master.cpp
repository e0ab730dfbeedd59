#include "gui/controls/fields/popup_edit_master.h"

#include "gui/controls/number_text.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

constexpr int kDismissed = 0;
constexpr int kAccepted = 1;

} // namespace

bool cPopupEditMaster::Show(cChildElement &form, sPoint at, int width, _guardchar<char16_t> &text,
                            uint32_t back)
{
    return width > 0 &&
           form.RunModalFormAt(sRect::At(at, {width + 35, 20}),
                               std::make_unique<cPopupEditMaster>(width, text, back)) == kAccepted;
}

bool cPopupEditMaster::EditNumber(cChildElement &form, sPoint at, int64_t &value, int64_t minimum,
                                  int64_t maximum, uint32_t back)
{
    if (minimum >= maximum || value < minimum || value > maximum)
        return false;
    constexpr int kAroundText = 8;
    _guardchar<char16_t> text = NumberText(value);
    if (!Show(form, at, CreateNormalFont()->Measure(NumberText(maximum)).width + kAroundText, text, back))
        return false;
    value = NumberOfText(text);
    return true;
}

cPopupEditMaster::cPopupEditMaster(int width, _guardchar<char16_t> &text, uint32_t back)
    : text_(text), edit_(AddAnchoredChild(std::make_unique<cEditChild>(text), {3, 2, width, 16})),
      button_(AddAnchoredChild(std::make_unique<cButtonChild>(), {width + 6, 1, 28, 18}))
{
    SetBackColour(back);
    button_.SetBackColour(back);
    button_.SetFrameStyle(cButtonChild::eFrame::Hidden);
    button_.SetPicture(GetUiTheme().GetPicture(kOkPicture));
    edit_.RequestFocus();
}

bool cPopupEditMaster::Accept()
{
    text_ = edit_.GetTextView();
    return true;
}

void cPopupEditMaster::OnPaint(cCanvas &canvas)
{
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, GetBackColour(), GetUiTheme().GetColour(kFrame));
}

void cPopupEditMaster::OnHostKillFocus() { EndModal(kDismissed); }

// The popup has all of the mouse, so a press anywhere else comes here too.
void cPopupEditMaster::OnMouseButton(sPoint at, platform::eMouseButton /*button*/, bool isDown,
                                     platform::sModifiers /*held*/)
{
    if (isDown && !sRect::At({}, GetSize()).Contains(at))
        EndModal(kDismissed);
}

bool cPopupEditMaster::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEscape)
        return cChildElement::KeyDown(key, held);
    EndModal(kDismissed);
    return true;
}

bool cPopupEditMaster::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (!(&origin == &button_ && action.kind == kPressed) &&
        !(&origin == &edit_ && action.kind == cEditChild::kEntered))
        return cChildElement::HandleAction(origin, action);
    if (Accept())
        EndModal(kAccepted);
    else
        edit_.RequestFocus();
    return true;
}

} // namespace tessaro
