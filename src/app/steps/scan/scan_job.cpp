#include "app/steps/scan/scan_job.h"

#include "base/interval.h"
#include "copyout/source_facts.h"
#include "fs/core/walk.h"
#include "platform/machine.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/raw/raw_worker.h"
#include "storage/raid/zfs_pool.h"

namespace tessaro {
namespace {

// Learns what the explorer would otherwise have to walk the whole tree for. All that a former volume has is
// lost: it was formatted away.
void Survey(sFoundFileSystem &found, cVirtualRFS &fileSystem, bool isFormer,
            const std::atomic<bool> &isAbandoned)
{
    const std::optional<cFSObject> root = fileSystem.GetObjectById(fileSystem.GetRootId());
    if (!root)
        return;
    std::vector<uint8_t *> path{&found.folderFlags[root->id]}; // the flags of the folders above an object
    WalkFolders(fileSystem, *root, [&](const sWalkStep &step) {
        const bool isLost = isFormer || (fileSystem.GetObjectFlags(step.object) & vrfs_flag::kAnyLost) != 0;
        const uint8_t flag = isLost ? sFoundFileSystem::kHoldsLost : sFoundFileSystem::kHoldsAvailable;
        path.resize(step.level + 1);
        for (uint8_t *flags : path)
            *flags |= flag;
        if (step.object.IsFolder())
            path.push_back(&found.folderFlags[step.object.id]);
        else
            found.hasFileWithData |= step.object.size > 0;
        return isAbandoned ? eWalk::Stop : eWalk::Continue;
    });

    if (found.type == eFsType::Unknown) { // what was found by its content is lost, all of it
        found.folderFlags.clear();
        found.hasLostFiles = true;
        return;
    }
    found.hasLostFiles = *path.front() & sFoundFileSystem::kHoldsLost;
    found.hasAvailableFiles = *path.front() & sFoundFileSystem::kHoldsAvailable;
}

} // namespace

cScanJob::cScanJob(cChildElement &owner, sPartRecord &area, const std::vector<sScanWorkerKind> &workers,
                   const sScanSettings &settings)
    : owner_(owner), own_(area.Find<cVFS>()), area_(GetRangeToScan(area)), settings_(settings),
      scanner_(std::make_unique<cUniRScan>(workers)), lastPercentTime_(platform::MonotonicMicroseconds())
{
    for (const sScanWorkerKind &worker : workers)
        scanner_->EnableFSType(worker.type);
}

cScanJob::~cScanJob()
{
    Abandon();
    Stop(std::chrono::milliseconds::zero());
}

void cScanJob::Abandon()
{
    isAbandoned_ = true;
    RequestStop();
    const std::lock_guard lock(mutex_);
    if (scanner_)
        scanner_->RequestStop();
}

int cScanJob::Run()
{
    constexpr double kNearlyAll = 99.9; // many a partition ends some sectors behind its disk
    breakOff_ = 0;                      // should the scanner fail as a whole
    const bool isWhole = scanner_->Run(area_, settings_, this);
    breakOff_ = scanner_->GetPercentRead();
    if (IsStopRequested() || (isWhole && breakOff_ >= kNearlyAll))
        breakOff_.reset();
    if (!isAbandoned_) {
        KeepRawHeaders(*scanner_, area_);
        for (sScanResultEntry &result : scanner_->GetResults())
            GuardedCall([&] { KeepResult(result); });
        GuardedCall([&] { CompareWithOwnFiles(); });
    }
    return 1;
}

// Files that are known by their content alone may be the living ones of a volume that no worker knows, or
// what was lost when that volume was made. Then it is nearly empty. Half as many files tell the two apart:
// some are found in pieces, and a new volume has a few of its own.
void cScanJob::CompareWithOwnFiles()
{
    if (!own_ || results_.size() != 1 || results_.front().type != eFsType::Unknown)
        return;
    sFoundFileSystem &found = results_.front();
    const auto &fileSystem = dynamic_cast<const cVirtualRFS &>(*found.record.Find<cVFS>());
    const uint64_t count = fileSystem.GetStore().GetStatistics().all.count;
    const std::optional<cFSObject> root = own_->GetObjectById(own_->GetRootId());
    if (!root)
        return;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10); // somebody may be waiting
    uint64_t own = 0;
    WalkFolders(*own_, *root, [&](const sWalkStep &step) {
        own += !step.object.IsFolder();
        found.areMostlyNamed = own * 2 >= count;
        const bool isOver = found.areMostlyNamed || isAbandoned_ || std::chrono::steady_clock::now() > end;
        return isOver ? eWalk::Stop : eWalk::Continue;
    });
}

void cScanJob::KeepResult(sScanResultEntry &result)
{
    sFoundFileSystem &found = results_.emplace_back();
    found.record = sPartRecord(*area_.GetIO(), area_.GetFirstBlock(), area_.GetBlockCount());
    found.name = std::move(result.name);
    found.type = result.type;
    found.quality = result.rating;
    if (const cPartExtension *headers = area_.FindExtension(eExtension::RawFileHeaders))
        found.record.SetExtension(headers->CloneExtension());

    cVirtualRFS &fileSystem = *result.fileSystem;
    found.record.SetExtension(std::move(result.fileSystem));
    fileSystem.Mount(found.record);
    // Elsewhere only the file system's own files have the mark: its journal, the space that it may grow into.
    fileSystem.showsSystem = IsFromWindows(found.type);
    Survey(found, fileSystem, result.isFormer, isAbandoned_);
}

// What the workers noted may be gigabytes, so it is freed here and not by the window.
void cScanJob::OnFinished(int /*result*/)
{
    std::unique_ptr<cUniRScan> scanner;
    {
        const std::lock_guard lock(mutex_);
        scanner.swap(scanner_);
    }
    scanner.reset();
    Tell(kEnded, 0);
}

bool cScanJob::ReportPercent(double percent)
{
    constexpr std::chrono::milliseconds kInterval{300};
    if (IsTimeAgain(lastPercentTime_, kInterval))
        Tell(kNewPercent, percent);
    return !IsStopRequested();
}

void cScanJob::Tell(eKind kind, double value)
{
    owner_.PostDirectAction(std::make_shared<cScanAction>(kind, life_, value));
}

} // namespace tessaro
