// The machine's disks: which there are, what holds the file systems that are mounted, and how to read them.
//
// A drive has a number for as long as the program runs. The number of a drive that was unplugged goes to no
// other one. When the program still has it open and it comes back, it has its number again, and everyone who
// holds it reads on. An image file can be made a drive, too.

#pragma once

#include "platform/disks/commands.h"
#include "platform/files.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <system_error>
#include <vector>

namespace tessaro::platform {

// How a drive is connected, as far as the system can tell.
enum class eBus { Unknown, Scsi, Sata, FireWire, Fibre, Usb, Iscsi, Sas, Sd, Mmc, Virtual, Nvme };

// What the system knows of a drive without asking the drive.
struct sDriveInfo {
    std::string path{}; // of the device, or of the image file
    bool isImage = false;
    uint64_t size = 0; // in bytes
    uint32_t sectorSize = 512;
    uint32_t physicalSectorSize = 512;
    eBus bus = eBus::Unknown;
    std::string vendor{}; // without blanks around them; empty when there is none
    std::string model{};
    std::string revision{};
    std::string serial{};
    bool isRemovable = false; // the medium, not the drive
    uint16_t usbVendor = 0;   // of the bridge before the drive; 0 when there is none
    uint16_t usbProduct = 0;
};

// What became of the volumes of a drive that is to be written.
enum class eVolumes {
    Unmounted = 0,
    InUse = 1,     // so the drive may not be written
    None = 2,      // there were none
    OnSeveral = 3, // unmounted, and parts of them lie on other drives as well
};

// An open drive. It has no position, and any number of threads may use it at once.
class cDrive {
public:
    // Past the system's cache exactly the asked sectors are read. A dying disk needs that, and much at once
    // comes faster. The place and the memory have to be aligned to sectors.
    enum class eCache { Use, Bypass };

    virtual ~cDrive() = default;

    virtual const sDriveInfo &Info() const = 0;
    // Unplugged, or given up by the system.
    virtual bool IsGone() const { return false; }
    // Looks whether a drive that has gone is there again, be it under another name. Then everyone who holds
    // it reads on.
    virtual bool ComeBack() { return !IsGone(); }

    virtual sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const = 0;
    // Only for what OpenForWriting gave. What was written is on the disk when this returns.
    virtual sTransfer WriteAt(std::span<const uint8_t> data, uint64_t offset);

    // Commands that send data to the drive are refused unless it was opened for writing.
    virtual sScsiAnswer SendScsi(const sScsiRequest &request) const;
    // Empty when there is no such page or no answer.
    virtual std::vector<uint8_t> ReadNvmePage(eNvmePage page) const;

    // The same drive for writing. Nobody else can mount or change it while the answer lives; null when
    // someone uses it already. With `unmount` its volumes are unmounted first.
    virtual std::shared_ptr<cDrive> OpenForWriting(bool unmount, eVolumes &volumes) const;
};

// Any device or image file, by its path.
std::shared_ptr<cDrive> OpenDrive(const std::string &path, std::error_code &error);

// A mounted file system that stands on a real device.
struct sVolume {
    std::string device; // its path
    std::string mountPath;
    bool isRemovable = false;
};

// A part of a drive, in bytes.
struct sDriveRange {
    int drive;
    uint64_t start;
    uint64_t size;
    bool operator==(const sDriveRange &) const = default;
};

// Where the files of a folder really lie.
struct sPlaceOnDrives {
    std::string letters; // of the volumes
    // At least the parts that hold the file system, and all that it passes on its files to.
    std::vector<sDriveRange> ranges;
    std::vector<std::string> imageFiles; // that hold a file system on the way
    bool isUnknown = false;              // some of them may lie on any drive
};

class cBlockDevice;

class cDrives {
public:
    // Those of this machine. A test gives a folder that holds the "sys", "proc" and "dev" of another one.
    explicit cDrives(std::string root = "");
    ~cDrives();

    // Whether the system tells which drives it has. If not, only those that were added are listed.
    bool CanList() const;
    // The drives that are there now, by number.
    std::map<int, sDriveInfo> List();
    // One drive is open once, however often it is asked for.
    std::shared_ptr<cDrive> Open(int number, std::error_code &error);
    // Makes a drive of something that is not a disk of the machine; answers its number.
    int Add(std::shared_ptr<cDrive> drive);

    // The volumes that are mounted now, by letter: C for the root file system, the others from D on in the
    // order in which they were seen. A letter is never given to another volume.
    std::map<char, sVolume> Volumes();

    sPlaceOnDrives PlaceOf(const std::string &path);
    // Where a device really lies; nowhere, when the path leads to no device.
    std::vector<sDriveRange> PartsOf(const std::string &devicePath);
    // The files that hold the data of a device, when it is a loop device or is made of such.
    std::vector<std::string> ImageFilesOf(const std::string &devicePath) const;

private:
    struct sNumbered;
    struct sLettered;

    void FindDrives();
    void FindVolumes();
    std::vector<sDriveRange> RangesOf(const std::vector<cBlockDevice> &devices) const;

    const std::string root_;
    std::mutex mutex_;
    std::vector<sNumbered> drives_; // the index is the number
    std::map<char, sLettered> volumes_;
};

// The drives of the machine that the program runs on.
cDrives &MachineDrives();

} // namespace tessaro::platform
