/*
 * Checks, on real files in a temporary folder, how files are opened, written, listed, timed and
 * locked when something is in the way: links, taken names, pipes, a limit on size. Each test makes
 * its own cTemporaryFolder, sets the obstacles there, calls the platform code and then looks at
 * what lies on the disk. Calls that return an error code are true on failure, so EXPECT_FALSE
 * around such a call means that it worked, while around IsOpen() it means that the file was
 * refused.
 */
#include "platform/files.h"
#include "platform/folders.h"

#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace tessaro;
using namespace tessaro::platform;

namespace {

std::span<const uint8_t> BytesOf(std::string_view text)
{
    // The span only borrows the text, which must outlive it. A temporary string passed in lasts
    // until the end of the full expression, which is enough for a call that writes at once.
    return {reinterpret_cast<const uint8_t *>(text.data()), text.size()};
}

} // namespace

TEST(Files, NeverWriteThroughAPlantedLink)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "precious", "keep me");
    std::filesystem::create_symlink(folder / "precious", folder / "link");
    // Opening this link for creation would make "nowhere" if links were followed; the check for
    // eKind::Missing below would notice.
    std::filesystem::create_symlink(folder / "nowhere", folder / "dangling");

    std::error_code error;
    for (const char *name : {"link", "dangling"}) {
        EXPECT_FALSE(cFile::Create(folder / name, error).IsOpen());
        EXPECT_TRUE(error);
        EXPECT_FALSE(cFile::CreateNew(folder / name, error).IsOpen());
    }
    EXPECT_EQ(ContentOf(folder / "precious"), "keep me");
    EXPECT_EQ(InfoOf(folder / "nowhere").kind, eKind::Missing);

    // A device that anyone may write to is refused as well, so permissions are not what stops it.
    EXPECT_FALSE(cFile::Create("/dev/null", error).IsOpen());
}

TEST(Files, CreateReplacesAndCreateNewRefuses)
{
    const cTemporaryFolder folder;
    // The old text is the longer one, so that any rest of it would show if Create did not empty
    // the file.
    WriteContent(folder / "file", "a longer text than the new one");
    std::error_code error;
    EXPECT_FALSE(cFile::CreateNew(folder / "file", error).IsOpen());
    EXPECT_EQ(error, std::errc::file_exists);

    cFile file = cFile::Create(folder / "file", error);
    // Writing three bytes at offset 2 of an emptied file leaves two zero bytes in front, five in
    // all. Reading from offset 1 therefore yields four of the ten bytes asked for, and reaching
    // the end is no error.
    EXPECT_EQ(file.WriteAt(BytesOf("new"), 2).bytes, 3u);
    uint8_t buffer[10] = {};
    const sTransfer read = file.ReadAt(buffer, 1);
    EXPECT_EQ(read.bytes, 4u);
    EXPECT_FALSE(read.error);
    EXPECT_FALSE(file.Close());
    EXPECT_EQ(ContentOf(folder / "file"), std::string("\0\0new", 5));
}

TEST(Files, AppendsOnlyToWhatIsAFileItself)
{
    const cTemporaryFolder folder;
    const auto append = [&](const char *name) { return AppendToFile(folder / name, BytesOf("line;")); };
    EXPECT_FALSE(append("record"));
    EXPECT_FALSE(append("record"));
    EXPECT_EQ(ContentOf(folder / "record"), "line;line;");
    EXPECT_EQ(std::filesystem::status(folder / "record").permissions(), std::filesystem::perms(0600));

    std::filesystem::create_symlink("record", folder / "link");
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    EXPECT_TRUE(append("link"));
    // Opening a pipe for writing normally waits for a reader, and there is none here: an append
    // that waited would hang the test.
    EXPECT_TRUE(append("pipe"));
    EXPECT_EQ(ContentOf(folder / "record"), "line;line;");
}

