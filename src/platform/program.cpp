#include "platform/program.h"

#include "platform/disks/access.h"
#include "platform/disks/given_out.h"
#include "platform/drives.h"
#include "platform/machine.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include <dlfcn.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// Who called sudo or pkexec; 0 when nobody did, or when that was root.
uid_t CallerBehindRoot()
{
    for (const char *variable : {"PKEXEC_UID", "SUDO_UID"}) {
        const uint64_t user = std::strtoull(Environment(variable).value_or("0").c_str(), nullptr, 10);
        if (geteuid() == 0 && user != 0)
            return static_cast<uid_t>(user);
    }
    return 0;
}

std::string DiskHelper() { return FindCompanion("libexec", "tessaro-disks"); }

} // namespace

std::string ProgramPath()
{
    std::error_code unknown;
    return std::filesystem::read_symlink("/proc/self/exe", unknown);
}

std::string FindCompanion(const std::string &installedIn, const std::string &name)
{
    const std::filesystem::path folder = std::filesystem::path(ProgramPath()).parent_path();
    if (folder.empty())
        return {};
    const std::filesystem::path installed = folder.parent_path() / installedIn / "tessaro" / name;
    std::error_code unknown;
    return std::filesystem::exists(installed, unknown) ? installed : folder / name;
}

uint64_t ProgramBase()
{
    Dl_info info{};
    dladdr(reinterpret_cast<void *>(&ProgramBase), &info);
    return reinterpret_cast<uintptr_t>(info.dli_fbase);
}

bool LacksRightsTo(const std::string &path)
{
    struct stat status;
    return !HasDiskHelper() && faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS) != 0 && errno == EACCES &&
           stat(path.c_str(), &status) == 0 && S_ISBLK(status.st_mode) && IsDisksOwn(status.st_rdev);
}

bool LacksRightsToDrives()
{
    return std::ranges::any_of(MachineDrives().List(),
                               [](const auto &drive) { return LacksRightsTo(drive.second.path); });
}

bool AskForRights()
{
    // Without a display there will be no window, either.
    return Environment("DISPLAY") && StartDiskHelper({"/usr/bin/pkexec", DiskHelper()});
}

void LeaveRightsToHelper()
{
    const uid_t user = CallerBehindRoot();
    if (user == 0)
        return;
    const passwd *caller = getpwuid(user);
    if (caller == nullptr) {
        std::fprintf(stderr, "Tessaro runs as whoever calls sudo, and the system knows no user %u.\n", user);
        std::exit(EXIT_FAILURE);
    }
    StartDiskHelper({DiskHelper()});
    if (initgroups(caller->pw_name, caller->pw_gid) != 0 ||
        setresgid(caller->pw_gid, caller->pw_gid, caller->pw_gid) != 0 ||
        setresuid(caller->pw_uid, caller->pw_uid, caller->pw_uid) != 0)
        std::abort(); // never go on as root

    const std::string runtime = "/run/user/" + std::to_string(caller->pw_uid);
    setenv("HOME", caller->pw_dir, 1);
    setenv("USER", caller->pw_name, 1);
    setenv("LOGNAME", caller->pw_name, 1);
    setenv("XDG_RUNTIME_DIR", runtime.c_str(), 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + runtime + "/bus").c_str(), 1);
    for (const char *ofRoot : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME"})
        unsetenv(ofRoot);
    if (access(Environment("XAUTHORITY").value_or("").c_str(), R_OK) != 0) // the key to root's display
        unsetenv("XAUTHORITY");
}

} // namespace tessaro::platform
