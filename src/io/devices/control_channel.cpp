#include "io/devices/control_channel.h"

#include <atomic>

namespace tessaro {
namespace {

std::atomic<cControlDriver *> installedDriver = nullptr;

} // namespace

void InstallControlDriver(cControlDriver *driver) { installedDriver = driver; }

std::unique_ptr<cControlChannel> OpenControlChannel(std::string_view path)
{
    cControlDriver *driver = installedDriver;
    return driver ? driver->Open(path) : nullptr;
}

} // namespace tessaro
