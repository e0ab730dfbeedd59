// Several volumes may have lain in one place, one after the other. Each worker compares the files of those
// that it knows; here all are compared.

#pragma once

#include "scan/core/scan_result.h"
#include "scan/core/scan_settings.h"

#include <cstdint>
#include <span>

namespace tessaro {

class sPartRecord;

// Gives vrfs_flag::kOverwritten to the files whose place belongs to a volume that was used later, and tells
// which results are former volumes. The results lie on the range. The types are null where nobody has looked
// for files by their content; else they are known of as many sectors as were read.
void FlagFilesOfFormerVolumes(std::span<sScanResultEntry> results, const cFileByTypeInfoProvider *fileTypes,
                              sPartRecord &range, uint64_t sectorsRead = UINT64_MAX);

} // namespace tessaro
