#include "platform/folders.h"

#include "support/temporary_folder.h"

#include <gtest/gtest.h>

using namespace tessaro;
using namespace tessaro::platform;

TEST(Folders, LetNothingOut)
{
    const cTemporaryFolder folder;
    std::filesystem::create_directory(folder / "in");
    WriteContent(folder / "precious", "keep me");
    std::filesystem::create_symlink("..", folder / "in/link");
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
    EXPECT_TRUE(in.Rename("link", in, "../moved"));
    EXPECT_TRUE(in.Rename("../precious", in, "moved"));
    EXPECT_TRUE(in.Replace("../precious", "moved"));
    EXPECT_TRUE(in.MakeHardLink("moved", in, "../precious"));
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

TEST(Folders, StayTheSameWhereverTheyAreMoved)
{
    const cTemporaryFolder folder(FolderInMemory());
    std::error_code error;
    cFolder made = cFolder::Open(folder.Path(), error).MakeFolder("made", error);
    EXPECT_TRUE(made.IsAt(folder / "made"));
    std::filesystem::rename(folder / "made", folder / "moved");
    std::filesystem::create_directory(folder / "made");
    EXPECT_FALSE(made.IsAt(folder / "made"));

    cFile file = made.MakeFile("file", error);
    EXPECT_FALSE(file.Close());
    EXPECT_EQ(InfoOf(folder / "moved/file").kind, eKind::File);
    EXPECT_EQ(made.MakeFile("file", error).IsOpen(), false);
    EXPECT_EQ(error, std::errc::file_exists);
    EXPECT_FALSE(made.SyncFileSystem([] { return true; }));
}
