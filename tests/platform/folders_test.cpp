/*
 * Checks that an open cFolder stays bound to the folder itself: names given to it cannot lead
 * outside, and it follows the folder when that is renamed. A taken name is refused by Rename and
 * given away only by Replace, also when the kernel does not help with the refusal. The tests
 * arrange and inspect the disk by ordinary paths, while the calls under test go through the open
 * folder.
 */
#include "platform/folders.h"

#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace tessaro;
using namespace tessaro::platform;

TEST(Folders, LetNothingOut)
{
    const cTemporaryFolder folder;
    std::filesystem::create_directory(folder / "in");
    WriteContent(folder / "precious", "keep me");
    std::filesystem::create_symlink("..", folder / "in/link");
    // This link leads to a name that is still free outside, so a MakeFile or MakeFolder that
    // followed it would leave "new" beside "in".
    std::filesystem::create_symlink("../new", folder / "in/dangling");

    std::error_code error;
    const cFolder in = cFolder::Open(folder / "in", error);
    for (const char *name : {"..", ".", "", "../precious", "link", "link/precious", "dangling"}) {
        EXPECT_FALSE(in.OpenFolder(name, error).IsOpen()) << name;
        EXPECT_FALSE(in.MakeFolder(name, error).IsOpen()) << name;
        EXPECT_FALSE(in.MakeFile(name, error).IsOpen()) << name;
        EXPECT_TRUE(error) << name;
    }
    EXPECT_TRUE(in.RemoveFile("../precious"));
    // Both names of a rename are held to the same rule: here the target leads out, in the next
    // line the source.
    EXPECT_TRUE(in.Rename("link", in, "../moved"));
    EXPECT_TRUE(in.Rename("../precious", in, "moved"));
    EXPECT_TRUE(in.Replace("../precious", "moved"));
    EXPECT_TRUE(in.MakeHardLink("moved", in, "../precious"));
    // Just "in" and "precious" may be there; anything made outside would raise the count, and a
    // lost "precious" would lower it.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 2);
}

TEST(Folders, GiveATakenNameOnlyToWhatReplacesIt)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "old", "old");
    WriteContent(folder / "new", "new");
    std::error_code error;
    const cFolder opened = cFolder::Open(folder.Path(), error);
    EXPECT_EQ(opened.Rename("new", opened, "old"), std::errc::file_exists);
    EXPECT_EQ(ContentOf(folder / "old"), "old");
    EXPECT_FALSE(opened.Replace("new", "old"));
    EXPECT_EQ(ContentOf(folder / "old"), "new");
    EXPECT_FALSE(opened.Rename("old", opened, "free"));
    EXPECT_EQ(ContentOf(folder / "free"), "new");
}

// Many file systems that run outside the kernel cannot refuse to replace a file by themselves.
TEST(Folders, GiveNoTakenNameWhereOnlyTheyCanRefuse)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "old", "old");
    WriteContent(folder / "new", "new");
    const auto renameWithoutHelp = [&] {
        // The filter loads the number of the system call. For renameat2 it goes on to the next
        // line and answers EINVAL, as a file system does that does not know the flag; for other
        // calls it skips that line and allows them.
        sock_filter refuseRenameat2[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog filter = {std::size(refuseRenameat2), refuseRenameat2};
        // Without privileges, a process may install a filter only after giving up the right to
        // gain new ones.
        if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
            prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0)
            return 2;
        std::error_code error;
        const cFolder opened = cFolder::Open(folder.Path(), error);
        const bool isRefused = opened.Rename("new", opened, "old") == std::errc::file_exists;
        // Exit code 1 means a wrong rename, 2 a filter that could not be set. The free name is
        // tried too, since refusing every rename would otherwise pass.
        return isRefused && !opened.Rename("new", opened, "free") ? 0 : 1;
    };
    // A filter cannot be taken off again, so it is set in the child process that EXPECT_EXIT
    // starts. The renames happen on disk, where the parent can check them afterwards.
    EXPECT_EXIT(_exit(renameWithoutHelp()), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ContentOf(folder / "old"), "old");
    EXPECT_EQ(ContentOf(folder / "free"), "new");
}

TEST(Folders, StayTheSameWhereverTheyAreMoved)
{
    const cTemporaryFolder folder(FolderInMemory());
    std::error_code error;
    // The folder opened first is a temporary that is gone after this line; "made" must work
    // without it.
    cFolder made = cFolder::Open(folder.Path(), error).MakeFolder("made", error);
    EXPECT_TRUE(made.IsAt(folder / "made"));
    std::filesystem::rename(folder / "made", folder / "moved");
    // Another folder now has the old name, so IsAt must compare the folders themselves; that the
    // path exists is not enough.
    std::filesystem::create_directory(folder / "made");
    EXPECT_FALSE(made.IsAt(folder / "made"));

    cFile file = made.MakeFile("file", error);
    EXPECT_FALSE(file.Close());
    EXPECT_EQ(InfoOf(folder / "moved/file").kind, eKind::File);
    EXPECT_EQ(made.MakeFile("file", error).IsOpen(), false);
    EXPECT_EQ(error, std::errc::file_exists);
    // The sync is waited for, a minute at most, and an empty error code means that it ended well.
    EXPECT_EQ(made.SyncFileSystem().WaitFor(std::chrono::minutes(1)), std::error_code());
}
