/*
 * Tries each request with the program's own rights first, and turns to the helper only when the
 * system refuses for lack of them. StartDiskHelper has to succeed once before that second way
 * exists; until then the first result stands. Each question travels with a fresh socket pair, so
 * threads share nothing but the helper's socket, and an answer cannot reach the wrong one.
 */
#include "platform/disks/access.h"

#include "platform/disks/messages.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <optional>

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

std::atomic<int> g_helper = -1; // its socket

// Blocks until the helper answers or the last copy of the far end is closed. Nothing comes back
// when there is no helper, no socket pair or no whole answer.
std::optional<sDiskAnswer> Ask(int helper, sDiskQuestion question)
{
    int ends[2];
    if (helper < 0 || socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
        return std::nullopt;
    question.descriptor = ends[1];
    Send(helper, question);
    // The helper now has its own copy. If this one stayed open, a helper that closes its copy
    // without answering would leave Receive waiting forever.
    close(ends[1]);
    sDiskAnswer answer;
    const ssize_t length = Receive(ends[0], answer);
    close(ends[0]);
    return length == sizeof(answer) ? std::optional(answer) : std::nullopt;
}

// The kernel's number for the device, which the helper can look up for itself; a descriptor's
// number means nothing in another process.
uint64_t NumberOf(int disk)
{
    struct stat status;
    return fstat(disk, &status) == 0 ? status.st_rdev : 0;
}

} // namespace

void KeepOthersOut() { prctl(PR_SET_DUMPABLE, 0); }

bool StartDiskHelper(std::vector<std::string> command)
{
    KeepOthersOut();
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
        return false;
    // One more than there are words, for the null pointer that ends the list: two words make three
    // pointers. They point into command, which must stay unchanged until the spawn.
    std::vector<char *> words(command.size() + 1);
    std::ranges::transform(command, words.begin(), [](std::string &word) { return word.data(); });
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The duplicate does not inherit close-on-exec, so descriptor 0 survives into the helper while
    // both originals close.
    posix_spawn_file_actions_adddup2(&actions, ends[1], 0);
    pid_t child = 0;
    const bool runs = posix_spawn(&child, words[0], &actions, nullptr, words.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    // An empty question names no disk, but even an error in reply proves that the helper runs.
    if (runs && Ask(ends[0], {})) {
        g_helper = ends[0]; // one that has ended stays open, for another thread may just be asking it
        return true;
    }
    close(ends[0]);
    // Comes after the close, which a helper still reading takes as the end; the other order could
    // wait forever.
    if (runs)
        waitpid(child, nullptr, 0);
    return false;
}

bool HasDiskHelper()
{
    // With no events asked for, poll reports only a hang-up or an error, so 0 means that the other
    // end is still open. It would also give 0 for a negative descriptor, hence the test before it.
    pollfd end{g_helper, 0, 0};
    return end.fd >= 0 && poll(&end, 1, 0) == 0;
}

int OpenWithHelp(const std::string &path, int flags)
{
    const int opened = open(path.c_str(), flags | O_CLOEXEC);
    struct stat status;
    // O_RDONLY is no bit of its own, so the access mode has to be masked out and compared.
    if (opened >= 0 || errno != EACCES || (flags & O_ACCMODE) != O_RDONLY ||
        stat(path.c_str(), &status) != 0 || !S_ISBLK(status.st_mode))
        return opened;
    const auto kind = (flags & O_DIRECT) != 0 ? sDiskQuestion::kOpenPastCache : sDiskQuestion::kOpen;
    const auto answer = Ask(g_helper, {.kind = kind, .device = status.st_rdev});
    errno = answer ? answer->error : EACCES;
    return answer ? answer->descriptor : -1;
}

sScsiAnswer SendScsiWithHelp(int disk, const sScsiRequest &request)
{
    sScsiAnswer told = SendScsi(disk, request);
    sDiskQuestion question{.kind = sDiskQuestion::kSendScsi, .device = NumberOf(disk)};
    if (told.error != std::errc::operation_not_permitted || request.command.size() > question.command.size())
        return told;
    std::ranges::copy(request.command, question.command.begin());
    const auto answer = Ask(g_helper, question);
    if (!answer)
        return told;
    told.error = {answer->error, std::system_category()};
    told.status = answer->status;
    told.sense = answer->sense;
    told.senseLength = answer->senseLength;
    // The caller's room sets the limit: of 512 bytes in the answer, a span of 36 takes 36.
    told.transferred = std::min<size_t>(answer->length, request.fromDrive.size());
    std::copy_n(answer->data.begin(), told.transferred, request.fromDrive.begin());
    return told;
}

std::vector<uint8_t> ReadNvmePageWithHelp(int disk, eNvmePage page)
{
    std::vector<uint8_t> bytes = ReadNvmePage(disk, page);
    if (!bytes.empty() || errno != EACCES)
        return bytes;
    if (const auto answer =
            Ask(g_helper, {.kind = sDiskQuestion::kReadNvmePage, .device = NumberOf(disk), .page = page}))
        bytes.assign(answer->data.begin(), answer->data.begin() + answer->length);
    return bytes;
}

} // namespace tessaro::platform
