#include "platform/machine.h"

#include "platform/program.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <ctime>
#include <iomanip>
#include <sstream>
#include <thread>
#include <vector>

#include <pwd.h>
#include <sched.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// The offsets of local time from 1970 to 2106, one for each 2^16 seconds (18 hours), filled as they are asked
// for. An entry is the offset + kKnown; kChanges stands where the offset changes on the way.
constexpr int kStretchBits = 16;
constexpr int32_t kKnown = 1 << 20;
constexpr int32_t kChanges = 1;
std::array<std::atomic<int32_t>, 1 << (32 - kStretchBits)> g_offsets;

int32_t AskUtcOffsetAt(int64_t unixTimeUtc)
{
    const time_t moment = unixTimeUtc;
    tm local = {};
    if (localtime_r(&moment, &local) == nullptr)
        return 0;
    return static_cast<int32_t>(local.tm_gmtoff);
}

// Whether a child goes on for so long, or has done its work before. It takes no lock.
bool GoesWell(pid_t child, std::chrono::milliseconds patience)
{
    constexpr useconds_t kStep = 10'000;
    const auto end = std::chrono::steady_clock::now() + patience;
    while (std::chrono::steady_clock::now() < end) {
        int result = 0;
        if (waitpid(child, &result, WNOHANG) == child)
            return result == 0;
        usleep(kStep);
    }
    return true;
}

// Starts a program and leaves it to itself. True when it runs, and does not fail at once.
bool Start(std::vector<std::string> words, std::chrono::milliseconds patience = {})
{
    std::vector<char *> pointers(words.size() + 1);
    std::ranges::transform(words, pointers.begin(), [](std::string &word) { return word.data(); });
    // The program is a grandchild, so that the system and not this process waits for its end. Between fork
    // and exit nothing may take a lock: another thread may have held it.
    const pid_t child = fork();
    pid_t program;
    if (child == 0)
        _exit(posix_spawnp(&program, pointers[0], nullptr, nullptr, pointers.data(), environ) != 0 ||
              !GoesWell(program, patience));
    int failure = 1;
    while (child > 0 && waitpid(child, &failure, 0) < 0 && errno == EINTR) {
    }
    return failure == 0;
}

bool IsAddress(std::string_view text)
{
    const auto startsWith = [&](std::string_view scheme) {
        return text.size() > scheme.size() &&
               std::equal(scheme.begin(), scheme.end(), text.begin(), [](char expected, char actual) {
                   return expected == (actual >= 'A' && actual <= 'Z' ? actual + ('a' - 'A') : actual);
               });
    };
    return startsWith("http://") || startsWith("https://") || startsWith("mailto:");
}

} // namespace

uint64_t MonotonicMicroseconds()
{
    const auto sinceStart = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::microseconds>(sinceStart).count());
}

int64_t UnixTimeNow() { return std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()); }

int32_t UtcOffsetAt(int64_t unixTimeUtc)
{
    if (unixTimeUtc < 0 || unixTimeUtc > UINT32_MAX)
        return AskUtcOffsetAt(unixTimeUtc);

    std::atomic<int32_t> &entry = g_offsets[static_cast<size_t>(unixTimeUtc >> kStretchBits)];
    int32_t known = entry.load(std::memory_order_relaxed);
    if (known == 0) {
        const int64_t first = unixTimeUtc >> kStretchBits << kStretchBits;
        const int32_t offset = AskUtcOffsetAt(first);
        known = AskUtcOffsetAt(first + (1 << kStretchBits) - 1) == offset ? offset + kKnown : kChanges;
        entry.store(known, std::memory_order_relaxed);
    }
    return known == kChanges ? AskUtcOffsetAt(unixTimeUtc) : known - kKnown;
}

int64_t LocalToUtc(int64_t localTime)
{
    constexpr int64_t kDay = 86400;
    const int64_t later = localTime - UtcOffsetAt(localTime + kDay);
    if (later + UtcOffsetAt(later) == localTime)
        return later;
    return localTime - UtcOffsetAt(localTime - kDay);
}

void ReadTimeZone()
{
    tzset();
    for (std::atomic<int32_t> &entry : g_offsets)
        entry.store(0, std::memory_order_relaxed);
}

std::string Language()
{
    for (const char *variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
        if (const std::optional<std::string> locale = Environment(variable)) {
            const std::string language = locale->substr(0, locale->find_first_of(".@"));
            return language == "C" || language == "POSIX" ? "" : language;
        }
    }
    return "";
}

int ProcessorCount()
{
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) == 0)
        return std::max(1, CPU_COUNT(&allowed));
    return std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
}

const std::string &HomeFolder()
{
    static const std::string home = [] {
        const passwd *account = getpwuid(geteuid());
        std::string found = Environment("HOME").value_or(account != nullptr ? account->pw_dir : "");
        while (found.ends_with('/'))
            found.pop_back();
        return found;
    }();
    return home;
}

std::optional<std::string> Environment(const char *name)
{
    const char *value = std::getenv(name);
    if (value == nullptr || *value == 0)
        return std::nullopt;
    return value;
}

bool OpenForPerson(const std::string &pathOrAddress)
{
    constexpr std::chrono::milliseconds kPatience{1000}; // some desktops let it run until the person is done
    const bool isPath = pathOrAddress.starts_with('/') && access(pathOrAddress.c_str(), F_OK) == 0;
    return (isPath || IsAddress(pathOrAddress)) && Start({"xdg-open", pathOrAddress}, kPatience);
}

bool RunCommandLine(const std::string &commandLine)
{
    std::vector<std::string> words;
    std::istringstream line(commandLine);
    for (std::string word; line >> std::quoted(word, '"', /*escape=*/'\0');)
        words.push_back(word);
    return !words.empty() && std::ranges::count(commandLine, '"') % 2 == 0 && Start(std::move(words));
}

} // namespace tessaro::platform
