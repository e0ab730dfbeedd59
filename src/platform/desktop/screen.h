// What the desktop says about the screen.

#pragma once

#include "platform/desktop/connection.h"

namespace tessaro::platform {

sSize ScreenSizeOf(const cConnection &connection);
int DpiOf(const cConnection &connection);
// What panels leave free of the monitor that a place on the screen is on; of the first one for any other
// place.
sRect WorkAreaAt(const cConnection &connection, sPoint place);
// What the title and the frame of a window leave of an area. None for a window that is yet to be made.
sRect WithoutFrame(const cConnection &connection, Window window, const sRect &area);

} // namespace tessaro::platform
