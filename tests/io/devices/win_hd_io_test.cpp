#include "io/devices/win_hd_io.h"

#include "base/text/utf8.h"
#include "fake_disk.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace tessaro;

namespace {

// Behind SATA, with an answer to each question that opening it or changing its mode takes.
std::shared_ptr<cFakeDisk> MakeDisk(uint64_t blocks, uint32_t sectorSize = 512,
                                    uint32_t physicalSectorSize = 512)
{
    auto disk = std::make_shared<cFakeDisk>(blocks, sectorSize, physicalSectorSize);
    disk->state->info.bus = platform::eBus::Sata;
    disk->state->info.vendor = "ATA";
    const std::vector<uint8_t> inquiry = {0x12, 0, 0};
    const std::vector<uint8_t> identify = {0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC};
    disk->state->answers = {{inquiry, std::vector<uint8_t>(36, ' ')},
                            {identify, std::vector<uint8_t>(512, '0')}};
    return disk;
}

cWinHDIO OpenDisk(const std::shared_ptr<cFakeDisk> &disk, eAccessMode mode = eAccessMode::Plain)
{
    cWinHDIO io;
    EXPECT_TRUE(io.Open(cNumberedDeviceResource(platform::MachineDrives().Add(disk)), true));
    EXPECT_TRUE(io.SetAccessMode(mode));
    disk->state->reads = 0;
    disk->state->commands.clear();
    return io;
}

// Reads from the first block to the last in requests of that many, and steps over what cannot be read block
// by block. Answers the blocks that were stepped over; each of the others must hold its number.
std::vector<int64_t> ReadAll(cBaseIO &io, const std::function<uint32_t()> &nextCount)
{
    std::vector<int64_t> lost;
    std::vector<uint8_t> buffer;
    for (int64_t at = io.SeekBlock(0); at < io.GetBlockCount();) {
        const uint32_t count = nextCount();
        buffer.resize(std::max(buffer.size(), size_t{count} * 512));
        const uint32_t got = io.ReadBlocks(buffer.data(), count);
        for (uint32_t i = 0; i < got; ++i)
            if (NumberInBlock(&buffer[size_t{i} * 512]) != at + i)
                ADD_FAILURE() << "wrong data in block " << at + i;
        at += got;
        if (got < count && at < io.GetBlockCount())
            lost.push_back(at++);
        EXPECT_EQ(io.SeekBlock(at), at);
    }
    return lost;
}

} // namespace

TEST(WinHDIO, DeliversEverySectorThatIsStillGood)
{
    struct {
        eAccessMode mode;
        uint32_t sectorSize;
        uint32_t physicalSectorSize;
        bool marksFailedSector;
    } const cases[] = {
        {eAccessMode::Plain, 512, 512, false},   {eAccessMode::Plain, 512, 4096, false},
        {eAccessMode::Plain, 4096, 4096, false}, {eAccessMode::Scsi, 512, 512, false},
        {eAccessMode::Scsi, 512, 4096, true},    {eAccessMode::Scsi, 4096, 4096, true},
        {eAccessMode::Ata, 512, 512, true},      {eAccessMode::Ata, 512, 512, false},
    };
    std::mt19937 random(1);
    for (const auto &[mode, sectorSize, physicalSectorSize, marksFailedSector] : cases)
        for (int round = 0; round < 8; ++round) {
            const std::shared_ptr<cFakeDisk> disk = MakeDisk(4000, sectorSize, physicalSectorSize);
            disk->state->marksFailedSector = marksFailedSector;
            const uint32_t blocks = physicalSectorSize / 512;
            std::vector<int64_t> bad;
            for (int i = 0; i < round; ++i) {
                uint64_t sector = random() % (4000 / blocks);
                for (auto run = random() % 3 + 1; run != 0; --run)
                    disk->state->badSectors.insert(std::min<uint64_t>(sector++, 4000 / blocks - 1));
            }
            for (const uint64_t sector : disk->state->badSectors)
                for (uint32_t i = 0; i < blocks; ++i)
                    bad.push_back(static_cast<int64_t>(sector * blocks + i));

            cWinHDIO io = OpenDisk(disk, mode);
            EXPECT_EQ(
                ReadAll(io,
                        [&] { return 1 + static_cast<uint32_t>(random()) % (round % 2 == 0 ? 3000 : 60); }),
                bad)
                << "mode " << static_cast<int>(mode) << ", sectors of " << sectorSize << ", round " << round;
        }
}

