/*
 * Checks how a path is traced to the file system that holds it, and what follows from that: its
 * size, whether the person may write there, and which device gets the data in the end. Some tests
 * ask the real machine; others build a cMachine with a mount table of their own and pass its
 * Root() along with the path. The last two check the command that makes a folder the person's own:
 * its quoting, and when it is withheld.
 */
#include "platform/places.h"

#include "platform/drives/foundations.h"
#include "support/machine.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <unistd.h>

using namespace tessaro;
using namespace tessaro::platform;

TEST(Places, AreWhereFilesCanBeKept)
{
    const std::vector<sMountedPlace> places = MountedPlaces();
    const auto root = std::ranges::find(places, "/", &sMountedPlace::path);
    ASSERT_NE(root, places.end());
    EXPECT_GT(root->size, 0u);
    for (const sMountedPlace &place : places) {
        EXPECT_FALSE(place.path.starts_with("/proc") || place.path.starts_with("/sys")) << place.path;
        EXPECT_EQ(std::ranges::count(places, place.path, &sMountedPlace::path), 1) << place.path;
    }
}

TEST(Places, AreForbiddenWherePeopleMayNotWrite)
{
    constexpr uid_t kNobody = 65534;
    const auto look = [] {
        // Root may write nearly everywhere, so the question makes sense only for another user. The
        // switch happens in the child process, and exit code 2 tells a failed switch from a wrong
        // answer.
        if (geteuid() == 0 && seteuid(kNobody) != 0)
            _exit(2);
        // A path that does not exist yet must get the same answer as the existing folder above it.
        const bool isRight = FileSystemOf("/")->isForbidden && FileSystemOf("/not/there")->isForbidden &&
                             !FileSystemOf("/tmp")->isForbidden &&
                             !FileSystemOf("/tmp/not/there")->isForbidden;
        _exit(isRight ? 0 : 1);
    };
    EXPECT_EXIT(look(), testing::ExitedWithCode(0), "");
}

TEST(Places, KnowWhatFileSystemHoldsAPath)
{
    const auto system = FileSystemOf("/proc/not there");
    ASSERT_TRUE(system);
    EXPECT_EQ(system->type, "proc");
    EXPECT_EQ(system->mountPath, "/proc");

    const cTemporaryFolder folder;
    const auto own = FileSystemOf(folder / "not there");
    ASSERT_TRUE(own);
    EXPECT_GT(own->size, own->free);
}

TEST(Places, LieWhereAnOverlayWrites)
{
    cMachine machine;
    for (const char *folder : {"stick/changes", "run/up", "seen", "covered/up"})
        std::filesystem::create_directories(machine.Root() + '/' + folder);
    // The lines have the form of /proc/self/mountinfo: after the dash come the type, the source
    // and the options. An overlay keeps its changes in upperdir, so the mount that holds that
    // folder is the one looked for.
    machine.Mount("21 1 8:0 / / rw - ext4 /dev/sda rw\n"
                  "22 21 8:16 / /stick rw - ext4 /dev/sdb rw\n"
                  "23 21 0:41 / /run rw - tmpfs tmpfs rw\n"
                  "24 21 0:42 / /kept rw - overlay overlay rw,lowerdir=/seen,upperdir=/stick/changes\n"
                  "25 21 0:43 / /live rw - overlay overlay rw,lowerdir=/seen,upperdir=/run/up\n"
                  "26 21 0:44 / /hidden rw - overlay overlay rw,lowerdir=/seen,upperdir=/cow/upper\n"
                  "27 21 0:45 / /covered rw - overlay overlay rw,lowerdir=/seen,upperdir=/covered/up\n");
    const std::pair<std::string, std::string> cases[] = {
        {"/home", "/dev/sda"}, {"/kept", "/dev/sdb"}, {"/live", "tmpfs"}, {"/hidden", ""}, {"/covered", ""}};
    // For /kept the way leads over /stick/changes to the mount at /stick, so to /dev/sdb. /hidden
    // has no keeper because /cow/upper does not exist under the root, and /covered has none
    // because its upperdir lies below its own mount point and would lead back to itself.
    for (const auto &[path, source] : cases) {
        const std::optional<sMount> keeper = KeeperOf(machine.Root(), MountOf(machine.Root(), path));
        EXPECT_EQ(keeper ? keeper->source : "", source) << path;
    }
}

TEST(Places, TellTheSharesOfADesktopApart)
{
    cMachine machine;
    machine.Mount("21 1 8:0 / / rw - ext4 /dev/sda rw\n"
                  "22 21 0:41 / /run/me/gvfs rw - fuse.gvfsd-fuse gvfsd-fuse rw\n");
    const std::string photos = "/run/me/gvfs/smb-share:server=nas,share=photos";
    // A single mount carries all shares of the desktop, so the path is cut after the folder that
    // names the share. Two shares must also differ in device, although the table has just 0:41 for
    // both.
    const sMount share = MountOf(machine.Root(), photos + "/2024/new");
    EXPECT_EQ(share.path, photos);
    EXPECT_TRUE(share.IsOnNetwork());
    EXPECT_TRUE(share.MayBeOfWindows());
    EXPECT_FALSE(MountOf(machine.Root(), "/home").MayBeOfWindows());
    EXPECT_EQ(share.device, MountOf(machine.Root(), photos).device);
    EXPECT_NE(share.device, MountOf(machine.Root(), "/run/me/gvfs/smb-share:server=nas,share=music").device);
    EXPECT_EQ(MountOf(machine.Root(), "/run/me/gvfs").path, "/run/me/gvfs");
}

TEST(Places, CanBeMadeOwnByACommandWhateverTheirName)
{
    // For the shells of today, fish among them; and no key that breaks off the line reaches the terminal.
    const std::string command = CommandToMakeOwnFolder("/media/it's $HOME; `x`\\\x03\n");
    // The single quote and the backslash are put outside the quoted parts, as fish reads a
    // backslash even between single quotes. Control characters become octal: 3 turns into \003 and
    // the line break into \012. The empty pairs of quotes are left from closing and reopening, and
    // add nothing.
    EXPECT_TRUE(command.ends_with(R"( '/media/it'\''s $HOME; `x`'\\''$'\003'''$'\012''')")) << command;
}

TEST(Places, AreNotMadeOwnWhereAProgramOfThePersonCouldPutALinkInTheWay)
{
    constexpr uid_t kNobody = 65534;
    const auto look = [] {
        if (geteuid() == 0 && seteuid(kNobody) != 0)
            return 2;
        // Made after the switch of user, so that it belongs to the person, who could swap "of
        // root" for a link at any time. The empty command means a refusal.
        const cTemporaryFolder own;
        return CommandToMakeOwnFolder(own / "of root/new").empty() &&
                       !CommandToMakeOwnFolder("/mnt/new").empty()
                   ? 0
                   : 1;
    };
    // The result is returned first and _exit called outside, because _exit within the function
    // would skip the destructor of the temporary folder.
    EXPECT_EXIT(_exit(look()), testing::ExitedWithCode(0), "");
}
