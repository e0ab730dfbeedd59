#include "platform/drives.h"

#include "platform/drives/foundations.h"
#include "platform/drives/open_drive.h"
#include "platform/in_time.h"

#include <algorithm>
#include <filesystem>

#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace tessaro::platform {
namespace {

constexpr std::chrono::seconds kPatienceToOpen{12}; // it may have to spin up first
constexpr std::chrono::seconds kPatienceToCompare{3};

// Whether a drive that was unplugged has come back as this disk, which may be another one, and a dying one.
bool HasComeBackAs(const std::shared_ptr<cOpenDrive> &open, const cBlockDevice &disk)
{
    return open &&
           AskInTime(kPatienceToCompare, [open, disk] { return open->GoOnWith(disk); }).value_or(false);
}

// As if something were mounted from it.
sFoundations FoundationsOfDevice(const std::string &root, const std::string &devicePath)
{
    return FoundationsOf(
        DevicesBelow(root, {.device = "0:0", .path = {}, .type = {}, .source = devicePath, .options = {}}));
}

std::vector<std::string> WithRoot(const std::string &root, std::vector<std::string> paths)
{
    for (std::string &path : paths)
        path.insert(0, root);
    return paths;
}

} // namespace

sTransfer cDrive::WriteAt(std::span<const uint8_t>, uint64_t) { return {0, SystemError(EROFS)}; }

sScsiAnswer cDrive::SendScsi(const sScsiRequest &request) const
{
    return {.error = SystemError(request.toDrive.empty() ? ENOTTY : EROFS)};
}

std::vector<uint8_t> cDrive::ReadNvmePage(eNvmePage) const { return {}; }

std::shared_ptr<cDrive> cDrive::OpenForWriting(bool, eVolumes &volumes) const
{
    volumes = eVolumes::InUse;
    return nullptr;
}

std::shared_ptr<cDrive> OpenDrive(const std::string &path, std::error_code &error)
{
    struct stat status;
    if (stat(path.c_str(), &status) != 0) {
        error = LastError();
        return nullptr;
    }
    if (!S_ISBLK(status.st_mode) && !S_ISREG(status.st_mode)) {
        error = SystemError(ENOTBLK);
        return nullptr;
    }
    cBlockDevice device;
    if (S_ISBLK(status.st_mode))
        device = cBlockDevice::ByNumber("", std::to_string(major(status.st_rdev)) + ':' +
                                                std::to_string(minor(status.st_rdev)));
    return cOpenDrive::Open("", path, device, error);
}

struct cDrives::sNumbered {
    cBlockDevice device; // none when it was added
    uint64_t sequence = 0;
    sDriveInfo info;
    bool isThere = false;
    std::shared_ptr<cDrive> added;
    std::weak_ptr<cOpenDrive> open;
};

struct cDrives::sLettered {
    cBlockDevice device;
    uint64_t sequence = 0;
    bool isThere = false;
    sVolume volume;
};

cDrives::cDrives(std::string root) : root_(std::move(root)) {}

cDrives::~cDrives() = default;

// Marks the drives that are there, and numbers the new ones.
void cDrives::FindDrives()
{
    for (sNumbered &drive : drives_)
        drive.isThere = drive.added && !drive.added->IsGone();

    std::vector<cBlockDevice> unknown;
    for (const cBlockDevice &disk : cBlockDevice::Disks(root_)) {
        const auto known = std::ranges::find_if(drives_, [&](const sNumbered &drive) {
            return drive.device == disk && drive.sequence == disk.Sequence();
        });
        if (known == drives_.end())
            unknown.push_back(disk);
        else
            known->isThere = true;
    }
    for (const cBlockDevice &disk : unknown) {
        auto place = std::ranges::find_if(drives_, [&](const sNumbered &drive) {
            return !drive.isThere && HasComeBackAs(drive.open.lock(), disk);
        });
        if (place == drives_.end())
            place = drives_.emplace(place);
        place->device = disk;
        place->sequence = disk.Sequence();
        place->info = disk.Info();
        place->isThere = true;
    }
}

bool cDrives::CanList() const
{
    std::error_code error;
    const std::filesystem::directory_iterator disks(root_ + "/sys/block", error);
    return !error;
}

std::map<int, sDriveInfo> cDrives::List()
{
    const std::lock_guard lock(mutex_);
    FindDrives();
    std::map<int, sDriveInfo> list;
    for (int number = 0; const sNumbered &drive : drives_) {
        if (drive.isThere)
            list.emplace(number, drive.info);
        ++number;
    }
    return list;
}

