/*
 * Runs whole copies through the copying step and compares the lines of its log, its header and the
 * files in the target. Choose gathers the datasets, Start goes to the step with them, and Lines
 * waits for the end before it reads the list, so some tests call it just to wait. A gate holds the
 * files named "slow" until it is signalled, which gives time to act in the middle of a copy. A
 * limit on file sizes plays the full disk, and a failing image the bad or missing one.
 */
#include "app/steps/copying/copy_child.h"
#include "copyout/log/screens/log_button.h"
#include "copyout/selection/check_marks.h"
#include "fs/detection/detect_manager.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/views/simple_list_view_element.h"
#include "scan/search/search_view.h"
#include "scan/store/virtual_rfs.h"
#include "support/app/copy_stage.h"
#include "support/failing_io.h"
#include "support/images.h"
#include "support/opener.h"
#include "support/sleepers.h"

#include <csignal>
#include <sys/resource.h>

namespace tessaro {
namespace {

class CopyingStep : public CopyStage {
protected:
    // The count is what the log measures the result by, as in "Missing: 1 of the 3 selected
    // files", so it has to fit the files that were added.
    void Choose(cVFS &fileSystem, std::u16string name, uint64_t fileCount = 1)
    {
        chosen.push_back({&fileSystem, std::move(name), nullptr, fileCount});
    }
    void Start()
    {
        // What was chosen stays, so another Start copies the same again, and a test that wants
        // something else clears it first.
        Call([&] { GetForm().GoToCopying(HostToWideText(target), chosen); });
    }
    // When all has ended; "T" stands for the target.
    std::string Lines()
    {
        // Finding this button is the wait, since it comes with the end of the copy.
        Find<cNVWBtButton>(TextOf("nvw::copying", 3));
        const cSimpleListViewElement &list = Find<cSimpleListViewElement>();
        std::string text = Call([&] {
            std::string all;
            for (int key = 0; list.GetItem(key); ++key)
                all += WideToHostText(list.GetItem(key)->text) + '\n';
            return all;
        });
        // The paths differ from run to run. The loop ends because "T" does not contain the path
        // that it replaces.
        while (text.find(target) != text.npos)
            text.replace(text.find(target), target.size(), "T");
        return text;
    }
    static bool Holds(const std::string &text, std::string_view part) { return text.find(part) != text.npos; }

    cGatedVFS others;
    cCopySelectionList chosen;
};

// An NTFS volume on a disk that fails as told.
class CopyingFromABadDisk : public CopyingStep {
protected:
    CopyingFromABadDisk()
    {
        disk.SetName(u"WDC WD10EZEX");
        Choose(*volume, u"Data");
    }

    // The order of these three counts: the partition refers to the disk, and the volume is
    // detected in the partition. All are ready when the constructor body chooses the volume.
    cFailingIO disk{OpenImage("ntfs")};
    sPartRecord partition{disk, 0, uint64_t(disk.GetBlockCount())};
    const std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(partition);
};

TEST_F(CopyingStep, GivesEachOfSeveralDatasetsAFolderAndSavesTheLog)
{
    files.Add(u"a.txt", "first");
    others.Add(u"Photos/b.jpg", "second");
    struct : cFakeVFS {
        // Nothing is added to this file system and its root is an unknown id, which makes it the
        // dataset that copies nothing.
        uint64_t GetRootId() const override { return 999; }
    } broken;
    // HTML would take this name for a tag, so the saved page must hold it as &lt;script&gt;&amp;.
    Choose(files, u"<script>&");
    Choose(broken, u"Broken");
    Choose(others, u"Card");
    const std::string log = folder / "log.htm";
    Run([&] {
        Start();
        // Folders are numbered by the place in the selection and not by success: "Card" gets 0003
        // although nothing arrives in 0002.
        EXPECT_EQ(Lines(),
                  "Recovering files from “<script>&” to “T/0001”...\n"
                  "Copied 1 files (total size 5 bytes) with no errors.\n"
                  "Recovering files from “Broken” to “T/0002”...\n"
                  "Nothing was copied from “Broken”: the source or the destination is no longer available.\n"
                  "Recovering files from “Card” to “T/0003”...\n"
                  "Copied 1 files (total size 6 bytes) with no errors.\n"
                  "Missing: 1 of the 3 selected files.\n");
        Find<cNVWHeaderChild>(u"The recovery is not complete");
        WriteContent(log, "old");
        for (const char16_t *answer : {u"No", u"Yes"}) {
            // In the second turn this shows that the No of the first left the old file alone. What
            // Yes wrote is read after the end.
            EXPECT_EQ(ContentOf(log), "old");
            ClickOn(u"Save the report");
            ChooseFile(log);
            Answer(u"Replace it?", answer);
            Settle();
        }
        ClickOn(u"Finish");
        Answer(u"Close the wizard?", u"Yes");
        WaitForEnd();
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"0001/a.txt", "first"}, {"0003/Photos/b.jpg", "second"}}));
    const std::string page = TextIn(log);
    EXPECT_TRUE(page.starts_with("<html><header><style>") && page.ends_with("<br>\n</div></body></html>\n"))
        << page;
    // The class of the bullet tells good lines from bad ones: "bok" here, "berr" for the dataset
    // that failed.
    EXPECT_TRUE(Holds(page, "'bok'>&bullet;</span>&nbsp;&nbsp;Recovering files from “&lt;script&gt;&amp;”"));
    EXPECT_TRUE(Holds(page, "'berr'>&bullet;</span>&nbsp;&nbsp;Nothing was copied"));
}

