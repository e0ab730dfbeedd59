// The running program itself: where it lies, and with which rights it runs.

#pragma once

#include "platform/drives.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace tessaro::platform {

// Absolute; empty when the system does not tell.
std::string ProgramPath();
// A file that comes with the program. It lies beside it as long as that is not installed, and then in a
// folder of its own below "libexec" or "share", as `installedIn` says.
std::string FindCompanion(const std::string &installedIn, const std::string &name);
// Where it was loaded. An address less this is one that its symbols explain.
uint64_t ProgramBase();

// Starts another program as the person, and leaves it to itself. Blanks part the words of the line and double
// quotes join them; no shell sees it. False when it did not start, and for a quote that is not closed.
bool RunCommandLine(const std::string &commandLine);

// Whether there is a drive that an administrator may open, and this process may not.
bool LacksRightsToDrives(cDrives &drives = MachineDrives());

// The same for a file or device.
bool LacksRightsTo(const std::string &path);

// Has the desktop ask for an administrator's password, runs the program once more with those rights, from
// another folder and on the same display, and answers the code that it ended with. Nothing when it showed no
// window: the person refused, nobody can ask, or the display is missing or closed to the administrator.
std::optional<int> RunAgainWithRights(std::span<const std::string> arguments,
                                      const std::string &rule = "/usr/share/polkit-1/actions/tessaro.policy");

} // namespace tessaro::platform
