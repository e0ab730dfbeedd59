// A disk, a partition or an image file that the program has open.

#pragma once

#include "platform/drives.h"
#include "platform/drives/block_device.h"
#include "platform/drives/fingerprint.h"
#include "platform/file_calls.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>

namespace tessaro::platform {

class cOpenDrive : public cDrive {
public:
    // The device is that of the path; an image file has none.
    static std::shared_ptr<cOpenDrive> Open(const std::string &root, const std::string &path,
                                            const cBlockDevice &device, std::error_code &error);
    sWriteCount CountWrites(uint64_t start, uint64_t size) const { return Device().CountWrites(start, size); }
    // When this device is the same drive, which was unplugged and has come back: from now on it is read. An
    // image file has no device.
    bool GoOnWith(const cBlockDevice &device);

    const sDriveInfo &Info() const override { return info_; }
    bool IsGone() const override { return isGone_; }
    bool ComeBack() override;
    sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const override;
    sTransfer WriteAt(std::span<const uint8_t> data, uint64_t offset) override;
    sScsiAnswer SendScsi(const sScsiRequest &request) const override;
    std::vector<uint8_t> ReadNvmePage(eNvmePage page) const override;
    std::shared_ptr<cDrive> OpenForWriting(bool unmount, eVolumes &volumes) const override;

private:
    cOpenDrive() = default;

    std::error_code OpenFiles(const std::string &path, int flags);
    bool LooksLike(const cBlockDevice &device) const;
    bool IsStillThere() const;
    void LookWhatFailed(std::error_code &error) const;
    bool IsGoneAfter(std::error_code error) const;
    cBlockDevice Device() const;

    std::string root_;
    sDriveInfo info_;
    mutable cFingerprint fingerprint_;
    uint64_t start_ = 0; // of a partition
    bool isWritable_ = false;
    cFile cached_;
    cFile uncached_; // not open where the system cannot read past its cache

    mutable std::mutex mutex_;
    cBlockDevice device_;
    uint64_t sequence_ = 0;
    uint64_t latestSequence_ = 0; // of all that were plugged in then
    mutable std::atomic<bool> isGone_ = false;
    // When it was used last; never, as long as the system has to be asked whether it is the same medium.
    mutable std::atomic<std::chrono::steady_clock::time_point> lastUse_{};
};

} // namespace tessaro::platform
