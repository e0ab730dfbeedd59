#include "storage/storage_manager.h"

#include "base/guards/exception.h"
#include "io/devices/win_hd_io.h"
#include "platform/drives.h"
#include "storage/events.h"
#include "support/fake_stabilizer.h"
#include "support/images.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <latch>
#include <thread>
#include <unistd.h>

namespace tessaro {
namespace {

// Takes note of what it is asked to mount, and breaks down over it.
class cFakeDetector : public cFileSystemDetector {
public:
    bool DetectAndAttach(sPartRecord &record) override
    {
        asked.push_back(record.GetFirstBlock());
        throw cException("a fault of a reader");
    }
    std::vector<uint64_t> asked;
};

std::vector<const cBaseIO *> DevicesOf(cQRNLStorageManager &storages)
{
    std::vector<const cBaseIO *> devices;
    for (const sStorage &storage : storages.GetStorages())
        devices.push_back(storage.io.get());
    return devices;
}

TEST(StorageManager, MountsTheLeavesOfWhatIsAdded)
{
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    const sStorage &disk = storages.AddStorage(OpenImage("mbr-logical"));
    EXPECT_EQ(detector.asked, (std::vector<uint64_t>{64, 4200, 6000, 8000}));
    EXPECT_EQ(storages.FindStorage(*disk.io->Clone()), &disk);
    EXPECT_FALSE(storages.RemoveStorage(*disk.io->Clone()));
    EXPECT_TRUE(storages.RemoveStorage(*disk.io));
    EXPECT_TRUE(storages.GetStorages().empty());
}

TEST(StorageManager, ReadsWhatWaitsOnlyWithTheNextRescanAndOnce)
{
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    storages.LeaveMachineOut();
    storages.AddAtNextRescan(OpenImage("mbr-logical"));
    EXPECT_TRUE(detector.asked.empty());
    storages.Rescan();
    storages.Rescan();
    EXPECT_EQ(storages.GetStorages().size(), 1u);
    EXPECT_EQ(detector.asked.size(), 4u);
}

TEST(StorageManager, ReadsOnceWhatWasClosedAsSoonAsItMay)
{
    const cTemporaryFolder folder;
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    storages.LeaveMachineOut();
    storages.AddWhenAllowed(folder / "disk");
    storages.Rescan();
    EXPECT_TRUE(storages.GetStorages().empty());
    WriteContent(folder / "disk", std::string(1 << 20, 'x'));
    storages.Rescan();
    storages.Rescan();
    EXPECT_EQ(storages.GetStorages().size(), 1u);
}

// A disk that can be unplugged.
struct cPluggedDrive : platform::cDrive {
    const platform::sDriveInfo &Info() const override { return info; }
    bool IsGone() const override { return isGone; }
    platform::sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t /*offset*/, eCache) const override
    {
        isGone = isGone || leavesWhenRead;
        if (isDead)
            return {.bytes = 0, .error = std::make_error_code(std::errc::io_error)};
        std::ranges::fill(buffer, uint8_t{'x'});
        return {.bytes = buffer.size(), .error = {}};
    }

