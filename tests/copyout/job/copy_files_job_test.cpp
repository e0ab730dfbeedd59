/*
 * Runs copy jobs with a scripted owner and checks what reached the real file system and what the
 * owner was told. The owner's callbacks are the place where a test interferes: it pauses, skips,
 * holds, redirects or breaks the target while the job is at a known file. Tests that call Copy()
 * look at the result once it returns, while those that call Begin() wait for signals from the
 * running job. The later tests make the target or the source fail, by a limit of the process, a
 * renamed folder, a source that is gone or an unmounted disk.
 */
#include "copyout/copy_fixture.h"
#include "io/images/open_source.h"

#include "copyout/job/tree_copy.h"
#include "copyout/target/copy_data.h"
#include "platform/folders.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>

#include <sys/mount.h>
#include <sys/resource.h>
#include <unistd.h>

namespace tessaro {
namespace {

using cFound = std::map<std::string, std::string>;
using cResults = cScriptedOwner::cResults;

class CopyFilesJob : public cCopyTest {
protected:
    // A file of several pieces, so that it can be steered on its way.
    void AddLongFile(std::u16string_view path) { files.Add(path, std::string(3 * cDataCopier::kPiece, 'x')); }
};

// Steered from another thread; the thread sanitizer watches.
class ThreadsCopyFilesJob : public CopyFilesJob {};

// A pause, a question and a hold last as long as the person likes; a stop ends each of them at once.
TEST_F(ThreadsCopyFilesJob, WakesFromEveryWaitWhenItIsStopped)
{
    // The target already holds an "a", so the job has to ask about it. The third step below does
    // nothing and relies on that question as its wait.
    files.Add(u"a", "new");
    files.Add(u"b", "new");
    std::filesystem::create_directory(folder / "target");
    WriteContent(folder / "target/a", "old");

    // Nobody signals never, so the question and the hold would last for good if the stop did not
    // end them.
    cSignal never, isWaiting;
    owner.onPaused = [&] { isWaiting.Signal(); };
    owner.onOverwrite = [&](auto) {
        isWaiting.Signal();
        never.Wait();
        return sOverwriteAnswer{eConflictAnswer::Replace, true};
    };
    owner.onHold = [&](auto &) {
        isWaiting.Signal();
        never.Wait();
        return eHoldAnswer::GoOn;
    };
    const std::function<void()> steps[] = {
        [&] { job.Control().Pause(); },
        [&] { job.Control().HoldBeforeNext(); },
        [] {},
    };
    for (const auto &step : steps) {
        owner.onStarted = [&](auto) { step(); };
        Begin();
        // The long limit only keeps a broken test from hanging. The stop is sent once the job is
        // known to wait, and from then on one second must be enough.
        EXPECT_TRUE(isWaiting.WaitFor(std::chrono::seconds(60)));
        job.Stop();
        EXPECT_TRUE(owner.finished.WaitFor(std::chrono::seconds(1)));
        EXPECT_EQ(Found(), (cFound{{"a", "old"}}));
    }
}

TEST_F(ThreadsCopyFilesJob, StandsStillUntilItIsResumed)
{
    // Three pieces leave something to copy after the first report, which is where the pause
    // begins.
    AddLongFile(u"long");
    std::atomic<int> reports = 0;
    cSignal isPaused;
    owner.onProgress = [&](double) {
        // Only the first report pauses, or the resumed job would stand still again at the next
        // one.
        if (++reports == 1)
            job.Control().Pause();
    };
    owner.onPaused = [&] { isPaused.Signal(); };
    Begin();
    EXPECT_TRUE(isPaused.WaitFor(std::chrono::seconds(60)));
    EXPECT_FALSE(owner.finished.WaitFor(std::chrono::milliseconds(50)));
    job.Control().Resume();
    EXPECT_TRUE(owner.finished.WaitFor(std::chrono::seconds(60)));
    EXPECT_EQ(Found()["long"].size(), 3 * cDataCopier::kPiece);
}

TEST_F(ThreadsCopyFilesJob, SkipsOneFileAlsoInAPause)
{
    AddLongFile(u"1 long");
    AddLongFile(u"2 long");
    files.Add(u"3 short", "3");
    owner.onStarted = [&](std::u16string_view path) {
        if (path.ends_with(u"3 short"))
            job.Control().SkipCurrentFile(); // comes too late for any
    };
    // Each report pauses the job and each pause skips the file, without any Resume(). A skip that
    // did not end the pause as well would leave Copy() waiting.
    owner.onProgress = [&](double) { job.Control().Pause(); };
    owner.onPaused = [&] { job.Control().SkipCurrentFile(); };
    Copy();
    EXPECT_EQ(Found(), (cFound{{"3 short", "3"}}));
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/1 long", eCopyResult::Skipped},
                                        {Target() + u"/2 long", eCopyResult::Skipped}}));
}

