/*
 * Asks for several sources and target paths whether the target lies on the disk or in the image
 * that the source is read from. Disks, partitions and mounts come from a machine set up below a
 * folder of its own, whose root is handed to cDrives. A source is a range of blocks in an IO,
 * often with views around it, and the answer has to come from the blocks that the range reaches in
 * the end. The last test asks the real system for the room of a folder that does not exist yet.
 */
#include "copyout/target/target_checks.h"

#include "io/devices/win_hd_io.h"
#include "io/images/open_source.h"
#include "io/views/cached_io.h"
#include "io/views/remap_io.h"
#include "io/views/subrange_io.h"
#include "support/machine.h"
#include "support/memory_io.h"

#include "base/text/utf8.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr int64_t kBlocks = 100'000;

// A disk of the machine by its number; nobody reads it here.
struct sDisk : cWinHDIO {
    // Only the number is set and nothing is opened. In the cases below, 0 stands for sda and 1 for
    // sdb.
    explicit sDisk(int number) { number_ = cNumberedDeviceResource(number); }
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<sDisk>(*this); }
    int64_t GetBlockCount() const override { return kBlocks; }
};
struct sVolume : cWinVolIO {
    explicit sVolume(char letter) { number_ = cNumberedDeviceResource(letter); }
    int64_t GetBlockCount() const override { return kBlocks; }
};

TEST(TargetChecks, RefuseWhatLiesWhereTheSourceIsReadFrom)
{
    // One disk with two partitions, of which the second is mounted, and another disk.
    const std::string sda = "pci0000:00/ata1/block/sda", sdb = "pci0000:00/ata2/block/sdb";
    cMachine machine;
    machine.Plug(sda, "8:0", {{"diskseq", "1"}}, kBlocks);
    machine.Plug(sda + "/sda1", "8:1", {{"partition", "1"}, {"start", "2048\n"}}, 2048);
    // The mounted partition takes up blocks 4096 to 6143 of sda. The cases below turn on whether a
    // source reaches into this range.
    machine.Plug(sda + "/sda2", "8:2", {{"partition", "2"}, {"start", "4096\n"}}, 2048);
    machine.Plug(sdb, "8:16", {{"diskseq", "2"}}, kBlocks);
    // The lines have the form of Linux's mountinfo. The third field ties a mount to a plugged
    // device, so 8:2 puts /data on sda2, while 0:42 and 0:43 belong to no device here.
    machine.Mount("21 1 8:16 / / rw - ext4 /dev/sdb rw\n"
                  "22 21 8:2 / /data rw - ext4 /dev/sda2 rw\n"
                  "23 21 0:42 / /net rw - nfs4 server:/share rw\n"
                  "24 21 0:43 / /pool rw - zfs tank rw\n");
    platform::cDrives drives(machine.Root());

    const auto onPart = [](int64_t first, int64_t count) {
        return std::make_unique<cSubrangeIO>(std::make_unique<sDisk>(0), first, count);
    };
    cIORemapIO mapped;
    ASSERT_TRUE(mapped.Attach(std::make_unique<sDisk>(1), 0, 100));
    // Blocks 100 to 109 of the view lie on sda from block 5000 on, within the mounted partition.
    // The 100 blocks before them lie on sdb.
    ASSERT_TRUE(mapped.AddMappingToIO(100, 10, std::make_unique<sDisk>(0), 5000));
    cMemoryIO image(std::vector<uint8_t>(512));
    // The path names the mounted partition, yet the bytes are in memory, so no target can be on
    // their disk.
    image.SetPath(u"/dev/sda2");

    const std::unique_ptr<cBaseIO> whole = std::make_unique<sDisk>(0), first = onPart(2048, 2048),
                                   second = onPart(4096, 2048),
                                   cached = std::make_unique<cCachedIO>(onPart(4000, 100)),
                                   volume = std::make_unique<sVolume>('D');
    struct {
        const char *what;
        cBaseIO *io;
        uint64_t firstBlock, blockCount;
        bool isFine;
    } const cases[] = {
        {"the disk", whole.get(), 0, kBlocks, false},
        {"its other partition", whole.get(), 2048, 2048, true},
        {"the same through a view", first.get(), 0, 2048, true},
        {"the partition itself", second.get(), 0, 2048, false},
        {"a cached part that reaches into it", cached.get(), 0, 100, false},
        {"a cached part before it", cached.get(), 0, 96, true},
        {"mapped blocks", &mapped, 0, 110, false},
        {"the mapped blocks before them", &mapped, 0, 100, true},
        {"the volume by its letter", volume.get(), 0, 10, false},
        {"memory", &image, 0, 1, true},
    };
    for (const auto &each : cases) {
        const sPartRecord source(*each.io, each.firstBlock, each.blockCount);
        EXPECT_EQ(CheckTargetOffSourceDisks(u"/data/new folder", source, drives),
                  each.isFine ? eTargetDisk::Other : eTargetDisk::Source)
            << each.what;
        // A share on the network is on none of the disks, whatever the source is.
        EXPECT_EQ(CheckTargetOffSourceDisks(u"/net", source, drives), eTargetDisk::Other) << each.what;
        // The line of the pool names no device, so its disks cannot be told. Only for a source in
        // memory does this not matter.
        EXPECT_EQ(CheckTargetOffSourceDisks(u"/pool", source, drives),
                  each.io == &image ? eTargetDisk::Other : eTargetDisk::Unknown)
            << each.what;
    }
}

