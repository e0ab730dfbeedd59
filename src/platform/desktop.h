// Windows, and what people do with them: mouse, keys, clipboard, screen.
//
// One thread, the one that opened the desktop, owns it and its windows and is the only one that may call
// them; a window is closed before its desktop. WakeDesktop is the exception: any thread may
// call it.
//
// Everything happens inside cWindow::RunModal: it serves all windows, first those who woke it, then what
// people did, then the painting, which never waits longer than 50 ms. There are no timers; while nothing
// happens, the thread sleeps. Nothing is called back from anywhere else, but for the size and the focus of a
// window, which are told within the call that changes them.

#pragma once

#include "platform/surface.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tessaro::platform {

// Keys are known by the place they have on the keyboard: Ctrl+C is the same key under a Russian layout.
// Digits and letters have the code of their capital character.
enum eKey : int {
    kKeyBackspace = 8,
    kKeyTab = 9,
    kKeyEnter = 13,
    kKeyPause = 19,
    kKeyEscape = 27,
    kKeySpace = 32,
    kKeyPageUp = 33,
    kKeyPageDown = 34,
    kKeyEnd = 35,
    kKeyHome = 36,
    kKeyLeft = 37,
    kKeyUp = 38,
    kKeyRight = 39,
    kKeyDown = 40,
    kKeyInsert = 45,
    kKeyDelete = 46,
    kKeyMenu = 93,
    kKeyPad0 = 96, // to 9
    kKeyPadMultiply = 106,
    kKeyPadAdd = 107,
    kKeyPadSeparator = 108,
    kKeyPadSubtract = 109,
    kKeyPadDecimal = 110,
    kKeyPadDivide = 111,
    kKeyF1 = 112, // to F12
    kKeySemicolon = 0xBA,
    kKeyEquals = 0xBB,
    kKeyComma = 0xBC,
    kKeyMinus = 0xBD,
    kKeyPeriod = 0xBE,
    kKeySlash = 0xBF,
    kKeyBackquote = 0xC0,
    kKeyLeftBracket = 0xDB,
    kKeyBackslash = 0xDC,
    kKeyRightBracket = 0xDD,
    kKeyQuote = 0xDE,
};

// AltGr is none of them.
struct sModifiers {
    bool shift = false;
    bool control = false;
    bool alt = false;

    friend bool operator==(const sModifiers &, const sModifiers &) = default;
};

enum class eMouseButton { Left = 1, Right = 2 };

enum class eCursor {
    Arrow,
    Text,
    Wait,
    Hand,
    WestEast,
    NorthSouth,
    NorthEastSouthWest,
    NorthWestSouthEast,
};

// What a window tells its owner. Points are those of the client area and may lie outside it while the mouse
// is captured. Any of these may open, run and destroy windows, this one too.
class cWindowEvents {
public:
    virtual ~cWindowEvents() = default;

    // The person wants to close it. After a yes a modal window ends with 0; any other disappears, and
    // OnClosed tells its owner to destroy it.
    virtual bool CanClose() { return true; }
    virtual void OnClosed() {}
    // The person logs out or the machine shuts down. After a yes of every window all modal loops end with 0,
    // and none begins any more.
    virtual bool CanEndSession() { return true; }

    virtual void OnSize(sSize /*client*/) {}
    // The surface has the size of the client area and keeps what was painted before; only what is damaged
    // goes to the screen.
    virtual void OnPaint(cSurface & /*surface*/, const cRegion & /*damaged*/) {}

    virtual void OnFocus() {}
    virtual void OnFocusLost() {}

    virtual void OnMouseButton(sPoint /*at*/, eMouseButton /*button*/, bool /*isDown*/, sModifiers /*held*/)
    {
    }
    virtual void OnMouseMove(sPoint /*at*/) {}
    virtual void OnMouseLeave() {}
    // Another window began to run, which ends what CaptureMouse began.
    virtual void OnCaptureLost() {}
    virtual void OnMouseWheel(sPoint /*at*/, bool /*isUp*/, int /*notches*/, sModifiers /*held*/) {}

    // One press gives at most one of each, the character first: no character while Control is held or for a
    // key like Tab, no key for a letter that was composed of several. Shift, Control and Alt alone give
    // nothing.
    virtual void OnCharacter(char16_t /*character*/, sModifiers /*held*/) {}
    virtual void OnKey(int /*code, see eKey*/, sModifiers /*held*/) {}
    // Alt went down and up with nothing between.
    virtual void OnAltKey() {}
};

enum class eWindowKind {
    Modal,    // has a title; made to be run
    Popup,    // a list or a small editor at its place, without a title; made to be run
    TopLevel, // has a title and lives beside the others
    Hint,     // above all others; takes neither focus nor mouse
};

