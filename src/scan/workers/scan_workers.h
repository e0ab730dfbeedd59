// The workers that a scan can have. A new one joins by a line in scan_workers.cpp.

#pragma once

#include "scan/core/scan_worker.h"

#include <vector>

namespace tessaro {

std::vector<sScanWorkerKind> GetScanWorkers();

} // namespace tessaro
