#include "io/devices/ata.h"

#include "base/byte_view.h"
#include "io/devices/scsi.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint8_t kSmart = 0xB0, kSmartReturnStatus = 0xDA;
constexpr uint8_t kErr = 0x01, kDrq = 0x08; // bits of the status

// What a transport can carry.
enum : int {
    kStatusAnswer = 2,  // the result registers, but only of SMART RETURN STATUS
    kResults = 4,       // the result registers of every command
    kAnyLength = 8,     // data of other lengths than one sector
    kLongCommands = 32, // 48-bit registers
};

bool CheckAtaCommand(const sATACommand &command, int capabilities)
{
    const size_t length = command.fromDrive.size() + command.toDrive.size();
    if (!command.fromDrive.empty() && !command.toDrive.empty())
        return false;
    if (length != 0 && length != size_t{command.count} * 512)
        return false;
    if (length > 512 && !(capabilities & kAnyLength))
        return false;
    if (command.isLong && !(capabilities & kLongCommands))
        return false;
    const bool isStatusAnswer = command.command == kSmart && command.features == kSmartReturnStatus;
    return !command.wantsResult || (capabilities & kResults) != 0 ||
           (isStatusAnswer && (capabilities & kStatusAnswer) != 0);
}

constexpr uint8_t Byte(uint64_t number, int index) { return static_cast<uint8_t>(number >> (8 * index)); }

// An ATA status return descriptor, or an empty view.
cByteView FindStatusDescriptor(cByteView sense)
{
    const size_t end = std::min<size_t>(sense.Size(), sense.U8(7) + size_t{8});
    for (size_t at = 8; at + 14 <= end; at += size_t{2} + sense.U8(at + 1))
        if (sense.U8(at) == 0x09)
            return sense.Sub(at, 14);
    return {};
}

// The registers that the bridge packed into its sense data; false when there are none.
bool TakeRegisters(const platform::sScsiAnswer &answer, bool isLong, sATAResult &result)
{
    const cByteView sense = cByteView(answer.sense).Sub(0, answer.senseLength);
    const sSenseSummary summary = SummarizeSense(answer);
    if (summary.responseCode >= 0x72) {
        const cByteView registers = FindStatusDescriptor(sense);
        if (registers.IsEmpty())
            return false;
        result.error = registers.U8(3);
        result.count = registers.U8(5);
        result.lba = registers.U8(7) | registers.U8(9) << 8 | registers.U8(11) << 16;
        result.device = registers.U8(12);
        result.status = registers.U8(13);
        if (isLong) {
            result.count = static_cast<uint16_t>(result.count | registers.U8(4) << 8);
            result.lba |= uint64_t{registers.U8(6)} << 24 | uint64_t{registers.U8(8)} << 32 |
                          uint64_t{registers.U8(10)} << 40;
        }
        return true;
    }
    if (summary.responseCode < 0x70 || summary.code != 0x00 || summary.qualifier != 0x1D)
        return false;
    result.error = sense.U8(3);
    result.status = sense.U8(4);
    result.device = sense.U8(5);
    result.count = sense.U8(6);
    result.lba = sense.U8(9) | sense.U8(10) << 8 | sense.U8(11) << 16;
    if (isLong &&
        (sense.U8(8) & 0x60) != 0) // the high halves are not zero, and this format has no place for them
        result.lba = sATAResult::kUnknown;
    return true;
}

// USB bridges by vendor * 65536 + product. All others speak the standard.
constexpr uint32_t kSat12[] = {0x03500038, 0x0bc23008, 0x0bc25031, 0x0bc250a1, 0x13fd1640, 0x18a50237,
                               0x1058070c, 0x1058071c, 0x10580712, 0x1058111c, 0x1058111d};
constexpr uint32_t kJMicron[] = {0x043e70f1, 0x04e81f05, 0x04e81f06, 0x04e81f08, 0x04e81f0a, 0x04e82f03,
                                 0x04e86032, 0x059b0277, 0x059b0475, 0x059b0575, 0x059f0951, 0x059f1019,
                                 0x059f1021, 0x067b2507, 0x07abfcd6, 0x07abfcda, 0x152d0539, 0x152d2329,
                                 0x152d2337, 0x152d2338, 0x18a50227, 0x18a5022a, 0x18a5022b, 0x49711011};