TEST(WinHDIO, AsksADyingDiskAsLittleAsCanBe)
{
    constexpr int kBad = 100; // one in each 64 KiB
    for (const uint32_t physicalSectorSize : {512U, 4096U}) {
        const std::shared_ptr<cFakeDisk> disk = MakeDisk(kBad * 128, 512, physicalSectorSize);
        for (uint64_t i = 0; i < kBad; ++i)
            disk->state->badSectors.insert((i * 128 + 77) / (physicalSectorSize / 512));
        cWinHDIO io = OpenDisk(disk);
        cHeardEvents events;
        EXPECT_EQ(ReadAll(io, [] { return 8192; }).size(), kBad * physicalSectorSize / 512);
        // A disk has to show once that its physical sectors fail as a whole.
        EXPECT_LE(disk->state->failedReads, 2 * kBad + 8) << physicalSectorSize;
        EXPECT_EQ(events.heard.size(), size_t{kBad});
        EXPECT_EQ(events.heard.front(),
                  "read failed at " + std::to_string(physicalSectorSize == 512 ? 77 : 72) + " (0: 5)");
    }
}

TEST(WinHDIO, AsksForNothingAgainThatIsOnlyReadAhead)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(10000);
    disk->state->badSectors = {5, 300};
    cWinHDIO io = OpenDisk(disk);
    std::vector<uint8_t> buffer(256 * 512);
    io.ReadAhead(0, buffer.data(), 256);
    io.ReadAhead(200, buffer.data(), 256);
    EXPECT_EQ(disk->state->failedReads, 2);
    EXPECT_EQ(io.ReadBlocksAt(299, buffer.data(), 10), 1U);
    EXPECT_EQ(disk->state->failedReads, 3) << "the bad sector is known to be near";
    EXPECT_EQ(io.ReadBlocksAt(0, buffer.data(), 10), 5U);
}

TEST(WinHDIO, IsReadAsMuchAtOnceAsIsGood)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(100000);
    cWinHDIO io = OpenDisk(disk);
    std::vector<uint8_t> buffer(8192 * 512);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 8192), 8192U);
    EXPECT_EQ(disk->state->reads, 4);

    EXPECT_EQ(io.SeekBlock(99990), 99990);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 20), 10U);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 20), 0U);
    EXPECT_EQ(disk->state->reads, 5) << "nothing is asked behind the end";
}

TEST(WinHDIO, GoesOnWhenADriveGivesLessThanAsked)
{
    // An image file that became shorter under our hands.
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(128 * 512, 'x'));
    cNamedWinHDIO io;
    ASSERT_TRUE(io.Open(cNamedFileResource(HostToWideText(folder / "disk.img")), true));
    std::filesystem::resize_file(folder / "disk.img", 80 * 512 + 100);
    cHeardEvents events;
    std::vector<uint8_t> buffer(128 * 512);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 128), 80U);
    EXPECT_EQ(events.heard, std::vector<std::string>{"got 80 of 128"});
}

TEST(WinHDIO, TellsAnUnpluggedDriveFromABadOne)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    disk->state->badSectors = {10};
    cWinHDIO io = OpenDisk(disk);
    const std::unique_ptr<cBaseIO> clone = io.Clone();
    std::vector<uint8_t> buffer(1000 * 512);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 1000), 10U);
    EXPECT_FALSE(io.IsGone());

    disk->state->isGone = true;
    EXPECT_EQ(clone->ReadBlocks(buffer.data(), 5), 0U);
    EXPECT_TRUE(clone->IsGone());
    EXPECT_TRUE(io.IsGone());
    const int reads = disk->state->reads;
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 5), 0U);
    EXPECT_EQ(disk->state->reads, reads) << "nobody asks a drive that is not there";
}

