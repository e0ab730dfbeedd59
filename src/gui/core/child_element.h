// What every control, view and form is: an element in the tree that a window shows. A window owns its root,
// and each element its children.
//
//   window --> root --> form --> button
//                           \--> list --> scroll bar
//
// Points and rectangles are those of the element itself, in units (see cScale). Siblings do not overlap; they
// are painted and reached with Tab in the order in which they were added.
//
// Elements belong to the UI thread. Others may only post and send actions, and have to be stopped before
// their element goes. A handler may remove or destroy any element, also the one that it belongs to.
//
// A constructor sets up the looks and adds the children. What needs texts or the screen waits for OnInit.

#pragma once

#include "base/text/text.h"
#include "gui/core/child_action.h"
#include "gui/draw/canvas.h"

#include <span>
#include <type_traits>
#include <utility>
#include <vector>

namespace tessaro {

class cWindowHolder;

// Where a child stands in its parent. What is negative counts from the parent's far edge, and follows it: an
// x of -21 is 20 units before the edge, and a width of -21 is 20 units less than the parent has.
struct sPlace {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    friend bool operator==(const sPlace &, const sPlace &) = default;
};

// In which directions a child stays where it is while its parent scrolls.
enum class ePin { None, Both, Vertical, Horizontal };

enum class eHintPlace { Below, Above };

class cChildElement {
public:
    cChildElement();
    cChildElement(const cChildElement &) = delete;
    cChildElement &operator=(const cChildElement &) = delete;
    virtual ~cChildElement();

    template <class Child>
    Child &AddAnchoredChild(std::unique_ptr<Child> child, const sPlace &place, ePin pin = ePin::None)
    {
        Child &added = *child;
        Adopt(std::move(child), place, pin);
        return added;
    }
    // Without a size, until SetRect or SetPlace gives it one.
    template <class Child> Child &AddChild(std::unique_ptr<Child> child, ePin pin = ePin::None)
    {
        return AddAnchoredChild(std::move(child), {}, pin);
    }
    // Gives it back. It may be added again, here or elsewhere.
    std::unique_ptr<cChildElement> RemoveChild(cChildElement &child);
    // Tab and the arrows reach it after all its siblings.
    void MoveChildToEnd(const cChildElement &child);
    std::span<const std::unique_ptr<cChildElement>> GetChildren() const { return children_; }
    cChildElement *GetParent() const { return parent_; }
    bool IsAncestorOf(const cChildElement &element) const;
    // Null as long as it is in none.
    cWindowHolder *GetWindow() const;

    // Stands there whatever becomes of the parent's size. A root moves its window on the screen.
    void SetRect(const sRect &rect);
    void SetPlace(const sPlace &place);
    const sRect &GetRect() const { return rect_; } // in the parent
    sSize GetSize() const { return rect_.Size(); }
    int GetWidth() const { return rect_.Width(); }
    int GetHeight() const { return rect_.Height(); }
    bool IsPinnedAcross() const { return pin_ == ePin::Both || pin_ == ePin::Horizontal; }
    bool IsPinnedDown() const { return pin_ == ePin::Both || pin_ == ePin::Vertical; }
    // 0 or less for no limit; the minimum holds over the maximum. Those of a root are its window's.
    void SetMinSize(sSize size);
    void SetMaxSize(sSize size);
    sSize GetMinSize() const { return minimum_; }

    void Show(bool isVisible = true);
    void Hide() { Show(false); }
    bool IsVisible() const { return isVisible_; }
    bool IsVisibleInTree() const;
    void Enable(bool isEnabled = true);
    void Disable() { Enable(false); }
    bool IsEnabled() const { return isEnabled_; }
    bool IsEnabledInTree() const;

    // Has it painted again, once, when the current event is over.
    void Invalidate();
    void Invalidate(const sRect &rect);
    // Shows the parent's background behind it.
    virtual void SetTransparent(bool isTransparent);
    bool IsTransparent() const { return isTransparent_; }
    void SetBackColour(uint32_t colour) { Change(backColour_, colour); }
    uint32_t GetBackColour() const { return backColour_; }
    void SetCursorShape(platform::eCursor cursor) { cursor_ = cursor; }

    virtual void SetText(std::u16string_view text);
    virtual _guardchar<char16_t> GetText() const { return text_; }
    // Shown in a small window while the mouse is over the element; several lines are divided by line feeds.
    void SetHint(std::u16string_view text, eHintPlace place = eHintPlace::Below);
    const _guardchar<char16_t> &GetHintText() const { return hint_; }
    eHintPlace GetHintPlace() const { return hintPlace_; }
    // Text n of the nearest section that this element or one of its parents names. A view without data when
    // there is none.
    std::u16string_view LangText(int n) const;
    // For an element that is in no tree yet: of its own section, or else as the context finds it.
    std::u16string_view LangTextOf(const cChildElement &context, int n) const;

