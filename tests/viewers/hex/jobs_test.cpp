// Searching, the marks, and saving, as people do it.

#include "base/settings/keys.h"
#include "gui/controls/labels/radio_panel.h"
#include "io/images/open_source.h"
#include "storage/part_record.h"
#include "viewers/hex/hex_stage.h"

#include <csignal>
#include <sys/resource.h>

namespace tessaro {
namespace {

class HexJobs : public HexStage {
protected:
    // Kind 1 looks for text, 2 for hex values and 3 for hex values with ? for any digit. Direction
    // 1 goes on from the cursor and 2 goes back.
    struct sSearch {
        std::u16string_view text;
        int kind = 2;
        int direction = 1;
        bool enumerates = false;
    };

    void Search(const sSearch &search)
    {
        // The form comes up as it was last left, so kind, direction and listing are set for every
        // search, not only where they differ from the default.
        Fill(keys::kFind, {[&] {
                               Choose(1, search.kind);
                               Choose(2, search.direction);
                               Tick(2, search.enumerates);
                           },
                           [&] { Edit(0).SetText(search.text); }});
    }

    // In the chooser.
    void Name(
        const std::string &keys, const std::string &name, const std::function<void()> &options = [] {})
    {
        // The options come first and the name last, so that the focus is on the name when Fill
        // presses Enter.
        Fill(keys, {options, [&] {
                        cEditChild &field = *Find<cEditChild>(); // the one nearest to the root
                        field.SetText(HostToWideText(folder / name));
                        field.RequestFocus();
                    }});
    }
    void PressInMarks(int button)
    {
        Call([&] {
            All<cAppBarChild>(*marks).at(0)->PostAction(
                std::make_shared<cAppBarChild::cAppBarAction>(button, 0));
        });
    }

