#include "platform/desktop/x_desktop.h"

#include "platform/desktop/screen.h"

#include <X11/Xatom.h>
#include <X11/cursorfont.h>
#include <algorithm>
#include <array>
#include <poll.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

using namespace std::chrono_literals;
using cClock = std::chrono::steady_clock;

constexpr auto kLongestWaitForPaint = 50ms;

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

} // namespace

std::unique_ptr<cDesktop> cDesktop::Open(cDesktopEvents &events, eFailure *why)
{
    eFailure failure = eFailure::NoDisplay;
    if (!cWakeUp::Get().Open())
        return nullptr;
    std::unique_ptr<cConnection> connection = cConnection::Open(failure);
    if (!connection) {
        if (why)
            *why = failure;
        cWakeUp::Get().Close();
        return nullptr;
    }
    return std::make_unique<cXDesktop>(std::move(connection), events);
}

cXDesktop::cXDesktop(std::unique_ptr<cConnection> connection, cDesktopEvents &events)
    : connection_(std::move(connection)), events_(events), wakeUp_(cWakeUp::Get()), keyboard_(*connection_),
      clipboard_(*connection_)
{
}

cXDesktop::~cXDesktop() { wakeUp_.Close(); }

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
    if (cXWindow *former = capturing_) {
        CaptureMouse(*former, false);
        Guarded([former] { former->Events().OnCaptureLost(); });
    }
    if (window.Kind() == eWindowKind::Popup)
        SetFocus(&window);

    sLoop loop{id};
    loops_.push_back(&loop);
    Serve(loop);
    loops_.pop_back();

    if (cXWindow *opened = Find(owner))
        opened->SetBlocker(Find(formerBlocker));
    Hide(id);
    return *loop.result;
}

void cXDesktop::Hide(Window id)
{
    if (cXWindow *window = Find(id))
        PassFocusOn(*window);
    if (cXWindow *window = Find(id)) // unless a handler has destroyed it
        window->Hide();
}

void cXDesktop::EndLoops(int result, Window window)
{
    for (sLoop *loop : loops_) {
        if (!loop->result && (window == None || loop->window == window))
            loop->result = result;
    }
}

void cXDesktop::End(int result)
{
    wakeUp_.Close();
    EndLoops(result);
    Guarded([&] { events_.OnEnded(); });
}

void cXDesktop::Serve(const sLoop &loop)
{
    while (!loop.result) {
        if (sessionEnd_.Take())
            EndSession();
        ServeWakeUps(loop);
        if (loop.result)
            break;
        if (XPending(connection_->Get()) > 0) {
            XEvent event;
            XNextEvent(connection_->Get(), &event);
            Handle(event);
        } else if (!wakeUp_.IsAsked()) {
            if (damagedSince_)
                PaintAll();
            else
                Sleep();
        }
        PaintWhenDue();
        if (connection_->IsLost())
            End(-1);
    }
}

// What a handler asks for comes before the next key, which must find the focus where the handler sent it. But
// only for a moment: a flood does not keep people's input from having its turn.
void cXDesktop::ServeWakeUps(const sLoop &loop)
{
    constexpr int kMost = 17;
    constexpr std::chrono::milliseconds kTime(15);
    const auto end = cClock::now() + kTime;
    for (int count = kMost; count > 0 && !loop.result && cClock::now() < end && wakeUp_.Take(); --count) {
        Guarded([&] { events_.OnWoken(); });
        PaintWhenDue();
    }
}

void cXDesktop::Sleep()
{
    std::array<pollfd, 2> sources{pollfd{ConnectionNumber(connection_->Get()), POLLIN, 0},
                                  pollfd{wakeUp_.Descriptor(), POLLIN, 0}};
    poll(sources.data(), sources.size(), -1);
    if (sources[1].revents != 0)
        wakeUp_.Rest();
}

void cXDesktop::OnDamage()
{
    if (!damagedSince_)
        damagedSince_ = cClock::now();
}

