#include "io/devices/drive_identity.h"

#include "base/text/utf8.h"
#include "fake_disk.h"

#include <gtest/gtest.h>

using namespace tessaro;
using platform::eBus;
using platform::eNvmePage;

namespace {

using cBytes = std::vector<uint8_t>;

void Put(cBytes &bytes, size_t at, std::string_view text)
{
    std::copy(text.begin(), text.end(), bytes.begin() + static_cast<std::ptrdiff_t>(at));
}

void PutWord(cBytes &identity, size_t word, uint64_t value, int words = 1)
{
    for (int i = 0; i < 2 * words; ++i)
        identity[2 * word + static_cast<size_t>(i)] = static_cast<uint8_t>(value >> (8 * i));
}

// What a disk of 4 TB says of itself. The bytes of its texts stand in pairs, the second one first.
cBytes AtaIdentity()
{
    cBytes identity(512);
    Put(identity, 2 * 10, "    W -DXW21436587  ");
    Put(identity, 2 * 23, "A028    ");
    Put(identity, 2 * 27, "CAEMD SI KDW04FEXR6-N8230N              ");
    PutWord(identity, 49, 0x2F00);
    PutWord(identity, 60, 0x0FFFFFFF, 2);
    PutWord(identity, 82, 0x746B);
    PutWord(identity, 85, 0x7469);
    PutWord(identity, 86, 0xBC41);
    PutWord(identity, 100, 7814037168, 4);
    PutWord(identity, 106, 0x6003);
    PutWord(identity, 217, 5400);
    return identity;
}

const cBytes kSatIdentify = {0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC};

struct sCase {
    std::string description = {};
    std::string others = {}; // serial number, revision, sector sizes, rotation rate, blocks
    platform::sDriveInfo info = {};
    std::vector<sFakeState::sAnswer> answers = {};
    std::map<eNvmePage, cBytes> pages = {};
};

sCase SataDisk()
{
    return {.description = "Fixed ACME DISK WD40EFRX-68N32N0 (SAT)",
            .others = "WD-WX12345678 0A82 512/4096 5400 7814037168",
            .info = {.bus = eBus::Sata, .vendor = "ATA", .model = "ACME DISK WD40EF"},
            .answers = {{kSatIdentify, AtaIdentity()}}};
}

void Check(const sCase &expected)
{
    cFakeDisk disk(1000);
    const platform::sDriveInfo plain = disk.state->info;
    disk.state->info = expected.info;
    disk.state->info.size = plain.size;
    disk.state->answers = expected.answers;
    disk.state->pages = expected.pages;
    const sDriveIdentity identity = QueryDriveIdentity(disk);
    EXPECT_EQ(WideToHostText(DescribeDrive(identity, disk.Info())), expected.description);
    EXPECT_EQ(WideToHostText(identity.serialNumber) + ' ' + WideToHostText(identity.revision) + ' ' +
                  std::to_string(identity.logicalSectorSize) + '/' +
                  std::to_string(identity.physicalSectorSize) + ' ' + std::to_string(identity.rotationRate) +
                  ' ' + std::to_string(identity.blockCount),
              expected.others)
        << expected.description;
}

} // namespace

TEST(DriveIdentity, IsAskedInTheWayOfEachBus)
{
    Check(SataDisk());

    sCase large = SataDisk(); // its sectors have 4096 bytes, and it counts those
    PutWord(large.answers[0].data, 106, 0x5000);
    PutWord(large.answers[0].data, 117, 2048, 2);
    large.others = "WD-WX12345678 0A82 4096/4096 5400 62512297344";
    Check(large);

    cBytes inquiry(36);
    Put(inquiry, 8, "ACME    SAS900          R1.2");
    Check({.description = "Fixed ACME SAS900 (SCSI)",
           .others = "Z1X0 R1.2 4096/512 10000 16000",
           .info = {.bus = eBus::Sas, .vendor = "ACME"},
           .answers = {{{0x12, 1, 0x80}, {0, 0x80, 0, 6, ' ', 'Z', '1', 'X', '0', ' ', 'x'}},
                       {{0x12, 1, 0xB1}, {0, 0xB1, 0, 60, 0x27, 0x10}},
                       {{0x12, 0, 0}, inquiry},
                       {{0x9E, 0x10}, {0, 0, 0, 0, 0, 0, 0x07, 0xCF, 0, 0, 0x10, 0}}}});

    cBytes controller(4096), own(4096);
    Put(controller, 4, "S4EV                ACME SSD 980");
    Put(controller, 64, "2B2Q    ");
    own[0] = 200;      // sectors
    own[26] = 1;       // in the second format
    own[128 + 6] = 12; // of 4096 bytes
    Check({.description = "Fixed ACME SSD 980 (NVMe)",
           .others = "S4EV 2B2Q 4096/512 0 1600",
           .info = {.bus = eBus::Nvme},
           .pages = {{eNvmePage::Controller, controller}, {eNvmePage::Namespace, own}}});
}

