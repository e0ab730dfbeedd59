#include "platform/desktop/connection.h"

#include <X11/Xatom.h>
#include <algorithm>

namespace tessaro::platform {
namespace {

int refusals = 0; // of the one connection that there is at a time

// A screen with fewer or more colours still has a visual with alpha, for the sake of transparent windows.
bool FindVisual(Display *display, XVisualInfo &visual)
{
    for (const int depth : {24, 32}) {
        if (XMatchVisualInfo(display, DefaultScreen(display), depth, TrueColor, &visual) &&
            visual.red_mask == 0xFF0000 && visual.blue_mask == 0xFF)
            return true;
    }
    return false;
}

} // namespace

std::unique_ptr<cConnection> cConnection::Open(cDesktop::eFailure &why)
{
    Display *display = XOpenDisplay(nullptr);
    if (!display)
        return nullptr;
    // A window that another program has just closed is no reason to end, nor is a lost server.
    XSetErrorHandler([](Display *, XErrorEvent *) { return ++refusals; });
    XSetIOErrorHandler([](Display *) { return 0; });
    XVisualInfo visual;
    if (!FindVisual(display, visual)) {
        XCloseDisplay(display);
        why = cDesktop::eFailure::TooFewColours;
        return nullptr;
    }
    return std::make_unique<cConnection>(display, visual);
}

cConnection::cConnection(Display *display, const XVisualInfo &visual)
    : display_(display), visual_(visual.visual), depth_(visual.depth)
{
    XSetIOErrorExitHandler(
        display_, [](Display *, void *connection) { static_cast<cConnection *>(connection)->isLost_ = true; },
        this);
    colours_ = XCreateColormap(display_, Root(), visual_, AllocNone);
}

cConnection::~cConnection() { XCloseDisplay(display_); }

int cConnection::Refusals() { return refusals; }

std::vector<long> cConnection::Numbers(Window window, const char *property, Atom type) const
{
    constexpr long kMost = 1024;
    Atom foundType = None;
    int format = 0;
    unsigned long count = 0;
    unsigned long rest = 0;
    unsigned char *data = nullptr;
    std::vector<long> numbers;
    if (XGetWindowProperty(display_, window, Named(property), 0, kMost, false, type, &foundType, &format,
                           &count, &rest, &data) == 0 &&
        data && foundType == type && format == 32) {
        const long *values = reinterpret_cast<const long *>(data);
        numbers.assign(values, values + count);
    }
    if (data)
        XFree(data);
    return numbers;
}

void cConnection::SetNumbers(Window window, Atom property, Atom type, const std::vector<long> &numbers) const
{
    XChangeProperty(display_, window, property, type, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char *>(numbers.data()), int(numbers.size()));
}

void cConnection::AskManager(Window window, const char *request, const std::vector<long> &details) const
{
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = Named(request);
    event.xclient.format = 32;
    std::copy(details.begin(), details.end(), event.xclient.data.l);
    XSendEvent(display_, Root(), false, SubstructureRedirectMask | SubstructureNotifyMask, &event);
}

bool cConnection::HasManager() const
{
    // The window that it names must name itself, or it is a leftover of a manager that has ended.
    const std::vector<long> named = Numbers(Root(), "_NET_SUPPORTING_WM_CHECK", XA_WINDOW);
    return !named.empty() && Numbers(Window(named[0]), "_NET_SUPPORTING_WM_CHECK", XA_WINDOW) == named;
}

} // namespace tessaro::platform
