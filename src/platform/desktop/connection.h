// The connection to the X server, with what the rest of this folder needs of it.
//
// A server that goes away does not end the program: from then on IsLost is true and nothing may be asked of
// it.

#pragma once

#include "platform/desktop.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace tessaro::platform {

class cConnection {
public:
    // Null when there is no display, or none with 8 bits for each colour; `why` is changed only for the
    // latter.
    static std::unique_ptr<cConnection> Open(cDesktop::eFailure &why);

    cConnection(Display *display, const XVisualInfo &visual); // for Open
    cConnection(const cConnection &) = delete;
    cConnection &operator=(const cConnection &) = delete;
    ~cConnection();

    Display *Get() const { return display_; }
    Window Root() const { return DefaultRootWindow(display_); }
    Visual *GetVisual() const { return visual_; }
    int Depth() const { return depth_; } // 24, or 32 with alpha
    Colormap Colours() const { return colours_; }
    bool IsLost() const { return isLost_; }

    // When the person last did something; the window manager wants to know why a window comes forward.
    Time LastInput() const { return lastInput_; }
    void SetLastInput(Time time) { lastInput_ = time; }

    Atom Named(const char *name) const { return XInternAtom(display_, name, false); }
    // Whether the server refused something that was asked for during the call.
    template <class Call> bool Refuses(Call call) const
    {
        XSync(display_, false);
        const int before = Refusals();
        call();
        XSync(display_, false);
        return Refusals() != before;
    }

    // Numbers and window identifiers are `long` in Xlib whatever their size on the wire. Empty when the
    // property is missing or has another type.
    std::vector<long> Numbers(Window window, const char *property, Atom type) const;
    void SetNumbers(Window window, Atom property, Atom type, const std::vector<long> &numbers) const;
    // Asks the window manager for something, in the way of the desktop standards.
    void AskManager(Window window, const char *request, const std::vector<long> &details) const;
    bool HasManager() const;

private:
    static int Refusals();

    Display *const display_;
    Visual *const visual_;
    const int depth_;
    Colormap colours_;
    bool isLost_ = false;
    Time lastInput_ = CurrentTime;
};

} // namespace tessaro::platform
