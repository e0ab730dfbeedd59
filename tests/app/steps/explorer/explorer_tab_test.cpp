/*
 * Plays a person at the explorer step, by keys and clicks, and compares the rows, the tree and the
 * totals that come of it. A test mostly fills files, the listings of the mounted volume, or
 * results, the findings of a scan, and then hands Explore a body to run against the open step. The
 * body reads the state of controls through Call. Listing and searching take their time, so it
 * waits for rows, or for the end of the busy state, before it goes on. Ticked tells the ticks of
 * the list now in sight, while Collect adds up the whole selection, ticks in other folders
 * included.
 */
#include "app/steps/common/placeholder_panels.h"
#include "app/steps/explorer/explorer_fixture.h"
#include "app/steps/explorer/navi_bar.h"
#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/detection/detect_manager.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/combo_box_child.h"
#include "support/images.h"

#include <random>

namespace tessaro {
namespace {

TEST_F(Explorer, LeadsThroughFoldersByListTreePathAndHistory)
{
    // The order of adding differs from the order expected below: folders come before files, and
    // names are sorted without regard to case, so A.txt precedes b.txt.
    for (const auto *path : {u"b.txt", u"A.txt", u"Photos/Sea/wave.jpg", u"empty/"})
        files->Add(path, "data");
    // A link is added but is missing from the rows expected in top: the list leaves it out.
    files->Add(u"link").object.kind = eFsObject::Link;
    // Sea now has its own parent as a child, a loop in the folder structure. The rows of Sea are
    // still wave.jpg alone, so the entry that leads back up is not offered.
    files->Add(u"Photos/Sea/").children.push_back(files->Add(u"Photos/").object.id);
    const cNames top{"empty", "Photos", "A.txt", "b.txt"};
    Explore([&] {
        EXPECT_EQ(Call([&] { return Roots(); }), cNames{"Current file system (NTFS volume)"});
        EXPECT_TRUE(Shows<cNVWSelButton>(u"Existing files"));
        EXPECT_FALSE(Shows<cNVWSelButton>(u"Lost files"));
        WaitForRows(top);
        DoubleClick(*list, RowPoint(1, kOnName));
        WaitForRows({"Sea"});
        Press("DOWN RTRN");
        WaitForRows({"wave.jpg"});
        EXPECT_EQ(Call([&] { return tree->GetCurrentItem()->text; }), u"Sea");

        Click(Find<cLinkElement>(u"Current file system"));
        WaitForRows(top);
        ClickFolder(u"empty");
        Find<cStaticElement>(u"This folder is empty");
        EXPECT_FALSE(Shows<cEditChild>());
        Press("BKSP");
        WaitForRows(top);
        Click(Find<cEditChild>());
        // With the edit field in focus, BKSP takes back the typed letter and does not leave the
        // folder, so the rows of the top stay.
        Press("AC01 BKSP");
        WaitForRows(top);
        // The way so far was top, Photos, Sea, top, empty. BKSP went one step back along it, to
        // the second top, so the step before that is Sea. Had BKSP been entered as a new visit,
        // this click would lead to the empty folder.
        Click(Find<cLinkElement>(u"Previous folder"));
        WaitForRows({"wave.jpg"});

        Click(*Tab().GetBackButton()); // without a question, for nothing is lost
        WaitForStep(eStep::Disk);
    });
}

TEST_F(Explorer, TellsWhenAFolderCannotBeRead)
{
    // Both folders end in damage, but only Letters has yielded an entry before it. That entry
    // decides between the two messages: nothing could be read, or only a part.
    files->Add(u"Photos/").ends = eListing::Damaged;
    files->Add(u"Letters/").ends = eListing::Damaged;
    files->Add(u"Letters/one of many.txt");
    Explore([&] {
        ClickFolder(u"Photos");
        Find<cStaticElement>(u"This folder cannot be read");
        ClickFolder(u"Letters");
        Find<cStaticElement>(u"Parts of this folder cannot be read. A scan may find more");
        Screenshot("explorer-damaged-folder");
    });
}

TEST_F(Explorer, PutsTheStartOfALongPathIntoAMenu)
{
    // Three folder names of 41 characters each make a path too long for the bar, so its start has
    // to go into the menu.
    const std::u16string name(40, u'w');
    files->Add(name + u"1/" + name + u"2/" + name + u"3/file");
    Explore([&] {
        // Each round opens the only folder of the level. The wait is needed because the next DOWN
        // must meet the new list, not the old one.
        for (int level = 0; level < 3; ++level) {
            Press("DOWN RTRN");
            WaitUntilIdle();
        }
        EXPECT_FALSE(Shows<cLinkElement>(u"Current file system"));
        Click(Find<cNVWNaviBar>(), sPoint{15, 12});
        cButtonChild &root = Find<cButtonChild>(u"Current file system");
        Screenshot("explorer-path-menu");
        Click(root);
        // Rows are compared as narrow strings, so the wide name is converted first.
        WaitForRows({WideToHostText(name + u"1")});
    });
}

TEST_F(Explorer, TicksRowsAsAFileManagerDoes)
{
    for (const auto *name : {u"a", u"b", u"c", u"d", u"e"})
        files->Add(name, "data");
    // Each step starts from the ticks and the current row that the one before has left, so the
    // order matters. Shift with a move flips the rows it passes: with a, b and c ticked, Shift+End
    // from b clears b and c and ticks d and e. Shift+PgUp from e then flips e, d, c and b but not
    // a, where it lands. SPCE ticks a, and Shift+Home flips it back, which leaves d and e.
    const std::pair<std::string, cNames> steps[] = {
        {"LFSH+DOWN", {}},
        {"DOWN INS", {"a"}},
        {"LFSH+DOWN LFSH+UP", {"a", "b", "c"}},
        {"LFSH+END", {"a", "d", "e"}},
        {"KPMU", {"b", "c"}},
        {"LFSH+PGUP", {"d", "e"}},
        {"SPCE LFSH+HOME", {"d", "e"}},
        {"LCTL+AC01", {"a", "b", "c", "d", "e"}},
        {"KPSU", {}},
    };
    Explore([&] {
        const cNVWBtButton &next = Find<cNVWBtButton>(u"Recover");
        // After each step three views of the selection must agree: the ticks in the list, the
        // number of files collected, and the button, which is enabled only while something is
        // ticked.
        for (const auto &[keys, ticked] : steps) {
            Press(keys);
            EXPECT_EQ(Ticked(), ticked) << keys;
            EXPECT_EQ(Collect().fileCount, ticked.size()) << keys;
            EXPECT_EQ(Call([&] { return next.IsEnabled(); }), !ticked.empty()) << keys;
        }
        ClickRow(1, kOnName, "LCTL");
        // Nothing is ticked before these clicks. Ctrl has ticked b, and Shift carries the tick on
        // to d.
        ClickRow(3, kOnName, "LFSH");
        EXPECT_EQ(Ticked(), (cNames{"b", "c", "d"}));
        // By now c is ticked, so this Shift click takes the ticks from d back to c instead of
        // adding any. Only b is left, and the click on the box of e adds e without touching b.
        ClickRow(2, kOnName, "LFSH");
        ClickRow(4, kOnBox);
        EXPECT_EQ(Ticked(), (cNames{"b", "e"}));

        Click(Find<cBottomCircButton>(u"Select all"));
        EXPECT_EQ(Collect().fileCount, 5u);
        Click(Find<cBottomCircButton>(u"Clear the selection"));
        EXPECT_EQ(Ticked(), cNames{});
        ClickRow(0, kOnBox);
        Click(next);
        WaitForStep(eStep::Target);
    });
}

// Each file has a bit of its own for a size, so the total tells which are counted.
TEST_F(Explorer, CountsWhatItShowsAfterRandomClicks)
{
    // Three nested folders and one beside them, so that a tick on a folder has to reach through
    // several levels and yet stop at its neighbour.
    const std::u16string folders[] = {u"", u"Alpha/", u"Alpha/Beta/", u"Alpha/Beta/Gamma/", u"Delta/"};
    // Each folder gets three files: number 7, for example, goes to folders[7 % 5], which is
    // Alpha/Beta/, with a size of 1 << 7, or 128 bytes.
    for (int i = 0; i < 15; ++i)
        files->Add(folders[i % 5] + FormatWideText(u"%d", i)).object.size = 1u << i;
    const std::u16string labels[] = {u"Current", u"Alpha", u"Beta", u"Gamma", u"Delta"};
    Explore([&] {
        // Visits the folders one by one and gathers the ticked files as bits. Folder rows begin
        // with a letter and add nothing themselves; their files are met when the folder has its
        // turn. With files 0 and 5 ticked the result is 1 + 32 = 33, the same number as the sum of
        // their sizes.
        const auto lookEverywhere = [&] {
            uint64_t shown = 0;
            for (const std::u16string &label : labels) {
                ClickFolder(label);
                WaitUntilIdle();
                for (const std::string &name : Ticked())
                    shown |= std::isdigit(name[0]) ? 1u << std::stoi(name) : 0;
            }
            return shown;
        };
        // The result is not needed here. The labels name a parent before its children, so this
        // walk opens the whole tree before the random clicks look for its folders.
        lookEverywhere();
        // The seed is fixed and the standard lays down the sequence of this generator, so a
        // failure comes back with the same clicks.
        std::mt19937 random(14);
        for (int round = 0; round < 6; ++round) {
            for (int click = 0; click < 25; ++click) {
                // From 0 to 3. Row 3 lies below the last row in Gamma and Delta, which have three
                // files each, so clicks past the end occur too. Used for a label it is shifted by
                // one, so the root is left out.
                const size_t which = random() % 4;
                if (random() % 2 == 0)
                    ClickRow(int(which), kOnBox);
                else
                    ClickFolder(labels[1 + which], random() % 2 == 0 ? kOnBox : 26);
            }
            // Taken before the walk, so that the total belongs to the state the clicks have left
            // and not to one the visits might have changed. A mismatch ends the body, since later
            // rounds build on these ticks.
            const uint64_t counted = Collect().totalBytes;
            ASSERT_EQ(lookEverywhere(), counted);
        }
    });
}

TEST_F(Explorer, SortsByDateAndSize)
{
    const auto add = [&](const char16_t *name, uint64_t size, uint32_t modified) {
        cFSObject &file = files->Add(name).object;
        file.size = size;
        file.modified = modified;
    };
    // The values lie at the edges: a file without a time, sizes just below and exactly at 1 MB, a
    // size with the highest bit set, and two files with the same date.
    add(u".profile", 1 << 30, kNoTime);
    add(u"b.DOCX", (1 << 20) - 1, 2000);
    add(u"c.vhd", 1ull << 63, 1000);
    add(u"d.jpg", 1 << 20, 1000);
    Explore([&] {
        // The rows are still in the order of names. The dot of .profile begins the name and makes
        // no extension, while DOCX is known in capitals as well.
        EXPECT_EQ(Call([&] { return Column(list->kTypeColumn); }),
                  (cNames{"File", "Document", "File", "Image"}));
        EXPECT_EQ(Call([&] { return Column(list->kSizeColumn); }),
                  (cNames{"1.0 GB", "1023 KB", "8589934624.0 GB", "1 MB"}));
        const auto sortBy = [&](int column) {
            Click(*Call([&] { return list->GetHeader().GetColumnButton(column); }));
        };
        // The oldest come first and the file without a time last. c.vhd and d.jpg share a date and
        // fall back on their names; the second click turns the whole order round, this pair
        // included.
        sortBy(list->kDateColumn);
        WaitForRows({"c.vhd", "d.jpg", "b.DOCX", ".profile"});
        sortBy(list->kDateColumn);
        WaitForRows({".profile", "b.DOCX", "d.jpg", "c.vhd"});
        // c.vhd must come last. Compared as signed numbers, 1 << 63 would be negative and come
        // first.
        sortBy(list->kSizeColumn);
        WaitForRows({"b.DOCX", "d.jpg", ".profile", "c.vhd"});
        // Row 1 is d.jpg by now, and b.DOCX before the sorting. The total of 1 << 20 shows that
        // the tick went to the file in sight.
        ClickRow(1, kOnBox);
        EXPECT_EQ(Collect().totalBytes, 1u << 20);
    });
}

TEST_F(Explorer, SearchesAndOffersWhatItFound)
{
    // The files have 1, 2 and 4 bytes, so a total tells which of them are selected.
    files->Add(u"Letters/to Anna.txt", "1");
    files->Add(u"Anna.jpg", "22");
    files->Add(u"Berta.jpg", "4444");
    Explore([&] {
        SearchFor(u"nobody");
        Find<cStaticElement>(u"No files found");
        // The space in front is dropped and case does not count, yet the tree shows the text as it
        // was typed, in small letters.
        SearchFor(u" anna");
        WaitForRows({"Anna.jpg", "to Anna.txt"});
        EXPECT_EQ(Call([&] { return tree->GetCurrentItem()->text; }), u"Found “anna”");
        // The button is looked up in the capture, thus before Call runs the body, which only reads
        // its state.
        EXPECT_FALSE(
            Call([&, &button = Find<cBottomCircButton>(u"encoding")] { return button.IsEnabled(); }));
        SearchFor(u"ext:txt");
        WaitForRows({"to Anna.txt"});
        // A search is a step of the history like a folder: BKSP leads from the second search back
        // to the results of the first.
        Press("BKSP");
        WaitForRows({"Anna.jpg", "to Anna.txt"});
        Press("DOWN SPCE");
        EXPECT_EQ(Collect().totalBytes, 2u);
        // The volume is one of the three roots and three searches have run, so not each search has
        // left a root of its own.
        EXPECT_EQ(Call([&] { return Roots().size(); }), 3u);
    });
}

TEST_F(Explorer, SaysWhereASearchWasInVainAndGivesTheListBack)
{
    files->Add(u"Letters/to Anna.txt", "1");
    files->Add(u"Berta.jpg", "4444");
    Explore([&] {
        const cNames whole{"Letters", "Berta.jpg"};
        SearchFor(u"nobody");
        Find<cStaticElement>(u"No files found");
        // At the top the message names no folder. Further down, inside Letters, it does.
        EXPECT_FALSE(Shows(u"No files found in"));
        ClickFolder(u"Current");
        WaitForRows(whole);
        SearchFor(u"nobody");
        // An empty search text ends the vain search and brings back the list of the folder.
        SearchFor(u"");
        WaitForRows(whole);

        ClickFolder(u"Letters");
        WaitForRows({"to Anna.txt"});
        // Berta.jpg exists, but beside Letters and not in it: a search covers the current folder
        // and what lies below.
        SearchFor(u"Berta");
        Find<cStaticElement>(u"No files found in “Letters”");
        ClickFolder(u"Letters");
        WaitForRows({"to Anna.txt"});

        SearchFor(u"Anna");
        ClickFolder(u"Search results");
        WaitForRows({"Found “Anna”"});
        // Searching from the results looks only through what was found before, so Berta.jpg is
        // missed here as well.
        SearchFor(u"Berta");
        Find<cStaticElement>(u"No files found in “Search results”");
    });
}

TEST_F(Explorer, SelectsAllThatASearchHasFoundAndNothingElse)
{
    files->Add(u"Letters/Anna.txt", "1");
    files->Add(u"Anna.jpg", "22");
    files->Add(u"Berta.jpg", "4444");
    Explore([&] {
        // The same button serves throughout, so the reference is kept while lists and searches
        // change around it.
        const auto &all = Find<cBottomCircButton>(u"Select all");
        SearchFor(u"nobody");
        Find<cStaticElement>(u"No files found");
        EXPECT_FALSE(Call([&] { return all.IsEnabled(); }));
        SearchFor(u"ext:txt");
        WaitForRows({"Anna.txt"});
        Click(all);
        EXPECT_EQ(Ticked(), cNames{"Anna.txt"});
        EXPECT_EQ(Collect().totalBytes, 1u);

        // The next search has to start from the volume again; among the results of ext:txt there
        // is no Berta.jpg.
        ClickFolder(u"Current");
        WaitForRows({"Letters", "Anna.jpg", "Berta.jpg"});
        SearchFor(u"berta");
        WaitForRows({"Berta.jpg"});
        Click(all);
        // Anna.txt with 1 byte from the first search and Berta.jpg with 4 from the second:
        // selecting in one search keeps the ticks of another.
        EXPECT_EQ(Collect().totalBytes, 5u) << "of both searches";

        ClickFolder(u"Current");
        WaitForRows({"Letters", "Anna.jpg", "Berta.jpg"});
        // Clearing at the top also takes the ticks that were set in the lists of the searches,
        // hence the total of 0.
        Click(Find<cBottomCircButton>(u"Clear the selection"));
        EXPECT_EQ(Collect().totalBytes, 0u);
        // 1 + 2 + 4 = 7. Anna.txt and Berta.jpg also stand in search results, and counting them
        // there again would give 12.
        Click(all);
        EXPECT_EQ(Collect().totalBytes, 7u) << "each file once";
    });
}

TEST_F(Explorer, ShowsWhatASearchFindsAtOnceAndKeepsItWhenStopped)
{
    files->Add(u"Anna.jpg", "1");
    // The listing of this folder is held back, so the search cannot end by itself and stays busy
    // until it is stopped.
    files->heldFolder = files->Add(u"Endless/").object.id;
    Explore([&] {
        SearchFor(u"anna");
        // Both must hold at the same moment: the find is in the list while the search is still
        // running.
        WaitFor([&] { return Tab().IsBusy() && Column() == cNames{"Anna.jpg"}; });
        Click(Find<cLinkElement>()); // the search has turned it into a stop
        WaitForRows({"Anna.jpg"});
        EXPECT_EQ(Call([&] { return Roots().back(); }), "Search results");
    });
}

TEST_F(Explorer, SaysThatThereAreMoreFilesThanASearchAnswers)
{
    // One file more than the 10000 that a search answers, the least that brings up the longer
    // title.
    for (int i = 0; i < 10'001; ++i)
        files->Add(FormatWideText(u"%d", i));
    Explore([&] {
        SearchFor(u"*");
        // The number of roots alone would not do: the title is compared only after the search has
        // ended.
        WaitFor([&] { return !Tab().IsBusy() && Roots().size() == 2; });
        EXPECT_EQ(Call([&] { return Roots().back(); }), "Search results: the first 10000, there are more");
    });
}

TEST_F(Explorer, TicksAFolderOfTheTreeByKeys)
{
    files->Add(u"Photos/sea.jpg", "22");
    Explore([&] {
        ClickFolder(u"Photos");
        WaitForRows({"sea.jpg"});
        // The click has left the keys with the tree, so SPCE ticks the folder there and with it
        // the file in the list.
        Press("SPCE");
        EXPECT_EQ(Ticked(), cNames{"sea.jpg"});
        EXPECT_EQ(Collect().totalBytes, 2u);
    });
}

TEST_F(Explorer, IgnoresAllButStopAndCloseWhileTheDiskTakesItsTime)
{
    files->Add(u"Folder/file", "data");
    Explore([&] {
        // Something must be selected first, or Recover would be disabled and the click on it
        // further down would prove nothing.
        ClickRow(0, kOnBox);
        files->isHeld = true;
        SearchFor(u"file");
        WaitFor([&] { return Tab().IsBusy(); });
        Settle();
        // RTRN stops the search. The disk has answered nothing so far, so the step says that no
        // files were found.
        Press("RTRN");
        Find<cStaticElement>(u"No files found");

        ClickFolder(u"Folder");
        WaitFor([&] { return Tab().IsBusy(); });
        // None of these may act while the folder is being read; the checks below want the tab
        // still visible and still busy.
        for (const auto *button : {u"Recover", u"Select all", u"encoding", u"Back to"})
            Click(Find<cGenButtonChild>(button));
        Press("BKSP");
        Settle();
        EXPECT_TRUE(Call([&] { return Tab().IsVisible() && Tab().IsBusy(); }));
        EXPECT_TRUE(Shows(u"Select all"));

        AskToClose();
        Find(u"Close the wizard?");
        // The disk answers while the question is open. The reading ends behind it, and after No
        // the folder is listed as if nobody had asked.
        files->isHeld = false;
        WaitFor([&] { return !Tab().IsBusy(); });
        Answer(u"Close the wizard?", u"No");
        WaitForRows({"file"});

        // Once more with the disk held: this time the answer is Yes, and the wizard has to end in
        // the middle of reading.
        files->isHeld = true;
        Press("BKSP");
        WaitFor([&] { return Tab().IsBusy(); });
        Click(Find<cBottomCircButton>(u"Close"));
        Answer(u"Close the wizard?", u"Yes");
        WaitForEnd();
    });
}

TEST_F(Explorer, OffersTheBestResultFirstAndFiltersLostFiles)
{
    // The results are added in another order than the one expected of the roots, where the files
    // without a file system come last.
    AddFile(AddResult(eFsType::Unknown), 10, 5, u"0001.jpg");
    AddFile(AddResult(eFsType::Fat32, u"WEAK", 255), 10, 5, u"weak");
    AddFile(AddResult(eFsType::ExFat, u"EARLIER", 1), 10, 5, u"earlier", true, 0, 3 << 20);
    // This result has no file with data and must not appear among the roots.
    AddResult(eFsType::Ntfs, u"NOTHING");
    results.back().hasFileWithData = false;
    AddFile(AddResult(eFsType::ExFat, u"", 1), 10, 5, u"later");
    auto &best = AddResult(eFsType::Ntfs, u"Data", 1);
    // Folders 6 and 7 lie in folder 5, the top of this result. Each gets one file below, a lost
    // one in mixed and a kept one in sound.
    best.PutFolder(6, {5, u"mixed", {1}});
    best.PutFolder(7, {5, u"sound", {1}});
    AddFile(best, 10, 5, u"lost");
    AddFile(best, 11, 5, u"kept", false);
    AddFile(best, 12, 6, u"lost");
    AddFile(best, 13, 7, u"kept", false);
    results.back().hasAvailableFiles = true;
    // Bit 1 stands for lost files and bit 2 for existing ones. Thus mixed with 3 appears under
    // both filters, while sound with 2 vanishes under Lost files.
    results.back().folderFlags = {{5, 3}, {6, 3}, {7, 2}};
    // Moves the best result from the end of the list to its front. The place in the list does not
    // explain the order of the others: later, added after EARLIER and smaller, still comes before
    // it.
    results.splice(results.begin(), results, std::prev(results.end()));
    Explore([&] {
        EXPECT_EQ(Call([&] { return Roots(); }),
                  (cNames{"Data (NTFS, 8 KB, 4 files)", "Found files (ExFAT, 2 KB, 1 files)",
                          "EARLIER (ExFAT, 3 MB, 1 files)", "WEAK (FAT32, 2 KB, 1 files)",
                          "Files found by content"}));
        WaitForRows({"mixed", "sound", "kept", "lost"});
        ClickRow(0, kOnBox);
        // Choosing this filter changes nothing in the list, so there is no question and the tick
        // stays.
        Click(Find<cNVWSelButton>(u"All files"));
        EXPECT_EQ(Ticked(), cNames{"mixed"});

        // Another filter would drop the ticks, so it asks first and changes the list only after a
        // Yes.
        Click(Find<cNVWSelButton>(u"Lost files"));
        Find(u"Clear the selection?");
        Press("RTRN"); // one too many is no yes
        WaitForStep(eStep::Explorer);
        EXPECT_EQ(Ticked(), cNames{"mixed"});
        Click(Find<cNVWSelButton>(u"Lost files"));
        Answer(u"Clear the selection?", u"Yes");
        WaitForRows({"mixed", "lost"});
        EXPECT_EQ(Ticked(), cNames{});
        Click(Find<cNVWSelButton>(u"Existing files"));
        WaitForRows({"mixed", "sound", "kept"});
        // Two files are counted, kept at the top and kept in sound. The folder mixed is ticked
        // too, but its lost file is filtered out and does not count.
        Click(Find<cBottomCircButton>(u"Select all"));
        EXPECT_EQ(Collect().fileCount, 2u);
    });
}

TEST_F(Explorer, OffersTheMountedVolumeBesideFilesFoundByContent)
{
    files->Add(u"photos/sea.jpg", "data");
    // The folder is there already through its file. It gets a size of its own to show that the
    // size column stays empty for folders.
    files->Add(u"photos/").object.size = 4096;
    AddFile(AddResult(eFsType::Unknown), 10, 5, u"0001.jpg");
    Explore([&] {
        WaitForRows({"0001.jpg"});
        // The same result now counts as mostly named and is shown again; this time the mounted
        // volume is in front. Both stay among the roots.
        results.back().areMostlyNamed = true;
        Call([&] { Tab().ShowResults(results, area); });
        WaitForRows({"photos"});
        EXPECT_EQ(Call([&] { return Column(cNVWFileListView::kSizeColumn); }), cNames{""});
        // The filter leads to the lost file, which is in the other root, and going back to All
        // files stays there.
        Click(Find<cNVWSelButton>(u"Lost files"));
        WaitForRows({"0001.jpg"});
        Click(Find<cNVWSelButton>(u"All files"));
        WaitForRows({"0001.jpg"});
        EXPECT_EQ(Call([&] { return Roots().size(); }), 2u);
    });
}

TEST_F(Explorer, NamesTheProgramThatMayKnowTheNamesOfFilesFoundByContent)
{
    AddFile(AddResult(eFsType::Unknown), 10, 5, u"0001.jpg");
    files->Add(u"sea.jpg", "data");
    files->type = eFsType::Ext;
    Explore([&] {
        WaitForRows({"0001.jpg"});
        Find(u"Tessaro for Linux and Mac disks");
        // The hint belongs to the view of files without names; it goes once the volume with its
        // own names is in front.
        results.back().areMostlyNamed = true;
        Call([&] { Tab().ShowResults(results, area); });
        WaitForRows({"sea.jpg"});
        EXPECT_FALSE(Shows(u"Tessaro for Linux and Mac disks"));
    });
}

TEST_F(Explorer, SaysWhenThereAreNoFilesAndLetsGoWithoutAQuestion)
{
    Explore([&] {
        // This record has no file system attached and there are no results, so the step has
        // nothing to list and shows its page for that case.
        sPartRecord bare(disk, 0, 100);
        Call([&] { Tab().ShowResults(results, bare); });
        Find<cNoFilesChild>(u"No files found");
        EXPECT_FALSE(Shows(u"Select all"));
        Screenshot("explorer-no-files");
        Click(*Tab().GetBackButton());
        WaitForStep(eStep::Disk);
    });
}

TEST_F(Explorer, OffersToSelectAllOnlyWhereThereIsSomething)
{
    Explore([&] {
        Find<cStaticElement>(u"This folder is empty");
        const auto &all = Find<cBottomCircButton>(u"Select all");
        EXPECT_FALSE(Call([&] { return all.IsEnabled(); }));
        // The file comes after the folder was listed. Only showing the results again makes the
        // step read anew, and the same button must then be enabled.
        files->Add(u"sea.jpg", "data");
        Call([&] { Tab().ShowResults(results, area); });
        WaitForRows({"sea.jpg"});
        EXPECT_TRUE(Call([&] { return all.IsEnabled(); }));
    });
}

TEST_F(Explorer, ReadsShortNamesOfAMountedVolumeInTheChosenCodePage)
{
    // A short name is stored as eight characters and three of the extension, padded with spaces.
    // Its first byte becomes 0x9A, which is Ü in the Western DOS code pages and Ъ in 866. The
    // image must contain this entry, or there would be no byte to write to.
    const auto card = OpenImage("fat12");
    *std::ranges::search(card->Bytes(), std::string_view("EMPTY   BIN")).begin() = 0x9A;
    sPartRecord volume(*card, 0, uint64_t(card->GetBlockCount()));
    ASSERT_TRUE(cVFSDetectManager().DetectAndAttach(volume));
    const auto expectFile = [&](const std::string &name) {
        Explore([&] {
            Call([&] { Tab().ShowResults(results, volume); });
            // The volume holds other files too, so it waits for this one name instead of comparing
            // the whole column.
            WaitFor([&] { return !Tab().IsBusy() && std::ranges::count(Column(), name) == 1; });
        });
    };
    expectFile("Ümpty.bin");
    // The volume stays attached from before: the changed setting has to take effect at the next
    // listing.
    GetSettings().SetUInt32(settings::kDosCodePage, 866);
    expectFile("Ъmpty.bin");
}

TEST_F(Explorer, ListsAgainInAnotherEncoding)
{
    auto &store = AddResult(eFsType::Fat);
    // The name is the single byte 0xE0, which reads à in code page 1252 and as the Cyrillic а in
    // 1251.
    store.PutFolder(6, {5, "\xE0", {1}});
    store.AddFlags(6, vrfs_flag::kDeleted);
    AddFile(store, 10, 6, u"file");
    results.back().record.Find<cVFS>()->SetCodePage(1252);
    Explore([&] {
        WaitForRows({"à"});
        Press("DOWN RTRN");
        WaitForRows({"file"});
        Press("DOWN SPCE");
        const auto choose = [&](int codePage) {
            Click(Find<cBottomCircButton>(u"encoding"));
            cComboBoxChild &pages = Find<cComboBoxChild>();
            Screenshot("explorer-encoding");
            EXPECT_EQ(Call([&] { return pages.GetSelectedId(); }), FindCodePageIndex(1252));
            // With no code page selected, OK must not close the dialog: the focus goes back to the
            // box, which the wait further down confirms. Only then is a real choice made.
            Call([&] { pages.SelectItem(-1); });
            cNVWBtButton &ok = Find<cNVWBtButton>(u"OK");
            WaitFor([&] { return pages.IsOnFocusPath(); });
            Call([&] { ok.RequestFocus(); });
            WaitFor([&] { return ok.HasFocus(); });
            Press("SPCE");
            WaitFor([&] { return pages.IsOnFocusPath(); });
            Call([&] { pages.SelectItem(FindCodePageIndex(codePage)); });
            Press("RTRN");
        };
        // The page in use is chosen again: nothing is listed anew, so there is no question and the
        // tick stays.
        choose(1252);
        WaitForStep(eStep::Explorer);
        EXPECT_EQ(Ticked(), cNames{"file"});
        choose(1251);
        Answer(u"Clear the selection?", u"No");
        EXPECT_EQ(Ticked(), cNames{"file"});
        choose(1251);
        // After Yes the list starts again at the top, so the folder itself is the row, with its
        // name read anew. BKSP finds no way back into the old listing.
        Answer(u"Clear the selection?", u"Yes");
        WaitForRows({"а"});
        Press("BKSP");
        WaitForRows({"а"});
        EXPECT_EQ(Collect().fileCount, 0u);
        Find<cTreeItemElement>(u"а");
    });
}

} // namespace
} // namespace tessaro
