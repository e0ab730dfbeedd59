// How keys and the mouse find their way through the elements, from the root down.

#include "gui/core/child_element.h"
#include "gui/core/window_holder.h"

#include <algorithm>

namespace tessaro {

using platform::eMouseButton;
using platform::sModifiers;

// --- The mouse

cChildElement *cChildElement::ChildAt(sPoint at) const
{
    for (const auto &child : children_) {
        if (child->isVisible_ && ShownAreaOf(*child).Contains(at))
            return child.get();
    }
    return nullptr;
}

void cChildElement::MouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers held)
{
    cWindowHolder *window = GetWindow();
    const cWindowHolder::sCapture capture = window ? window->GetCapture() : cWindowHolder::sCapture{};
    cChildElement *child = ChildTowards(capture.element);
    if (!child && (capture.element != this || capture.hasChildren))
        child = ChildAt(at);
    if (child) {
        const sRect area = AreaOf(*child);
        if (child->TakesInput())
            child->MouseButton({at.x - area.left, at.y - area.top}, button, isDown, held);
        return;
    }

    if (button == eMouseButton::Right && !isDown)
        PostAction(std::make_shared<cCtxRequestAction>(at, held));
    const bool isDouble =
        button == eMouseButton::Left && isDown && window && window->IsDoubleClick(*this, at);
    const cElementRef self(this);
    OnMouseButton(at, button, isDown, held);
    if (isDouble && self)
        OnDoubleClick(at);
}

void cChildElement::OnDoubleClick(sPoint at)
{
    if (wantsDoubleClicks_)
        PostAction(std::make_shared<cDoubleClickAction>(at));
}

void cChildElement::StartMouseCapture(bool alsoChildren)
{
    if (cWindowHolder *window = GetWindow())
        window->CaptureMouse(*this, alsoChildren);
}

void cChildElement::ReleaseMouseCapture()
{
    if (cWindowHolder *window = GetWindow())
        window->ReleaseMouse(*this);
}

// --- The focus

cChildElement *cChildElement::FocusedChild() const
{
    const cWindowHolder *window = GetWindow();
    return window ? ChildTowards(window->GetFocused()) : nullptr;
}

bool cChildElement::HasFocus() const
{
    const cWindowHolder *window = GetWindow();
    return window && window->IsActive() && window->GetFocused() == this;
}

bool cChildElement::IsOnFocusPath() const
{
    const cWindowHolder *window = GetWindow();
    return window && window->IsActive() && (window->GetFocused() == this || FocusedChild());
}

void cChildElement::RequestFocus() { PostActionKind(kFocusRequested); }

void cChildElement::FocusSelfOrParent()
{
    if (takesFocusOnClick_ || !parent_)
        RequestFocus();
    else
        parent_->FocusSelfOrParent();
}

void cChildElement::FocusAtPoint(sPoint at, sModifiers held)
{
    cChildElement *child = ChildAt(at);
    if (child && !child->isEnabled_)
        return;
    if (child && child->takesFocusOnClick_) {
        const sRect area = AreaOf(*child);
        child->FocusAtPoint({at.x - area.left, at.y - area.top}, held);
    } else if (cWindowHolder *window = GetWindow()) {
        window->Focus(this, eFocusReason::Mouse, held);
    }
}

bool cChildElement::FocusNextTabStop(bool isForward)
{
    cWindowHolder *window = GetWindow();
    if (!window || !TakesInput() || sRect::At({}, GetSize()).IsEmpty()) // as a closed pane of a splitter
        return false;
    const bool isFocused = window->GetFocused() == this;
    cChildElement *inside = FocusedChild();
    if (inside && inside->FocusNextTabStop(isForward))
        return true;

    // Forward an element comes before its children, backward after them.
    const bool isOwnTurn = IsFocusable() && !isFocused && (!isForward || !inside);
    if (isForward && isOwnTurn) {
        window->Focus(this, eFocusReason::Program);
        return true;
    }
    if (isForward || !isFocused) {
        std::vector<cChildElement *> order;
        for (const auto &child : children_)
            order.push_back(child.get());
        if (!isForward)
            std::ranges::reverse(order);
        auto next = std::ranges::find(order, inside);
        next = next == order.end() ? order.begin() : next + 1;
        if (std::any_of(next, order.end(),
                        [isForward](cChildElement *child) { return child->FocusNextTabStop(isForward); }))
            return true;
    }
    if (isOwnTurn)
        window->Focus(this, eFocusReason::Program);
    return isOwnTurn;
}

// Behind the last element comes the first.
bool cChildElement::FocusByTab(bool isForward)
{
    if (FocusNextTabStop(isForward))
        return true;
    cWindowHolder *window = GetWindow();
    if (!window)
        return false;
    const cElementRef last(window->GetFocused());
    window->Focus(nullptr, eFocusReason::Program);
    const bool isFound = FocusNextTabStop(isForward);
    if (!isFound)
        window->Focus(last.Get(), eFocusReason::Program);
    return isFound;
}

// From the child with the focus to the next one that wants it. True as well when it stays where it is.
bool cChildElement::FocusByArrow(bool isForward)
{
    cWindowHolder *window = GetWindow();
    cChildElement *focused = FocusedChild();
    if (!window || consumesArrowKeys_ ||
        (focused && (focused->consumesArrowKeys_ || focused != window->GetFocused())))
        return false;

    if (focused && !focused->isTabStop_ && focused->TakesInput() && focused->FocusByArrow(isForward))
        return true;

    const auto count = std::ssize(children_);
    const auto found = std::ranges::find(children_, focused, &std::unique_ptr<cChildElement>::get);
    auto at = focused ? found - children_.begin() : isForward ? -1 : count;
    for (auto left = count; left > 0; --left) {
        at += isForward ? 1 : -1;
        if ((at < 0 || at == count) && !(isArrowGroup_ && focused))
            break;
        at = (at + count) % count;
        if (children_[size_t(at)]->isTabStop_ && children_[size_t(at)]->TakesInput()) {
            window->Focus(children_[size_t(at)].get(), eFocusReason::Program);
            return true;
        }
    }
    return focused != nullptr;
}

// --- Keys

bool cChildElement::KeyChar(char16_t character, sModifiers held)
{
    if (cChildElement *child = FocusedChild())
        return !child->TakesInput() || child->KeyChar(character, held);
    if (!HasFocus())
        return false;
    OnChar(character, held);
    return true;
}

bool cChildElement::KeyDown(int key, sModifiers held)
{
    if (!parent_ && key == platform::kKeyTab && !held.control && FocusByTab(!held.shift))
        return true;
    const bool isForward = key == platform::kKeyRight || key == platform::kKeyDown;
    const bool isArrow = isForward || key == platform::kKeyLeft || key == platform::kKeyUp;
    if (isArrow && !held.control && !held.alt && FocusByArrow(isForward))
        return true;
    if (cChildElement *child = FocusedChild()) {
        if (child->TakesInput() && child->KeyDown(key, held))
            return true;
        return OnKeyDown(key, held);
    }
    if (!HasFocus())
        return false;

    constexpr int kKeyF10 = platform::kKeyF1 + 9;
    if (key == platform::kKeyMenu || (key == kKeyF10 && held == sModifiers{.shift = true}))
        PostAction(std::make_shared<cCtxRequestAction>(sPoint{}, held));
    return OnKeyDown(key, held);
}

bool cChildElement::OnAltKey()
{
    const cElementRef self(this);
    for (size_t i = 0; self && i < children_.size(); ++i) {
        if (children_[i]->TakesInput() && children_[i]->OnAltKey())
            return true;
    }
    return false;
}

} // namespace tessaro
