// A scan as the wizard does it.

#pragma once

#include "stages.h"

#include "scan/core/scan_result.h"
#include "storage/part_record.h"

#include <string_view>
#include <vector>

namespace tessaro::engine {

struct sScanOptions {
    std::vector<eFsType> workers; // none: all of them
    int threads = 0;              // for the workers; 0: as many as the machine has to spare
};

// The types of "ntfs,fat". None, and a line on standard error, when there is no worker for one of them.
std::vector<eFsType> ReadWorkerNames(std::string_view names);

std::vector<sScanResultEntry> Scan(sPartRecord &range, const sScanOptions &options, cStages &stages);

} // namespace tessaro::engine
