// The program's place on an X server: it hands events to the windows and keeps the loops in which that
// happens.

#pragma once

#include "platform/desktop/awake.h"
#include "platform/desktop/clipboard.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/session_end.h"
#include "platform/desktop/wake_up.h"
#include "platform/desktop/x_window.h"

#include <chrono>
#include <map>

namespace tessaro::platform {

class cXDesktop : public cDesktop {
public:
    cXDesktop(std::unique_ptr<cConnection> connection, cDesktopEvents &events);
    ~cXDesktop() override;

    std::unique_ptr<cWindow> CreateWindow(const sWindowRequest &request, cWindowEvents &events) override;
    void SetIcon(std::span<const sPicture> sizes) override;
    sSize ScreenSize() const override;
    sRect WorkArea() const override;
    int Dpi() const override;

    bool CopyText(std::u16string_view text) override;
    bool CopyBytes(std::span<const uint8_t> bytes) override;
    std::optional<std::u16string> PasteText() override;
    std::optional<std::vector<uint8_t>> PasteBytes() override;
    bool CanPaste(bool isTextOnly) override;
    bool KeepAwake(bool on) override;

    // For its windows.
    cConnection &Connection() { return *connection_; }
    const std::vector<long> &Icon() const { return icon_; }
    Cursor CursorFor(eCursor cursor);
    void Add(cXWindow &window);
    void Remove(cXWindow &window);
    cXWindow *Find(Window id) const;
    int RunModal(cXWindow &window);
    void EndLoops(int result, Window window = None); // of all windows without one
    cXWindow *Focused() const { return focused_; }
    // Has the server send the keys to this window, or to the one that owns it.
    void TakeInputFocus(cXWindow &window);
    // The same unless the person works with another program. Whether a window had the focus before.
    bool MoveFocus(cXWindow &window);
    bool CaptureMouse(cXWindow &window, bool on);
    void OnDamage();
    // Nothing that a handler throws gets past this.
    template <class Call> void Guarded(Call call)
    {
        try {
            call();
        } catch (...) {
            events_.OnException();
        }
    }

private:
    struct sLoop {
        Window window;
        std::optional<int> result{};
    };

    void Serve(const sLoop &loop);
    void ServeWakeUps(const sLoop &loop);
    void Sleep();
    void PaintAll();
    void PaintWhenDue();
    void EndSession();
    void End(int result); // of all windows, and for good
    void Hide(Window id);

    // The window that takes the input for this one: itself, or the modal window that shuts it.
    static cXWindow &OpenOne(cXWindow &window);
    std::vector<Window> WindowIds() const;
    void SetFocus(cXWindow *window);
    void HoldKeyboard(bool on);
    void PassFocusOn(cXWindow &window);
    void Handle(XEvent &event);
    void HandleKey(XKeyEvent &event);
    void HandleButton(const XButtonEvent &event);
    int TakeNotchesLike(const XButtonEvent &event);
    void HandleMotion(XMotionEvent event);
    void HandleFocus(const XFocusChangeEvent &event);
    void HandleClose(cXWindow &window);

    const std::unique_ptr<cConnection> connection_;
    cDesktopEvents &events_;
    cWakeUp &wakeUp_;
    cSessionEnd sessionEnd_;
    cKeyboard keyboard_;
    cClipboard clipboard_;
    std::map<eCursor, Cursor> cursors_;
    std::vector<long> icon_;
    std::optional<cAwake> awake_;

    std::map<Window, cXWindow *> windows_; // the newest last
    std::vector<sLoop *> loops_;           // the innermost last
    bool hasSessionEnded_ = false;
    bool isAskingForEnd_ = false;
    std::optional<std::chrono::steady_clock::time_point> damagedSince_;

    cXWindow *focused_ = nullptr; // of the program's own windows
    Window inputFocus_ = None;    // of those with a title, the one that the server sends the keys to
    unsigned long lastFocusRequest_ = 0;
    cXWindow *capturing_ = nullptr;
    bool isKeyboardHeld_ = false;
    bool isAltAlone_ = false; // it is down, and nothing happened since
};

} // namespace tessaro::platform
