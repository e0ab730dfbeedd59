#include "scanning.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"

#include <algorithm>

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
    for (size_t at = 0; at <= names.size();) {
        const size_t end = std::min(names.find(',', at), names.size());
        const auto name = HostToWideText(names.substr(at, end - at));
        const auto worker = std::ranges::find_if(known, [&](const sScanWorkerKind &kind) {
            return CompareWideTextNoCase(GetFsTypeName(kind.type), name) == 0;
        });
        if (worker == known.end())
            return {};
        types.push_back(worker->type);
        at = end + 1;
    }
    return types;
}

std::vector<sScanResultEntry> Scan(sPartRecord &range, const sScanOptions &options, cStages &stages)
{
    cUniRScan scan(GetScanWorkers());
    for (const eFsType type : options.workers)
        scan.EnableFSType(type);
    sScanSettings settings;
    settings.threadCount = options.threads;
    cStageProgress progress(stages);
    scan.Run(range, settings, &progress);
    return std::move(scan.GetResults());
}

} // namespace tessaro::engine
