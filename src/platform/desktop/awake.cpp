// Two services put an idle computer to sleep, and each has to be asked for a lock: systemd-logind, and the
// desktop. That does it in the name of the person, and logind holds nobody's lock against themselves.

#include "platform/desktop/awake.h"

#include <memory>
#include <system_error>
#include <systemd/sd-bus.h>
#include <thread>

namespace tessaro::platform {
namespace {

constexpr char kWho[] = "Tessaro";
constexpr char kWhy[] = "Files are being recovered";

struct sRelease {
    void operator()(sd_bus *bus) const { sd_bus_close_unref(bus); }
    void operator()(sd_bus_message *message) const { sd_bus_message_unref(message); }
};
using cBus = std::unique_ptr<sd_bus, sRelease>;
using cMessage = std::unique_ptr<sd_bus_message, sRelease>;

cBus Connect(int (*open)(sd_bus **))
{
    sd_bus *bus = nullptr;
    open(&bus);
    return cBus(bus);
}

// The answer holds a descriptor. The lock ends when that is closed.
cMessage LockLogin(sd_bus *bus)
{
    sd_bus_message *answer = nullptr;
    sd_bus_call_method(bus, "org.freedesktop.login1", "/org/freedesktop/login1",
                       "org.freedesktop.login1.Manager", "Inhibit", nullptr, &answer, "ssss", "sleep:idle",
                       kWho, kWhy, "block");
    return cMessage(answer);
}

// The lock ends with the connection.
void LockDesktop(sd_bus *bus)
{
    // GNOME, and the desktops that have its session manager.
    constexpr char kSession[] = "org.gnome.SessionManager";
    constexpr uint32_t kNoWindow = 0;
    constexpr uint32_t kSleep = 4;
    if (sd_bus_call_method(bus, kSession, "/org/gnome/SessionManager", kSession, "Inhibit", nullptr, nullptr,
                           "susu", kWho, kNoWindow, kWhy, kSleep) >= 0)
        return;

    // KDE and Xfce have the first of these, which lets the screen go dark; some small desktops the second.
    struct sService {
        const char *name, *path, *interface;
    };
    constexpr sService kServices[] = {
        {"org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
         "org.freedesktop.PowerManagement.Inhibit"},
        {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"}};
    for (const auto &[name, path, interface] : kServices) {
        if (sd_bus_call_method(bus, name, path, interface, "Inhibit", nullptr, nullptr, "ss", kWho, kWhy) >=
            0)
            return;
    }
}

} // namespace

// The thread holds the locks. A service that does not answer holds up nobody else.
cAwake::cAwake()
{
    try {
        std::thread([isOver = isOver_.get_future()] {
            const cBus system = Connect(sd_bus_open_system);
            const cMessage lock = LockLogin(system.get());
            const cBus desktop = Connect(sd_bus_open_user);
            LockDesktop(desktop.get());
            isOver.wait();
        }).detach();
    } catch (const std::system_error &) { // no thread to be had
    }
}

} // namespace tessaro::platform
