#include "platform/child_program.h"

#include <cerrno>

#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// From the answer of a call that does not wait. When that moved nothing, waits for the next one.
std::optional<size_t> Moved(ssize_t answer, pollfd awaited, std::chrono::milliseconds patience)
{
    if (answer > 0)
        return size_t(answer);
    if (answer == 0 || (errno != EAGAIN && errno != EINTR))
        return std::nullopt;
    poll(&awaited, 1, int(patience.count()));
    return 0;
}

} // namespace

std::unique_ptr<cChildProgram> cChildProgram::Start(std::string path, std::string setting)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return nullptr;

    char *const arguments[] = {path.data(), nullptr};
    char *const environment[] = {setting.data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    pid_t child = 0;
    const bool runs = posix_spawn_file_actions_adddup2(&actions, ends[1], 0) == 0 &&
                      posix_spawn_file_actions_addclosefrom_np(&actions, 1) == 0 &&
                      posix_spawn(&child, path.c_str(), &actions, nullptr, arguments, environment) == 0;
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    if (runs)
        return std::make_unique<cChildProgram>(child, ends[0]);
    close(ends[0]);
    return nullptr;
}

cChildProgram::~cChildProgram()
{
    kill(id_, SIGKILL);
    close(socket_);
    while (waitpid(id_, nullptr, 0) < 0 && errno == EINTR) {
    }
}

std::optional<size_t> cChildProgram::Send(std::span<const uint8_t> bytes, std::chrono::milliseconds patience)
{
    return Moved(send(socket_, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL),
                 {socket_, POLLOUT, 0}, patience);
}

std::optional<size_t> cChildProgram::Receive(std::span<uint8_t> bytes, std::chrono::milliseconds patience)
{
    return Moved(recv(socket_, bytes.data(), bytes.size(), MSG_DONTWAIT), {socket_, POLLIN, 0}, patience);
}

} // namespace tessaro::platform
