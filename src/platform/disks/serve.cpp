// This runs as root for whoever has got an administrator's leave, and for whatever else runs under their
// name. So all that is asked for is taken as hostile, and nothing is done that could change a disk or a file.

#include "platform/disks/serve.h"

#include "platform/disks/given_out.h"
#include "platform/disks/messages.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <tuple>

#include <fcntl.h>
#include <linux/loop.h>
#include <linux/major.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr int kQuestions = 0;   // the descriptor
constexpr int kMostAtOnce = 64; // questions that are being answered
constexpr uid_t kNobody = 65534;

std::atomic<int> g_answering = 0;

void CountWhatHasEnded(int)
{
    const int error = errno;
    while (waitpid(-1, nullptr, WNOHANG) > 0)
        --g_answering;
    errno = error;
}

// The commands that ask an ATA drive who it is, each as one kind of USB bridge wants it. The system lets
// nobody but an administrator send them, for others of the kind write.
constexpr struct sIdentityCommand {
    std::array<uint8_t, 16> bytes;
    uint8_t length;
    uint16_t answerLength;
} kIdentityCommands[] = {
    {{0x85, 0x08, 0x2E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC}, 16, 512},
    {{0xA1, 0x08, 0x2E, 0, 1, 0, 0, 0, 0, 0xEC}, 12, 512},
    {{0xF8, 0, 0x22, 0x10, 1, 0, 1, 0, 0, 0, 0xA0, 0xEC}, 12, 512},
    // A bridge with two ports: the drive at either, which of them has one, and the registers of either.
    {{0xDF, 0x10, 0, 2, 0, 0, 1, 0, 0, 0, 0xA0, 0xEC}, 12, 512},
    {{0xDF, 0x10, 0, 2, 0, 0, 1, 0, 0, 0, 0xB0, 0xEC}, 12, 512},
    {{0xDF, 0x10, 0, 0, 1, 0, 0x72, 0x0F, 0, 0, 0, 0xFD}, 12, 1},
    {{0xDF, 0x10, 0, 0, 16, 0, 0x80, 0, 0, 0, 0, 0xFD}, 12, 16},
    {{0xDF, 0x10, 0, 0, 16, 0, 0x90, 0, 0, 0, 0, 0xFD}, 12, 16},
    // The same in longer commands.
    {{0xDF, 0x10, 0, 2, 0, 0, 1, 0, 0, 0, 0xA0, 0xEC, 0x06, 0x7B}, 14, 512},
    {{0xDF, 0x10, 0, 2, 0, 0, 1, 0, 0, 0, 0xB0, 0xEC, 0x06, 0x7B}, 14, 512},
    {{0xDF, 0x10, 0, 0, 1, 0, 0x72, 0x0F, 0, 0, 0, 0xFD, 0x06, 0x7B}, 14, 1},
    {{0xDF, 0x10, 0, 0, 16, 0, 0x80, 0, 0, 0, 0, 0xFD, 0x06, 0x7B}, 14, 16},
    {{0xDF, 0x10, 0, 0, 16, 0, 0x90, 0, 0, 0, 0, 0xFD, 0x06, 0x7B}, 14, 16},
};

// IsDisksOwn has judged loop devices themselves. An unlocked volume hides the one below it, but not before
// cryptsetup has begun to encrypt it in place.
bool PassesOnToLoopDevice(int device, unsigned kind)
{
    loop_info64 info;
    return kind != LOOP_MAJOR && (ioctl(device, LOOP_GET_STATUS64, &info) == 0 || errno == ENXIO);
}