TEST(WinHDIO, HoldsUpAHurriedReaderForItsTimeAndNoLonger)
{
    using namespace std::chrono_literals;
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    cWinHDIO io = OpenDisk(disk);
    uint8_t block[512];
    cDiskWait wait;
    wait.Hurry(100ms);
    {
        const cDiskWait::cScope isHurried(wait.Share());
        EXPECT_EQ(io.ReadBlocksAt(999, block, 1), 1U);
        EXPECT_EQ(NumberInBlock(block), 999);
        disk->state->delay = 1h;
        EXPECT_EQ(io.ReadBlocksAt(10, block, 1), 0U);
        EXPECT_EQ(io.ReadBlocksAt(20, block, 1), 0U);
        EXPECT_TRUE(io.IsGone());
    }
    EXPECT_EQ(disk->state->reads, 2) << "it was asked once more after it had hung";
    disk->state->delay = 0ms;
    EXPECT_FALSE(io.IsGone()) << "for others it is there";
    EXPECT_EQ(io.ReadBlocksAt(20, block, 1), 1U);
}

TEST(WinHDIO, MaySpinUpBeforeAHurriedReaderLosesPatience)
{
    using namespace std::chrono_literals;
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    cWinHDIO io = OpenDisk(disk);
    uint8_t block[512];
    const auto read = [&](cDiskWait &wait, std::chrono::milliseconds delay) {
        const cDiskWait::cScope waits(wait.Share());
        disk->state->delay = delay;
        return io.ReadBlocksAt(0, block, 1) == 1;
    };
    cDiskWait first, later;
    first.Hurry(100ms);
    EXPECT_TRUE(read(first, 300ms));
    EXPECT_TRUE(read(first, 0ms)) << "its awakening was held against it";
    EXPECT_FALSE(read(first, 1h));

    EXPECT_TRUE(read(later, 0ms));
    later.Hurry(100ms);
    EXPECT_FALSE(read(later, 1h)) << "it was awake";

    disk->state->badSectors = {0};
    cDiskWait ofDamaged;
    ofDamaged.Hurry(100ms);
    EXPECT_FALSE(read(ofDamaged, 300ms));
    const cDiskWait::cScope waits(ofDamaged.Share());
    disk->state->delay = 0ms;
    EXPECT_EQ(io.ReadBlocksAt(8, block, 1), 1U) << "it had to spin up, and its first sector is bad";
}

TEST(WinHDIO, IsAskedOnceForABadPhysicalSectorWhenItIsSlowAndTheReaderInAHurry)
{
    using namespace std::chrono_literals;
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000, 512, 4096);
    disk->state->badSectors = {2};
    disk->state->delay = 200ms;
    cWinHDIO io = OpenDisk(disk);
    uint8_t block[512];
    cDiskWait wait;
    wait.Hurry(10s);
    const cDiskWait::cScope isHurried(wait.Share());
    for (const int64_t at : {18, 16, 17, 18, 23})
        EXPECT_EQ(io.ReadBlocksAt(at, block, 1), 0U);
    EXPECT_EQ(disk->state->failedReads, 1);
    EXPECT_EQ(io.ReadBlocksAt(24, block, 1), 1U);
    EXPECT_EQ(io.ReadBlocksAt(15, block, 1), 1U);
}

TEST(WinHDIO, IsAskedForItsNameOnlyOnce)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    const int number = platform::MachineDrives().Add(disk);
    cWinHDIO io;
    ASSERT_TRUE(io.Open(cNumberedDeviceResource(number), true));
    const size_t commands = disk->state->commands.size();
    EXPECT_GT(commands, 0U);

    cWinHDIO again;
    ASSERT_TRUE(again.Open(cNumberedDeviceResource(number), true));
    EXPECT_TRUE(again.IsSameSource(io));
    EXPECT_TRUE(again.Clone()->IsSameSource(io));
    EXPECT_TRUE(io.Reopen());
    EXPECT_EQ(disk->state->commands.size(), commands);

    EXPECT_FALSE(again.Open(cNumberedDeviceResource(number + 1), true));
    EXPECT_FALSE(again.Open(cNamedFileResource(u"/dev/fake"), true));
    EXPECT_FALSE(again.IsSameSource(io));
}

