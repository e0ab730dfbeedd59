#include "storage/storage_manager.h"

#include "io/devices/win_hd_io.h"
#include "platform/drives.h"
#include "support/images.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace tessaro {
namespace {

// Takes note of what it is asked to mount.
class cFakeDetector : public cFileSystemDetector {
public:
    bool DetectAndAttach(sPartRecord &record) override
    {
        asked.push_back(record.GetFirstBlock());
        return false;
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
    storages.RemoveStorage(*disk.io);
    EXPECT_TRUE(storages.GetStorages().empty());
}

TEST(StorageManager, KeepsWhatIsStillThereWhenItLooksAgain)
{
    const cTemporaryFolder folder;
    const std::string path = folder / "disk";
    std::ofstream(path) << std::string(1 << 20, 'x');
    std::error_code error;
    const int drive = platform::MachineDrives().Add(platform::OpenDrive(path, error));

    cFakeDetector detector;
    cQRNLStorageManager storages(detector);
    const cBaseIO *image = storages.AddStorage(OpenImage("gpt")).io.get();
    storages.Rescan();
    const auto devices = DevicesOf(storages);
    EXPECT_EQ(devices.front(), image);
    EXPECT_EQ(static_cast<const cWinHDIO *>(devices.back())->GetDeviceNumber(), drive);
    storages.Rescan();
    EXPECT_EQ(DevicesOf(storages), devices);
}

} // namespace
} // namespace tessaro
