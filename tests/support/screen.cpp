/*
 * Runs a private Xvfb server and plays its user over one Xlib connection: input goes in as XTest
 * events, pixels come back through XGetImage, and windows are found by title. The constructor puts
 * the server's number into DISPLAY, so programs and commands started later reach the same screen.
 * The methods that send input end with XSync, so the server has handled it when they return; what
 * a program makes of it comes later and is awaited with Eventually.
 */
#include "support/screen.h"

#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace tessaro {
namespace {

// It dies with this program. What it writes to its descriptor 3 goes to `output`.
pid_t Spawn(const std::string &command, int output = -1)
{
    // The exec puts the command in the shell's place, so the pid belongs to the command itself and
    // End kills no mere shell.
    const std::string line = "exec " + command + " >/dev/null 2>&1";
    const pid_t process = fork();
    if (process == 0) {
        // Survives the execl below; the kernel sends the signal when the thread that forked ends.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (output >= 0)
            dup2(output, 3);
        execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
        // Reached when the shell cannot be run; _exit skips the exit handlers and buffers copied
        // from the parent.
        _exit(127);
    }
    return process;
}

void End(pid_t process)
{
    // SIGKILL cannot be caught, and the wait reaps the process, so it is gone on return.
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
}

// Looks the place up in the server's own key names, so the answer does not depend on the layout.
// No key has the code 0, which thus stands for not found.
unsigned KeyAt(Display *display, const std::string &place)
{
    XkbDescPtr keyboard = XkbGetMap(display, 0, XkbUseCoreKbd);
    XkbGetNames(display, XkbKeyNamesMask, keyboard);
    unsigned found = 0;
    for (unsigned key = keyboard->min_key_code; key <= keyboard->max_key_code; ++key) {
        // A name of four characters has no zero after it, hence the bounded comparison.
        if (strncmp(keyboard->names->keys[key].name, place.c_str(), XkbKeyNameLength) == 0)
            found = key;
    }
    XkbFreeKeyboard(keyboard, 0, true);
    if (found == 0)
        throw std::invalid_argument("no key " + place);
    return found;
}

uint32_t PixelAt(Display *display, Window window, int x, int y)
{
    XImage *image = XGetImage(display, window, x, y, 1, 1, AllPlanes, ZPixmap);
    const uint32_t pixel = uint32_t(XGetPixel(image, 0, 0));
    XDestroyImage(image);
    return pixel;
}

// Also below the frames that a window manager puts around windows. 0 when there is none.
Window FindTitled(Display *display, Window below, const std::string &title)
{
    // Without a title the name stays null, and the && keeps it from being compared.
    char *name = nullptr;
    const bool isFound = XFetchName(display, below, &name) && name == title;
    XFree(name);
    if (isFound)
        return below;
    Window root = 0;
    Window parent = 0;
    Window *children = nullptr;
    unsigned count = 0;
    // Children come from the bottom of the stack upwards, so of two siblings with one title the
    // lower is found.
    XQueryTree(display, below, &root, &parent, &children, &count);
    Window found = 0;
    for (unsigned i = 0; i < count && !found; ++i)
        found = FindTitled(display, children[i], title);
    XFree(children);
    return found;
}

} // namespace

cTestScreen::cTestScreen(const std::string &sizeAndDepth)
{
    int ends[2];
    if (pipe(ends) != 0)
        throw std::runtime_error("no pipe");
    // Without -r it repeats a key that a busy machine holds for long.
    server_ =
        Spawn("Xvfb -r -displayfd 3 -screen 0 " + sizeAndDepth + " -dpi 96 -noreset -nolisten tcp", ends[1]);
    // With this copy left open, the read below would never end if the server died early.
    close(ends[1]);
    std::string number;
    // Blocks until the server is ready and writes its number: "5\n" becomes the display ":5".
    for (char digit = 0; read(ends[0], &digit, 1) == 1 && digit != '\n';)
        number += digit;
    close(ends[0]);
    setenv("DISPLAY", (":" + number).c_str(), 1);
    display_ = XOpenDisplay(nullptr);
    if (!display_)
        throw std::runtime_error("no Xvfb");
}

cTestScreen::~cTestScreen()
{
    if (display_)
        XCloseDisplay(display_);
    for (const pid_t process : others_)
        End(process);
    // It is 0 after Crash, and kill would take 0 for the whole process group of the test.
    if (server_)
        End(server_);
}

void cTestScreen::SetLayout(const std::string &layout) { OutputOf("setxkbmap -layout " + layout); }

void cTestScreen::SetDpi(int dpi)
{
    // Replaces all resources of the screen, which programs read as they start.
    const std::string setting = "Xft.dpi:\t" + std::to_string(dpi) + "\n";
    XChangeProperty(display_, DefaultRootWindow(display_), XA_RESOURCE_MANAGER, XA_STRING, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char *>(setting.data()), int(setting.size()));
    XSync(display_, false);
}

