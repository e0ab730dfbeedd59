#include "platform/desktop/x_window.h"

#include "base/text/utf8.h"
#include "platform/desktop/screen.h"
#include "platform/desktop/x_desktop.h"
#include "platform/program.h"

#include <X11/Xatom.h>
#include <X11/extensions/shape.h>
#include <algorithm>
#include <filesystem>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr long kEvents = ExposureMask | StructureNotifyMask | FocusChangeMask | KeyPressMask |
                         KeyReleaseMask | ButtonPressMask | ButtonReleaseMask | PointerMotionMask |
                         LeaveWindowMask;

const char *TypeFor(eWindowKind kind, bool hasOwner)
{
    switch (kind) {
    case eWindowKind::Popup:
        return "_NET_WM_WINDOW_TYPE_POPUP_MENU";
    case eWindowKind::Hint:
        return "_NET_WM_WINDOW_TYPE_TOOLTIP";
    case eWindowKind::Modal:
        if (hasOwner)
            return "_NET_WM_WINDOW_TYPE_DIALOG";
        [[fallthrough]];
    default:
        return "_NET_WM_WINDOW_TYPE_NORMAL";
    }
}

sPoint MiddleOf(const sRect &outer, sSize inner)
{
    return {outer.left + (outer.Width() - inner.width) / 2, outer.top + (outer.Height() - inner.height) / 2};
}

// In the middle of `around`, or at the nearest place that lies inside `room`.
sPoint PlaceFor(sSize size, const sRect &around, const sRect &room)
{
    const sPoint middle = MiddleOf(around, size);
    return {std::max(std::min(middle.x, room.right - size.width), room.left),
            std::max(std::min(middle.y, room.bottom - size.height), room.top)};
}

} // namespace

cXWindow::cXWindow(cXDesktop &desktop, const sWindowRequest &request, cWindowEvents &events)
    : desktop_(desktop), connection_(desktop.Connection()), events_(events), kind_(request.kind),
      isResizable_(request.isResizable), owner_(static_cast<cXWindow *>(request.owner)), size_(request.size)
{
    const sRect around = owner_ && !owner_->IsMinimised() ? owner_->ClientArea() : sRect{};
    const sRect workArea = WorkAreaAt(connection_, request.position.value_or(MiddleOf(around, {})));
    const sRect room = HasTitle() ? WithoutFrame(connection_, None, workArea) : workArea;
    if (HasTitle())
        size_ = {std::min(size_.width, room.Width()), std::min(size_.height, room.Height())};
    size_ = Limited(size_);
    const sPoint middle = PlaceFor(size_, around.IsEmpty() ? workArea : around, room);
    CreateOnServer(request.title, request.position.value_or(middle));
    pixels_ = std::make_shared<cWindowPixels>(connection_, size_);
    desktop_.Add(*this);
    Invalidate();
    XMapRaised(connection_.Get(), id_);
}

void cXWindow::CreateOnServer(std::u16string_view title, sPoint place)
{
    Display *display = connection_.Get();
    XSetWindowAttributes attributes{};
    attributes.background_pixmap = None; // or the server would clear what is about to be painted
    attributes.border_pixel = 0;
    attributes.bit_gravity = NorthWestGravity;
    attributes.override_redirect = !HasTitle();
    attributes.event_mask = kEvents;
    attributes.colormap = connection_.Colours();
    id_ = XCreateWindow(display, connection_.Root(), place.x, place.y, unsigned(size_.width),
                        unsigned(size_.height), 0, connection_.Depth(), InputOutput, connection_.GetVisual(),
                        CWBackPixmap | CWBorderPixel | CWBitGravity | CWOverrideRedirect | CWEventMask |
                            CWColormap,
                        &attributes);

    const auto named = [this](const char *name) { return long(connection_.Named(name)); };
    connection_.SetNumbers(id_, connection_.Named("_NET_WM_WINDOW_TYPE"), XA_ATOM,
                           {named(TypeFor(kind_, owner_ != nullptr))});
    if (owner_)
        XSetTransientForHint(display, id_, owner_->Id());
    if (kind_ == eWindowKind::Hint) // the mouse sees what is below it
        XShapeCombineRectangles(display, id_, ShapeInput, 0, 0, nullptr, 0, ShapeSet, YXBanded);
    if (!HasTitle())
        return;

    if (kind_ == eWindowKind::Modal && owner_)
        connection_.SetNumbers(id_, connection_.Named("_NET_WM_STATE"), XA_ATOM,
                               {named("_NET_WM_STATE_MODAL")});
    connection_.SetNumbers(id_, connection_.Named("_NET_WM_PID"), XA_CARDINAL, {getpid()});
    connection_.SetNumbers(id_, connection_.Named("_NET_WM_ICON"), XA_CARDINAL, desktop_.Icon());
    Atom closing = connection_.Named("WM_DELETE_WINDOW");
    XSetWMProtocols(display, id_, &closing, 1);
    std::string name = std::filesystem::path(ProgramPath()).filename(); // which menu entry it belongs to
    std::string className = "Tessaro";
    XClassHint classHint{name.data(), className.data()};
    XWMHints hints{};
    hints.flags = InputHint | StateHint;
    hints.input = true;
    hints.initial_state = NormalState;
    XSetWMProperties(display, id_, nullptr, nullptr, nullptr, 0, nullptr, &hints, &classHint);
    SetTitle(title);
    SendHints();
}

