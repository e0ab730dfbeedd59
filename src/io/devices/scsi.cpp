// What a drive says of a failure comes in one of two formats:
//
//   fixed         0  u8   70 or 71; bit 7: the sector is valid
//   (70, 71)      2  u8   key (low four bits)
//                 3  u32  the failed sector, big-endian
//                 7  u8   how many bytes follow
//                12  u8   code, qualifier
//
//   descriptors   1  u8   key, code, qualifier
//   (72, 73)      7  u8   how many bytes follow
//                 8       descriptors: type u8, length u8, content. Type 0 has the failed sector, a
//                         big-endian u64, at its byte 4, valid with bit 7 of byte 2.

#include "io/devices/scsi.h"

#include "base/byte_view.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint8_t kCheckCondition = 2;
constexpr uint32_t kPatience = 20; // seconds for questions that need no medium

cByteView SenseOf(const platform::sScsiAnswer &answer)
{
    const cByteView sense(answer.sense);
    return sense.Sub(0, std::min<size_t>(answer.senseLength, sense.U8(7) + size_t{8}));
}

// The number with its highest byte first.
template <size_t Length> void PutBe(std::span<uint8_t> command, size_t at, uint64_t number)
{
    for (size_t i = 0; i < Length; ++i)
        command[at + i] = static_cast<uint8_t>(number >> (8 * (Length - 1 - i)));
}

// The answer to a question, as long as the drive made it; empty when it refused.
std::vector<uint8_t> Ask(const platform::cDrive &drive, std::span<const uint8_t> command, size_t length)
{
    std::vector<uint8_t> data(length);
    const platform::sScsiAnswer answer =
        drive.SendScsi({.command = command, .fromDrive = data, .timeout = kPatience});
    data.resize(Succeeded(answer) ? std::min(length, answer.transferred) : 0);
    return data;
}

// READ and WRITE exist in two lengths, whose codes begin differently. The request lacks only its command.
platform::sScsiAnswer Transfer(const platform::cDrive &drive, uint8_t code, const sScsiRange &range,
                               platform::sScsiRequest request)
{
    std::array<uint8_t, 16> sixteen = {static_cast<uint8_t>(0x80 | code)};
    PutBe<8>(sixteen, 2, range.first);
    PutBe<4>(sixteen, 10, range.count);
    std::array<uint8_t, 10> ten = {static_cast<uint8_t>(0x20 | code)};
    PutBe<4>(ten, 2, range.first);
    PutBe<2>(ten, 7, range.count);

    if (range.isOnLargeDisk) {
        request.command = sixteen;
        const platform::sScsiAnswer answer = drive.SendScsi(request);
        if (ClassifySense(SummarizeSense(answer)) != eSenseClass::InvalidOperationCode ||
            range.first + range.count > uint64_t{1} << 32)
            return answer;
    }
    request.command = ten;
    return drive.SendScsi(request);
}

} // namespace

sSenseSummary SummarizeSense(const platform::sScsiAnswer &answer)
{
    if (answer.status != kCheckCondition)
        return {};
    const cByteView sense = SenseOf(answer);
    const auto responseCode = static_cast<uint8_t>(sense.U8(0) & 0x7F);
    if (responseCode > 0x71)
        return {responseCode, static_cast<uint8_t>(sense.U8(1) & 15), sense.U8(2), sense.U8(3)};
    if (responseCode < 0x70)
        return {responseCode};
    const bool hasCode = sense.Has(12, 2);
    return {responseCode, static_cast<uint8_t>(sense.U8(2) & 15), hasCode ? sense.U8(12) : uint8_t{0},
            sense.U8(13)};
}

eSenseClass ClassifySense(const sSenseSummary &sense)
{
    switch (sense.key) {
    case 0:
    case 1:
        return eSenseClass::Good;
    case 2:
        if (sense.code == 0x3A)
            return eSenseClass::NoMedium;
        return sense.code == 0x04 && sense.qualifier == 0x01 ? eSenseClass::BecomingReady
                                                             : eSenseClass::NotReady;
    case 3:
    case 4:
        return eSenseClass::MediumError;
    case 5:
        if (sense.code == 0x20)
            return eSenseClass::InvalidOperationCode;
        return sense.code == 0x24 ? eSenseClass::InvalidField : eSenseClass::IllegalRequest;
    case 6:
        return eSenseClass::UnitAttention;
    case 11:
        return eSenseClass::Aborted;
    default:
        return eSenseClass::Other;
    }
}

