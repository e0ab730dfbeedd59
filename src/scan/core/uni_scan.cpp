#include "scan/core/uni_scan.h"

#include "base/interval.h"
#include "fs/core/partition/alt_file_systems.h"
#include "fs/core/vfs.h"
#include "io/devices/writes.h"
#include "io/disk_wait.h"
#include "scan/core/former_volumes.h"
#include "scan/recycler/recycled_files.h"
#include "scan/store/virtual_rfs.h"
#include "storage/raid/zfs_pool.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <chrono>
#include <iterator>

namespace tessaro {
namespace {

bool HasRecycleBins(eFsType type)
{
    return type == eFsType::Ntfs || type == eFsType::Fat || type == eFsType::ExFat || type == eFsType::ReFs ||
           type == eFsType::ReFs3;
}

// A partition table may claim any length.
uint64_t SectorsOnDevice(const sPartRecord &range)
{
    const auto end = static_cast<uint64_t>(range.GetIO()->GetBlockCount());
    return std::min(range.GetBlockCount(), end - std::min(end, range.GetFirstBlock()));
}

// How many there should be. The image of a volume that broke off tells nothing of what is missing; the volume
// does.
uint64_t SectorsThatBelong(const sPartRecord &range)
{
    const bool endsWithDevice = SectorsOnDevice(range) + range.GetFirstBlock() >=
                                static_cast<uint64_t>(range.GetIO()->GetBlockCount());
    const auto volume =
        endsWithDevice ? RecogniseVolume(*range.GetIO(), range.GetFirstBlock()) : std::nullopt;
    return std::max(range.GetBlockCount(), volume ? volume->sectorCount : 0);
}

} // namespace

// Throttles the progress reports, so that a worker may report as often as it likes.
class cUniRScan::cProgress final : public cProgressNotifyTarget {
public:
    cProgress(const cUniRScan &scan, cProgressNotifyTarget *person, cDiskWait &disks)
        : scan_(scan), person_(person), disks_(disks)
    {
    }

    void Begin(eScanStage stage)
    {
        stage_ = stage;
        lastReport_ = 0;
        if (person_)
            person_->ReportStage(static_cast<int>(stage));
    }