std::shared_ptr<cDrive> cDrives::Open(int number, std::error_code &error)
{
    std::unique_lock lock(mutex_);
    FindDrives();
    error = SystemError(ENODEV);
    if (number < 0 || number >= std::ssize(drives_) || !drives_[static_cast<size_t>(number)].isThere)
        return nullptr;

    const auto index = static_cast<size_t>(number);
    const sNumbered drive = drives_[index];
    error.clear();
    if (drive.added)
        return drive.added;
    if (std::shared_ptr<cDrive> open = drive.open.lock(); open && !open->IsGone())
        return open;

    // Nobody else waits for a drive that hangs.
    lock.unlock();
    struct sOpened {
        std::shared_ptr<cOpenDrive> drive;
        std::error_code error;
    };
    const std::optional<sOpened> answer = AskInTime(kPatienceToOpen, [root = root_, drive] {
        sOpened opened{drive.open.lock(), {}};
        if (!opened.drive || !opened.drive->ComeBack())
            opened.drive = cOpenDrive::Open(root, root + drive.info.path, drive.device, opened.error);
        return opened;
    });
    lock.lock();
    if (!answer || !answer->drive) {
        error = answer ? answer->error : SystemError(ETIMEDOUT);
        return nullptr;
    }
    std::weak_ptr<cOpenDrive> &open = drives_[index].open;
    if (const std::shared_ptr<cOpenDrive> other = open.lock(); other && !other->IsGone())
        return other; // another thread was faster
    open = answer->drive;
    return answer->drive;
}

int cDrives::Add(std::shared_ptr<cDrive> drive)
{
    const std::lock_guard lock(mutex_);
    FindDrives(); // the machine's own come first
    sNumbered &added = drives_.emplace_back();
    added.info = drive->Info();
    added.added = std::move(drive);
    return static_cast<int>(drives_.size()) - 1;
}

// Marks the volumes that are mounted, and gives new ones their letters.
void cDrives::FindVolumes()
{
    for (auto &[letter, lettered] : volumes_)
        lettered.isThere = false;

    for (const sMount &mount : ReadMountTable(root_ + "/proc/self/mountinfo")) {
        const std::vector<cBlockDevice> devices = DevicesBelow(root_, mount);
        if (devices.empty() || !devices.front().IsOnDisk())
            continue;
        const cBlockDevice &device = devices.front();
        const uint64_t sequence = device.Sequence();
        const auto known = std::ranges::find_if(volumes_, [&](const auto &lettered) {
            return lettered.second.device == device && lettered.second.sequence == sequence;
        });
        if (known != volumes_.end()) {
            // Mounted in several places, it is shown at the first.
            if (!known->second.isThere)
                known->second.volume.mountPath = mount.path;
            known->second.isThere = true;
            continue;
        }
        char letter = mount.path == "/" ? 'C' : 'D';
        while (volumes_.contains(letter))
            ++letter;
        const sDriveInfo info = device.Info();
        if (letter <= 'Z')
            volumes_[letter] = {device, sequence, true, {root_ + info.path, mount.path, info.isRemovable}};
    }
}

std::map<char, sVolume> cDrives::Volumes()
{
    const std::lock_guard lock(mutex_);
    FindVolumes();
    std::map<char, sVolume> list;
    for (const auto &[letter, lettered] : volumes_)
        if (lettered.isThere)
            list.emplace(letter, lettered.volume);
    return list;
}

sPlaceOnDrives cDrives::PlaceOf(const std::string &path)
{
    const std::lock_guard lock(mutex_);
    FindDrives();
    FindVolumes();

    const sFoundations foundations = FoundationsOf(root_, MountOf(root_, path));
    sPlaceOnDrives place;
    place.ranges = RangesOf(foundations.devices);
    place.isUnknown = foundations.isUnknown || place.ranges.size() < foundations.devices.size();
    std::ranges::copy(RangesOf(foundations.composed), std::back_inserter(place.ranges));
    place.imageFiles = WithRoot(root_, foundations.imageFiles);
    for (const auto &[letter, lettered] : volumes_)
        if (lettered.isThere && (std::ranges::count(foundations.devices, lettered.device) != 0 ||
                                 std::ranges::count(foundations.composed, lettered.device) != 0))
            place.letters += letter;
    return place;
}

std::vector<sDriveRange> cDrives::PartsOf(const std::string &devicePath)
{
    const std::lock_guard lock(mutex_);
    FindDrives();
    return RangesOf(FoundationsOfDevice(root_, devicePath).devices);
}

std::vector<std::string> cDrives::ImageFilesOf(const std::string &devicePath) const
{
    return WithRoot(root_, FoundationsOfDevice(root_, devicePath).imageFiles);
}

std::vector<sDriveRange> cDrives::RangesOf(const std::vector<cBlockDevice> &devices) const
{
    std::vector<sDriveRange> ranges;
    for (const cBlockDevice &device : devices)
        for (int number = 0; const sNumbered &drive : drives_) {
            if (drive.isThere && drive.device && drive.device == device.Disk())
                ranges.push_back({number, device.Start(), device.Size()});
            ++number;
        }
    return ranges;
}

cDrives &MachineDrives()
{
    static cDrives drives;
    return drives;
}

} // namespace tessaro::platform
