/*
 * Checks when the platform code says it lacks rights, and how it gives up root's rights for good.
 * The parts that change the user run in child processes and report through their exit code alone,
 * so the tests that follow keep their own user. Run by anyone but root, the first test checks less
 * and the second is skipped.
 */
#include "platform/program.h"

#include "platform/drives.h"
#include "platform/files.h"
#include "platform/machine.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr uid_t kNobody = 65534;

// Each test runs in a process of its own, whose rights and environment it may change.
void ExpectInChild(bool (*test)()) { EXPECT_EXIT(_exit(test() ? 0 : 1), testing::ExitedWithCode(0), ""); }

TEST(Program, AsksForRightsOnlyToDisksThatAreClosedToThePerson)
{
    ExpectInChild([] {
        const cTemporaryFolder folder;
        WriteContent(folder / "image", "");
        std::filesystem::permissions(folder / "image", std::filesystem::perms::none);
        // Root has to be asked before setuid, as the child cannot become root again to ask later.
        const bool asksRoot = geteuid() == 0 && LacksRightsToDrives();
        if (geteuid() == 0 && setuid(kNobody) != 0)
            return false;
        const auto drives = MachineDrives().List();
        const bool isClosed = std::ranges::any_of(
            drives, [](const auto &drive) { return access(drive.second.path.c_str(), R_OK) != 0; });
        return !asksRoot && !LacksRightsTo(folder / "image") && !LacksRightsTo("/dev/null") &&
               LacksRightsToDrives() == isClosed;
    });
}

TEST(Program, RunsForGoodAsWhoeverCalledSudoOrPkexec)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    for (const char *variable : {"SUDO_UID", "PKEXEC_UID"}) {
        setenv(variable, "65534", 1);
        // The child inherits the variable that its parent has just set, and the parent removes it
        // before the next one is tried alone.
        ExpectInChild([] {
            setenv("XDG_CONFIG_HOME", "/root/.config", 1);
            setenv("XAUTHORITY", "/root/.Xauthority", 1);
            LeaveRightsToHelper();
            return geteuid() == kNobody && getegid() == kNobody && setuid(0) != 0 && !LacksRightsToDrives() &&
                   Environment("HOME") == "/nonexistent" && !Environment("XDG_CONFIG_HOME") &&
                   !Environment("XAUTHORITY");
        });
        unsetenv(variable);
    }
    setenv("SUDO_UID", "4000000000", 1);
    // The number fits a 32-bit user id, so what fails is the search for such a user.
    EXPECT_EXIT(LeaveRightsToHelper(), testing::ExitedWithCode(1), "knows no user 4000000000");
    unsetenv("SUDO_UID");
}

} // namespace
} // namespace tessaro::platform
