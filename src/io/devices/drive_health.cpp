// An ATA drive keeps 30 attributes of 12 bytes from byte 2 of its sector on:
//
//    0  u8   number       3  u8   value now     5  6 bytes  the count itself
//    1  u16  flags        4  u8   worst value

#include "io/devices/drive_health.h"

#include "io/devices/scsi.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

class cAtaHealth : public cDriveHealth {
public:
    cAtaHealth(const platform::cDrive &drive, std::unique_ptr<cATATransport> transport)
        : drive_(drive), transport_(std::move(transport))
    {
    }

    std::optional<sSmartState> GetSmartState() const override
    {
        std::array<uint8_t, 512> identity = {};
        if (!IdentifyThroughTransport(*transport_, drive_, identity))
            return {};
        const cByteView words(identity);
        if ((words.U16(2 * 82) & 1) == 0)
            return {};
        return sSmartState{(words.U16(2 * 85) & 1) != 0, true};
    }

    bool SetSmartEnabled(bool enable) const override
    {
        sATAResult result;
        if (!transport_->Execute(drive_, Smart(enable ? kEnable : kDisable, 1), result))
            return false;
        const std::optional<sSmartState> state = GetSmartState();
        return state && state->isOn == enable;
    }

    std::optional<cSmartAttributeMap> ReadSmartAttributes() const override
    {
        std::array<uint8_t, 512> sector = {};
        sATACommand read = Smart(kReadData);
        read.count = 1;
        read.fromDrive = sector;
        sATAResult result;
        if (!transport_->Execute(drive_, read, result))
            return {};

        cSmartAttributeMap attributes = ParseSmartData(sector);
        sATACommand status = Smart(kReturnStatus);
        status.wantsResult = true;
        if (transport_->Execute(drive_, status, result))
            attributes[kSmartStatus].value = static_cast<uint64_t>(StatusOf(result));
        return attributes;
    }

private:
    enum : uint8_t { kReadData = 0xD0, kEnable = 0xD8, kDisable = 0xD9, kReturnStatus = 0xDA };

    // SMART commands must have this signature in the LBA mid and LBA high registers.
    static constexpr int kKey = 0xC24F;
    static constexpr int kFailingKey = 0x2CF4;

    static sATACommand Smart(uint8_t features, uint8_t low = 0)
    {
        return {.command = 0xB0, .features = features, .lba = uint64_t{kKey} << 8 | low};
    }

    // A drive that expects to fail answers SMART RETURN STATUS with kFailingKey in those registers.
    static int StatusOf(const sATAResult &result)
    {
        const uint64_t key = result.lba >> 8;
        if (key == kKey || key == kFailingKey)
            return key == kFailingKey;
        return (key & 0xFF) == 0x4F ? 2 : (key & 0xFF) == 0xF4 ? 3 : -1;
    }

    const platform::cDrive &drive_;
    std::unique_ptr<cATATransport> transport_;
};

class cNvmeHealth : public cDriveHealth {
public:
    explicit cNvmeHealth(const platform::cDrive &drive) : drive_(drive) {}

    std::optional<sSmartState> GetSmartState() const override { return sSmartState{true, false}; }
    bool SetSmartEnabled(bool enable) const override { return enable; }

    std::optional<cSmartAttributeMap> ReadSmartAttributes() const override
    {
        constexpr int kZeroCelsius = 273; // in kelvin
        const std::vector<uint8_t> page = drive_.ReadNvmePage(platform::eNvmePage::Health);
        if (page.empty())
            return {};
        const cByteView log(page);
        cSmartAttributeMap attributes;
        attributes[kSmartTemperature].value = static_cast<uint64_t>(int64_t{log.U16(1)} - kZeroCelsius);
        attributes[kSmartInterfaceErrors].value = log.U64(160);
        attributes[kSmartReallocated].value = kSmartIsPercentage + 100 - log.U8(3);
        attributes[kSmartLifeUsed].value = log.U8(5);
        return attributes;
    }

private:
    const platform::cDrive &drive_;
};

class cScsiHealth : public cDriveHealth {
public:
    cScsiHealth(const platform::cDrive &drive, bool rotates) : drive_(drive), rotates_(rotates) {}

