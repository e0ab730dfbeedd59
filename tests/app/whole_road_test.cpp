// From the list of disks to the saved files, by nothing but clicks and keys.

#include "app/steps/explorer/explorer_tab.h"
#include "app/steps/explorer/file_list.h"
#include "app/steps/target/target_grid.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "crypto/sha256.h"
#include "gui/language/language.h"
#include "support/app/first_steps.h"
#include "support/images.h"
#include "support/temporary_folder.h"

#include <map>
#include <ranges>

namespace tessaro {
namespace {

using cHashes = std::map<std::string, std::string>; // of files, by their paths
using cNames = std::vector<std::string>;

// The files of an image at or below these names of its root.
cHashes ListedIn(const std::string &image, const cNames &names)
{
    cHashes listed;
    for (const std::string &line : ListOfImage(image)) {
        cNames fields;
        // An empty field between two tabs is kept by the split, so the later fields stay at their
        // places.
        for (const auto field : std::views::split(line, '\t'))
            fields.emplace_back(field.begin(), field.end());
        // The second field tells the kind, the third the path and the sixth the hash. A path is
        // judged by its first part: "Deep/x/y" counts as "Deep", while "one-byte.bin" has no
        // slash, so find gives npos and the whole name is compared.
        if (fields[1] == "file" && std::ranges::count(names, fields[2].substr(0, fields[2].find('/'))))
            listed[fields[2]] = fields[5];
    }
    return listed;
}

// The counterpart of ListedIn: it walks the real folder and hashes what is there. Paths are made
// relative to the folder, so both maps have the same form of keys and can be compared as wholes,
// which shows missing, changed and surplus files alike.
cHashes SavedIn(const std::string &folder)
{
    cHashes saved;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.is_directory())
            continue;
        cSha256 hash;
        hash.Update(cByteView(ContentOf(entry.path())));
        // The first byte finds no entry, so operator[] makes an empty text, and the bytes add two
        // digits apiece. An empty file gets its entry too, as even no bytes have a hash.
        for (const uint8_t byte : hash.Final())
            saved[entry.path().lexically_relative(folder)] += FormatText("%02x", byte);
    }
    return saved;
}

// The images one behind the other, with a table of them in the first megabyte.
std::unique_ptr<cMemoryIO> MakeDisk(const cNames &images)
{
    std::vector<uint8_t> disk(1 << 20);
    disk[510] = 0x55;
    disk[511] = 0xAA;
    // Entries of 16 bytes begin at 446, so four end at 446 + 4 * 16 = 510, where the signature is.
    // More than four images would run over it.
    for (size_t entry = 446; const std::string &image : images) {
        const std::vector<uint8_t> volume = OpenImage(image)->Bytes();
        disk[entry + 4] = 7;
        // Sector numbers go in with the lowest byte first. The first volume starts at 1048576 /
        // 512 = 2048 = 0x800, written as 00 08 00 00.
        for (size_t i = 0; i < 4; ++i) {
            disk[entry + 8 + i] = uint8_t(disk.size() / 512 >> 8 * i);
            disk[entry + 12 + i] = uint8_t(volume.size() / 512 >> 8 * i);
        }
        // Must come after the entry is written: until then the size of the disk is the place where
        // this volume starts. The volumes have to be whole sectors, or the next start would be
        // rounded down.
        disk.insert(disk.end(), volume.begin(), volume.end());
        entry += 16;
    }
    return std::make_unique<cMemoryIO>(std::move(disk));
}

// Steps of the road that the tests share. Tick leaves the explorer with the rows chosen,
// SaveAtHome goes on from there through the target step and answers the folder of the copies, and
// ExpectCounted looks at the text that SaveAtHome kept on its way.
class WholeRoad : public FirstSteps {
protected:
    void SetUp() override { SkipWhereNothingIsOnDisk(); }