    // The element that gets the keys, while its window does.
    bool HasFocus() const;
    // It or something inside it.
    bool IsOnFocusPath() const;
    // Has it focused when the current event is over, and its window too if the program has the focus.
    void RequestFocus();
    // The same for the nearest element that takes the focus.
    virtual void FocusSelfOrParent();
    // Whether a click, and Tab, may give it the focus. Without that the parent gets it.
    void SetFocusOnClick(bool on) { takesFocusOnClick_ = on; }
    // Whether Tab leads to it.
    void SetFocusable(bool on) { isFocusable_ = on; }
    bool IsFocusable() const { return isFocusable_ && takesFocusOnClick_; }
    // Whether the arrow keys lead to it from its siblings.
    void SetTabStop(bool on) { isTabStop_ = on; }
    bool IsTabStop() const { return isTabStop_; }
    // Whether it gets Enter, while the focus is on it or inside it, instead of the form around it.
    void SetConsumesEnterKey(bool on) { consumesEnterKey_ = on; }
    bool ConsumesEnterKey() const { return consumesEnterKey_; }
    // Posts a cDoubleClickAction for each.
    void SetWantsDoubleClicks(bool on) { wantsDoubleClicks_ = on; }

    // All of the mouse comes to this element until it is released, wherever the mouse is; also to elements
    // inside it if wanted, when the mouse is over them.
    void StartMouseCapture(bool alsoChildren = false);
    void ReleaseMouseCapture();

    // Any thread. False when there is no desktop to deliver it.
    bool PostAction(std::shared_ptr<cChildAction> action = std::make_shared<cChildAction>(kPressed));
    bool PostActionKind(int kind);
    // Only this element gets it, and not its parents.
    bool PostDirectAction(std::shared_ptr<cChildAction> action);
    // Waits until this element has handled it. False when that will not happen any more: the element is gone,
    // or the sender's job was asked to stop. Then the answer is not to be read.
    bool SendDirectAction(const std::shared_ptr<cSentChildAction> &action);

    // What the desktop does for an element in a window. Without one nothing happens, and the answer is empty,
    // false or -1.
    int RunModalForm(std::u16string_view title, sSize size, std::unique_ptr<cChildElement> form,
                     bool isResizable = false);
    // At a place on the screen, without a title: for lists and small editors.
    int RunModalFormAt(const sRect &place, std::unique_ptr<cChildElement> form);
    // Ends the run of the window that this element is in.
    void EndModal(int result);
    sPoint GetScreenPos() const; // of its upper left corner
    sRect GetWorkArea() const;   // of the monitor that it is on
    sSize GetWorkAreaSize() const { return GetWorkArea().Size(); }
    sSize GetMaxClientSize() const; // of a window with a title there
    bool KeepSystemAwake();
    bool AllowSystemSleep();
    bool CopyTextToClipboard(std::u16string_view text);
    bool CopyBytesToClipboard(std::span<const uint8_t> bytes);
    std::optional<_guardchar<char16_t>> PasteClipboardText();
    std::optional<std::vector<uint8_t>> PasteClipboardBytes();
    bool CanPaste(bool isTextOnly) const;

    // What people do, on its way to the element that it is for: from the root down, so that a parent may keep
    // it from its children. Whoever does not wants to call the one of its base. Hidden and disabled elements
    // get none of it.
    virtual void MouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                             platform::sModifiers held);
    virtual void FocusAtPoint(sPoint at, platform::sModifiers held);
    virtual bool KeyChar(char16_t character, platform::sModifiers held);
    virtual bool KeyDown(int key /* see platform::eKey */, platform::sModifiers held);
    // Alt went down and up alone. Asks the children until one answers true.
    virtual bool OnAltKey();
    // Tab: gives the focus to the next element inside this one that wants it, beginning with itself. False
    // when there is none any more.
    virtual bool FocusNextTabStop(bool isForward);

protected:
    // For constructors.

    // Whether Tab, and arrows among siblings, lead to it.
    void SetWantsFocus(bool on) { isFocusable_ = isTabStop_ = on; }
    void SetConsumesArrowKeys(bool on) { consumesArrowKeys_ = on; }
    void SetArrowGroup(bool on) { isArrowGroup_ = on; } // arrows lead from its last child to the first
    void SetRedrawsOnResize(bool on) { redrawsOnResize_ = on; } // all of it, not only what is new
    void SetBorderWidth(int width) { borderWidth_ = width; }    // covers the children that are not pinned
    int GetBorderWidth() const { return borderWidth_; }

    // Gives a member that can be seen another value.
    template <class Value> void Change(Value &member, std::type_identity_t<Value> value)
    {
        if (member == value)
            return;
        member = std::move(value);
        Invalidate();
    }

    // Once, when it is in a window for the first time.
    virtual void OnInit() {}
    virtual void OnResized() {}
    // Paints all of the element but its children. Where it is transparent the background is there already;
    // otherwise the element covers it, which this one does with PaintOwnBackground.
    virtual void OnPaint(cCanvas &canvas);
    // What stands behind transparent children, too.
    virtual void PaintOwnBackground(cCanvas &canvas);

