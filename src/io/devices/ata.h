// ATA commands to a drive. Every ATA drive stands behind something that speaks SCSI: the operating system, or
// the bridge in a USB case. A transport knows how to wrap a command for one kind of bridge.

#pragma once

#include "platform/drives.h"

#include <cstdint>
#include <memory>
#include <span>

namespace tessaro {

// How a drive is connected, as far as it matters for the commands that reach it.
enum class eBusKind { Unknown, Scsi, AtaBehindScsi, Usb, UsbRemovable, Nvme };

enum class eBridgeKind {
    None,
    Sat16, // the standard, in commands of 16 bytes
    Sat12,
    JMicron,
    JMicronLong, // commands of 14 bytes
    JMicronThird,
    SunPlus,
    Cy, // these two can be named, and no more
    Pl,
    ScsiOnly,
    Stabilizer,
};

struct sATACommand {
    uint8_t command = 0;
    uint8_t features = 0;
    uint16_t count = 0; // of sectors
    uint64_t lba = 0;   // for other commands than reads and writes, whatever these registers have to hold
    uint8_t device = 0;
    bool isLong = false; // count has 16 bits and lba 48, not 8 and 24
    bool wantsResult = false;
    std::span<uint8_t> fromDrive = {}; // at most one of these two, in sectors of 512 bytes
    std::span<const uint8_t> toDrive = {};
    uint32_t timeout = 10; // in seconds
};

struct sATAResult {
    static constexpr uint64_t kUnknown = UINT64_MAX;

    uint8_t error = 0xFF;
    uint8_t status = 0;
    uint8_t device = 0;
    uint16_t count = 0;
    uint64_t lba = 0;
};

class cATATransport {
public:
    virtual ~cATATransport() = default;

    // True when the drive did the command. The result is filled as far as the bridge tells it, also after a
    // failure.
    virtual bool Execute(const platform::cDrive &drive, const sATACommand &command,
                         sATAResult &result) const = 0;
    // Whether sectors can be read and written this way. Asks the bridge.
    virtual bool SupportsBlockTransfer(const platform::cDrive &) const { return false; }
    // What is behind it understands SCSI commands as well.
    virtual bool IsScsiTranslation() const { return false; }
};

// The standard way, through SCSI to ATA translation.
class cSAT_ATATransport : public cATATransport {
public:
    explicit cSAT_ATATransport(bool usesTwelveBytes = false) : usesTwelveBytes_(usesTwelveBytes) {}

    bool Execute(const platform::cDrive &drive, const sATACommand &command,
                 sATAResult &result) const override;
    bool SupportsBlockTransfer(const platform::cDrive &drive) const override;
    bool IsScsiTranslation() const override { return true; }

private:
    platform::sScsiAnswer Send(const platform::cDrive &drive, const sATACommand &command) const;

    bool usesTwelveBytes_;
};

class cJMicron_ATATransport : public cATATransport {
public:
    // Asks the bridge at which of its two ports the drive is.
    cJMicron_ATATransport(const platform::cDrive &drive, bool usesFourteenBytes);

    bool Execute(const platform::cDrive &drive, const sATACommand &command,
                 sATAResult &result) const override;

private:
    platform::sScsiAnswer Send(const platform::cDrive &drive, std::span<const uint8_t, 14> command,
                               std::span<uint8_t> fromDrive, std::span<const uint8_t> toDrive,
                               uint32_t timeout) const;
    bool ReadRegisters(const platform::cDrive &drive, uint16_t address, std::span<uint8_t> registers) const;

    bool usesFourteenBytes_;
    bool isAtSecondPort_;
};

class cSUNPlus_ATATransport : public cATATransport {
public:
    bool Execute(const platform::cDrive &drive, const sATACommand &command,
                 sATAResult &result) const override;
};

// The bridge with this USB id; the standard one when it is not known.
eBridgeKind LookupBridgeKind(uint16_t vendor, uint16_t product);

// Null for drives and bridges that take no ATA commands.
std::unique_ptr<cATATransport> CreateAtaTransport(const platform::cDrive &drive, eBusKind bus,
                                                  eBridgeKind bridge);

// The 512 bytes in which a drive describes itself; false when it does not.
bool IdentifyThroughTransport(const cATATransport &transport, const platform::cDrive &drive,
                              std::span<uint8_t, 512> identity);

} // namespace tessaro
