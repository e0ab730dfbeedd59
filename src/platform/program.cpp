#include "platform/program.h"

#include "platform/machine.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include <dlfcn.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

bool RuleNames(const std::string &rule, const std::string &program)
{
    std::string text;
    std::getline(std::ifstream(rule), text, '\0');
    return text.find('>' + program + '<') != std::string::npos;
}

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

bool LacksRightsToDrives(cDrives &drives)
{
    return geteuid() != 0 && std::ranges::any_of(drives.List(), [&](const auto &drive) {
               std::error_code error;
               return !drives.Open(drive.first, error) &&
                      (error == std::errc::permission_denied || error == std::errc::operation_not_permitted);
           });
}

bool LacksRightsTo(const std::string &path)
{
    return geteuid() != 0 && faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS) != 0 && errno == EACCES;
}

std::optional<int> RunAgainWithRights(std::span<const std::string> arguments, const std::string &rule)
{
    const std::optional<std::string> display = Environment("DISPLAY");
    const std::string program = ProgramPath();
    if (!display || program.empty() ||
        program.find('=') != std::string::npos) // env would take it for a variable
        return std::nullopt;

    // pkexec passes on where the display is and what opens it only to a program that has a rule.
    std::vector<std::string> words = {"pkexec", program};
    if (!RuleNames(rule, program)) {
        const std::string key = Environment("XAUTHORITY").value_or(Person().home + "/.Xauthority");
        words.insert(words.begin() + 1, {"/usr/bin/env", "DISPLAY=" + *display, "XAUTHORITY=" + key});
    }
    words.insert(words.end(), arguments.begin(), arguments.end());
    std::vector<char *> pointers(words.size() + 1);
    std::ranges::transform(words, pointers.begin(), [](std::string &word) { return word.data(); });
    pid_t child = 0;
    if (posix_spawnp(&child, pointers[0], nullptr, nullptr, pointers.data(), environ) != 0)
        return std::nullopt;
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    if (WIFSIGNALED(status))
        return 128 + WTERMSIG(status);

    constexpr int kNoDisplay = 1;
    constexpr int kDismissed = 126;
    constexpr int kRefused = 127;
    const int code = WEXITSTATUS(status);
    return code == kNoDisplay || code == kDismissed || code == kRefused ? std::nullopt : std::optional(code);
}

} // namespace tessaro::platform