    virtual void OnMouseButton(sPoint /*at*/, platform::eMouseButton /*button*/, bool /*isDown*/,
                               platform::sModifiers /*held*/)
    {
    }
    virtual void OnMouseMove(sPoint /*at*/) {}
    virtual void OnMouseEnter() {}
    virtual void OnMouseLeave() {}
    // False lets the parent have it.
    virtual bool OnMouseWheel(sPoint /*at*/, bool /*isUp*/, int /*notches*/, platform::sModifiers /*held*/)
    {
        return false;
    }
    // After OnMouseButton of the second press.
    virtual void OnDoubleClick(sPoint at);
    // A key gives its character first. See platform::cWindowEvents.
    virtual void OnChar(char16_t /*character*/, platform::sModifiers /*held*/) {}
    // False for a key that it does not know, and does nothing about: then its parent is asked.
    virtual bool OnKeyDown(int /*key*/, platform::sModifiers /*held*/) { return false; }
    // It has the focus now.
    virtual void OnFocusChanged(eFocusReason /*reason*/, platform::sModifiers /*held*/) {}
    virtual void OnFocusLost() {}
    // The focus came to this element or one inside it; or it has left them all.
    virtual void OnFocusEntered() {}
    virtual void OnFocusLeft() {}
    // Of it or a parent.
    virtual void OnEnabledChanged() {}
    // Of a root: its window has the focus, or lost it.
    virtual void OnHostFocus() {}
    virtual void OnHostKillFocus() {}

    // True when that was for this element; otherwise its parent is asked. Whoever does not know an action
    // asks its base.
    virtual bool HandleAction(cChildElement &origin, cChildAction &action);

    // Whether the window may close, and the session end, as far as this element is concerned.
    virtual bool CanCloseSelf() { return true; }
    virtual bool CanEndSessionSelf() { return true; }

    // "qrnl::log", for elements with texts of their own.
    virtual std::string_view GetLangSectionName() const { return {}; }

    // For elements that scroll. The room that children are laid out in; how far they are moved; and the part
    // of the element in which they show.
    virtual sSize GetClientSize() const;
    virtual sPoint GetScrollOffset() const { return {}; }
    virtual sRect GetClientRect() const;
    // The same without the border.
    sRect GetInsideRect() const;
    // After one of these has changed, or the border.
    void LayOutChildren();
    // Where something inside it stands in its content.
    sRect FindDescendantRect(const cChildElement &element) const;

private:
    friend class cActionQueue;
    friend class cElementRef;
    friend class cWindowHolder;

    void Adopt(std::unique_ptr<cChildElement> child, const sPlace &place, ePin pin);
    void Init();
    bool Agrees(bool (cChildElement::*question)());
    void TellEnabled();

    sSize Limited(sSize size) const;
    void TakePlace();
    void Move(const sRect &rect);
    void InvalidateChange(const cChildElement &child, const sRect &before);
    // On this element, scrolled.
    sRect AreaOf(const cChildElement &child) const;
    // The part of it that can be seen.
    sRect ShownAreaOf(const cChildElement &child) const;
    sPoint GetOrigin() const; // in the window
    void Paint(cCanvas &canvas);

    // The child that leads to an element; null when that is this one or none below it.
    cChildElement *ChildTowards(const cChildElement *element) const;
    cChildElement *ChildAt(sPoint at) const;
    cChildElement *FocusedChild() const;
    bool TakesInput() const { return isVisible_ && isEnabled_; }
    bool FocusByTab(bool isForward);
    bool FocusByArrow(bool isForward);

    const std::shared_ptr<cChildElement> self_; // does not own it; lets a cElementRef see when it is gone
    cWindowHolder *window_ = nullptr;           // of a root
    cChildElement *parent_ = nullptr;
    std::vector<std::unique_ptr<cChildElement>> children_;

    sRect rect_;
    std::optional<sPlace> place_; // unless it stands where it is
    ePin pin_ = ePin::None;
    sSize minimum_;
    sSize maximum_;
    int borderWidth_ = 0;

    _guardchar<char16_t> text_;
    _guardchar<char16_t> hint_;
    eHintPlace hintPlace_ = eHintPlace::Below;
    uint32_t backColour_;
    platform::eCursor cursor_ = platform::eCursor::Arrow;

    bool isInitialised_ = false;
    bool isVisible_ = true;
    bool isEnabled_ = true;
    bool isTransparent_ = false;
    bool isFocusable_ = false;
    bool isTabStop_ = false;
    bool consumesEnterKey_ = false;
    bool wantsDoubleClicks_ = false;
    bool takesFocusOnClick_ = true;
    bool consumesArrowKeys_ = false;
    bool isArrowGroup_ = false;
    bool redrawsOnResize_ = false;
};

// Remembers an element without keeping it: null when it is gone. For the UI thread.
class cElementRef {
public:
    cElementRef() = default;
    cElementRef(const cChildElement *element)
    {
        if (element)
            element_ = element->self_;
    }

    cChildElement *Get() const { return element_.lock().get(); }
    cChildElement *operator->() const { return Get(); }
    explicit operator bool() const { return !element_.expired(); }

private:
    std::weak_ptr<cChildElement> element_;
};

} // namespace tessaro
