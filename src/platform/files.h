// Files and folders of the machine the program runs on.
//
// Paths and names are UTF-8 with '/', as the host has them. Failures are std::error_code values of the system
// category.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <system_error>
#include <vector>

namespace tessaro::platform {

// The error says that the device is no longer there, as opposed to "this place cannot be read".
bool IsGone(std::error_code error);

enum class eKind { Missing, File, Folder, Link, Device };

struct sFileInfo {
    eKind kind = eKind::Missing;
    uint64_t size = 0;
    int64_t modified = 0; // Unix times, UTC
    int64_t accessed = 0;
    int64_t created = 0; // 0 where the file system keeps none

    // The same values name the same object, whatever its path.
    uint64_t device = 0;
    uint64_t inode = 0;
};

struct sFileTimes {
    std::optional<int64_t> modified;
    std::optional<int64_t> accessed;
};

// What DOS and Windows keep beside the times.
constexpr uint32_t kDosHidden = 0x02;
constexpr uint32_t kDosSystem = 0x04;
constexpr uint32_t kDosArchive = 0x20;

// Adds to the end of a file, or makes it, for its owner's eyes only. Never through a link, and never to a
// device.
std::error_code AppendToFile(const std::string &path, std::span<const uint8_t> data);

// How much was read or written before the failure, if there was one.
struct sTransfer {
    size_t bytes = 0;
    std::error_code error;
};

// An open file or device; closes itself. One file may be read from several threads at once, for it has no
// position.
class cFile {
public:
    enum class eAccess { Read, ReadWrite };

    cFile() = default;
    // Takes over what the operating system has opened; nothing when it is negative.
    explicit cFile(int descriptor) : descriptor_(descriptor) {}
    cFile(cFile &&other) noexcept;
    cFile &operator=(cFile &&other) noexcept;
    ~cFile();

    // Opens what is there. Devices are opened here too, and folders, for reading.
    static cFile Open(const std::string &path, eAccess access, std::error_code &error);
    // Makes a file, or empties the one that is there. Never through a link, and never a device.
    static cFile Create(const std::string &path, std::error_code &error);
    // The same, but fails when anything is there.
    static cFile CreateNew(const std::string &path, std::error_code &error);

    bool IsOpen() const { return descriptor_ >= 0; }
    int Descriptor() const { return descriptor_; }

    // Short only at the end of the file or together with an error.
    sTransfer ReadAt(std::span<uint8_t> buffer, uint64_t offset) const;
    sTransfer WriteAt(std::span<const uint8_t> data, uint64_t offset);

    std::error_code Info(sFileInfo &info) const;
    std::error_code Resize(uint64_t size);
    // Finds room for these bytes of the file, which does not grow by it. Not every file system can.
    std::error_code Reserve(uint64_t offset, uint64_t length);
    std::error_code SetTimes(const sFileTimes &times);
    // The name begins with "user.".
    std::error_code SetExtendedAttribute(const std::string &name, std::span<const uint8_t> value);
    // Where the file system has them.
    void SetDosAttributes(uint32_t attributes);
    // Waits until the data is on the disk.
    std::error_code Sync();

    // Keeps the file to this object until it is closed; fails when another process, or another object here,
    // has it. Only those who ask for it are kept out.
    std::error_code TryLock();

    // From now on all who read this file read the other one, without knowing it. After a failure they still
    // read the old one.
    std::error_code ContinueWith(const cFile &other);

    // Some file systems tell of a failed write only here.
    std::error_code Close();

private:
    int descriptor_ = -1;
};

// What a path leads to; a link is followed. Missing also when it may not be asked.
sFileInfo InfoOf(const std::string &path);
// The same for the link itself.
sFileInfo InfoOfLink(const std::string &path);

struct sListedFile {
    std::string name;
    bool isHidden = false;
    sFileInfo info; // of what a link leads to; of the link itself when that is missing
};
// Everything in a folder but "." and "..", in no order. What was listed before a failure stays.
std::error_code ListFolder(const std::string &path, std::vector<sListedFile> &entries);

std::error_code CreateFolder(const std::string &path);
std::error_code RemoveFolder(const std::string &path);
std::error_code RemoveFile(const std::string &path);
// Takes the target's place in one step, so that everyone sees the old file or the new one, whole.
std::error_code Replace(const std::string &from, const std::string &to);

} // namespace tessaro::platform
