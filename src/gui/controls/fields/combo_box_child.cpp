#include "gui/controls/fields/combo_box_child.h"

#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"

namespace tessaro {
namespace {

constexpr int kButtonWidth = 19;

} // namespace

cComboBoxChild::cComboBoxChild()
    : edit_(AddAnchoredChild(std::make_unique<cEditChild>(), {0, 0, -kButtonWidth - 1, -1})),
      button_(AddAnchoredChild(std::make_unique<cButtonChild>(), {-kButtonWidth - 1, 0, kButtonWidth, -1}))
{
    SetMinSize({20, 19});
    SetMaxSize({0, 38});
    SetRedrawsOnResize(true);
    SetTabStop(true);
    edit_.SetReadOnlySelectable(false);
    edit_.SetStateFrameColour(cEditChild::eState::Disabled, GetUiTheme().GetColour(kFrame));
    button_.SetFocusOnClick(false);
    button_.SetTransparent(true);
    button_.SetFrameStyle(cButtonChild::eFrame::Simple);
    button_.SetPicture(GetUiTheme().GetPicture(kDropArrow));
}

void cComboBoxChild::SetEditable(bool isEditable)
{
    edit_.SetCursorShape(isEditable ? platform::eCursor::Text : platform::eCursor::Arrow);
    edit_.SetReadOnly(!isEditable);
    edit_.SetSelectAllOnFocus(isEditable);
}

// --- The items

bool cComboBoxChild::AddItem(int id, std::u16string_view text, intptr_t userValue, int pictureId)
{
    if (id < 0)
        return false;
    items_[id] = {.text = _guardchar<char16_t>(text),
                  .picture = pictures_ ? pictures_->Find(pictureId) : nullptr,
                  .userValue = userValue};
    if (id == selected_)
        SetText(text);
    return true;
}

std::optional<intptr_t> cComboBoxChild::FindItem(int id) const
{
    const auto found = items_.find(id);
    return found == items_.end() ? std::nullopt : std::optional(found->second.userValue);
}

bool cComboBoxChild::SelectItem(int id, bool notify)
{
    if (id >= 0 && !items_.contains(id))
        return false;
    selected_ = std::max(id, -1);
    SetText(id < 0 ? std::u16string_view() : items_[id].text);
    if (notify)
        PostActionKind(kChanged);
    return true;
}

void cComboBoxChild::Clear()
{
    SelectItem(-1);
    items_.clear();
}

void cComboBoxChild::Step(bool isDown)
{
    auto item = items_.find(selected_);
    if (item == items_.end() || (!isDown && item == items_.begin()))
        return;
    std::advance(item, isDown ? 1 : -1);
    if (item != items_.end())
        SelectItem(item->first, true);
}

void cComboBoxChild::ShowList()
{
    const cElementRef self(this);
    const sPoint corner = GetScreenPos();
    const sSize size{GetWidth(), std::min(cPopupMaster::Measure(items_).height, listHeight_)};
    const int chosen = ShowPopupMenu(*this, items_, sRect::At({corner.x, corner.y + GetHeight()}, size),
                                     {.selected = selected_, .back = 0xFFFFFF, .text = 0});
    if (self && chosen >= 0)
        SelectItem(chosen, true);
}

// --- What people do

void cComboBoxChild::MouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                 platform::sModifiers held)
{
    if (edit_.IsReadOnly() && button == platform::eMouseButton::Left)
        OnMouseButton(at, button, isDown, held);
    else
        cChildElement::MouseButton(at, button, isDown, held);
}

void cComboBoxChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                   platform::sModifiers /*held*/)
{
    if (click_.Follow(*this, at, button, isDown))
        ShowList();
}

bool cComboBoxChild::KeyDown(int key, platform::sModifiers held)
{
    constexpr int kKeyF4 = platform::kKeyF1 + 3;
    const bool isPlain = held == platform::sModifiers{};
    const bool opens = (key == kKeyF4 && isPlain) ||
                       (key == platform::kKeyDown && held == platform::sModifiers{.alt = true});
    const bool steps = isPlain && (key == platform::kKeyDown || key == platform::kKeyUp);
    if (!opens && !steps)
        return cChildElement::KeyDown(key, held);
    if (opens)
        ShowList();
    else
        Step(key == platform::kKeyDown);
    return true;
}

// The keys are for the field.
void cComboBoxChild::OnFocusChanged(eFocusReason reason, platform::sModifiers held)
{
    GetWindow()->Focus(&edit_, reason, held);
}

bool cComboBoxChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &button_ && action.kind == kPressed)
        ShowList();
    else if (&origin == &edit_ && action.kind == cEditChild::kEntered)
        PostActionKind(kChanged);
    else if (&origin == &edit_ && action.kind == cEditChild::kEscaped)
        PostActionKind(kEscaped);
    else
        return cChildElement::HandleAction(origin, action);
    return true;
}

// Continues the field behind the button.
void cComboBoxChild::PaintOwnBackground(cCanvas &canvas)
{
    using eState = cEditChild::eState;
    const eState state = !IsEnabledInTree() ? eState::Disabled
                         : IsOnFocusPath()  ? eState::Focused
                                            : eState::Normal;
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, edit_.GetStateBackColour(state),
                    edit_.GetStateFrameColour(state));
}

} // namespace tessaro
