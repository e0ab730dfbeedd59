#include "storage/storage_manager.h"

#include "base/guards/guarded_call.h"
#include "base/text/utf8.h"
#include "io/devices/deep_spar_usb_io.h"
#include "platform/program.h"
#include "storage/events.h"
#include "storage/raid/soft_raid_info.h"
#include "storage/tree_builder.h"

#include <algorithm>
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
    wait.Hurry();
    disks_ = wait.Share();
    const cDiskWait::cScope isHurried(disks_);
    for (std::unique_ptr<cBaseIO> &io : std::exchange(waiting_, {}))
        AddStorage(std::move(io));
    std::erase_if(closed_, [&](const std::string &path) {
        auto disk = std::make_unique<cNamedWinHDIO>();
        const bool isOpen = disk->Open(cNamedFileResource(HostToWideText(path)), true);
        if (isOpen)
            AddStorage(std::move(disk));
        return isOpen;
    });
    const bool isListed = !listsMachine_ || RescanMachine();
    DispatchGlobalEvent(isListed ? sStorageEvent(eSeverity::Notice, sStorageEvent::kRescanFinished)
                                 : sStorageEvent(eSeverity::Error, sStorageEvent::kCannotEnumerate));
}

bool cQRNLStorageManager::LacksRights() const
{
    return std::ranges::any_of(closed_, platform::LacksRightsTo) ||
           (listsMachine_ && platform::LacksRightsToDrives());
}

void cQRNLStorageManager::DropWhatIsGone()
{
    const cDiskWait::cScope asBefore(disks_); // a disk that was given up is to be read anew
    if (listsMachine_ && platform::MachineDrives().CanList())
        storages_.remove_if(IsGone);
}

bool cQRNLStorageManager::RescanMachine()
{
    if (listsVolumes_) {
        for (const auto &[letter, volume] : platform::MachineDrives().Volumes())
            AddDevice<cWinVolIO>(letter, volume.device);
    } else {
        storages_.remove_if(
            [](const sStorage &storage) { return storage.io->GetIOKind() == eIOKind::LogicalVolume; });
    }
    for (const auto &[number, drive] : platform::MachineDrives().List()) {
        if (!cDeepSparUSBIO::ProbeAdapter(drive.path))
            AddDevice<cWinHDIO>(number, drive.path);
        else if (drive.size > kBlockSize)
            AddDevice<cDeepSparUSBIO>(number, drive.path);
    }
    return platform::MachineDrives().CanList();
}

template <class Device> void cQRNLStorageManager::AddDevice(int32_t number, const std::string &path)
{
    auto device = std::make_unique<Device>();
    const bool isKnown = std::ranges::any_of(storages_, [&](const sStorage &storage) {
        return storage.io->GetIOKind() == device->GetIOKind() &&
               static_cast<const cWinHDIO &>(*storage.io).GetDeviceNumber() == number;
    });
    if (isKnown)
        return;

    // A disk that has only lost its first sector may hold all else. A stabilizer is listed whatever its disk
    // does: it is there to bring a disk back that does not answer.
    const bool mustRead = !device->QueryInterface(eInterface::StorageAdapter);
    uint8_t start[4];
    if (!device->Open(cNumberedDeviceResource(number), true) || (mustRead && device->GetBlockCount() == 0))
        ReportNotOpened(path);
    else if (mustRead && !device->ReadBytesExact(start, 0, sizeof(start)) && device->GetHandle()->IsGone())
        DispatchGlobalEvent(
            sStorageEvent(eSeverity::Error, sStorageEvent::kCannotRead, nullptr, HostToWideText(path)));
    else
        AddStorage(std::move(device));
}

sStorage &cQRNLStorageManager::AddStorage(std::unique_ptr<cBaseIO> io,
                                          std::unique_ptr<cPartExtension> extension)
{
    DispatchGlobalEvent(sStorageEvent(eSeverity::Notice, sStorageEvent::kAdded, io.get()));
    sStorage &storage = storages_.emplace_back();
    storage.io = std::move(io);
    if (IsPieceOfArray(extension.get())) {
        CreatePartTreeRoot(storage.tree, *storage.io);
    } else {
        ExtendTree(storage, [&](cPartTreeBuilder &builder) { builder.BuildPartitionTree(*storage.io); });
    }
    if (!storage.tree.GetItems().empty())
        storage.tree.GetItems().front()->record.SetExtension(std::move(extension));
    return storage;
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