    void ExpectSaved(const std::string &name, cByteView bytes, cHere here = cHere::current())
    {
        // The file fills while the job runs, so its content is asked for until it is complete.
        // Only then is it worth waiting for the stage.
        Until([&] { return ContentOf(folder / name) == bytes.Text(); }, here);
        AwaitStage(here);
    }
};

TEST_F(HexJobs, FindsOnAndBackAndInsideTheSelection)
{
    Show(FileOf(CountingBytes(1000)), [&] {
        Search({u"Ab", 1});
        // Case does not count: "Ab" first matches the bytes 41 42 and then, with F3, 61 62.
        ExpectCursor(0x41);
        screen.Press("FK03");
        ExpectCursor(0x61);
        Select(600, 0);
        Search({u"1? 11", 3, 2});
        // Position 600 is 0x258. Going back from there, the nearest byte 1x followed by 11 is the
        // pair 10 11 at 0x210, and the next is at 0x110.
        ExpectCursor(0x210);
        screen.Press("FK03");
        ExpectCursor(0x110);

        Select(0x120, 0x20);
        Search({u"40"});
        // The selection ends at 0x13F. The value 40 lies at 0x40 and 0x140, just outside on either
        // side.
        Answer(u"Pattern was not found!", u"Ok");
        ExpectCursor(0x120);

        Search({u"4g"});
        // A g is no hex digit, so the form stays open with the focus on the text.
        Until([&] { return Front() != &stage && Edit(0).HasFocus(); });
        screen.Press("ESC");
        AwaitStage();
    });
}

TEST_F(HexJobs, ListsHitsAsMarksThatAreEditedSavedAndLoaded)
{
    Show(FileOf(CountingBytes(600)), [&] {
        Search({.text = u"05", .enumerates = true});
        // 05 is at 0x5, 0x105 and 0x205. Listing them leaves the cursor on the last one, which is
        // also the selected line.
        ExpectCursor(0x205);
        const cListViewChild &list = *All<cListViewChild>(*marks).at(0);
        Call([&] {
            EXPECT_TRUE(marks->IsVisible());
            EXPECT_EQ(list.GetCellText(list.GetNextSelectedItemId(), 0), u"0x00000205");
        });
        ClickIn(list, {20, 30});
        screen.Press("RTRN");
        ExpectCursor(5);
        // Button 3 opens the menu of the first line, so the hit at 5 goes and the other two stay.
        ClickIn(list, {20, 30}, 3);
        ClickOn(u"Delete");
        const cMarkedPositions two{{0x105, u"Hex values: 05"}, {0x205, u"Hex values: 05"}};
        Until([&] { return marks->GetMarks() == two; });
        AwaitStage();

        PressInMarks(20);
        Name("", "list");
        // The chooser adds the ending. The file has a head of 8 bytes and 24 for each of the two
        // marks.
        Until([&] { return ContentOf(folder / "list.hplst").size() == 8 + 2 * 24; });
        AwaitStage();
        // Something for the load to remove: No replaces the list, so both of these go, even the
        // one at a position that the file has too.
        Call([&] { marks->AddMarks(std::vector<int64_t>{1, 0x105}, u"mine"); });
        PressInMarks(10);
        Name("", "list.hplst");
        Answer(u"Append new positions to the current list?", u"No");
        Until([&] { return marks->GetMarks() == two; });
        AwaitStage();

        PressInMarks(40);
        Answer(u"Are you sure you want to destroy list?", u"Yes");
        Until([&] { return list.GetItemCount() == 0; });
    });
}

TEST_F(HexJobs, EndsASearchSilentlyOnEscapeAndWithItsWindow)
{
    cFailingIO slow(1 << 20);
    slow.Fails().readDelay = std::chrono::milliseconds(10); // more than a minute for all
    Show(FileOn(slow), [&] {
        Search({u"DE AD BE EF"});
        Until([&] { return viewer->IsBusy() && Front() == &stage; });
        // The key for going to a position must open nothing during a search. If a form came up,
        // Escape would close that and the search would run on.
        screen.Type("LCTL+AC05 ESC");
        AwaitStage();
        screen.Type("RGHT FK03");
        // The steps end here with the search still running, so the window closes under it. Cursor
        // 1 shows that the search before had left it at 0.
        Until([&] { return viewer->IsBusy() && grid->GetCursor() == 1; });
    });
}

TEST_F(HexJobs, GoesOnWhileTheDiskHangs)
{
    const auto disk = std::make_shared<cSignal>(cSignal::eReset::Manual);
    Show(FileOf(std::make_unique<cHangingHandle>(100'000, disk)), [&] {
        screen.Press("LCTL+END");
        // Moving needs only the size, so the cursor gets to the last byte although none has been
        // read.
        ExpectCursor(99'999);
        Search({.text = u"07", .direction = 2});
        Until([&] { return viewer->IsBusy() && Front() == &stage; });
        screen.Press("ESC");
        // Escape has to end the search while its read still hangs, and the cursor stays where it
        // was.
        ExpectCursor(99'999);
        Select(1, 2);
        screen.Press("LCTL+AC09"); // a link that is not known
        Answer(u"Unable to read selected data fragment!", u"Ok");

        disk->Signal();
        ExpectRow(cSheet::kInspector, 1, u"0x0707"); // the screen follows by itself
    });
}

TEST_F(HexJobs, SavesTheSelectionOrAllButNeverOverTheSource)
{
    const std::vector<uint8_t> bytes = CountingBytes(4096);
    WriteContent(folder / "disk01", cByteView(bytes).Text());
    const std::unique_ptr<cBaseIO> disk = OpenSource(folder / "disk01");
    // Eight sectors of 512 bytes, so the partition covers the whole file. The viewer gets a
    // pointer to the record, which therefore has to outlive Show.
    const sPartRecord record(*disk, 0, 8);
    const auto inKilobytes = [&] {
        cExtraPropsProvider &panel = *Find<cExtraPropsProvider>();
        EXPECT_EQ(All<cEditChild>(panel).at(1)->GetText(), u"KB");
        All<cEditChild>(panel).at(0)->SetText(u"3");
    };
    Show(std::make_unique<cRawIOGridDataProvider>(disk->Clone()), [&] {
        Call([&] { viewer->SetSourcePartition(&record); });
        Select(10, 5);
        Name(keys::kSaveAs, "part");
        ExpectSaved("part", cByteView(bytes).Sub(10, 5));
        // Item 2 saves all 4096 bytes instead of the five selected, so the file from before has to
        // be replaced, not just written into.
        Name(keys::kSaveAs, "part", [&] { Find<cRadioPanel>()->Select(2); });
        Answer(u"Do you want to overwrite this file?", u"Yes");
        ExpectSaved("part", bytes);
        Name(keys::kSaveAs, "disk01");
        Answer(u"Unable to create target file!", u"Ok");

        Select(0, 0);
        Name(keys::kSplit, "piece#1.bin", inKilobytes);
        // Pieces of 3 KB start at 0 and 3072. They are numbered from 0, so piece1 holds the last
        // 1024 bytes.
        ExpectSaved("piece1.bin", cByteView(bytes).Sub(3072));
        Name(keys::kSplit, "piece#1.bin");
        Answer(u"Do you want to overwrite this file?", u"No");
        for (const char *name : {"disk", "a#b#"}) { // the second fragment of the first would be the source
            AwaitStage();
            Name(keys::kSplit, name);
            Answer(u"Unable to create target file!", u"Ok");
        }

        Select(1000, 1);
        Name(keys::kImage, "image");
        // Byte 1000 lies in the sector from 512 to 1023, and the image has to hold that sector
        // whole. It is searched for because the file holds more than the data.
        Until([&] {
            return ContentOf(folder / "image.vymsp").find(cByteView(bytes).Sub(512, 512).Text()) !=
                   std::string::npos;
        });
        AwaitStage();
    });
    // After all the refused targets the source file still has to be as it was written.
    EXPECT_EQ(ContentOf(folder / "disk01"), cByteView(bytes).Text());
}

TEST_F(HexJobs, SaysSoWhenTheSourceIsBadOrTheTargetFull)
{
    cFailingIO disk(4000);
    disk.Fails().badBlocks = {0};
    Show(FileOn(disk), [&] {
        Name(keys::kSaveAs, "bad");
        // Nothing is selected, so all would be saved, with the bad block 0 in it. Saving has to
        // fail instead of putting markers into the file.
        Answer(u"Unable to read selected data fragment!", u"Ok");

        // Starts behind the bad block and ends at 2,000,512, inside the 4000 * 512 = 2,048,000
        // bytes of the disk.
        Select(512, 2'000'000);
        rlimit usual{};
        getrlimit(RLIMIT_FSIZE, &usual);
        // Stands in for a full disk: no file may grow past 1,000,000 bytes, half of what is saved.
        // The hard limit stays, or the usual one could not be set again.
        const rlimit small{1'000'000, usual.rlim_max};
        // By default this signal ends the process. When it is ignored, the write itself fails and
        // the viewer can report it.
        std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
        Name(keys::kSaveAs, "full");
        Answer(u"Failed to save data!", u"Ok");
        // The limit holds for the whole process, so it is lifted once the message shows that the
        // save has failed.
        setrlimit(RLIMIT_FSIZE, &usual);
    });
}

} // namespace
} // namespace tessaro
