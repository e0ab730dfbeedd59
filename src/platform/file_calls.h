// What files, folders and drives share around the calls of the system. A folder is an open one or AT_FDCWD.

#pragma once

#include "platform/files.h"

#include <array>
#include <string>
#include <system_error>

#include <time.h>

namespace tessaro::platform {

inline std::error_code SystemError(int number) { return {number, std::system_category()}; }
std::error_code LastError();
std::error_code ErrorUnless(bool success);

// Opens a file that it makes, or fails. Never through a link.
int MakeFile(int folder, const char *name);

// False when nothing is there, or it may not be asked.
bool Ask(int folder, const char *path, int flags, sFileInfo &info);

// As the calls that set them take times.
std::array<timespec, 2> TimesForSystem(const sFileTimes &times);

} // namespace tessaro::platform