TEST_F(CopyFilesJob, GoesOnInAnotherFolderAfterAHold)
{
    files.Add(u"folder/1", "1");
    files.Add(u"folder/2", "2");
    files.Add(u"folder/deeper/3", "3");
    files.Add(u"folder/").object.modified = 1000000000;
    // The hold is asked for while "folder/1" starts, and this file too has to land in the new
    // folder, not only those after it.
    owner.onStarted = [&](std::u16string_view path) {
        if (path.ends_with(u'1'))
            job.Control().HoldBeforeNext();
    };
    owner.onHold = [&](auto &target) {
        // The owner changes the target through the reference. The test makes neither "target 2"
        // nor "x" in it, so the job has to make both.
        target = Target() + u" 2/x";
        return eHoldAnswer::GoOn;
    };
    Copy();
    const auto found = Found("target 2/x");
    EXPECT_EQ(found, (cFound{{"folder/1", "1"}, {"folder/2", "2"}, {"folder/deeper/3", "3"}}));
    // The folder has to get the date of its source in the new target as well.
    EXPECT_EQ(platform::InfoOf(folder / "target 2/x/folder").modified, 1000000000);
}

TEST_F(CopyFilesJob, WritesNoSingleFileAfterAnAbort)
{
    files.Add(u"a.txt", "new");
    owner.onStarted = [&](auto) { job.Control().HoldBeforeNext(); };
    owner.onHold = [](auto &) { return eHoldAnswer::Abort; };
    // For a single file the target is the path of the file itself, so "target" is merely its
    // parent folder. After the abort not even that may have been made.
    Copy({.sources = {Object(u"/a.txt")}, .target = Target() + u"/a.txt"});
    EXPECT_FALSE(std::filesystem::exists(folder / "target"));
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/a.txt", eCopyResult::Aborted}}));
}

TEST_F(CopyFilesJob, NeedsSourcesAndATarget)
{
    // Copy() supplies sources and a target where a test names none, so Configure() is called
    // directly here.
    EXPECT_FALSE(job.Configure(owner, {.target = Target()}));
    EXPECT_FALSE(job.Configure(owner, {.sources = {Root()}}));
}

// --- Targets that fail

