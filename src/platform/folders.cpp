#include "platform/folders.h"

#include "platform/file_calls.h"

#include <algorithm>
#include <memory>

#include <dirent.h>
#include <endian.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr const char *kNtfsCreationTime = "system.ntfs_crtime_be"; // only ntfs-3g has it

constexpr int kFolderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

std::error_code CheckName(const std::string &name)
{
    const bool isName = !name.empty() && name != "." && name != ".." && name.find('/') == name.npos &&
                        name.find('\0') == name.npos;
    return isName ? std::error_code() : std::make_error_code(std::errc::invalid_argument);
}

std::error_code CheckNames(const std::string &one, const std::string &other)
{
    const std::error_code error = CheckName(one);
    return error ? error : CheckName(other);
}

bool RenameToFreeName(int fromFolder, const char *from, int toFolder, const char *to)
{
    if (renameat2(fromFolder, from, toFolder, to, RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // The file system cannot refuse to replace by itself.
    sFileInfo info;
    if (Ask(toFolder, to, AT_SYMLINK_NOFOLLOW, info)) {
        errno = EEXIST;
        return false;
    }
    return renameat(fromFolder, from, toFolder, to) == 0;
}

// A file system whose disk was pulled out may have nothing to say about what it never wrote, but its folders
// cannot be synced any more.
int ErrorOfSync(int folder)
{
    if (syncfs(folder) != 0 || (fsync(folder) != 0 && errno != EINVAL && errno != ENOSYS))
        return errno;
    return 0;
}

// Between fork and exit nothing may take a lock. Nothing else of the program stays open.
[[noreturn]] void SyncAndTell(int folder, int pipe)
{
    const auto [lower, higher] = std::minmax({static_cast<unsigned>(folder), static_cast<unsigned>(pipe)});
    if (lower > 0)
        close_range(0, lower - 1, 0);
    if (higher > lower + 1)
        close_range(lower + 1, higher - 1, 0);
    close_range(higher + 1, ~0U, 0);
    const int error = ErrorOfSync(folder);
    [[maybe_unused]] const ssize_t written = write(pipe, &error, sizeof(error));
    _exit(0);
}

} // namespace

cFolder cFolder::Open(const std::string &path, std::error_code &error)
{
    cFolder folder(open(path.c_str(), kFolderFlags));
    error = ErrorUnless(folder.IsOpen());
    return folder;
}

bool cFolder::IsAt(const std::string &path) const
{
    sFileInfo own;
    const sFileInfo there = platform::InfoOf(path);
    return !file_.Info(own) && there.kind == eKind::Folder && there.device == own.device &&
           there.inode == own.inode;
}

cFolder cFolder::OpenFolder(const std::string &name, std::error_code &error) const
{
    error = CheckName(name);
    if (error)
        return {};
    cFolder folder(openat(file_.Descriptor(), name.c_str(), kFolderFlags | O_NOFOLLOW));
    error = ErrorUnless(folder.IsOpen());
    return folder;
}

cFolder cFolder::MakeFolder(const std::string &name, std::error_code &error) const
{
    error = CheckName(name);
    if (!error)
        error = ErrorUnless(mkdirat(file_.Descriptor(), name.c_str(), 0777) == 0);
    if (error)
        return {};
    return OpenFolder(name, error);
}

cFile cFolder::MakeFile(const std::string &name, std::error_code &error) const
{
    error = CheckName(name);
    if (error)
        return {};
    cFile file(platform::MakeFile(file_.Descriptor(), name.c_str()));
    error = ErrorUnless(file.IsOpen());
    return file;
}

std::error_code cFolder::MakeLink(const std::string &name, const std::string &target) const
{
    if (const std::error_code error = CheckName(name))
        return error;
    return ErrorUnless(symlinkat(target.c_str(), file_.Descriptor(), name.c_str()) == 0);
}

std::error_code cFolder::MakeHardLink(const std::string &name, const cFolder &folder,
                                      const std::string &existing) const
{
    if (const std::error_code error = CheckNames(name, existing))
        return error;
    return ErrorUnless(
        linkat(folder.file_.Descriptor(), existing.c_str(), file_.Descriptor(), name.c_str(), 0) == 0);
}

std::vector<std::string> cFolder::Names() const
{
    std::vector<std::string> names;
    // Opened once more, for the position in it belongs to the descriptor.
    const int again = openat(file_.Descriptor(), ".", kFolderFlags);
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(fdopendir(again), closedir);
    while (const dirent *entry = folder ? readdir(folder.get()) : nullptr)
        if (!CheckName(entry->d_name))
            names.emplace_back(entry->d_name);
    return names;
}

sFileInfo cFolder::InfoOf(const std::string &name) const
{
    sFileInfo info;
    if (!CheckName(name))
        Ask(file_.Descriptor(), name.c_str(), AT_SYMLINK_NOFOLLOW, info);
    return info;
}

std::error_code cFolder::SetTimesOf(const std::string &name, const sFileTimes &times) const
{
    if (const std::error_code error = CheckName(name))
        return error;
    return ErrorUnless(
        utimensat(file_.Descriptor(), name.c_str(), TimesForSystem(times).data(), AT_SYMLINK_NOFOLLOW) == 0);
}

std::error_code cFolder::Rename(const std::string &name, const cFolder &to, const std::string &newName) const
{
    if (const std::error_code error = CheckNames(name, newName))
        return error;
    return ErrorUnless(
        RenameToFreeName(file_.Descriptor(), name.c_str(), to.file_.Descriptor(), newName.c_str()));
}

std::error_code cFolder::Replace(const std::string &name, const std::string &replaced) const
{
    if (const std::error_code error = CheckNames(name, replaced))
        return error;
    return ErrorUnless(renameat(file_.Descriptor(), name.c_str(), file_.Descriptor(), replaced.c_str()) == 0);
}

std::error_code cFolder::RemoveFile(const std::string &name) const
{
    if (const std::error_code error = CheckName(name))
        return error;
    return ErrorUnless(unlinkat(file_.Descriptor(), name.c_str(), 0) == 0);
}

std::error_code cFolder::RemoveFolder(const std::string &name) const
{
    if (const std::error_code error = CheckName(name))
        return error;
    return ErrorUnless(unlinkat(file_.Descriptor(), name.c_str(), AT_REMOVEDIR) == 0);
}

void SetCreationTime(const cFile &file, int64_t time)
{
    constexpr int64_t kFrom1601To1970 = 11'644'473'600;
    const uint64_t bigEndian = htobe64(static_cast<uint64_t>(time + kFrom1601To1970) * 10'000'000);
    fsetxattr(file.Descriptor(), kNtfsCreationTime, &bigEndian, sizeof(bigEndian), 0);
}

bool HoldsNamedStreams(const cFile &file)
{
    return fgetxattr(file.Descriptor(), kNtfsCreationTime, nullptr, 0) > 0;
}

cFileSystemSync cFolder::SyncFileSystem() const
{
    // Nothing ends the call early, so a grandchild makes it, which can outlive the program.
    cFileSystemSync sync;
    int answer[2];
    if (pipe2(answer, O_CLOEXEC) != 0) {
        sync.result_ = SystemError(ErrorOfSync(file_.Descriptor()));
        return sync;
    }
    sync.answer_ = cFile(answer[0]);
    const cFile writing(answer[1]);
    const pid_t child = fork();
    if (child == 0) {
        if (fork() <= 0)
            SyncAndTell(file_.Descriptor(), answer[1]);
        _exit(0);
    }
    if (child < 0)
        sync.result_ = SystemError(ErrorOfSync(file_.Descriptor()));
    while (child > 0 && waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return sync;
}

std::optional<std::error_code> cFileSystemSync::WaitFor(std::chrono::milliseconds time)
{
    pollfd end{answer_.Descriptor(), POLLIN, 0};
    if (!result_ && poll(&end, 1, static_cast<int>(time.count())) > 0) {
        int error = EIO;
        if (read(answer_.Descriptor(), &error, sizeof(error)) != sizeof(error))
            error = EIO;
        result_ = SystemError(error);
    }
    return result_;
}

} // namespace tessaro::platform
