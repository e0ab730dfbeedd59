// What the hex viewer's forms refuse and remember, and its buttons and rows.

#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "gui/controls/bars/app_bar_child.h"
#include "viewers/hex/hex_stage.h"
#include "viewers/hex/panels/status_strip.h"
#include "viewers/templates/parser.h"

namespace tessaro {
namespace {

class HexForms : public HexStage {
protected:
    // The form stays, with the focus on that field.
    void ExpectRefused(size_t field, cHere here = cHere::current())
    {
        // The focus first goes to field 0, so finding it on the refused field later shows that the
        // form moved it there. This tells nothing for field 0 itself.
        Call([&] { Edit(0).RequestFocus(); });
        screen.Press("RTRN");
        Until([&] { return Front() != &stage && Edit(field).HasFocus(); }, here);
    }
    void PressIn(cChildElement &panel, int group, int item = 0)
    {
        // Posts the action to the first bar in the panel instead of clicking, so the place of the
        // button on the screen does not matter.
        Call([&] {
            All<cAppBarChild>(panel).at(0)->PostAction(
                std::make_shared<cAppBarChild::cAppBarAction>(group, item));
        });
    }
    // Enter in a row of the property sheet.
    void Activate(std::u16string_view label)
    {
        ClickOn(label);
        screen.Press("RTRN");
    }
};

TEST_F(HexForms, FindsSoManyHitsAtOnePlaceOfEachBlock)
{
    // Indexes for Edit, which also counts the fields inside combo boxes. They change when a field
    // is put in before them.
    enum eEdit : size_t { kOffset = 3, kStep, kMaximum };
    Show(FileOf(CountingBytes(2000)), [&] {
        screen.Press(keys::kFind);
        AwaitForm();
        Call([&] {
            Choose(1, 2);
            Choose(2, 1);
            Edit(0).SetText(u"07");
            Tick(1, true);
            Edit(kOffset).SetText(u"512");
            Edit(kStep).SetText(u"512");
        });
        // The offset has to be smaller than the step: 512 in a block of 512 would be the first
        // byte of the next one.
        ExpectRefused(kOffset);
        Call([&] { Edit(kStep).SetText(u"0"); });
        ExpectRefused(kStep);
        Call([&] {
            Edit(kOffset).SetText(u"7");
            Edit(kStep).SetText(u"512");
            Tick(2, true);
            Tick(3, true);
            Edit(kMaximum).SetText(u"100000");
        });
        // Offset and step are valid by now, so the refusal moves on to the maximum.
        ExpectRefused(kMaximum);
        Call([&] { Edit(kMaximum).SetText(u"3"); });
        screen.Press("RTRN");
        const std::u16string label = u"Hex values: 07";
        // The value 07 comes every 256 bytes, but at offset 7 of each 512 only at 7, 519, 1031 and
        // 1543. The maximum of 3 leaves out the last.
        Until([&] { return marks->GetMarks() == cMarkedPositions{{7, label}, {519, label}, {1031, label}}; });

        // It comes up again as it was left.
        Select(0, 0);
        Fill(keys::kFind, {[&] {
                               // Offset "7" and maximum "3", joined to check both at once.
                               EXPECT_EQ(Edit(kOffset).GetText() + Edit(kMaximum).GetText(), u"73");
                               // With the offset still on, 09 at position 9 would not be a hit, as
                               // it is not at place 7 of its block.
                               Tick(1, false);
                               Tick(2, false);
                           },
                           [&] { Edit(0).SetText(u"09"); }});
        ExpectCursor(9);
    });
}

TEST_F(HexForms, GoesWhereItWentBefore)
{
    Show(FileOf(CountingBytes(10000)), [&] {
        Fill(keys::kGoTo, {[&] {
                               Choose(1, 1);
                               Choose(2, 1);
                           },
                           [&] { Edit(0).SetText(u"10"); }});
        ExpectCursor(10);
        screen.Press(keys::kGoTo);
        AwaitForm();
        Call([&] {
            Choose(1, 2);
            Choose(2, 5);
        });
        Call([&] {
            Edit(0).SetText(u"2");
            Edit(2).SetText(u"5001"); // more than half the data
            Edit(4).SetText(u"10000");
        });
        // A block of 5001 bytes would not fit twice into 10000.
        ExpectRefused(2);
        Call([&] { Edit(2).SetText(u"512"); });
        // 10000 is larger than the block of 512, and 2 * 512 + 10000 would lie past the end.
        ExpectRefused(4);
        Call([&] { Edit(4).SetText(u"100"); });
        screen.Press("RTRN");
        // Block 2 of 512 bytes starts at 1024, and 100 more gives 1124.
        ExpectCursor(1124);
        // Picks the earlier of the two places gone to, 10 and not 1124. The empty step only adds
        // one more Call before Enter.
        Fill(keys::kGoTo, {[&] { Choose(0, 2); }, [] {}});
        ExpectCursor(10);
    });
}

TEST_F(HexForms, ButtonsAndRowsDoAsTheKeys)
{
    cMemoryIO disk(CountingBytes(10240));
    Show(FileOn(disk), [&] {
        Select(5, 0);
        PressIn(*viewer, 70, 50);
        Until([&] { return stage.PasteClipboardText() == u"0x5"; });
        Call([&] {
            EXPECT_EQ(grid->GetSource()->GetByte(5), 5);
            // Changes the disk behind the source, which has to go on giving the 5 it holds until
            // F5 makes it read again.
            disk.Span()[5] = 0xAB;
            EXPECT_EQ(grid->GetSource()->GetByte(5), 5);
        });
        screen.Press("FK05");
        ExpectRow(cSheet::kInspector, 0, u"0xAB");

        Activate(u"Current position");
        // No keys here: Enter in the row has already asked for the form.
        Fill("", {[&] {
                      Choose(1, 1);
                      Choose(2, 1);
                  },
                  [&] { Edit(0).SetText(u"20"); }});
        ExpectCursor(20);
        Select(30, 4);
        Activate(u"Selection start");
        AwaitForm();
        screen.Press("ESC");
        AwaitStage();

        // 10240 bytes make 10 blocks of 1024, and 20 once the row below sets 512.
        Call([&] { viewer->SetDataSource(FileOn(disk), 1024); });
        ExpectRow(cSheet::kSource, cSheet::kBlockCount, u"10");
        Activate(u"Block size (bytes)");
        Fill("", {[&] { Edit(0).SetText(u"512"); }});
        ExpectRow(cSheet::kSource, cSheet::kBlockCount, u"20");
        Call([&] { EXPECT_EQ(grid->GetAddressText(32), u""); });

        Call([&] {
            All<cComboBoxChild>(*All<cPanStatusChild>(*viewer).at(0))
                .at(0)
                ->SelectItem(FindCodePageIndex(866), true);
        });
        // The choice has to reach both the grid and the stored settings. The list takes an index,
        // hence the lookup of 866 above.
        Until([&] {
            return grid->GetCodePage() == 866 && GetHexSettings().GetNumber(settings::kHexCodePage) == 866;
        });
    });
}

TEST_F(HexForms, TheGridFollowsTheMouseOutsideItsPanes)
{
    Show(FileOf(CountingBytes(50'000)), [&] {
        const cGridChild &pane = *All<cGridChild>(*grid).at(0);
        // Button 5 is the wheel turned down. The point lies on the grid but outside its pane,
        // which has to scroll all the same.
        ClickIn(*grid, {20, 100}, 5);
        Until([&] { return pane.GetTopRow() > 0; });
        Call([&] { All<cVScroll>(*grid).back()->SetPosition(100, true); });
        Until([&] { return pane.GetTopRow() == 100 && grid->GetAddressText(0) == u"00000640"; });
        ClickIn(*grid, {20, 100});
        screen.Click();
        // The second click makes it a double click, which turns the addresses to decimal. The line
        // is still the same: 1600.
        Until([&] { return grid->GetAddressText(0) == u"00001600"; });
        ClickIn(pane, {40, -14}); // the numbers of the columns
        screen.Click();
        Fill("", {[&] { Edit(0).SetText(u"8"); }});
        Until([&] { return grid->GetBytesPerLine() == 8; });
    });
}

TEST_F(HexForms, BindsDerivedStructuresWhenThePersonAgrees)
{
    // Each byte of the data equals its position, so a Chain at position n points n bytes further
    // on, to 2n.
    ASSERT_EQ(
        ParseStructDefinitions("strdefs\nstruct Chain\nfield next type byte\nderives Chain at (next)\nend\n",
                               StructDefinitionStore()),
        std::nullopt);
    Show(FileOf(CountingBytes(200)), [&] {
        const auto bind = [&](const std::string &keys, int64_t at, std::u16string_view answer) {
            Select(at, 0);
            screen.Press(keys);
            // Only this key opens the list of structures. The other one binds the structure chosen
            // last, without a form.
            if (keys == "LCTL+LFSH+AE12")
                Fill("", {[&] {
                         Find<cListViewChild>()->SelectItemById(Find<cListViewChild>()->GetFirstItemId());
                     }});
            Answer(u"This structure derives dependant structures. Do you want to process them too?", answer);
            AwaitStage();
        };
        const auto isBound = [&](int64_t at) { return grid->GetLayers().FindDefAt(at).has_value(); };
        bind("LCTL+LFSH+AE12", 5, u"No");
        // Byte 5 leads to 10, which stays free because the answer was No.
        Call([&] { EXPECT_TRUE(isBound(5) && !isBound(10)); });
        bind("LCTL+AE12", 3, u"Yes");
        // From 3 the chain runs over 6, 12, 24, 48 and 96 to 192. The next would be 384, past the
        // 200 bytes.
        Call([&] { EXPECT_TRUE(isBound(3) && isBound(6) && isBound(12) && isBound(192)); });
    });
    // The store is shared by the whole process, so the structure would otherwise still be there
    // for later tests.
    StructDefinitionStore().Remove("Chain");
}

TEST_F(HexForms, SaysWhenAListOfMarksDoesNotLoad)
{
    // The second content has the eight characters of a list's head, but its five further bytes are
    // less than one entry of 24. It loads and adds nothing.
    const std::pair<std::string, std::u16string_view> cases[] = {{"no list", u"Failed to load data!"},
                                                                 {"HPLST001stray", u""}};
    Show(FileOf(CountingBytes(200)), [&] {
        Call([&] { marks->AddMarks(std::vector<int64_t>{1, 2}, u"mine"); });
        screen.Press("LCTL+LFSH+AD10");
        Settle();
        for (const auto &[content, error] : cases) {
            WriteContent(folder / "a.hplst", content);
            PressIn(*marks, 10);
            Fill("", {[&] {
                     cEditChild &field = *Find<cEditChild>();
                     field.SetText(HostToWideText(folder / "a.hplst"));
                     field.RequestFocus();
                 }});
            if (error.empty())
                Answer(u"Append new positions to the current list?", u"Yes");
            else
                Answer(error, u"Ok");
            AwaitStage();
            // Neither the failed load nor the one that appends nothing may touch the two marks
            // already there.
            Call([&] { EXPECT_EQ(marks->GetMarks().size(), 2u); });
        }
        const cListViewChild &list = *All<cListViewChild>(*marks).at(0);
        ClickIn(list, {20, 30});
        Settle();
        PressIn(*marks, 30);
        ExpectCursor(1);
        // The lines of the list are 18 pixels apart: 30 hits the first mark and 48 the second.
        ClickIn(list, {20, 48});
        screen.Press("DELE");
        Until([&] { return marks->GetMarks() == cMarkedPositions{{1, u"mine"}}; });
    });
}

} // namespace
} // namespace tessaro