    // Looks before it presses, so a goal that is already reached costs no key. Settle comes before
    // each look, since the last key may still be at work. After 100 presses it throws, so a goal
    // out of reach fails the test instead of hanging it.
    void PressUntil(const std::string &key, const std::function<bool()> &isThere)
    {
        for (int presses = 0; Settle(), !Call(isThere); ++presses) {
            if (presses == 100)
                throw std::runtime_error(key + " does not lead there");
            Press(key);
        }
    }
    void PressMainButton()
    {
        const cNVWBtButton &button = Find<cNVWBtButton>();
        // Goes by the focus and not by a number of tabs, so the steps may have different controls
        // before their button.
        PressUntil("TAB", [&] { return button.HasFocus(); });
        Press("RTRN");
    }
    void WaitForFiles()
    {
        // The step has to be there before its tab is asked whether it is busy.
        WaitForStep(eStep::Explorer);
        const cNVWExplorerTab &explorer = Find<cNVWExplorerTab>();
        WaitFor([&] { return !explorer.IsBusy(); });
    }
    // Rows of the folder that is listed, from the top down.
    void Tick(const cNames &names)
    {
        WaitForFiles();
        const cNVWFileListView &list = Find<cNVWFileListView>();
        for (const std::string &name : names) {
            PressUntil("DOWN", [&] {
                // Null as long as no row is selected; then DOWN is pressed once more.
                const cFSObject *object = list.FindObject(list.GetNextSelectedItemId());
                return object && WideToHostText(object->name) == name;
            });
            Press("SPCE");
        }
    }
    // Answers the folder that the files are in then.
    std::string SaveAtHome()
    {
        PressMainButton();
        WaitForStep(eStep::Target);
        const cSelTargetGrid &grid = Find<cSelTargetGrid>();
        // The text holds a place for the number, so the label is looked for by what stands before
        // the percent sign. That works in either language and for whatever number.
        const std::u16string pattern = Text("nvw::cpdef", 8);
        const cChildElement &count = Find(pattern.substr(0, pattern.find(u'%')));
        // Kept as a copy, because RTRN below leaves this step and its label.
        counted = Call([&] { return std::u16string(count.GetText()); });
        // Right ends with the row, and in which one the home is depends on the other places of the machine.
        PressUntil("DOWN", [&] {
            const auto home =
                std::ranges::find(grid.GetRows(), HostToWideText(GetHome()), &sCopyTargetRow::path);
            // The cursor may be on no cell yet. Cells of one row have the same top, so DOWN stops
            // in the row of the home and RGHT then looks for the cell itself.
            const std::optional<sRect> cell = grid.GetCellRect(grid.GetCursor());
            return cell && cell->top == grid.GetCellRect(int(home - grid.GetRows().begin()))->top;
        });
        PressUntil("RGHT", [&] {
            return grid.GetSelectedRow() && WideToHostText(grid.GetSelectedRow()->path) == GetHome();
        });
        Press("RTRN");
        // The callers hash the folder as soon as this returns, so the header has to be found
        // first.
        Find<cNVWHeaderChild>(Text("nvw::gen", 1));
        return GetHome() + '/' + WideToHostText(Text("nvw::cpdef", 31));
    }
    void ExpectCounted(size_t files)
    {
        // The space before the number matters: without it a text that ends in 13 would pass for 3
        // files.
        EXPECT_TRUE(counted.ends_with(FormatWideText(u" %d", files))) << files;
    }
    static std::u16string Text(std::string_view section, int number)
    {
        return std::u16string(FindLangSection(section)->GetString(number));
    }

    std::u16string counted; // what the target step said of the number of files
};

TEST_F(WholeRoad, BringsBackALostNtfsVolumeByKeysAlone)
{
    std::unique_ptr<cMemoryIO> disk = MakeDisk({"ntfs"});
    // 2048 sectors of table and gap and one more, so neither the place of the volume nor its first
    // sector can be read from the disk.
    std::ranges::fill(disk->Span().first((1 << 20) + 512), 0); // the table and the boot sector
    AddStorage(std::move(disk));
    GetSettings().SetUInt16(settings::kLanguage, kRussian);
    GetSettings().SetUInt16(settings::kShowSplash, 1);
    // In the order of the rows, because Tick moves down only.
    const cNames missed{"Compressed", "Documents", "Фотографии", "fragmented-a.bin", "sparse.bin"};
    Run([&] {
        Press("SPCE RTRN");
        Find<cSelDiskGrid>();
        Press("RGHT RTRN");
        Tick(missed);
        const cHashes saved = SavedIn(SaveAtHome());
        EXPECT_EQ(saved, ListedIn("ntfs", missed));
        ExpectCounted(saved.size());
        PressMainButton();
        Find(u"Вы уверены");
        Press("TAB RTRN"); // Enter alone says no
        WaitForEnd();
    });
}

