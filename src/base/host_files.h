// The files and folders of the machine the program runs on, by the program's own names: wide texts with '/'.

#pragma once

#include "base/text.h"
#include "platform/files.h"

#include <cstdint>

namespace tessaro {

// The path as the host knows it; "", which it knows no file by, unless it begins with '/' or '.': a bare name
// is a mistake and must not become a file wherever the program happens to run.
std::string HostPath(std::u16string_view path);

// A time of a file that is not known, or that shall stay as it is.
constexpr uint32_t kNoFileTime = 0xFFFFFFFF;

// What platform::cFile::SetTimes takes, from Unix times in local time.
platform::sFileTimes FileTimesFromLocal(uint32_t modified, uint32_t accessed);

} // namespace tessaro
