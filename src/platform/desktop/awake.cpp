#include "platform/desktop/awake.h"

#include <fcntl.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr uint64_t kPatience = 2'000'000; // microseconds
constexpr char kWho[] = "Tessaro";
constexpr char kWhy[] = "A disk is being read";

struct sCloseBus {
    void operator()(sd_bus *bus) const { sd_bus_flush_close_unref(bus); }
};
using cBus = std::unique_ptr<sd_bus, sCloseBus>;

struct sHold {
    cBus desktop; // which forgets what it was asked when the connection ends
    int login = -1;

    ~sHold()
    {
        if (login >= 0)
            close(login);
    }
};

cBus Open(int (*open)(sd_bus **))
{
    sd_bus *opened = nullptr;
    if (open(&opened) < 0)
        return nullptr;
    sd_bus_set_method_call_timeout(opened, kPatience);
    return cBus(opened);
}

int AskLogin(sd_bus *bus)
{
    sd_bus_message *answer = nullptr;
    int descriptor = -1;
    if (sd_bus_call_method(bus, "org.freedesktop.login1", "/org/freedesktop/login1",
                           "org.freedesktop.login1.Manager", "Inhibit", nullptr, &answer, "ssss",
                           "sleep:idle", kWho, kWhy, "block") >= 0 &&
        sd_bus_message_read(answer, "h", &descriptor) >= 0)
        descriptor = fcntl(descriptor, F_DUPFD_CLOEXEC, 0); // the message closes its own
    sd_bus_message_unref(answer);
    return descriptor;
}

// Only the first of these holds in GNOME and what comes from it, the second in the others.
bool AskDesktop(sd_bus *bus)
{
    constexpr uint32_t kSleep = 4;
    return sd_bus_call_method(bus, "org.gnome.SessionManager", "/org/gnome/SessionManager",
                              "org.gnome.SessionManager", "Inhibit", nullptr, nullptr, "susu", kWho, 0, kWhy,
                              kSleep) >= 0 ||
           sd_bus_call_method(
               bus, "org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
               "org.freedesktop.PowerManagement.Inhibit", "Inhibit", nullptr, nullptr, "ss", kWho, kWhy) >= 0;
}

} // namespace

// A desktop that goes to sleep when nobody has touched it for a while does so in the name of the person, and
// login1 holds nobody's lock against themselves. So the desktop is asked, too.
std::shared_ptr<void> HoldAwake()
{
    auto hold = std::make_shared<sHold>();
    if (const cBus bus = Open(sd_bus_open_system))
        hold->login = AskLogin(bus.get());
    hold->desktop = Open(sd_bus_open_user);
    if (hold->desktop && !AskDesktop(hold->desktop.get()))
        hold->desktop.reset();
    return hold->desktop || hold->login >= 0 ? hold : nullptr;
}

} // namespace tessaro::platform
