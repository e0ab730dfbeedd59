// A window of this program on an X server.

#pragma once

#include "platform/desktop.h"
#include "platform/desktop/window_pixels.h"

namespace tessaro::platform {

// Stands between the X server and the program for one window, which the rest of the program
// handles as a cWindow. What needs drawing gathers in two regions, for painting and for sending
// again, and NeedsPaint is true while either holds anything. Owner and blocker are plain pointers,
// which do not notice when the window they name is gone. The desktop, the connection and the
// events are held by reference, so they must outlive the window.
class cXDesktop;

class cXWindow : public cWindow {
public:
    cXWindow(cXDesktop &desktop, const sWindowRequest &request, cWindowEvents &events);
    // A copy would hold the same id_, and two objects would then stand for one window on the
    // server.
    cXWindow(const cXWindow &) = delete;
    cXWindow &operator=(const cXWindow &) = delete;
    ~cXWindow() override;

    int RunModal() override;
    void EndModal(int result) override;

    sRect ClientArea() const override;
    sRect WorkArea() const override;
    sRect LargestClientArea() const override;
    void Move(const sRect &clientArea) override;
    void SetMinimumSize(sSize size) override;
    void SetMaximumSize(sSize size) override;
    void SetTitle(std::u16string_view title) override;

    bool Minimise() override;
    bool Maximise() override;
    bool IsMinimised() const override;

    void Raise() override;
    bool Focus() override;
    bool HasFocus() const override;

    void Invalidate(const sRect &rect) override;
    void Invalidate() override;
    bool CaptureMouse(bool on) override;
    void SetCursor(eCursor cursor) override;

    Window Id() const { return id_; }
    cWindowEvents &Events() const { return events_; }
    eWindowKind Kind() const { return kind_; }
    bool HasTitle() const { return kind_ == eWindowKind::Modal || kind_ == eWindowKind::TopLevel; }
    cXWindow *Owner() const { return owner_; }
    // Has to come before the owner is destroyed, or Owner() would go on giving out a dangling
    // pointer.
    void ForgetOwner() { owner_ = nullptr; }

    // The modal window that shuts this one to input, if there is one.
    cXWindow *Blocker() const { return blocker_; }
    void SetBlocker(cXWindow *blocker) { blocker_ = blocker; }

    void Hide();
    // The server, or the person through it, has changed the size.
    void OnConfigured(const XConfigureEvent &event);
    // Sends nothing yet: several exposures in a row merge into one region.
    void OnExposed(const sRect &rect) { exposed_.Unite(rect); }
    bool NeedsPaint() const { return !damaged_.IsEmpty() || !exposed_.IsEmpty(); }
    void Paint();

private:
    void CreateOnServer(std::u16string_view title, sPoint place);
    void SendHints() const;
    void KeepToLimits();
    void Resize(sSize size);
    sSize Limited(sSize size) const;

    cXDesktop &desktop_;
    cConnection &connection_;
    cWindowEvents &events_;
    const eWindowKind kind_;
    const bool isResizable_;
    cXWindow *owner_;
    cXWindow *blocker_ = nullptr;

    // None as long as there is no window on the server.
    Window id_ = None;
    sSize size_;
    sSize minimum_;
    sSize maximum_;
    eCursor cursor_ = eCursor::Arrow;
    unsigned long lastMove_ = 0; // the number of the request
    std::shared_ptr<cWindowPixels> pixels_;
    cRegion damaged_; // to be painted
    cRegion exposed_; // to be sent again
};

} // namespace tessaro::platform
