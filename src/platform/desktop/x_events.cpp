// Events of the X server, and which window they are for.

#include "platform/desktop/x_desktop.h"

#include <algorithm>

namespace tessaro::platform {
namespace {

sModifiers ModifiersOf(unsigned state)
{
    return {(state & ShiftMask) != 0, (state & ControlMask) != 0, (state & Mod1Mask) != 0};
}

} // namespace

void cXDesktop::Handle(XEvent &event)
{
    if (XFilterEvent(&event, None) || clipboard_.Handle(event))
        return;
    if (event.type == MappingNotify) {
        keyboard_.Reload(event.xmapping);
        return;
    }
    cXWindow *window = Find(event.xany.window);
    if (!window)
        return;
    switch (event.type) {
    case Expose:
        window->OnExposed(
            sRect::At({event.xexpose.x, event.xexpose.y}, {event.xexpose.width, event.xexpose.height}));
        OnDamage();
        break;
    case ConfigureNotify:
        // While a person drags a corner there are many, and only the last one counts.
        while (XCheckTypedWindowEvent(connection_->Get(), window->Id(), ConfigureNotify, &event)) {
        }
        window->OnConfigured(event.xconfigure);
        break;
    case MapNotify:
        if (window->HasTitle() && !connection_->HasManager())
            TakeInputFocus(OpenOne(*window));
        break;
    case ClientMessage:
        if (Atom(event.xclient.data.l[0]) == connection_->Named("WM_DELETE_WINDOW"))
            HandleClose(*window);
        break;
    case FocusIn:
    case FocusOut:
        HandleFocus(event.xfocus);
        break;
    case KeyPress:
    case KeyRelease:
        HandleKey(event.xkey);
        break;
    case ButtonPress:
    case ButtonRelease:
        HandleButton(event.xbutton);
        break;
    case MotionNotify:
        HandleMotion(event.xmotion);
        break;
    case LeaveNotify:
        // The end of a grab tells that the mouse left while it lasted; its begin tells nothing.
        if (event.xcrossing.mode != NotifyGrab && event.xcrossing.detail != NotifyInferior)
            Guarded([window] { window->Events().OnMouseLeave(); });
        break;
    default:
        break;
    }
}

void cXDesktop::HandleClose(cXWindow &window)
{
    if (window.Blocker()) {
        OpenOne(window).Raise();
        return;
    }
    const Window id = window.Id();
    bool isAgreed = true;
    Guarded([&] { isAgreed = window.Events().CanClose(); });
    if (!isAgreed || !Find(id))
        return;
    if (std::ranges::any_of(loops_, [id](const sLoop *loop) { return loop->window == id; })) {
        EndLoops(0, id);
        return;
    }
    Hide(id);
    if (Find(id))
        Guarded([&] { window.Events().OnClosed(); });
}

void cXDesktop::HandleFocus(const XFocusChangeEvent &event)
{
    isAltAlone_ = false;
    const bool isOfGrab = event.mode == NotifyGrab || event.mode == NotifyUngrab;
    const bool isOfPointer = event.detail == NotifyPointer || event.detail == NotifyPointerRoot;
    if (isOfGrab || isOfPointer || event.detail == NotifyInferior)
        return;
    keyboard_.SetFocus(event.window, event.type == FocusIn);
    // What tells of the time before the program asked for the focus is out of date. Unless the window had it
    // already: then nothing else will tell.
    const bool isConfirmed = event.type == FocusIn && event.window == inputFocus_;
    if (event.serial < lastFocusRequest_ && !isConfirmed)
        return;
    if (event.type == FocusIn) {
        inputFocus_ = event.window;
        cXWindow &open = OpenOne(*Find(event.window));
        if (open.HasTitle() && open.Id() != event.window)
            TakeInputFocus(open);
        SetFocus(&open);
    } else if (inputFocus_ == event.window) {
        inputFocus_ = None;
        SetFocus(nullptr);
    }
}

void cXDesktop::HandleKey(XKeyEvent &event)
{
    const bool wasAltAlone = std::exchange(isAltAlone_, false);
    cXWindow &target = focused_ ? *focused_ : OpenOne(*Find(event.window));
    const sModifiers held = ModifiersOf(event.state);
    if (event.type == KeyRelease) {
        if (wasAltAlone && cKeyboard::IsAlt(event))
            Guarded([&] { target.Events().OnAltKey(); });
        return;
    }
    connection_->SetLastInput(event.time);
    if (event.keycode != 0 && cKeyboard::IsAlt(event)) {
        isAltAlone_ = !held.shift && !held.control;
        return;
    }

    // Each call may destroy the window.
    const Window id = target.Id();
    const int code = event.keycode != 0 ? keyboard_.CodeOf(event) : 0;
    const std::u16string text = held.control ? std::u16string() : keyboard_.TextOf(event);
    for (const char16_t character : text) {
        if (cXWindow *window = Find(id))
            Guarded([&] { window->Events().OnCharacter(character, held); });
    }
    cXWindow *window = Find(id);
    if (window && code != 0)
        Guarded([&] { window->Events().OnKey(code, held); });
}

void cXDesktop::HandleButton(const XButtonEvent &event)
{
    isAltAlone_ = false;
    cXWindow &window = *Find(event.window);
    const bool isDown = event.type == ButtonPress;
    const bool isWheel = event.button == Button4 || event.button == Button5;
    const sPoint at{event.x, event.y};
    const sModifiers held = ModifiersOf(event.state);
    if (window.Blocker()) {
        if (isDown && !isWheel)
            OpenOne(window).Raise();
        return;
    }
    if (isWheel) {
        const int notches = (isDown ? 1 : 0) + TakeNotchesLike(event);
        if (notches > 0)
            Guarded([&] { window.Events().OnMouseWheel(at, event.button == Button4, notches, held); });
        return;
    }
    if (event.button != Button1 && event.button != Button3)
        return;
    if (isDown) {
        connection_->SetLastInput(event.time);
        if (focused_ != &window) {
            TakeInputFocus(window);
            SetFocus(&window);
            if (Find(event.window) != &window)
                return;
        }
    }
    const eMouseButton button = event.button == Button1 ? eMouseButton::Left : eMouseButton::Right;
    Guarded([&] { window.Events().OnMouseButton(at, button, isDown, held); });
}

// Each notch of the wheel is a button that goes down and up again. Answers how many more have come meanwhile.
int cXDesktop::TakeNotchesLike(const XButtonEvent &event)
{
    int notches = 0;
    XEvent next;
    while (XEventsQueued(connection_->Get(), QueuedAfterReading) > 0) {
        XPeekEvent(connection_->Get(), &next);
        if ((next.type != ButtonPress && next.type != ButtonRelease) || next.xbutton.window != event.window ||
            next.xbutton.button != event.button ||
            ModifiersOf(next.xbutton.state) != ModifiersOf(event.state))
            break;
        XNextEvent(connection_->Get(), &next);
        notches += next.type == ButtonPress ? 1 : 0;
    }
    return notches;
}

void cXDesktop::HandleMotion(XMotionEvent event)
{
    // Only the last of several in a row counts.
    XEvent next;
    while (XEventsQueued(connection_->Get(), QueuedAfterReading) > 0) {
        XPeekEvent(connection_->Get(), &next);
        if (next.type != MotionNotify || next.xmotion.window != event.window)
            break;
        XNextEvent(connection_->Get(), &next);
        event = next.xmotion;
    }
    cXWindow &window = *Find(event.window);
    if (!window.Blocker())
        Guarded([&] { window.Events().OnMouseMove({event.x, event.y}); });
}

} // namespace tessaro::platform
