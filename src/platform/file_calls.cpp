#include "platform/file_calls.h"

#include "platform/machine.h"

#include <cerrno>
#include <tuple>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

bool WorksForSomeoneElse() { return geteuid() == 0 && Person().userId != 0; }

eKind KindOf(mode_t mode)
{
    if (S_ISREG(mode))
        return eKind::File;
    if (S_ISDIR(mode))
        return eKind::Folder;
    return S_ISLNK(mode) ? eKind::Link : eKind::Device;
}

timespec TimeOrLeave(const std::optional<int64_t> &time)
{
    return time ? timespec{*time, 0} : timespec{0, UTIME_OMIT};
}

} // namespace

std::error_code LastError() { return SystemError(errno); }

std::error_code ErrorUnless(bool success) { return success ? std::error_code() : LastError(); }

void GiveToPerson(int descriptor)
{
    if (WorksForSomeoneElse())
        std::ignore = fchown(descriptor, Person().userId, Person().groupId);
}

void GiveLinkToPerson(int folder, const char *name)
{
    if (WorksForSomeoneElse())
        std::ignore = fchownat(folder, name, Person().userId, Person().groupId, AT_SYMLINK_NOFOLLOW);
}

int MakeFile(int folder, const char *name)
{
    const int made = openat(folder, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (made >= 0)
        GiveToPerson(made);
    return made;
}

bool Ask(int folder, const char *path, int flags, sFileInfo &info)
{
    struct statx status;
    if (statx(folder, path, flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0)
        return false;
    info.kind = KindOf(status.stx_mode);
    info.size = status.stx_size;
    info.modified = status.stx_mtime.tv_sec;
    info.accessed = status.stx_atime.tv_sec;
    info.created = (status.stx_mask & STATX_BTIME) != 0 ? status.stx_btime.tv_sec : 0;
    info.device = makedev(status.stx_dev_major, status.stx_dev_minor);
    info.inode = status.stx_ino;
    return true;
}

std::array<timespec, 2> TimesForSystem(const sFileTimes &times)
{
    return {TimeOrLeave(times.accessed), TimeOrLeave(times.modified)};
}

} // namespace tessaro::platform
