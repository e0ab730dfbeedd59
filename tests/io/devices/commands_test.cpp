/*
 * Sends SCSI and ATA commands to a fake disk, and checks the bytes that went out as well as the
 * meaning given to what came back. The disk's state holds prepared answers, each with the leading
 * bytes of the command it belongs to, the data and, where the drive refuses, the sense bytes. The
 * state also records the commands, so a test can tell a request turned down beforehand from one
 * that the drive refused.
 */
#include "fake_disk.h"
#include "io/devices/ata.h"
#include "io/devices/scsi.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

// An answer with status 2, which says that sense data tells the reason. Its length is the number
// of bytes given, so a short list stands for sense data cut short.
platform::sScsiAnswer Refused(std::initializer_list<int> sense)
{
    platform::sScsiAnswer answer;
    answer.status = 2;
    for (const int byte : sense)
        answer.sense[answer.senseLength++] = static_cast<uint8_t>(byte);
    return answer;
}

} // namespace

TEST(Scsi, UnderstandsWhyADriveRefuses)
{
    // Sense data that starts with 0x70 or 0xF0 has the key in byte 2 and the codes in bytes 12 and
    // 13; with 0x72 they are in bytes 1 to 3. The top bit of 0xF0 says that bytes 3 to 6 name a
    // sector, here 0x010203. 0xF1 has it too, but speaks of an earlier command, so its sector must
    // not be used.
    struct {
        platform::sScsiAnswer answer;
        eSenseClass expected;
        int64_t sector; // -1: none was named
    } const cases[] = {
        {Refused({0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 4, 1}), eSenseClass::BecomingReady, -1},
        {Refused({0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 4, 2}), eSenseClass::NotReady, -1},
        {Refused({0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x3A}), eSenseClass::NotReady, -1}, // cut short
        {Refused({0x70, 0, 2, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x3A, 0}), eSenseClass::NoMedium, -1},
        {Refused({0xF0, 0, 3, 0, 1, 2, 3, 10, 0, 0, 0, 0, 0x11, 4}), eSenseClass::MediumError, 0x010203},
        {Refused({0xF1, 0, 3, 0, 1, 2, 3, 10, 0, 0, 0, 0, 0x11, 4}), eSenseClass::MediumError, -1},
        {Refused({0x72, 3, 0x11, 4, 0, 0, 0, 12, 0, 10, 0x80, 0, 0, 0, 0, 1, 0x23, 0x45, 0x67, 0x89}),
         eSenseClass::MediumError, 0x123456789},
        {Refused({0x72, 5, 0x20}), eSenseClass::InvalidOperationCode, -1},
        {Refused({0x72, 5, 0x24}), eSenseClass::InvalidField, -1},
        {Refused({0x72, 1, 0, 0x1D}), eSenseClass::Good, -1},
        {Refused({0x72, 6}), eSenseClass::UnitAttention, -1},
        {Refused({0x72, 11}), eSenseClass::Aborted, -1},
        {Refused({0x72, 12}), eSenseClass::Other, -1},
        {Refused({}), eSenseClass::Good, -1},
    };
    for (const auto &[answer, expected, sector] : cases) {
        EXPECT_EQ(ClassifySense(SummarizeSense(answer)), expected) << &answer - &cases[0].answer;
        // No sector becomes UINT64_MAX, which turns into the -1 of the table.
        EXPECT_EQ(static_cast<int64_t>(FailedSector(answer).value_or(UINT64_MAX)), sector);
        EXPECT_EQ(Succeeded(answer), expected == eSenseClass::Good);
    }
    // Status 8 comes without sense data and still is a failure, whereas status 2 without any
    // counts as success above.
    platform::sScsiAnswer busy;
    busy.status = 8;
    EXPECT_FALSE(Succeeded(busy));
}

TEST(Scsi, AsksOldDrivesInShortCommands)
{
    cFakeDisk disk(1000);
    // The drive does not know the long read command 0x88. The first read therefore takes two
    // commands, the refused one and a short one. Sector 1 << 32 does not fit into the 32 bits of a
    // short command, so the second read ends after the refusal, which makes three.
    disk.state->answers = {{{0x88}, {}, {0x70, 0, 5, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x20, 0}}};
    std::vector<uint8_t> data(512);
    EXPECT_TRUE(Succeeded(ReadSectors(disk, {700, 1, true}, data, 5)));
    EXPECT_EQ(NumberInBlock(data.data()), 700);
    EXPECT_FALSE(Succeeded(ReadSectors(disk, {uint64_t{1} << 32, 1, true}, data, 5)));
    EXPECT_EQ(disk.state->commands.size(), 3U) << "a short command cannot reach that far";
}

TEST(Scsi, TakesNoAnswerForAPageThatWasNotAskedFor)
{
    cFakeDisk disk(1000);
    // The inquiry answer is all blanks, so its page byte is 0x20 and not 0x80. The log answer
    // names page 0 instead of 0x0D. Both must be dropped, or other data would be taken for the
    // page.
    disk.state->answers = {{{0x12, 1}, std::vector<uint8_t>(36, ' ')}, {{0x4D}, {0, 0, 0, 1, 0}}};
    EXPECT_TRUE(InquiryPage(disk, 0x80).empty());
    EXPECT_TRUE(LogSense(disk, 0x0D).empty());
}

