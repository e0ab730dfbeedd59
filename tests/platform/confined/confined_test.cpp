#include "platform/confined.h"

#include <gtest/gtest.h>

#include <fcntl.h>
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
    return std::vector<char>(1 << 20, 1).back() == 1 ? 0 : 3;
}

TEST(Confined, HasMemoryButNoFilesSocketsOrChildren)
{
    EXPECT_EXIT(syscall(SYS_exit_group, TryConfined()), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace tessaro::platform
