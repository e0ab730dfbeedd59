/*
 * Drives the real wizard's disk step and its settings sheet with keys and clicks, and checks what
 * they show. A test first adds storages and sets refreshesAtStart or leastRefreshTime, then hands
 * Run a lambda that plays the person. In it, WaitForTab, WaitFor and Settle bring the form to a
 * known state before Call reads its controls, so that order matters. Rows turns the grid into
 * strings to compare, and the Settings fixture adds opening, reading and changing the sheet.
 */
#include "app/steps/common/placeholder_panels.h"
#include "app/steps/disk/disks_list_refresh.h"
#include "app/steps/disk/settings_window.h"
#include "app/steps/disk/storage_facts.h"
#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "base/text/utf8.h"
#include "copyout/log/screens/log_button.h"
#include "fs/core/partition/diagnostics.h"
#include "gui/controls/buttons/lang_switch.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/link_element.h"
#include "gui/language/language.h"
#include "gui/views/sheet/prop_sheet_child.h"
#include "io/devices/win_hd_io.h"
#include "io/dummy_io.h"
#include "io/raid/span_io.h"
#include "support/app/first_steps.h"
#include "support/array_images.h"
#include "support/fs/fake_vfs.h"
#include "support/opener.h"
#include "support/temporary_folder.h"
#include "viewers/docs/help_window.h"

namespace tessaro {
namespace {

// Of 2 MiB, whatever level it says that it has.
class cBlankArray : public cRaidJIO {
public:
    cBlankArray(eRaidLevel level, bool isDegraded) : level_(level)
    {
        // Both shapes come to 4096 sectors of 512 bytes: one sparse member of 4096, or 2048 of it
        // followed by 2048 of a dummy in place of the lost disk.
        cNestedIOResourceChain members;
        members.AddMember(*cMemoryIO::MakeSparse(2 << 20), 0, isDegraded ? 2048 : 4096);
        if (isDegraded)
            members.AddMember(cDummyIO(), 0, 2048);
        EXPECT_TRUE(Open(members, true));
        SetName(u"md0");
    }

    eRaidLevel GetRaidLevel() const override { return level_; }

private:
    eRaidLevel level_;
};

// A disk or a volume of the machine, as far as anyone can tell.
template <class Device> class cFileDevice : public Device {
public:
    cFileDevice(const std::string &path, int number)
    {
        std::error_code error;
        // The row's title is made from this: 3 gives "Disk 3", and 'D', converted to int, gives
        // "Volume D:".
        this->number_.number = number;
        EXPECT_TRUE(this->OpenDrive(platform::OpenDrive(path, error), true));
    }
};

class DiskStep : public FirstSteps {
protected:
    template <class Device> void AddDevice(const std::string &image, int number)
    {
        const std::string path = folder / image;
        // OpenDrive takes a path while the image hands over bytes, so the device gets a copy in
        // the temporary folder.
        const std::vector<uint8_t> bytes = OpenImage(image)->Bytes();
        WriteContent(path, std::string(bytes.begin(), bytes.end()));
        AddStorage(std::make_unique<cFileDevice<Device>>(path, number));
    }

    // "picture|title|second line|size" of each.
    std::vector<std::string> Rows()
    {
        cSelDiskGrid &grid = Find<cSelDiskGrid>();
        return Call([&] {
            std::vector<std::string> rows;
            for (const sDiskRow &row : grid.GetRows())
                rows.push_back(std::to_string(row.picture) + '|' +
                               WideToHostText(row.title + u'|' + row.secondLine + u'|' + row.sizeText));
            return rows;
        });
    }
    void WaitForTab(std::u16string_view caption)
    {
        const cNVWSelButton &tab = Find<cNVWSelButton>(caption);
        WaitFor([&] { return tab.IsToggled(); });
    }
    bool CanContinue()
    {
        // Input still under way could change the button, so it is let through first.
        Settle();
        const cNVWBtButton &button = Find<cNVWBtButton>();
        return Call([&] { return button.IsEnabled(); });
    }