TEST_F(CopyingStep, SaysThatItLeavesSymbolicLinksOut)
{
    files.Add(u"Documents/a.txt", "first");
    // Added like a file and then turned into a link.
    files.Add(u"Documents/latest").object.kind = eFsObject::Link;
    cCheckMarks marks;
    marks.AddRoot(files, u"Data");
    marks.SetAllChecks(true);
    sCopySelectionSummary summary;
    marks.Collect(chosen, summary);
    Run([&] {
        Start();
        EXPECT_TRUE(Holds(Lines(), "Symbolic links in the selected folders are not copied (1 in all)"));
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"Documents/a.txt", "first"}}));
}

TEST_F(CopyingStep, CountsALostStreamAsAnError)
{
    // Only the stream gets lost: the 5 bytes of the file arrive whole, and still it counts among
    // the errors.
    files.Add(u"a.txt", "first").streams = {{u"big", std::string(70000, 'x')}};
    Choose(files, u"Data");
    Run([&] {
        Start();
        Find(u"Finish");
        EXPECT_TRUE(Holds(Lines(), "a.txt: Saved, but without some of its named streams"));
        EXPECT_TRUE(Holds(Lines(), "1 files (5 bytes) copied with errors"));
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"a.txt", "first"}}));
}

TEST_F(CopyingStep, SaysWhichSavedFilesMayHoldSomethingElse)
{
    cVirtualRFS found(eFsType::Ntfs, 5);
    files.memory.Span()[0] = 'x';
    ASSERT_TRUE(found.Mount(files.record));
    cExtentMap runs;
    // Both files take the same 8 bytes. That makes 16 in all, and 8 that may belong to others, as
    // just one of the files is flagged.
    runs.AppendRun(0, 8);
    found.GetStore().PutFile(10, {5, u"whole.txt", {}}, runs);
    found.GetStore().PutFile(11, {5, u"lost.txt", {}}, runs)->flags |= vrfs_flag::kOverwritten;
    // Comes after the last PutFile, as it gives the stored objects their places in the tree.
    found.GetStore().LinkObjectsIntoTree(nullptr);
    Choose(found, u"Data", 2);
    Run([&] {
        Start();
        EXPECT_EQ(Lines(), "Recovering files from “Data” to “T”...\n"
                           "T/lost.txt: Saved, but it may hold data of other files\n"
                           "Processed 2 files (total size 16 bytes).\n"
                           "Saved files that may hold data of other files: 1 (8 bytes).\n");
        Find<cNVWHeaderChild>(u"Not everything came back whole");
    });
}