TEST(WinHDIO, IsWrittenOnlyWhenNobodyElseUsesIt)
{
    using platform::eVolumes;
    uint8_t block[512] = {};
    for (const eVolumes volumes :
         {eVolumes::Unmounted, eVolumes::None, eVolumes::OnSeveral, eVolumes::InUse}) {
        const bool isFree = volumes != eVolumes::InUse;
        const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
        disk->state->volumes = volumes;
        cWinHDIO io = OpenDisk(disk);
        EXPECT_EQ(io.WriteBlocks(7, block, 1), 0U);
        EXPECT_EQ(io.SetReadOnly(false), isFree);
        EXPECT_EQ(io.HasLockedVolumes(), isFree);
        EXPECT_EQ(io.WriteBlocks(7, block, 1), isFree ? 1U : 0U);
        EXPECT_EQ(disk->state->written.size(), isFree ? 1U : 0U);

        EXPECT_EQ(io.LockVolumes(false), isFree ? eVolumes::Unmounted : eVolumes::InUse);
        EXPECT_TRUE(io.IsReadOnly());
        EXPECT_EQ(io.WriteBlocks(8, block, 1), 0U);
        EXPECT_EQ(io.LockVolumes(true), volumes);
    }
}

TEST(WinHDIO, WritesPartsOfASectorWithTheRestOfIt)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000, 4096, 4096);
    cWinHDIO io = OpenDisk(disk);
    ASSERT_TRUE(io.SetReadOnly(false));
    std::vector<uint8_t> data(20 * 512, 0);
    EXPECT_EQ(io.WriteBlocks(6, data.data(), 20), 20U); // 2 in the first sector, 16 whole ones, 2 in the last
    for (uint64_t block = 0; block < 32; ++block)
        EXPECT_EQ(disk->state->written.at(block), block >= 6 && block < 26 ? 0 : block);
    EXPECT_EQ(disk->state->written.size(), 32U);
}

TEST(WinHDIO, HandsOutAWayForAtaCommandsWhileItIsOpen)
{
    cWinHDIO io = OpenDisk(MakeDisk(1000));
    EXPECT_EQ(io.GetBusClass(), eBusClass::AtaBehindScsi);
    std::array<uint8_t, 512> identity;
    EXPECT_TRUE(IdentifyThroughTransport(*io.CreateATATransport(), *io.GetHandle(), identity));
    EXPECT_TRUE(io.GetHealth());
    io.Close();
    EXPECT_FALSE(io.CreateATATransport());
    EXPECT_FALSE(io.GetHealth());
}

TEST(WinHDIO, SendsCommandsAsTheDiskUnderstandsThem)
{
    const auto codes = [](const cFakeDisk &disk) {
        std::vector<int> first;
        for (const std::vector<uint8_t> &command : disk.state->commands)
            first.push_back(command[0]);
        return first;
    };
    std::vector<uint8_t> buffer(300 * 512);

    std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    cWinHDIO io = OpenDisk(disk, eAccessMode::Ata);
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 300), 300U);
    std::vector<int> counts;
    for (const std::vector<uint8_t> &command : disk->state->commands)
        counts.push_back(command[6]);
    EXPECT_EQ(counts, (std::vector<int>{128, 128, 44}));

    disk = MakeDisk(uint64_t{1} << 33);
    io = OpenDisk(disk, eAccessMode::Scsi);
    io.ReadBlocks(buffer.data(), 1);
    disk->state->isSpunDown = true;
    EXPECT_EQ(io.ReadBlocks(buffer.data(), 1), 1U);
    EXPECT_EQ(codes(*disk), (std::vector<int>{0x88, 0x88, 0x1B, 0x88}));

    EXPECT_TRUE(io.SpinDown(5));
    EXPECT_TRUE(disk->state->isSpunDown);
    EXPECT_FALSE(io.SetCommandTimeout(0));

    disk = MakeDisk(1000);
    io = OpenDisk(disk, eAccessMode::Ata);
    disk->state->answers = {{{0x85}, {}}};
    EXPECT_TRUE(io.SpinDown(5));
    EXPECT_EQ(disk->state->commands[0][14], 0xE1) << "idle";
    EXPECT_EQ(disk->state->commands[1][14], 0xE0) << "standby";
}