constexpr uint32_t kJMicronLong[] = {0x067b3507};
constexpr uint32_t kJMicronThird[] = {0x059f101d, 0x059f102a, 0x07abfc88, 0x152d0551, 0x152d2336,
                                      0x152d2339, 0x152d2352, 0x152d2509, 0x152d2566, 0x4971ce17};
constexpr uint32_t kSunPlus[] = {0x0480a004, 0x04fc0c05, 0x04fc0c15, 0x04fc0c25, 0x059b0370,
                                 0x07abfc8e, 0x09300b03, 0x09300b09, 0x09300b11, 0x09390b15,
                                 0x09390b16, 0x0c0bb159, 0x18a50214, 0x18a50216, 0x1bcf0c31};
constexpr uint32_t kCy[] = {0x04b46830, 0x059b0272, 0x05ab0060, 0x0bc20503, 0x0c0bb001,
                            0x0e210510, 0x10063002, 0x10580701, 0x125fa93a, 0x125fa94a};
constexpr uint32_t kPl[] = {0x067b2571, 0x067b2771, 0x067b2773, 0x067b2775};
constexpr uint32_t kScsiOnly[] = {0x0951162b};
constexpr uint32_t kStabilizer[] = {0x2b125530, 0x2b125531, 0x2b125532};

constexpr std::pair<eBridgeKind, std::span<const uint32_t>> kBridges[] = {
    {eBridgeKind::Sat12, kSat12},
    {eBridgeKind::JMicron, kJMicron},
    {eBridgeKind::JMicronLong, kJMicronLong},
    {eBridgeKind::JMicronThird, kJMicronThird},
    {eBridgeKind::SunPlus, kSunPlus},
    {eBridgeKind::Cy, kCy},
    {eBridgeKind::Pl, kPl},
    {eBridgeKind::ScsiOnly, kScsiOnly},
    {eBridgeKind::Stabilizer, kStabilizer},
};

} // namespace

platform::sScsiAnswer cSAT_ATATransport::Send(const platform::cDrive &drive, const sATACommand &command) const
{
    enum { kNoData = 3, kPioIn = 4, kPioOut = 5 };
    const bool hasData = !command.fromDrive.empty() || !command.toDrive.empty();
    const int protocol = !hasData ? kNoData : command.toDrive.empty() ? kPioIn : kPioOut;
    const auto first = static_cast<uint8_t>(protocol * 2 + command.isLong);
    // The registers are wanted, the length counts in sectors and stands in the sector count.
    const auto second = static_cast<uint8_t>(0x24 | (protocol == kPioOut ? 0 : 0x08) | (hasData ? 0x02 : 0));

    const uint8_t features = command.features, device = command.device, code = command.command;
    const uint16_t n = command.count;
    const uint64_t lba = command.lba;
    const std::array<uint8_t, 12> twelve = {0xA1,         first,        second,       features, Byte(n, 0),
                                            Byte(lba, 0), Byte(lba, 1), Byte(lba, 2), device,   code};
    const std::array<uint8_t, 16> sixteen = {0x85,         first,        second,       0,
                                             features,     Byte(n, 1),   Byte(n, 0),   Byte(lba, 3),
                                             Byte(lba, 0), Byte(lba, 4), Byte(lba, 1), Byte(lba, 5),
                                             Byte(lba, 2), device,       code};
    return drive.SendScsi({.command = usesTwelveBytes_ ? std::span<const uint8_t>(twelve) : sixteen,
                           .fromDrive = command.fromDrive,
                           .toDrive = command.toDrive,
                           .timeout = command.timeout});
}

bool cSAT_ATATransport::Execute(const platform::cDrive &drive, const sATACommand &command,
                                sATAResult &result) const
{
    result = {};
    if (!CheckAtaCommand(command, kResults | kAnyLength | (usesTwelveBytes_ ? 0 : kLongCommands)))
        return false;

    const platform::sScsiAnswer answer = Send(drive, command);
    if (answer.error)
        return false;
    if (TakeRegisters(answer, command.isLong, result) && (result.status & (kErr | kDrq)) != 0)
        return false;
    // A bridge that does not know the command may well report success and deliver nothing.
    return Succeeded(answer) && answer.transferred >= command.fromDrive.size();
}

