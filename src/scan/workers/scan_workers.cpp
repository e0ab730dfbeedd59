#include "scan/workers/scan_workers.h"

#include "scan/workers/apfs/apfs_worker.h"
#include "scan/workers/exfat/exfat_worker.h"
#include "scan/workers/ext/ext_worker.h"
#include "scan/workers/fat/fat_worker.h"
#include "scan/workers/hfs/hfs_worker.h"
#include "scan/workers/jfs/jfs_worker.h"
#include "scan/workers/ntfs/ntfs_worker.h"
#include "scan/workers/raw/raw_worker.h"
#include "scan/workers/refs/refs2_worker.h"
#include "scan/workers/refs/refs_worker.h"
#include "scan/workers/reiser/reiser_worker.h"
#include "scan/workers/xfs/xfs_worker.h"

namespace tessaro {
namespace {

template <class Worker> std::unique_ptr<cVRFSUniScanWorker> Make() { return std::make_unique<Worker>(); }

} // namespace

std::vector<sScanWorkerKind> GetScanWorkers()
{
    // A scan calls them by ascending type code, whatever their order here.
    using enum eFsType;
    return {
        {Unknown, 10, Make<cVRFSUniScanWorkerIRaw>, "raw", 0},
        {Ntfs, 2, Make<cVRFSUniScanWorkerNTFS>, "ntfs", 1},
        {Fat, 4, Make<cVRFSUniScanWorkerFAT>, "fat", 2, {Fat32}},
        {ExFat, 2, Make<cVRFSUniScanWorkerExFAT>, "exfat", 3},
        {ReFs, 3, Make<cVRFSUniScanWorkerReFS>, "refs", 4},
        {ReFs3, 3, Make<cVRFSUniScanWorkerReFS2>, "refs3", 4},
        {HfsPlus, 2, Make<cVRFSUniScanWorkerHFSP>, "hfs", 5},
        {Ext, 2, Make<cVRFSUniScanWorkerExtFS>, "ext", 6, {Ufs, UfsBigEndian, AdaptecUfs}},
        {ReiserFs, 5, Make<cVRFSUniScanWorkerReiserFS>, "reiser", 7},
        {LinuxJfs, 2, Make<cVRFSUniScanWorkerJFS>, "jfs", 8},
        {Xfs, 3, Make<cVRFSUniScanWorkerXFS>, "xfs", 9},
        {Apfs, 12, Make<cVRFSUniScanWorkerAPFS>, "apfs", 16},
    };
}

} // namespace tessaro
