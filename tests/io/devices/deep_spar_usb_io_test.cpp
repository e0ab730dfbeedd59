#include "io/devices/deep_spar_usb_io.h"

#include "fake_disk.h"
#include "support/fake_stabilizer.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using cRequests = std::vector<std::string>;

class Stabilizer : public testing::Test {
protected:
    bool Open(uint64_t blocks)
    {
        const auto disk = std::make_shared<cFakeDisk>(blocks);
        disk->state->info.path = cFakeStabilizer::kDisk;
        return io_.Open(cNumberedDeviceResource(platform::MachineDrives().Add(disk)), true);
    }
    cRequests TakeRequests() { return std::exchange(driver_.requests, {}); }

    cFakeStabilizer driver_;
    cDeepSparUSBIO io_;
};

TEST(NoStabilizer, IsFoundWithoutItsDriver)
{
    EXPECT_FALSE(cDeepSparUSBIO::ProbeAdapter(cFakeStabilizer::kDisk));
    cDeepSparUSBIO io;
    EXPECT_TRUE(io.GetAdapterName().empty());
    const int number = platform::MachineDrives().Add(std::make_shared<cFakeDisk>(200000));
    EXPECT_FALSE(io.Open(cNumberedDeviceResource(number), true));
}

TEST_F(Stabilizer, IsKnownByAWholeAnswerToTheProbe)
{
    EXPECT_TRUE(cDeepSparUSBIO::ProbeAdapter(cFakeStabilizer::kDisk));
    driver_.probeLength = 255;
    EXPECT_FALSE(cDeepSparUSBIO::ProbeAdapter(cFakeStabilizer::kDisk));
    driver_.probeLength = 256;
    for (const size_t spoilt : {0, 4}) {
        driver_.spoiltProbeByte = spoilt;
        EXPECT_FALSE(cDeepSparUSBIO::ProbeAdapter(cFakeStabilizer::kDisk));
    }
}

TEST_F(Stabilizer, ShowsItselfUntilADiskIsPluggedIn)
{
    uint8_t block[kBlockSize];
    driver_.model = 2;
    ASSERT_TRUE(Open(102400));
    EXPECT_EQ(io_.GetBlockCount(), 0);
    EXPECT_EQ(io_.ReadBlocks(block, 1), 0u);
    EXPECT_TRUE(io_.GetName().ends_with(u": Guardonix device"));
    EXPECT_EQ(io_.GetSourceId(), u"S123");
    EXPECT_TRUE(io_.IsRemovable());

    driver_.model = 3;
    ASSERT_TRUE(Open(102401));
    EXPECT_EQ(io_.GetAdapterName(), u"USB Stabilizer");
    EXPECT_TRUE(io_.ProbeDisk());
    EXPECT_FALSE(io_.SetAccessMode(eAccessMode::Ata));
    EXPECT_EQ(io_.GetForcedAccessMode(), eAccessMode::Plain);
    ASSERT_EQ(io_.Clone()->ReadBlocksAt(102400, block, 1), 1u);
    EXPECT_EQ(NumberInBlock(block), 102400);
}

TEST_F(Stabilizer, SendsItsLinkModeOnceForAllClonesAndWithEveryChange)
{
    ASSERT_TRUE(Open(200000));
    EXPECT_EQ(TakeRequests(), (cRequests{"read", "link A 1", "link 9 0", "about"}));
    const auto clone = io_.Clone();
    auto &adapter = dynamic_cast<cStorageIOAdapter &>(*clone->QueryInterface(eInterface::StorageAdapter));
    EXPECT_TRUE(adapter.SetOption(11, 2));
    EXPECT_EQ(TakeRequests(), (cRequests{"read", "about", "write", "link A 3", "link 9 0"}));
    EXPECT_EQ(io_.GetOption(11), 2u);
    EXPECT_TRUE(io_.SetOption(11, 0));
    EXPECT_EQ(TakeRequests().back(), "link 9 1");
}

TEST_F(Stabilizer, KeepsEachOptionInItsPlace)
{
    ASSERT_TRUE(Open(200000));
    driver_.settings[0] = 1;
    driver_.settings[25] = 9;
    cStorageIOAdapter::cOptions options = {{0, 0}, {1, 50}, {2, 60}, {3, 70}, {4, 1},  {5, 2},
                                           {6, 0}, {8, 1},  {9, 1},  {10, 1}, {11, 1}, {12, 2}};
    ASSERT_TRUE(io_.SetOptions(options) && io_.SetOption(7, 1));
    std::array<uint8_t, 256> expected{};
    for (const auto &[at, value] : std::map<size_t, uint8_t>{{0, 1},
                                                             {2, 50},
                                                             {6, 70},
                                                             {18, 60},
                                                             {22, 1},
                                                             {24, 2},
                                                             {26, 1},
                                                             {32, 1},
                                                             {34, 1},
                                                             {50, 6},
                                                             {58, 1},
                                                             {64, 1}})
        expected[at] = value;
    EXPECT_EQ(driver_.settings, expected);
    cStorageIOAdapter::cOptions read;
    ASSERT_TRUE(io_.GetOptions(read));
    EXPECT_EQ(read, options);

    // The value of the mode goes along into the other mode, and back.
    ASSERT_TRUE(io_.SetOption(0, 1));
    EXPECT_EQ(io_.GetOption(2), 50u);
    ASSERT_TRUE(io_.SetOption(0, 0));
    EXPECT_EQ(io_.GetOption(1), 50u);
    EXPECT_EQ(io_.GetOption(2), 120000u);

    TakeRequests();
    EXPECT_FALSE(io_.SetOptions({{4, 0}, {5, 3}}));
    EXPECT_EQ(TakeRequests(), (cRequests{"read", "about"}));
    EXPECT_FALSE(io_.SetOption(13, 0) || io_.GetOption(13) || io_.SetOptions({}));
}

TEST_F(Stabilizer, StopsOnlyARunningDiskBeforeItStartsIt)
{
    EXPECT_TRUE(io_.RestartDevice(std::chrono::milliseconds(1)));
    EXPECT_EQ(TakeRequests(), (cRequests{"state", "command 6"}));
    EXPECT_TRUE(io_.RestartDevice(std::chrono::milliseconds(1)));
    EXPECT_EQ(TakeRequests(), (cRequests{"state", "command 9", "command 6"}));
}

} // namespace
} // namespace tessaro
