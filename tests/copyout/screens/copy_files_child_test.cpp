/*
 * Tests the estimate of when a copy will end, then the copy panel, mostly inside its dialog. Open
 * posts the dialog, the test works it by clicks while files are copied from a fake file system,
 * and HasGoneWell collects the result once the dialog has closed. The gate of the fake files is
 * signalled after a button press has arrived, which fixes the moment at which the copy notices it.
 * The last test puts the panel under a parent of its own and starts it directly.
 */
#include "copyout/screens/copy_files_child.h"

#include "copyout/screens/copy_meter.h"
#include "gui/views/simple_list_view_element.h"
#include "support/app/copy_stage.h"

namespace tessaro {
namespace {

TEST(CopyMeter, RoundsAnEarlyEstimateToFiveMinutes)
{
    // An hour before the new year, so that rounding 23:58 up has to carry into the next day, month
    // and year.
    const uint32_t start = DateTimeToUnixTime({2024, 12, 31, 23, 0, 0});
    const struct {
        uint64_t minutes, seconds, parts;
        const char *end;
    } cases[] = {
        {11, 59, 1000, "31.12.2024 23:10:00"}, {12, 20, 1000, "31.12.2024 23:15:00"},
        {12, 21, 1000, "31.12.2024 23:10:00"}, {58, 0, 1000, "01.01.2025 00:00:00"},
        {12, 25, 5000, "31.12.2024 23:12:00"}, {12, 26, 5000, "31.12.2024 23:13:00"},
    };
    for (const auto &each : cases) {
        // Turns the intended length into time already spent: 11:59 is 719 seconds, and 719 * 1000
        // / 10 = 71900 milliseconds, a tenth of it. So 1000 parts mean a tenth done, and 5000 mean
        // half, where the estimate is rounded to single minutes.
        const uint64_t elapsed = (each.minutes * 60 + each.seconds) * each.parts / 10;
        EXPECT_EQ(WideToHostText(FormatDateTimeText(EstimateCompletion(start, elapsed, each.parts))),
                  each.end);
    }
}

class CopyPanel : public CopyStage {
protected:
    void Open(cPathCheck check = {})
    {
        // The result is known only when the dialog closes, so it is posted and Open returns at
        // once. The check is captured by copy because it is needed after that.
        Post([this, check] {
            hasGoneWell_ = ShowCopyFilesDialog(GetForm(), {files.Root()}, HostToWideText(target), check);
        });
    }
    bool HasGoneWell()
    {
        WaitFor([&] { return hasGoneWell_.has_value(); });
        // The result is taken out as it is read, so that a dialog opened later in the same test is
        // really waited for.
        return *std::exchange(hasGoneWell_, std::nullopt);
    }
    // Until the press has arrived, which the copy notices only when it moves.
    void ClickAndWait(std::u16string_view caption)
    {
        cGenButtonChild &button = Find<cGenButtonChild>(caption);
        Click(button);
        cSimpleListViewElement &list = Find<cSimpleListViewElement>();
        // Focus on the button, or its being disabled, shows that the press has come through. The
        // click on the list then takes the focus away, and once it is gone both clicks have been
        // handled.
        WaitFor([&] { return button.HasFocus() || !button.IsEnabled(); });
        Click(list);
        WaitFor([&] { return !button.HasFocus(); });
    }

private:
    std::optional<bool> hasGoneWell_;
};

TEST_F(CopyPanel, PausesSkipsAFileAndSavesItsReport)
{
    files.Add(u"slow.bin", std::string(3 << 20, 'x'));
    files.Add(u"small.txt", "text");
    const std::string report = folder / "report.txt";
    // The report exists beforehand, which brings up the question about replacing it.
    WriteContent(report, "old");
    Run([&] {
        Open();
        Find(u"slow.bin");
        ClickAndWait(u"Pause");
        files.gate.Signal();
        Find<cButtonChild>(u"Resume");
        ClickOn(u"Skip file");
        Find(u"Finished.");
        DoubleClick(Find<cSimpleListViewElement>(), sPoint{60, 8});
        Answer(u"The file was skipped", u"O");

        ClickOn(u"Save report");
        ChooseFile(report);
        Answer(u"Replace it?", u"Yes");
        ClickOn(u"Close");
        // One skipped file is enough for false, though the copy ran to its end.
        EXPECT_FALSE(HasGoneWell());
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"small.txt", "text"}}));
    // The skipped file counts as processed and in the total: 3145728 + 4 = 3145732 bytes.
    EXPECT_EQ(TextIn(report),
              "\r\nProcessed objects:\r\nForlder: \r\n\r\nTo: " + target +
                  "\r\n\r\nErrors log follows:\r\nFailed to process " + target +
                  "/slow.bin: The file was skipped\r\n\r\nProcessed 2 files (total size 3145732 "
                  "bytes).\r\nFiles not saved: 1 (3145728 bytes).\r\n\r\n");
}