cXWindow::~cXWindow()
{
    desktop_.Remove(*this);
    pixels_.reset();
    if (!connection_.IsLost())
        XDestroyWindow(connection_.Get(), id_);
}

int cXWindow::RunModal() { return desktop_.RunModal(*this); }

void cXWindow::EndModal(int result)
{
    desktop_.EndLoops(result, id_);
    if (kind_ == eWindowKind::Popup) // or it would stand over a dialog that has begun inside its loop
        Hide();
}

sRect cXWindow::ClientArea() const
{
    sPoint corner;
    Window child = None;
    if (!connection_.IsLost())
        XTranslateCoordinates(connection_.Get(), id_, connection_.Root(), 0, 0, &corner.x, &corner.y, &child);
    return sRect::At(corner, size_);
}

sRect cXWindow::WorkArea() const { return WorkAreaAt(connection_, MiddleOf(ClientArea(), {})); }

sRect cXWindow::LargestClientArea() const { return WithoutFrame(connection_, id_, WorkArea()); }

sSize cXWindow::Limited(sSize size) const
{
    const auto limit = [](int length, int minimum, int maximum, int screen) {
        const int allowed = std::max({maximum > 0 ? std::min(length, maximum) : length, minimum, 1});
        return std::min(allowed, screen);
    };
    const sSize screen = ScreenSizeOf(connection_);
    return {limit(size.width, minimum_.width, maximum_.width, screen.width),
            limit(size.height, minimum_.height, maximum_.height, screen.height)};
}

void cXWindow::Move(const sRect &clientArea)
{
    if (connection_.IsLost())
        return;
    const sSize size = Limited(clientArea.Size());
    const bool isNew = size != size_;
    if (HasTitle() && !isResizable_ && isNew) {
        // The manager holds the window to its size until it is told the new one.
        size_ = size;
        SendHints();
    }
    lastMove_ = NextRequest(connection_.Get());
    XMoveResizeWindow(connection_.Get(), id_, clientArea.left, clientArea.top, unsigned(size.width),
                      unsigned(size.height));
    if (isNew)
        Resize(size);
}

void cXWindow::OnConfigured(const XConfigureEvent &event)
{
    // What the server tells of the time before the last move is out of date.
    const sSize size{event.width, event.height};
    if (event.serial >= lastMove_ && size != size_)
        Resize(size);
}

void cXWindow::Resize(sSize size)
{
    const auto before = std::move(pixels_);
    pixels_ = std::make_shared<cWindowPixels>(connection_, size);
    size_ = size;

    // What was painted stays, and only what is new needs to be.
    const cRegion all(pixels_->Get().Bounds());
    pixels_->ForDrawing().Copy(all, {0, 0}, before->Get(), before->Get().Bounds());
    cRegion added = all;
    added.Subtract(before->Get().Bounds());
    damaged_.Unite(added);
    damaged_.Intersect(all);
    exposed_.Intersect(all);
    desktop_.OnDamage();
    desktop_.Guarded([this, size] { events_.OnSize(size); });
}

void cXWindow::SetMinimumSize(sSize size)
{
    const sSize most = size == sSize{} ? size : LargestClientArea().Size();
    minimum_ = {std::min(size.width, most.width), std::min(size.height, most.height)};
    KeepToLimits();
}

void cXWindow::SetMaximumSize(sSize size)
{
    maximum_ = size;
    KeepToLimits();
}

void cXWindow::KeepToLimits()
{
    SendHints();
    if (const sSize size = Limited(size_); size != size_)
        Move(sRect::At(PlaceFor(size, ClientArea(), LargestClientArea()), size));
}