void cTestScreen::Hold(const std::string &key, bool isDown)
{
    // The last argument is a delay, and CurrentTime is 0: at once.
    XTestFakeKeyEvent(display_, KeyAt(display_, key), isDown, CurrentTime);
    XSync(display_, false);
}

void cTestScreen::Press(const std::string &keys)
{
    std::vector<std::string> held;
    std::istringstream names(keys);
    for (std::string name; std::getline(names, name, '+');) {
        Hold(name, true);
        held.push_back(name);
    }
    // Released in reverse: "LCTL+AB03" lets go of AB03 while LCTL is still down.
    for (auto name = held.rbegin(); name != held.rend(); ++name)
        Hold(*name, false);
}

void cTestScreen::Type(const std::string &keys)
{
    std::istringstream presses(keys);
    for (std::string press; presses >> press;)
        Press(press);
}

void cTestScreen::MoveMouse(int x, int y)
{
    XTestFakeMotionEvent(display_, -1, x, y, CurrentTime);
    XSync(display_, false);
}

void cTestScreen::HoldButton(int button, bool isDown)
{
    XTestFakeButtonEvent(display_, unsigned(button), isDown, CurrentTime);
    XSync(display_, false);
}

void cTestScreen::Click(int button)
{
    HoldButton(button, true);
    HoldButton(button, false);
}

uint32_t cTestScreen::ColourAt(int x, int y) const
{
    return PixelAt(display_, DefaultRootWindow(display_), x, y) & 0xFFFFFF;
}

uint32_t cTestScreen::PixelOf(const std::string &title, int x, int y) const
{
    // The title must exist, for the 0 that FindTitled answers otherwise is no window.
    return PixelAt(display_, FindTitled(display_, DefaultRootWindow(display_), title), x, y);
}

bool cTestScreen::ShowsColourIn(int x, int y, int width, int height, uint32_t colour) const
{
    XImage *image = XGetImage(display_, DefaultRootWindow(display_), x, y, unsigned(width), unsigned(height),
                              AllPlanes, ZPixmap);
    bool isThere = false;
    // Goes row by row through one copy of the area: at width 10, i = 23 is x 3, y 2.
    for (int i = 0; i < width * height && !isThere; ++i)
        isThere = (XGetPixel(image, i % width, i / width) & 0xFFFFFF) == colour;
    XDestroyImage(image);
    return isThere;
}

void cTestScreen::AskToClose(const std::string &title)
{
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = FindTitled(display_, DefaultRootWindow(display_), title);
    event.xclient.message_type = XInternAtom(display_, "WM_PROTOCOLS", false);
    event.xclient.format = 32;
    event.xclient.data.l[0] = long(XInternAtom(display_, "WM_DELETE_WINDOW", false));
    // The mask 0 sends it to the client that created the window, whatever events that selected.
    XSendEvent(display_, event.xclient.window, false, 0, &event);
    XSync(display_, false);
}

void cTestScreen::Focus(const std::string &title)
{
    XSetInputFocus(display_, FindTitled(display_, DefaultRootWindow(display_), title), RevertToNone,
                   CurrentTime);
    XSync(display_, false);
}

void cTestScreen::FocusNothing()
{
    XSetInputFocus(display_, None, RevertToNone, CurrentTime);
    XSync(display_, false);
}

void cTestScreen::Crash()
{
    // Closed first, since Xlib ends the program when it finds its server gone. The cleared fields
    // tell the destructor that nothing is left to do.
    XCloseDisplay(display_);
    display_ = nullptr;
    End(server_);
    server_ = 0;
}

void cTestScreen::Start(const std::string &command) { others_.push_back(Spawn(command)); }

std::string OutputOf(const std::string &command)
{
    FILE *pipe = popen(command.c_str(), "r");
    std::string output;
    char piece[4096];
    // Reads to the end of the output before pclose, so a command with much to print does not
    // block.
    while (const size_t count = fread(piece, 1, sizeof piece, pipe))
        output.append(piece, count);
    pclose(pipe);
    return output;
}

bool Eventually(const std::function<bool()> &condition)
{
    using namespace std::chrono_literals;
    // The time is looked at after a failed check, so the condition is tried at least once.
    const auto end = std::chrono::steady_clock::now() + 30s;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(1ms);
    }
    return true;
}

bool FallsAsleep(pid_t thread)
{
    const auto timesWoken = [&] {
        // Names this process by number, for in grep /proc/self would be grep itself. The thread is
        // a kernel thread id.
        return OutputOf("grep ctxt_switches /proc/" + std::to_string(getpid()) + "/task/" +
                        std::to_string(thread) + "/status");
    };
    return Eventually([&] {
        const std::string before = timesWoken();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        // Equal counts mean no switch in 300 ms. A thread that has ended passes too, as both
        // readings are empty.
        return timesWoken() == before;
    });
}

} // namespace tessaro