    std::optional<sSmartState> GetSmartState() const override
    {
        if (rotates_)
            return CountGrownDefects(drive_) ? std::optional(sSmartState{true, false}) : std::nullopt;
        const std::vector<uint8_t> known = LogSense(drive_, 0);
        if (known.empty())
            return {};
        const auto pages = std::span(known).subspan(std::min<size_t>(4, known.size()));
        return sSmartState{std::ranges::count(pages, kTemperaturePage) != 0 ||
                               std::ranges::count(pages, kSolidStatePage) != 0,
                           false};
    }

    bool SetSmartEnabled(bool enable) const override { return enable; }

    std::optional<cSmartAttributeMap> ReadSmartAttributes() const override
    {
        cSmartAttributeMap attributes;
        if (rotates_) {
            const std::optional<uint64_t> defects = CountGrownDefects(drive_);
            if (!defects)
                return {};
            attributes[kSmartReallocated].value = *defects;
        }
        if (const uint8_t now = LogValue(kTemperaturePage, 0, 2).value_or(0); now != 0)
            attributes[kSmartTemperature] = {now, LogValue(kTemperaturePage, 1, 2).value_or(0)};
        if (const std::optional<uint8_t> used = LogValue(kSolidStatePage, 1, 4); used && !rotates_)
            attributes[kSmartLifeUsed].value = *used;
        return attributes;
    }

private:
    static constexpr uint8_t kTemperaturePage = 0x0D;
    static constexpr uint8_t kSolidStatePage = 0x11;

    // The last byte of a parameter, as long as it has that length and says something.
    std::optional<uint8_t> LogValue(uint8_t page, uint16_t parameter, uint8_t length) const
    {
        const std::vector<uint8_t> answer = LogSense(drive_, page);
        const cByteView log = cByteView(answer).Sub(0, size_t{4} + cByteView(answer).U16Be(2));
        for (size_t at = 4; log.Has(at, size_t{4} + log.U8(at + 3)); at += size_t{4} + log.U8(at + 3)) {
            const uint8_t value = log.U8(at + 3 + length);
            if (log.U16Be(at) == parameter && log.U8(at + 3) == length && value != 0xFF)
                return value;
        }
        return {};
    }

    const platform::cDrive &drive_;
    bool rotates_;
};

} // namespace

std::unique_ptr<cDriveHealth> HealthOf(const platform::cDrive &drive, const sDriveIdentity &identity)
{
    if (identity.busKind == eBusKind::Nvme)
        return std::make_unique<cNvmeHealth>(drive);
    if (std::unique_ptr<cATATransport> transport =
            CreateAtaTransport(drive, identity.busKind, identity.bridgeKind))
        return std::make_unique<cAtaHealth>(drive, std::move(transport));
    return std::make_unique<cScsiHealth>(drive, identity.rotationRate != 0);
}

cSmartAttributeMap ParseSmartData(cByteView sector)
{
    cSmartAttributeMap attributes;
    for (size_t i = 0; i < 30; ++i) {
        const cByteView entry = sector.Sub(2 + 12 * i, 12);
        const uint64_t count = entry.U32(5) | uint64_t{entry.U16(9)} << 32;
        const sSmartAttribute temperature = {entry.U16(5), entry.U16(9)};
        switch (const uint8_t number = entry.U8(0)) {
        case kSmartReallocated:
        case 169:
            attributes.try_emplace(kSmartReallocated, sSmartAttribute{count, 0});
            break;
        case kSmartSeekErrors: // some drives count all seeks in the low bytes
            attributes.try_emplace(number,
                                   sSmartAttribute{(entry.U16(1) & 4) != 0 ? entry.U16(9) : count, 0});
            break;
        case 190: // of the air flow
            attributes.try_emplace(kSmartTemperature, temperature);
            break;
        case kSmartTemperature:
            attributes[number] = temperature;
            break;
        case kSmartShocks:
        case kSmartReallocationEvents:
        case kSmartInterfaceErrors:
            attributes.try_emplace(number, sSmartAttribute{count, 0});
            break;
        default:
            break;
        }
    }
    return attributes;
}

} // namespace tessaro
