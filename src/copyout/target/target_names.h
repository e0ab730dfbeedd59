// The names that recovered objects get on this machine.

#pragma once

#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

// A name that the host can keep, whatever the disk says: never empty, never a way out of the folder. What has
// no name is named by its id: "object00000042".
_guardchar<char16_t> MakeTargetFileName(std::u16string_view name, uint64_t id);

enum class eNumberAt { BeforeExtension, End };
// "a(1).txt" or "a.txt(1)".
_guardchar<char16_t> NumberedName(std::u16string_view name, unsigned number, eNumberAt place);

} // namespace tessaro
