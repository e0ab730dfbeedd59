/*
 * Runs a scan over one range of a storage and hands its results to the caller. Names from the
 * command line become file system types, these choose the workers to enable, and the scan reports
 * its stages through an adapter that forwards them to the run's stage clock. An empty list of
 * types stands for all workers, here as in the options.
 */
#include "scanning.h"

#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/raw/raw_worker.h"
#include "scan/workers/scan_workers.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace tessaro::engine {
namespace {

class cStageProgress : public cProgressNotifyTarget {
public:
    explicit cStageProgress(cStages &stages) : stages_(stages) {}

    bool ReportPercent(double) override { return true; }
    void ReportStage(int stage) override
    {
        switch (static_cast<eScanStage>(stage)) {
        case eScanStage::MapVolume:
            return stages_.Begin("map");
        case eScanStage::ReadSectors:
            return stages_.Begin("scan");
        case eScanStage::BuildResults:
            return stages_.Begin("build");
        }
    }

private:
    cStages &stages_;
};

} // namespace

std::vector<eFsType> ReadWorkerNames(std::string_view names)
{
    const std::vector<sScanWorkerKind> known = GetScanWorkers();
    std::vector<eFsType> types;
    // For "ntfs,fat" the positions are 0, 5 and then 9, which is past the size of 8 and ends the
    // loop. Since the size itself still passes, the empty name behind a trailing comma is looked
    // up too.
    for (size_t at = 0; at <= names.size();) {
        const size_t end = std::min(names.find(',', at), names.size());
        const std::string name(names.substr(at, end - at));
        const auto worker = std::ranges::find(known, name, &sScanWorkerKind::name);
        if (worker == known.end()) {
            std::fprintf(stderr, "there is no worker \"%s\"\n", name.c_str());
            // Drops the names already found, for a partial list would pass as a valid choice.
            return {};
        }
        types.push_back(worker->type);
        at = end + 1;
    }
    return types;
}

std::vector<sScanResultEntry> Scan(sPartRecord &range, const sScanOptions &options, cStages &stages)
{
    cUniRScan scan(GetScanWorkers());
    for (const sScanWorkerKind &worker : GetScanWorkers()) {
        if (options.workers.empty() || std::ranges::count(options.workers, worker.type) != 0)
            scan.EnableFSType(worker.type);
    }
    sScanSettings settings;
    settings.threadCount = options.threads;
    // Raw mode depends on the scan having a worker for the Unknown type.
    settings.rawMode = scan.FindWorker(eFsType::Unknown) ? eRawMode::Build : eRawMode::Off;
    settings.findsFat12 = true;
    cStageProgress progress(stages);
    scan.Run(range, settings, &progress);
    KeepRawHeaders(scan, range); // the copy asks for the types that the scan knows
    return std::move(scan.GetResults());
}

} // namespace tessaro::engine