TEST_F(CopyingStep, SaysWhenTheDiskWasWrittenToAfterItsScan)
{
    cVirtualRFS found(eFsType::Ntfs, 5);
    files.memory.Span()[0] = 'x';
    ASSERT_TRUE(found.Mount(files.record));
    cExtentMap runs;
    runs.AppendRun(0, 8);
    found.GetStore().PutFile(10, {5, u"sea.jpg", {}}, runs);
    found.GetStore().LinkObjectsIntoTree(nullptr);
    // A view of search results over the same file system. The warning has to come through it as
    // well.
    cVSearchRFS view(found, u"Found");
    view.AddResult(*found.GetObjectById(10));
    Run([&] {
        for (cVFS *source : std::initializer_list<cVFS *>{&found, &view}) {
            chosen.clear();
            Choose(*source, u"Data");
            for (const int64_t before : {0, -1}) { // of an image nothing is counted, so it is 0 now
                // With -1 the present count of 0 is higher than the one before the scan, so the
                // disk was written to. With 0 they are equal and no warning may come.
                found.scan.writesBefore = {before, before};
                // Emptied for each turn, or the copy would ask about the name that the last one
                // left.
                std::filesystem::remove_all(target);
                std::filesystem::create_directory(target);
                Start();
                EXPECT_EQ(Holds(Lines(), "The disk was written to after the scan had begun."), before < 0);
            }
        }
    });
}

TEST_F(CopyingStep, ShowsHowFarAllDatasetsTogetherAre)
{
    files.Add(u"slow.txt", std::string(3 << 20, 'x'));
    others.Add(u"b.txt", std::string(1 << 20, 'x'));
    Choose(files, u"One");
    Choose(others, u"Two");
    // Choose sets no sizes. Together 3 MB and 1 MB give the 4.0 MB that remain while the first
    // file is held.
    chosen[0].bytes = 3 << 20;
    chosen[1].bytes = 1 << 20;
    Run([&] {
        Start();
        Find(u"Remaining size: 4.0 MB");
        Settle();
        files.gate.Signal();
        Lines();
        Settle();
    });
}

TEST_F(CopyingStep, StopGoesOnWithTheNextDatasetAndBackWithNone)
{
    files.Add(u"slow.txt", "first");
    others.Add(u"b.txt", "second");
    Choose(files, u"One");
    Choose(others, u"Two");
    Run([&] {
        Start();
        Find(u"slow.txt");
        // No leaves the copy running, with the file still held. Yes then gives up both datasets,
        // so not even b.txt may arrive.
        ClickOn(u"Back to the files");
        Answer(u"go back", u"No");
        ClickOn(u"Back to the files");
        Answer(u"go back", u"Yes");
        WaitForStep(eStep::Explorer);
        Settle();
        EXPECT_EQ(FilesIn(target), cFiles());

        // The gate was not signalled, so the first file is held again and can be stopped.
        Start();
        Find(u"slow.txt");
        ClickOn(u"Stop");
        Answer(u"Stop copying?", u"Yes");
        EXPECT_TRUE(Holds(Lines(), "Operation aborted\n"));
        // Stop ended the first dataset only, and the second one keeps its number.
        EXPECT_EQ(FilesIn(target), (cFiles{{"0002/b.txt", "second"}}));
    });
}

TEST_F(CopyingStep, KeepsTheComputerAwakeUntilItHasEnded)
{
    const cSleepers sleepers("org.gnome.SessionManager");
    files.Add(u"slow.txt", "first");
    Choose(files, u"Card");
    Run([&] {
        Start();
        EXPECT_TRUE(Eventually([&] { return sleepers.AreHeld(); }));
        ClickOn(u"Stop");
        Answer(u"Stop copying?", u"Yes");
        EXPECT_TRUE(Eventually([&] { return sleepers.AreFree(); }));

        // This copy ends by itself. It would show if the computer were let go on Stop alone.
        Start();
        EXPECT_TRUE(Eventually([&] { return sleepers.AreHeld(); }));
        files.gate.Signal();
        EXPECT_TRUE(Holds(Lines(), "with no errors"));
        EXPECT_TRUE(Eventually([&] { return sleepers.AreFree(); }));
    });
}

TEST_F(CopyingStep, ClosesWhileItCopies)
{
    files.Add(u"slow.txt", "first");
    others.Add(u"b.txt", "second");
    Choose(files, u"One");
    Choose(others, u"Two");
    Run([&] {
        Start();
        Find(u"slow.txt");
        Resize({850, 620});
        AskToClose();
        Answer(u"Stop copying?", u"Yes");
        Answer(u"Close the wizard?", u"Yes");
        WaitForEnd();
    });
    // The held file leaves no part of itself behind, and the second dataset was not begun.
    EXPECT_EQ(FilesIn(target), cFiles());
}

