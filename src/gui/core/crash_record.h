// A file for those who look for the cause when something went wrong inside the program: "_cwlerr.log" beside
// the person's settings, UTF-16 with the least byte first, a line for each time.
//
//   20260131_235959: mft_record.cpp:123: what went wrong

#pragma once

#include <string_view>

namespace tessaro {

void AppendCrashRecord(std::string_view what);

} // namespace tessaro
