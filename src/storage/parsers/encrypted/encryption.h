#pragma once

#include "storage/part_record.h"

namespace tessaro {

// What the volume is encrypted with, as people know it: "BitLocker". Empty when nothing says that it is.
std::u16string_view GetEncryptionName(const sPartRecord &record);

} // namespace tessaro
