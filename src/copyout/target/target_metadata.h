// What an object keeps beside its data, as far as the target can hold it. The log hears of what it cannot.

#pragma once

#include "fs/core/fs_object.h"
#include "platform/folders.h"

#include <cstdint>
#include <string>

namespace tessaro {

platform::sFileTimes TimesOf(const cFSObject &object);
// Those that the target knows. Has to be the last thing that is done to an open copy.
void SetTimesAndAttributes(platform::cFile &copy, const cFSObject &object, uint32_t dosAttributes);
// Hidden and system; 0 when it is neither.
uint32_t DosAttributesOf(const cFSObject &object);

// Named streams become extended attributes of the file or folder. False when one of them was lost.
bool CopyStreams(const cFSObject &object, platform::cFile &target, std::u16string_view path);

// What comes from Apple's file systems goes to streams, under the names that servers for Macs use. False
// where the target holds none or they are too large for it; then it belongs beside the object.
bool CopyAppleToStreams(const cFSObject &object, platform::cFile &target);
// Puts it into the file "._name" beside the object, in place of an older one when the object itself took the
// place of another. False when a stream was lost.
bool CopyAppleStreams(const cFSObject &object, const platform::cFolder &folder, const std::string &name,
                      bool hasReplaced, std::u16string_view path);

} // namespace tessaro