// Opens the disk or volume that has this number, and nothing else. Negative with errno.
int OpenDevice(dev_t device, int flags)
{
    std::error_code unknown;
    const std::string number = std::to_string(major(device)) + ':' + std::to_string(minor(device));
    std::string name = std::filesystem::read_symlink("/sys/dev/block/" + number, unknown).filename();
    std::ranges::replace(name, '!', '/'); // as the kernel writes a '/' in a name
    errno = ENODEV;
    const std::string path = "/dev/" + name;
    const int opened = name.empty() ? -1 : open(path.c_str(), O_RDONLY | O_NOFOLLOW | flags);
    if (opened < 0)
        return -1;
    struct stat status;
    const bool isIt = fstat(opened, &status) == 0 && S_ISBLK(status.st_mode) && status.st_rdev == device;
    // Asked of an open device, which stays what it is.
    if (isIt && IsDisksOwn(device) && !PassesOnToLoopDevice(opened, major(device)))
        return opened;
    close(opened);
    errno = isIt ? EACCES : ENODEV;
    return -1;
}

sDiskAnswer SendCommand(int disk, const sIdentityCommand &command)
{
    sDiskAnswer answer;
    const sScsiAnswer told =
        SendScsi(disk, {.command = std::span(command.bytes).first(command.length),
                        .fromDrive = std::span(answer.data).first(command.answerLength)});
    answer.error = told.error.value();
    answer.status = told.status;
    answer.senseLength = told.senseLength;
    answer.sense = told.sense;
    answer.length = static_cast<uint32_t>(told.transferred);
    return answer;
}

sDiskAnswer ReadPage(int disk, eNvmePage page)
{
    sDiskAnswer answer;
    const std::vector<uint8_t> bytes = ReadNvmePage(disk, page);
    answer.length = static_cast<uint32_t>(bytes.size());
    std::ranges::copy(bytes, answer.data.begin());
    return answer;
}

sDiskAnswer AnswerTo(const sDiskQuestion &question)
{
    const auto *command = std::ranges::find(kIdentityCommands, question.command, &sIdentityCommand::bytes);
    // An optical drive takes one of these commands for the order to blank the disc.
    const bool isRefused =
        command == std::end(kIdentityCommands) || major(question.device) == SCSI_CDROM_MAJOR;
    if (question.kind > sDiskQuestion::kReadNvmePage ||
        (question.kind == sDiskQuestion::kSendScsi && isRefused))
        return {.error = EPERM};
    const int disk =
        OpenDevice(question.device, question.kind == sDiskQuestion::kOpenPastCache ? O_DIRECT : 0);
    if (disk < 0)
        return {.error = errno};
    if (question.kind == sDiskQuestion::kSendScsi)
        return SendCommand(disk, *command);
    if (question.kind == sDiskQuestion::kReadNvmePage)
        return ReadPage(disk, question.page);
    return {.descriptor = disk};
}

// In a process of its own, for a disk that dies may never let go of it.
void AnswerAside(const sDiskQuestion &question)
{
    ++g_answering;
    const pid_t child = fork();
    if (child == 0) {
        const sDiskAnswer answer = AnswerTo(question);
        // The asker chose the socket. Whoever listens there must not take this for root's word.
        std::ignore = setresgid(kNobody, kNobody, kNobody);
        std::ignore = setresuid(kNobody, kNobody, kNobody);
        Send(question.descriptor, answer);
        _exit(0);
    }
    if (child < 0)
        --g_answering;
}

} // namespace

void ServeDisks()
{
    close_range(kQuestions + 1, ~0U, 0);
    clearenv();
    if (chdir("/") != 0 || prctl(PR_SET_DUMPABLE, 0) != 0) // which leaves no core file, either
        return;
    signal(SIGCHLD, CountWhatHasEnded);
    sigset_t none; // who started this may have held signals back
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    for (;;) {
        sDiskQuestion question;
        const ssize_t length = Receive(kQuestions, question);
        if (length <= 0 && question.descriptor < 0)
            return;
        if (length == sizeof(question) && question.descriptor >= 0 && g_answering < kMostAtOnce)
            AnswerAside(question);
        close(question.descriptor);
    }
}

} // namespace tessaro::platform
