#include "storage/storage_manager.h"

#include "base/guards/guarded_call.h"
#include "base/text/utf8.h"
#include "io/devices/deep_spar_usb_io.h"
#include "platform/program.h"
#include "storage/events.h"
#include "storage/raid/soft_raid_info.h"
#include "storage/raid/zfs_pool.h"
#include "storage/tree_builder.h"

#include <algorithm>
#include <map>
#include <utility>

namespace tessaro {
namespace {

// Whether the device, opened anew, has the size and the serial number that it had.
template <class Device> bool IsStillThere(const Device &device)
{
    Device now;
    return now.Open(cNumberedDeviceResource(device.GetDeviceNumber()), true) &&
           now.GetBlockCount() == device.GetBlockCount() && now.GetSourceId() == device.GetSourceId();
}

bool IsGone(const sStorage &storage)
{
    if (const auto *stabilizer = dynamic_cast<const cDeepSparUSBIO *>(storage.io.get()))
        return !IsStillThere(*stabilizer);
    switch (storage.io->GetIOKind()) {
    case eIOKind::WindowsDisk:
        return !IsStillThere(static_cast<const cWinHDIO &>(*storage.io)) || storage.io->IsGone();
    case eIOKind::LogicalVolume:
        return !IsStillThere(static_cast<const cWinVolIO &>(*storage.io)) || storage.io->IsGone();
    default:
        return false;
    }
}

// The first member of a stripe set begins like the volume, and would mount with wrong contents.
bool IsPieceOfArray(const cPartExtension *extension)
{
    const auto *member = dynamic_cast<const cPartSoftRAIDInfo *>(extension);
    return member && member->IsOnlyAPiece();
}

// Desktop drives take seven seconds to say that a sector is bad. They may do so three times.
constexpr std::chrono::seconds kTimeOfEachDisk{24};

// All disks of a pool have no partitions. Their mark tells how the volume on them is read.
bool IsJoinedPool(const cPartExtension *extension)
{
    return dynamic_cast<const cZFSAssembledPoolInfo *>(extension) ||
           dynamic_cast<const cBtrfsVolumeInfo *>(extension);
}

// A disk that takes longer than this is left to itself for a while: the others are not to wait for it.
constexpr std::chrono::milliseconds kTimeForOneAlone{500};

// Looks at one disk.
class cDiskLook : public cJob {
public:
    explicit cDiskLook(std::function<void()> look) : look_(std::move(look)) {}
    ~cDiskLook() override { Stop(); }

    void WaitFor(std::chrono::milliseconds time) { hasEnded_.WaitFor(time); }
    // Ends at once when the refresh is asked to stop.
    void Wait()
    {
        if (IsRunning() && !hasEnded_.Wait())
            RequestStop();
    }

private:
    int Run() override
    {
        const cDiskWait::cScope isHurried(disks_);
        look_();
        return 0;
    }
    void OnFinished(int /*result*/) override { hasEnded_.Signal(); }

    const std::function<void()> look_;
    const cDiskWait::cShare disks_ = cDiskWait::Current();
    cSignal hasEnded_{cSignal::eReset::Manual};
};

} // namespace

// Looks at disks side by side: one that is dying comes after the others.
class cDiskLooks {
public:
    // Makes the storages of one disk. They stand in the list that is answered when all looks have ended.
    using cMake = std::function<std::list<sStorage>()>;
    const std::list<sStorage> &Begin(const cMake &make)
    {
        std::list<sStorage> &made = made_.emplace_back();
        cDiskLook &look = looks_.emplace_back([&made, make] { made = make(); });
        if (look.Start())
            look.WaitFor(kTimeForOneAlone);
        return made;
    }

    void Wait()
    {
        for (cDiskLook &look : looks_)
            look.Wait();
        looks_.clear();
    }
    // In the order in which the looks began.
    std::list<sStorage> Take()
    {
        std::list<sStorage> all;
        for (std::list<sStorage> &made : made_)
            all.splice(all.end(), made);
        return all;
    }

private:
    std::list<std::list<sStorage>> made_;
    std::list<cDiskLook> looks_;
};

namespace {

void ReportNotOpened(const std::string &path)
{
    const _guardchar<char16_t> device = HostToWideText(path);
    std::error_code error;
    if (!platform::OpenDrive(path, error)) {
        sStorageEvent refused(eSeverity::Notice, sStorageEvent::kOpenRefused, nullptr, device);
        refused.error = error.value();
        DispatchGlobalEvent(refused);
    }
    DispatchGlobalEvent(sStorageEvent(eSeverity::Warning, sStorageEvent::kCannotOpen, nullptr, device));
}

} // namespace

void cQRNLStorageManager::Rescan(bool clearsFirst)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRescanStarted));
    if (clearsFirst)
        Clear();
    DropWhatIsGone();
    cDiskWait wait;
    wait.Hurry(kTimeOfEachDisk);
    disks_ = wait.Share();
    const cDiskWait::cScope isHurried(disks_);

    std::vector<std::unique_ptr<cBaseIO>> opened = std::exchange(waiting_, {});
    std::map<std::string, const std::list<sStorage> *> ofClosed;
    cDiskLooks looks;
    for (std::unique_ptr<cBaseIO> &io : opened)
        looks.Begin([this, &io] { return MakeStorage(std::move(io)); });
    for (const std::string &path : closed_)
        ofClosed[path] = &looks.Begin([this, path] {
            auto disk = std::make_unique<cNamedWinHDIO>();
            const bool isOpen = disk->Open(cNamedFileResource(HostToWideText(path)), true);
            return isOpen ? MakeStorage(std::move(disk)) : std::list<sStorage>();
        });
    const bool isListed = !listsMachine_ || RescanMachine(looks);
    looks.Wait();
    std::erase_if(closed_, [&](const std::string &path) { return !ofClosed[path]->empty(); });
    storages_.splice(storages_.end(), looks.Take());

    DispatchGlobalEvent(isListed ? sStorageEvent(eSeverity::Notice, sStorageEvent::kRescanFinished)
                                 : sStorageEvent(eSeverity::Error, sStorageEvent::kCannotEnumerate));
}

