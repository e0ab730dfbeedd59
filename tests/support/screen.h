// A screen of its own, and someone in front of it: keys and the mouse reach the program as those of a person
// do.
//
// Keys are named by their place on the keyboard, as its layout files name them: "AD01" is the first of the
// upper row of letters, "LCTL" the left Control key. "LCTL+AB03" holds the one while it presses the other.

#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <sys/types.h>
#include <vector>

struct _XDisplay;

namespace tessaro {

class cTestScreen {
public:
    // Starts an X server that this process and all that it starts use from now on.
    explicit cTestScreen(const std::string &sizeAndDepth = "1280x1024x24");
    cTestScreen(const cTestScreen &) = delete;
    cTestScreen &operator=(const cTestScreen &) = delete;
    ~cTestScreen();

    void SetLayout(const std::string &layout); // "de"
    // For programs that start from now on.
    void SetDpi(int dpi);
    void Press(const std::string &keys);
    void Type(const std::string &keys); // several, with blanks between
    void Hold(const std::string &key, bool isDown);
    void MoveMouse(int x, int y);
    void Click(int button = 1); // 1 left, 2 middle, 3 right, 4 wheel up, 5 wheel down
    void HoldButton(int button, bool isDown);

    uint32_t ColourAt(int x, int y) const;
    bool ShowsColourIn(int x, int y, int width, int height, uint32_t colour) const; // 0x00RRGGBB
    // Of a window, with its alpha where it has that.
    uint32_t PixelOf(const std::string &title, int x, int y) const;
    // What the button in a title bar does.
    void AskToClose(const std::string &title);
    // Gives a window the keys, as a window manager does.
    void Focus(const std::string &title);
    // Takes the keys away from all windows, as another program does for itself.
    void FocusNothing();
    // Ends the X server under the program.
    void Crash();

    // Another program, until the end of the test at the latest.
    void Start(const std::string &command);

private:
    _XDisplay *display_ = nullptr;
    pid_t server_ = 0;
    std::vector<pid_t> others_;
};

// What a command prints.
std::string OutputOf(const std::string &command);

// Waits up to half a minute for something that another thread or program brings about.
bool Eventually(const std::function<bool()> &condition);

// Waits until a thread of this process sleeps for good, so that it does not wake up once in a while.
bool FallsAsleep(pid_t thread);

} // namespace tessaro
