// Moving about in the hex viewer, and what it tells of the place.

#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "gui/controls/labels/static_element.h"
#include "viewers/hex/hex_stage.h"
#include "viewers/templates/parser.h"

namespace tessaro {
namespace {

using HexViewer = HexStage;

TEST_F(HexViewer, ReachesSelectsMarksAndCopiesTheLastByteOfFiveGiB)
{
    // The last position is 0x13FFFFFFF, which needs 33 bits, so a position cut to 32 bits on any
    // of these ways would show up as a wrong number.
    constexpr int64_t kLast = (int64_t{5} << 30) - 1;
    const auto disk = cMemoryIO::MakeSparse(kLast + 1);
    disk->Span()[kLast] = 0xAB;
    Show(FileOn(*disk), [&] {
        // Selects the last two bytes and leaves the cursor on the first of them, 0x13FFFFFFE.
        screen.Type("LCTL+END LFSH+LEFT");
        ExpectCopied("LCTL+AC06", u"00AB");
        ExpectCopied("LCTL+AD10", u"0x13FFFFFFE");
        Until([&] { return Find(u"0x13FFFFFFE-0x140000000") && Find(u"0x00000002"); });
        // The share is cut off, not rounded: rounding would show 100.00% before the end is
        // reached.
        ExpectRow(cSheet::kStatus, cSheet::kPercentage, u"99.99%");
        // 0x13FFFFFFE / 512 is 0x9FFFFF, the last sector.
        ExpectRow(cSheet::kStatus, cSheet::kSector, u"0x009FFFFF");
        ExpectRow(cSheet::kSource, cSheet::kSourceSize, u"5 368 709 120");
        Call([&] {
            // The last row must start sixteen bytes before the end, with the scroll bar at the end
            // of its range.
            EXPECT_EQ(grid->GetAddressText(All<cGridChild>(*grid)[1]->GetVisibleRows() - 1), u"13FFFFFF0");
            EXPECT_EQ(All<cVScroll>(*grid).back()->GetPosition(), All<cVScroll>(*grid).back()->GetRange());
        });
        Fill(keys::kMark, {[&] { Edit(0).SetText(u"end"); }});
        Until([&] { return marks->GetMarks() == cMarkedPositions{{kLast - 1, u"end"}}; });
    });
}

TEST_F(HexViewer, LetsTabLeaveBehindItsPanes)
{
    Show(FileOf(CountingBytes(500)), [&] {
        // The first TAB goes to the second pane and the next one leaves the grid. Coming back with
        // shift enters at the second pane, not at the first.
        screen.Type("TAB TAB");
        Until([&] { return !grid->IsOnFocusPath(); });
        screen.Type("LFSH+TAB");
        Until([&] { return All<cGridChild>(*grid)[1]->HasFocus(); });
    });
}

TEST_F(HexViewer, KeepsBothPanesInStepAndObeysItsHeader)
{
    Show(FileOf(CountingBytes(5000)), [&] {
        const std::vector<cGridChild *> panes = All<cGridChild>(*grid);
        screen.Type("TAB PGDN PGDN LFSH+RGHT");
        Until([&] {
            return panes[1]->HasFocus() && panes[1]->GetTopRow() > 0 &&
                   panes[0]->GetTopRow() == panes[1]->GetTopRow() &&
                   grid->GetSelection() == cRange{panes[1]->GetCursor() - 1, 2};
        });
        Select(1000, 2);
        // A negative height lies above the pane's own area, in its header. One click takes the row
        // from 16 bytes to 15 and drops the selection, while the cursor stays.
        ClickIn(*panes[1], {2, -14}); // the arrow to the left
        Until([&] { return grid->GetBytesPerLine() == 15 && grid->GetSelection().length == 0; });
        ExpectCursor(1000);
        ClickIn(*panes[1], {22, -14});
        Fill("", {[&] { Edit(0).SetText(u"512"); }});
        // In rows of 512 bytes the cursor at 1000 sits in column 488, so the grid has to scroll
        // sideways to keep it in view.
        Until([&] { return grid->GetBytesPerLine() == 512 && grid->GetScrollX() > 0; });
        // The form must be gone before keys are meant for the grid again.
        AwaitStage();

        screen.Press("LCTL+HOME");
        Until([&] { return grid->GetScrollX() == 0; });
        // A click on the addresses turns them to decimal: row 2 starts at 2 * 512 = 1024. The
        // choice also goes to the settings.
        ClickIn(*grid, {40, 10});
        Until([&] { return grid->GetAddressText(2) == u"00001024" && Find(u"[n/a]"); });
        Until([&] { return GetHexSettings().GetFlag(settings::kHexDecimalPositions); });
    });
}

TEST_F(HexViewer, GoesToPositionsFromEachOriginAndRefusesWhatLiesOutside)
{
    // The rows build on each other, since origins 2 and 3 count from the cursor that the row
    // before left: 4096 + 1000 = 5096, then 5096 - 96 = 5000. Origin 4 counts back from the end,
    // and 5 and 6 count forward and back from the position in the last field, 100: 100 + 2 * 512 =
    // 1124.
    const struct {
        int origin;
        std::u16string_view count;
        std::u16string_view blockSize; // none for bytes
        int64_t target;                // -1 when it is refused
        std::u16string_view corrected{};
    } kCases[] = {
        {1, u"0x1000", u"", 4096},    {2, u"1 000", u"", 5096},      {3, u"96", u"", 5000},
        {4, u"1", u"", 9999},         {5, u"2", u"512", 1124},       {6, u"100", u"", 0},
        {1, u"1F0", u"", -1, u"1F0"}, {2, u"20", u"512", -1, u"19"}, {4, u"10000", u"", -1, u"10000"},
        {6, u"101", u"", -1, u"100"},
    };
    Show(FileOf(CountingBytes(10000)), [&] {
        for (const auto &row : kCases) {
            Fill(keys::kGoTo, {[&] {
                                   Choose(1, row.blockSize.empty() ? 1 : 2);
                                   Choose(2, row.origin);
                               },
                               [&] {
                                   Edit(0).SetText(row.count);
                                   Edit(2).SetText(row.blockSize);
                                   Edit(4).SetText(u"100");
                                   // Takes the focus off the count, so that finding it there
                                   // afterwards proves that the refusal brought it back.
                                   Edit(3).RequestFocus();
                               }});
            if (row.target < 0) {
                Until([&] { return Edit(0).HasFocus() && Edit(0).GetText() == row.corrected; });
                screen.Press("ESC");
            }
            // A refused row leaves the cursor where the last accepted one put it, which is 0.
            ExpectCursor(std::max<int64_t>(row.target, 0));
        }
        // The last one that was accepted comes up again.
        Select(7, 0);
        Fill(keys::kGoTo, {});
        ExpectCursor(0);
    });
}

TEST_F(HexViewer, FollowsLinksRepeatsStepsAndGoesBack)
{
    Show(FileOf(CountingBytes(10000)), [&] {
        const auto inBytesFrom = [&](int origin) {
            Choose(1, 1);
            Choose(2, origin);
        };
        // Bytes 1 and 2 are 01 02. Read with the low byte first they make 0x201, which is counted
        // from the start.
        Select(1, 2);
        Fill("LCTL+AC09", {[&] { inBytesFrom(1); }});
        ExpectCursor(0x201);
        // Selects 0x201 and 0x202, again 01 02, with the cursor on the second.
        screen.Type("LFSH+RGHT");
        // With shift the high byte comes first, so the link is 0x102, counted back from the cursor
        // at 0x202.
        Fill("LCTL+LFSH+AC09", {[&] { inBytesFrom(3); }});
        ExpectCursor(0x202 - 0x102);
        // The repeated step, 0x102 back from 0x100, changes nothing. The second key takes the step
        // the other way: 0x100 + 0x102 = 0x202.
        screen.Type("LCTL+AD05 LCTL+LFSH+AD05"); // the first would lead before the start
        ExpectCursor(0x202);
        // Goes back to where the last jump began.
        screen.Type("BKSP");
        ExpectCursor(0x100);
        ExpectRow(cSheet::kStatus, cSheet::kPosition, u"0x100");
        screen.Type("BKSP BKSP LFSH+BKSP LCTL+BKSP LCTL+BKSP");
        ExpectCursor(0x100);
    });
}

TEST_F(HexViewer, SelectsTheRangeThatItsFormDescribes)
{
    Show(FileOf(CountingBytes(100)), [&] {
        Fill(keys::kRange, {[&] { Choose(1, 1); },
                            [&] {
                                Edit(0).SetText(u"10");
                                Edit(2).SetText(u"100");
                            }});
        Until([&] { return Edit(2).HasFocus(); });
        Call([&] { Choose(2, 2); });
        Until([&] { return Edit(2).GetText() == u"99"; });
        Call([&] { Choose(1, 2); });
        // The same range told by its length: from 10 to 99, both included, are 90 bytes, which the
        // status shows as 0x5A.
        Until([&] { return Edit(2).GetText() == u"90"; });
        screen.Press("RTRN");
        ExpectCursor(10);
        ExpectRow(cSheet::kStatus, cSheet::kSelectedBytes, u"0x5A");

        // With nothing selected, the form opened from the status takes the cursor as the start.
        // Here the range runs to the end: 50 bytes from position 50.
        Select(50, 0);
        ClickOn(u"[n/a]");
        Fill("", {[&] { Choose(0, 1); }, [] {}});
        Until([&] { return grid->GetSelection() == cRange{50, 50}; });
    });
}

TEST_F(HexViewer, CopiesInEachFormUnlessItIsTooMuchOrUnreadable)
{
    // Four bytes with a zero among them, then two UTF-16 characters and an odd byte, then one
    // character in UTF-8.
    std::vector<uint8_t> bytes{0x41, 0x42, 0, 0x43, 0x4F, 0x04, 0x41, 0, 0x42, 0xD1, 0x8F};
    bytes.resize(1 << 20, 0x41);
    cFailingIO disk(std::make_unique<cMemoryIO>(bytes));
    // Sector 2 covers bytes 1024 to 1535.
    disk.Fails().badBlocks = {2};
    GetHexSettings().SetUInt32(settings::kHexMostClipboardMegabytes, 1);
    Show(FileOn(disk), [&] {
        Select(0, 4);
        // Text ends at the zero byte, so the C is not copied. The binary copy after it keeps all
        // four bytes.
        ExpectCopied("LCTL+LFSH+AB03", u"AB");
        screen.Press("LCTL+AB03");
        Until([&] { return stage.PasteClipboardBytes() == std::vector<uint8_t>{0x41, 0x42, 0, 0x43}; });
        Select(4, 5);
        // 4F 04 and 41 00 are the two characters. The fifth byte is half of a third and is left
        // out.
        ExpectCopied("LCTL+AD07", u"яA");
        Select(9, 2);
        ExpectCopied("LCTL+LFSH+AD07", u"я");
        Configure(cSheet::kEncoding, FindCodePageIndex(1251));
        Until([&] { return GetHexSettings().GetNumber(settings::kHexCodePage) == 1251; });
        // The plain text copy follows the chosen code page: in 1251 the same D1 8F are two
        // letters.
        ExpectCopied("LCTL+LFSH+AB03", u"СЏ");

        // One byte more than a line of the list holds, so the break after the 32nd is seen. The
        // comma stays after the last byte, but no line break follows it.
        Select(20, 33);
        std::u16string list;
        for (int i = 0; i < 32; ++i)
            list += u"0x41,";
        ExpectCopied("LCTL+LFSH+LALT+AB03", list + u"\r\n0x41,");

        // Starts in a good sector and runs into the bad one at 1024.
        Select(1000, 30);
        screen.Press("LCTL+AC06");
        Answer(u"Unable to read selected data fragment!", u"Ok");
        // The limit applies to the text made and not to the bytes selected: 600 000 bytes are less
        // than a megabyte, but their 1 200 000 digits are more. The range starts after the bad
        // sector, so a read failure can't be the answer.
        Select(2000, 600'000);
        screen.Press("LCTL+AC06");
        Answer(u"Fragment is too large to fit to clipboard!", u"Ok");
    });
}

TEST_F(HexViewer, InspectsTheBytesThatThereAre)
{
    constexpr int kWord = 1, kDWord = 2, kUtf8 = 32, kUtf16 = 33;
    // The literal is split because A, B and C are hex digits and would be taken into the \x8F
    // before them.
    Show(FileOf(std::string_view("\xD1\x8F"
                                 "ABC")),
         [&] {
             Call([&] { EXPECT_EQ(sheet->GetWidth(), 0); });
             screen.Press(keys::kInspector);
             Until([&] { return sheet->GetWidth() > 250 && sheet->HasRow(cSheet::kInspector, kDWord); });

             Configure(cSheet::kShowsInspector, 2);
             Fill("", {[&] {
                      Find<cListViewChild>()->SetItemChecked(kUtf8, true);
                      Find<cListViewChild>()->SetItemChecked(kUtf16, true);
                  }});
             ExpectRow(cSheet::kInspector, kUtf8, u"яABC");
             // The setting has one bit for each type, numbered as in the list. The two just
             // checked are bits 32 and 33, so it needs more than 32 bits.
             Until([&] { return GetHexSettings().GetNumber(settings::kHexInspectorTypes) == 0x3'0015'E38F; });
             AwaitStage();
             // Three bytes are left from here: enough for a word or one UTF-16 character (41 42 is
             // 0x4241), too few for a double word, whose row goes.
             Select(2, 0);
             ExpectRow(cSheet::kInspector, kUtf16, u"\u4241");
             Call([&] {
                 EXPECT_TRUE(sheet->HasRow(cSheet::kInspector, kWord) &&
                             !sheet->HasRow(cSheet::kInspector, kDWord));
             });
             // A selection limits the inspector as the end of the file does: one byte is no UTF-16
             // character.
             Select(2, 1);
             Until([&] { return !sheet->HasRow(cSheet::kInspector, kUtf16); });

             Configure(cSheet::kShowsInspector, 1);
             Until([&] { return !sheet->HasSection(cSheet::kInspector); });
             screen.Press(keys::kInspector);
             Until([&] { return sheet->GetWidth() == 0; });
         },
         {.showSidePane = false});
}

TEST_F(HexViewer, SeparatesBlocksAndCountsInsideThem)
{
    Show(FileOf(CountingBytes(100)), [&] {
        Configure(cSheet::kSeparation, 2);
        Fill("", {[&] { Edit(0).SetText(u"20"); }});
        // 100 bytes in blocks of 20.
        ExpectRow(cSheet::kSource, cSheet::kBlockCount, u"5");
        Call([&] {
            // A block of 20 takes a row of 16 and one of 4, then an empty row parts it from the
            // next. In this mode the addresses start from 0 in each block, so row 3 shows 0 again.
            EXPECT_EQ(grid->GetAddressText(1), u"00000010");
            EXPECT_EQ(grid->GetAddressText(2), u"");
            EXPECT_EQ(grid->GetAddressText(3), u"00000000");
        });
        Configure(cSheet::kSeparation, 1);
        // The other mode keeps the blocks but counts through the file, so the second one starts at
        // 20, which is 0x14.
        Until([&] { return grid->GetAddressText(3) == u"00000014"; });

        // Another source keeps what it can of the selection.
        Select(45, 50);
        // 45 / 20 gives block 2, as blocks count from 0.
        ExpectRow(cSheet::kStatus, cSheet::kBlock, u"0x2");
        Call([&] {
            viewer->SetDataSource(FileOf(CountingBytes(50)));
            // Of 45 to 94 only 45 to 49 exist in the new source. The blocks belonged to the old
            // one and go with it.
            EXPECT_EQ(grid->GetSelection(), (cRange{45, 5}));
            EXPECT_FALSE(grid->HasBlocks() || sheet->HasRow(cSheet::kSource, cSheet::kBlockSize));
        });
    });
}

TEST_F(HexViewer, TakesTypingOnlyWhereTheSourceIsEditable)
{
    Show(FileOf(CountingBytes(4)), [&] {
        Write("ab");
        // Nothing should happen here, so there is no change to wait for: the byte is 0 from the
        // start, and a check made too early would pass in any case.
        Settle();
        Call([&] {
            EXPECT_EQ(grid->GetSource()->GetByte(0), 0);
            viewer->SetDataSource(std::make_unique<cEditableSource>(CountingBytes(4)));
        });
        // X is no hex digit and is skipped without losing the half-typed byte, so a and b still
        // make AB. The 5 replaces the upper half of 01, which gives 51.
        Write("aXb5");
        // Leaves byte 1 half typed and moves to byte 2 in the text pane, where letters are taken
        // as they are. The changes made so far stay.
        screen.Type("RGHT TAB ESC");
        Write("zy");
        Settle();
        Call([&] {
            std::array<uint8_t, 4> bytes{};
            grid->GetSource()->Read(0, bytes);
            EXPECT_EQ(cByteView(bytes).Text(), "\xAB\x51zy");
        });
    });
}

TEST_F(HexViewer, BindsStructuresByCommandAndByThemselves)
{
    // The store is shared and outlives this test, so the structure is taken out again at the end.
    ASSERT_EQ(ParseStructDefinitions(
                  "strdefs\nstruct Rec\nfield kind type byte color blue\nfield tag type char [2]\n"
                  "autodetect (40 41) at 0 mod 64\nend\n",
                  StructDefinitionStore()),
              std::nullopt);
    Show(FileOf(CountingBytes(200)), [&] {
        // The structure is laid at the cursor: kind is 0x60, and tag is 61 62, which reads ab.
        Select(0x60, 0);
        Fill("LCTL+AE12",
             {[&] { Find<cListViewChild>()->SelectItemById(Find<cListViewChild>()->GetFirstItemId()); },
              [] {}});
        ExpectRow(cSheet::kFields, 2, u"ab");
        AwaitStage();
        Select(0x70, 0);
        // No form this time: the structure bound last is taken again, now at 0x70.
        screen.Press("LCTL+AE12");
        ExpectRow(cSheet::kFields, 2, u"qr");
        ExpectRow(cSheet::kStructure, cSheet::kBasePosition, u"0x70");

        ClickOn(u"tag[2]");
        ExpectCursor(0x71);
        // Return on a field selects its bytes and gives the focus back to the grid.
        screen.Press("RTRN");
        Until([&] { return grid->GetSelection() == cRange{0x71, 2} && grid->IsOnFocusPath(); });
        screen.Press("LCTL+AE11");
        Until([&] { return !sheet->HasSection(cSheet::kFields); });

        // 40 41 stands at 0x40, a multiple of 64, so a record of three bytes is found there. The
        // cursor at 0x42 lies on its last byte.
        Select(0x42, 0);
        Configure(cSheet::kAssigns, 0);
        ExpectRow(cSheet::kFields, 2, u"AB");
    });
    StructDefinitionStore().Remove("Rec");
}

TEST_F(HexViewer, ShowsWhereSegmentsLie)
{
    Show(FileOf(CountingBytes(10000)),
         [&] {
             Call([&] {
                 // Each segment has its logical offset, then position and length. Offsets 100 to
                 // 199 have no position (-1), and 200 to 299 belong to no segment.
                 viewer->ShowSegments({{0, {5000, 100}}, {100, {-1, 100}}, {300, {40, 10}}},
                                      std::make_shared<cSegmentListObject>());
             });
             cRangeManagerPanel &panel = *All<cRangeManagerPanel>(*viewer).at(0);
             const auto press = [&](int button) {
                 Call([&] {
                     All<cAppBarChild>(panel).at(0)->PostAction(
                         std::make_shared<cAppBarChild::cAppBarAction>(button, 0));
                 });
             };
             const auto isLit = [&](int64_t position) {
                 return grid->GetLayers().GetColors(position).has_value();
             };
             ClickIn(*All<cListViewChild>(panel).at(0), {20, 30});
             ExpectCursor(5000);
             // Only the bytes of the chosen segment are coloured, so both of its borders are
             // checked from each side.
             Call([&] { EXPECT_TRUE(!isLit(4999) && isLit(5000) && isLit(5099) && !isLit(5100)); });
             press(20);
             ExpectCursor(5099);

             for (const auto &[offset, answer] :
                  {std::pair<std::u16string_view, std::u16string_view>{
                       u"150", u"This logical offset is not allocated on the data storage!"},
                   {u"200", u"This logical offset is not defined!"},
                   {u"309", u""}}) {
                 press(30);
                 Fill("", {[&] { Edit(0).SetText(offset); }});
                 if (!answer.empty())
                     Answer(answer, u"Ok");
                 AwaitStage();
             }
             ExpectCursor(49);

             // Drops what was reported before, so that the next check sees only its own actions.
             TakeActions();
             press(40);
             screen.Type("LCTL+AB07 LCTL+DOWN LCTL+UP"); // this file lies in no runs, so it has no parent
             // Four commands give three actions. The silent one is LCTL+DOWN, which reports 12
             // below, where the file does lie in runs.
             EXPECT_EQ(TakeActions(), "13 7 14");

             Call([&] { viewer->SetDataSource(FileOn(cFailingIO(1))); });
             TakeActions();
             screen.Type("LCTL+DOWN LCTL+LFSH+DOWN");
             EXPECT_EQ(TakeActions(), "12 12");
         },
         {.showModifyCommand = true, .showGoToParent = true, .showGoToResult = true});
}

} // namespace
} // namespace tessaro
