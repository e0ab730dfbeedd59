#include "io/devices/drive_health.h"

#include "fake_disk.h"

#include <gtest/gtest.h>

using namespace tessaro;
using platform::eBus;

namespace {

using cBytes = std::vector<uint8_t>;

std::string TextOf(const std::optional<cSmartAttributeMap> &attributes)
{
    if (!attributes)
        return "no answer";
    std::string text;
    for (const auto &[number, attribute] : *attributes)
        text += std::to_string(number) + "=" + std::to_string(attribute.value) +
                (attribute.extra != 0 ? "/" + std::to_string(attribute.extra) : "") + " ";
    return text;
}

// The sector of an ATA drive: for each attribute its number, its flags and its six bytes.
cBytes SmartData(const std::vector<std::array<uint8_t, 8>> &attributes)
{
    cBytes sector(512);
    for (size_t i = 0; i < attributes.size(); ++i) {
        const std::array<uint8_t, 8> &given = attributes[i];
        sector[2 + 12 * i] = given[0];
        sector[3 + 12 * i] = given[1];
        std::copy(given.begin() + 2, given.end(), sector.begin() + static_cast<std::ptrdiff_t>(7 + 12 * i));
    }
    return sector;
}

} // namespace

TEST(DriveHealth, ReadsTheAttributesOfAtaDrives)
{
    EXPECT_EQ(TextOf(ParseSmartData(SmartData({{5, 0, 8, 1, 0, 0, 0, 0},
                                               {169, 0, 99, 0, 0, 0, 0, 0},
                                               {7, 4, 0xFF, 0xFF, 0, 0, 5, 0},
                                               {194, 0, 35, 0, 20, 0, 51, 0},
                                               {190, 0, 99, 0, 0, 0, 0, 0},
                                               {9, 0, 1, 2, 3, 4, 5, 6},
                                               {199, 0, 0, 0, 0, 0, 0, 1}}))),
              "5=264 7=5 194=35/51 199=1099511627776 ");
    EXPECT_EQ(TextOf(ParseSmartData(SmartData({{190, 0, 30, 0, 0, 0, 40, 0}, {7, 0, 1, 0, 0, 0, 1, 0}}))),
              "7=4294967297 194=30/40 ");
    EXPECT_EQ(TextOf(ParseSmartData({})), "");
}

TEST(DriveHealth, AsksAnAtaDriveWhetherItExpectsToFail)
{
    constexpr std::array<uint8_t, 2> kKeys[] = {{0x4F, 0xC2}, {0xF4, 0x2C}, {0x4F, 0}, {0xF4, 0}, {0, 0}};
    for (int expected = 0; const std::array<uint8_t, 2> &key : kKeys) {
        cFakeDisk disk(1000);
        disk.state->info.bus = eBus::Sata;
        disk.state->info.vendor = "ATA";
        disk.state->answers = {
            {{0x85, 0x08, 0x2E, 0, 0xD0, 0, 1, 0, 0, 0, 0x4F, 0, 0xC2, 0, 0xB0},
             SmartData({{5, 0, 3, 0, 0, 0, 0, 0}})},
            {{0x85, 0x06, 0x2C, 0, 0xDA, 0, 0, 0, 0, 0, 0x4F, 0, 0xC2, 0, 0xB0},
             {},
             {0x72, 1, 0, 0x1D, 0, 0, 0, 14, 9, 12, 0, 0, 0, 0, 0, 0, 0, key[0], 0, key[1], 0x40, 0x50}}};
        const std::unique_ptr<cDriveHealth> health = HealthOf(disk, {.busKind = eBusKind::AtaBehindScsi});
        const std::string status = expected == 4 ? std::to_string(UINT64_MAX) : std::to_string(expected);
        EXPECT_EQ(TextOf(health->ReadSmartAttributes()), "5=3 65536=" + status + " ");
        ++expected;
    }
}

TEST(DriveHealth, TurnsItsSwitchAndLooksWhetherItTurned)
{
    cBytes identity(512);
    identity[2 * 82] = identity[2 * 85] = 1; // knows it, and has it on
    cFakeDisk disk(1000);
    disk.state->answers = {{{0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC}, identity},
                           {{0x85, 0x06, 0x2C, 0, 0xD8, 0, 0, 0, 1, 0, 0x4F, 0, 0xC2, 0, 0xB0}, {}},
                           {{0x85, 0x06, 0x2C, 0, 0xD9, 0, 0, 0, 1, 0, 0x4F, 0, 0xC2, 0, 0xB0}, {}}};
    const std::unique_ptr<cDriveHealth> health = HealthOf(disk, {.busKind = eBusKind::AtaBehindScsi});
    EXPECT_TRUE(health->GetSmartState()->isOn);
    EXPECT_TRUE(health->GetSmartState()->isSwitchable);
    EXPECT_TRUE(health->SetSmartEnabled(true));
    EXPECT_FALSE(health->SetSmartEnabled(false)) << "it took the command and did not do it";
}

TEST(DriveHealth, ReadsTheLogsOfOtherDrives)
{
    cFakeDisk disk(1000);
    const sDriveIdentity nvme = {.busKind = eBusKind::Nvme};
    const sDriveIdentity rotating = {.rotationRate = 10000, .busKind = eBusKind::Scsi};
    const sDriveIdentity solid = {.rotationRate = 0, .busKind = eBusKind::Scsi};
    EXPECT_EQ(TextOf(HealthOf(disk, nvme)->ReadSmartAttributes()), "no answer");
    EXPECT_EQ(TextOf(HealthOf(disk, rotating)->ReadSmartAttributes()), "no answer");
    EXPECT_FALSE(HealthOf(disk, solid)->GetSmartState());

    cBytes log(512);
    log[1] = 310 & 0xFF; // kelvin
    log[2] = 310 >> 8;
    log[3] = 98; // percent of the spare
    log[5] = 7;  // percent of its life
    log[160] = 2;
    disk.state->pages[platform::eNvmePage::Health] = log;
    EXPECT_EQ(TextOf(HealthOf(disk, nvme)->ReadSmartAttributes()),
              "5=9223372036854775810 194=37 199=2 256=7 ");

    disk.state->answers = {{{0x37, 0, 0x0C}, {0, 0x0C, 0, 80}},
                           {{0x4D, 0, 0x40}, {0, 0, 0, 3, 0, 0x0D, 0x11}},
                           {{0x4D, 0, 0x4D}, {0x0D, 0, 0, 12, 0, 0, 3, 2, 0, 41, 0, 1, 3, 2, 0, 65}},
                           {{0x4D, 0, 0x51}, {0x11, 0, 0, 8, 0, 1, 3, 4, 0, 0, 0, 12}}};
    EXPECT_EQ(TextOf(HealthOf(disk, rotating)->ReadSmartAttributes()), "5=10 194=41/65 ");
    EXPECT_EQ(TextOf(HealthOf(disk, solid)->ReadSmartAttributes()), "194=41/65 256=12 ");
    EXPECT_TRUE(HealthOf(disk, solid)->GetSmartState()->isOn);
}
