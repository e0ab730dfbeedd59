#include "fs/ext/vext23.h"
#include "fs/ufs/vufs.h"
#include "scan/workers/ext/ext_worker.h"
#include "scan/workers/fat/family_scan.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"

#include <random>

namespace tessaro {
namespace {

class ExtScan : public cFamilyScanTest {
protected:
    ExtScan() : cFamilyScanTest(eFsType::Ext) {}

    static testing::AssertionResult Holds(cVirtualRFS &found, const std::string &image)
    {
        found.showsSystem = false;
        const auto isDeleted = [&](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kDeleted) != 0;
        };
        return HoldsExactly(found, ListOfImage(image, eListed::LiveAndDeleted), {.isDeleted = isDeleted});
    }
    void Append(const std::string &image)
    {
        const auto second = OpenImage(image);
        std::vector<uint8_t> both(disk->Span().begin(), disk->Span().end());
        both.insert(both.end(), second->Span().begin(), second->Span().end());
        disk = std::make_unique<cMemoryIO>(std::move(both));
    }
    uint64_t JournalOf(const std::string &image)
    {
        cImageVolume volume(image);
        return static_cast<uint64_t>(dynamic_cast<cVExt23 &>(*volume).OpenInodeHandle(8)->MapToDevice(0));
    }
};

class ExtScanOf : public ExtScan, public testing::WithParamInterface<const char *> {};
INSTANTIATE_TEST_SUITE_P(Images, ExtScanOf,
                         testing::Values("ext2", "ext3", "ext4", "ext4-4k", "ext4-meta", "ext4-dirty", "ufs1",
                                         "ufs2", "ufs1-be", "ufs2-be", "ufs1-4k", "ufs-snap"));

TEST_P(ExtScanOf, HasEveryLiveAndDeletedObjectAndNoOther)
{
    Open(GetParam());
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        EXPECT_TRUE(Holds(ScanOne(mounted), GetParam()));
        EXPECT_EQ(scan->GetResults()[0].rating, mounted == eMounted::Yes ? 0u : 1u);
        EXPECT_EQ(scan->GetResults()[0].firstSector, 0u);
    }
}

TEST_P(ExtScanOf, IsTheSameFromASavedState)
{
    Open(GetParam());
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVRFSUniScanWorkerExtFS first, second;
        Feed(first, mounted);
        cMemIOTarget saved, savedAgain;
        ASSERT_TRUE(first.SaveState(saved) && saved.Seek(0));
        ASSERT_TRUE(second.Attach(*range, settings) && second.LoadState(saved) &&
                    second.SaveState(savedAgain));
        EXPECT_EQ(savedAgain.GetSize(), saved.GetSize());

        const cLines expected = BuildAndList(first, eImported::Keep);
        EXPECT_FALSE(expected.empty());
        EXPECT_EQ(BuildAndList(second), expected);
        EXPECT_EQ(BuildAndList(first), expected);
        EXPECT_FALSE(saved.SetSize(saved.GetSize() - 1) && saved.Seek(0) && second.LoadState(saved));
    }
}

TEST_F(ExtScan, SavesNothingButCountsWhenItSawNothingAndRefusesAVolumeTwice)
{
    Open("ext2");
    Select(eMounted::No);
    cVRFSUniScanWorkerExtFS worker;
    cMemIOTarget stream;
    ASSERT_TRUE(worker.Attach(*range, settings) && worker.SaveState(stream));
    EXPECT_EQ(stream.GetSize(), 8u + 1 + 8 * 8 + 3 * 4);

    for (const uint8_t volumes : std::array<uint8_t, 2>{1, 2}) {
        std::vector<uint8_t> state(stream.GetSize() + volumes * 68);
        state[8 + 1 + 8 * 8] = volumes;
        cMemIOTarget written;
        ASSERT_TRUE(written.WriteExact(state) && written.Seek(0));
        EXPECT_EQ(worker.LoadState(written), volumes == 1);
    }
}

// An image, and the first and the number of the sectors that it loses.
using cLoss = std::tuple<std::string, uint64_t, uint64_t>;
class ExtScanAfter : public ExtScan, public testing::WithParamInterface<cLoss> {};
INSTANTIATE_TEST_SUITE_P(Losses, ExtScanAfter,
                         testing::ValuesIn(std::vector<cLoss>{{"ext4", 2, 2},
                                                              {"ext4", 4, 2},
                                                              {"ext4", 0, 6},
                                                              {"ext3", 0, 6},
                                                              {"ext4-4k", 0, 16},
                                                              {"ext4-meta", 0, 6},
                                                              {"ext4-meta", 4, 2},
                                                              {"ufs1", 0, 20}}));

