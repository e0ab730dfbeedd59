// The machine's disks and volumes as block devices.
//
// A healthy disk is read through the system's cache, and past it where much is asked at once, which is
// faster. A failure brings care; see cCarefulReader. Nothing is ever written before SetReadOnly(false) could
// keep everyone else from the disk.

#pragma once

#include "io/careful_reader.h"
#include "io/devices/physical_dev.h"
#include "io/devices/scsi.h"
#include "io/disk_wait.h"
#include "io/io_resource.h"

#include <memory>

namespace tessaro {

// A whole disk, by its number.
class cWinHDIO : public cBaseIO, public cIOPhysicalDev {
public:
    ~cWinHDIO() override { reader_.LeaveBadArea(*this); }

    cXInterface *QueryInterface(eInterface wanted) override;
    std::unique_ptr<cBaseIO> Clone() const override { return CloneAs(*this); }
    bool IsSameSource(const cBaseIO &other) const override;

    bool Open(const cBaseIoResource &number, bool readOnly) override;
    void Close() override;
    bool SetReadOnly(bool readOnly) override;
    bool IsGone() const override
    {
        return drive_ && (drive_->IsGone() || cDiskWait::HasGivenUp(drive_.get()));
    }

    int64_t GetBlockCount() const override;
    int64_t GetReportedBlockCount() const override;
    sGeometry GetGeometry() const override;
    eIOKind GetIOKind() const override { return eIOKind::WindowsDisk; }
    eResourceKind GetResourceKind() const override { return Resource().GetKind(); }
    _guardchar<char16_t> GetSourceId() const override;
    _guardchar<char16_t> Describe() const override;
    int32_t GetDeviceNumber() const { return number_.number; }

    bool SupportsAccessMode(eAccessMode mode) const override;
    bool SetAccessMode(eAccessMode mode) override;
    eAccessMode GetAccessMode() const override { return mode_; }
    std::optional<eAccessMode> GetForcedAccessMode() const override;
    uint32_t ReadAhead(int64_t first, uint8_t *buffer, uint32_t count) override;
    bool SetCommandTimeout(uint32_t seconds) override;
    uint32_t GetCommandTimeout() const override { return timeout_; }
    bool Reopen() override { return Open(Resource(), isReadOnly_); }
    bool SpinDown(uint32_t timeout) override;
    std::unique_ptr<cATATransport> CreateATATransport() const override;
    const platform::cDrive *GetHandle() const override { return drive_.get(); }
    bool CanLockVolumes() const override { return true; }
    platform::eVolumes LockVolumes(bool lock) override;
    bool HasLockedVolumes() const override { return writer_ != nullptr; }
    const sDriveIdentity &GetIdentity() const override { return identity_; }
    bool IsRemovable() const override;
    eBusClass GetBusClass() const override;
    std::unique_ptr<cDriveHealth> GetHealth() const override;

protected:
    // A clone is a copy that stands at the start of the disk. All copies share what is open.
    template <class Disk> static std::unique_ptr<cBaseIO> CloneAs(const Disk &disk)
    {
        if (!disk.drive_)
            return nullptr;
        auto clone = std::make_unique<Disk>(disk);
        clone->SeekBlock(0);
        return clone;
    }

    virtual const cBaseIoResource &Resource() const { return number_; }
    // Null is no drive, and the answer false.
    bool OpenDrive(std::shared_ptr<platform::cDrive> drive, bool readOnly);

    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;

    cNumberedDeviceResource number_{-1};
    std::shared_ptr<platform::cDrive> drive_;
    sDriveIdentity identity_;

private:
    using sAnswer = cCarefulReader::sAnswer;

    uint32_t SectorBlocks() const { return identity_.logicalSectorSize / kBlockSize; }
    void StartReader();
    bool IsThere();

    cCarefulReader::cRequest GetRequest();
    sAnswer Ask(int64_t first, uint8_t *buffer, uint32_t count, bool withCare);
    sAnswer ReadPlain(int64_t first, uint8_t *buffer, uint32_t count, platform::cDrive::eCache cache) const;
    // Whole sectors; for Plain, past the cache.
    sAnswer ReadSectors(int64_t first, uint8_t *buffer, uint32_t count);
    sAnswer ReadByScsi(int64_t first, uint8_t *buffer, uint32_t count);
    sAnswer ReadByAta(int64_t first, uint8_t *buffer, uint32_t count) const;
    sAnswer WriteSectors(int64_t first, const uint8_t *data, uint32_t count);
    sScsiRange RangeOf(int64_t first, uint32_t count) const;

    std::shared_ptr<platform::cDrive> writer_; // while its volumes are locked
    eAccessMode mode_ = eAccessMode::Plain;
    std::shared_ptr<const cATATransport> transport_; // in ATA mode
    uint32_t timeout_ = 5;
    cCarefulReader reader_;
    bool isNotResponding_ = false; // to SCSI commands
    uint64_t lastLook_ = 0;        // whether a drive that was unplugged is back
};

// Any device or image file, by its path.
class cNamedWinHDIO : public cWinHDIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneAs(*this); }
    bool Open(const cBaseIoResource &name, bool readOnly) override;
    int64_t GetReportedBlockCount() const override { return GetBlockCount(); }
    eIOKind GetIOKind() const override { return eIOKind::NamedDevice; }
    _guardchar<char16_t> Describe() const override;
    // Commands would go to the whole disk, whatever part of it this is.
    bool SupportsAccessMode(eAccessMode mode) const override { return mode == eAccessMode::Plain; }
    bool CanLockVolumes() const override { return false; }

protected:
    const cBaseIoResource &Resource() const override { return name_; }

private:
    cNamedFileResource name_;
};

// A mounted volume, by its letter.
class cWinVolIO : public cNamedWinHDIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneAs(*this); }
    bool Open(const cBaseIoResource &letter, bool readOnly) override;
    eIOKind GetIOKind() const override { return eIOKind::LogicalVolume; }
    _guardchar<char16_t> Describe() const override;
    char16_t GetLetter() const { return static_cast<char16_t>(number_.number); }
    // Where people find its files.
    const _guardchar<char16_t> &GetMountPath() const { return mountPath_; }

protected:
    const cBaseIoResource &Resource() const override { return number_; }

private:
    _guardchar<char16_t> mountPath_;
};

} // namespace tessaro
