// How a drive feels: what it counts of its own failures, in the same terms for every kind of drive.

#pragma once

#include "base/byte_view.h"
#include "base/containers/tree_map.h"
#include "io/devices/drive_identity.h"
#include "platform/drives.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace tessaro {

struct sSmartAttribute {
    uint64_t value = 0;
    uint64_t extra = 0; // of the temperature: the highest there was, or the one that the drive is made for
};

// By the numbers of the ATA attributes, and two of our own.
using cSmartAttributeMap = cTreeMap<int32_t, sSmartAttribute>;
constexpr int32_t kSmartReallocated = 5; // sectors; an NVMe drive tells how much of its spare is used
constexpr int32_t kSmartSeekErrors = 7;
constexpr int32_t kSmartShocks = 191;
constexpr int32_t kSmartTemperature = 194; // in degrees Celsius
constexpr int32_t kSmartReallocationEvents = 196;
constexpr int32_t kSmartInterfaceErrors = 199; // of an NVMe drive: of its medium
constexpr int32_t kSmartLifeUsed = 256;        // in percent
constexpr int32_t kSmartStatus = 0x10000;      // 0 is well, 1 failing; 2, 3 and -1 say nothing for sure

// The spare of an NVMe drive is a percentage and no count of sectors; this bit tells them apart.
constexpr uint64_t kSmartIsPercentage = uint64_t{1} << 63;

struct sSmartState {
    bool isOn = false;
    bool isSwitchable = false;
};

// Asks a drive about its health, in the way of its kind.
class cDriveHealth {
public:
    virtual ~cDriveHealth() = default;
    // Nothing when the drive does not answer.
    virtual std::optional<sSmartState> GetSmartState() const = 0;
    // Whether it is now as it was asked for.
    virtual bool SetSmartEnabled(bool enable) const = 0;
    virtual std::optional<cSmartAttributeMap> ReadSmartAttributes() const = 0;
};

// The drive must outlive the answer.
std::unique_ptr<cDriveHealth> HealthOf(const platform::cDrive &drive, const sDriveIdentity &identity);

// The 512 bytes in which an ATA drive keeps its attributes.
cSmartAttributeMap ParseSmartData(cByteView sector);

} // namespace tessaro