TEST_P(ExtScanAfter, RebuildsFromBackupsOfSuperblockAndDescriptors)
{
    const auto &[image, first, count] = GetParam();
    Open(image);
    Wipe(first, count);
    if (image == "ext4-meta")
        Wipe(2 * (16 * 1024 + 1), 2); // the descriptors of the second meta group
    EXPECT_TRUE(Holds(ScanOne(), image));
    if (cVFSDetectManager().Detect(*range)) {
        EXPECT_TRUE(Holds(ScanOne(eMounted::Yes), image));
    }
}

TEST_F(ExtScan, KeepsVolumesSideBySideApart)
{
    Open("ext4");
    Append("ext3");
    Append("ufs1");
    const std::vector<sScanResultEntry> &results = Scan();
    ASSERT_EQ(results.size(), 3u);
    for (const sScanResultEntry &result : results) {
        const char *image = result.firstSector == 0 ? "ext4" : result.firstSector == 40960 ? "ext3" : "ufs1";
        EXPECT_TRUE(Holds(*result.fileSystem, image)) << image;
    }
}

TEST_F(ExtScan, KeepsTwoClonesApart)
{
    const std::pair<const char *, eMounted> kCases[] = {
        {"ext4", eMounted::Yes}, {"ext4", eMounted::No}, {"ufs1", eMounted::No}};
    for (const auto &[image, mounted] : kCases) {
        Open(image);
        const uint64_t sectors = CountSectors();
        Append(image);
        const std::vector<sScanResultEntry> &results = Scan(mounted);
        ASSERT_EQ(results.size(), 2u) << image;
        for (uint64_t i = 0; i < 2; ++i) {
            EXPECT_EQ(results[i].firstSector, i * sectors);
            EXPECT_TRUE(Holds(*results[i].fileSystem, image));
            EXPECT_TRUE(LiesIn(*results[i].fileSystem, i * sectors, sectors)) << image;
        }
    }
}

// The image of a system is written to a card, grows there, and is written to it once more: both volumes have
// one UUID. So have a volume and its copy on a larger partition.
TEST_F(ExtScan, TellsVolumesOfOneUuidApartByTheirSizes)
{
    const cLines files = ListOfImage("ext2");
    const uint64_t pointerOfFile100 =
        cImageVolume("ext2").RecordOf(u"many/a rather long name of a file 100") + 40;
    const auto shrink = [this] {
        constexpr uint32_t kInodesAndBlocks[] = {256, 8193}; // of one group
        std::memcpy(&disk->Span()[1024], kInodesAndBlocks, sizeof(kInodesAndBlocks));
    };
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        Open("ext2");
        shrink();
        EXPECT_EQ(FindMissing(ScanOne(mounted), files), cLines());

        // Of a file that lay in its place the image has left nothing.
        const std::string name = "a rather long name of a file 100";
        disk->Span()[pointerOfFile100 + 1] = 0x1F; // block 8036, which is free
        for (const cVRFSObjPtr *object : ScanOne(mounted).GetStore().GetObjects())
            EXPECT_EQ((object->flags & vrfs_flag::kOverwritten) != 0, object->GetName() == name);

        Open("ext2");
        const uint64_t sectors = CountSectors();
        Append("ext2");
        shrink();
        const std::vector<sScanResultEntry> &results = Scan(mounted);
        ASSERT_EQ(results.size(), 2u);
        EXPECT_EQ(results[1].firstSector, sectors);
        EXPECT_TRUE(Holds(*results[1].fileSystem, "ext2"));
    }
}