class cWindow;

struct sWindowRequest {
    eWindowKind kind = eWindowKind::Modal;
    std::u16string title{};
    cWindow *owner = nullptr;
    // Where on the screen the client area begins; none for the middle of the owner, or of the screen without
    // one.
    std::optional<sPoint> position{};
    sSize size{}; // of the client area; never larger than the screen, or than the work area with a title
    bool isResizable = false;
};

// A window, visible from its creation until it is destroyed or its modal run has ended. All sizes are those
// of the client area, in pixels.
class cWindow {
public:
    virtual ~cWindow() = default;

    // Serves all windows until EndModal is called for this one, and answers its result. Meanwhile the owner
    // takes no input; it has the focus again before this window disappears. -1 when the connection to the
    // screen is lost or the session has ended.
    virtual int RunModal() = 0;
    // Only marks the end: RunModal returns when the loops that began inside it have ended too. A popup
    // disappears at once.
    virtual void EndModal(int result) = 0;

    // On the screen.
    virtual sRect ClientArea() const = 0;
    // What panels leave free of the monitor that the window is on.
    virtual sRect WorkArea() const = 0;
    // The same without the room that title and frame take.
    virtual sRect LargestClientArea() const = 0;

    // Within the limits below.
    virtual void Move(const sRect &clientArea) = 0;
    // 0 or less for no limit. The window keeps to them at once; a minimum is cut to what the screen has room
    // for.
    virtual void SetMinimumSize(sSize size) = 0;
    virtual void SetMaximumSize(sSize size) = 0;
    virtual void SetTitle(std::u16string_view title) = 0;

    // False when no window manager is there to do it.
    virtual bool Minimise() = 0;
    virtual bool Maximise() = 0;
    virtual bool IsMinimised() const = 0;

    // Brings it before the others, and the focus to it.
    virtual void Raise() = 0;
    // Whether a window of the program had the focus before.
    virtual bool Focus() = 0;
    virtual bool HasFocus() const = 0;

    // Painted later, all at once.
    virtual void Invalidate(const sRect &rect) = 0;
    virtual void Invalidate() = 0;

    // All of the mouse comes to this window, wherever it is, until this is called with false.
    virtual bool CaptureMouse(bool on) = 0;
    // Stays until it is changed.
    virtual void SetCursor(eCursor cursor) = 0;
};

class cDesktopEvents {
public:
    virtual ~cDesktopEvents() = default;

    // Somebody has called WakeDesktop, perhaps several times.
    virtual void OnWoken() = 0;
    // No window will run any more: the session has ended, or the connection to the screen is lost.
    virtual void OnEnded() {}
    // An exception escaped from one of the events; it is being handled when this is called, and ends here.
    virtual void OnException() noexcept = 0;
};

// Has OnWoken called on the desktop's thread, and never waits. False when no desktop is open, and after
// OnEnded.
bool WakeDesktop();

class cDesktop {
public:
    enum class eFailure { NoDisplay, TooFewColours };
    // Null when there is no display that will do, and then `why` tells. One can be open at a time.
    static std::unique_ptr<cDesktop> Open(cDesktopEvents &events, eFailure *why = nullptr);

    virtual ~cDesktop() = default;

    // Null when the size is not positive or the connection to the screen is lost.
    virtual std::unique_ptr<cWindow> CreateWindow(const sWindowRequest &request, cWindowEvents &events) = 0;
    // What windows with a title show from now on, in several sizes.
    virtual void SetIcon(std::span<const sPicture> sizes) = 0;

    virtual sSize ScreenSize() const = 0;
    // What panels leave free of the first monitor.
    virtual sRect WorkArea() const = 0;
    virtual int Dpi() const = 0;

    // The clipboard holds a text or bytes. Bytes are for this program's own kind of data; without them
    // BytesFromClipboard answers the text in UTF-16, least byte first, with its terminator. Nothing when
    // there is none, when it is larger than 64 MiB, or when the program that has it does not answer within 2
    // seconds.
    virtual bool CopyText(std::u16string_view text) = 0;
    virtual bool CopyBytes(std::span<const uint8_t> bytes) = 0;
    virtual std::optional<std::u16string> PasteText() = 0;
    virtual std::optional<std::vector<uint8_t>> PasteBytes() = 0;
    // Whether there is a text, or else bytes, without fetching them.
    virtual bool CanPaste(bool isTextOnly) = 0;

    // Keeps the machine from falling asleep until this is called with false. False when nobody can do that.
    virtual bool KeepAwake(bool on) = 0;
};

} // namespace tessaro::platform