bool cSAT_ATATransport::SupportsBlockTransfer(const platform::cDrive &drive) const
{
    if (usesTwelveBytes_) // which have no place for the address of a sector behind the first 2^24
        return false;
    // Every drive refuses a command that does nothing. A bridge that only pretends to pass it on does not.
    const platform::sScsiAnswer answer = Send(drive, {.timeout = 5});
    sATAResult result;
    if (answer.error)
        return false;
    if (ClassifySense(SummarizeSense(answer)) == eSenseClass::Aborted)
        return true;
    constexpr uint8_t kDrdy = 0x40, kAborted = 0x04;
    return TakeRegisters(answer, false, result) &&
           (result.status & (kDrdy | kDrq | kErr)) == (kDrdy | kErr) && (result.error & kAborted) != 0;
}

cJMicron_ATATransport::cJMicron_ATATransport(const platform::cDrive &drive, bool usesFourteenBytes)
    : usesFourteenBytes_(usesFourteenBytes)
{
    std::array<uint8_t, 1> ports = {};
    isAtSecondPort_ = ReadRegisters(drive, 0x720F, ports) && (ports[0] & 0x44) == 0x40;
}

platform::sScsiAnswer cJMicron_ATATransport::Send(const platform::cDrive &drive,
                                                  std::span<const uint8_t, 14> command,
                                                  std::span<uint8_t> fromDrive,
                                                  std::span<const uint8_t> toDrive, uint32_t timeout) const
{
    return drive.SendScsi({.command = command.first(usesFourteenBytes_ ? 14 : 12),
                           .fromDrive = fromDrive,
                           .toDrive = toDrive,
                           .timeout = timeout});
}

bool cJMicron_ATATransport::ReadRegisters(const platform::cDrive &drive, uint16_t address,
                                          std::span<uint8_t> registers) const
{
    const size_t n = registers.size();
    const std::array<uint8_t, 14> command = {
        0xDF, 0x10, 0, Byte(n, 1), Byte(n, 0), 0,   Byte(address, 1), Byte(address, 0),
        0,    0,    0, 0xFD,       0x06,       0x7B};
    const platform::sScsiAnswer answer = Send(drive, command, registers, {}, 10);
    return Succeeded(answer) && answer.transferred == registers.size();
}

bool cJMicron_ATATransport::Execute(const platform::cDrive &drive, const sATACommand &command,
                                    sATAResult &result) const
{
    result = {};
    if (!CheckAtaCommand(command, kStatusAnswer))
        return false;

    // The registers come only after a command that read something.
    std::array<uint8_t, 1> ignored = {};
    const std::span<uint8_t> fromDrive =
        command.wantsResult ? std::span<uint8_t>(ignored) : command.fromDrive;
    const size_t length = command.fromDrive.size() + command.toDrive.size();
    const uint8_t direction = command.toDrive.empty() ? 0x10 : 0;
    const auto device = static_cast<uint8_t>(command.device | (isAtSecondPort_ ? 0xB0 : 0xA0));
    const uint8_t features = command.features, count = Byte(command.count, 0), code = command.command;
    const uint64_t lba = command.lba;
    const std::array<uint8_t, 14> block = {0xDF,
                                           direction,
                                           0,
                                           Byte(length, 1),
                                           Byte(length, 0),
                                           features,
                                           count,
                                           Byte(lba, 0),
                                           Byte(lba, 1),
                                           Byte(lba, 2),
                                           device,
                                           code,
                                           0x06,
                                           0x7B};
    if (!Succeeded(Send(drive, block, fromDrive, command.toDrive, command.timeout)))
        return false;

    std::array<uint8_t, 16> registers = {};
    if (ReadRegisters(drive, isAtSecondPort_ ? 0x9000 : 0x8000, registers)) {
        result.count = registers[0];
        result.lba = static_cast<uint64_t>(registers[6] | registers[4] << 8 | registers[10] << 16);
        result.device = registers[9];
        result.error = registers[13];
        result.status = registers[14];
    }
    return (result.status & (kErr | kDrq)) == 0;
}