TEST_F(ExtScan, TellsVolumesOfOneUuidApartByTheirBackupSuperblocks)
{
    const auto grow = [&](uint64_t start, uint8_t groups) {
        const auto backupOf = [&](uint64_t group) { return Sector(start + (group * 8192 + 1) * 2); };
        const uint32_t inodesAndBlocks[] = {groups * 256u, groups * 8192u + 1};
        std::memcpy(backupOf(1), inodesAndBlocks, sizeof(inodesAndBlocks));
        for (uint8_t group = 3; group < groups; group += 2) {
            std::copy_n(backupOf(1), 2048, backupOf(group)); // with the descriptors
            backupOf(group)[90] = group;
        }
    };
    const auto expectBoth = [&] {
        for (const sScanResultEntry &result : Scan())
            EXPECT_TRUE(Holds(*result.fileSystem, "ext2")) << result.firstSector;
        EXPECT_EQ(scan->GetResults().size(), 2u);
    };
    // A copy right behind it that has grown, and so has more superblocks.
    Open("ext2");
    const uint64_t sectors = CountSectors();
    Append("ext2");
    disk->Bytes().resize(disk->Bytes().size() + (32 << 20));
    grow(sectors, 6);
    expectBoth();

    // One that was written over the end of a larger one, which has lost its first superblock.
    Open("ext2");
    Append("ext2");
    Append("ext2");
    Wipe(sectors, sectors);
    disk->Bytes().resize(disk->Bytes().size() + (32 << 20));
    grow(0, 5);
    grow(2 * sectors, 4);
    Wipe(2, 2);
    expectBoth();
}

TEST_F(ExtScan, MakesUpNothingForWhatLiesBeforeTheRange)
{
    Open("ext2");
    firstSector = 16000;
    cVirtualRFS &found = ScanOne();
    EXPECT_EQ(scan->GetResults()[0].firstSector, 0 - firstSector);
    const cLines list = ListOfImage("ext2");
    size_t whole = 0;
    for (const std::string &line : ListFileSystem(found)) {
        const std::string content = line.substr(line.rfind('\t'));
        if (line.find("\tfile\t") == line.npos || content.starts_with("\tdoes not"))
            continue;
        ++whole;
        EXPECT_TRUE(std::ranges::any_of(list, [&](auto &known) { return known.ends_with(content); })) << line;
    }
    EXPECT_GT(whole, 0u);
}

TEST_F(ExtScan, ShowsTheFilesOfAVolumeThatWasFormattedAgainAsDeleted)
{
    Open("ext4-again");
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    const sVRFSStatistics &statistics = found.GetStore().GetStatistics();
    EXPECT_GE(statistics.deleted.count, 120u);
    EXPECT_LE(statistics.all.count - statistics.deleted.count, statistics.system.count + 1); // a further name
    const cLines lines = ListFileSystem(found);
    for (const std::string &line : ListOfImage("ext4-again", eListed::LiveAndDeleted)) {
        const std::string content = line.substr(line.rfind('\t'));
        const bool isThere =
            std::ranges::any_of(lines, [&](auto &other) { return other.ends_with(content); });
        EXPECT_TRUE(isThere) << line;
    }
}

TEST_F(ExtScan, GivesNoFileTheNameOrFolderOfAnotherAfterAFormatting)
{
    const auto field = [](const std::string &line, int index) {
        size_t at = 0;
        for (; index > 0; --index)
            at = line.find('\t', at) + 1;
        return line.substr(at, line.find('\t', at) - at);
    };
    const std::pair<std::string, uint64_t> kImagesAndLostSectors[] = {
        {"ext4-moved", 0}, {"ext4-aged", 0}, {"ext4-aged", 451}}; // of a table of inodes
    for (const auto &[image, lostSector] : kImagesAndLostSectors) {
        Open(image);
        Wipe(lostSector, 1);
        const cLines live = ListOfImage(image);
        std::map<std::string, std::string> paths; // by content
        for (const std::string &line : ListOfImage(image, eListed::LiveAndDeleted))
            paths[field(line, 5)] = field(line, 2);

        for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
            cVirtualRFS &found = ScanOne(mounted);
            const auto isDeleted = [&](const cFSObject &object) {
                return found.GetObjectFlags(object) & vrfs_flag::kDeleted;
            };
            int recovered = 0, named = 0;
            for (const std::string &line : ListFileSystem(found, isDeleted)) {
                if (field(line, 1) != "file" || !paths.contains(field(line, 5)))
                    continue;
                ++recovered;
                const std::string path = field(line, 2), truth = paths[field(line, 5)];
                const std::string name = path.substr(path.rfind('/') + 1);
                named += !name.starts_with("file#");
                EXPECT_TRUE(name.starts_with("file#") || truth.ends_with('/' + name))
                    << path << ", " << truth;
                EXPECT_FALSE(path.starts_with("new") && truth.starts_with("old")) << path;
                EXPECT_TRUE(line.starts_with("deleted") || std::ranges::count(live, line) == 1) << line;
            }
            EXPECT_GE(recovered, 100) << image;
            EXPECT_GT(named, 700) << image;
        }
    }
}

