#include "platform/drives/open_drive.h"

#include "platform/disks/access.h"
#include "platform/drives/foundations.h"

#include <algorithm>

#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// Unmounts whatever is mounted from the disk.
eVolumes UnmountAllOf(const std::string &root, const cBlockDevice &disk)
{
    eVolumes result = eVolumes::None;
    std::vector<std::string> paths;
    for (const sMount &mount : ReadMountTable(root + "/proc/self/mountinfo")) {
        const std::vector<cBlockDevice> below = FoundationsOf(root, mount).devices;
        const auto here = std::ranges::count(below, disk, &cBlockDevice::Disk);
        if (here == 0)
            continue;
        if (mount.path == "/") // the kernel would make it read-only instead of refusing
            return eVolumes::InUse;
        paths.push_back(root + mount.path);
        if (here != std::ssize(below))
            result = eVolumes::OnSeveral;
        else if (result == eVolumes::None)
            result = eVolumes::Unmounted;
    }
    while (!paths.empty()) { // the last one may lie inside the ones before
        if (umount2(paths.back().c_str(), UMOUNT_NOFOLLOW) != 0)
            return eVolumes::InUse;
        paths.pop_back();
    }
    return result;
}

uint64_t LatestSequence(const std::string &root)
{
    uint64_t latest = 0;
    for (const cBlockDevice &disk : cBlockDevice::Disks(root))
        latest = std::max(latest, disk.Sequence());
    return latest;
}

} // namespace

sWriteCount CountWrites(const cDrive &drive, uint64_t start, uint64_t size)
{
    const auto *open = dynamic_cast<const cOpenDrive *>(&drive);
    return open ? open->CountWrites(start, size) : sWriteCount();
}

std::shared_ptr<cOpenDrive> cOpenDrive::Open(const std::string &root, const std::string &path,
                                             const cBlockDevice &device, std::error_code &error)
{
    std::shared_ptr<cOpenDrive> drive(new cOpenDrive);
    error = drive->OpenFiles(path, O_RDONLY);
    if (error)
        return nullptr;

    sFileInfo file;
    error = drive->cached_.Info(file);
    if (!error && file.size == 0)
        error = SystemError(ENOMEDIUM);
    if (error)
        return nullptr;

    drive->root_ = root;
    drive->device_ = device;
    if (device) {
        drive->sequence_ = device.Sequence();
        drive->latestSequence_ = LatestSequence(root);
        drive->start_ = device.Start();
        drive->info_ = device.Info();
    } else {
        drive->info_.isImage = true;
        drive->info_.model = path.substr(path.rfind('/') + 1);
    }
    drive->info_.path = path;
    drive->info_.size = file.size;
    return drive;
}

std::error_code cOpenDrive::OpenFiles(const std::string &path, int flags)
{
    cached_ = cFile(OpenWithHelp(path, flags));
    if (!cached_.IsOpen())
        return LastError();
    if (flags == O_RDONLY)
        uncached_ = cFile(OpenWithHelp(path, flags | O_DIRECT));
    return {};
}

bool cOpenDrive::ComeBack()
{
    if (!isGone_)
        return true;
    if (!Device())
        return GoOnWith({});
    return std::ranges::any_of(cBlockDevice::All(root_),
                               [this](const cBlockDevice &device) { return GoOnWith(device); });
}

// As far as the system tells, without reading from it.
bool cOpenDrive::LooksLike(const cBlockDevice &device) const
{
    const sDriveInfo info = device.Info();
    return info.size == info_.size && info.model == info_.model && info.serial == info_.serial &&
           device.Start() == start_;
}

bool cOpenDrive::GoOnWith(const cBlockDevice &device)
{
    std::unique_lock lock(mutex_);
    const bool isSame = device_ == device && (!device || device.Sequence() == sequence_);
    if (!isGone_ && device_ && device_.IsThere(sequence_))
        return isSame;
    // A drive that was there at the same time is another one, even if it is a copy.
    const bool isLater = device && device.Sequence() > latestSequence_;
    lock.unlock();

    if ((!isSame && !isLater) || (device && !LooksLike(device)))
        return false;
    cOpenDrive fresh;
    sFileInfo file;
    if (fresh.OpenFiles(device ? root_ + device.Info().path : info_.path, O_RDONLY) ||
        fresh.cached_.Info(file) || file.size != info_.size || !fingerprint_.Fits(fresh.cached_))
        return false;

    lock.lock();
    if (cached_.ContinueWith(fresh.cached_) ||
        (uncached_.IsOpen() && fresh.uncached_.IsOpen() && uncached_.ContinueWith(fresh.uncached_)))
        return false;
    device_ = device;
    sequence_ = device ? device.Sequence() : 0;
    latestSequence_ = LatestSequence(root_);
    isGone_ = false;
    return true;
}