TEST(DriveIdentity, IsAskedThroughUsbBridges)
{
    const std::string others = SataDisk().others;
    // Its bridge has the disk at the second port, and tells the registers after each command.
    Check({.description = "Removable ACME DISK WD40EFRX-68N32N0 (USB/JM)",
           .others = others,
           .info = {.bus = eBus::Usb, .usbVendor = 0x152D, .usbProduct = 0x2338},
           .answers = {{{0xDF, 0x10, 0, 0, 1, 0, 0x72, 0x0F, 0, 0, 0, 0xFD}, {0x40}},
                       {{0xDF, 0x10, 0, 2, 0, 0, 1, 0, 0, 0, 0xB0, 0xEC}, AtaIdentity()},
                       {{0xDF, 0x10, 0, 0, 16, 0, 0x90, 0x00, 0, 0, 0, 0xFD}, cBytes(16)}}});
    Check({.description = "Removable ACME DISK WD40EFRX-68N32N0 (USB/SP)",
           .others = others,
           .info = {.bus = eBus::Usb, .isRemovable = true, .usbVendor = 0x04FC, .usbProduct = 0x0C25},
           .answers = {{{0xF8, 0, 0x22, 0x10, 1, 0, 1, 0, 0, 0, 0xA0, 0xEC}, AtaIdentity()}}});
    Check({.description = "Removable ACME DISK WD40EFRX-68N32N0 (USB/SAT12)",
           .others = others,
           .info = {.bus = eBus::Usb, .usbVendor = 0x0BC2, .usbProduct = 0x3008},
           .answers = {{{0xA1, 0x08, 0x2E, 0, 1, 0, 0, 0, 0, 0xEC}, AtaIdentity()}}});
}

TEST(DriveIdentity, IsWhatTheSystemKnowsOfAllOthers)
{
    const std::string others = "S1 R2 512/512 -1 1000";
    const auto info = [](eBus bus, std::string model) {
        return platform::sDriveInfo{.bus = bus, .model = std::move(model), .revision = "R2", .serial = "S1"};
    };
    Check({.description = "Fixed Virtual [n/a]", .others = others, .info = info(eBus::Virtual, "")});
    Check({.description = "Fixed SD SC64G", .others = others, .info = info(eBus::Sd, "SC64G")});
    Check({.description = "Fixed disk.img", .others = others, .info = info(eBus::Unknown, "disk.img")});
    Check({.description = "Fixed Mute (SCSI)", .others = others, .info = info(eBus::Sata, "Mute")});

    // A drive that answers nothing but zeros, as some bridges do for every question.
    sCase silent = SataDisk();
    silent.answers[0].data.assign(512, 0);
    silent.info = info(eBus::Sata, "ACME");
    silent.info.vendor = "ATA";
    silent.description = "Fixed ATA ACME (SAT)";
    silent.others = others;
    Check(silent);

    // Nobody sends commands to a stick, for some never recover from one they do not know.
    cFakeDisk stick(1000);
    stick.state->info.bus = eBus::Usb;
    stick.state->info.isRemovable = true;
    stick.state->info.usbVendor = 0x1234;
    EXPECT_EQ(DescribeDrive(QueryDriveIdentity(stick), stick.Info()), u"Removable [n/a]");
    EXPECT_TRUE(stick.state->commands.empty());
}

TEST(DriveIdentity, TellsWhetherADriveRotates)
{
    constexpr std::pair<uint16_t, int> kRates[] = {{0, -2},       {1, 0},       {0x3FF, -1},
                                                   {0x400, 1024}, {7200, 7200}, {0xFFFF, -1}};
    for (const auto &[word, rate] : kRates) {
        cFakeDisk disk(1000);
        disk.state->info = SataDisk().info;
        cBytes identity = AtaIdentity();
        PutWord(identity, 217, word);
        disk.state->answers = {{kSatIdentify, identity}};
        EXPECT_EQ(QueryDriveIdentity(disk).rotationRate, rate) << word;
    }
}