TEST_F(ExtScan, ShowsAUfsInodeInAFreeSlotAsDeleted)
{
    for (const std::string image : {"ufs1", "ufs2-be", "ufs-snap"}) {
        Open(image);
        cImageVolume volume(image);
        const auto &ufs = dynamic_cast<cVUFS &>(*volume);
        const uint64_t free = ufs.GetGeometry().inodesPerGroup * ufs.GetGeometry().groupCount - 1;
        const std::span<uint8_t> slot = disk->Span().subspan(static_cast<size_t>(ufs.GetInodeOffset(free)));
        std::copy_n(&disk->Span()[volume.RecordOf(u"sizes/12288")],
                    ufs.GetGeometry().GetInodeLayout().inodeSize, slot.begin());
        const sUfsInodeLayout &layout = ufs.GetGeometry().GetInodeLayout();
        ++slot[layout.modified +
               (ufs.GetGeometry().IsBigEndian() ? layout.width - 1 : 0)]; // or it has a name already
        for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
            const cVRFSObjPtr *leftover = ScanOne(mounted).GetStore().FindObject(free);
            ASSERT_TRUE(leftover) << image;
            EXPECT_EQ(leftover->flags & kDeletedAndOverwritten, kDeletedAndOverwritten) << image;
        }
        std::fill_n(&slot[layout.size], 8, uint8_t{0}); // and an empty file is none
        for (const eMounted mounted : {eMounted::Yes, eMounted::No})
            EXPECT_FALSE(ScanOne(mounted).GetStore().FindObject(free)) << image;
    }
}

TEST_F(ExtScan, AddsWhatIsLeftOfAFormerVolumeUnderIdsOfItsOwn)
{
    Open("ext4-over");
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    found.showsSystem = false;
    const cLines list = ListOfImage("ext4-over", eListed::LiveAndDeleted);
    const auto isDeleted = [&](const cFSObject &object) {
        return found.GetObjectFlags(object) & vrfs_flag::kDeleted;
    };
    int live = 0, deleted = 0;
    for (const std::string &line : ListFileSystem(found, isDeleted)) {
        if (line.find("\tfile\t") == line.npos)
            continue;
        const bool isLive = line.starts_with("live");
        ++(isLive ? live : deleted);
        EXPECT_TRUE(!isLive || std::ranges::count(list, line) == 1) << line;
        EXPECT_TRUE(isLive || line.find("new/") == line.npos) << line;
        if (const size_t name = line.find("long name"); name != line.npos) {
            const std::string named = line.substr(name, line.rfind('\t') - name); // up to size and time
            EXPECT_TRUE(std::ranges::any_of(list, [&](auto &known) {
                return known.find(named) != known.npos;
            })) << line;
        }
    }
    EXPECT_EQ(live, 1);
    EXPECT_GE(deleted, 5);
}

// The superblocks behind the new volume still know where the journal of the former one lies.
TEST_F(ExtScan, HasTheFilesOnceOfAVolumeThatLostItsFirstInodesToASmallerOne)
{
    Open("ext4-over");
    const std::vector<uint8_t> smaller(disk->Span().begin(), disk->Span().begin() + (4 << 20));
    const auto contentOf = [](const std::string &line) { return line.substr(line.rfind('\t')); };
    const cLines list = ListOfImage("ext4", eListed::LiveAndDeleted);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        Open("ext4");
        std::ranges::copy(smaller, disk->Span().begin());
        std::map<std::string, int> found;
        for (const std::string &line : ListFileSystem(ScanOne(mounted))) {
            if (line.find("\tfile\t") != line.npos)
                ++found[contentOf(line)];
        }
        int recovered = 0;
        for (const std::string &line : list) {
            if (line.find("\tfile\t") == line.npos || !found.contains(contentOf(line)))
                continue;
            ++recovered;
            const auto times =
                std::ranges::count_if(list, [&](auto &other) { return contentOf(other) == contentOf(line); });
            EXPECT_LE(found[contentOf(line)], times) << line;
        }
        EXPECT_GE(recovered, 100);
    }
}

