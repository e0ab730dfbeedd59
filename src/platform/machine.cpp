#include "platform/machine.h"

#include "platform/program.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <charconv>
#include <chrono>
#include <ctime>
#include <iomanip>
#include <sstream>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sched.h>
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

struct sAccount {
    std::string name;
    gid_t group = 0;
    std::string home;
};

std::optional<sAccount> AccountOf(uid_t user)
{
    std::vector<char> texts(1 << 16);
    passwd entry = {};
    passwd *found = nullptr;
    if (getpwuid_r(user, &entry, texts.data(), texts.size(), &found) != 0 || found == nullptr)
        return std::nullopt;
    return sAccount{entry.pw_name, entry.pw_gid, entry.pw_dir};
}

std::optional<uid_t> UserIdIn(const char *variable)
{
    const std::string text = Environment(variable).value_or("");
    uid_t user = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), user);
    if (text.empty() || error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return user;
}

sPerson FindPerson()
{
    sPerson person;
    if (geteuid() == 0) {
        for (const char *variable : {"PKEXEC_UID", "SUDO_UID"}) {
            const std::optional<uid_t> user = UserIdIn(variable);
            const std::optional<sAccount> account = user ? AccountOf(*user) : std::nullopt;
            if (account && *user != 0)
                return {*user, account->group, account->home};
        }
    }
    const std::optional<sAccount> account = AccountOf(geteuid());
    return {geteuid(), getegid(), Environment("HOME").value_or(account ? account->home : "")};
}

// What a program needs to run for the person: their rights, and where their session is.
struct sSession {
    std::vector<std::string> environment;
    std::vector<gid_t> groups;
};

sSession SessionOf(const sPerson &person)
{
    sSession session;
    for (char **variable = environ; *variable != nullptr; ++variable)
        session.environment.emplace_back(*variable);
    if (person.userId == geteuid())
        return session;

    const auto set = [&](const std::string &name, const std::string &value) {
        std::erase_if(session.environment,
                      [&](const std::string &old) { return old.starts_with(name + "="); });
        if (!value.empty())
            session.environment.push_back(name + "=" + value);
    };
    const std::string name = AccountOf(person.userId).value_or(sAccount{}).name;
    const std::string runtime = "/run/user/" + std::to_string(person.userId);
    set("HOME", person.home);
    set("USER", name);
    set("LOGNAME", name);
    set("XDG_RUNTIME_DIR", runtime);
    set("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + runtime + "/bus");
    for (const char *ofRoot : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME"})
        set(ofRoot, "");

    int count = 256;
    session.groups.resize(static_cast<size_t>(count));
    if (getgrouplist(name.c_str(), person.groupId, session.groups.data(), &count) < 0)
        count = 0;
    session.groups.resize(static_cast<size_t>(count));
    return session;
}

std::vector<char *> PointersTo(std::vector<std::string> &texts)
{
    std::vector<char *> pointers;
    for (std::string &text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// Starts a program for the person and leaves it to itself. True when it runs.
bool StartForPerson(std::vector<std::string> arguments)
{
    const sPerson &person = Person();
    sSession session = SessionOf(person);
    const std::vector<char *> argumentPointers = PointersTo(arguments);
    const std::vector<char *> environmentPointers = PointersTo(session.environment);
    const bool isAnother = person.userId != geteuid();

    // Closes by itself when the program starts, and brings a byte when it does not.
    int failure[2];
    if (pipe2(failure, O_CLOEXEC) != 0)
        return false;

    // The program is a grandchild, so that the system and not this process waits for its end. Between fork
    // and exec nothing may take a lock: another thread may have held it.
    const pid_t child = fork();
    if (child == 0) {
        const pid_t grandchild = fork();
        if (grandchild > 0)
            _exit(0);
        if (grandchild == 0 &&
            (!isAnother || (setgroups(session.groups.size(), session.groups.data()) == 0 &&
                            setresgid(person.groupId, person.groupId, person.groupId) == 0 &&
                            setresuid(person.userId, person.userId, person.userId) == 0)))
            execvpe(argumentPointers[0], argumentPointers.data(), environmentPointers.data());
        [[maybe_unused]] const ssize_t written = write(failure[1], "!", 1);
        _exit(127);
    }
    close(failure[1]);
    char byte;
    ssize_t got = -1;
    if (child > 0) {
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
        }
        while ((got = read(failure[0], &byte, 1)) < 0 && errno == EINTR) {
        }
    }
    close(failure[0]);
    return got == 0;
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

const sPerson &Person()
{
    static const sPerson person = [] {
        sPerson found = FindPerson();
        while (found.home.ends_with('/'))
            found.home.pop_back();
        return found;
    }();
    return person;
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
    const bool isPath = pathOrAddress.starts_with('/') && access(pathOrAddress.c_str(), F_OK) == 0;
    return (isPath || IsAddress(pathOrAddress)) && StartForPerson({"xdg-open", pathOrAddress});
}

bool RunCommandLine(const std::string &commandLine)
{
    std::vector<std::string> words;
    std::istringstream line(commandLine);
    for (std::string word; line >> std::quoted(word, '"', /*escape=*/'\0');)
        words.push_back(word);
    return !words.empty() && std::ranges::count(commandLine, '"') % 2 == 0 &&
           StartForPerson(std::move(words));
}

} // namespace tessaro::platform