TEST(WinHDIO, WritesByTheCommandsOfItsMode)
{
    const std::vector<uint8_t> data(200 * 512);
    using cCommands = std::vector<std::vector<uint8_t>>;
    const std::pair<eAccessMode, cCommands> cases[] = {
        {eAccessMode::Scsi, {{0x2A, 0, 0, 0, 2, 0xBC, 0, 0, 128, 0}, {0x2A, 0, 0, 0, 3, 0x3C, 0, 0, 72, 0}}},
        {eAccessMode::Ata,
         {{0x85, 0x0B, 0x26, 0, 0, 0, 128, 0, 0xBC, 0, 2, 0, 0, 0x40, 0x34, 0},
          {0x85, 0x0B, 0x26, 0, 0, 0, 72, 0, 0x3C, 0, 3, 0, 0, 0x40, 0x34, 0}}},
    };
    for (const auto &[mode, commands] : cases) {
        const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
        cWinHDIO io = OpenDisk(disk, mode);
        ASSERT_TRUE(io.SetReadOnly(false));
        disk->state->answers = {{{commands[0][0]}, {}}};
        EXPECT_EQ(io.WriteBlocks(700, data.data(), 200), 200U);
        EXPECT_EQ(disk->state->commands, commands);

        disk->state->answers.clear();
        cHeardEvents events;
        EXPECT_EQ(io.WriteBlocks(0, data.data(), 1), 0U);
        EXPECT_EQ(events.heard, std::vector<std::string>{"event 3"});
    }
}

TEST(WinHDIO, ReachesSectorsThatTheSystemHidesByCommandsAlone)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    std::vector<uint8_t> &identity = disk->state->answers[1].data;
    identity.assign(512, 0);
    identity[2 * 49 + 1] = 2; // it has sectors,
    identity[2 * 86 + 1] = 4; // with long addresses,
    identity[2 * 100] = 2000 & 0xFF;
    identity[2 * 100 + 1] = 2000 >> 8;
    cWinHDIO io = OpenDisk(disk);
    EXPECT_EQ(io.GetBlockCount(), 1000);
    EXPECT_EQ(io.GetReportedBlockCount(), 2000);
    ASSERT_TRUE(io.SetAccessMode(eAccessMode::Ata));
    uint8_t block[512];
    EXPECT_EQ(io.ReadBlocksAt(1999, block, 5), 1U);
    EXPECT_EQ(NumberInBlock(block), 1999);
}

TEST(WinHDIO, TellsWhenADiskFallsSilentAndWhenItAnswersAgain)
{
    const std::shared_ptr<cFakeDisk> disk = MakeDisk(1000);
    cWinHDIO io = OpenDisk(disk, eAccessMode::Scsi);
    cHeardEvents events;
    uint8_t block[512];
    disk->state->isSilent = true;
    EXPECT_EQ(io.ReadBlocksAt(10, block, 1), 0U);
    EXPECT_FALSE(io.IsGone());
    disk->state->isSilent = false;
    EXPECT_EQ(io.ReadBlocksAt(10, block, 1), 1U);
    EXPECT_EQ(events.heard,
              (std::vector<std::string>{"read failed at 10 (1: -1)", "read failed at 10 (1: -2)"}));
}

TEST(WinHDIO, RefusesSectorsThatAreNoBlocks)
{
    cHeardEvents events;
    cWinHDIO io;
    EXPECT_FALSE(
        io.Open(cNumberedDeviceResource(platform::MachineDrives().Add(MakeDisk(1000, 520, 520))), true));
    EXPECT_EQ(events.heard, std::vector<std::string>{"odd sectors of 520"});
}

TEST(WinVolIO, OpensLettersOfMountedVolumesOnly)
{
    cWinVolIO volume;
    for (const int letter : {0, 64, 65, 91, 99})
        EXPECT_FALSE(volume.Open(cNumberedDeviceResource(letter), true)) << letter;
}