TEST_F(ExtScan, HasTheFilesOnceOfAVolumeThatWasMadeSmaller)
{
    Open("ext2-smaller");
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_TRUE(Holds(found, "ext2-smaller"));
        EXPECT_EQ(ListFileSystem(found).size(), ListOfImage("ext2-smaller").size());
    }

    // What was deleted there may have the name, size and date of a file that exists, as in the copies of a
    // website; its inode has another generation.
    constexpr uint64_t kFormerInode = 8474880;
    ++disk->Span()[kFormerInode + 100];
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        const auto isFile0 = [](const std::string &line) { return line.find("/file 0\t") != line.npos; };
        EXPECT_EQ(std::ranges::count_if(ListFileSystem(ScanOne(mounted)), isFile0), 2);
    }

    // Where such a file changed after the last check, the smaller volume came as an image over the larger
    // one.
    constexpr uint64_t kLastCheck = 1024 + 64;
    const auto countOverwritten = [&] {
        return std::ranges::count_if(ScanOne(eMounted::No).GetStore().GetObjects(), [](auto *object) {
            return (object->flags & vrfs_flag::kOverwritten) != 0;
        });
    };
    disk->Span()[kFormerInode + 40] = 200; // its first block, of 16 bits here
    disk->Span()[kFormerInode + 41] = 8;
    EXPECT_EQ(countOverwritten(), 0);
    std::ranges::fill(disk->Span().subspan(kLastCheck, 4), uint8_t{0});
    EXPECT_EQ(countOverwritten(), 1);
}

TEST_F(ExtScan, HasAFileOnceWhoseDataWasMovedSinceTheJournalSawIt)
{
    Open("ext3");
    const uint64_t pointer = cImageVolume("ext3").RecordOf(u"sizes/12288") + 40;
    constexpr uint32_t kFreeBlock = 20000;
    std::copy_n(Sector(cByteView(disk->Span()).U32(pointer) * 2), 1024, Sector(kFreeBlock * 2));
    std::memcpy(&disk->Span()[pointer], &kFreeBlock, sizeof(kFreeBlock));
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_TRUE(Holds(ScanOne(mounted), "ext3"));
}

TEST_F(ExtScan, KeepsTheNamesOfAFormerVolumeWhenTheEndOfAFullTableIsBad)
{
    Open("ext4-aged");
    cFailingIO failing(disk->Clone());
    failing.Fails().badBlocks = {199};
    sPartRecord whole(failing, 0, CountSectors());
    cUniRScan ofWhole(GetScanWorkers());
    ofWhole.EnableFSType(type);
    ofWhole.Run(whole, settings, nullptr);
    const auto isNamed = [](const cVRFSObjPtr *object) { return object->GetName().starts_with("old file"); };
    EXPECT_GT(std::ranges::count_if(ofWhole.GetResults().at(0).fileSystem->GetStore().GetObjects(), isNamed),
              700);
}

TEST_F(ExtScan, TakesFromAFreeSlotOnlyWhatCanBeAnInodeOfTheVolume)
{
    cImageVolume volume("ext4");
    const uint64_t record = volume.RecordOf(u"sizes/12288"), number = 700;
    const uint64_t slot = dynamic_cast<cVExt23 &>(*volume).GetInodeOffset(number);
    struct sCase {
        const char *what;
        uint64_t field;
        uint32_t value;
        bool isTaken;
    };
    const uint32_t modified = volume.Bytes().U32(record + 16);
    for (const sCase &test : {sCase{"as it is", 100, 1, true},
                              {"once more what has a name already", 16, modified, false},
                              {"encrypted", 32, 0x80800, true},
                              {"counts blocks", 32, 0xC0000, true},
                              {"never changed", 12, 0, false},
                              {"deleted in 2100", 20, 0xF4865700, false},
                              {"has the sectors of blocks of 4 KiB", 28, 96, false}}) {
        Open("ext4");
        std::copy_n(&disk->Span()[record], 256, &disk->Span()[slot]);
        ++disk->Span()[slot + 16]; // the time
        std::memcpy(&disk->Span()[slot + test.field], &test.value, 4);
        for (const eMounted mounted : {eMounted::Yes, eMounted::No})
            EXPECT_EQ(ScanOne(mounted).GetStore().FindObject(number) != nullptr, test.isTaken) << test.what;
    }
}

