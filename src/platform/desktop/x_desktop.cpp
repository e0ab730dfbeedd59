#include "platform/desktop/x_desktop.h"

#include "platform/desktop/awake.h"

#include <X11/Xatom.h>
#include <X11/cursorfont.h>
#include <X11/extensions/Xrandr.h>
#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

using namespace std::chrono_literals;
using cClock = std::chrono::steady_clock;

constexpr auto kLongestWaitForPaint = 50ms;

// The session ends by one of these. They only leave a note, which the loop finds.
constexpr std::array kEndingSignals{SIGTERM, SIGHUP};
std::array<struct sigaction, kEndingSignals.size()> formerActions;
volatile std::sig_atomic_t isEndWanted = 0;

void NoteEnd(int)
{
    isEndWanted = 1;
    cPostQueue::Get().WakeUp();
}

void ListenForSignals()
{
    isEndWanted = 0;
    struct sigaction action {};
    action.sa_handler = NoteEnd;
    action.sa_flags = SA_RESTART;
    for (size_t i = 0; i < kEndingSignals.size(); ++i) {
        sigaction(kEndingSignals[i], &action, &formerActions[i]);
        if (formerActions[i].sa_handler == SIG_IGN) // as nohup wants it
            sigaction(kEndingSignals[i], &formerActions[i], nullptr);
    }
}

void StopListening()
{
    for (size_t i = 0; i < kEndingSignals.size(); ++i)
        sigaction(kEndingSignals[i], &formerActions[i], nullptr);
}

unsigned ShapeOf(eCursor cursor)
{
    switch (cursor) {
    case eCursor::Text:
        return XC_xterm;
    case eCursor::Wait:
        return XC_watch;
    case eCursor::Hand:
        return XC_hand2;
    case eCursor::WestEast:
        return XC_sb_h_double_arrow;
    case eCursor::NorthSouth:
        return XC_sb_v_double_arrow;
    case eCursor::NorthEastSouthWest:
        return XC_bottom_left_corner;
    case eCursor::NorthWestSouthEast:
        return XC_bottom_right_corner;
    default:
        return XC_left_ptr;
    }
}

sModifiers ModifiersOf(unsigned state)
{
    return {(state & ShiftMask) != 0, (state & ControlMask) != 0, (state & Mod1Mask) != 0};
}

} // namespace

std::unique_ptr<cDesktop> cDesktop::Open(cDesktopEvents &events)
{
    if (!cPostQueue::Get().Open())
        return nullptr;
    std::unique_ptr<cConnection> connection = cConnection::Open();
    if (!connection) {
        cPostQueue::Get().Close();
        return nullptr;
    }
    return std::make_unique<cXDesktop>(std::move(connection), events);
}

cXDesktop::cXDesktop(std::unique_ptr<cConnection> connection, cDesktopEvents &events)
    : connection_(std::move(connection)), events_(events), posts_(cPostQueue::Get()), keyboard_(*connection_),
      clipboard_(*connection_)
{
    ListenForSignals();
}

cXDesktop::~cXDesktop()
{
    KeepAwake(false);
    StopListening();
    posts_.Close();
}

// ---- Loops

int cXDesktop::RunModal(cXWindow &window)
{
    const auto isRunning = [&](const sLoop *loop) { return loop->window == window.Id(); };
    if (connection_->IsLost() || hasSessionEnded_ || std::ranges::any_of(loops_, isRunning))
        return -1;

    // Any of these windows may be gone when the loop has ended.
    const Window id = window.Id();
    const Window owner = window.Owner() ? window.Owner()->Id() : None;
    const Window formerBlocker = owner && window.Owner()->Blocker() ? window.Owner()->Blocker()->Id() : None;
    if (owner)
        window.Owner()->SetBlocker(&window);
    if (capturing_)
        CaptureMouse(*capturing_, false);
    if (window.Kind() == eWindowKind::Popup)
        SetFocus(&window);

    sLoop loop{id};
    loops_.push_back(&loop);
    Serve(loop);
    loops_.pop_back();

    if (cXWindow *opened = Find(owner)) {
        opened->SetBlocker(Find(formerBlocker));
        cXWindow *ended = Find(id);
        if (ended && (focused_ == ended || inputFocus_ == id)) {
            TakeInputFocus(*opened);
            SetFocus(opened);
        }
    }
    if (cXWindow *ended = Find(id))
        ended->Hide();
    return *loop.result;
}