bool cQRNLStorageManager::LacksRights() const
{
    return std::ranges::any_of(closed_, platform::LacksRightsTo) ||
           (listsMachine_ && platform::LacksRightsToDrives());
}

bool cQRNLStorageManager::KnowsOfDisks() const
{
    return listsMachine_ && std::ranges::any_of(platform::MachineDrives().List(),
                                                [](const auto &drive) { return drive.second.size > 0; });
}

void cQRNLStorageManager::DropWhatIsGone()
{
    const cDiskWait::cScope asBefore(disks_); // a disk that was given up is to be read anew
    if (listsMachine_ && platform::MachineDrives().CanList())
        storages_.remove_if(IsGone);
}

bool cQRNLStorageManager::RescanMachine(cDiskLooks &looks)
{
    if (listsVolumes_) {
        for (const auto &[letter, volume] : platform::MachineDrives().Volumes())
            looks.Begin([this, letter, volume] { return FindDevice<cWinVolIO>(letter, volume.device); });
    } else {
        storages_.remove_if(
            [](const sStorage &storage) { return storage.io->GetIOKind() == eIOKind::LogicalVolume; });
    }
    for (const auto &[number, drive] : platform::MachineDrives().List())
        looks.Begin([this, number, drive] {
            if (!cDeepSparUSBIO::ProbeAdapter(drive.path))
                return FindDevice<cWinHDIO>(number, drive.path);
            return drive.size > kBlockSize ? FindDevice<cDeepSparUSBIO>(number, drive.path)
                                           : std::list<sStorage>();
        });
    return platform::MachineDrives().CanList();
}

template <class Device>
std::list<sStorage> cQRNLStorageManager::FindDevice(int32_t number, const std::string &path)
{
    auto device = std::make_unique<Device>();
    const bool isKnown = std::ranges::any_of(storages_, [&](const sStorage &storage) {
        return storage.io->GetIOKind() == device->GetIOKind() &&
               static_cast<const cWinHDIO &>(*storage.io).GetDeviceNumber() == number;
    });
    if (isKnown)
        return {};

    // A disk that has only lost its first sector may hold all else. A stabilizer is listed whatever its disk
    // does: it is there to bring a disk back that does not answer.
    const bool mustRead = !device->QueryInterface(eInterface::StorageAdapter);
    if (!device->Open(cNumberedDeviceResource(number), true) || (mustRead && device->GetBlockCount() == 0)) {
        ReportNotOpened(path);
        return {};
    }
    // Whether it is there shows when its partitions are looked for. To try before would cost a dying disk
    // seconds that it does not have.
    const Device &opened = *device;
    std::list<sStorage> made = MakeStorage(std::move(device));
    if (!mustRead || !opened.GetHandle()->IsGone())
        return made;
    DispatchGlobalEvent(
        sStorageEvent(eSeverity::Error, sStorageEvent::kCannotRead, nullptr, HostToWideText(path)));
    return {};
}

sStorage &cQRNLStorageManager::AddStorage(std::unique_ptr<cBaseIO> io,
                                          std::unique_ptr<cPartExtension> extension)
{
    storages_.splice(storages_.end(), MakeStorage(std::move(io), std::move(extension)));
    return storages_.back();
}

std::list<sStorage> cQRNLStorageManager::MakeStorage(std::unique_ptr<cBaseIO> io,
                                                     std::unique_ptr<cPartExtension> extension)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kAdded, io.get()));
    std::list<sStorage> made(1);
    sStorage &storage = made.front();
    storage.io = std::move(io);
    const bool isPool = IsJoinedPool(extension.get());
    if (isPool || IsPieceOfArray(extension.get()))
        CreatePartTreeRoot(storage.tree, *storage.io);
    else
        ExtendTree(storage, [&](cPartTreeBuilder &builder) { builder.BuildPartitionTree(*storage.io); });
    if (!storage.tree.GetItems().empty())
        storage.tree.GetItems().front()->record.SetExtension(std::move(extension));
    if (isPool)
        ExtendTree(storage, [](cPartTreeBuilder &) {}); // mounts it by its mark
    return made;
}

void cQRNLStorageManager::ExtendTree(sStorage &storage,
                                     const std::function<void(cPartTreeBuilder &)> &addItems)
{
    cPartTreeBuilder builder(storage.tree);
    GuardedCall([&] { addItems(builder); });
    storage.tree.ForEachItem([&](cPartTreeItem &item) { item.record.SetProbe(builder.GetProbe(item)); });
    storage.tree.ForEachItem([this](cPartTreeItem &item) {
        if (item.GetChildren().empty() && !item.record.FindExtension(eExtension::FileSystem) &&
            !IsPieceOfArray(item.record.Find<cPartSoftRAIDInfo>()))
            GuardedCall([&] { detector_.DetectAndAttach(item.record); });
    });
}

bool cQRNLStorageManager::RemoveStorage(const cBaseIO &io)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kRemoved, &io));
    return storages_.remove_if([&io](const sStorage &storage) { return storage.io.get() == &io; }) != 0;
}

sStorage *cQRNLStorageManager::FindStorage(const cBaseIO &io)
{
    const auto found = std::ranges::find_if(
        storages_, [&io](const sStorage &storage) { return storage.io->IsSameSource(io); });
    return found == storages_.end() ? nullptr : &*found;
}

} // namespace tessaro
