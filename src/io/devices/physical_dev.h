// What a real disk can do beside reading and writing.

#pragma once

#include "base/text/text.h"
#include "io/base_io.h"
#include "io/devices/drive_health.h"
#include "io/devices/drive_identity.h"
#include "platform/drives.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace tessaro {

// How sectors are read and written: by the operating system, or by commands to the drive, which also reach
// sectors that the system hides.
enum class eAccessMode { Plain = 0, Scsi = 1, Ata = 2 };

enum class eBusClass { Unknown = 0, Scsi = 1, AtaBehindScsi = 3, Nvme = 4, Usb = 5 };

class cIOPhysicalDev : public cXInterface {
public:
    virtual bool SupportsAccessMode(eAccessMode mode) const = 0;
    // False when the drive cannot be reached that way, and the mode stays as it is.
    virtual bool SetAccessMode(eAccessMode mode) = 0;
    virtual eAccessMode GetAccessMode() const = 0;
    // The only mode that this drive can stand, if there is such a one.
    virtual std::optional<eAccessMode> GetForcedAccessMode() const = 0;
    bool IsPassThrough() const { return GetAccessMode() != eAccessMode::Plain; }

    // For blocks that may be wanted soon: asks for nothing again that failed, so a bad sector may cost all
    // that lie behind it.
    virtual uint32_t ReadAhead(int64_t first, uint8_t *buffer, uint32_t count) = 0;

    // In seconds, for each command in the modes that send them. False, and no change, for 0.
    virtual bool SetCommandTimeout(uint32_t seconds) = 0;
    virtual uint32_t GetCommandTimeout() const = 0;

    // Opens the same source anew.
    virtual bool Reopen() = 0;
    // Only in the modes that send commands.
    virtual bool SpinDown(uint32_t timeout) = 0;
    // For ATA commands of the caller's own, and the drive that they go to; each null when there is none.
    virtual std::unique_ptr<cATATransport> CreateATATransport() const = 0;
    virtual const platform::cDrive *GetHandle() const = 0;

    virtual bool CanLockVolumes() const = 0;
    // Unmounts the volumes of the disk and keeps everyone else from it, until it is unlocked or closed.
    // Needed before it is written; SetReadOnly does it by itself.
    virtual platform::eVolumes LockVolumes(bool lock) = 0;
    virtual bool HasLockedVolumes() const = 0;

    virtual const sDriveIdentity &GetIdentity() const = 0;
    virtual bool IsRemovable() const = 0;
    virtual eBusClass GetBusClass() const = 0;
    int GetRotationRate() const { return GetIdentity().rotationRate; }
    const _guardchar<char16_t> &GetSerialNumber() const { return GetIdentity().serialNumber; }
    const _guardchar<char16_t> &GetModel() const { return GetIdentity().model; } // "[n/a]" for none

    // Its health data, which it is asked for each time anew. Lives no longer than the disk; null when it is
    // closed.
    virtual std::unique_ptr<cDriveHealth> GetHealth() const = 0;
};

} // namespace tessaro