TEST_F(CopyingStep, AsksAboutNamesAgainInEachCopy)
{
    for (const char *name : {"a", "b"}) {
        files.Add(HostToWideText(name), "new");
        WriteContent(target + '/' + name, "old");
    }
    Choose(files, u"Card");
    Run([&] {
        Start();
        // "new" and "old" both have 3 bytes, hence this remark. Escape then counts as aborting the
        // copy.
        Find(u"New file size is the same");
        Press("ESC");
        EXPECT_TRUE(Holds(Lines(), "Operation aborted"));

        Start();
        // An answer without "Apply to all" holds for one file, so "b" brings a question of its
        // own, and "Keep both" saves it as b(1).
        Answer(u"File \"a\"", u"Keep existing");
        Answer(u"File \"b\"", u"Keep both");
        Lines();
        EXPECT_EQ(FilesIn(target), (cFiles{{"a", "old"}, {"b", "old"}, {"b(1)", "new"}}));

        Start();
        // One answer now serves both files.
        Click(Find<cCheckBoxChild>(u"Apply to all"));
        ClickOn(u"Replace existing");
        Lines();
        EXPECT_EQ(FilesIn(target), (cFiles{{"a", "new"}, {"b", "new"}, {"b(1)", "new"}}));

        Start();
        // That the question comes back shows that "Apply to all" ended with the copy before.
        Answer(u"File \"a\"", u"Abort");
        Lines();
    });
}