// As much as a limit of the process lets through, which is how a full disk behaves.
class cFullDisk {
public:
    // A write beyond the limit raises SIGXFSZ, which by default ends the process. With the signal
    // ignored the write fails with an error that the job can handle. The limit counts for the size
    // of each file, not for their sum, and holds for the whole process while this object lives.
    explicit cFullDisk(rlim_t bytes) : handler_(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &before_);
        // Only the soft limit goes down. A hard limit, once lowered, could not be raised again
        // without special rights.
        const rlimit small = {bytes, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~cFullDisk()
    {
        // The limit goes back before the handler does, so that no write in between can end the
        // process.
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    rlimit before_;
    void (*handler_)(int);
};

TEST_F(CopyFilesJob, AsksWhatToDoAboutAFullTargetAndSpoilsNothingOnIt)
{
    files.Add(u"1", std::string(1000, 'x'));
    files.Add(u"2", "short");
    AddLongFile(u"3");
    files.Add(u"4", std::string(1000, 'x'));
    std::filesystem::create_directory(folder / "target");
    WriteContent(folder / "target/1", "old");
    // SkipAll also answers for the failures that follow: the owner is asked about "1" only, yet
    // "1", "3" and "4" all end up among the problems.
    owner.onFailure = [&](auto &, auto &) { return eSaveFailedAnswer::SkipAll; };
    {
        // 500 bytes are enough for "short" but not for the others. The inner scope lifts the limit
        // before the results are checked.
        const cFullDisk full(500);
        Copy({.conflictAnswer = eConflictAnswer::Replace});
    }
    EXPECT_EQ(Found(), (cFound{{"1", "old"}, {"2", "short"}}));
    EXPECT_EQ(owner.failures, (cResults{{u"1", eCopyResult::TargetNotWritten}}));
    EXPECT_EQ(owner.problems.size(), 3u);
}

TEST_F(CopyFilesJob, TriesAgainElsewhereAndUnderAnotherName)
{
    files.Add(u"folder/1", "1");
    // A file stands where the target folder should be, so no folder can be made below it.
    WriteContent(folder / "target", "a file");
    owner.onFailure = [&](auto &target, auto &name) {
        target = Target() + u" 2";
        // The current failure is already in the list when the owner is asked, so the size is 1 at
        // the first question. A second question would bring the name "wrong" into the result.
        name = owner.failures.size() == 1 ? u"new" : u"wrong";
        return eSaveFailedAnswer::Retry;
    };
    Copy({.sources = {Object(u"/folder")}});
    EXPECT_EQ(owner.failures, (cResults{{u"folder", eCopyResult::FolderNotMade}}));
    EXPECT_EQ(Found("target 2"), (cFound{{"new/1", "1"}}));
    EXPECT_EQ(owner.problems, cResults());
    EXPECT_EQ(ContentOf(folder / "target"), "a file");
}

TEST_F(CopyFilesJob, StopsWhenItsTargetIsLost)
{
    for (char name = 'a'; name < 'g'; ++name)
        files.Add(std::u16string(1, static_cast<char16_t>(name)), "x");
    const auto lose = [&](std::u16string_view path) {
        if (!path.ends_with(u"/c"))
            return;
        std::filesystem::rename(folder / "target", folder / "elsewhere");
        std::filesystem::create_directory(folder / "target"); // as the mount point of a disk that is gone
        // The target is looked at only from time to time. After a wait of this length the next
        // look is due, so the loss is noticed at "d" and not at some later file.
        std::this_thread::sleep_for(cTargetWatch::kBetweenLooks);
    };
    owner.onStarted = lose;
    owner.onFailure = [](auto &, auto &) { return eSaveFailedAnswer::SkipAll; };
    Copy();
    EXPECT_EQ(owner.end, eCopyEnd::TargetLost);
    EXPECT_EQ(Found(), cFound());
    EXPECT_EQ(owner.lost.size(), 3u) << "what the disk may not have";
    // "d" shows the loss and comes first; then the three files that had seemed to be copied are
    // taken back. "e" and "f" are not reported, as the job has ended.
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/d", eCopyResult::FolderNotMade},
                                        {Target() + u"/a", eCopyResult::TargetNotWritten},
                                        {Target() + u"/b", eCopyResult::TargetNotWritten},
                                        {Target() + u"/c", eCopyResult::TargetNotWritten}}));
}

// When a disk is pulled out, what was written last is not on it yet, or in part.
TEST_F(CopyFilesJob, CopiesAgainWhatALostTargetDidNotKeep)
{
    const cFound all{{"1", "one"},  {"2", "two"},          {"a.txt", "first"},
                     {"b", "old"},  {"b(1)", "new"},       {"folder/deep/c", "third"},
                     {"z", "last"}, {"a(1).txt", "second"}};
    files.Add(u"a.txt", "first");
    // A second "a.txt" in the same folder, which becomes "a(1).txt". The job has to remember that
    // name to repair the right file later.
    files.Add(u"x", "second").object.name = u"a.txt";
    files.Add(u"1", "one");
    files.Add(u"2", "two");
    files.Add(u"b", "new");
    files.Add(u"folder/deep/c", "third");
    files.Add(u"z", "last");
    for (const bool comesBack : {true, false}) {
        for (const char *path : {"target", "pulled", "other"})
            std::filesystem::remove_all(folder / path);
        std::filesystem::create_directory(folder / "target");
        WriteContent(folder / "target/b", "old");
        owner.lost.clear();
        owner.problems.clear();
        owner.done.clear();
        owner.onStarted = [&](std::u16string_view path) {
            // Once a failure has been reported the target stays, or the retry would lose it again
            // when "folder" starts anew.
            if (!path.ends_with(u"folder") || !owner.failures.empty())
                return;
            std::filesystem::rename(folder / "target", folder / "pulled");
            std::this_thread::sleep_for(cTargetWatch::kBetweenLooks);
        };
        owner.onFailure = [&](auto &target, auto &) {
            if (comesBack) {
                std::filesystem::create_directory(folder / "target");
                WriteContent(folder / "target/b", "old");
                // The returned disk holds "1" empty and "a(1).txt" cut short. Both must be
                // completed under these names, not taken for files of someone else and avoided
                // with a further number.
                WriteContent(folder / "target/1", "");
                WriteContent(folder / "target/a(1).txt", "sec");
            } else {
                target = HostToWideText(folder / "other");
            }
            return eSaveFailedAnswer::Retry;
        };
        // The callback above pulls the disk only while this list is empty, so a failure of the
        // first round must not remain.
        owner.failures.clear();
        Copy({.conflictAnswer = eConflictAnswer::KeepBoth});
        cFound expected = all;
        if (!comesBack) {
            // The other folder holds no old "b", so the new one keeps its plain name there.
            expected.erase("b(1)");
            expected["b"] = "new";
        }
        EXPECT_EQ(Found(comesBack ? "target" : "other"), expected);
        // A file that was copied again is in done twice and in lost once, so the difference is the
        // number of files, seven.
        EXPECT_EQ(owner.done.size() - owner.lost.size(), 7u);
        EXPECT_EQ(owner.problems, cResults());
        EXPECT_EQ(owner.end, eCopyEnd::Complete);
    }
}