std::optional<uint64_t> FailedSector(const platform::sScsiAnswer &answer)
{
    const cByteView sense = SenseOf(answer);
    if (sense.U8(0) == 0xF0)
        return sense.U32Be(3);
    if (sense.U8(0) != 0x72) // 71 and 73 speak of an earlier command
        return {};
    for (size_t at = 8; sense.Has(at, 12); at += size_t{2} + sense.U8(at + 1))
        if (sense.U8(at) == 0 && (sense.U8(at + 2) & 0x80) != 0)
            return sense.U64Be(at + 4);
    return {};
}

bool Succeeded(const platform::sScsiAnswer &answer)
{
    return !answer.error &&
           (answer.status == 0 ||
            (answer.status == kCheckCondition && ClassifySense(SummarizeSense(answer)) == eSenseClass::Good));
}

bool StartStopUnit(const platform::cDrive &drive, bool start, uint32_t timeout)
{
    const std::array<uint8_t, 6> command = {0x1B, 0, 0, 0, start};
    return Succeeded(drive.SendScsi({.command = command, .timeout = timeout}));
}

std::vector<uint8_t> Inquiry(const platform::cDrive &drive)
{
    constexpr uint8_t kLength = 36; // some drives fall silent when they are asked for more
    return Ask(drive, std::array<uint8_t, 6>{0x12, 0, 0, 0, kLength}, kLength);
}

std::vector<uint8_t> InquiryPage(const platform::cDrive &drive, uint8_t page)
{
    constexpr uint8_t kLength = 252;
    std::vector<uint8_t> answer = Ask(drive, std::array<uint8_t, 6>{0x12, 1, page, 0, kLength}, kLength);
    if (cByteView(answer).U8(1) != page)
        answer.clear(); // the standard answer of a drive that knows no pages
    return answer;
}

std::vector<uint8_t> LogSense(const platform::cDrive &drive, uint8_t page)
{
    constexpr uint8_t kCumulative = 0x40;
    constexpr uint16_t kLength = 16384;
    std::array<uint8_t, 10> command = {0x4D, 0, static_cast<uint8_t>(kCumulative | page)};
    PutBe<2>(command, 7, kLength);
    std::vector<uint8_t> answer = Ask(drive, command, kLength);
    if ((cByteView(answer).U8(0) & 0x3F) != page)
        answer.clear();
    return answer;
}

std::optional<uint64_t> CountGrownDefects(const platform::cDrive &drive)
{
    constexpr uint8_t kGrownByIndex = 0x0C;
    const auto count = [](uint8_t format, uint32_t length) {
        const uint32_t entry = (format & 7) == 0 ? 4 : (format & 7) <= 5 ? 8 : 1;
        return length / entry;
    };
    // The head alone tells the length of the list.
    std::array<uint8_t, 12> twelve = {0xB7, kGrownByIndex};
    twelve[9] = 8;
    if (const std::vector<uint8_t> head = Ask(drive, twelve, 8); head.size() == 8)
        return count(head[1], cByteView(head).U32Be(4));
    std::array<uint8_t, 10> ten = {0x37, 0, kGrownByIndex};
    ten[8] = 4;
    if (const std::vector<uint8_t> head = Ask(drive, ten, 4); head.size() == 4)
        return count(head[1], cByteView(head).U16Be(2));
    return {};
}

std::optional<sScsiCapacity> ReadCapacity(const platform::cDrive &drive)
{
    std::array<uint8_t, 16> command = {0x9E, 0x10};
    command[13] = 32;
    if (const std::vector<uint8_t> answer = Ask(drive, command, 32); answer.size() >= 12)
        return sScsiCapacity{cByteView(answer).U64Be(0) + 1, cByteView(answer).U32Be(8)};
    if (const std::vector<uint8_t> answer = Ask(drive, std::array<uint8_t, 10>{0x25}, 8); answer.size() == 8)
        return sScsiCapacity{cByteView(answer).U32Be(0) + uint64_t{1}, cByteView(answer).U32Be(4)};
    return {};
}

platform::sScsiAnswer ReadSectors(const platform::cDrive &drive, const sScsiRange &range,
                                  std::span<uint8_t> data, uint32_t timeout)
{
    return Transfer(drive, 0x08, range, {.command = {}, .fromDrive = data, .timeout = timeout});
}

platform::sScsiAnswer WriteSectors(const platform::cDrive &drive, const sScsiRange &range,
                                   std::span<const uint8_t> data, uint32_t timeout)
{
    return Transfer(drive, 0x0A, range, {.command = {}, .toDrive = data, .timeout = timeout});
}

} // namespace tessaro