// No file of this process grows beyond the size.
struct sFileSizeLimit {
    explicit sFileSizeLimit(rlim_t size) { Set(size); }
    // Lifts the limit altogether instead of going back to an earlier one, so of two nested limits
    // the inner one ends both.
    ~sFileSizeLimit() { Set(RLIM_INFINITY); }
    // Static, so that a test can lift or renew the limit in the middle while its object still
    // makes sure that it is gone at the end, even after a failure.
    static void Set(rlim_t size)
    {
        // Writing beyond the limit raises this signal, which would end the process. When it is
        // ignored the write fails with an error, much as on a full disk.
        std::signal(SIGXFSZ, SIG_IGN);
        // Only the soft limit changes. A hard one, once lowered, could not be raised again without
        // special rights.
        const rlimit limit{size, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
};

TEST_F(CopyingStep, PassesOverWhatCannotBeCreatedWhenTheSettingsSaySo)
{
    GetSettings().SetUInt16(settings::kCopySkipUncreatable, 1);
    files.Add(u"a.txt", "first");
    Choose(files, u"Card");
    Run([&] {
        // Not by Start, as the target is another one: in /proc nobody can create a file, not even
        // the administrator.
        Call([&] { GetForm().GoToCopying(u"/proc", chosen); });
        EXPECT_TRUE(Holds(Lines(), "Failed to process /proc/a.txt: Unable to create target file"));
    });
}

TEST_F(CopyingStep, OpensTheFolderOfTheRecoveredFiles)
{
    files.Add(u"a.txt", "first");
    Choose(files, u"Card");
    const cOpener desktop;
    Run([&] {
        Start();
        Lines();
        ClickOn(u"Open the recovered files");
        EXPECT_TRUE(desktop.Call().starts_with("1|" + target + '|'));
        // Now there is nothing to open, so the step has to show the path to the person instead.
        std::filesystem::remove_all(target);
        ClickOn(u"Open the recovered files");
        Find(u"Look for it here:");
        Find(HostToWideText(target));
    });
}

TEST_F(CopyingStep, SaysWhyTheLogIsNotSaved)
{
    files.Add(u"a.txt", "first");
    Choose(files, u"Card");
    // A folder stands where the report would go: "log" is chosen below, and the ending is added to
    // it.
    std::filesystem::create_directory(folder / "log.htm");
    Run([&] {
        Start();
        Lines();
        // Set after the copy, and smaller than the report, so that other.htm breaks off while it
        // is written.
        sFileSizeLimit limit(100);
        for (const auto &[path, reason] : {std::pair(folder / "log", u"Something else already has this name"),
                                           {"/proc/log", u"could not be created"},
                                           {folder / "other.htm", u"could not be written completely"}}) {
            ClickOn(u"Save the report");
            ChooseFile(path);
            Answer(reason, u"O");
        }
    });
    // The report that broke off was removed again. The folder log.htm is not listed, since it
    // holds no files.
    EXPECT_EQ(FilesIn(folder.Path()), (cFiles{{"target/a.txt", "first"}})) << "no empty log";
}

TEST_F(CopyingStep, AsksWhatToDoWhenTheTargetIsFull)
{
    const std::string large(2 << 20, 'x');
    for (const char16_t *name : {u"a", u"b", u"c"})
        files.Add(name, large);
    Choose(files, u"Card", 3);
    const std::string elsewhere = folder / "elsewhere";
    std::filesystem::create_directory(elsewhere);
    // Each file has 2 MB and may reach 1 MB, so every one fails in the middle until the limit is
    // lifted.
    const sFileSizeLimit limit(1 << 20);
    Run([&] {
        Start();
        Answer(u"unable to write data", u"Skip");

        cEditChild &name = Find<cEditChild>(u"b");
        // A name of blanks is not accepted: Retry puts the old one back into the field.
        Call([&] { name.SetText(u"  "); });
        ClickOn(u"Retry");
        WaitFor([&] { return name.GetText() == u"b"; });
        // The new name counts for Retry but not for another location, where the file arrives as
        // "b".
        Call([&] { name.SetText(u" renamed"); });
        sFileSizeLimit::Set(RLIM_INFINITY);
        ClickOn(u"Copy to different location");
        ChooseFolder(elsewhere);
        // The old target is not named as a place of recovered files, because "a" was skipped and
        // nothing else was saved there. The skipped file is still among the 3 that were processed.
        EXPECT_TRUE(Holds(Lines(), "Recovering files from “Card” to “" + elsewhere +
                                       "”...\nFailed to process T/a: Unable to write to the target file\n"
                                       "Processed 3 files"));
        EXPECT_TRUE(Holds(Lines(), "Missing: 1 of the 3 selected files"));
        Find<cNVWHeaderChild>(u"The recovery is not complete");
        EXPECT_EQ(FilesIn(target), cFiles());
        EXPECT_TRUE(FilesIn(elsewhere) == (cFiles{{"b", large}, {"c", large}}));
        ClickOn(u"Save the report");
        WaitForChooser();
        // Nothing was typed, so the chooser proposes both the name and the new location.
        Press("RTRN");
        WaitFor([&] { return std::filesystem::exists(elsewhere + "/log.htm"); });

        sFileSizeLimit::Set(1 << 20);
        Start();
        cEditChild &first = Find<cEditChild>(u"a");
        Call([&] { first.SetText(u" renamed"); });
        sFileSizeLimit::Set(RLIM_INFINITY);
        // Enter stands for Retry here. It takes the new name without its leading blank, and the
        // lifted limit lets the file through.
        Press("RTRN");
        Lines();
        EXPECT_TRUE(ContentOf(target + "/renamed") == large);
    });
}

TEST_F(CopyingStep, WritesNothingWhereALostTargetWas)
{
    files.Add(u"slow.txt", "first");
    others.Add(u"b.txt", "second");
    Choose(files, u"One");
    Choose(others, u"Two");
    Run([&] {
        Start();
        Find(u"slow.txt");
        // Taken away while the first file is held. The copy may not create the folder anew,
        // because on a real system that would fill the disk under the mount point.
        std::filesystem::rename(target, folder / "unplugged");
        files.gate.Signal();
        Answer(u"unable to write data", u"Skip");
        // Once the target is lost the second dataset is not begun. So 1 file was processed, but 2
        // of 2 are missing.
        EXPECT_EQ(Lines(), "Recovering files from “One” to “T/0001”...\n"
                           "Failed to process T/0001/slow.txt: Unable to write to the target file\n"
                           "The destination disk is no longer connected\n"
                           "Processed 1 files (total size 5 bytes).\n"
                           "Files not saved: 1 (5 bytes).\n"
                           "Missing: 2 of the 2 selected files.\n");
        Find<cNVWHeaderChild>(u"The destination disk is gone");
    });
    EXPECT_FALSE(std::filesystem::exists(target));
}

TEST_F(CopyingStep, GoesOnInTheNewPlaceWithAllThatIsLeft)
{
    const std::string large(2 << 20, 'x');
    files.Add(u"a", large);
    others.Add(u"a", "second");
    Choose(files, u"One");
    Choose(others, u"Two");
    const std::string elsewhere = folder / "elsewhere";
    std::filesystem::create_directory(elsewhere);
    const cOpener desktop;
    const sFileSizeLimit limit(1 << 20);
    Run([&] {
        Start();
        Find(u"unable to write data");
        // Lifted after the question has come. Any earlier, the file might still fit and nothing
        // would be asked.
        sFileSizeLimit::Set(RLIM_INFINITY);
        ClickOn(u"Copy to different location");
        ChooseFolder(elsewhere);
        const std::string lines = Lines();
        // The new place holds for the datasets that follow too, and each keeps its number there.
        EXPECT_TRUE(Holds(lines, "from “One” to “" + elsewhere + "/0001”")) << lines;
        EXPECT_TRUE(Holds(lines, "from “Two” to “" + elsewhere + "/0002”")) << lines;
        ClickOn(u"Open the recovered files");
        // The button must open the place where the files are, not the one first chosen.
        EXPECT_TRUE(desktop.Call().starts_with("1|" + elsewhere + '|'));
    });
    EXPECT_TRUE(FilesIn(elsewhere) == (cFiles{{"0001/a", large}, {"0002/a", "second"}}));
    EXPECT_EQ(FilesIn(target), cFiles());
}

TEST_F(CopyingStep, NamesNoPlaceThatHoldsNothing)
{
    const std::string large(2 << 20, 'x');
    files.Add(u"b", large);
    others.Add(u"a", "small");
    others.Add(u"b", large);
    const std::string elsewhere = folder / "elsewhere";
    std::filesystem::create_directory(elsewhere);
    const sFileSizeLimit limit(1 << 20);
    const std::string moved = "Recovering files from “Card” to “" + elsewhere + "”...\n";
    Run([&] {
        // In the first turn the only file moves, so the log names just the new place. In the
        // second "a" was saved in the old one before "b" failed, so both are named.
        for (const auto &[source, places] : {std::pair<cVFS *, std::string>(&files, moved),
                                             {&others, "Recovering files from “Card” to “T”...\n" + moved}}) {
            chosen.clear();
            Choose(*source, u"Card");
            // The turn before has lifted it.
            sFileSizeLimit::Set(1 << 20);
            Start();
            Find(u"unable to write data");
            sFileSizeLimit::Set(RLIM_INFINITY);
            ClickOn(u"Copy to different location");
            ChooseFolder(elsewhere);
            const std::string lines = Lines();
            EXPECT_TRUE(lines.starts_with(places + "Copied ")) << lines;
            // Or the second turn would stop to ask about this name.
            std::filesystem::remove(elsewhere + "/b");
        }
    });
}

TEST_F(CopyingStep, AsksOnceForAllVolumes)
{
    files.Add(u"a", "new");
    others.Add(u"a", "new");
    Choose(files, u"One");
    Choose(others, u"Two");
    for (const char *name : {"/0001", "/0002"}) {
        std::filesystem::create_directory(target + name);
        WriteContent(target + name + "/a", "old");
    }
    Run([&] {
        Start();
        // Abort ends the copy for all volumes: the second is not begun, and both files are
        // missing.
        Answer(u"File \"a\"", u"Abort");
        EXPECT_EQ(Lines(), "Recovering files from “One” to “T/0001”...\n"
                           "Operation aborted\n"
                           "Copied 0 files (total size 0 bytes) with no errors.\n"
                           "Missing: 2 of the 2 selected files.\n");
        Find<cNVWHeaderChild>(u"stopped before its end");

        Start();
        Click(Find<cCheckBoxChild>(u"Apply to all"));
        ClickOn(u"Keep existing");
        // The same lines for both volumes, as the one answer holds for the second too. Each keeps
        // one file back, the 3 bytes of "new".
        const std::string kept =
            "Files not copied, because a file with the same name already existed: 1 (3 bytes).\n"
            "Copied 0 files (total size 0 bytes) with no errors.\n";
        EXPECT_EQ(Lines(), "Recovering files from “One” to “T/0001”...\n" + kept +
                               "Recovering files from “Two” to “T/0002”...\n" + kept);
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"0001/a", "old"}, {"0002/a", "old"}}));
}