void cXWindow::SendHints() const
{
    if (!HasTitle() || connection_.IsLost())
        return;
    const auto orElse = [](int length, int other) { return length > 0 ? length : other; };
    XSizeHints hints{};
    hints.flags = USPosition | PPosition | PWinGravity | PMinSize | PMaxSize; // it stands where it was put
    hints.win_gravity = StaticGravity; // positions are those of the client area
    hints.min_width = isResizable_ ? orElse(minimum_.width, 1) : size_.width;
    hints.min_height = isResizable_ ? orElse(minimum_.height, 1) : size_.height;
    hints.max_width = isResizable_ ? orElse(maximum_.width, INT16_MAX) : size_.width;
    hints.max_height = isResizable_ ? orElse(maximum_.height, INT16_MAX) : size_.height;
    XSetWMNormalHints(connection_.Get(), id_, &hints);
}

void cXWindow::SetTitle(std::u16string_view title)
{
    if (!HasTitle() || connection_.IsLost())
        return;
    const std::string name = WideToHostText(title);
    Xutf8SetWMProperties(connection_.Get(), id_, name.c_str(), name.c_str(), nullptr, 0, nullptr, nullptr,
                         nullptr);
    XChangeProperty(connection_.Get(), id_, connection_.Named("_NET_WM_NAME"),
                    connection_.Named("UTF8_STRING"), 8, PropModeReplace,
                    reinterpret_cast<const unsigned char *>(name.data()), int(name.size()));
}

bool cXWindow::Minimise()
{
    return !connection_.IsLost() && connection_.HasManager() &&
           XIconifyWindow(connection_.Get(), id_, DefaultScreen(connection_.Get()));
}

bool cXWindow::Maximise()
{
    if (connection_.IsLost() || !connection_.HasManager())
        return false;
    constexpr long kAdd = 1;
    constexpr long kFromProgram = 1;
    connection_.AskManager(id_, "_NET_WM_STATE",
                           {kAdd, long(connection_.Named("_NET_WM_STATE_MAXIMIZED_VERT")),
                            long(connection_.Named("_NET_WM_STATE_MAXIMIZED_HORZ")), kFromProgram});
    return true;
}

bool cXWindow::IsMinimised() const
{
    if (connection_.IsLost())
        return false;
    const std::vector<long> state = connection_.Numbers(id_, "WM_STATE", connection_.Named("WM_STATE"));
    return !state.empty() && state[0] == IconicState;
}

void cXWindow::Raise()
{
    if (connection_.IsLost())
        return;
    XMapRaised(connection_.Get(), id_); // mapped already, unless it is minimised
    if (HasTitle() && connection_.HasManager()) {
        constexpr long kFromProgram = 1;
        connection_.AskManager(id_, "_NET_ACTIVE_WINDOW", {kFromProgram, long(connection_.LastInput()), 0});
    } else {
        desktop_.TakeInputFocus(*this);
    }
}

bool cXWindow::Focus() { return desktop_.MoveFocus(*this); }

bool cXWindow::HasFocus() const { return desktop_.Focused() == this; }

void cXWindow::Invalidate(const sRect &rect)
{
    damaged_.Unite(rect.Intersected({0, 0, size_.width, size_.height}));
    desktop_.OnDamage();
}

void cXWindow::Invalidate() { Invalidate({0, 0, size_.width, size_.height}); }

void cXWindow::Paint()
{
    const cRegion damaged = std::exchange(damaged_, {});
    cRegion changed = std::exchange(exposed_, {});
    changed.Unite(damaged);
    if (!damaged.IsEmpty()) {
        // The handler may change the size, or destroy the window.
        const std::shared_ptr<cWindowPixels> pixels = pixels_;
        cXDesktop &desktop = desktop_;
        const Window id = id_;
        desktop.Guarded([&] { events_.OnPaint(pixels->ForDrawing(), damaged); });
        if (desktop.Find(id) != this)
            return;
        if (pixels != pixels_)
            Invalidate();
    }
    pixels_->Send(id_, changed);
}

bool cXWindow::CaptureMouse(bool on) { return desktop_.CaptureMouse(*this, on); }

void cXWindow::SetCursor(eCursor cursor)
{
    if (cursor == cursor_ || connection_.IsLost())
        return;
    cursor_ = cursor;
    XDefineCursor(connection_.Get(), id_, desktop_.CursorFor(cursor));
}

void cXWindow::Hide()
{
    if (connection_.IsLost())
        return;
    if (HasTitle())
        XWithdrawWindow(connection_.Get(), id_, DefaultScreen(connection_.Get()));
    else
        XUnmapWindow(connection_.Get(), id_);
    XSync(connection_.Get(), false); // or the next click could still go to it
}

} // namespace tessaro::platform