void cXDesktop::EndModal(cXWindow &window, int result)
{
    for (sLoop *loop : loops_) {
        if (loop->window == window.Id() && !loop->result)
            loop->result = result;
    }
}

void cXDesktop::EndAllLoops(int result)
{
    for (sLoop *loop : loops_) {
        if (!loop->result)
            loop->result = result;
    }
}

void cXDesktop::Serve(const sLoop &loop)
{
    while (!loop.result) {
        if (isEndWanted)
            EndSession();
        ServePosts(loop);
        if (loop.result)
            break;
        if (XPending(connection_->Get()) > 0) {
            XEvent event;
            XNextEvent(connection_->Get(), &event);
            Handle(event);
        } else if (posts_.Count() == 0) {
            if (damagedSince_)
                PaintAll();
            else
                Sleep();
        }
        PaintWhenDue();
        if (connection_->IsLost()) {
            posts_.Close();
            EndAllLoops(-1);
        }
    }
}

// What is posted meanwhile waits until people's input had its turn.
void cXDesktop::ServePosts(const sLoop &loop)
{
    for (size_t count = posts_.Count(); count > 0 && !loop.result; --count) {
        if (const std::optional<cPostQueue::cPost> post = posts_.Take())
            Guarded([&] { events_.OnPosted(post->first, post->second); });
        PaintWhenDue();
    }
}

void cXDesktop::Sleep()
{
    std::array<pollfd, 2> sources{pollfd{ConnectionNumber(connection_->Get()), POLLIN, 0},
                                  pollfd{posts_.Descriptor(), POLLIN, 0}};
    poll(sources.data(), sources.size(), -1);
    if (sources[1].revents != 0)
        posts_.Rest();
}

void cXDesktop::OnDamage()
{
    if (!damagedSince_)
        damagedSince_ = cClock::now();
}

void cXDesktop::PaintAll()
{
    damagedSince_.reset();
    std::vector<Window> ids;
    for (const auto &[id, window] : windows_)
        ids.push_back(id);
    for (const Window id : ids) {
        cXWindow *window = Find(id);
        if (window && window->NeedsPaint() && !connection_->IsLost())
            window->Paint();
    }
}

void cXDesktop::PaintWhenDue()
{
    if (damagedSince_ && cClock::now() - *damagedSince_ >= kLongestWaitForPaint)
        PaintAll();
}

void cXDesktop::EndSession()
{
    isEndWanted = 0;
    if (isAskingForEnd_)
        return;
    isAskingForEnd_ = true;
    std::vector<Window> ids;
    for (const auto &[id, window] : windows_)
        ids.push_back(id);
    bool isAgreed = true;
    for (auto id = ids.rbegin(); id != ids.rend() && isAgreed; ++id) {
        if (cXWindow *window = Find(*id))
            Guarded([&] { isAgreed = window->Events().CanEndSession(); });
    }
    isAskingForEnd_ = false;
    if (isAgreed) {
        hasSessionEnded_ = true;
        EndAllLoops(0);
    }
}

// ---- Windows

std::unique_ptr<cWindow> cXDesktop::CreateWindow(const sWindowRequest &request, cWindowEvents &events)
{
    if (connection_->IsLost() || request.size.width <= 0 || request.size.height <= 0)
        return nullptr;
    return std::make_unique<cXWindow>(*this, request, events);
}

