// The log of a VHDX image. Changes of its tables are written there first, so after a crash of the host they
// may stand there alone.

#pragma once

#include "base/byte_view.h"
#include "io/base_io.h"

namespace tessaro {

// The CRC-32C that headers, region tables and entries of the log have at 4.
uint32_t VhdxChecksumOf(cByteView record);

// The file as it is once the log is played: the changes are kept in memory. Entries whose checksum is wrong
// do not count; a crash may have cut off the last one.
std::unique_ptr<cBaseIO> PlayVhdxLog(std::unique_ptr<cBaseIO> file, cByteView log, cByteView logId);

} // namespace tessaro