TEST_F(CopyPanel, HoldsBeforeTheNextFileAndTakesOnlyATargetThatPassesTheCheck)
{
    files.Add(u"slow.txt", "first");
    files.Add(u"z.txt", "second");
    const std::string refused = folder / "refused", other = folder / "other";
    std::filesystem::create_directory(refused);
    std::filesystem::create_directory(other);
    Run([&] {
        Open([](cChildElement &, std::u16string_view path) { return !path.ends_with(u"refused"); });
        Find(u"slow.txt");
        ClickAndWait(u"Hold on the next");
        files.gate.Signal();
        // The refused folder comes first. The button must then still be there for a second try,
        // and only the accepted folder lets the copy go on.
        for (const std::string &path : {refused, other}) {
            ClickOn(u"Change destination folder");
            ChooseFolder(path);
        }
        EXPECT_TRUE(HasGoneWell());
    });
    // The file under way is finished in the old target and the next one goes to the new. Listing
    // the whole temporary folder would also reveal anything written to the refused one.
    EXPECT_EQ(FilesIn(folder.Path()), (cFiles{{"target/slow.txt", "first"}, {"other/z.txt", "second"}}));
}

TEST_F(CopyPanel, ShowsTheTotalOfARebuiltFileSystemAndIsAborted)
{
    files.type = eFsType::Recovered;
    // Only the size is raised, to 1 << 30 bytes or 1024.0 MB, while the content stays one byte.
    files.Add(u"slow.bin", "x").object.size = 1 << 30;
    InBothLanguages([&](const std::string &language) {
        Open();
        Find(u"1024.0");
        Find(u"slow.bin");
        Screenshot("panel" + language);
        Post([&] { RunHoldActionForm(GetFront()); });
        Find(TextOf("qrnl::holdc", 3));
        Screenshot("hold" + language);
        Answer(TextOf("qrnl::holdc", 3), TextOf("qrnl::holdc", 1));
        ClickOn(TextOf("qrnl::copyfiles", 5));
        Find(TextOf("qrnl::copyfiles", 12));
        Screenshot("panel-done" + language);
        Press("ESC");
        EXPECT_FALSE(HasGoneWell());
    });
    EXPECT_EQ(FilesIn(target), cFiles());
}

TEST_F(CopyPanel, FollowsTheSettingsAndAnnouncesAQuietEnd)
{
    struct cHost : cChildElement {
        bool HandleAction(cChildElement &, cChildAction &action) override
        {
            // Other actions give a null pointer here and are accepted without effect.
            if (const auto *complete =
                    dynamic_cast<cBaseCopyFilesChild::cFileUserPathCompleteAction *>(&action))
                path = complete->path;
            return true;
        }
        std::u16string path;
    };
    files.Add(u"a.txt", "new");
    WriteContent(target + "/a.txt", "old");
    // With this answer set beforehand no question comes up, and the existing file must keep its
    // content.
    GetSettings().SetUInt16(settings::kCopyConflictAction, uint16_t(eConflictAnswer::KeepBoth));
    Run([&] {
        cBaseCopyFilesChild *panel = nullptr;
        const auto start = [&] {
            EXPECT_TRUE(panel->StartCopy({files.Root()}, HostToWideText(target), nullptr, false, 0, nullptr));
        };
        const cHost *host = Call([&] {
            cHost &added = GetForm().AddChild(std::make_unique<cHost>());
            panel = &added.AddChild(std::make_unique<cBaseCopyFilesChild>());
            panel->SetCompletionPath(u"/done");
            start();
            return &added;
        });
        WaitFor([&] { return host->path == u"/done"; });

        Call([&] {
            // Switched on between the two copies, so only the second one, which makes a(2).txt,
            // has a line to show.
            GetApplication()->GetConfig().SetUInt16(settings::kCopyConflictsToLog, 1);
            start();
        });
        // The path still holds "/done" from the first copy and cannot announce the second, so the
        // panel itself is asked.
        WaitFor([&] { return !panel->IsCopying(); });
        Call([&] {
            ASSERT_EQ(panel->GetLineCount(), 1);
            EXPECT_EQ(panel->GetList().GetItem(0)->text,
                      u"Saved under name " + HostToWideText(target + "/a(2).txt"));
        });
    });
    EXPECT_EQ(FilesIn(target), (cFiles{{"a.txt", "old"}, {"a(1).txt", "new"}, {"a(2).txt", "new"}}));
}

} // namespace
} // namespace tessaro