    bool ReportPercent(double percent) override
    {
        constexpr std::chrono::milliseconds kInterval{50};
        if (IsTimeAgain(lastReport_, kInterval))
            isSkipped_ |= person_ && !person_->ReportPercent(percent);
        isSkipped_ |= cJob::IsCurrentStopRequested();
        if (isSkipped_)
            disks_.Hurry();
        return GoesOn();
    }
    bool GoesOn() const
    {
        return !scan_.isStopRequested_ && (!isSkipped_ || stage_ == eScanStage::BuildResults);
    }

private:
    const cUniRScan &scan_;
    cProgressNotifyTarget *const person_;
    cDiskWait &disks_;
    eScanStage stage_ = eScanStage::MapVolume;
    uint64_t lastReport_ = 0;
    bool isSkipped_ = false; // the person wants to see what was found
};

cUniRScan::cUniRScan(std::vector<sScanWorkerKind> kinds, cVRFSUniScanWorkerThreadPool::sPatience patience)
    : kinds_(std::move(kinds)), patience_(patience)
{
}

bool cUniRScan::EnableFSType(eFsType type)
{
    const auto kind =
        std::ranges::find_if(kinds_, [type](const sScanWorkerKind &known) { return known.Serves(type); });
    if (kind == kinds_.end())
        return false;
    if (!members_.contains(kind->type))
        members_[kind->type] = {&*kind, kind->make()};
    return true;
}

cUniRScan::cMembers::iterator cUniRScan::FindMember(eFsType type)
{
    return std::ranges::find_if(members_,
                                [type](const auto &member) { return member.second.kind->Serves(type); });
}

cVRFSUniScanWorker *cUniRScan::FindWorker(eFsType type)
{
    const auto member = FindMember(type);
    return member == members_.end() ? nullptr : member->second.worker.get();
}

bool cUniRScan::Run(sPartRecord &range, const sScanSettings &settings, cProgressNotifyTarget *person)
{
    sPartRecord &source = GetRangeToScan(range);
    if (source.GetIO() == nullptr || source.GetBlockCount() == 0)
        return false;
    settings_ = settings;
    cDiskWait wait(person);
    wait.PassOverBadAreas();
    const cDiskWait::cScope waits(wait.Share());
    const uint32_t began = UnixTimeFromSeconds(platform::UnixTimeNow());
    const auto writesBefore = CountWrites(*source.GetIO(), static_cast<int64_t>(source.GetFirstBlock()),
                                          static_cast<int64_t>(source.GetBlockCount()));
    cProgress progress(*this, person, wait);

    if (settings.rawMode != eRawMode::Off)
        EnableFSType(eFsType::Unknown);
    if (const cVFS *mounted = FindItemFileSystem(source))
        EnableFSType(mounted->GetTypeCode());
    std::erase_if(members_, [&](const auto &member) { return !Attach(member, source); });

    auto volume = MapMountedVolume(source, progress);
    if (members_.empty() || !progress.GoesOn())
        return false;

    const uint64_t sectorsThatBelong = SectorsThatBelong(source); // a disk may not answer later
    cScanReader reader(source,
                       cScanPlan(SectorsOnDevice(source), std::move(volume).value_or(sFreeSpaceHolder())));
    progress.Begin(eScanStage::ReadSectors);
    const size_t memberCount = members_.size();
    bool isWhole = Guard(eScanFault::Build, eFsType::Unknown, [&] { ReadSectors(reader, progress); }) &&
                   members_.size() == memberCount;
    percentRead_ = 100.0 * static_cast<double>(reader.CountKnown()) / static_cast<double>(sectorsThatBelong);
    if (!isStopRequested_)
        isWhole &= BuildResults(source, reader.GetPosition(), progress);
    if (isStopRequested_) {
        results_.clear();
        return false;
    }
    for (const sScanResultEntry &result : results_)
        result.fileSystem->scan = {began, UnixTimeFromSeconds(platform::UnixTimeNow()),
                                   source.GetFirstBlock(), source.GetFirstBlock() + reader.GetPosition(),
                                   writesBefore};
    return isWhole;
}

template <class Call> bool cUniRScan::Guard(eScanFault what, eFsType worker, Call &&call) const
{
    if (GuardedCall(call))
        return true;
    if (settings_.errors)
        settings_.errors->ReportFault(what, worker, 0, 0);
    return false;
}

bool cUniRScan::Attach(const cMembers::value_type &member, sPartRecord &source) const
{
    bool takesPart = false;
    Guard(eScanFault::Attach, member.first,
          [&] { takesPart = member.second.worker->Attach(source, settings_); });
    return takesPart;
}

std::optional<sFreeSpaceHolder> cUniRScan::MapMountedVolume(sPartRecord &source, cProgress &progress)
{
    cVFS *mounted = FindItemFileSystem(source);
    const auto member = mounted ? FindMember(mounted->GetTypeCode()) : members_.end();
    if (member == members_.end())
        return std::nullopt;

    progress.Begin(eScanStage::MapVolume);
    std::optional<sFreeSpaceHolder> volume;
    Guard(eScanFault::MapVolume, member->first,
          [&] { volume = member->second.worker->MapIntactVolume(*mounted, progress); });
    progress.ReportPercent(100);
    if (!volume) { // the worker may hold half an import, so a new one takes its place
        member->second.worker = member->second.kind->make();
        if (!Attach(*member, source))
            members_.erase(member);
    }
    return volume;
}

void cUniRScan::ReadSectors(cScanReader &reader, cProgress &progress)
{
    std::vector<cVRFSUniScanWorkerThreadPool::sMember> team;
    for (const auto &[type, member] : members_)
        team.push_back({type, member.kind->loadWeight, member.worker});
    cVRFSUniScanWorkerThreadPool pool(std::move(team), settings_.threadCount, settings_.errors, patience_);

    const auto goesOn = [&] { return progress.ReportPercent(reader.GetPercent()); };
    while (const auto window = reader.ReadWindow()) {
        const std::vector<eFsType> hanging = pool.Scan(window, goesOn);
        for (const eFsType type : hanging)
            members_.erase(type);
        if (!goesOn() || members_.empty())
            return;
        if (!hanging.empty())
            reader.LeaveWindow();
    }
}

// False when a worker failed.
bool cUniRScan::BuildResults(sPartRecord &source, uint64_t sectorsRead, cProgress &progress)
{
    const cFileByTypeInfoProvider *fileTypes = nullptr;
    for (const auto &[type, member] : members_) {
        if (const auto *known = member.worker->GetFileTypes())
            fileTypes = known;
    }

    bool isWhole = true;
    for (const auto &[type, member] : members_) {
        cVRFSUniScanWorker &worker = *member.worker;
        progress.Begin(eScanStage::BuildResults);
        progress.ReportPercent(0);
        isWhole &= Guard(eScanFault::Build, type,
                         [&] { worker.BuildResults(fileTypes, progress, eImported::HandOver); });
        isWhole &= Guard(eScanFault::Collect, type,
                         [&] { std::ranges::move(worker.CollectResults(), std::back_inserter(results_)); });
    }
    for (const sScanResultEntry &result : results_) {
        if (settings_.restoresRecycled && HasRecycleBins(result.type))
            isWhole &=
                GuardedCall([&] { RestoreRecycledFiles(*result.fileSystem, settings_.windowsCodePage); });
    }
    isWhole &= GuardedCall([&] { FlagFilesOfFormerVolumes(results_, fileTypes, source, sectorsRead); });
    for (const auto &[type, member] : members_)
        isWhole &=
            Guard(eScanFault::BuildRaw, type, [&] { member.worker->BuildRawResults(results_, progress); });
    for (const sScanResultEntry &result : results_)
        isWhole &= GuardedCall([&] { result.fileSystem->GetStore().SumFolderSizes(); });
    return isWhole;
}

} // namespace tessaro
