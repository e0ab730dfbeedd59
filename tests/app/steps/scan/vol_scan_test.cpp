#include "app/steps/scan/prog_lines_child.h"
#include "app/steps/scan/vol_scan_tab.h"
#include "base/settings/keys.h"
#include "base/text/utf8.h"
#include "gui/language/language.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "support/app/first_steps.h"
#include "support/fs/fake_vfs.h"
#include "support/images.h"
#include "support/sleepers.h"

namespace tessaro {
namespace {

class ScanStep : public FirstSteps {
protected:
    ScanStep() { refreshesAtStart = false; }

    // An NTFS volume that nobody has mounted, and then more zeros than any test waits for.
    void StartEndlessScan(uint64_t sectors = cLongDisk::kTerabyte)
    {
        disk.state->millisecondsPerRead = 5;
        Call([&] {
            GetForm().DropStateAfter(eStep::Partition);
            disk.state->furthest = 0;
            area = sPartRecord(disk, 0, sectors);
            GetForm().ScanArea(area);
        });
        WaitFor([&] { return disk.state->furthest > 200'000; });
    }

    // For the UI thread.
    cNWVVolScanTab &Step() const { return static_cast<cNWVVolScanTab &>(GetForm().GetStep(eStep::Scan)); }
    cProgLinesChild &Progress() const
    {
        return dynamic_cast<cProgLinesChild &>(*Step().GetBody().GetChildren().back());
    }

    bool HasFound(eFsType type)
    {
        return Call(
            [&] { return std::ranges::count(Step().GetResults(), type, &sFoundFileSystem::type) > 0; });
    }

    cLongDisk disk{cLongDisk::kTerabyte, OpenImage("ntfs")};
    sPartRecord area;
};

TEST_F(ScanStep, LeadsByKeysFromTheListOfDisksToWhatIsOnTheSampleCard)
{
    refreshesAtStart = true;
    AddImage("../../resources/sample/card");
    Run([&] {
        Find<cSelDiskGrid>();
        Press("DOWN RTRN");
        WaitForStep(eStep::Partition);
        Press("RTRN RTRN");
        WaitForStep(eStep::Explorer);
        Call([&] {
            EXPECT_EQ(Progress().GetStages(), (std::vector{0, 1, 2}));
            const sFoundFileSystem &found = Step().GetResults().front();
            cVFS &fileSystem = *found.record.Find<cVFS>();
            EXPECT_EQ(found.type, eFsType::Fat);
            EXPECT_TRUE(fileSystem.IsMountedOn(found.record));
            EXPECT_TRUE(found.record.FindExtension(eExtension::RawFileHeaders));
            EXPECT_TRUE(found.hasLostFiles && found.hasAvailableFiles && found.hasFileWithData);

            // Each folder has the flags of its entries and of theirs.
            for (const auto &[id, flags] : found.folderFlags) {
                int wanted = 0;
                fileSystem.EnumerateFolder(*fileSystem.GetObjectById(id), [&](const cFSObject &entry) {
                    if (entry.IsDotEntry())
                        return true;
                    const uint16_t own = static_cast<cVirtualRFS &>(fileSystem).GetObjectFlags(entry);
                    wanted |= own & vrfs_flag::kAnyLost ? 1 : 2;
                    wanted |= entry.IsFolder() ? found.folderFlags.at(entry.id) : 0;
                    return true;
                });
                EXPECT_EQ(flags, wanted) << id;
            }
        });
    });
}

TEST_F(ScanStep, ListsFilesByTheirContentUnlessToldNotTo)
{
    const auto files = OpenImage("samples");
    for (const bool isWanted : {true, false}) {
        GetSettings().SetUInt16(settings::kScanByContent, isWanted);
        area = sPartRecord(*files, 0, uint64_t(files->GetBlockCount()));
        Run([&] {
            Call([&] { GetForm().ScanArea(area); });
            WaitForStep(eStep::Explorer);
            EXPECT_EQ(HasFound(eFsType::Unknown), isWanted);
            Call([&] {
                EXPECT_EQ(Progress().GetStages(), (std::vector{1, 2}));
                for (const sFoundFileSystem &found : Step().GetResults())
                    EXPECT_TRUE(found.hasLostFiles && !found.hasAvailableFiles && found.hasFileWithData);
            });
        });
    }
}

TEST_F(ScanStep, LeavesOutTheFilesOfWhichAFileSystemIsMade)
{
    isGeneral = true;
    const auto image = OpenImage("ext4");
    area = sPartRecord(*image, 0, uint64_t(image->GetBlockCount()));
    Run([&] {
        Call([&] { GetForm().ScanArea(area); });
        WaitForStep(eStep::Explorer);
        Call([&] {
            const sFoundFileSystem &found = Step().GetResults().front();
            EXPECT_EQ(found.type, eFsType::Ext);
            EXPECT_TRUE(found.hasFileWithData);
            EXPECT_FALSE(found.record.Find<cVFS>()->FindObjectByPath(u"/.journal", 0));
        });
    });
}

// Those of a sound volume that no worker knows, and what was lost when a new one was made.
TEST_F(ScanStep, TellsWhetherFilesFoundByTheirContentHaveNamesElsewhere)
{
    for (const bool isNew : {false, true}) {
        const auto image = OpenImage("samples");
        sPartRecord volume(*image, 0, uint64_t(image->GetBlockCount()));
        auto own = std::make_unique<cFakeVFS>();
        for (int file = 0; file < (isNew ? 1 : 1000); ++file)
            own->Add(HostToWideText("Documents/" + std::to_string(file)), "text");
        own->Mount(volume);
        volume.SetExtension(std::move(own));
        Run([&] {
            Call([&] { GetForm().ScanArea(volume); });
            WaitForStep(eStep::Explorer);
            EXPECT_EQ(Call([&] { return Step().GetResults().front().areMostlyNamed; }), !isNew);
        });
    }
}

TEST_F(ScanStep, KeepsTheComputerAwakeUntilItIsStopped)
{
    const cSleepers sleepers("org.gnome.SessionManager");
    Run([&] {
        for (const char *stop : {"BKSP", "ESC"}) {
            StartEndlessScan();
            EXPECT_TRUE(Eventually([&] { return sleepers.AreHeld(); }));
            Press(stop);
            Answer(u"?", u"Yes");
            EXPECT_TRUE(Eventually([&] { return sleepers.AreFree(); })) << stop;
        }
    });
}

TEST_F(ScanStep, KeepsWhatWasFoundWhenSkippedAndNothingOnTheWayBack)
{
    Run([&] {
        StartEndlessScan();
        Press("BKSP");
        Answer(u"go back", u"No");
        Find<cProgLinesChild>(u"%");
        Press("BKSP");
        Answer(u"go back", u"Yes");
        WaitForStep(eStep::Disk);
        EXPECT_FALSE(HasFound(eFsType::Ntfs));

        StartEndlessScan(UINT64_MAX); // as a damaged table may say
        Resize({800, 600});
        Press("ESC");
        Answer(u"missing", u"Yes");
        WaitForStep(eStep::Explorer);
        EXPECT_TRUE(HasFound(eFsType::Ntfs));
    });
}

TEST_F(ScanStep, WaitsForADiskThatHasGoneUntilThePersonSkips)
{
    const auto waitForText = [this](std::u16string_view part) {
        WaitFor([&] { return Progress().GetText().find(part) != part.npos; });
    };
    Run([&] {
        StartEndlessScan();
        disk.state->isGone = true;
        waitForText(u"disk is missing");
        disk.state->isGone = false;
        waitForText(u"% done");
        disk.state->isGone = true;
        waitForText(u"disk is missing");
        Press("ESC");
        Answer(u"missing", u"Yes");
        WaitForStep(eStep::Explorer);
        EXPECT_TRUE(HasFound(eFsType::Ntfs));
    });
}

TEST_F(ScanStep, TellsWhenItsDiskEndsBeforeThePartitionOrTheVolume)
{
    const auto image = OpenImage("ntfs");
    const auto brokenOff = OpenImage("ntfs");
    const auto blocks = uint64_t(image->GetBlockCount());
    brokenOff->Bytes().resize(blocks / 2 * kBlockSize);
    struct {
        cBaseIO &disk;
        uint64_t blocks;
        std::u16string_view covered;
    } const areas[] = {{*image, blocks * 4, u"It covered 25.0%"},
                       {*brokenOff, blocks / 2, u"It covered 50.0%"}};
    Run([&] {
        for (const auto &[io, count, covered] : areas) {
            Call([&] {
                GetForm().DropStateAfter(eStep::Partition);
                area = sPartRecord(io, 0, count);
                GetForm().ScanArea(area);
            });
            Answer(covered, u"Ok");
            WaitForStep(eStep::Explorer);
            EXPECT_TRUE(HasFound(eFsType::Ntfs));
        }
    });
}

TEST_F(ScanStep, WaitsForTheAnswerWhenItEndsBehindAQuestion)
{
    Run([&] {
        for (const auto &[answer, step] : {std::pair(u"Yes", eStep::Disk), {u"No", eStep::Explorer}}) {
            StartEndlessScan(2'000'000);
            disk.state->millisecondsPerRead = 100;
            ClickBack();
            Find(u"go back");
            disk.state->millisecondsPerRead = 0;
            WaitFor([&] { return !Step().GetResults().empty(); });
            EXPECT_EQ(Call([&] { return GetForm().GetCurrentStep(); }), eStep::Scan);
            Answer(u"go back", answer);
            WaitForStep(step);
        }
    });
}

TEST_F(ScanStep, AsksBeforeTheWindowCloses)
{
    Run([&] {
        StartEndlessScan();
        AskToClose();
        Answer(u"close", u"No");
        WaitForStep(eStep::Scan);
        AskToClose();
        Answer(u"close", u"Yes");
        WaitForEnd();
    });
}

TEST_F(ScanStep, HearsNothingOfAScanThatWasDropped)
{
    Run([&] {
        StartEndlessScan();
        StartEndlessScan();
        Settle();
        WaitForStep(eStep::Scan);
        EXPECT_EQ(Call([&] { return Progress().GetStages(); }), std::vector{1});
    });
}

TEST_F(ScanStep, LooksForWhatItsWizardAndTheSettingsSay)
{
    GetSettings().SetUInt16(settings::kLanguage, kRussian);
    GetSettings().SetUInt16(settings::kScanFat12, 1);
    GetSettings().SetUInt32(settings::kUnixCodePage, 20866);
    for (const bool general : {false, true}) {
        isGeneral = general;
        GetSettings().SetUInt16(settings::kScanRecycleBin, !general);
        Run([&] {
            Call([&] {
                sScanSettings scan;
                Step().FillScanSettings(scan);
                EXPECT_EQ(std::tie(scan.dosCodePage, scan.windowsCodePage, scan.unixCodePage),
                          std::tuple(866, 1251, 20866));
                EXPECT_TRUE(scan.findsFat12 && !scan.keepsVolumesWithoutFiles);
                EXPECT_EQ(scan.restoresRecycled, !general);
                EXPECT_EQ(Step().RegisterScanWorkers().size(), general ? GetScanWorkers().size() : 4);
            });
        });
    }
}

TEST_F(ScanStep, EstimatesTheTimeLeftOnlyWhenThereIsEnoughToGoOn)
{
    constexpr uint64_t kSecond = 1'000'000;
    const struct {
        double percent;
        uint64_t seconds;
        std::string status;
    } cases[] = {
        {-3, 0, "0.0% done. Elapsed: 00:00:00"},
        {50, 29, "50.0% done. Elapsed: 00:00:29"},
        {0.99, 3661, "0.9% done. Elapsed: 01:01:01"},
        {140, 60, "100.0% done. Elapsed: 00:01:00"},
        {20, 60, "20.0% done. Elapsed: 00:01:00. Time left: about 00:04:00"},
    };
    Run([&] {
        Call([&] {
            cProgLinesChild &lines = Progress();
            lines.SetStage(7, 0);
            lines.SetStage(7, 5 * kSecond); // nothing has happened yet
            for (const auto &[percent, seconds, status] : cases) {
                lines.SetPercent(percent, seconds * kSecond);
                EXPECT_EQ(WideToHostText(lines.GetText()), status);
            }
            lines.SetStage(7, 60 * kSecond);
            lines.SetPercent(1, 62 * kSecond);
            EXPECT_EQ(WideToHostText(lines.GetText()), "1.0% done. Elapsed: 00:00:02");
            EXPECT_EQ(lines.GetStages(), std::vector{7});
            EXPECT_EQ(lines.GetStageName(7), u"Working");
        });
    });
}

} // namespace
} // namespace tessaro
