/*
 * Drives the log button, its secondary button and the log window inside a running application, by
 * clicks, keys and pixels. An event sent with DispatchGlobalEvent reaches the log attached to the
 * button, and the tests then look at what the buttons draw, what the list shows or what lands in a
 * file. The fixture's pointers are filled in a fixed order: the button first, then the bar and the
 * list by OpenWindow, on which Command and WaitForRows depend. A table test of which read failures
 * point to a defect comes before all that.
 */
#include "copyout/log/screens/log_button.h"

#include "copyout/log/screens/defect_warning.h"
#include "copyout/log/screens/log_window.h"
#include "gui/controls/bars/app_bar_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/views/list_view_child.h"
#include "io/events.h"
#include "io/images/open_source.h"
#include "support/app/copy_stage.h"

namespace tessaro {
namespace {

TEST(DefectWarning, IsForFailuresOfTheMediumAlone)
{
    using enum eIOProtocol;
    const cMemoryIO disk({});
    // ENODEV and kLost say that the device is gone, which tells nothing about its medium, so they
    // must give false. Every protocol has numbers on both sides.
    const std::tuple<eIOProtocol, int, bool> cases[] = {
        {System, EIO, true},  {System, ENODATA, true}, {System, ENODEV, false},
        {Scsi, 0x1105, true}, {Scsi, 0x0402, false},   {Scsi, sReadFailed::kLost, false},
        {Ata, 0x5140, true},  {Ata, 0x5000, false},
    };
    for (const auto &[protocol, error, isDefect] : cases)
        EXPECT_EQ(IsSignOfDefect(sReadFailed(disk, 0, protocol, error)), isDefect) << error;
}

class LogButton : public CopyStage {
protected:
    // With a log of its own, and a secondary button beside it.
    void AddButtons()
    {
        Call([&] {
            cChildElement &header = GetForm().GetStep(eStep::Disk).GetHeader();
            button = &header.AddAnchoredChild(std::make_unique<cQRNLLogHolderButton>(), {700, 4, 32, 32});
            second = &header.AddAnchoredChild(std::make_unique<cQRNLLogSecondaryButton>(), {740, 4, 32, 32});
            // Only the first button is given the log. The second gets no such call, and still has
            // to blink and to open the same window.
            button->AttachSystemLog();
        });
    }
    static void Log(eSeverity severity, std::u16string text)
    {
        DispatchGlobalEvent(sTextEvent(severity, eEventCategory::Software, std::move(text)));
    }
    // All pixels are taken at one moment: read one by one on a busy machine, the few that have the very
    // colour may be met in the dark half of every blink.
    bool IsDrawnIn(const cChildElement &element, uint32_t colour)
    {
        // The area has the size that AddButtons gives to both buttons. Red and blue change places
        // before the search, so 0xB8E5F7 is looked for as 0xF7E5B8.
        const sPoint corner = Call([&] { return element.GetScreenPos(); });
        return screen.ShowsColourIn(corner.x, corner.y, 32, 32, WithRedAndBlueSwapped(colour));
    }

    void OpenWindow(const cChildElement &with)
    {
        Click(with);
        WaitFor([&] { return button->GetLogWindow() && button->GetLogWindow()->GetWindow()->IsActive(); });
        Call([&] {
            // The casts are unchecked and rest on the order of the children: bar first, list
            // second. A new child in front of them would break every test that opens the window.
            const auto children = button->GetLogWindow()->GetChildren();
            bar = static_cast<cAppBarChild *>(children[0].get());
            list = static_cast<cListViewChild *>(children[1].get());
        });
    }
    // The buttons of the bar count from 0.
    void Command(int number)
    {
        WaitFor([&] { return bar->GetWindow()->IsActive(); });
        // Aims at the middle of one of four equal parts of the bar: with a width of 400, number 1
        // gives 400 * 3 / 8 = 150, halfway between 100 and 200.
        const sPoint at = Call([&] {
            return sPoint{bar->GetScreenPos().x + bar->GetContentWidth() * (2 * number + 1) / 8,
                          bar->GetScreenPos().y + bar->GetHeight() / 2};
        });
        screen.MoveMouse(at.x, at.y);
        screen.Click();
    }
    // A full log keeps its count while it moves on, so the text of the top row, the oldest entry,
    // is compared too. With a count of 0 that text must come out empty.
    void WaitForRows(int count, std::u16string_view first)
    {
        WaitFor([&] {
            return list->GetItemCount() == count && list->GetCellText(list->GetItemAt(0), 1) == first;
        });
    }