TEST_F(WholeRoad, BringsBackTheFoldersOfAFormattedCard)
{
    std::unique_ptr<cMemoryIO> card = OpenImage("fat16");
    const cByteView boot(card->Bytes());
    // Number of tables times sectors in one, and 32 bytes for each root entry. Two tables of 32
    // sectors with 512 entries would give 2 * 32 * 512 + 512 * 32 = 49152 bytes.
    const size_t tablesAndRoot = size_t{boot.U8(16)} * boot.U16(22) * 512 + size_t{boot.U16(17)} * 32;
    // The tables begin behind the reserved sectors. The first 4 bytes stay: they are the two
    // leading 16-bit entries, which belong to no cluster.
    std::ranges::fill(card->Span().subspan(size_t{boot.U16(14)} * 512 + 4, tablesAndRoot - 4), 0);
    AddStorage(std::move(card));
    Run([&] {
        ChooseDisk(0);
        WaitForFiles();
        Click(Find(u"Select all"));
        const cHashes saved = SavedIn(SaveAtHome());
        ExpectCounted(saved.size());
        // The names in the root went with it.
        for (const auto &[path, hash] : ListedIn("fat16", {"Deep", "Documents", "Pictures", "Фотографии"})) {
            // Compares from the first slash on, so "Deep/x/y" is looked for as "/x/y" below
            // whatever name its folder got. The names given to ListedIn must be folders: a path
            // without a slash would make substr throw.
            const auto isIt = [&, wanted = std::pair(path.substr(path.find('/')), hash)](const auto &file) {
                return file.first.ends_with(wanted.first) && file.second == wanted.second;
            };
            // A lost file gives 0 here, one that was saved twice gives 2.
            EXPECT_EQ(std::ranges::count_if(saved, isIt), 1) << path;
        }
    });
}

TEST_F(WholeRoad, CopiesFromTwoPartitionsOfASoundDiskWithoutAScan)
{
    // The order matters: the partition numbers below count from 0 and serve as indexes here, so 2
    // is exfat and 1 is ntfs.
    const cNames images{"fat16", "ntfs", "exfat"};
    AddStorage(MakeDisk(images));
    Run([&] {
        ChooseDisk(0, true);
        for (const auto &[partition, missed] :
             {std::pair(2, cNames{"Many", "one-byte.bin"}), std::pair(1, cNames{"Deep", "empty.bin"})}) {
            WaitForStep(eStep::Partition);
            ClickSegment(partition);
            Click(Find<cNVWBtButton>());
            Tick(missed);
            const std::string folder = SaveAtHome();
            EXPECT_EQ(SavedIn(folder), ListedIn(images[size_t(partition)], missed));
            // Both rounds save to the same folder, and the files of the first would spoil the
            // comparison of the second.
            std::filesystem::remove_all(folder);

            // 1000 pixels wide in the first round and 900 in the second. The two steps back, to
            // the files and then to the partitions, thus happen at different sizes, and the next
            // round begins at the partitions.
            Resize({800 + 100 * partition, 600});
            ClickBack();
            WaitForFiles();
            Resize({1154, 768});
            ClickBack();
            Answer(u"Clear the selection?", u"Yes");
        }
    });
}

TEST_F(WholeRoad, CopiesFromAVolumeThatTheScanDoesNotKnow)
{
    const cNames missed{"deep", "sizes"};
    AddStorage(OpenImage("ext4"));
    Run([&] {
        ChooseDisk(0, true);
        Tick(missed);
        EXPECT_EQ(SavedIn(SaveAtHome()), ListedIn("ext4", missed));
    });
}

TEST_F(WholeRoad, EndsWhileAReadOfTheScanNeverReturns)
{
    auto disk = std::make_unique<cLongDisk>(cLongDisk::kTerabyte);
    // Taken before the move, after which disk is null. Through it the test watches and slows the
    // disk that the wizard reads.
    const auto state = disk->state;
    AddStorage(std::move(disk));
    Run([&] {
        ChooseDisk(0);
        WaitFor([&] { return state->furthest > 0; });
        // An hour for one read. The scan must be past its start before, and a slow read counted
        // after, so that the request to close comes while the scan is stuck in it.
        state->millisecondsPerRead = 3'600'000;
        WaitFor([&] { return state->slowReads > 0; });
        AskToClose();
        Find(u"close");
        Click(Find<cGenButtonChild>(u"Yes"));
        WaitForEnd();
    });
}

} // namespace
} // namespace tessaro
