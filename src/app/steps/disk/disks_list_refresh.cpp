#include "app/steps/disk/disks_list_refresh.h"

#include "app/steps/disk/storage_facts.h"
#include "base/guards/aside.h"
#include "base/guards/guarded_call.h"
#include "fs/core/partition/diagnostics.h"
#include "platform/program.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"

#include <algorithm>

namespace tessaro {
namespace {

// The beginning of a disk, as it was read. A scan of the disk itself would wait for one that was unplugged.
class cBeginning : public cBaseIO {
public:
    cBeginning(std::vector<uint8_t> sectors, int64_t diskSectors)
        : sectors_(std::make_shared<const std::vector<uint8_t>>(std::move(sectors))),
          diskSectors_(diskSectors)
    {
    }

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cBeginning>(*this); }
    bool IsSameSource(const cBaseIO & /*other*/) const override { return false; }
    int64_t GetBlockCount() const override { return diskSectors_; }
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/) override
    {
        const cByteView known =
            cByteView(*sectors_).Sub(static_cast<uint64_t>(first) * kBlockSize, uint64_t{count} * kBlockSize);
        std::ranges::copy(known, buffer);
        return static_cast<uint32_t>(known.Size() / kBlockSize);
    }

    const std::shared_ptr<const std::vector<uint8_t>> sectors_;
    const int64_t diskSectors_;
};

// Whether a volume that began before the first partition has left names of files there.
bool HoldsFormerNames(cBaseIO &disk, uint32_t sectorCount)
{
    // With a bad disk a scan has more patience than a person who waits for the list.
    std::vector<uint8_t> sectors(size_t{sectorCount} * kBlockSize);
    if (disk.ReadBlocksAt(0, sectors.data(), sectorCount) < sectorCount)
        return false;
    cBeginning beginning(std::move(sectors), disk.GetBlockCount());
    cUniRScan scan(GetScanWorkers());
    for (const sScanWorkerKind &worker : GetScanWorkers())
        scan.EnableFSType(worker.type);
    sPartRecord space(beginning, 0, sectorCount);
    scan.Run(space, {.rawMode = eRawMode::Off}, nullptr);
    return std::ranges::any_of(scan.GetResults(), [](const sScanResultEntry &result) {
        return std::ranges::any_of(result.fileSystem->GetStore().GetObjects(), [](const auto *object) {
            constexpr uint16_t kNoNameOfAPerson = vrfs_flag::kSystem | vrfs_flag::kIncomplete;
            return object->IsFile() && object->GetSize() > 0 && (object->flags & kNoNameOfAPerson) == 0;
        });
    });
}

// The tables of a former volume may lie before the only partition. That space then is one more thing to
// choose, so that the person also gets to the scan of the whole disk.
void OfferSpaceBeforePartition(sStorage &storage)
{
    const std::vector<sPartRecord *> leaves = GetLeaves(storage.tree);
    const auto sectorCount = static_cast<uint64_t>(storage.io->GetBlockCount());
    if (leaves.size() != 1)
        return;
    const uint64_t first = leaves.front()->GetFirstBlock();
    const uint64_t covered = first + std::min(leaves.front()->GetBlockCount(), sectorCount);
    const bool isOnlyChoice = first <= kLargestPadding && covered + kLargestPadding >= sectorCount;
    if (first > 0 && isOnlyChoice && HoldsFormerNames(*storage.io, static_cast<uint32_t>(first)))
        AddPartTreeChild(storage.tree, nullptr, 0, first);
}

} // namespace

bool cDisksListRefreshChild::StartRefresh(cQRNLStorageManager &storages, std::chrono::milliseconds leastTime,
                                          bool mayAskForRights)
{
    if (IsBusy())
        return false;
    storages_ = &storages;
    mayAskForRights_ = mayAskForRights;
    return StartWork(leastTime);
}

void cDisksListRefreshChild::Work()
{
    if (mayAskForRights_ && storages_->LacksRights())
        CallAside(platform::AskForRights);
    WatchTime(); // not that of typing the password
    lacksRights_ = storages_->LacksRights();
    storages_->Rescan();
    knowsOfDisks_ = storages_->KnowsOfDisks();
    const cDiskWait::cScope isHurried(storages_->GetDiskWait());
    if (assembly)
        GuardedCall([&] { AssembleVirtualRaids(*storages_, *assembly); });
    for (const sStorage &storage : storages_->GetStorages())
        GuardedCall([&] { AttachLeafDiagnostics(storage.tree); });
    for (sStorage &storage : storages_->GetStorages())
        GuardedCall([&] { OfferSpaceBeforePartition(storage); });
}

} // namespace tessaro
