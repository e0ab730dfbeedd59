/*
 * Confines a process and tries from inside what must fail (files, sockets, children, executable
 * memory) and what must still work, turning the first surprise into an exit code.
 */
#include "platform/confined.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// The number of the first thing that is not as it should be.
long TryConfined()
{
    if (!ConfineSelf())
        return 1;
    if (open("/dev/null", O_RDONLY) >= 0 || socket(AF_UNIX, SOCK_STREAM, 0) >= 0 || fork() >= 0)
        return 2;
    if (mmap(nullptr, 4096, PROT_READ | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED)
        return 3;
    void *page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Taking rights away from a page works, but making it executable afterwards does not.
    if (mprotect(page, 4096, PROT_READ) != 0 || mprotect(page, 4096, PROT_READ | PROT_EXEC) == 0)
        return 4;
    return std::vector<char>(1 << 20, 1).back() == 1 ? 0 : 5;
}

TEST(Confined, HasMemoryForDataButNoFilesSocketsOrChildren)
{
    // EXPECT_EXIT uses a child process, so the confinement, which cannot be undone, spares the
    // test runner. The direct system call skips exit handlers.
    EXPECT_EXIT(syscall(SYS_exit_group, TryConfined()), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace tessaro::platform
