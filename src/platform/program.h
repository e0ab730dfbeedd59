// The running program itself: where it lies, and with which rights it runs.

#pragma once

#include <cstdint>
#include <string>

namespace tessaro::platform {

// Absolute; empty when the system does not tell.
std::string ProgramPath();
// A file that comes with the program. It lies beside it as long as that is not installed, and then in a
// folder of its own below "libexec" or "share", as `installedIn` says.
std::string FindCompanion(const std::string &installedIn, const std::string &name);
// Where it was loaded. An address less this is one that its symbols explain.
uint64_t ProgramBase();

// Starts another program, and leaves it to itself. Blanks part the words of the line and double quotes join
// them; no shell sees it. False when it did not start, and for a quote that is not closed.
bool RunCommandLine(const std::string &commandLine);

// Whether this is a disk or a volume that only an administrator may read, and a helper would open.
bool LacksRightsTo(const std::string &path);
// Whether one of the machine's disks is.
bool LacksRightsToDrives();

// Has the desktop ask for an administrator's password. With it a helper is started that opens disks for this
// process, whose own rights stay those of the person. Waits for the answer; false when the person refused,
// and when nobody can ask.
bool AskForRights();

// For a program that sudo or pkexec has started: starts that helper, and from then on runs as whoever called
// them. To be called before the first thread is started.
void LeaveRightsToHelper();

} // namespace tessaro::platform