TEST_F(ExtScan, CallsNoFileDeletedWhereAMapOfInodesIsLost)
{
    for (const char *image : {"ext3", "ext4"}) {
        cImageVolume volume(image);
        for (const sExtGroup &group : dynamic_cast<cVExt23 &>(*volume).GetGroups()) {
            Open(image);
            Wipe(2 * group.inodeBitmap, 2);
            for (const eMounted mounted : {eMounted::Yes, eMounted::No})
                EXPECT_TRUE(Holds(ScanOne(mounted), image)) << image << group.inodeBitmap;
        }
    }
    for (const char *image : {"ufs1", "ufs2-be"}) { // here the maps share a sector with other fields
        cImageVolume volume(image);
        const sUfsGeometry &ufs = dynamic_cast<cVUFS &>(*volume).GetGeometry();
        Open(image);
        for (uint32_t group = 0; group < ufs.groupCount; ++group) {
            const std::span<uint8_t> header = disk->Span().subspan(ufs.GetHeaderOffset(group));
            const auto map = FindUfsInodeMap(header.first(1024), ufs);
            std::ranges::fill(header.subspan(map.value().offset, ufs.inodesPerGroup / 8), uint8_t{0});
        }
        for (const eMounted mounted : {eMounted::Yes, eMounted::No})
            EXPECT_TRUE(Holds(ScanOne(mounted), image)) << image;
    }
}

TEST_F(ExtScan, FindsWhatAFileHasOnAnImageThatBrokeOff)
{
    for (const char *image : {"ext2", "ext4"}) {
        Open(image);
        const cExtentMap whole = Find(ScanOne(), u"/sizes/300000").GetRunList();
        const auto end = disk->Span().begin() + whole.MapOffset(0) + 20 * 1024;
        disk = std::make_unique<cMemoryIO>(std::vector<uint8_t>(disk->Span().begin(), end));
        for (const eMounted mounted : {eMounted::Yes, eMounted::No})
            EXPECT_EQ(Find(ScanOne(mounted), u"/sizes/300000").GetRunList(), whole) << image;
    }
}

TEST_F(ExtScan, ListsAFileThatLostAPartOfItsTree)
{
    Open("ext4");
    cImageVolume volume("ext4");
    const uint64_t leaf = volume.Bytes().U32(volume.RecordOf(u"holes/pieces") + 40 + 16) * uint64_t{1024};
    const uint64_t whole = Find(ScanOne(), u"/holes/pieces").GetRunList().CountStored();
    Wipe(leaf / kBlockSize + 1, 1);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        const uint64_t left = Find(ScanOne(mounted), u"/holes/pieces").GetRunList().CountStored();
        EXPECT_TRUE(left > 0 && left < whole) << left;
    }
}

TEST_F(ExtScan, FlagsSystemFilesAndThoseWhoseBlocksALaterOneTook)
{
    Open("ext4-dirty");
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    for (const char16_t *name : {u"/.journal", u"/.resize"})
        EXPECT_EQ(Find(found, name).flags & 0x30, vrfs_flag::kHidden | vrfs_flag::kSystem);
    EXPECT_EQ(FlagsOf(found, u"/first"), vrfs_flag::kDeleted);

    const auto blockOf = [&](const char16_t *path) {
        return static_cast<uint32_t>(Find(found, path).GetFirstRunStart() / 1024);
    };
    const std::array blocks{blockOf(u"/first"), blockOf(u"/second"), blockOf(u"/still growing")};
    for (const uint32_t taken : {blocks[1], blocks[2]}) {
        Open("ext4-dirty");
        for (size_t at = 0; at < disk->Span().size(); at += 256) {
            if (cByteView(disk->Span()).U32(at + 60) == blocks[0])
                std::memcpy(&disk->Span()[at + 60], &taken, 4);
        }
        cVirtualRFS &again = ScanOne(eMounted::Yes);
        EXPECT_EQ(FlagsOf(again, u"/first"), kDeletedAndOverwritten);
        EXPECT_EQ(FlagsOf(again, u"/second"), vrfs_flag::kDeleted);
    }
}

