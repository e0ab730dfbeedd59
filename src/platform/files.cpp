#include "platform/files.h"

#include "platform/file_calls.h"
#include "platform/range_lock.h"

#include <algorithm>
#include <memory>
#include <utility>

#include <dirent.h>
#include <endian.h>
#include <fcntl.h>
#include <linux/msdos_fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// Opens the regular file that is there, not what a link in its place leads to.
int OpenRegular(const char *path, int flags)
{
    const int found = open(path, flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    struct stat status;
    if (found < 0 || (fstat(found, &status) == 0 && S_ISREG(status.st_mode)))
        return found;
    close(found);
    errno = EEXIST;
    return -1;
}

int EmptyFile(const char *path)
{
    const int found = OpenRegular(path, O_RDWR);
    if (found < 0 || ftruncate(found, 0) == 0)
        return found;
    const int error = errno;
    close(found);
    errno = error;
    return -1;
}

// A new name is on the disk only when its folder is. Not every file system can be asked for that.
void SyncFolderOf(const std::string &path)
{
    const size_t slash = path.rfind('/');
    const std::string folder = slash == std::string::npos ? "." : path.substr(0, slash + 1);
    const int descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return;
    fsync(descriptor);
    close(descriptor);
}

} // namespace

bool IsGone(std::error_code error)
{
    if (error.category() != std::system_category())
        return false;
    switch (error.value()) {
    case ENODEV:
    case ENXIO:
    case ENOMEDIUM:
    case ESHUTDOWN:
    case ESTALE:
    case ENOTCONN:
        return true;
    default:
        return false;
    }
}

cFile::cFile(cFile &&other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}

cFile &cFile::operator=(cFile &&other) noexcept
{
    if (this != &other) {
        Close();
        descriptor_ = std::exchange(other.descriptor_, -1);
    }
    return *this;
}

cFile::~cFile() { Close(); }

cFile cFile::Open(const std::string &path, eAccess access, std::error_code &error)
{
    cFile file(open(path.c_str(), (access == eAccess::Read ? O_RDONLY : O_RDWR) | O_CLOEXEC));
    error = ErrorUnless(file.IsOpen());
    return file;
}

cFile cFile::Create(const std::string &path, std::error_code &error)
{
    for (;;) {
        cFile file(MakeFile(AT_FDCWD, path.c_str()));
        if (!file.IsOpen() && errno == EEXIST) {
            file.descriptor_ = EmptyFile(path.c_str());
            if (!file.IsOpen() && errno == ENOENT)
                continue; // removed between the two
        }
        error = ErrorUnless(file.IsOpen());
        return file;
    }
}

cFile cFile::CreateNew(const std::string &path, std::error_code &error)
{
    cFile file(MakeFile(AT_FDCWD, path.c_str()));
    error = ErrorUnless(file.IsOpen());
    return file;
}

