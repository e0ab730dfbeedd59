// The two elements that show an item of a tree: the expander, and the label right of it.

#pragma once

#include "gui/controls/selectable_element.h"

namespace tessaro {

class cTreeItemElement : public cSISelectableElement {
public:
    static constexpr int kExpandRequested = 8;   // plus
    static constexpr int kCollapseRequested = 9; // minus

    // In a form Enter accepts.
    cTreeItemElement() { SetConsumesEnterKey(false); }

protected:
    void OnPaint(cCanvas &canvas) override;
    void OnFocusEntered() override { Invalidate(); }
    void OnFocusLeft() override { Invalidate(); }
    void OnChar(char16_t character, platform::sModifiers held) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
};

// Posts kPressed when it stands before a branch and is pressed.
class cTreeViewControlElement : public cStaticElement {
public:
    enum class eState { None, Leaf, LastLeaf, Collapsed, Expanded };

    void SetState(eState state);
    eState GetState() const { return state_; }

protected:
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;

private:
    bool IsBranch() const { return state_ == eState::Collapsed || state_ == eState::Expanded; }

    eState state_ = eState::None;
};

} // namespace tessaro