TEST(TargetChecks, SeeTheImageThatAPlaceIsMountedFrom)
{
    cMachine machine;
    machine.Plug("pci0000:00/ata1/block/sda", "8:0", {{"diskseq", "1"}}, kBlocks);
    // The loop device names its image without the root of the test machine, and the image is
    // written below that root.
    machine.Plug("virtual/block/loop0", "7:0", {{"loop/backing_file", "/card.img\n"}}, 1);
    machine.Mount("21 1 8:0 / / rw - ext4 /dev/sda rw\n"
                  "22 21 7:0 / /card rw - vfat /dev/loop0 rw\n"
                  "23 21 0:40 / /program rw - fuse /card.img rw\n"
                  "24 21 0:41 / /dev/any rw - fuse.any any rw\n"
                  "25 21 0:42 / " +
                  machine.Root() + " rw - fuse.any any rw\n");
    platform::cDrives drives(machine.Root());
    const std::string path = machine.Root() + "/card.img";
    WriteContent(path, std::string(kBlockSize, 0));

    // The file has to be written before this, as it is opened here.
    const std::unique_ptr<cBaseIO> image = OpenSource(path);
    const sPartRecord source(*image, 0, 1);
    EXPECT_EQ(CheckTargetOffSourceDisks(u"/card/saved", source, drives), eTargetDisk::Source);
    EXPECT_EQ(CheckTargetOffSourceDisks(u"/program/saved", source, drives), eTargetDisk::Source);
    // This mount only gives "any" as its source, which leads to no image, so the answer stays
    // open.
    EXPECT_EQ(CheckTargetOffSourceDisks(u"/dev/any", source, drives), eTargetDisk::Unknown);
    // The image itself lies on this mount, so a folder beside it is no place inside the image.
    EXPECT_EQ(CheckTargetOffSourceDisks(HostToWideText(machine.Root() + "/beside it"), source, drives),
              eTargetDisk::Other);

    cIORemapIO array;
    ASSERT_TRUE(array.Attach(OpenSource(path), 0, 1));
    // The image must also be recognised as the source behind a view that maps its blocks.
    EXPECT_TRUE(IsSourceFile(HostToWideText(path), sPartRecord(array, 0, 1), drives));
    // With the path of the loop device the way leads back over its backing file to the same image.
    // The path changes only now, as the checks above use this very object.
    image->SetPath(u"/dev/loop0");
    EXPECT_TRUE(IsSourceFile(HostToWideText(path), sPartRecord(*image, 0, 1), drives));
}

TEST(TargetChecks, KnowTheRoomOfATargetThatIsNotMadeYet)
{
    const cTemporaryFolder folder;
    // Neither "new" nor "folder" exists, so the numbers have to come from the folder above them
    // that does.
    const auto volume = GetTargetVolumeInfo(HostToWideText(folder / "new/folder"));
    ASSERT_TRUE(volume);
    EXPECT_GT(volume->free, 0u);
    EXPECT_GE(volume->size, volume->free);
    EXPECT_FALSE(GetTargetVolumeInfo(u"no path"));
}

} // namespace
} // namespace tessaro
