#include "fs/detection/detect_manager.h"

#include "base/guards/guarded_call.h"
#include "fs/core/events.h"
#include "fs/core/space/free_space_providers.h"
#include "fs/dedup/deduplication.h"
#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"
#include "storage/parsers/encrypted/luks.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/raid/zfs_pool.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>

namespace tessaro {
namespace {

// When the volume was made, or when something was last put into its root folder; 0 when nothing tells.
uint32_t FindLastUse(cVFS &fileSystem)
{
    uint32_t last = 0;
    const auto take = [&last](uint32_t time) { last = std::max(last, time == kNoTime ? 0 : time); };
    take(fileSystem.GetCreationTime());
    if (const auto root = fileSystem.GetObjectById(fileSystem.GetRootId()))
        fileSystem.EnumerateFolder(*root, [&](const cFSObject &entry) {
            take(entry.created);
            take(entry.modified);
            return true;
        });
    return last;
}

// FAT and exFAT do not say when they were made. Their last use tells as much of a volume that is no longer in
// use.
uint32_t FindCreationTime(cVFS &fileSystem)
{
    const uint32_t time = fileSystem.GetCreationTime();
    const uint32_t lastUse = time == kNoTime ? FindLastUse(fileSystem) : time;
    return lastUse == 0 ? kNoTime : lastUse;
}

// ZFS leaves much of an older volume where it was, and that volume's reader is asked first. A newer volume
// may leave the labels of a former pool. So what was in use later counts.
bool IsUnderNewerPool(cVFS &fileSystem, cBaseIO &volume)
{
    const uint64_t useOfPool = fileSystem.GetTypeCode() == eFsType::Zfs ? 0 : FindLastUseOfPool(volume, 0);
    return useOfPool != 0 && FindLastUse(fileSystem) < useOfPool;
}

} // namespace

std::unique_ptr<cVFS> cVFSDetectManager::Detect(sPartRecord &record) const
{
    std::unique_ptr<cBaseIO> device = record.CloneProbedIO(cProbeIO::eBadAreas::Spared);
    if (!device)
        return nullptr;
    // Nearly all of them look at the same few sectors.
    cCachedIO volume(
        std::make_unique<cSubrangeIO>(std::move(device), static_cast<int64_t>(record.GetFirstBlock())));

    // One that trips over what it sees leaves the volume to the others.
    const auto mount = [&](const sFsReader &reader) {
        std::unique_ptr<cVFS> mounted;
        GuardedCall([&] {
            std::unique_ptr<cVFS> fileSystem = reader.probe(volume, record) ? reader.make() : nullptr;
            if (fileSystem && fileSystem->Mount(record))
                mounted = std::move(fileSystem);
        });
        return mounted;
    };
    const auto zfs = std::ranges::find(readers_, eFsType::Zfs, &sFsReader::type);
    if (record.Find<cZFSAssembledPoolInfo>() && zfs != readers_.end())
        return mount(*zfs);

    for (const ePass pass : {ePass::First, ePass::Further, ePass::Backup}) {
        // The only backups among encrypted data are those of a file system that was there before.
        if (pass == ePass::Backup && (record.Find<cLUKSPartInfo>() || record.Find<cLUKS2PartInfo>()))
            break;
        for (const sFsReader &reader : readers_) {
            std::unique_ptr<cVFS> found = reader.pass == pass ? mount(reader) : nullptr;
            if (!found)
                continue;
            if (zfs != readers_.end() && IsUnderNewerPool(*found, volume)) {
                std::unique_ptr<cVFS> pool = mount(*zfs);
                if (pool || pass == ePass::Backup) // one disk of several has nothing to show
                    return pool;
            }
            AttachDedupStore(*found);
            if (pass == ePass::Backup)
                DispatchGlobalEvent(
                    sFileSystemEvent(eSeverity::Warning, sFileSystemEvent::kDetectedByBackup, *found));
            return found;
        }
    }
    return nullptr;
}

bool cVFSDetectManager::DetectAndAttach(sPartRecord &record)
{
    std::unique_ptr<cVFS> fileSystem = Detect(record);
    if (!fileSystem)
        return false;
    DispatchGlobalEvent(sFileSystemEvent(eSeverity::Notice, sFileSystemEvent::kDetected, *fileSystem));
    if (fileSystem->LacksLastChanges())
        DispatchGlobalEvent(
            sFileSystemEvent(eSeverity::Warning, sFileSystemEvent::kLacksLastChanges, *fileSystem));
    record.SetExtension(std::move(fileSystem));
    return true;
}

std::vector<uint64_t> cVFSDetectManager::SampleUsedBlocks(const sPartRecord &record, uint64_t most,
                                                          uint32_t madeAfter) const
{
    cVFS *fileSystem = record.Find<cVFS>();
    std::optional<sFreeSpaceHolder> space;
    if (fileSystem)
        GuardedCall([&] {
            if (FindCreationTime(*fileSystem) >= madeAfter)
                space = fileSystem->CreateFreeSpaceInfo(nullptr, {});
        });
    if (!space)
        return {};
    std::vector<sUnitRun> runs = {{0, space->firstSector}};
    uint64_t used = space->firstSector;
    for (uint64_t unit = space->used.CountClearRun(0); unit < space->used.GetSize();) {
        const uint64_t count = space->used.CountSetRun(unit);
        runs.push_back({space->firstSector + unit * space->sectorsPerUnit, count * space->sectorsPerUnit});
        used += runs.back().count;
        unit += count + space->used.CountClearRun(unit + count);
    }

    std::vector<uint64_t> sample;
    const uint64_t step = used / most + 1;
    uint64_t next = 0; // counted from the run's first
    for (const sUnitRun &run : runs) {
        for (; next < run.count; next += step)
            sample.push_back(run.first + next);
        next -= run.count;
    }
    return sample;
}

bool cVFSDetectManager::CountObjects(sPartRecord &record, uint64_t &count) const
{
    constexpr size_t kMostFolders = 128;
    const std::unique_ptr<cVFS> fileSystem = Detect(record);
    if (!fileSystem)
        return true;
    std::vector<cFSObject> folders;
    if (const auto root = fileSystem->GetObjectById(fileSystem->GetRootId()))
        folders.push_back(*root);
    bool isWhole = !folders.empty();
    for (size_t i = 0; i < folders.size() && isWhole; ++i) {
        const cFSObject folder = folders[i];
        isWhole = fileSystem->EnumerateFolder(folder, [&](const cFSObject &entry) {
            ++count;
            if (entry.IsFolder() && !entry.IsDotEntry() && folders.size() < kMostFolders)
                folders.push_back(entry);
            return true;
        }) == eListing::Complete;
    }
    return isWhole;
}

cPartTreeItem *cVFSDetectManager::DetectAtSignature(cPartTree &tree, uint64_t sector, cByteView block,
                                                    uint32_t &flags,
                                                    const std::function<bool(eFsType)> &isWanted)
{
    const std::optional<sVolumeAtSign> sign = IdentifyVolume(sector, block, isWanted);
    const cPartTreeItem *root = tree.GetItems().empty() ? nullptr : tree.GetItems().front().get();
    if (!sign || !root || !root->record.GetIO() || sign->firstSector >= root->record.GetBlockCount())
        return nullptr;

    // Where the volume ends is known when it is mounted.
    const uint64_t first = sign->firstSector;
    const uint64_t count = root->record.GetBlockCount() - first;
    sPartRecord trial(*root->record.GetIO(), first, count);
    if (!DetectAndAttach(trial) || FindItemWithIdentity(tree, trial.Find<cVFS>()->GetIdentity()))
        return nullptr;

    cPartTreeItem *item = AddPartTreeChild(tree, nullptr, first, count);
    if (!item || !DetectAndAttach(item->record)) {
        if (item)
            DeletePartTreeItem(tree, *item);
        return nullptr;
    }
    const cVFS &found = *item->record.Find<cVFS>();
    item->record.SetRange(first, found.GetSectorCount());
    if (found.GetTypeCode() == eFsType::Zfs)
        flags |= kFoundZfs;
    return item;
}

std::vector<eFsType> cVFSDetectManager::ListSupportedTypes() const
{
    using enum eFsType;
    constexpr eFsType kShown[] = {Ntfs,       Fat32,    Fat,  ExFat,   Ext,    Xfs,
                                  ReiserFs,   LinuxJfs, Apfs, HfsPlus, Ufs,    UfsBigEndian,
                                  AdaptecUfs, Nss,      Nwfs, Udf,     Iso9660};
    std::vector<eFsType> types;
    std::ranges::copy_if(kShown, std::back_inserter(types), [this](eFsType type) {
        return std::ranges::find(readers_, type, &sFsReader::type) != readers_.end();
    });
    return types;
}

bool cVFSDetectManager::IsTypeSupported(eFsType type) const
{
    return std::ranges::count(ListSupportedTypes(), type) != 0;
}

cPartTreeItem *FindItemWithIdentity(const cPartTree &tree, const std::vector<uint8_t> &identity)
{
    cPartTreeItem *found = nullptr;
    tree.ForEachItem([&](cPartTreeItem &item) {
        const cVFS *fileSystem = found ? nullptr : item.record.Find<cVFS>();
        if (fileSystem && fileSystem->GetIdentity() == identity)
            found = &item;
    });
    return found;
}

} // namespace tessaro
