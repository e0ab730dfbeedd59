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
    // By their ordinals. A scan calls them by ascending type code, whatever their order here.
    return {
        {eFsType::Unknown, 10, Make<cVRFSUniScanWorkerIRaw>},
        {eFsType::Ntfs, 2, Make<cVRFSUniScanWorkerNTFS>},
        {eFsType::Fat, 4, Make<cVRFSUniScanWorkerFAT>},
        {eFsType::ExFat, 2, Make<cVRFSUniScanWorkerExFAT>},
        {eFsType::ReFs, 3, Make<cVRFSUniScanWorkerReFS>},
        {eFsType::ReFs3, 3, Make<cVRFSUniScanWorkerReFS2>},
        {eFsType::HfsPlus, 2, Make<cVRFSUniScanWorkerHFSP>},
        {eFsType::Ext, 2, Make<cVRFSUniScanWorkerExtFS>},
        {eFsType::ReiserFs, 5, Make<cVRFSUniScanWorkerReiserFS>},
        {eFsType::LinuxJfs, 2, Make<cVRFSUniScanWorkerJFS>},
        {eFsType::Xfs, 3, Make<cVRFSUniScanWorkerXFS>},
        {eFsType::Apfs, 12, Make<cVRFSUniScanWorkerAPFS>},
    };
}

} // namespace tessaro