    cTemporaryFolder folder;
};

using cRows = std::vector<std::string>;

TEST_F(DiskStep, SortsStoragesIntoTabsAndDescribesThem)
{
    AddDevice<cWinVolIO>("ntfs", 'D');
    AddDevice<cWinHDIO>("fat16", 3);
    // These sectors are 931.5 times 2^30 bytes, hence "932 GB" below.
    AddStorage(std::make_unique<cLongDisk>(1'953'525'168));
    struct cInaccessible : cLongDisk { // is in no tab
        using cLongDisk::cLongDisk;
        eIOKind GetIOKind() const override { return eIOKind::Inaccessible; }
    };
    AddStorage(std::make_unique<cInaccessible>(4096));
    // The arrays share name and size, so the picture and the level's text tell them apart.
    // Degraded, RAID 5 has picture 22; the array in OffersTheArrayThatItsDisksMakeUp has 19.
    for (const auto &[level, isDegraded] : {std::pair(eRaidLevel::Span, false),
                                            {eRaidLevel::Raid5, true},
                                            {eRaidLevel::AdaptecRaid6, false},
                                            {eRaidLevel::RaidZ, true}})
        AddStorage(std::make_unique<cBlankArray>(level, isDegraded));
    Run([&] {
        WaitForTab(u"Mounted volumes");
        EXPECT_EQ(Rows(), (cRows{"8|Volume D:|VOL1 (NTFS)|12 MB"}));
        ClickDisk(0);
        EXPECT_TRUE(CanContinue());
        Press("LCTL+TAB");
        WaitForTab(u"Physical disks");
        // The volume clicked before does not count on this tab, where nothing is chosen yet.
        EXPECT_FALSE(CanContinue());
        EXPECT_EQ(Rows(), (cRows{"1|Disk 3|fat16|10 MB"}));
        Click(Find<cNVWSelButton>(u"images"));
        WaitForTab(u"images");
        EXPECT_EQ(Rows(), (cRows{"14|long.img|/images/long.img|932 GB"}));
        // From images this goes on to RAID, past it and back again, so leaving the last tab
        // forwards is tested too.
        Press("LCTL+TAB LCTL+TAB LCTL+LFSH+TAB");
        Settle();
        WaitForTab(u"RAID");
        EXPECT_EQ(Rows(), (cRows{"15|md0|Spanned volume|2 MB", "22|md0|RAID 5|2 MB", "20|md0|RAID 6|2 MB",
                                 "24|md0|RAID array|2 MB"}));

        Resize({800, 600});
        const cNVWSelButton &last = Find<cNVWSelButton>(u"RAID");
        EXPECT_LE(Call([&] { return last.GetRect().right; }), 800);
        Press("PGDN");
        EXPECT_TRUE(CanContinue());
    });
}

// Closed, and of a kind that people pull out if the test says so.
template <class Device> struct cPluggedDevice : Device {
    explicit cPluggedDevice(bool removable) : isRemovable(removable) {}
    int64_t GetBlockCount() const override { return 100; }
    bool IsRemovable() const override { return isRemovable; }
    const bool isRemovable;
};

TEST_F(DiskStep, PicturesDisksAndVolumesByTheSystemsThatTheyBelongTo)
{
    using enum eFsType;
    // The picture of a volume is mostly that of the disk plus 7, as with 1 and 8 or 6 and 13. Ext
    // with Fat on a fixed device breaks the pattern: 5 for the disk, but 8 for the volume, as for
    // Ntfs with ReFs3.
    const struct {
        std::vector<eFsType> mounted;
        int ofDisk, ofVolume;
        bool isRemovable = false;
    } cases[] = {
        {{}, 0, 7},     {{Ntfs, ReFs3}, 1, 8}, {{Btrfs}, 2, 9},           {{Apfs}, 3, 10},
        {{Udf}, 4, 11}, {{Ext, Fat}, 5, 8},    {{Ext, Fat}, 6, 13, true},
    };
    refreshesAtStart = false;
    Run([&] {
        const auto pictureOf = [&](std::unique_ptr<cBaseIO> device, const std::vector<eFsType> &mounted) {
            sStorage storage{std::move(device), {}};
            // The root has to exist before the loop, which hangs each partition below the first
            // item of the tree.
            CreatePartTreeRoot(storage.tree, *storage.io);
            for (const eFsType type : mounted) {
                auto item = std::make_unique<cPartTreeItem>(*storage.io, 0, 10);
                auto files = std::make_unique<cFakeVFS>();
                files->type = type;
                item->record.SetExtension(std::move(files));
                storage.tree.InsertItem(storage.tree.GetItems().front().get(), std::move(item));
            }
            return MakeDiskRow(storage, GetForm().GetStep(eStep::Disk)).picture;
        };
        Call([&] {
            for (const auto &[mounted, ofDisk, ofVolume, isRemovable] : cases) {
                EXPECT_EQ(pictureOf(std::make_unique<cPluggedDevice<cWinHDIO>>(isRemovable), mounted),
                          ofDisk);
                EXPECT_EQ(pictureOf(std::make_unique<cPluggedDevice<cWinVolIO>>(isRemovable), mounted),
                          ofVolume);
            }
        });
    });
}

TEST_F(DiskStep, SaysThatAVolumeOrTheDiskAroundItIsEncrypted)
{
    AddDevice<cWinVolIO>("luks2", 'E');
    AddImage("luks2");
    Run([&] {
        // Picture 7 is that of a volume with nothing mounted, the first case of the table above.
        // The size is left out of the comparison.
        EXPECT_TRUE(Rows().at(0).starts_with("7|Volume E:|Encrypted (LUKS)|"));
        Click(Find<cNVWSelButton>(u"images"));
        WaitForTab(u"images");
        const cSelDiskGrid &grid = Find<cSelDiskGrid>();
        // For a whole disk the note is in the fourth line, which Rows leaves out, so the grid is
        // asked directly.
        EXPECT_EQ(Call([&] { return grid.GetRows()[0].fourthLine; }), u"Encrypted (LUKS)");
    });
}

TEST_F(DiskStep, OffersTheArrayThatItsDisksMakeUp)
{
    for (const cDiskWithSerial &disk : OpenMembers("md-raid5", 6))
        AddStorage(disk.Clone());
    Run([&] {
        Click(Find<cNVWSelButton>(u"RAID"));
        WaitForTab(u"RAID");
        EXPECT_EQ(Rows(), (cRows{"19|workshop:data|RAID 5|27 MB"}));
        ChooseDisk(0, true);
        WaitForStep(eStep::Explorer);
    });
}

TEST_F(DiskStep, RoundsSizes)
{
    refreshesAtStart = false;
    Run([&] {
        // The counts are of 512-byte sectors. 2,097,151 of them are just under 1024 MB and give
        // "1024 MB", not "1 GB", so the unit is chosen before rounding. A TB has 2^31 sectors, so
        // the largest count gives 2^64 / 2^31 = 8589934592; its size in bytes would overflow 64
        // bits.
        for (const auto &[sectors, text] : {std::pair<uint64_t, std::string>(1023, "0 MB"),
                                            {2'097'151, "1024 MB"},
                                            {2'097'152, "1 GB"},
                                            {3'907'029'168, "1.8 TB"},
                                            {UINT64_MAX, "8589934592.0 TB"}}) {
            const uint64_t size = sectors;
            EXPECT_EQ(
                WideToHostText(Call([&] { return FormatSize(size, GetForm().GetStep(eStep::Disk), 10); })),
                text);
        }
    });
}

TEST_F(DiskStep, ExplainsAnEmptyListAndLooksAgain)
{
    leastRefreshTime = std::chrono::milliseconds(200);
    Run([&] {
        Find<cNoDisksChild>();
        EXPECT_FALSE(Shows<cNVWSelButton>() || Shows<cCheckBoxChild>() || Shows<cSelDiskGrid>());
        EXPECT_TRUE(Shows<cQRNLLogHolderButton>());
        Press("RTRN DOWN LCTL+TAB");
        EXPECT_FALSE(CanContinue());

        // Queued rather than added now, so that the disk appears through the refresh that F5
        // starts.
        Call([&] { GetForm().GetStorageManager().AddAtNextRescan(OpenImage("fat16")); });
        const auto began = std::chrono::steady_clock::now();
        // The second F5 may arrive while the first is still refreshing. The clock is read again
        // once the tab is found, when at least the 200 ms set above must have passed.
        Press("FK05 FK05");
        const cNVWSelButton &tab = Find<cNVWSelButton>(u"images");
        EXPECT_GE(std::chrono::steady_clock::now() - began, leastRefreshTime);
        EXPECT_FALSE(Shows<cNoDisksChild>() || Shows<cDisksListRefreshChild>());
        Call([&] {
            EXPECT_EQ(tab.GetRect().left, 40);
            for (const sPartRecord *leaf :
                 GetLeaves(GetForm().GetStorageManager().GetStorages().front().tree))
                EXPECT_TRUE(leaf->Find<cFsDiagnosticsInfo>());
        });
    });
}

TEST_F(DiskStep, ForgetsADiskThatWasUnpluggedAfterItWasLookedAt)
{
    leastRefreshTime = std::chrono::seconds(2); // for a key meanwhile
    const cBaseIO &disk = AddImage("gpt");
    Run([&] {
        ChooseDisk(0, true);
        WaitForStep(eStep::Partition);
        ClickSegment(0);
        ClickBack();
        WaitForStep(eStep::Disk);
        const cCheckBoxChild &box = Find<cCheckBoxChild>();
        EXPECT_FALSE(Call([&] { return box.IsChecked(); }));

        // Posted as one piece, so that no other event comes between the calls. DropState precedes
        // RemoveStorage, so the step gives up its state while the disk still exists. kKeyF1 + 4 is
        // F5.
        Post([&] { // as the refresh does it
            GetForm().GetStep(eStep::Disk).KeyDown(platform::kKeyF1 + 4, {});
            GetForm().GetStep(eStep::Disk).DropState();
            GetForm().GetStorageManager().RemoveStorage(disk);
            GetForm().GetStep(eStep::Disk).KeyDown(platform::kKeyF1 + 4, {});
        });
        Find<cDisksListRefreshChild>();
        Press("RTRN");
        Resize({900, 650});
        Find<cNoDisksChild>();
    });
}

TEST_F(DiskStep, ClosesWhileADiskTakesItsTime)
{
    for (const bool byButton : {false, true}) {
        auto disk = std::make_unique<cLongDisk>(cLongDisk::kTerabyte);
        // Set before the move, which leaves the pointer empty. At half a second per read, the
        // refresh is meant to be still running when the request to close arrives.
        disk->state->millisecondsPerRead = 500;
        AddStorage(std::move(disk));
        Run([&] {
            Find<cDisksListRefreshChild>();
            byButton ? Click(Find<cBottomCircButton>(u"Close")) : AskToClose();
            WaitForEnd();
        });
    }
}

TEST_F(DiskStep, BuildsTheWizardAgainInAnotherLanguage)
{
    AddImage("fat16");
    Run([&] {
        cLangSwitchCtl &language = Find<cLangSwitchCtl>();
        Click(language);
        // The menu is a window of its own, and keys sent before it is in front would go to the
        // wizard.
        WaitFor([&] { return GetFront().GetWindow() != language.GetWindow(); });
        Press("DOWN RTRN");
        Find<cNVWSelButton>(u"Виртуальные");
        EXPECT_EQ(Rows().size(), 1u);
        EXPECT_TRUE(Shows<cQRNLLogHolderButton>());
    });
}

class Settings : public DiskStep {
protected:
    Settings() { refreshesAtStart = false; }

    cPropSheetChild &Open()
    {
        Click(Find<cSimpleCircButton>(u"Settings"));
        return Find<cPropSheetChild>();
    }
    // Gives eight numbers in a fixed order: the code pages in rows 1 to 3 of section 1, the
    // position chosen in its row 4, then the positions in rows 2 to 5 of section 2. A selection
    // without a code page becomes -1.
    std::vector<int> Choices(const cPropSheetChild &sheet)
    {
        return Call([&] {
            std::vector<int> choices;
            for (const int row : {1, 2, 3})
                choices.push_back(CodePageAtIndex(sheet.GetComboRowSelection(1, row)).value_or(-1));
            choices.push_back(sheet.GetComboRowSelection(1, 4));
            for (const int row : {2, 3, 4, 5})
                choices.push_back(sheet.GetComboRowSelection(2, row));
            return choices;
        });
    }
    void Choose(const cPropSheetChild &sheet, int section, int row, const std::string &keys)
    {
        // The row's edit is just a part of the combo box, so its parent is clicked, 6 pixels from
        // the right edge, to open the list. The keys wait until another window, the list, is in
        // front.
        const cChildElement &combo = *Call([&] { return sheet.GetRowEdit(section, row)->GetParent(); });
        Click(combo, sPoint{Call([&] { return combo.GetWidth(); }) - 6, 9});
        WaitFor([&] { return GetFront().GetWindow() != combo.GetWindow(); });
        Press(keys);
        WaitForStep(eStep::Disk);
        Settle();
    }
};

TEST_F(Settings, LeaveTheChosenDiskAlone)
{
    AddImage("gpt");
    AddImage("fat16");
    refreshesAtStart = true;
    Run([&] {
        const cSelDiskGrid &grid = Find<cSelDiskGrid>();
        const auto cursor = [&] { return Call([&] { return grid.GetCursor(); }); };
        Press("RGHT");
        WaitFor([&] { return grid.GetCursor() == 0; });
        const cPropSheetChild &sheet = Open();
        // With the focus in the sheet, keys that otherwise move the grid's cursor must change the
        // code page instead.
        Call([&] { sheet.GetRowEdit(1, 1)->RequestFocus(); });
        Press("RGHT LEFT PGDN DOWN RTRN");
        Settle();
        EXPECT_EQ(cursor(), 0);
        EXPECT_NE(Choices(sheet)[0], 1250);
        Click(Find<cSimpleCircButton>(u"Settings"));
        Press("RGHT"); // the next button
        Settle();
        EXPECT_EQ(cursor(), 0);
        Press("PGDN"); // which a button does not know
        WaitFor([&] { return grid.GetCursor() == 1; });
    });
}

TEST_F(Settings, LoseNoKeysToTheListThatArrives)
{
    AddImage("gpt");
    refreshesAtStart = true;
    // Holds the list back long enough for the keys, the sheet and its focus to come first.
    leastRefreshTime = std::chrono::seconds(2);
    Run([&] {
        Press("DOWN RTRN"); // for a disk that is not there yet
        Settle();
        EXPECT_FALSE(Shows<cPropSheetChild>());
        const cPropSheetChild &sheet = Open();
        Call([&] { sheet.GetRowEdit(1, 1)->RequestFocus(); });
        Find<cSelDiskGrid>();
        Settle();
        EXPECT_TRUE(Call([&] { return sheet.IsOnFocusPath(); }));
    });
}

TEST_F(Settings, ShowWhatIsStoredAndStoreWhatIsChosen)
{
    // Stored before Run, so that the sheet finds them when it opens. The list does not offer
    // 12345, so its row reads as -1, yet the number must still be stored at the end.
    GetSettings().SetUInt16(settings::kScanRecycleBin, 2);
    GetSettings().SetUInt32(settings::kDosCodePage, 12345);
    sDiskRow row{.storage = &AddImage("gpt")};
    Run([&] {
        const cPropSheetChild &sheet = Open();
        EXPECT_FALSE(Shows<cCtxHexpWindow>());
        EXPECT_EQ(Choices(sheet), (std::vector{1250, -1, 65001, 0, 0, 1, 0, 0}));
        Choose(sheet, 2, 4, "DOWN RTRN");
        Choose(sheet, 1, 1, "DOWN RTRN");
        // The entry that DOWN has just chosen, the one after 1250 in the list.
        const int next = *CodePageAtIndex(FindCodePageIndex(1250) + 1);

        // A rescan and a newly chosen storage must not undo the choices. Of the eight numbers, the
        // first (section 1, row 1) and the seventh (section 2, row 4) differ from before.
        Call([&] {
            GetForm().GetStorageManager().Rescan();
            GetForm().ChooseStorage(row, false);
        });
        EXPECT_EQ(Choices(Open()), (std::vector{next, -1, 65001, 0, 0, 1, 1, 0}));
    });
    // Reverting first makes the checks below read what outlasts it.
    GetSettings().Revert();
    EXPECT_TRUE(GetSettings().GetFlag(settings::kScanFat12));
    EXPECT_EQ(GetSettings().GetInteger(settings::kDosCodePage), 12345);
}

TEST_F(Settings, LeadToThePageThatExplainsThem)
{
    // Exists before the click so that it can catch the page being opened. The bar in the text
    // searched for shows that the address ends with ".html".
    const cOpener desktop;
    Run([&] {
        Open();
        Click(Find<cLinkElement>(u"What are these settings for?"));
        EXPECT_NE(desktop.Call().find("/help/settings.html|"), std::string::npos);
    });
}

} // namespace
} // namespace tessaro