    cQRNLLogHolderButton *button = nullptr;
    cQRNLLogSecondaryButton *second = nullptr;
    cAppBarChild *bar = nullptr;
    cListViewChild *list = nullptr;
};

TEST_F(LogButton, BlinksInTheColourOfTheWorstEventUntilTheLogIsOpened)
{
    Run([&] {
        AddButtons();
        Log(eSeverity::Warning, u"odd");
        EXPECT_TRUE(Eventually([&] { return IsDrawnIn(*button, 0xB8E5F7); }));
        Log(eSeverity::Error, u"bad");
        EXPECT_TRUE(Eventually([&] { return IsDrawnIn(*second, 0xC9C7F0); }));
        OpenWindow(*second);
        WaitForRows(2, u"odd");
        EXPECT_TRUE(Eventually([&] { return IsDrawnIn(*button, 0xFFFFFF); }));
    });
}

TEST_F(LogButton, TheListFollowsAFullLog)
{
    GetSettings().SetUInt32(settings::kLogMaxEvents, 300);
    Run([&] {
        AddButtons();
        OpenWindow(*button);
        int next = 0;
        // The steps fill the log exactly, push out 10 entries, then 190, then 1500, which is more
        // than it can hold at once. The top row must read "0", "10", "200" and "1700".
        for (const int end : {300, 310, 500, 2000}) {
            while (next < end)
                Log(eSeverity::Notice, HostToWideText(std::to_string(next++)));
            WaitForRows(300, HostToWideText(std::to_string(end - 300)));
        }
    });
}

TEST_F(LogButton, KeepsLoggingToASavedFile)
{
    const std::string path = folder / "events.log";
    Run([&] {
        AddButtons();
        Log(eSeverity::Warning, u"before");
        OpenWindow(*button);
        Command(1);
        Click(Find<cCheckBoxChild>(u"Keep logging"));
        Screenshot("log-save");
        ChooseFile(path);
        // The old entry has to be in the file before the log is cleared, or its absence later
        // could not be told from a slow save.
        EXPECT_TRUE(Eventually([&] { return TextIn(path).ends_with(": before\r\n"); }));
        Command(3);
        Answer(u"clear the log", u"Yes");
        WaitForRows(0, u"");
        Log(eSeverity::Error, u"after");
    });
    const std::string text = TextIn(path);
    EXPECT_TRUE(text.starts_with("[W] ") && text.ends_with(": after\r\n")) << text;
    // "[W] " takes 4 characters, the time 8, a space 1 and the date 10, so the first message
    // starts at 23. This proves that clearing the log left the file alone, and that the new line
    // follows directly.
    EXPECT_EQ(text.find(": before\r\n[E] "), 23u);
}

TEST_F(LogButton, DoesNotSaveOverTheStorageThatIsChosen)
{
    const std::string path = folder / "card.log";
    const std::string image(4096, 'x');
    WriteContent(path, image);
    AddStorage(OpenSource(path));
    refreshesAtStart = true;
    Run([&] {
        Find(u"Open the existing file system");
        Press("RGHT");
        // This test uses the button that the application has already made, so the pointer that
        // OpenWindow needs is set by hand.
        button = &Find<cQRNLLogHolderButton>();
        Log(eSeverity::Warning, u"something to save");
        OpenWindow(*button);
        Command(1);
        ChooseFile(path);
        Answer(u"the disk image that you are recovering", u"O");
    });
    EXPECT_EQ(ContentOf(path), image);
}

TEST_F(LogButton, ShowsAMessageAndTakesOnlyLimitsThatMakeSense)
{
    InBothLanguages([&](const std::string &language) {
        AddButtons();
        files.memory.SetName(u"Card");
        // ENODEV is no sign of a defect by the table at the top, so this failure is not one to
        // warn of.
        DispatchGlobalEvent(sReadFailed(files.memory, 12345, eIOProtocol::System, ENODEV));
        for (const eSeverity severity : {eSeverity::Notice, eSeverity::Warning, eSeverity::Critical})
            Log(severity, u"Something has happened");
        OpenWindow(*button);
        screen.Type("DOWN");
        Screenshot("log" + language);
        screen.Type("RTRN");
        Find<cEditChild>(u"LBA 12345");
        Screenshot("log-details" + language);
        Press("ESC");
        WaitUntilClosed();

        Command(2);
        cEditChild &count = Find<cEditChild>(u"00");
        Screenshot("log-config" + language);
        Call([&] {
            count.SetText(u"99");
            // The key goes straight to the form within the same call, so 99 has been judged before
            // 100 replaces it. The form is stricter than the log itself, which accepts a limit of
            // 2.
            GetFront().KeyDown(platform::kKeyEnter, {});
            EXPECT_NE(button->GetLog()->GetMaxEntries(), 99u);
            count.SetText(u"100");
        });
        Press("RTRN");
        WaitUntilClosed();
        EXPECT_EQ(button->GetLog()->GetMaxEntries(), 100u);
    });
    // Reading after Revert shows that the limit was stored, and not merely set in the open log.
    GetSettings().Revert();
    EXPECT_EQ(GetSettings().GetNumber(settings::kLogMaxEvents), 100);
}

TEST_F(LogButton, WarnsOfAStorageUntilThePersonHasHeardEnough)
{
    cMemoryIO first({}), other({});
    first.SetName(u"First disk");
    other.SetName(u"Other disk");
    const auto fail = [](const cBaseIO &disk) {
        DispatchGlobalEvent(sReadFailed(disk, 7, eIOProtocol::Scsi, 0x1105));
    };
    Run([&] {
        AddButtons();
        fail(first);
        // Two failures of one storage in a row are followed by a single answer.
        fail(first);
        Answer(u"First disk", u"Close");
        Settle();
        fail(first);
        Click(Find<cCheckBoxChild>(u"Don't show"));
        Answer(u"First disk", u"Close");
        fail(first);
        // The box was ticked for the first disk alone: its fourth failure passes in silence, while
        // the other disk still gets its warning. All five failures are in the log regardless.
        fail(other);
        Answer(u"Other disk", u"Close");
        EXPECT_EQ(button->GetLog()->GetEntriesAfter(0).entries.size(), 5u);
    });
}

} // namespace
} // namespace tessaro