TEST(Files, ListsWhatLinksLeadTo)
{
    const cTemporaryFolder folder;
    EXPECT_FALSE(CreateFolder(folder / "sub"));
    EXPECT_EQ(CreateFolder(folder / "sub"), std::errc::file_exists);
    WriteContent(folder / ".hidden", "12345");
    std::filesystem::create_symlink("sub", folder / "to folder");
    std::filesystem::create_symlink("nowhere", folder / "dangling");
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);

    std::vector<sListedFile> entries;
    ASSERT_FALSE(ListFolder(folder.Path(), entries));
    // A folder is listed in no particular order; sorting by name lets the checks below count on
    // entries[0] being ".hidden" and entries[1] "dangling".
    std::ranges::sort(entries, {}, &sListedFile::name);
    std::vector<std::pair<std::string, eKind>> kinds;
    for (const sListedFile &entry : entries)
        kinds.emplace_back(entry.name, entry.info.kind);
    // A link is listed as the kind it leads to, and stays a Link only when it leads nowhere.
    EXPECT_EQ(kinds, (std::vector<std::pair<std::string, eKind>>{{".hidden", eKind::File},
                                                                 {"dangling", eKind::Link},
                                                                 {"pipe", eKind::Device},
                                                                 {"sub", eKind::Folder},
                                                                 {"to folder", eKind::Folder}}));
    EXPECT_TRUE(entries[0].isHidden);
    EXPECT_EQ(entries[0].info.size, 5u);
    EXPECT_FALSE(entries[1].isHidden);
    EXPECT_EQ(ListFolder(folder / "nowhere", entries), std::errc::no_such_file_or_directory);
}

TEST(Files, SetsOnlyTheTimesThatAreGiven)
{
    const cTemporaryFolder folder;
    std::error_code error;
    cFile file = cFile::Create(folder / "file", error);
    EXPECT_FALSE(file.SetTimes({.modified = 1000000000, .accessed = 1100000000}));
    // Five seconds before 1970 is a valid time, so a negative number must not pass for "not
    // given". The access time is left out here and must keep its value from the call above.
    EXPECT_FALSE(file.SetTimes({.modified = -5, .accessed = {}}));
    const sFileInfo info = InfoOf(folder / "file");
    EXPECT_EQ(info.modified, -5);
    EXPECT_EQ(info.accessed, 1100000000);
}

TEST(Files, LocksHoldBetweenFilesOfOneProcess)
{
    const cTemporaryFolder folder;
    std::error_code error;
    cFile first = cFile::Create(folder / "file", error);
    // The file is opened a second time on purpose: the lock has to belong to the open file, not to
    // the process, or the second TryLock would succeed.
    cFile second = cFile::Open(folder / "file", cFile::eAccess::Read, error);
    EXPECT_FALSE(first.TryLock());
    EXPECT_EQ(second.TryLock(), std::errc::resource_unavailable_try_again);
    // Closing another file on the same name does not let go of it.
    cFile::Open(folder / "file", cFile::eAccess::Read, error).Close();
    EXPECT_TRUE(second.TryLock());
    first.Close();
    EXPECT_FALSE(second.TryLock());
}

TEST(Files, TellsHowMuchWasWrittenWhenTheDiskIsFull)
{
    const cTemporaryFolder folder;
    std::error_code error;
    cFile file = cFile::Create(folder / "file", error);

    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // A limit on file size stands in for a full disk. Only the soft limit is lowered, since a
    // process without privileges could not raise the hard one again.
    const rlimit small = {1000, before.rlim_max};
    // By default this signal ends the process when a write passes the limit; ignored, it leaves
    // the write to fail with an error.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    // Bytes 800 to 999 fit below the limit of 1000, so 200 of the 600 are written, and both the
    // count and the error must come back.
    const sTransfer written = file.WriteAt(BytesOf(std::string(600, 'x')), 800);
    // The limit holds for the whole process, so it is lifted before any check can print or write a
    // report.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);

    EXPECT_EQ(written.bytes, 200u);
    EXPECT_TRUE(written.error);
}