bool cSUNPlus_ATATransport::Execute(const platform::cDrive &drive, const sATACommand &command,
                                    sATAResult &result) const
{
    result = {};
    if (!CheckAtaCommand(command, kResults | kLongCommands))
        return false;
    const auto send = [&](const std::array<uint8_t, 12> &block, std::span<uint8_t> fromDrive,
                          std::span<const uint8_t> toDrive) {
        return Succeeded(drive.SendScsi(
            {.command = block, .fromDrive = fromDrive, .toDrive = toDrive, .timeout = command.timeout}));
    };

    const uint64_t lba = command.lba;
    // The high halves of the registers go ahead in a command of their own.
    if (command.isLong && (command.count >> 8 != 0 || lba >> 24 != 0) &&
        !send({0xF8, 0, 0x23, 0, 0, 0, Byte(command.count, 1), Byte(lba, 3), Byte(lba, 4), Byte(lba, 5)}, {},
              {}))
        return false;

    const size_t length = command.fromDrive.size() + command.toDrive.size();
    const int direction = length == 0 ? 0 : command.toDrive.empty() ? 0x10 : 0x11;
    if (!send({0xF8, 0, 0x22, static_cast<uint8_t>(direction), Byte(length / 512, 0), command.features,
               Byte(command.count, 0), Byte(lba, 0), Byte(lba, 1), Byte(lba, 2),
               static_cast<uint8_t>(command.device | 0xA0), command.command},
              command.fromDrive, command.toDrive))
        return false;
    if (!command.wantsResult)
        return true;

    std::array<uint8_t, 8> registers = {};
    if (!send({0xF8, 0, 0x21}, registers, {}))
        return false;
    result.error = registers[1];
    result.count = registers[2];
    result.lba = static_cast<uint64_t>(registers[3] | registers[4] << 8 | registers[5] << 16);
    result.device = registers[6];
    result.status = registers[7];
    return (result.status & (kErr | kDrq)) == 0;
}

eBridgeKind LookupBridgeKind(uint16_t vendor, uint16_t product)
{
    const uint32_t key = uint32_t{vendor} << 16 | product;
    for (const auto &[kind, bridges] : kBridges)
        if (std::ranges::count(bridges, key) != 0)
            return kind;
    return eBridgeKind::Sat16;
}

std::unique_ptr<cATATransport> CreateAtaTransport(const platform::cDrive &drive, eBusKind bus,
                                                  eBridgeKind bridge)
{
    if (bus == eBusKind::AtaBehindScsi)
        return std::make_unique<cSAT_ATATransport>();
    if (bus != eBusKind::Usb)
        return nullptr;
    switch (bridge) {
    case eBridgeKind::None:
    case eBridgeKind::Sat16:
    case eBridgeKind::Stabilizer:
        return std::make_unique<cSAT_ATATransport>();
    case eBridgeKind::Sat12:
        return std::make_unique<cSAT_ATATransport>(true);
    case eBridgeKind::JMicron:
    case eBridgeKind::JMicronThird:
        return std::make_unique<cJMicron_ATATransport>(drive, false);
    case eBridgeKind::JMicronLong:
        return std::make_unique<cJMicron_ATATransport>(drive, true);
    case eBridgeKind::SunPlus:
        return std::make_unique<cSUNPlus_ATATransport>();
    default:
        return nullptr;
    }
}

bool IdentifyThroughTransport(const cATATransport &transport, const platform::cDrive &drive,
                              std::span<uint8_t, 512> identity)
{
    sATAResult result;
    const auto ask = [&](uint8_t command) {
        return transport.Execute(drive, {.command = command, .count = 1, .fromDrive = identity}, result) &&
               std::ranges::any_of(identity, [](uint8_t byte) { return byte != 0; });
    };
    return ask(0xEC) || ask(0xA1);
}

} // namespace tessaro