TEST(Ata, FindsItsRegistersInEitherFormatOfTheSenseData)
{
    cFakeDisk disk(1000);
    std::vector<uint8_t> sector(512);
    const auto readFails = [&](uint8_t highHalves) {
        disk.state->answers = {
            {{0x85}, {}, {0x70, 0, 1, 0x40, 0x51, 0xE0, 1, 10, highHalves, 3, 2, 1, 0, 0x1D}}};
        sATAResult result;
        EXPECT_FALSE(cSAT_ATATransport().Execute(
            disk, {.command = 0x24, .count = 1, .isLong = true, .fromDrive = sector}, result));
        EXPECT_EQ(result.error, 0x40);
        EXPECT_EQ(result.status, 0x51);
        return result.lba;
    };
    // The sector number comes low byte first, as 3, 2, 1. With 0x20 set in byte 8 its upper half
    // is not zero but has no room in this format, so the number must be unknown rather than cut
    // off.
    EXPECT_EQ(readFails(0), 0x010203u);
    EXPECT_EQ(readFails(0x20), sATAResult::kUnknown) << "the high halves have no place there";

    // A drive refuses the command that does nothing, and a bridge that pretends to ask it does not.
    for (const uint8_t error : {uint8_t{4}, uint8_t{0}}) {
        disk.state->answers[0].sense = {0x70, 0, 1, error, 0x51, 0, 0, 10, 0, 0, 0, 0, 0, 0x1D};
        EXPECT_EQ(cSAT_ATATransport().SupportsBlockTransfer(disk), error == 4);
    }

    // The command with 0x22 carries out the request, and the one with 0x21 fetches the registers.
    // Bytes 3 to 5 are 01, 4F and C2, low first, which gives 0xC24F01.
    disk.state->answers = {{{0xF8, 0, 0x22}, {}}, {{0xF8, 0, 0x21}, {0, 0, 0, 1, 0x4F, 0xC2, 0xA0, 0x50}}};
    sATAResult result;
    const sATACommand status = {.command = 0xB0, .features = 0xDA, .wantsResult = true};
    EXPECT_TRUE(cSUNPlus_ATATransport().Execute(disk, status, result));
    EXPECT_EQ(result.lba, 0xC24F01u);
    // Byte 7 is the status, and its lowest bit reports an error.
    disk.state->answers[1].data[7] = 0x51;
    EXPECT_FALSE(cSUNPlus_ATATransport().Execute(disk, status, result));
}

TEST(Ata, RefusesWhatABridgeCannotCarry)
{
    cFakeDisk disk(1000);
    std::vector<uint8_t> two(1024);
    const sATACommand readTwo = {.command = 0x20, .count = 2, .fromDrive = two};
    const sATACommand wrongCount = {.command = 0x20, .count = 1, .fromDrive = two};
    sATAResult result;
    EXPECT_FALSE(cSUNPlus_ATATransport().Execute(disk, readTwo, result));
    EXPECT_FALSE(cSAT_ATATransport().Execute(disk, wrongCount, result));
    // It would read another sector than it was asked for.
    EXPECT_FALSE(
        cSAT_ATATransport(true).Execute(disk, {.command = 0x24, .lba = 1 << 24, .isLong = true}, result));
    EXPECT_FALSE(cSAT_ATATransport(true).SupportsBlockTransfer(disk));
    // All of these were turned down before a command went out. The request for two sectors is then
    // sent by the transport that can carry it, which shows that commands are recorded at all.
    EXPECT_TRUE(disk.state->commands.empty());
    cSAT_ATATransport().Execute(disk, readTwo, result);
    EXPECT_EQ(disk.state->commands.size(), 1U);
}

TEST(Ata, SendsTheHighHalvesOfItsRegisters)
{
    const sATACommand command = {.command = 0x42,
                                 .features = 1,
                                 .count = 0x0203,
                                 .lba = 0x0A0B0C0D0E0F,
                                 .device = 0x40,
                                 .isLong = true};
    cFakeDisk disk(1000);
    disk.state->answers = {{{0xF8}, {}}};
    sATAResult result;
    cSAT_ATATransport().Execute(disk, command, result);
    EXPECT_TRUE(cSUNPlus_ATATransport().Execute(disk, command, result));
    // The first transport sends each register in one command, high half before low: sector
    // 0x0A0B0C0D0E0F becomes 0C 0F, 0B 0E, 0A 0D. The other needs two commands, with the high
    // halves in the first, because it is the second that holds command 0x42 and sets it off.
    EXPECT_EQ(disk.state->commands,
              (std::vector<std::vector<uint8_t>>{
                  {0x85, 0x07, 0x2C, 0, 1, 2, 3, 0x0C, 0x0F, 0x0B, 0x0E, 0x0A, 0x0D, 0x40, 0x42, 0},
                  {0xF8, 0, 0x23, 0, 0, 0, 2, 0x0C, 0x0B, 0x0A, 0, 0},
                  {0xF8, 0, 0x22, 0, 0, 1, 3, 0x0F, 0x0E, 0x0D, 0xE0, 0x42},
              }));
}

TEST(Ata, KnowsUsbBridges)
{
    EXPECT_EQ(LookupBridgeKind(0x152D, 0x2566), eBridgeKind::JMicronThird);
    EXPECT_EQ(LookupBridgeKind(0x2B12, 0x5531), eBridgeKind::Stabilizer);
    // A pair of numbers that is not in the table falls back to the common kind.
    EXPECT_EQ(LookupBridgeKind(0x1234, 0x5678), eBridgeKind::Sat16);
}