    platform::sDriveInfo info{.size = 1 << 20};
    mutable bool isGone = false;
    bool isDead = false;
    bool leavesWhenRead = false;
};

TEST(StorageManager, KeepsWhatIsStillThereWhenItLooksAgain)
{
    const auto drive = std::make_shared<cPluggedDrive>();
    const int number = platform::MachineDrives().Add(drive);
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    const cBaseIO *image = storages.AddStorage(OpenImage("gpt")).io.get();
    const auto findDrive = [&]() -> const cWinHDIO * {
        for (const sStorage &storage : storages.GetStorages()) {
            const auto *disk = dynamic_cast<const cWinHDIO *>(storage.io.get());
            if (disk && disk->GetDeviceNumber() == number)
                return disk;
        }
        return nullptr;
    };

    storages.Rescan();
    const auto devices = DevicesOf(storages);
    EXPECT_EQ(devices.front(), image);
    ASSERT_TRUE(findDrive());
    storages.Rescan();
    EXPECT_EQ(DevicesOf(storages), devices);

    drive->isGone = true;
    storages.Rescan();
    EXPECT_FALSE(findDrive());
    EXPECT_EQ(storages.GetStorages().front().io.get(), image);

    storages.LeaveMachineOut();
    storages.Rescan(true);
    EXPECT_TRUE(storages.GetStorages().empty());
}

TEST(StorageManager, DropsTheVolumesWhenItIsToListOnlyDisks)
{
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    storages.AddStorage(std::make_unique<cWinVolIO>());
    storages.SetListsVolumes(false);
    storages.Rescan();
    EXPECT_EQ(std::ranges::count(DevicesOf(storages), eIOKind::LogicalVolume, &cBaseIO::GetIOKind), 0);
}

TEST(StorageManager, ListsAStabilizerAndThenTheDiskThatIsPluggedIntoIt)
{
    const cFakeStabilizer driver;
    const auto drive = std::make_shared<cPluggedDrive>();
    drive->info.path = cFakeStabilizer::kDisk;
    platform::MachineDrives().Add(drive);
    const auto unlisted = std::make_shared<cPluggedDrive>();
    unlisted->info = {.path = cFakeStabilizer::kDisk, .size = 512};
    platform::MachineDrives().Add(unlisted);
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    const auto rescanWithSize = [&](uint64_t bytes) {
        drive->info.size = bytes;
        storages.Rescan();
        std::vector<int64_t> sizes;
        for (const sStorage &storage : storages.GetStorages())
            if (storage.io->QueryInterface(eInterface::StorageAdapter))
                sizes.push_back(storage.io->GetByteSize());
        return sizes;
    };
    EXPECT_EQ(rescanWithSize(1 << 20), std::vector<int64_t>{0});
    EXPECT_EQ(rescanWithSize(2 << 20), std::vector<int64_t>{0});
    EXPECT_EQ(rescanWithSize(1 << 30), std::vector<int64_t>{1 << 30});
    drive->isGone = unlisted->isGone = true;
}

// Keeps the codes of the events that concern the device, or none. An error number stands negative for its
// event.
struct sStorageLog : cEventSink {
    explicit sStorageLog(std::u16string_view path) : device(path) { InstallEventSink(this); }
    ~sStorageLog() { InstallEventSink(nullptr); }
    void AddEvent(const sEvent &event) override
    {
        const auto *told = dynamic_cast<const sStorageEvent *>(&event);
        if (told && (told->storage ? told->storage->GetPath() == device
                                   : told->device.empty() || told->device == device))
            codes.push_back(told->error != 0 ? -told->error : told->code);
    }
    std::u16string_view device;
    std::vector<int> codes;
};

std::vector<int> CodesOfRescan(std::u16string_view device)
{
    const sStorageLog log(device);
    cFakeDetector detector;
    cQRNLStorageManager(detector).Rescan();
    return log.codes;
}

TEST(StorageManager, TellsWhatItAddsAndRemoves)
{
    const sStorageLog log(u"by hand");
    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    auto image = OpenImage("gpt");
    image->SetPath(u"by hand");
    storages.RemoveStorage(*storages.AddStorage(std::move(image)).io);
    EXPECT_EQ(log.codes, (std::vector<int>{sStorageEvent::kAdded, sStorageEvent::kRemoved}));
}

TEST(StorageManager, ListsADiskWhoseFirstSectorCannotBeReadUnlessItHasGone)
{
    for (const bool leaves : {false, true}) {
        const auto drive = std::make_shared<cPluggedDrive>();
        drive->info.path = "/dev/dead";
        drive->isDead = true;
        drive->leavesWhenRead = leaves;
        platform::MachineDrives().Add(drive);
        std::vector<int> codes{sStorageEvent::kRescanStarted, sStorageEvent::kAdded};
        if (leaves)
            codes.push_back(sStorageEvent::kCannotRead);
        codes.push_back(sStorageEvent::kRescanFinished);
        EXPECT_EQ(CodesOfRescan(u"/dev/dead"), codes);
        drive->isGone = true;
    }
}

// Answers as soon as the other one was asked, too.
struct cSlowDrive : cPluggedDrive {
    explicit cSlowDrive(std::latch &bothAsked) : asked(bothAsked) {}
    platform::sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const override
    {
        if (!wasAsked.exchange(true))
            asked.count_down();
        for (int i = 0; i < 500 && !asked.try_wait(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        isLate = isLate || !asked.try_wait();
        return cPluggedDrive::ReadAt(buffer, offset, cache);
    }
    std::latch &asked;
    mutable std::atomic<bool> wasAsked = false, isLate = false;
};

struct cNoDetector : cFileSystemDetector {
    bool DetectAndAttach(sPartRecord & /*record*/) override { return false; }
};

TEST(StorageManager, AsksSlowDisksSideBySideAndListsThemInTheirOrder)
{
    std::latch bothAsked(2);
    const auto slow = std::make_shared<cSlowDrive>(bothAsked),
               other = std::make_shared<cSlowDrive>(bothAsked);
    const auto quick = std::make_shared<cPluggedDrive>();
    const std::vector<int> numbers = {platform::MachineDrives().Add(slow),
                                      platform::MachineDrives().Add(quick),
                                      platform::MachineDrives().Add(other)};
    auto opened = std::make_unique<cWinHDIO>(); // those that a person names come first
    ASSERT_TRUE(opened->Open(cNumberedDeviceResource(numbers.back()), true));
    cNoDetector detector;
    cQRNLStorageManager storages(detector);
    storages.AddAtNextRescan(std::move(opened));
    storages.Rescan();
    EXPECT_FALSE(slow->isLate || other->isLate);
    std::vector<int> listed;
    for (const sStorage &storage : storages.GetStorages())
        if (const auto *disk = dynamic_cast<const cWinHDIO *>(storage.io.get()))
            listed.push_back(disk->GetDeviceNumber());
    ASSERT_GE(listed.size(), numbers.size());
    EXPECT_EQ(std::vector(listed.end() - 3, listed.end()), numbers);
    slow->isGone = quick->isGone = other->isGone = true;
}

TEST(StorageManager, TellsWhyADeviceDoesNotOpen)
{
    const auto drive = std::make_shared<cPluggedDrive>();
    drive->info = {.path = "/no/such/device"};
    platform::MachineDrives().Add(drive);
    EXPECT_EQ(CodesOfRescan(u"/no/such/device"),
              (std::vector<int>{sStorageEvent::kRescanStarted, -ENOENT, sStorageEvent::kCannotOpen,
                                sStorageEvent::kRescanFinished}));
    drive->isGone = true;
}

TEST(StorageManager, TellsWhenTheMachineDoesNotListItsDrives)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only the administrator can hide the machine's drives";
    const cTemporaryFolder empty;
    const auto rescanInside = [&empty] {
        const std::vector<int> expected{sStorageEvent::kRescanStarted, sStorageEvent::kCannotEnumerate};
        _exit(chroot(empty.Path().c_str()) == 0 && CodesOfRescan(u"") == expected ? 0 : 1);
    };
    EXPECT_EXIT(rescanInside(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace tessaro