std::error_code AppendToFile(const std::string &path, std::span<const uint8_t> data)
{
    // Asking to make what is there already is refused to an administrator where everyone may write.
    cFile file(OpenRegular(path.c_str(), O_WRONLY | O_APPEND));
    if (!file.IsOpen() && errno == ENOENT)
        file = cFile(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    return file.IsOpen() ? file.WriteAt(data, 0).error : LastError(); // at the end, whatever the position
}

sTransfer cFile::ReadAt(std::span<uint8_t> buffer, uint64_t offset) const
{
    sTransfer done;
    while (done.bytes < buffer.size()) {
        const ssize_t count = pread(descriptor_, buffer.data() + done.bytes, buffer.size() - done.bytes,
                                    static_cast<off_t>(offset + done.bytes));
        if (count == 0)
            break;
        if (count > 0) {
            done.bytes += static_cast<size_t>(count);
        } else if (errno != EINTR) {
            done.error = LastError();
            break;
        }
    }
    return done;
}

sTransfer cFile::WriteAt(std::span<const uint8_t> data, uint64_t offset)
{
    sTransfer done;
    while (done.bytes < data.size()) {
        const ssize_t count = pwrite(descriptor_, data.data() + done.bytes, data.size() - done.bytes,
                                     static_cast<off_t>(offset + done.bytes));
        if (count > 0) {
            done.bytes += static_cast<size_t>(count);
        } else if (count == 0) {
            done.error = std::make_error_code(std::errc::no_space_on_device);
            break;
        } else if (errno != EINTR) {
            done.error = LastError();
            break;
        }
    }
    return done;
}

std::error_code cFile::Info(sFileInfo &info) const
{
    if (!Ask(descriptor_, "", AT_EMPTY_PATH, info))
        return LastError();
    if (info.kind == eKind::Device)
        info.size = static_cast<uint64_t>(std::max<off_t>(lseek(descriptor_, 0, SEEK_END), 0));
    return {};
}

std::error_code cFile::Resize(uint64_t size)
{
    return ErrorUnless(ftruncate(descriptor_, static_cast<off_t>(size)) == 0);
}

std::error_code cFile::Reserve(uint64_t offset, uint64_t length)
{
    return ErrorUnless(fallocate(descriptor_, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
                                 static_cast<off_t>(length)) == 0);
}

std::error_code cFile::SetTimes(const sFileTimes &times)
{
    return ErrorUnless(futimens(descriptor_, TimesForSystem(times).data()) == 0);
}

std::error_code cFile::SetExtendedAttribute(const std::string &name, std::span<const uint8_t> value)
{
    return ErrorUnless(fsetxattr(descriptor_, name.c_str(), value.data(), value.size(), 0) == 0);
}

void cFile::SetDosAttributes(uint32_t attributes)
{
    // Each file system of DOS and Windows has its own way. ntfs-3g would take the last for a stream's name.
    const uint32_t bigEndian = htobe32(attributes);
    if (ioctl(descriptor_, FAT_IOCTL_SET_ATTRIBUTES, &attributes) != 0 &&
        fsetxattr(descriptor_, "system.ntfs_attrib_be", &bigEndian, sizeof(bigEndian), 0) != 0)
        fsetxattr(descriptor_, "system.dos_attrib", &attributes, sizeof(attributes), 0);
}

std::error_code cFile::Sync() { return ErrorUnless(fsync(descriptor_) == 0); }

std::error_code cFile::TryLock() { return ErrorUnless(flock(descriptor_, LOCK_EX | LOCK_NB) == 0); }

std::error_code TryLockRange(const cFile &file, uint64_t offset, uint64_t length)
{
    if (length == 0) // which the system takes for all up to the end
        return {};
    struct flock range = {};
    range.l_type = F_WRLCK;
    range.l_whence = SEEK_SET;
    range.l_start = static_cast<off_t>(offset);
    range.l_len = length > INT64_MAX - offset ? 0 : static_cast<off_t>(length);
    return ErrorUnless(fcntl(file.Descriptor(), F_OFD_SETLK, &range) == 0);
}

std::error_code cFile::ContinueWith(const cFile &other)
{
    return ErrorUnless(dup3(other.descriptor_, descriptor_, O_CLOEXEC) >= 0);
}

std::error_code cFile::Close()
{
    const int descriptor = std::exchange(descriptor_, -1);
    return ErrorUnless(descriptor < 0 || close(descriptor) == 0);
}

sFileInfo InfoOf(const std::string &path)
{
    sFileInfo info;
    Ask(AT_FDCWD, path.c_str(), 0, info);
    return info;
}

sFileInfo InfoOfLink(const std::string &path)
{
    sFileInfo info;
    Ask(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, info);
    return info;
}

std::error_code ListFolder(const std::string &path, std::vector<sListedFile> &entries)
{
    entries.clear();
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(opendir(path.c_str()), closedir);
    if (!folder)
        return LastError();
    for (;;) {
        errno = 0;
        const dirent *entry = readdir(folder.get());
        if (entry == nullptr)
            return ErrorUnless(errno == 0);
        sListedFile listed{entry->d_name, entry->d_name[0] == '.', {}};
        if (listed.name == "." || listed.name == "..")
            continue;
        const int descriptor = dirfd(folder.get());
        // A folder or a link may lead into a network mount whose server is gone. Asking that server would
        // never end, so what the kernel remembers of it has to do.
        const int freshness = entry->d_type == DT_REG ? 0 : AT_STATX_DONT_SYNC;
        if (!Ask(descriptor, entry->d_name, AT_NO_AUTOMOUNT | freshness, listed.info) &&
            !Ask(descriptor, entry->d_name, AT_SYMLINK_NOFOLLOW, listed.info) && errno == ENOENT)
            continue; // removed while we looked
        entries.push_back(std::move(listed));
    }
}

std::error_code CreateFolder(const std::string &path) { return ErrorUnless(mkdir(path.c_str(), 0777) == 0); }

std::error_code RemoveFolder(const std::string &path) { return ErrorUnless(rmdir(path.c_str()) == 0); }

std::error_code RemoveFile(const std::string &path) { return ErrorUnless(unlink(path.c_str()) == 0); }

std::error_code Replace(const std::string &from, const std::string &to)
{
    if (rename(from.c_str(), to.c_str()) != 0)
        return LastError();
    SyncFolderOf(to);
    return {};
}

} // namespace tessaro::platform