void cXDesktop::Add(cXWindow &window)
{
    windows_[window.Id()] = &window;
    if (window.HasTitle())
        keyboard_.AddWindow(window.Id());
}

void cXDesktop::Remove(cXWindow &window)
{
    if (capturing_ == &window)
        CaptureMouse(window, false);
    const bool hadFocus = focused_ == &window;
    if (hadFocus)
        focused_ = nullptr;
    cXWindow *owner = window.Owner();
    if (owner && owner->Blocker() == &window)
        owner->SetBlocker(nullptr);
    if (owner && hadFocus) {
        TakeInputFocus(*owner);
        SetFocus(owner);
    }
    for (const auto &[id, other] : windows_) {
        if (other->Owner() == &window)
            other->ForgetOwner();
    }
    EndModal(window, -1);
    if (!connection_->IsLost())
        keyboard_.RemoveWindow(window.Id());
    windows_.erase(window.Id());
}

cXWindow *cXDesktop::Find(Window id) const
{
    const auto found = windows_.find(id);
    return found == windows_.end() ? nullptr : found->second;
}

cXWindow &cXDesktop::OpenOne(cXWindow &window)
{
    cXWindow *open = &window;
    while (open->Blocker())
        open = open->Blocker();
    return *open;
}

void cXDesktop::SetIcon(std::span<const sPicture> sizes)
{
    icon_.clear();
    for (const auto &[pixels, size] : sizes) {
        icon_.push_back(size.width);
        icon_.push_back(size.height);
        for (int y = size.height - 1; y >= 0; --y) {
            const auto row = pixels.subspan(size_t(y) * size_t(size.width), size_t(size.width));
            icon_.insert(icon_.end(), row.begin(), row.end());
        }
    }
    for (const auto &[id, window] : windows_) {
        if (window->HasTitle() && !connection_->IsLost())
            connection_->SetNumbers(id, connection_->Named("_NET_WM_ICON"), XA_CARDINAL, icon_);
    }
}

Cursor cXDesktop::CursorFor(eCursor cursor)
{
    Cursor &made = cursors_[cursor];
    if (made == None)
        made = XCreateFontCursor(connection_->Get(), ShapeOf(cursor));
    return made;
}

// ---- Focus and input

void cXDesktop::SetFocus(cXWindow *window)
{
    if (window == focused_)
        return;
    cXWindow *before = std::exchange(focused_, window);
    isAltAlone_ = false;

    // A list is closed when the keys go elsewhere, so nobody else may take them unnoticed.
    const bool isList = window && window->Kind() == eWindowKind::Popup;
    if (isList)
        XGrabKeyboard(connection_->Get(), inputFocus_ != None ? inputFocus_ : window->Id(), false,
                      GrabModeAsync, GrabModeAsync, CurrentTime);
    else if (before && before->Kind() == eWindowKind::Popup)
        XUngrabKeyboard(connection_->Get(), CurrentTime);

    if (before)
        Guarded([before] { before->Events().OnFocusLost(); });
    if (window && focused_ == window)
        Guarded([window] { window->Events().OnFocus(); });
}

void cXDesktop::TakeInputFocus(cXWindow &window)
{
    cXWindow *titled = &window;
    while (titled && !titled->HasTitle())
        titled = titled->Owner();
    if (!titled || connection_->IsLost())
        return;
    XSetInputFocus(connection_->Get(), titled->Id(), RevertToParent, CurrentTime);
}

bool cXDesktop::MoveFocus(cXWindow &window)
{
    const bool hadFocus = focused_ != nullptr;
    if (hadFocus && &OpenOne(window) == &window) {
        TakeInputFocus(window);
        SetFocus(&window);
    }
    return hadFocus;
}

