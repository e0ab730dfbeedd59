// What the program does with disks that the system may refuse to the person. Then a helper that runs as root
// does it, once there is one.

#pragma once

#include "platform/disks/commands.h"

#include <string>
#include <vector>

namespace tessaro::platform {

// From now on no other process of the person can look into this one, nor take what it has open. A program
// that will have a helper begins with this, for who is already in stays.
void KeepOthersOut();

// Runs a command that becomes the helper, and waits until it answers. False when it ends instead: pkexec does
// when the person refuses to give a password. The program is named by its whole path, for what PATH leads to
// first may be anybody's.
bool StartDiskHelper(std::vector<std::string> command);
bool HasDiskHelper();

// As open(): a descriptor, or a negative number and errno. The helper opens only disks and volumes, for
// reading.
int OpenWithHelp(const std::string &path, int flags);

// The helper asks a drive only who it is.
sScsiAnswer SendScsiWithHelp(int disk, const sScsiRequest &request);
std::vector<uint8_t> ReadNvmePageWithHelp(int disk, eNvmePage page);

} // namespace tessaro::platform