// A card reader gives whatever card is in it, and no read fails when that is another one than before. Nobody
// exchanges a card between two reads that follow each other at once, unless the first of them fails.
bool cOpenDrive::IsStillThere() const
{
    constexpr std::chrono::milliseconds kPause{500};
    const auto now = std::chrono::steady_clock::now();
    const bool isToBeAsked = info_.isRemovable && now - lastUse_.exchange(now) > kPause;
    return !isGone_ && !(isToBeAsked && IsGoneAfter({}));
}

sTransfer cOpenDrive::ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const
{
    if (!IsStillThere())
        return {0, SystemError(ENODEV)};
    sTransfer read;
    if (cache == eCache::Bypass && uncached_.IsOpen())
        read = uncached_.ReadAt(buffer, offset);
    // Some file systems open a file for reading past the cache and refuse to do it.
    if (cache == eCache::Use || !uncached_.IsOpen() || read.error == std::errc::invalid_argument)
        read = cached_.ReadAt(buffer, offset);
    if (read.error) {
        // What the system reads ahead of a bad place would be bad, too, and cost its time.
        posix_fadvise(cached_.Descriptor(), 0, 0, POSIX_FADV_RANDOM);
        LookWhatFailed(read.error);
    }
    fingerprint_.Note(offset, buffer.first(read.bytes));
    return read;
}

sTransfer cOpenDrive::WriteAt(std::span<const uint8_t> data, uint64_t offset)
{
    if (!isWritable_)
        return cDrive::WriteAt(data, offset);
    if (!IsStillThere())
        return {0, SystemError(ENODEV)};
    sTransfer written = cached_.WriteAt(data, offset);
    if (written.error)
        LookWhatFailed(written.error);
    return written;
}

// A drive that was unplugged gives the same errors as one that cannot read a place.
void cOpenDrive::LookWhatFailed(std::error_code &error) const
{
    // The system may notice an exchange only some seconds later.
    lastUse_ = std::chrono::steady_clock::time_point();
    if (IsGoneAfter(error))
        error = SystemError(ENODEV);
}

bool cOpenDrive::IsGoneAfter(std::error_code error) const
{
    const std::lock_guard lock(mutex_);
    if (platform::IsGone(error) || (device_ && !device_.IsThere(sequence_)))
        isGone_ = true;
    return isGone_;
}

cBlockDevice cOpenDrive::Device() const
{
    const std::lock_guard lock(mutex_);
    return device_;
}

sScsiAnswer cOpenDrive::SendScsi(const sScsiRequest &request) const
{
    if (!request.toDrive.empty() && !isWritable_)
        return cDrive::SendScsi(request);
    if (!IsStillThere())
        return {.error = SystemError(ENODEV)};

    sScsiAnswer answer = SendScsiWithHelp(cached_.Descriptor(), request);
    if (answer.error)
        LookWhatFailed(answer.error);
    return answer;
}

std::vector<uint8_t> cOpenDrive::ReadNvmePage(eNvmePage page) const
{
    return ReadNvmePageWithHelp(cached_.Descriptor(), page);
}

std::shared_ptr<cDrive> cOpenDrive::OpenForWriting(bool unmount, eVolumes &volumes) const
{
    const cBlockDevice device = Device();
    volumes = device && unmount ? UnmountAllOf(root_, device.Disk()) : eVolumes::None;
    if (volumes == eVolumes::InUse)
        return nullptr;

    // O_EXCL keeps the kernel from mounting a device and its partitions, and fails when they are in use.
    std::shared_ptr<cOpenDrive> writer(new cOpenDrive);
    const std::string path = device ? root_ + device.Info().path : info_.path;
    if (writer->OpenFiles(path, O_RDWR | O_DSYNC | (device ? O_EXCL : 0))) {
        volumes = eVolumes::InUse;
        return nullptr;
    }
    writer->root_ = root_;
    writer->info_ = info_;
    writer->isWritable_ = true;
    writer->device_ = device;
    writer->sequence_ = device ? device.Sequence() : 0;
    return writer;
}

} // namespace tessaro::platform