bool cXDesktop::CaptureMouse(cXWindow &window, bool on)
{
    if (connection_->IsLost())
        return false;
    if (on) {
        constexpr unsigned kEvents = ButtonPressMask | ButtonReleaseMask | PointerMotionMask;
        if (XGrabPointer(connection_->Get(), window.Id(), false, kEvents, GrabModeAsync, GrabModeAsync, None,
                         None, CurrentTime) != GrabSuccess)
            return false;
        capturing_ = &window;
    } else if (capturing_ == &window) {
        XUngrabPointer(connection_->Get(), CurrentTime);
        capturing_ = nullptr;
    }
    return true;
}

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
        EndModal(window, 0);
        return;
    }
    window.Hide();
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
    if (event.type == FocusIn) {
        inputFocus_ = event.window;
        cXWindow &open = OpenOne(*Find(event.window));
        if (open.Id() != event.window)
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
        if (isDown)
            Guarded([&] { window.Events().OnMouseWheel(at, event.button == Button4, 1, held); });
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

// ---- Screen and machine

sSize cXDesktop::ScreenSize() const
{
    const int screen = DefaultScreen(connection_->Get());
    return {DisplayWidth(connection_->Get(), screen), DisplayHeight(connection_->Get(), screen)};
}

int cXDesktop::Dpi() const
{
    constexpr int kUsual = 96;
    const char *value = connection_->IsLost() ? nullptr : XGetDefault(connection_->Get(), "Xft", "dpi");
    const int dpi = value ? std::atoi(value) : 0;
    return dpi > 0 ? dpi : kUsual;
}

sRect cXDesktop::WorkAreaAt(sPoint place) const
{
    const sRect screen = sRect::At({0, 0}, ScreenSize());
    if (connection_->IsLost())
        return screen;

    sRect monitor = screen;
    int count = 0;
    if (XRRMonitorInfo *monitors = XRRGetMonitors(connection_->Get(), connection_->Root(), true, &count)) {
        for (const XRRMonitorInfo &info : std::span(monitors, size_t(std::max(count, 0)))) {
            const sRect area = sRect::At({info.x, info.y}, {info.width, info.height});
            if (monitor == screen || area.Contains(place))
                monitor = area;
        }
        XRRFreeMonitors(monitors);
    }

    // Four numbers for each virtual desktop.
    const std::vector<long> areas = connection_->Numbers(connection_->Root(), "_NET_WORKAREA", XA_CARDINAL);
    const std::vector<long> current =
        connection_->Numbers(connection_->Root(), "_NET_CURRENT_DESKTOP", XA_CARDINAL);
    const size_t first = current.empty() ? 0 : 4 * size_t(current[0]);
    if (first + 4 > areas.size())
        return monitor;
    const sRect free =
        sRect::At({int(areas[first]), int(areas[first + 1])}, {int(areas[first + 2]), int(areas[first + 3])})
            .Intersected(monitor);
    return free.IsEmpty() ? monitor : free;
}

bool cXDesktop::CopyText(std::u16string_view text)
{
    return !connection_->IsLost() && clipboard_.CopyText(text);
}

bool cXDesktop::CopyBytes(std::span<const uint8_t> bytes)
{
    return !connection_->IsLost() && clipboard_.CopyBytes(bytes);
}

std::optional<std::u16string> cXDesktop::PasteText()
{
    return connection_->IsLost() ? std::nullopt : clipboard_.PasteText();
}

std::optional<std::vector<uint8_t>> cXDesktop::PasteBytes()
{
    return connection_->IsLost() ? std::nullopt : clipboard_.PasteBytes();
}

bool cXDesktop::CanPasteText() { return !connection_->IsLost() && clipboard_.CanPasteText(); }

bool cXDesktop::CanPasteBytes() { return !connection_->IsLost() && clipboard_.CanPasteBytes(); }

bool cXDesktop::KeepAwake(bool on)
{
    if (on && awake_ < 0)
        awake_ = HoldAwake();
    if (!on && awake_ >= 0) {
        close(awake_);
        awake_ = -1;
    }
    return !on || awake_ >= 0;
}

} // namespace tessaro::platform