TEST_F(CopyingFromABadDisk, AFileArrivesWithItsMarkAndTheWarningShows)
{
    InBothLanguages([&](const std::string &language) {
        Call([&] {
            // Made once, although this runs again for the second language.
            if (!cQRNLLogHolderButton::GetHolder())
                GetForm()
                    .GetStep(eStep::Disk)
                    .AddChild(std::make_unique<cQRNLLogHolderButton>())
                    .AttachSystemLog();
        });
        // A copy without faults comes first, to learn what the files hold. The bad block of the
        // language before must be gone for it.
        disk.Fails().badBlocks.clear();
        Start();
        Lines();
        const cFiles sound = FilesIn(target);
        const std::string path = "fragmented-a.bin", content = sound.at(path);
        // The middle of the file, rounded down to whole blocks: with 5000 bytes, 5000 / 1024 is 4,
        // and 4 * 512 is 2048.
        const size_t at = content.size() / 1024 * 512;
        const std::vector<uint8_t> image = OpenImage("ntfs")->Bytes();
        // Looks for the same 512 bytes in the image, which tells the block of the disk that holds
        // them. Their offset divided by 512 is its number.
        const size_t offset = std::string_view(reinterpret_cast<const char *>(image.data()), image.size())
                                  .find(content.substr(at, 512));
        disk.Fails().badBlocks = {int64_t(offset / 512)};
        std::filesystem::remove_all(target);

        Start();
        Find(u"WDC WD10EZEX");
        Screenshot("defect" + language);
        Click(Find<cCheckBoxChild>());
        ClickOn(TextOf("qrnl::wdf", 5));
        EXPECT_TRUE(Holds(Lines(), path + ": " + WideToHostText(TextOf("qrnl::copyfiles", 43))));
        Find<cNVWHeaderChild>(TextOf("nvw::copying", 29));
        Screenshot("copying-done" + language);
        Resize({1024, 600});
        Screenshot("copying-done-small" + language);
        cFiles expected = sound;
        // The mark has 16 letters, and 496 zeros fill it up to the 512 bytes of the block.
        // Everything around it must be as in the sound copy.
        expected[path].replace(at, 512, std::string("*BadData IsHere*").append(496, '\0'));
        EXPECT_TRUE(FilesIn(target) == expected);
        std::filesystem::remove_all(target);
    });
}

