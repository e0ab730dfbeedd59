#include "platform/file_calls.h"

#include <cerrno>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace tessaro::platform {
namespace {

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

int MakeFile(int folder, const char *name)
{
    return openat(folder, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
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