TEST_F(ExtScan, DoubtsWhatAFormattingLeftUnderALaterDeletedFile)
{
    cImageVolume volume("ext4-dirty");
    const uint64_t number = 100, slot = dynamic_cast<cVExt23 &>(*volume).GetInodeOffset(number);
    Open("ext4-dirty");
    const auto block =
        static_cast<uint32_t>(Find(ScanOne(eMounted::Yes), u"/first").GetFirstRunStart() / 1024);
    for (size_t at = 0; at < disk->Span().size(); at += 256) {
        if (cByteView(disk->Span()).U32(at + 60) == block)
            std::copy_n(&disk->Span()[at], 256, &disk->Span()[slot]);
    }
    ++disk->Span()[slot + 16]; // the time, or it is the same file

    cVirtualRFS &found = ScanOne(eMounted::Yes);
    ASSERT_TRUE(found.GetStore().FindObject(number));
    EXPECT_EQ(found.GetStore().FindObject(number)->flags & kDeletedAndOverwritten, kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/first"), vrfs_flag::kDeleted);
}

TEST_F(ExtScan, ListsInlineFilesThatDoNotOpen)
{
    Open("ext4-inline");
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        const cLines lines = ListFileSystem(found);
        EXPECT_EQ(std::ranges::count_if(lines, [](auto &line) { return line.ends_with("does not open"); }),
                  20);
        EXPECT_EQ(Find(found, u"/small 3").GetSize(), 5u);
        EXPECT_EQ(found.GetStreams(*found.FindObjectByPath(u"/large", kRootInode)).at(0).size, 3000u);
    }
}

TEST_F(ExtScan, FollowsSequencesThatWrapAround)
{
    Open("ext4-dirty");
    const std::span<uint8_t> journal = disk->Span().subspan(JournalOf("ext4-dirty"), 1 << 20);
    for (size_t at = 0; at < journal.size(); at += 1024) {
        const cByteView block = journal.subspan(at);
        const size_t field = at == 0 ? 24 : 8;
        const uint32_t moved = __builtin_bswap32(block.U32Be(field) - 8);
        if (block.U32Be(0) == 0xC03B3998)
            std::memcpy(&journal[at + field], &moved, 4);
    }
    EXPECT_EQ(FindMissing(ScanOne(), ListOfImage("ext4-dirty", eListed::LiveAndDeleted)), cLines());
}

TEST_F(ExtScan, FollowsATransactionAroundTheEndOfTheRing)
{
    for (const size_t blocks : {3, 10, 20, 40}) {
        Open("ext4-dirty");
        const std::span<uint8_t> ring = disk->Span().subspan(JournalOf("ext4-dirty"), 1 << 20).subspan(1024);
        std::rotate(ring.begin(), ring.begin() + static_cast<ptrdiff_t>(blocks * 1024), ring.end());
        EXPECT_TRUE(Holds(ScanOne(), "ext4-dirty")) << blocks;
    }
}

TEST_F(ExtScan, TakesAFileThatLostItsLinksButNotItsExtents)
{
    Open("ext4-dirty");
    cImageVolume volume("ext4-dirty");
    const uint64_t record = volume.RecordOf(u"still growing");
    const uint64_t id = volume.Find(u"still growing").id;
    const uint32_t generation = GetExtInodeGeneration(volume.Bytes().Sub(record));
    for (size_t at = 0; at < disk->Span().size(); at += 256) {
        const std::span<uint8_t> slot = disk->Span().subspan(at, 256);
        if (GetExtInodeGeneration(slot) == generation)
            slot[26] = slot[4] = slot[5] = slot[6] = 0; // links and size
    }
    std::ranges::fill(disk->Span().subspan(record, 128), 0);
    const cVRFSObjPtr *file = ScanOne().GetStore().FindObject(id);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->GetName(), "still growing");
    EXPECT_EQ(file->GetSize(), (12 * 70000 + 1023) / 1024 * 1024u);
}

TEST_F(ExtScan, UsesItsRecordsWhereATableCannotBeReadAgain)
{
    for (const std::string image : {"ext2", "ext4", "ufs2-be"}) {
        Open(image);
        cVRFSUniScanWorkerExtFS first, second;
        Feed(first, eMounted::No);
        cImageVolume volume(image);
        const uint64_t sector = volume.RecordOf(u"sizes/300000") / kBlockSize;
        EXPECT_TRUE(first.IsRangeClaimed(sector, 1));
        EXPECT_FALSE(first.IsRangeClaimed(0, 6));

        cFailingIO failing(disk->Clone());
        failing.Fails().badBlocks = {static_cast<int64_t>(sector)};
        sPartRecord whole(failing, 0, CountSectors());
        cMemIOTarget saved;
        ASSERT_TRUE(first.SaveState(saved) && saved.Seek(0));
        ASSERT_TRUE(second.Attach(whole, settings) && second.LoadState(saved));
        const auto isIt = [](const std::string &line) { return line.find("sizes/300000") != line.npos; };
        const cLines list = ListOfImage(image);
        EXPECT_EQ(std::ranges::count(BuildAndList(second), *std::ranges::find_if(list, isIt)), 1) << image;
    }
}

