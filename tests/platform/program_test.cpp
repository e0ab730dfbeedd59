#include "platform/program.h"
#include "support/machine.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

namespace fs = std::filesystem;

// Each test runs in a process of its own, whose rights and environment it may change.
void ExpectInChild(bool (*test)()) { EXPECT_EXIT(_exit(test() ? 0 : 1), testing::ExitedWithCode(0), ""); }

TEST(Program, AsksForRightsOnlyWhenADriveIsClosedToThePerson)
{
    ExpectInChild([] {
        constexpr uid_t kNobody = 65534;
        if (geteuid() == 0 && seteuid(kNobody) != 0)
            return false;
        cMachine machine;
        cDrives drives(machine.Root());
        const bool withoutDrives = LacksRightsToDrives(drives);
        machine.Plug("pci0000:00/ata1/block/sda", "8:0", {{"diskseq", "1"}});
        const bool withOpenOne = LacksRightsToDrives(drives);
        fs::permissions(machine.Root() + "/dev/sda", fs::perms::none);
        return !withoutDrives && !withOpenOne && LacksRightsToDrives(drives);
    });
}

TEST(Program, RunsAgainThroughPkexecAndGoesOnWhenThatIsRefused)
{
    ExpectInChild([] {
        const cTemporaryFolder folder;
        const auto endsWith = [&](const std::string &last) {
            WriteContent(folder / "pkexec",
                         "#!/bin/sh\nprintf '%s|' \"$@\" >" + folder / "arguments" + '\n' + last + '\n');
            fs::permissions(folder / "pkexec", fs::perms::owner_all);
            return RunAgainWithRights();
        };
        setenv("PATH", folder.Path().c_str(), 1);
        setenv("DISPLAY", ":7", 1);
        setenv("XAUTHORITY", "/run/a key", 1);
        const bool isAsExpected = !RunAgainWithRights() && !endsWith("exit 126") && !endsWith("exit 127") &&
                                  endsWith("kill -9 $$") == 137 && endsWith("exit 0") == 0;
        unsetenv("DISPLAY");
        return isAsExpected && !RunAgainWithRights() &&
               ContentOf(folder / "arguments") ==
                   "/usr/bin/env|DISPLAY=:7|XAUTHORITY=/run/a key|" + ProgramPath() + '|';
    });
}

TEST(Program, LeavesTheDisplayToPkexecWhereARuleNamesIt)
{
    ExpectInChild([] {
        const cTemporaryFolder folder;
        WriteContent(folder / "pkexec", "#!/bin/sh\nexit $#\n");
        fs::permissions(folder / "pkexec", fs::perms::owner_all);
        setenv("PATH", folder.Path().c_str(), 1);
        setenv("DISPLAY", ":7", 1);
        WriteContent(folder / "other", "<annotate>" + ProgramPath() + "2</annotate>");
        WriteContent(folder / "own", "<annotate>" + ProgramPath() + "</annotate>");
        const bool isOtherPassedOver = RunAgainWithRights(folder / "other") == 4;
        WriteContent(folder / "pkexec", "#!/bin/sh\ntest \"$*\" = '" + ProgramPath() + "'\n");
        return isOtherPassedOver && RunAgainWithRights(folder / "own") == 0;
    });
}

} // namespace
} // namespace tessaro::platform
