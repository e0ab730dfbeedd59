#include "platform/desktop/awake.h"

#include <fcntl.h>
#include <memory>
#include <systemd/sd-bus.h>

namespace tessaro::platform {
namespace {

constexpr uint64_t kPatience = 2'000'000; // microseconds

} // namespace

int HoldAwake()
{
    sd_bus *opened = nullptr;
    if (sd_bus_open_system(&opened) < 0)
        return -1;
    const std::unique_ptr<sd_bus, decltype(&sd_bus_flush_close_unref)> bus(opened, &sd_bus_flush_close_unref);
    sd_bus_set_method_call_timeout(bus.get(), kPatience);

    sd_bus_message *answer = nullptr;
    int descriptor = -1;
    if (sd_bus_call_method(bus.get(), "org.freedesktop.login1", "/org/freedesktop/login1",
                           "org.freedesktop.login1.Manager", "Inhibit", nullptr, &answer, "ssss",
                           "sleep:idle", "Tessaro", "A disk is being read", "block") >= 0 &&
        sd_bus_message_read(answer, "h", &descriptor) >= 0)
        descriptor = fcntl(descriptor, F_DUPFD_CLOEXEC, 0); // the message closes its own
    sd_bus_message_unref(answer);
    return descriptor;
}

} // namespace tessaro::platform