TEST_F(CopyFilesJob, NeverReplacesTheImageThatItReads)
{
    const std::string image(4096, 'x');
    std::filesystem::create_directory(folder / "target");
    WriteContent(folder / "target/card.img", image);
    const std::unique_ptr<cBaseIO> source = OpenSource(folder / "target/card.img");
    // The source now lies on the image that stands in the target, so replacing "card.img" would
    // destroy what is being read.
    record = sPartRecord(*source, 0, 8);
    files.Add(u"card.img", "an older one");
    Copy({.conflictAnswer = eConflictAnswer::Replace});
    EXPECT_EQ(ContentOf(folder / "target/card.img"), image);
    // The recovered file still arrives, though under another name, so it is looked for by its
    // content.
    EXPECT_EQ(std::ranges::count(Found(), "an older one", &cFound::value_type::second), 1);
}

TEST_F(CopyFilesJob, StopsWhenItsSourceIsLost)
{
    for (char name = 'a'; name < 'g'; ++name)
        files.Add(std::u16string(1, static_cast<char16_t>(name)), "x").readableBytes = 0;
    // Unreadable files alone would be reported one by one. With the whole disk gone the job ends
    // at "a" and does not even make the target.
    disk.Fails().isGone = true;
    Copy();
    EXPECT_EQ(platform::InfoOf(folder / "target").kind, platform::eKind::Missing);
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/a", eCopyResult::SourceNotRead}}));
}

// A disk that is unmounted while a copy writes to it, and one that is really full. Only the administrator can
// mount.
TEST_F(CopyFilesJob, WritesNothingBelowTheMountPointOfALostDisk)
{
    std::filesystem::create_directory(folder / "disk");
    if (mount("tmpfs", (folder / "disk").c_str(), "tmpfs", 0, "size=64k") != 0)
        GTEST_SKIP() << "needs the right to mount";
    WriteContent(folder / "disk/old", "old");
    // 100,000 bytes do not fit on a disk of 64 KiB. "2" still fits afterwards, so the failed
    // attempt must have given its space back.
    files.Add(u"1", std::string(100'000, 'x'));
    files.Add(u"2", "2");
    files.Add(u"old", std::string(100'000, 'x'));
    files.Add(u"unmount now", "3");
    files.Add(u"4", "4");
    files.Entry(cFakeVFS::kRootId).object.name = u"$Folder00000005";
    std::map<std::string, std::string> found;
    owner.onStarted = [&](std::u16string_view path) {
        if (!path.ends_with(u"now"))
            return;
        // Read before the unmount, since the disk cannot be reached by this path afterwards.
        // MNT_DETACH takes it out of the tree even while the job has something open on it.
        found = Found("disk");
        EXPECT_EQ(umount2((folder / "disk").c_str(), MNT_DETACH), 0);
        std::this_thread::sleep_for(cTargetWatch::kBetweenLooks);
    };
    int lost = 0;
    owner.onFailure = [&](auto &, auto &name) {
        const bool isLost = owner.failures.back().second == eCopyResult::FolderNotMade;
        EXPECT_EQ(name.empty(), lost > 0) << "then it is about the target itself";
        // Files that lack room are skipped and not counted. The loss is tried again twice and
        // given up at the third question, so the count ends at 3.
        return isLost && ++lost < 3 ? eSaveFailedAnswer::Retry : eSaveFailedAnswer::Skip;
    };
    Copy({.target = HostToWideText(folder / "disk"), .conflictAnswer = eConflictAnswer::Replace});
    EXPECT_EQ(found, (cFound{{"2", "2"}, {"old", "old"}}));
    EXPECT_EQ(lost, 3);
    EXPECT_EQ(Found("disk"), cFound());
}

} // namespace
} // namespace tessaro
