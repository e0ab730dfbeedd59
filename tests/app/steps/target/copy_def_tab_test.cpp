#include "app/steps/common/step_look.h"
#include "app/steps/target/copy_def_tab.h"

#include "app/steps/common/placeholder_panels.h"
#include "app/steps/explorer/explorer_tab.h"
#include "app/steps/target/target_grid.h"
#include "copyout/selection/check_marks.h"
#include "fs/detection/detect_manager.h"
#include "gui/forms/new_folder_name_req_form.h"
#include "support/app/copy_stage.h"
#include "support/images.h"

#include <sys/fsuid.h>
#include <unistd.h>

namespace tessaro {
namespace {

constexpr uint64_t kGigabyte = 1 << 30;

TEST(TargetPlaces, PutTheBestFirstAndLeaveTheUselessOut)
{
    const sCopySelectionSummary summary{
        .totalBytes = 9 * kGigabyte, .largestFile = 5 * kGigabyte, .smallestFile = 100, .byType = {}};
    const auto place = [](const char16_t *name, uint64_t free, eFsType type = eFsType::Ntfs) {
        return sCopyTargetRow{u"/", name, {type, 100 * kGigabyte, free}};
    };
    std::vector<sCopyTargetRow> places = {
        place(u"small", kGigabyte),        place(u"fat", 90 * kGigabyte, eFsType::Fat32),
        place(u"first", 9 * kGigabyte),    place(u"just the smallest", 100),
        place(u"nearly", 8 * kGigabyte),   place(u"second", 9 * kGigabyte),
        place(u"absurd", 200 * kGigabyte), place(u"large", 50 * kGigabyte),
    };
    for (const uint64_t free : {60 * kGigabyte, uint64_t{0}}) {
        places.push_back(place(u"forbidden", free));
        places.back().volume.isForbidden = true;
    }
    std::u16string order;
    for (const sCopyTargetRow &row : RankTargetPlaces(places, summary))
        order += row.name + char16_t(u'0' + int(row.fitness)) + u' ';
    EXPECT_EQ(WideToHostText(order), "large4 second4 first4 nearly3 fat2 small1 forbidden0 ");

    EXPECT_EQ(JudgeTargetVolume(places[3].volume, summary), eFitness::LacksRoomAndHasLimit);
    EXPECT_FALSE(JudgeTargetVolume(places[1].volume, {.smallestFile = 4 * kGigabyte, .byType = {}}));
}

TEST(TargetPlaces, NeedNoRoomForHolesWhereTheyCanBeKept)
{
    const sCopySelectionSummary summary{.totalBytes = 1000 * kGigabyte,
                                        .storedBytes = 8 * kGigabyte,
                                        .largestFile = 999 * kGigabyte,
                                        .smallestFile = 999 * kGigabyte,
                                        .byType = {}};
    EXPECT_EQ(JudgeTargetVolume({.size = kGigabyte * 50, .free = kGigabyte * 9}, summary), eFitness::Fits);
    EXPECT_FALSE(JudgeTargetVolume({.size = kGigabyte * 50, .free = kGigabyte * 8}, summary));
    EXPECT_FALSE(JudgeTargetVolume({eFsType::ExFat, kGigabyte * 50, kGigabyte * 9}, summary));
}

TEST(TargetPlaces, NeverRoundASizeUp)
{
    CreateModuleLanguages();
    SwitchUiLanguage(kEnglish);
    for (const auto &[bytes, text] : std::map<uint64_t, std::string>{{0xFFFFF, "1023 KB"},
                                                                     {kGigabyte - 1, "1023 MB"},
                                                                     {kGigabyte, "1.0 GB"},
                                                                     {2 * kGigabyte - 99, "1.9 GB"}})
        EXPECT_EQ(WideToHostText(FormatCopySize(bytes, "nvw::cpdef", 10)), text);
}

class TargetStep : public CopyStage {
protected:
    TargetStep() { files.Add(u"Documents/letter.txt", "Dear Sir"); }

