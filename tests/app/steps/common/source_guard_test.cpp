#include "app/steps/common/source_guard.h"

#include "support/app/copy_stage.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

namespace tessaro {
namespace {

class SourceGuard : public CopyStage {};

// Its server takes no request. Only the administrator can mount, and no other program is to meet this one.
TEST_F(SourceGuard, RefusesAPlaceThatDoesNotAnswer)
{
    const int server = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    const std::string options = "fd=" + std::to_string(server) + ",rootmode=40000,user_id=0,group_id=0";
    if (server < 0 || unshare(CLONE_NEWNS) != 0 ||
        mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("dead", target.c_str(), "fuse", 0, options.c_str()) != 0)
        GTEST_SKIP() << "needs the right to mount";
    Run([&] {
        std::optional<bool> mayWrite;
        Post([&] { mayWrite = MayWriteTo(GetForm(), HostToWideText(target), files.GetRecord()); });
        Answer(u"cannot be saved in this place", u"O");
        WaitFor([&] { return mayWrite.has_value(); });
        EXPECT_EQ(mayWrite, false);
    });
    umount2(target.c_str(), MNT_DETACH);
    close(server);
}

} // namespace
} // namespace tessaro
