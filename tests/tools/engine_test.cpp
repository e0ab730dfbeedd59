/*
 * Runs the engine as a program of its own on disk images and checks its exit status and what it
 * prints. Each test writes an image to the file "disk" in its temporary folder, lets Run append
 * that path to a command, and looks through the output with Says. Some images are cut or patched
 * first, to bring about damage that the sample itself lacks.
 */
#include "support/array_images.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro {
namespace {

class Engine : public testing::Test {
protected:
    // The file is closed when the statement ends, so the engine finds all of it. A second call
    // replaces the first disk.
    void Write(cByteView bytes) { std::ofstream(folder / "disk", std::ios::binary) << bytes.Text(); }

    // On what was written. Answers the exit status, and keeps both outputs.
    int Run(const std::string &command)
    {
        // The exec lets pclose see the engine's own end: a crash by a signal answers -1, not a
        // status made up by a shell.
        FILE *pipe = popen(("exec '" ENGINE "' " + command + " '" + folder / "disk" + "' 2>&1").c_str(), "r");
        output.clear();
        for (int character = 0; (character = std::fgetc(pipe)) != EOF;)
            output += static_cast<char>(character);
        const int status = pclose(pipe);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    testing::AssertionResult Says(const std::string &text) const
    {
        // Carries the whole output along, which a failed expectation then prints.
        return testing::AssertionResult(output.find(text) != output.npos) << output;
    }

    cTemporaryFolder folder;
    std::string output;
};

TEST_F(Engine, RefusesAFileWithoutAWholeSector)
{
    Write(std::string_view("tiny"));
    for (const char *command : {"scan", "list", "tree"}) {
        EXPECT_EQ(Run(command), 1) << command;
        EXPECT_TRUE(Says("is shorter than a sector"));
    }
}

TEST_F(Engine, FailsToCopyADiskThatHasNoFileSystem)
{
    // One MiB of zeros: large enough to be read, but with nothing to find.
    Write(std::vector<uint8_t>(1 << 20));
    EXPECT_EQ(Run("copy --to '" + folder / "found'"), 1);
    EXPECT_TRUE(Says("no file system was found, so nothing was copied"));
}

TEST_F(Engine, LeavesFilesToWhoeverCallsSudo)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    Write(OpenImage("ext2")->Span());
    // The folder was made for its owner alone, and user 65534 has to get in and write there.
    std::filesystem::permissions(folder.Path(), std::filesystem::perms{0777});
    setenv("SUDO_UID", "65534", 1);
    EXPECT_EQ(Run("copy --to '" + folder / "found'"), 0) << output;
    // Root could write here, so the refusal shows that the caller's rights count.
    EXPECT_EQ(Run("copy --to /root/found"), 1);
    EXPECT_TRUE(Says("/root/found cannot be written, for you may not"));
    std::filesystem::permissions(folder / "disk", std::filesystem::perms{0600});
    EXPECT_EQ(Run("tree"), 1);
    EXPECT_TRUE(Says("disk cannot be opened, for you may not"));
    // Comes before the ASSERT, which may leave the test, so that later tests do not inherit it.
    unsetenv("SUDO_UID");
    struct stat found;
    ASSERT_EQ(stat((folder / "found/1").c_str(), &found), 0);
    EXPECT_EQ(found.st_uid, 65534U);
}

TEST_F(Engine, ShowsThePartitionTree)
{
    Write(OpenImage("gpt")->Span());
    EXPECT_EQ(Run("tree"), 0);
    // The first line break ties the match to the start of a line; two blanks of indent mark each
    // level down.
    EXPECT_TRUE(Says("\nfirst=0 sectors=8192 [unknown] table=MBR\n"
                     "  first=1 sectors=8191 GPT_OEM table=GPT\n"
                     "    first=2048 sectors=2048 GPT_Basic label=data\n"));
}

TEST_F(Engine, PrintsNoControlCharacterOfADisk)
{
    const auto disk = OpenImage("ext2");
    // The superblock starts at 1024 and holds the volume name 120 bytes in. The escape and the
    // line break must each come out as a blank.
    std::ranges::copy(std::string_view("a\x1B[2J\nlive"), disk->Span().begin() + 1024 + 120);
    Write(disk->Span());
    for (const char *command : {"list", "tree"}) {
        EXPECT_EQ(Run(command), 0) << command;
        EXPECT_TRUE(Says("label=a [2J live")) << command;
    }
}

TEST_F(Engine, AssemblesArraysAndBrokenOnesWhenAsked)
{
    const std::vector<cDiskWithSerial> disks = OpenMembers("intel-raid1", 3);
    // One half of a mirror alone: it is named as a member, but becomes an array only with
    // --degraded.
    Write(disks[1].Span());
    EXPECT_EQ(Run("tree --serial /dev/vdb"), 0);
    EXPECT_TRUE(Says(" member=1/2 level=RAID1 "));
    EXPECT_FALSE(Says("# array"));
    EXPECT_EQ(Run("list --degraded --serial /dev/vdb"), 0);
    EXPECT_TRUE(Says(" source=array RAID1 (2 drives) incomplete name=data\n"));
}

TEST_F(Engine, TellsWhichFilesOfAScanWereOverwritten)
{
    Write(OpenImage("fat12")->Span());
    EXPECT_EQ(Run("scan --hash"), 0);
    EXPECT_TRUE(Says("\toverwritten\n"));
    EXPECT_EQ(Run("list --hash"), 0);
    EXPECT_FALSE(Says("\toverwritten\n"));
}

TEST_F(Engine, HashesOnlyWhatReadsToItsEnd)
{
    const auto disk = OpenImage("fat16");
    // The data of files beyond the first eighth is now missing, while their entries may still be
    // listed.
    Write(disk->Span().first(disk->Span().size() / 8));
    EXPECT_EQ(Run("list --hash"), 0);
    for (const std::string &line : ListOfImage("fat16")) {
        if (!line.starts_with("live\tfile"))
            continue;
        // All of the line but its hash, with the tab before it.
        const std::string start = line.substr(0, line.rfind('\t') + 1);
        // A file that is listed must have its right hash or none; one that is not listed passes.
        EXPECT_TRUE(!Says(start) || Says(line + "\n") || Says(start + "unreadable\n")) << line;
    }
    // Makes sure that the cut hit at least one file, which the loop alone would not show.
    EXPECT_TRUE(Says("\tunreadable\n"));
}

TEST_F(Engine, HashesEmptyFilesWithoutOpeningThemAndDamagedEntriesNever)
{
    Write(OpenImage("iso-plain")->Span());
    EXPECT_EQ(Run("list --hash"), 0);
    // The size is 0, and the hash is that of no bytes.
    EXPECT_TRUE(Says("\tEMPTY1.TXT\t0\t1600000000\te3b0c44298fc1c14"));
    Write(OpenImage("udf-linux")->Span());
    EXPECT_EQ(Run("list --hash"), 0);
    // Has the size 0 as well, yet must not pass for an empty file.
    EXPECT_TRUE(Says("\tlink\t0\t\tunreadable\n"));
}

TEST_F(Engine, DoesNotHashWhatIsManyTimesLargerThanItsSource)
{
    // The first hole of sparse.bin grows to 128 MiB: in its last VCN, its two sizes and its run list.
    constexpr size_t kData = 421208;
    const auto disk = OpenImage("ntfs");
    // 0x8026 clusters of 4096 bytes make 0x8026000, so the last VCN is 0x8025. The listing below
    // shows the same size as 134373376.
    for (const auto &[at, value] : {std::pair(24u, 0x8025u), {40, 0x8026000}, {48, 0x8026000}})
        std::memcpy(&disk->Bytes()[kData + at], &value, sizeof value);
    disk->Bytes()[kData + 74] = 0x7F;
    // Leaves 7 MiB of source for a file of 128 MiB.
    Write(disk->Span().first(7 << 20));
    EXPECT_EQ(Run("list --hash"), 0);
    EXPECT_TRUE(Says("\tsparse.bin\t134373376\t1798267785\thuge\n"));
}

TEST_F(Engine, CopiesTheForkAndTheFinderInformationOfAnApfsFileBesideIt)
{
    Write(OpenImage("apfs")->Span());
    // Once through the file system and once by a scan, into "copy" and "copy--scan".
    for (const std::string way : {"", "--scan"}) {
        const std::string target = folder / ("copy" + way);
        EXPECT_EQ(Run("copy --workers apfs " + way + " --to '" + target + "'"), 0) << output;
        const std::string beside = ContentOf(target + "/1/Data/._forked");
        // The substr calls below would throw on a shorter file, so the test stops here.
        ASSERT_GT(beside.size(), 9000u) << way;
        // An AppleDouble header of 26 bytes and two entries of 12 come first, 50 in all; the fork
        // fills the last 9000 bytes.
        EXPECT_TRUE(beside.substr(50).starts_with("finder|000000|"));
        EXPECT_TRUE(beside.substr(beside.size() - 9000).starts_with("fork|000000|"));
        EXPECT_NE(beside.find("fork|000017|"), beside.npos);
    }
}

TEST_F(Engine, RefusesWorkersThatItDoesNotHaveAndCopiesToNowhere)
{
    Write(OpenImage("fat12")->Span());
    EXPECT_EQ(Run("scan --workers ntfs"), 0);
    // One unknown name spoils the whole list. Wrong arguments end with 2, failures at work with 1.
    EXPECT_EQ(Run("scan --workers ntfs,tape"), 2);
    EXPECT_TRUE(Says("there is no worker \"tape\""));
    EXPECT_EQ(Run("copy --to ''"), 2);
}

} // namespace
} // namespace tessaro
