/*
 * Moves the form of the wizard between its steps by its own methods and checks what is shown, what
 * has the focus and what is dropped on the way back. The fixture owns the storages, so the records
 * handed to the form stay valid while it runs. Calls that return at once go through Call; those
 * that may stop at a question are posted, so that the test can answer it.
 */
#include "app/main_window.h"
#include "app/steps/scan/vol_scan_tab.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "gui/language/language.h"
#include "support/app/wizard_fixture.h"
#include "support/images.h"
#include "viewers/docs/help_window.h"

namespace tessaro {
namespace {

// Storages that the wizard is handed as if its first step had listed them.
class WizardForm : public Wizard {
protected:
    WizardForm() { refreshesAtStart = false; }

    // Walks the tree of the image and takes the last item that has a file system; the image has to
    // hold at least one. The record belongs to storages_, so the reference is good for the whole
    // test.
    sPartRecord &MountedVolume()
    {
        sPartRecord *volume = nullptr;
        storages_.AddStorage(OpenImage("fat16")).tree.ForEachItem([&](cPartTreeItem &item) {
            if (item.record.FindExtension(eExtension::FileSystem))
                volume = &item.record;
        });
        return *volume;
    }

    // Must stand before gap, which refers to it. Its 1048576 zero bytes are 2048 sectors of 512,
    // so gap covers the whole of it and has no file system to open.
    cMemoryIO blank{std::vector<uint8_t>(1 << 20)};
    sPartRecord gap{blank, 0, 2048};

private:
    // Declared before storages_, which is built with it and has to be destroyed first.
    cVFSDetectManager detector_;
    cQRNLStorageManager storages_{detector_};
};

TEST(MainWindow, LeavesRoomAboveAndBelow)
{
    EXPECT_EQ(GetMainWindowSize({1920, 1080}), (sSize{1154, 768}));
    // A screen that is too small cuts each side on its own: the width becomes 1024, the height 700
    // - 96 = 604. A size of zero, as in the last case, gives the full window.
    EXPECT_EQ(GetMainWindowSize({1024, 700}), (sSize{1024, 604}));
    EXPECT_EQ(GetMainWindowSize({}), (sSize{1154, 768}));
}

TEST_F(WizardForm, ShowsOneStepAtATimeAndGivesItTheKeys)
{
    sPartRecord &volume = MountedVolume();
    cCopySelectionList nothing;
    Run([&] {
        // The focus comes a little after the step itself, so it is waited for. Then exactly one
        // child of the form may be visible, which shows that the step before was hidden.
        const auto expectOnly = [&](eStep step, std::u16string_view title) {
            WaitForStep(step);
            Find<cNVWHeaderChild>(title);
            WaitFor([&] { return GetForm().GetStep(step).IsOnFocusPath(); });
            EXPECT_EQ(Call([&] {
                          return std::ranges::count_if(GetForm().GetChildren(), &cChildElement::IsVisible);
                      }),
                      1);
        };
        expectOnly(eStep::Disk, u"Step 1.");
        Call([&] { GetForm().OpenPartition(volume, true); });
        expectOnly(eStep::Explorer, u"Step 3.");
        Call([&] { GetForm().GoToCopyDefinition(); });
        expectOnly(eStep::Target, u"Step 4.");
        Call([&] { GetForm().ReturnToExplorer(); });
        // An empty selection, so the step is reached with nothing to copy. The list is declared
        // outside Run to outlive the step.
        Call([&] { GetForm().GoToCopying(u"/nowhere", nothing); });
        expectOnly(eStep::Copying, u"Step 5.");
        Click(*Call([&] { return GetForm().GetStep(eStep::Copying).GetBackButton(); }));
        expectOnly(eStep::Explorer, u"Step 3.");
        Call([&] { GetForm().ReturnToSelection(); });
        expectOnly(eStep::Disk, u"Step 1."); // the partitions were never shown
    });
}

TEST_F(WizardForm, ReturnsToThePartitionsWhenTheyWereShown)
{
    sPartRecord &volume = MountedVolume();
    sDiskRow row{.storage = &AddImage("gpt")};
    Run([&] {
        Call([&] {
            // The fixture starts without a refresh, so the storages are listed here before one of
            // their rows is chosen.
            GetForm().GetStorageManager().Rescan();
            GetForm().ChooseStorage(row, true);
        });
        WaitForStep(eStep::Partition);
        // This volume is from another storage than the chosen one. What counts for the way back is
        // that the partitions were on show.
        Call([&] { GetForm().OpenPartition(volume, true); });
        WaitForStep(eStep::Explorer);
        Call([&] { GetForm().ReturnToSelection(); });
        WaitForStep(eStep::Partition);
        Click(*Call([&] { return GetForm().GetStep(eStep::Partition).GetBackButton(); }));
        WaitForStep(eStep::Disk);
    });
}

TEST_F(WizardForm, AsksBeforeItScansWhatWasToBeOpened)
{
    Run([&] {
        Settle(); // or the wizard may get the focus only after the question has
        // Posted, since OpenPartition asks its question before it returns and a Call would wait
        // for an answer that nobody gives.
        Post([&] { GetForm().OpenPartition(gap, true); });
        Answer(u"no file system", u"No");
        Settle();
        WaitForStep(eStep::Disk);
        Post([&] { GetForm().OpenPartition(gap, true); });
        Answer(u"no file system", u"Yes");
        // A blank megabyte is scanned quickly, so the wizard may already be past the scan when it
        // is looked at.
        WaitFor([&] { return GetForm().GetCurrentStep() >= eStep::Scan; });
    });
}

TEST_F(WizardForm, DropsWhatAScanFoundWhenThePersonGoesBack)
{
    Run([&] {
        Call([&] {
            cScanResultList &results =
                dynamic_cast<cTEVolScanTab &>(GetForm().GetStep(eStep::Scan)).GetResults();
            results.emplace_back();
            // Drops what comes after the scan, so the results of the scan itself stay. Going back
            // to the selection clears them as well.
            GetForm().DropStateAfter(eStep::Scan);
            EXPECT_EQ(results.size(), 1u);
            GetForm().ReturnToSelection();
            EXPECT_TRUE(results.empty());
        });
    });
}

TEST_F(WizardForm, MarksTheStagesThatWereReached)
{
    sPartRecord &volume = MountedVolume();
    Run([&] {
        cChildElement &form = *Call([&] {
            GetForm().OpenPartition(volume, true);
            return &GetForm();
        });
        for (int stage = 0; stage < 5; ++stage) {
            // The files are the third stage, index 2. The two before it count as reached, though
            // the scan was passed over.
            const uint32_t colour = stage <= 2 ? palette::kReachedStage : palette::kLaterStage;
            EXPECT_TRUE(Eventually([&] {
                // The marks are 231 pixels apart: x is 115, 346, 577, 808 and 1039.
                return ColourAt(form, {115 + 231 * stage, 93}) == colour;
            })) << stage;
        }
    });
}

TEST_F(WizardForm, HasHelpForEveryStepThatFitsItsPanelInBothLanguages)
{
    for (const int language : {kEnglish, kRussian}) {
        // Set before Run, so that the form is started in this language.
        GetSettings().SetUInt16(settings::kLanguage, uint16_t(language));
        Run([&] {
            for (int step = 0; step <= int(eStep::Copying); ++step) {
                Call([&] {
                    // Shows one step by hand and hides the others, so that a single help panel is
                    // there to be found.
                    for (int other = 0; other <= int(eStep::Copying); ++other)
                        GetForm().GetStep(eStep(other)).Show(other == step);
                });
                const cSiDocViewer &viewer = Find<cSiDocViewer>();
                // Until the page is laid out its height may be 0, which would pass the check below
                // without proving anything.
                WaitFor([&] { return viewer.GetContentHeight() > 100; });
                Screenshot(FormatText("help-%d-%d", language, step));
                Call([&] {
                    EXPECT_LE(viewer.GetContentHeight(), viewer.GetHeight()) << language << ' ' << step;
                });
            }
        });
    }
}

} // namespace
} // namespace tessaro
