/*
 * Tests how a disk is split into partitions and gaps, and how the partition step offers them. The
 * first test works on the list alone. The others run the wizard: Add registers a made-up disk with
 * its partition tree, Choose takes it as if picked in the disk step, and clicks or keys on the bar
 * of segments lead on to the scan or back. Segments count from 0 in the order of the bar, gaps
 * included.
 */
#include "app/steps/disk/storage_facts.h"
#include "app/steps/partition/info_panels.h"
#include "app/steps/partition/partition_list.h"
#include "fs/core/partition/diagnostics.h"
#include "storage/parsers/encrypted/bitlocker.h"
#include "storage/raid/soft_raid_info.h"
#include "support/app/first_steps.h"
#include "support/images.h"

namespace tessaro {
namespace {

using cRanges = std::vector<std::pair<uint64_t, uint64_t>>; // first sector and count

// Gives the tree a root for the disk and hangs the ranges below it in the order given, unsorted.
// The root must come first, as the partitions are inserted under the front item.
void SetPartitions(cPartTree &tree, cBaseIO &disk, const cRanges &ranges)
{
    CreatePartTreeRoot(tree, disk);
    for (const auto &[first, count] : ranges)
        tree.InsertItem(tree.GetItems().front().get(), std::make_unique<cPartTreeItem>(disk, first, count));
}

TEST(PartitionList, HasTheLargerGapsBetweenThePartitions)
{
    // A gap is listed only when it has more than 4096 sectors: in the third case 4096 are free on
    // either side and neither shows, in the fourth 4097 do. Partitions are sorted by start, the
    // longer first, and a gap begins at the furthest end so far: after {0, 9} and {0, 5} it starts
    // at 9. In the last case start plus count wraps round to 0 in 64 bits and must still be told
    // as beyond the end.
    const struct {
        cRanges partitions, listed;
        bool isBeyond = false;
    } cases[] = {
        {{}, {{0, 100'000}}},
        {{{2048, 97'852}}, {{2048, 97'852}}},
        {{{4096, 91'808}}, {{4096, 91'808}}},
        {{{4097, 85'903}}, {{0, 4097}, {4097, 85'903}, {90'000, 10'000}}},
        {{{50'000, 50'000}, {0, 9}, {0, 5}}, {{0, 9}, {0, 5}, {9, 49'991}, {50'000, 50'000}}},
        {{{0, 99'000}, {10, 10}}, {{0, 99'000}, {10, 10}}},
        {{{0, 100'001}}, {{0, 100'001}}, true},
        {{{8192, 0 - uint64_t{8192}}}, {{0, 8192}, {8192, 0 - uint64_t{8192}}}, true},
    };
    cLongDisk disk(100'000);
    for (const auto &[partitions, listed, isBeyond] : cases) {
        cPartTree tree;
        SetPartitions(tree, disk, partitions);
        const cPartitionList list(disk, &tree);
        cRanges found;
        for (const sPartRecord *record : list.GetRecords())
            found.emplace_back(record->GetFirstBlock(), record->GetBlockCount());
        EXPECT_EQ(found, listed);
        EXPECT_EQ(list.ReachesBeyondEnd(), isBeyond);
    }
    // Without a tree the whole disk is the one record.
    EXPECT_EQ(cPartitionList(disk, nullptr).GetRecords().size(), 1u);
}

// The first step is passed over: it takes its time.
class PartitionStep : public FirstSteps {
protected:
    PartitionStep() { refreshesAtStart = false; }

    // Without partitions the tree stays as AddStorage has left it, while an empty list still gives
    // it a fresh root. The diagnostics come last because they are attached to the leaves, which
    // have to exist by then. The reference is to the entry in the storage manager and ends when
    // that storage is removed.
    sStorage &Add(std::unique_ptr<cBaseIO> disk, const std::optional<cRanges> &partitions = {})
    {
        return *Call([&] {
            sStorage &storage = GetForm().GetStorageManager().AddStorage(std::move(disk));
            if (partitions)
                SetPartitions(storage.tree, *storage.io, *partitions);
            AttachLeafDiagnostics(storage.tree);
            return &storage;
        });
    }
    void Choose(const sStorage &storage, bool skipsScan = false)
    {
        // The work is posted, so a question that the choice brings up can be answered by the test.
        // The storage must still exist when it runs, and the row is a member because a local one
        // would be gone by then.
        Post([this, &storage, skipsScan] {
            // The size text is the same for whatever disk is chosen; only the test that compares
            // it with the disk's own claim depends on it.
            row_ = {.storage = storage.io.get(), .title = u"A disk", .sizeText = u"2.0 TB"};
            GetForm().ChooseStorage(row_, skipsScan);
        });
    }
    std::vector<int> Widths()
    {
        cPartsBarChild &bar = Find<cPartsBarChild>();
        return Call([&] {
            std::vector<int> widths;
            for (const cPartsBarChild::sSegment &segment : bar.GetSegments())
                widths.push_back(segment.width);
            return widths;
        });
    }
    bool CanStart()
    {
        // Lets the input before it take effect, or the button could still show the former state.
        Settle();
        const cNVWBtButton &button = Find<cNVWBtButton>(u"Start");
        return Call([&] { return button.IsEnabled(); });
    }

private:
    sDiskRow row_;
};

// In sectors: 2097152 of 512 bytes each.
constexpr uint64_t kGigabyte = 1 << 21;

std::unique_ptr<cBaseIO> Blank(uint64_t sectors) { return std::make_unique<cLongDisk>(int64_t(sectors)); }

TEST_F(PartitionStep, IsPassedOverWhenThereIsOneThingToChoose)
{
    Run([&] {
        // The only volume is readable and the scan is to be skipped, so the way leads straight to
        // its files. From there the return goes to the disks, since no selection was shown.
        Choose(Add(OpenImage("ntfs")), true);
        WaitForStep(eStep::Explorer);
        Call([&] { GetForm().ReturnToSelection(); });
        WaitForStep(eStep::Disk);
        Choose(Add(Blank(cLongDisk::kTerabyte)));
        WaitForStep(eStep::Scan);
    });
}

// Else nobody would get to the scan of the whole disk, which finds the former volume's tables.
TEST_F(PartitionStep, IsShownWhenAFormerVolumeLeftNamesBeforeTheOnlyPartition)
{
    // The partition starts at 1 MB, which is sector 2048. The space before it holds the partition
    // table and, on the second disk, remains of another volume.
    constexpr size_t kPartition = 1 << 20;
    const std::vector<uint8_t> volume = OpenImage("ntfs")->Bytes(), former = OpenImage("fat16")->Bytes();
    const auto sectors = static_cast<uint32_t>(volume.size() / 512);
    std::vector<uint8_t> disk(kPartition);
    // The first entry of the partition table: the type at 450, the start from 454 and the count
    // from 458, both with the low byte first. Sector 2048 is 0x800, so only its second byte, at
    // 455, is set, to 8.
    disk[450] = 7;
    disk[455] = kPartition / 512 >> 8;
    for (size_t i = 0; i < 4; ++i)
        disk[458 + i] = static_cast<uint8_t>(sectors >> 8 * i);
    disk[510] = 0x55;
    disk[511] = 0xAA;
    disk.insert(disk.end(), volume.begin(), volume.end());
    AddStorage(std::make_unique<cMemoryIO>(disk));
    // Copies from sector 1 on, so that the partition table in sector 0 survives and only the gap
    // is filled. The first disk has its own copy without these remains.
    std::copy(former.begin() + 512, former.begin() + kPartition, disk.begin() + 512);
    AddStorage(std::make_unique<cMemoryIO>(std::move(disk)));

    // This test needs the disks as the first step finds them, so it turns on again what the
    // constructor turned off.
    refreshesAtStart = true;
    Run([&] {
        ChooseDisk(0);
        WaitForStep(eStep::Scan);
        Call([&] { GetForm().ReturnToDisks(); });
        WaitForStep(eStep::Disk);
        ChooseDisk(1);
        WaitForStep(eStep::Partition);
        // The gap of 2048 sectors would be too small to be listed; the names found in it make it a
        // segment beside the partition.
        EXPECT_EQ(Widths().size(), 2u);
    });
}

TEST_F(PartitionStep, MakesSegmentsAsWideAsTheyAreLarge)
{
    Run([&] {
        Choose(Add(Blank(1000 * kGigabyte), cRanges{{0, 10 * kGigabyte}, {10 * kGigabyte, 10 * kGigabyte}}));
        Resize({1069, 700}); // the bar has 700
        // By its share each 10 GB partition would get 7 of the 700. It gets 104 to stay usable,
        // and the gap takes the remaining 492.
        EXPECT_EQ(Widths(), (std::vector{104, 104, 492}));
        ClickBack();
        WaitForStep(eStep::Disk);

        // Both partitions are empty and lie beyond the end, so there are no sizes to share by; the
        // width is halved.
        Choose(Add(Blank(100), cRanges{{200, 0}, {200, 0}}));
        EXPECT_EQ(Widths(), (std::vector{350, 350}));
        Press("BKSP");
        WaitForStep(eStep::Disk);

        cRanges many;
        for (uint64_t i = 0; i < 10; ++i)
            many.emplace_back(i * kGigabyte, kGigabyte);
        Choose(Add(Blank(10 * kGigabyte), many));
        // Ten times 150 is 1500, more than the bar has. The segments keep their width, and END
        // brings the last one into sight before it is clicked.
        EXPECT_EQ(Widths(), std::vector(10, 150));
        Press("RGHT");
        Find<cPartPropsVisTab>(u"Size: 1 GB");
        Press("TAB FK04");
        Settle();
        Press("END");
        Settle();
        ClickSegment(9);
        Find<cPartPropsVisTab>(u"Starts at 9 GB");
    });
}

TEST_F(PartitionStep, TellsWhatIsWrongWithAPartition)
{
    Run([&] {
        std::vector<uint8_t> bytes = OpenImage("ntfs")->Bytes();
        const uint64_t volume = bytes.size() / kBlockSize;
        // The disk has room for 2.0 TB but claims 3. The first partition is a sound volume, the
        // second starts inside the disk and ends outside, and the third starts at UINT32_MAX, the
        // first sector that no longer exists.
        sStorage &storage = Add(std::make_unique<cLongDisk>(UINT32_MAX, std::make_unique<cMemoryIO>(bytes),
                                                            3 * cLongDisk::kTerabyte),
                                cRanges{{0, volume}, {volume, UINT32_MAX}, {UINT32_MAX, kGigabyte}});
        Call([&] {
            sPartRecord &first = storage.tree.GetItems().front()->GetChildren().front()->record;
            cVFSDetectManager().DetectAndAttach(first);
            first.SetExtension(std::make_unique<cPartNameData>(u"Data"));
            // Add attached the diagnostics before the file system was detected. They are removed
            // and attached once more so that they describe the volume.
            first.RemoveExtension(eExtension::FsDiagnostics);
            AttachLeafDiagnostics(storage.tree);
        });
        Choose(storage);
        Find<cBasicDiskInfoChild>(u"2.0 TB, but the disk says it has 3.0 TB");
        EXPECT_FALSE(CanStart());
        ClickSegment(0);
        EXPECT_TRUE(CanStart());
        Find<cPartPropsVisTab>(u"Data (NTFS)\n");
        Find<cPartPropsVisTab>(u"MB\n\nIntact\n");
        ClickSegment(1);
        Find<cPartPropsVisTab>(u"No file system\nThis partition ends beyond");
        ClickSegment(2);
        // The size is 0 MB because no part of the partition lies on the disk.
        Find<cPartPropsVisTab>(u"Size: 0 MB\nStarts at 2.0 TB\nNo file system\nThis partition starts beyond");
    });
}

TEST_F(PartitionStep, AsksBeforeItOpensAComponentOfAnArray)
{
    Run([&] {
        sStorage &storage = Add(Blank(2 * cLongDisk::kTerabyte), cRanges{{0, cLongDisk::kTerabyte}});
        auto &member = *Call([&] {
            sPartRecord &record = storage.tree.GetItems().front()->GetChildren().front()->record;
            record.SetExtension(std::make_unique<cPartSoftRAIDInfo>());
            // One of two striped disks holds only half of the data, so opening it alone brings up
            // the question.
            record.Find<cPartSoftRAIDInfo>()->level = eSoftRaidLevel::Stripe;
            record.Find<cPartSoftRAIDInfo>()->memberCount = 2;
            return record.Find<cPartSoftRAIDInfo>();
        });
        Choose(storage);
        ClickSegment(0);
        Find<cPartPropsVisTab>(u"No file system/Part of a RAID array");
        Click(Find<cNVWBtButton>(u"Start"));
        Answer(u"RAID", u"No");
        Settle();
        WaitForStep(eStep::Partition);

        // A mirror holds the whole data by itself: the same partition now opens without a
        // question, here by a double click.
        Call([&] { member.level = eSoftRaidLevel::Mirror; });
        DoubleClick(Find<cPartsBarChild>(), MiddleOfSegment(0));
        WaitForStep(eStep::Scan);
    });
}

TEST_F(PartitionStep, NamesAnEncryptedVolumeAndAsksBeforeItIsScanned)
{
    Run([&] {
        Choose(Add(OpenImage("luks2"))); // nothing to choose from: the step is passed over
        Answer(u"encrypted (LUKS)", u"No");

        sStorage &storage = Add(Blank(2 * cLongDisk::kTerabyte), cRanges{{0, cLongDisk::kTerabyte}});
        Call([&] { GetLeaves(storage.tree).front()->SetExtension(std::make_unique<cBitLockerInfo>()); });
        Choose(storage);
        ClickSegment(0);
        Find<cPartPropsVisTab>(u"Encrypted volume (BitLocker)");
        Click(Find<cNVWBtButton>(u"Start"));
        Answer(u"encrypted (BitLocker)", u"No");

        // The record stays the same but is now locked in the diagnostics instead of marked as
        // BitLocker, and the question has to name APFS.
        Call([&] {
            sPartRecord &record = *GetLeaves(storage.tree).front();
            record.RemoveExtension(eExtension::BitLocker);
            record.SetExtension(std::make_unique<cFsDiagnosticsInfo>());
            record.Find<cFsDiagnosticsInfo>()->state = eFsState::Locked;
        });
        Click(Find<cNVWBtButton>(u"Start"));
        Answer(u"encrypted (APFS)", u"Yes");
        WaitForStep(eStep::Scan);
    });
}

TEST_F(PartitionStep, ScansTheFramedSegmentOrTheWholeDisk)
{
    auto disk = std::make_unique<cLongDisk>(2 * cLongDisk::kTerabyte);
    // The state is fetched before the disk is moved into the storage manager; it stays shared with
    // the disk and shows where the scan reads.
    const auto state = disk->state;
    Run([&] {
        Choose(Add(std::move(disk), cRanges{{0, cLongDisk::kTerabyte}}));
        WaitForStep(eStep::Partition);
        ClickSegment(0);
        Press("RGHT");
        Find<cPartPropsVisTab>(u"Starts at 1.0 TB");
        Click(Find<cNVWBtButton>(u"Start"));
        WaitForStep(eStep::Scan);
        // The framed segment is the gap from 1.0 TB on, so a read beyond that shows that the scan
        // keeps to it.
        WaitFor([&] { return state->furthest > cLongDisk::kTerabyte; });
        Resize({850, 620});
        ClickBack();
        Answer(u"go back", u"Yes");
        WaitForStep(eStep::Partition);

        Click(Find<cBottomCircButton>(u"whole"));
        WaitForStep(eStep::Scan);
        // The second scan covers the whole disk and starts at its beginning, so the furthest read
        // falls below 1 TB again.
        WaitFor([&] { return state->furthest < cLongDisk::kTerabyte; });
    });
}

TEST_F(PartitionStep, HasTheKeysAtOnceAndSelectsNothingUnasked)
{
    Run([&] {
        Choose(Add(Blank(2 * cLongDisk::kTerabyte), cRanges{{0, cLongDisk::kTerabyte}}));
        WaitForStep(eStep::Partition);
        EXPECT_FALSE(CanStart());
        // The first RTRN only selects the framed segment; the second one starts. After the way
        // back RGHT works without a click before it.
        Press("RTRN");
        EXPECT_TRUE(CanStart());
        Press("RTRN");
        WaitForStep(eStep::Scan);
        ClickBack();
        Answer(u"go back", u"Yes");
        WaitForStep(eStep::Partition);
        Press("RGHT");
        Find<cPartPropsVisTab>(u"Starts at 1.0 TB");
    });
}

TEST_F(PartitionStep, GoesOnAndBackWithADiskThatHasVanished)
{
    auto disk = std::make_unique<cLongDisk>(cLongDisk::kTerabyte);
    const auto state = disk->state;
    Run([&] {
        Choose(Add(std::move(disk), cRanges{{0, kGigabyte}}));
        WaitForStep(eStep::Partition);
        // The disk vanishes after its partitions were listed. Choosing, starting and going back
        // must do with what is known already, down to the properties of the segment.
        state->isGone = true;
        ClickSegment(1);
        Click(Find<cNVWBtButton>(u"Start"));
        WaitForStep(eStep::Scan); // which waits for the disk
        ClickBack();
        Answer(u"go back", u"Yes");
        Find<cPartPropsVisTab>(u"Starts at 1 GB");
    });
}

TEST_F(PartitionStep, LetsGoOfItsRecordsWhenThePersonGoesBack)
{
    Run([&] {
        sStorage &storage = Add(Blank(kGigabyte), cRanges{{8192, 8192}});
        Choose(storage);
        // The partition has a gap of more than 4096 sectors on either side, so segment 2 is the
        // last one.
        ClickSegment(2);
        ClickBack();
        WaitForStep(eStep::Disk);
        // This ends the records that the step has just shown. The resize lays out the window
        // again, and nothing in it may refer to them any more.
        Call([&] { GetForm().GetStorageManager().RemoveStorage(*storage.io); });
        Resize({900, 640});

        // The new disk has the same layout, but the choice made on the former one must not carry
        // over.
        Choose(Add(Blank(kGigabyte), cRanges{{8192, 8192}}));
        WaitForStep(eStep::Partition);
        EXPECT_FALSE(CanStart());
        Click(Find<cBottomCircButton>(u"Close"));
        WaitForEnd();
    });
}

} // namespace
} // namespace tessaro