TEST_F(CopyingFromABadDisk, WaitsForADiskThatIsGone)
{
    InBothLanguages([&](const std::string &language) {
        const auto copyWithout = [&] {
            // Gone before the start, so that the copy has to wait for the disk and shows its
            // message.
            disk.Fails().isGone = true;
            Start();
            Find(TextOf("qrnl::copyfiles", 62));
        };
        copyWithout();
        Screenshot("disk-gone" + language);
        // Nothing is clicked here: the copy has to notice by itself that the disk is back, and go
        // on to a good end.
        disk.Fails().isGone = false;
        Lines();
        Find<cNVWHeaderChild>(TextOf("nvw::gen", 1));
        EXPECT_FALSE(FilesIn(target).empty());
        std::filesystem::remove_all(target);

        copyWithout();
        // This time the disk stays away and the person stops the copy, which must end with other
        // words in the log and in the header.
        ClickOn(TextOf("nvw::copying", 20));
        Answer(TextOf("nvw::copying", 21), TextOf("wyom::messages", 1));
        const std::string lines = Lines();
        EXPECT_TRUE(Holds(lines, WideToHostText(TextOf("qrnl::copyfiles", 59)))) << lines;
        Find<cNVWHeaderChild>(TextOf("nvw::copying", 25));
        Screenshot("disk-lost" + language);
    });
}

TEST_F(CopyingStep, ShowsTheFileThatItCopiesAndItsQuestionsInBothLanguages)
{
    files.Add(u"slow holiday.jpg", std::string(2 << 20, 'x'));
    WriteContent(target + "/slow holiday.jpg", "old");
    Choose(files, u"Card");
    InBothLanguages([&](const std::string &language) {
        Start();
        Find(TextOf("qrnl::overwritereq", 4));
        Screenshot("overwrite" + language);
        ClickOn(TextOf("qrnl::overwritereq", 1));
        // The question names the file too, so the search for that name must not begin while it is
        // still open.
        WaitUntilClosed();
        Find(u"slow holiday.jpg");
        Screenshot("copying" + language);
        {
            // Ends with the block, as soon as the question about the failure is there, so that it
            // does not hinder the screenshot.
            const sFileSizeLimit limit(1 << 20);
            files.gate.Signal();
            Find(TextOf("qrnl::savefail", 9));
        }
        Screenshot("save-failed" + language);
        ClickOn(TextOf("qrnl::savefail", 3));
        Lines();
    });
    // The old file outlives a replacement that was allowed but failed halfway and was then passed
    // over.
    EXPECT_EQ(FilesIn(target), (cFiles{{"slow holiday.jpg", "old"}}));
}

} // namespace
} // namespace tessaro