void cXDesktop::PaintAll()
{
    damagedSince_.reset();
    for (const Window id : WindowIds()) {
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
    if (isAskingForEnd_)
        return;
    isAskingForEnd_ = true;
    bool isAgreed = true;
    for (const Window id : WindowIds()) {
        cXWindow *window = Find(id);
        if (window && isAgreed)
            Guarded([&] { isAgreed = window->Events().CanEndSession(); });
    }
    isAskingForEnd_ = false;
    if (isAgreed) {
        hasSessionEnded_ = true;
        End(0);
    }
}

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
    windows_.erase(window.Id());
    for (const auto &[id, other] : windows_) {
        if (other->Owner() == &window)
            other->ForgetOwner();
        if (other->Blocker() == &window)
            other->SetBlocker(nullptr);
    }
    EndLoops(-1, window.Id());
    CaptureMouse(window, false);
    keyboard_.RemoveWindow(window.Id());
    PassFocusOn(window);
}

// The newest first. Handlers may destroy windows while these are gone through.
std::vector<Window> cXDesktop::WindowIds() const
{
    std::vector<Window> ids;
    for (const auto &[id, window] : windows_)
        ids.push_back(id);
    std::ranges::reverse(ids);
    return ids;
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
    for (const sPicture &picture : sizes) {
        const auto &[pixels, size] = picture;
        if (!picture.IsWhole())
            continue;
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

void cXDesktop::SetFocus(cXWindow *window)
{
    if (window == focused_)
        return;
    cXWindow *before = std::exchange(focused_, window);
    isAltAlone_ = false;

    HoldKeyboard(window && window->Kind() == eWindowKind::Popup);
    if (before && Find(before->Id()))
        Guarded([before] { before->Events().OnFocusLost(); });
    if (window && focused_ == window)
        Guarded([window] { window->Events().OnFocus(); });
}

// For lists: they close when the keys go elsewhere, so nobody may take them unnoticed.
void cXDesktop::HoldKeyboard(bool on)
{
    if (on == isKeyboardHeld_ || connection_->IsLost())
        return;
    isKeyboardHeld_ = on;
    if (on)
        XGrabKeyboard(connection_->Get(), inputFocus_ != None ? inputFocus_ : focused_->Id(), false,
                      GrabModeAsync, GrabModeAsync, CurrentTime);
    else
        XUngrabKeyboard(connection_->Get(), CurrentTime);
}

// Before a window disappears: to its owner, or else to the newest of the others. Without a window manager
// nobody else would do it.
void cXDesktop::PassFocusOn(cXWindow &window)
{
    if (focused_ != &window && inputFocus_ != window.Id())
        return;
    cXWindow *heir = window.Owner();
    for (const Window id : WindowIds()) {
        cXWindow *other = Find(id);
        if (!heir && other != &window && other->HasTitle() && !other->IsMinimised())
            heir = other;
    }
    if (heir)
        heir = &OpenOne(*heir);
    if (heir)
        TakeInputFocus(*heir);
    SetFocus(heir);
}

void cXDesktop::TakeInputFocus(cXWindow &window)
{
    cXWindow *titled = &window;
    while (titled && !titled->HasTitle())
        titled = titled->Owner();
    if (!titled || connection_->IsLost())
        return;
    inputFocus_ = titled->Id();
    lastFocusRequest_ = NextRequest(connection_->Get());
    XSetInputFocus(connection_->Get(), titled->Id(), RevertToParent, CurrentTime);
}

bool cXDesktop::MoveFocus(cXWindow &window)
{
    const bool hadFocus = focused_ != nullptr;
    // To ask again for what the window has would take it from a program that was given it this moment.
    if (hadFocus && focused_ != &window && &OpenOne(window) == &window) {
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

sSize cXDesktop::ScreenSize() const { return ScreenSizeOf(*connection_); }

sRect cXDesktop::WorkArea() const { return WorkAreaAt(*connection_, {}); }

int cXDesktop::Dpi() const { return DpiOf(*connection_); }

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

bool cXDesktop::CanPaste(bool isTextOnly)
{
    return !connection_->IsLost() && clipboard_.CanPaste(isTextOnly);
}

bool cXDesktop::KeepAwake(bool on)
{
    if (!on)
        awake_.reset();
    else if (!awake_)
        awake_.emplace();
    return true; // nobody waits to hear whether a service agrees
}

} // namespace tessaro::platform