TEST_F(ExtScan, TellsInWhichFolderAFileLostItsInode)
{
    std::optional<cFailingIO> failing;
    const auto scanWithout = [&](const std::string &image, std::u16string_view path) -> cVirtualRFS & {
        Open(image);
        failing.emplace(disk->Clone());
        failing->Fails().badBlocks = {static_cast<int64_t>(cImageVolume(image).RecordOf(path) / kBlockSize)};
        range.emplace(*failing, 0, CountSectors());
        range->SetExtension(cVFSDetectManager().Detect(*range));
        scan.emplace(GetScanWorkers());
        scan->EnableFSType(type);
        scan->Run(*range, settings, nullptr);
        return *scan->GetResults().at(0).fileSystem;
    };
    for (const std::string image : {"ext2", "ext4", "ufs2-be"}) {
        cVirtualRFS &found = scanWithout(image, u"sizes/300000");
        EXPECT_TRUE(Find(found, u"/sizes").HasLostEntries()) << image;
        EXPECT_FALSE(Find(found, u"/many").HasLostEntries()) << image;
        // The other inodes of its block are there.
        EXPECT_LE(FindMissing(found, ListOfImage(image)).size(), kBlockSize / 128) << image;
    }
    EXPECT_TRUE(Find(scanWithout("ufs-snap", u"/"), u"/").HasLostEntries());
}

TEST_F(ExtScan, LeavesToTheScanWhatNoLiveObjectUses)
{
    Open("ext3");
    Select(eMounted::Yes);
    cVFS &mounted = *range->Find<cVFS>();
    cVRFSUniScanWorkerExtFS worker;
    worker.Attach(*range, settings);
    const cBitMap marked = worker.MapIntactVolume(mounted, person).value().used;
    const cBitMap used = mounted.CreateFreeSpaceInfo(nullptr, {}).value().used;
    int unmarked = 0;
    for (uint64_t block = 0; block < used.GetSize(); ++block) {
        ASSERT_TRUE(used.TestBit(block) || !marked.TestBit(block)) << block;
        unmarked += used.TestBit(block) && !marked.TestBit(block);
    }
    // Block 0, superblocks with descriptors, bitmaps, what the second group reserves for descriptors.
    EXPECT_EQ(unmarked, 1 + 2 * 2 + 3 * 2 + 79);

    struct cImpatientPerson : cProgressNotifyTarget {
        bool ReportPercent(double percent) override { return percent == 0; }
    } impatient;
    EXPECT_FALSE(worker.MapIntactVolume(mounted, impatient));
}

// There a former volume still has its files, and may have its MFT.
TEST_F(ExtScan, LeavesToTheScanWhatTheVolumeReservedAndNeverWrote)
{
    constexpr uint64_t kWrittenTables = 168, kOtherTables = 233, kBehind = 360, kSpareDescriptors = 8195;
    Open("ext4");
    for (const size_t descriptor : {2048, 2048 + 64, 2048 + 128})
        disk->Span()[descriptor + 18] &= 0xFB; // the driver has not blanked the tables yet
    Select(eMounted::Yes);
    cVFS &mounted = *range->Find<cVFS>();
    cVRFSUniScanWorkerExtFS worker;
    worker.Attach(*range, settings);
    for (const cBitMap &used :
         {worker.MapIntactVolume(mounted, person).value().used,
          mounted.CreateFreeSpaceInfo(nullptr, {.unwrittenIsFree = true}).value().used}) {
        EXPECT_EQ(used.CountSetRun(kWrittenTables), kOtherTables - kWrittenTables);
        EXPECT_EQ(used.CountClearRun(kOtherTables), kBehind - kOtherTables);
        EXPECT_GE(used.CountClearRun(kSpareDescriptors), 159u);
    }
}

TEST_F(ExtScan, FindsNothingInRandomBytesOrInOtherFileSystems)
{
    for (const char *image : {"ntfs", "fat16", "exfat"}) {
        Open(image);
        EXPECT_TRUE(Scan().empty()) << image;
    }
    std::ranges::generate(disk->Span().first(1 << 22), std::minstd_rand());
    cVRFSUniScanWorkerExtFS worker;
    Feed(worker, eMounted::No);
    EXPECT_FALSE(worker.IsRangeClaimed(0, 8192));
}

} // namespace
} // namespace tessaro
