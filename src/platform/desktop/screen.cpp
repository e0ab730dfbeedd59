/*
 * Finds out from X resources, RandR monitors and properties of the root window how large the
 * screen is and how much of it a window may fill. Where the desktop says nothing there is a
 * fallback: 96 dots per inch, the whole screen, the whole monitor or the area unchanged.
 */
#include "platform/desktop/screen.h"

#include <X11/Xatom.h>
#include <X11/extensions/Xrandr.h>
#include <algorithm>
#include <cstdlib>

namespace tessaro::platform {
namespace {

sRect MonitorAt(const cConnection &connection, sPoint place)
{
    const sRect screen = sRect::At({0, 0}, ScreenSizeOf(connection));
    int count = 0;
    XRRMonitorInfo *monitors = XRRGetMonitors(connection.Get(), connection.Root(), true, &count);
    if (!monitors || count <= 0)
        return screen;
    const auto areaOf = [](const XRRMonitorInfo &info) {
        return sRect::At({info.x, info.y}, {info.width, info.height});
    };
    // The first monitor stands until another contains the place; where monitors overlap, the last
    // one wins.
    sRect found = areaOf(monitors[0]);
    for (const XRRMonitorInfo &info : std::span(monitors, size_t(count))) {
        if (areaOf(info).Contains(place))
            found = areaOf(info);
    }
    XRRFreeMonitors(monitors);
    return found;
}

} // namespace

sSize ScreenSizeOf(const cConnection &connection)
{
    const int screen = DefaultScreen(connection.Get());
    return {DisplayWidth(connection.Get(), screen), DisplayHeight(connection.Get(), screen)};
}

int DpiOf(const cConnection &connection)
{
    constexpr int kUsual = 96;
    const char *value = XGetDefault(connection.Get(), "Xft", "dpi");
    // Only the whole part counts, so "120.5" gives 120; a text that is no number gives 0 and so
    // the usual value.
    const int dpi = value ? std::atoi(value) : 0;
    return dpi > 0 ? dpi : kUsual;
}

sRect WorkAreaAt(const cConnection &connection, sPoint place)
{
    if (connection.IsLost())
        return sRect::At({0, 0}, ScreenSizeOf(connection));
    const sRect monitor = MonitorAt(connection, place);
    // Four numbers for each virtual desktop.
    const std::vector<long> areas = connection.Numbers(connection.Root(), "_NET_WORKAREA", XA_CARDINAL);
    const std::vector<long> current =
        connection.Numbers(connection.Root(), "_NET_CURRENT_DESKTOP", XA_CARDINAL);
    // Desktop 2 has the numbers 8 to 11; a list too short for them leaves the whole monitor.
    const size_t first = current.empty() ? 0 : 4 * size_t(current[0]);
    if (first + 4 > areas.size())
        return monitor;
    // The area can span several monitors: one of 3840 by 1050 at 0, 0 leaves of a monitor of 1920
    // by 1080 at 1920, 0 the part from 1920, 0 to 3840, 1050.
    const sRect free =
        sRect::At({int(areas[first]), int(areas[first + 1])}, {int(areas[first + 2]), int(areas[first + 3])})
            .Intersected(monitor);
    return free.IsEmpty() ? monitor : free;
}

// A window manager tells the frame only of a window that it has; until then a generous one is assumed.
sRect WithoutFrame(const cConnection &connection, Window window, const sRect &area)
{
    if (connection.IsLost() || !connection.HasManager())
        return area;
    std::vector<long> frame; // left, right, top, bottom
    if (window != None)
        frame = connection.Numbers(window, "_NET_FRAME_EXTENTS", XA_CARDINAL);
    if (frame.size() != 4)
        frame = {4, 4, 38, 6};
    // With the assumed frame, an area from 0, 0 to 1920, 1050 becomes 4, 38 to 1916, 1044.
    const sRect inside{area.left + int(frame[0]), area.top + int(frame[2]), area.right - int(frame[1]),
                       area.bottom - int(frame[3])};
    return inside.IsEmpty() ? area : inside;
}

} // namespace tessaro::platform
