// What a drive says of itself: model, serial number, sector sizes and true capacity. What it does not say is
// taken from what the operating system knows.

#pragma once

#include "base/text/text.h"
#include "io/devices/ata.h"
#include "platform/drives.h"

#include <cstdint>

namespace tessaro {

struct sDriveIdentity {
    static constexpr int kRotationUnknown = -1;
    static constexpr int kRotationNotReported = -2;

    uint32_t logicalSectorSize = 512;
    uint32_t physicalSectorSize = 512;
    int rotationRate = kRotationUnknown; // per minute; 0 for a drive that does not rotate
    int64_t blockCount = 0;              // of 512 bytes; 0 when it is not known
    _guardchar<char16_t> model{};
    _guardchar<char16_t> serialNumber{};
    _guardchar<char16_t> revision{}; // of the firmware
    eBusKind busKind = eBusKind::Unknown;
    eBridgeKind bridgeKind = eBridgeKind::None;
};

eBusKind DetectBusKind(const platform::sDriveInfo &info);

// What the operating system knows, without asking the drive.
sDriveIdentity GetSystemIdentity(const platform::sDriveInfo &info);
// Asks the drive, which can take seconds when it is dying.
sDriveIdentity QueryDriveIdentity(const platform::cDrive &drive);

// "Removable Acme Stick (USB)"
_guardchar<char16_t> DescribeDrive(const sDriveIdentity &identity, const platform::sDriveInfo &info);

} // namespace tessaro
