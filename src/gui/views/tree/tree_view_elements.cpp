#include "gui/views/tree/tree_view_elements.h"

#include "gui/controls/focus_outline.h"

namespace tessaro {

// The current item keeps its colour when the focus is elsewhere.
void cTreeItemElement::OnPaint(cCanvas &canvas)
{
    cSISelectableElement::OnPaint(canvas);
    if (HasFocus())
        DrawFocusOutline(canvas, sRect::At({}, GetSize()));
}

void cTreeItemElement::OnChar(char16_t character, platform::sModifiers /*held*/)
{
    if (character == u'+' || character == u'-')
        PostActionKind(character == u'+' ? kExpandRequested : kCollapseRequested);
}

bool cTreeItemElement::OnKeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyPadAdd && key != platform::kKeyPadSubtract)
        return cSISelectableElement::OnKeyDown(key, held);
    return PostActionKind(key == platform::kKeyPadAdd ? kExpandRequested : kCollapseRequested);
}

void cTreeViewControlElement::SetState(eState state)
{
    constexpr int kPictures[] = {-1, kLeaf, kLastLeaf, kBranchClosed, kBranchOpen};
    state_ = state;
    SetPicture(GetUiTheme().GetPicture(kPictures[size_t(state)]));
    SetCursorShape(IsBranch() ? platform::eCursor::Hand : platform::eCursor::Arrow);
}

void cTreeViewControlElement::OnMouseButton(sPoint /*at*/, platform::eMouseButton button, bool isDown,
                                            platform::sModifiers /*held*/)
{
    if (button == platform::eMouseButton::Left && isDown && IsBranch())
        PostActionKind(kPressed);
}

} // namespace tessaro
