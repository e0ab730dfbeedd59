#include "platform/program.h"
#include "support/machine.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

namespace fs = std::filesystem;

const std::string kSources[] = {"/dev/sda"};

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
        const std::string drive = machine.Root() + "/dev/sda";
        const bool withOpenPath = LacksRightsTo(drive) || LacksRightsTo(drive + "1");
        fs::permissions(drive, fs::perms::none);
        return !withoutDrives && !withOpenOne && !withOpenPath && LacksRightsToDrives(drives) &&
               LacksRightsTo(drive);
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
            return RunAgainWithRights(kSources);
        };
        setenv("PATH", folder.Path().c_str(), 1);
        setenv("DISPLAY", ":7", 1);
        setenv("XAUTHORITY", "/run/a key", 1);
        const bool isAsExpected = !RunAgainWithRights(kSources) && !endsWith("exit 126") &&
                                  !endsWith("exit 127") && endsWith("kill -9 $$") == 137 &&
                                  endsWith("exit 0") == 0;
        unsetenv("DISPLAY");
        return isAsExpected && !RunAgainWithRights(kSources) &&
               ContentOf(folder / "arguments") ==
                   "/usr/bin/env|DISPLAY=:7|XAUTHORITY=/run/a key|" + ProgramPath() + "|/dev/sda|";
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
        const bool isOtherPassedOver = RunAgainWithRights(kSources, folder / "other") == 5;
        WriteContent(folder / "pkexec", "#!/bin/sh\ntest \"$*\" = '" + ProgramPath() + " /dev/sda'\n");
        return isOtherPassedOver && RunAgainWithRights(kSources, folder / "own") == 0;
    });
}

} // namespace
} // namespace tessaro::platform