    void Activate(cCopySelectionSource &selection)
    {
        Call([&] {
            GetForm().GoToCopyDefinition();
            auto &step = static_cast<cNVWCopyDefTab &>(GetForm().GetStep(eStep::Target));
            step.DropState();
            step.Activate(selection);
        });
    }
    void ActivateWithAll()
    {
        marks_.Clear();
        marks_.AddRoot(files, u"Card");
        marks_.SetAllChecks(true);
        Activate(marks_);
    }

    // -1 when it is not offered.
    int CellOfHome(const cSelTargetGrid &grid)
    {
        return Call([&] {
            const auto row =
                std::ranges::find(grid.GetRows(), HostToWideText(GetHome()), &sCopyTargetRow::path);
            return row == grid.GetRows().end() ? -1 : int(row - grid.GetRows().begin());
        });
    }
    void SelectHome()
    {
        cSelTargetGrid &grid = Find<cSelTargetGrid>();
        const int cell = CellOfHome(grid);
        Click(grid, Call([&] {
                  const sRect rect = grid.GetCellRect(cell).value();
                  grid.ScrollRectIntoView(rect);
                  return sPoint{rect.left + 20, rect.top + 20 - grid.GetScrollY()};
              }));
    }
    void SetName(std::u16string_view name)
    {
        cEditChild &edit = Find<cEditChild>();
        Call([&] { edit.SetText(name); });
    }
    void AddHugeFile() { files.Add(u"huge").object.size = uint64_t{1} << 60; }

private:
    cCheckMarks marks_;
};

TEST_F(TargetStep, DoesNotOfferAHomeThatIsMissing)
{
    Run([&] {
        std::filesystem::remove_all(GetHome());
        ActivateWithAll();
        EXPECT_EQ(CellOfHome(Find<cSelTargetGrid>()), -1);
        std::filesystem::create_directory(GetHome());
    });
}

// Or they would change their order while others write.
TEST_F(TargetStep, SaysTheSameOfAllPlacesOnOneFileSystem)
{
    CreateModuleLanguages();
    SwitchUiLanguage(kEnglish);
    std::jthread writer([&](const std::stop_token &stop) {
        std::ofstream file(folder / "grows");
        for (const std::string megabyte(1 << 20, 'x'); !stop.stop_requested() && file.tellp() < 1 << 28;)
            file << megabyte << std::flush;
    });
    std::map<std::string, uint64_t> room;
    for (const sCopyTargetRow &place : ListTargetPlaces(nullptr))
        EXPECT_EQ(room.emplace(place.volume.device, place.volume.free).first->second, place.volume.free);
}

TEST_F(TargetStep, MakesTheFolderInTheChosenPlaceAndRemembersIt)
{
    WriteContent(GetHome() + "/taken", "mine");
    Run([&] {
        ActivateWithAll();
        Find(u"Files: 1");
        cNVWBtButton &start = Find<cNVWBtButton>(u"Start recovery");
        EXPECT_FALSE(Call([&] { return start.IsEnabled(); }));
        SelectHome();
        WaitFor([&] { return start.IsEnabled(); });
        Press("FK05");
        WaitFor([&] { return !start.IsEnabled(); });
        cSelTargetGrid &grid = Find<cSelTargetGrid>();
        WaitFor([&] { return !grid.GetRows().empty(); });
        const int home = CellOfHome(grid);
        Call([&] { grid.SetCursor(home, true); }); // another click would be a double click

        SetName(u"");
        Click(start);
        cEditChild &edit = Find<cEditChild>();
        WaitFor([&] { return edit.HasFocus(); });
        SetName(u"taken");
        Click(start);
        Answer(u"already has its name", u"O");
        SetName(u"Saved");
        Click(start);
        Find(u"Finished.");
    });
    EXPECT_EQ(FilesIn(GetHome() + "/Saved"), (cFiles{{"Documents/letter.txt", "Dear Sir"}}));
    GetSettings().Revert();
    EXPECT_EQ(GetSettings().GetString(settings::kCopySubfolder), u"Saved");
    EXPECT_EQ(GetSettings().GetString(settings::kCopyTarget), HostToWideText(GetHome() + "/Saved"));
}

TEST_F(TargetStep, TakesWhatIsTickedInTheExplorerAndAgainAfterGoingBack)
{
    const std::unique_ptr<cMemoryIO> image = OpenImage("fat16");
    sPartRecord volume(*image, 0, uint64_t(image->GetBlockCount()));
    volume.SetExtension(cVFSDetectManager().Detect(volume));
    const auto count = std::ranges::count_if(ListOfImage("fat16"),
                                             [](auto &line) { return line.starts_with("live\tfile"); });
    Run([&] {
        const auto &explorer = *Call([&] {
            GetForm().OpenPartition(volume, true);
            return static_cast<cNVWExplorerTab *>(&GetForm().GetStep(eStep::Explorer));
        });
        WaitFor([&] { return !explorer.IsBusy(); });
        ClickOn(u"Select all");
        for (const std::string name : {"First", "Second"}) {
            ClickOn(u"Recover the selection");
            Find(HostToWideText("Files: " + std::to_string(count)));
            SetName(HostToWideText(name));
            SelectHome();
            ClickOn(u"Start recovery");
            Find<cNVWBtButton>(u"Finish");
            EXPECT_EQ(std::ssize(FilesIn(GetHome() + '/' + name)), count);
            ClickOn(u"Back to the files");
        }
        WaitForStep(eStep::Explorer);
    });
}

TEST_F(TargetStep, WritesToTheSourceDiskOnlyAfterAYes)
{
    if (!files.PretendToLieUnder(target))
        GTEST_SKIP() << "temporary files lie on no disk";
    Run([&] {
        ActivateWithAll();
        EXPECT_EQ(CellOfHome(Find<cSelTargetGrid>()), -1);
        ClickOn(u"Choose another place");
        ChooseFolder(target);
        Find(u"REALLY");
        Press("RTRN"); // one too many is no yes
        WaitUntilClosed();
        Settle();
        WaitForStep(eStep::Target);
        EXPECT_TRUE(std::filesystem::is_empty(target));

        ClickOn(u"Choose another place");
        ChooseFolder(target);
        Find(u"REALLY");
        Screenshot("target-on-source");
        Answer(u"REALLY", u"Yes");
        Find(u"Finished.");
    });
    EXPECT_EQ(FilesIn(target).size(), 1u);
}

TEST_F(TargetStep, AsksBeforeItsChooserMakesAFolderOnTheSourceDisk)
{
    if (!files.PretendToLieUnder(target))
        GTEST_SKIP() << "temporary files lie on no disk";
    Run([&] {
        ActivateWithAll();
        for (const bool mayWrite : {false, true}) {
            ClickOn(u"Choose another place");
            Find<cButtonChild>(u"New folder");
            Enter(target);
            Press("RTRN");
            ClickOn(u"New folder");
            Find<cNewFolderNameReqForm>();
            Enter("new");
            Press("RTRN");
            Answer(u"REALLY", mayWrite ? u"Yes" : u"No");
            ClickOn(u"Cancel");
            WaitForStep(eStep::Target);
            EXPECT_EQ(std::filesystem::exists(target + "/new"), mayWrite);
        }
    });
}

TEST_F(TargetStep, LooksAtTheDiskAgainWhenStartIsPressed)
{
    Run([&] {
        ActivateWithAll();
        SelectHome();
        if (!Call([&] { return files.PretendToLieUnder(GetHome()); }))
            return;
        ClickOn(u"Start recovery");
        Answer(u"REALLY", u"No");
        Settle();
    });
    EXPECT_FALSE(std::filesystem::exists(GetHome() + "/Recovered"));
}

TEST_F(TargetStep, SavesNothingWhereAnotherFileSystemIsByThen)
{
    if (!GetOwnMounts())
        GTEST_SKIP() << "needs the right to mount";
    Run([&] {
        ActivateWithAll();
        SelectHome();
        ASSERT_EQ(mount("other", GetHome().c_str(), "tmpfs", 0, nullptr), 0);
        ClickOn(u"Start recovery");
        Answer(u"not there any more", u"O");
        WaitForStep(eStep::Target);
        EXPECT_TRUE(std::filesystem::is_empty(GetHome()));
        ActivateWithAll();
        EXPECT_EQ(CellOfHome(Find<cSelTargetGrid>()), -1); // for it is in memory now
    });
    umount2(GetHome().c_str(), MNT_DETACH);
    EXPECT_FALSE(std::filesystem::exists(GetHome() + "/Recovered"));
}

TEST_F(TargetStep, SaysThatTheFolderCannotBeMade)
{
    const std::string elsewhere = GetHome() + "-unmounted";
    Run([&] {
        ActivateWithAll();
        SelectHome();
        std::filesystem::rename(GetHome(), elsewhere);
        ClickOn(u"Start recovery");
        Answer(u"The folder could not be created", u"O");
        std::filesystem::rename(elsewhere, GetHome());
        WaitForStep(eStep::Target);
    });
}

TEST_F(TargetStep, OffersACommandWhereOnlyTheAdministratorMayWrite)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can make a place that belongs to another";
    constexpr uid_t kNobody = 65534;
    Run([&] {
        ActivateWithAll();
        SelectHome();
        std::filesystem::permissions(GetHome(), std::filesystem::perms(0555));
        Call([] { setfsuid(kNobody); }); // for root may write anywhere
        ClickOn(u"Start recovery");
        Answer(u"folder of your own", u"Yes");
        WaitFor([&] {
            const auto command = GetForm().PasteClipboardText();
            return command && command->ends_with(HostToWideText(GetHome() + "/Recovered'"));
        });
        Call([] { setfsuid(geteuid()); });
        std::filesystem::permissions(GetHome(), std::filesystem::perms(0700));
        WaitForStep(eStep::Target);
    });
    EXPECT_FALSE(std::filesystem::exists(GetHome() + "/Recovered"));
}

TEST_F(TargetStep, TellsWhyAPlaceDoesNotFitAndAsks)
{
    AddHugeFile();
    InBothLanguages([&](const std::string &language) {
        ActivateWithAll();
        Screenshot("target-collecting" + language);
        SelectHome();
        Find(TextOf("nvw::targetbar", 4));
        Screenshot("target" + language);
        Resize({1024, 600});
        Screenshot("target-small" + language);
        ClickOn(TextOf("nvw::cpdef", 3));
        Find<cGenButtonChild>(TextOf("wyom::messages", 2));
        Screenshot("target-unfit" + language);
        Answer(TextOf("nvw::targetbar", 4), TextOf("wyom::messages", 2));
        Settle();
        WaitForStep(eStep::Target);
    });
}

TEST_F(TargetStep, RefusesAFolderThatTakesNoFile)
{
    files.Entry(cFakeVFS::kRootId).children.clear();
    AddHugeFile();
    Run([&] {
        ActivateWithAll();
        cSelTargetGrid &grid = Find<cSelTargetGrid>();
        EXPECT_EQ(CellOfHome(grid), -1);
        DoubleClick(grid, Call([&] { return sPoint{grid.GetCellRect(0)->left + 20, 30}; }));
        ChooseFolder(target);
        Answer(u"cannot be saved in this place", u"O");
        ClickOn(u"Close the wizard");
        Answer(u"Close the wizard?", u"Yes");
        WaitForEnd();
    });
}

TEST_F(TargetStep, SaysSoWhenOnlyEmptyFilesAreSelected)
{
    files.Entry(cFakeVFS::kRootId).children.clear();
    files.Add(u"empty");
    InBothLanguages([&](const std::string &language) {
        ActivateWithAll();
        Find<cNoDataChild>();
        Screenshot("target-no-data" + language);
        ClickOn(TextOf("nvw::cpdef", 2));
        WaitForStep(eStep::Explorer);
    });
}

TEST_F(TargetStep, ClosesWhileItCollects)
{
    struct : cCopySelectionSource {
        void Collect(cCopySelectionList &, sCopySelectionSummary &) override { cSignal().Wait(); }
    } endless;
    Run([&] {
        Activate(endless);
        Resize({900, 650});
        AskToClose();
        Answer(u"Close the wizard?", u"Yes");
        WaitForEnd();
    });
}

} // namespace
} // namespace tessaro
