#include "fs/fat/vfat.h"

#include "fs/core/events.h"
#include "fs/detection/detect_manager.h"
#include "io/views/subrange_io.h"
#include "support/failing_io.h"
#include "support/fs/listing.h"
#include "support/images.h"
#include "support/time_zone.h"

#include "fat_disk.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessaro {
namespace {

// --- Volumes written by others

class FatImage : public testing::TestWithParam<const char *> {};
INSTANTIATE_TEST_SUITE_P(Images, FatImage, testing::Values("fat12", "fat16", "fat32"));

TEST_P(FatImage, IsReadWhole)
{
    const std::unique_ptr<cMemoryIO> disk = OpenImage(GetParam());
    sPartRecord record(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
    const std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(record);
    ASSERT_TRUE(volume);
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage(GetParam()));
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"VOL1");
}

// --- Volumes written by hand

class FatVolume : public testing::Test, public cEventSink {
protected:
    FatVolume() { InstallEventSink(this); }
    ~FatVolume() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        if (const auto *damaged = dynamic_cast<const sFolderDamaged *>(&event))
            damages.push_back(damaged->offset);
    }

    void Mount(cBaseIO &io)
    {
        record = sPartRecord(io, 0, static_cast<uint64_t>(io.GetBlockCount()));
        ASSERT_TRUE(volume.Mount(record));
    }

    std::vector<cFSObject> List(uint64_t folder, eListing expected = eListing::Complete)
    {
        std::vector<cFSObject> objects;
        cFSObject object;
        object.kind = eFsObject::Folder;
        object.id = folder;
        EXPECT_EQ(volume.EnumerateFolder(object,
                                         [&](const cFSObject &child) {
                                             if (!child.IsDotEntry())
                                                 objects.push_back(child);
                                             return true;
                                         }),
                  expected);
        return objects;
    }

    // The letters of the clusters that a file reads, '?' where it does not; "closed" when it does not open.
    std::string Read(uint32_t cluster, uint32_t size)
    {
        cFSObject file;
        file.id = cluster;
        file.size = size;
        const auto data = volume.OpenObject(file);
        if (!data)
            return "closed";
        std::string letters;
        for (uint64_t at = 0; at < size; at += kBlockSize) {
            uint8_t byte = '?';
            data->ReadAt(at, {&byte, 1});
            letters += static_cast<char>(byte);
        }
        return letters;
    }

    sPartRecord record;
    cVFAT volume;
    std::vector<int64_t> damages;
};

class FatWidth : public FatVolume, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Bits, FatWidth, testing::Values(12, 16, 32));

TEST_P(FatWidth, FollowsChainsAsFarAsTheyCanBeTrue)
{
    cFatDisk disk(GetParam());
    disk.Chain({3, 4, 5, 10, 9});
    disk.Chain({20, 21});
    disk.SetNext(21, 20);
    disk.Chain({30, 31, 32});
    disk.SetNext(32, 0);
    disk.Chain({40, 41});
    disk.SetNext(41, disk.clusters + 2);
    disk.Chain({50});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));

    EXPECT_EQ(Read(3, 5 * 512), "defkj");
    EXPECT_EQ(Read(3, 2 * 512 + 1), "def");
    EXPECT_EQ(Read(20, 2 * 512), "uv") << "the loop lies behind the end of the file";
    EXPECT_EQ(Read(20, 3 * 512), "uv?") << "what the chain lacks does not read";
    EXPECT_EQ(Read(30, 2 * 512), "ef");
    EXPECT_EQ(Read(30, 3 * 512), "ef?") << "a cluster that is free";
    EXPECT_EQ(Read(40, 3 * 512), "op?") << "a cluster that does not exist";
    EXPECT_EQ(Read(50, 3 * 512), "y??");
    EXPECT_EQ(Read(32, 512), "closed");
    EXPECT_EQ(Read(50, 0xFFFFFFFF), "closed") << "no volume lacks so much";
    EXPECT_EQ(Read(0, 512), "closed");
    EXPECT_EQ(Read(1, 512), "closed");
}

TEST_P(FatWidth, ReadsAFileThatFillsTheVolume)
{
    cFatDisk disk(GetParam());
    for (uint32_t cluster = 2; cluster < disk.clusters + 2; ++cluster)
        disk.SetNext(cluster, cluster + 1 < disk.clusters + 2 ? cluster + 1 : 0x0FFFFFFF);
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    EXPECT_EQ(Read(2, disk.clusters * 512).size(), disk.clusters);
}

TEST_P(FatWidth, TakesTheBetterCopyOfTheFat)
{
    const struct {
        const char *what;
        uint32_t copy;
        int fill;
        size_t size = 4 * kBlockSize;
    } cases[] = {{"the first is lost", 0, 0},
                 {"a sector of the first is lost", 0, 0, kBlockSize},
                 {"the second is lost", 1, 0},
                 {"the first holds something else", 0, 0x5A},
                 {"the second holds something else", 1, 0x5A}};
    for (const auto &[what, copy, fill, size] : cases) {
        cFatDisk disk(GetParam());
        disk.Chain({3, 9, 8});
        disk.Chain({390, 391}); // in the second sector, or behind it
        std::memset(disk.Fat(copy), fill, size);
        ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
        EXPECT_EQ(Read(3, 3 * 512), "dji") << what;
    }

    cFatDisk before(GetParam());
    before.Chain({3, 4, 5, 6, 7});
    cFatDisk pulledOut(GetParam());
    pulledOut.Chain({3, 9, 8});
    std::memcpy(pulledOut.Fat(1), before.Fat(0), 4 * kBlockSize);
    ASSERT_NO_FATAL_FAILURE(Mount(pulledOut.io));
    EXPECT_EQ(Read(3, 3 * 512), "dji") << "the second is older";

    cFatDisk good(GetParam());
    good.Chain({3, 9, 8});
    cFailingIO disk(good.io.Clone());
    disk.Fails().badBlocks = {8, 9, 10, 11};
    ASSERT_NO_FATAL_FAILURE(Mount(disk));
    EXPECT_EQ(Read(3, 3 * 512), "dji") << "the first cannot be read";
}

TEST_F(FatVolume, AsksOnceForASectorOfTheFatThatCannotBeRead)
{
    cFatDisk good(16);
    good.Chain({3, 9, 8});
    good.Chain({390, 391});
    const auto disk = std::make_shared<cFailingIO>(good.io.Clone());
    disk->Fails().badBlocks = {8};
    cClusterChains chains(disk, {.entryBits = 16,
                                 .fatStart = 8 * kBlockSize,
                                 .fatSize = 16 * kBlockSize,
                                 .fatCount = 2,
                                 .dataStart = good.FirstBlock() * kBlockSize,
                                 .clusterSize = kBlockSize,
                                 .clusterCount = good.clusters});
    for (int i = 0; i < 10; ++i) {
        EXPECT_TRUE(chains.Follow(3).isWhole);
        EXPECT_TRUE(chains.Follow(390).isWhole);
    }
    EXPECT_EQ(disk->Requests().failed, 1);
}

TEST_P(FatWidth, TellsWhichClustersAreUsed)
{
    cFatDisk disk(GetParam());
    disk.Chain({3, 4, 300});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    auto space = volume.CreateFreeSpaceInfo(nullptr, {});
    ASSERT_TRUE(space);
    EXPECT_EQ(space->firstSector, volume.GetDataStartSector());
    EXPECT_EQ(space->sectorsPerUnit, 1u);
    for (uint32_t unit = 0; unit < disk.clusters; ++unit) {
        const bool isUsed = unit == 1 || unit == 2 || unit == 298 || (GetParam() == 32 && unit == 5);
        ASSERT_EQ(space->used.TestBit(unit), isUsed) << unit;
    }
    EXPECT_FALSE(volume.CreateFreeSpaceInfo(nullptr, {.metadataCopy = 2}));
    struct : cProgressNotifyTarget {
        bool ReportPercent(double) override { return false; }
    } impatient;
    EXPECT_FALSE(volume.CreateFreeSpaceInfo(&impatient, {}));

    cFailingIO failing(disk.io.Clone());
    failing.Fails().badBlocks = {8};
    ASSERT_NO_FATAL_FAILURE(Mount(failing));
    EXPECT_FALSE(volume.CreateFreeSpaceInfo(nullptr, {}));
    space = volume.CreateFreeSpaceInfo(nullptr, {.isTolerant = true, .unreadableIsUsed = true});
    ASSERT_TRUE(space);
    EXPECT_TRUE(space->used.TestBit(100));
    EXPECT_TRUE(space->used.TestBit(298) || GetParam() == 12);
    EXPECT_FALSE(space->used.TestBit(397));
}

// As devices format them. The text alone does not tell: some write the wrong one.
TEST_F(FatVolume, IsFat16ThoughItHasFewClustersWhenItsFatShowsThat)
{
    for (const int bits : {16, 12}) {
        cFatDisk disk(bits);
        cFatDisk::Put<uint32_t>(disk.Block(0) + 32, disk.FirstBlock() + 400);
        std::memcpy(disk.Block(0) + 54, "FAT16   ", 8);
        disk.SetNext(0, 0xFFF8);
        disk.SetNext(1, 0xFFFF);
        disk.Chain({2});
        disk.Chain({3, 4, 5, 9});
        ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
        EXPECT_EQ(volume.Clusters().entryBits, bits);
        EXPECT_EQ(Read(3, 4 * 512), "defj");
    }
}

TEST_F(FatVolume, NamesObjects)
{
    cFatDisk disk(16);
    uint8_t *const root = disk.Root();
    disk.Add(root, {.name = "README", .extension = "TXT", .caseFlags = 0x08});
    disk.Add(root, {.name = "README", .extension = "TXT", .caseFlags = 0x10});
    disk.Add(root, {.name = "\x8F\x90\x88", .extension = "\x82\x85\x92"});
    disk.Add(root, {.name = "\5ABC", .extension = "TXT"});
    disk.Add(root, {.name = "NOEXT"});
    disk.AddLongName(root, u"thirteen char");
    disk.Add(root, {.name = "THIRTE~1"});
    disk.AddLongName(root, u"gone before its place was taken", true);
    disk.Add(root, {.name = "NEW", .extension = "TXT"});
    disk.AddLongName(root, u"Letter to the tax office 2025.txt");
    disk.Add(root, {.name = "LETTER~1", .extension = "TXT"});
    std::memcpy(disk.FreePlace(root) - 32, "DSC00001JPG", 11); // by a camera that knows short names only
    disk.Add(root, {.name = "FAMILY 2021", .attributes = 0x08});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));

    std::vector<_guardchar<char16_t>> names;
    for (const cFSObject &object : List(0))
        names.push_back(object.name);
    EXPECT_EQ(names, (std::vector<_guardchar<char16_t>>{u"readme.TXT", u"README.txt", u"ПРИ.ВЕТ", u"хABC.TXT",
                                                        u"NOEXT", u"thirteen char", u"NEW.TXT",
                                                        u"DSC00001.JPG", u"FAMILY 2021"}));
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"FAMILY 2021");
}

TEST_F(FatVolume, ReadsTheLongestNamesWhateverLiesBeforeThem)
{
    cFatDisk disk(32);
    std::memset(disk.Root(), 0, 8 * kBlockSize);
    disk.Chain({cFatDisk::kRootCluster, 8, 9, 10, 11});
    const std::u16string longest(255, u'ж');
    disk.AddLongName(disk.Root(), u"left behind by a system that knows no long names");
    disk.AddLongName(disk.Root(), longest);
    disk.Add(disk.Root(), {.name = "LONG~1"});
    disk.Add(disk.Root(), {.name = "LAST"});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    const auto objects = List(volume.GetRootId());
    ASSERT_EQ(objects.size(), 2u);
    EXPECT_EQ(objects[0].name, longest);
    EXPECT_EQ(objects[1].name, u"LAST");
}

TEST_F(FatVolume, ListsWhatIsDeleted)
{
    cFatDisk disk(16);
    uint8_t *const root = disk.Root();
    disk.Add(root, {.name = "\xE5"
                            "BC",
                    .extension = "TXT",
                    .cluster = 5,
                    .size = 10});
    disk.AddLongName(root, u"Photos of 2021", true);
    disk.Add(root, {.name = "\xE5HOTOS~1", .attributes = 0x10, .cluster = 6});
    disk.Add(root, {.name = "\xE5\xE5", .extension = " TXT"});
    disk.Add(root, {.name = "\xE5LD LABE", .extension = "L", .attributes = 0x08});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));

    const auto objects = List(0);
    ASSERT_EQ(objects.size(), 2u);
    EXPECT_EQ(objects[0].name, u"~BC.TXT");
    EXPECT_EQ(objects[0].kind, eFsObject::Deleted);
    EXPECT_EQ(objects[0].target, eFsTarget::File);
    EXPECT_FALSE(volume.OpenObject(objects[0])) << "its clusters are free";
    EXPECT_EQ(objects[1].name, u"Photos of 2021");
    EXPECT_EQ(objects[1].target, eFsTarget::Folder);
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"NO NAME");
}

TEST_F(FatVolume, TakesADamagedPieceOfALongNameForNoFile)
{
    for (const bool isDeleted : {false, true}) {
        cFatDisk disk(16);
        disk.AddLongName(disk.Root(), u"f.jpeg", isDeleted);
        disk.Add(disk.Root(),
                 {.name = isDeleted ? "\xE5~1" : "F~1", .extension = "JPE", .cluster = 5, .size = 10});
        disk.Root()[11] = 0x07;
        ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
        const auto objects = List(0);
        ASSERT_EQ(objects.size(), 1u);
        EXPECT_EQ(objects[0].name, u"f.jpeg");
    }
}

TEST_F(FatVolume, NamesItsCopiesOfTheFatAndItsCodePage)
{
    cFatDisk disk(16);
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    EXPECT_TRUE(volume.CanReportFreeSpace());
    EXPECT_EQ(volume.ListMetadataCopies(), (std::vector<sMetadataCopy>{{0, u"FAT1"}, {1, u"FAT2"}}));
    EXPECT_EQ(volume.Clone()->GetCodePage(), 866);

    disk.io.Bytes()[16] = 1;
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    EXPECT_FALSE(volume.HasMetadataCopies());
}

TEST_F(FatVolume, ShowsWhatTheClockOnTheWallShowed)
{
    const cInTimeZone zone(kKolkata);
    cFatDisk disk(16);
    disk.Add(disk.Root(), {.name = "SUMMER", .modified = {(44 << 9) + (7 << 5) + 1, (12 << 11) + 29, 0}});
    disk.Add(disk.Root(), {.name = "NO MONTH", .modified = {(44 << 9) + 1, 12 << 11, 0}});
    disk.Add(disk.Root(), {.name = "MONTH 13", .modified = {(44 << 9) + (13 << 5) + 1, 12 << 11, 0}});
    disk.Add(disk.Root(), {.name = "NO CLOCK", .modified = {}});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));

    const auto objects = List(0);
    ASSERT_EQ(objects.size(), 4u);
    EXPECT_EQ(objects[0].modified, 1719835200u + 58 - 19800); // 2024-07-01 12:00:58
    EXPECT_EQ(objects[0].created, kNoTime);
    for (size_t i = 1; i < objects.size(); ++i)
        EXPECT_EQ(objects[i].modified, kNoTime);
}

TEST_F(FatVolume, GivesWhatIsLeftOfADamagedFolder)
{
    const struct {
        const char *what;
        std::function<void(cFatDisk &)> damage;
        size_t files;
        int64_t seenAt;
    } cases[] = {
        {"an entry", [](cFatDisk &disk) { disk.Cluster(6)[3 * 32 + 11] = 0xFF; }, 14 + 15 + 16, 512 + 3 * 32},
        {"a first letter", [](cFatDisk &disk) { disk.Cluster(6)[3 * 32] = 0; }, 14 + 15 + 16, 512 + 3 * 32},
        {"a first letter before a deleted file",
         [](cFatDisk &disk) {
             disk.Cluster(6)[3 * 32] = 0;
             disk.Cluster(6)[4 * 32] = 0xE5;
         },
         14 + 15 + 16, 512 + 3 * 32},
        {"the last first letter of a sector", [](cFatDisk &disk) { disk.Cluster(6)[15 * 32] = 0; },
         14 + 15 + 16, 512 + 15 * 32},
        {"a sector of text", [](cFatDisk &disk) { std::memset(disk.Cluster(6), 'a', 512); }, 14 + 16, 512},
        {"a sector of zeros", [](cFatDisk &disk) { std::memset(disk.Cluster(6), 0, 512); }, 14 + 16, 512},
        {"the first sector", [](cFatDisk &disk) { std::memset(disk.Cluster(5), 'a', 512); }, 32, 0},
        {"its chain", [](cFatDisk &disk) { disk.SetNext(6, 0); }, 14, 512},
        {"its chain, which runs into itself", [](cFatDisk &disk) { disk.SetNext(7, 6); }, 14 + 32, 3 * 512},
    };
    for (const auto &[what, damage, files, seenAt] : cases) {
        cFatDisk disk(16);
        disk.Chain({5, 6, 7});
        disk.AddDots(5, 0);
        std::memset(disk.Cluster(6), 0, 2 * kBlockSize);
        for (const uint32_t cluster : {5u, 6u, 7u}) {
            for (uint32_t i = cluster == 5 ? 2 : 0; i < 16; ++i)
                disk.Add(disk.Cluster(cluster),
                         {.name = "INSIDE", .extension = "TXT", .cluster = 20, .size = 5});
        }
        damage(disk);
        ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
        damages.clear();
        EXPECT_EQ(List(5, eListing::Damaged).size(), files) << what;
        EXPECT_EQ(damages, std::vector<int64_t>{seenAt}) << what;
    }
}

TEST_F(FatVolume, TellsAnEmptyFileFromTheRoot)
{
    cFatDisk disk(16);
    disk.Add(disk.Root(), {.name = "EMPTY"});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    const cFSObject file = List(0).front();
    EXPECT_EQ(volume.GetObjectPath(file), u"/EMPTY");
    ASSERT_TRUE(volume.OpenObject(file));
    EXPECT_EQ(volume.OpenObject(file)->GetSize(), 0u);
}

TEST_F(FatVolume, ReadsFoldersBelowTheRootOfFat32)
{
    cFatDisk disk(32);
    disk.Chain({3});
    disk.AddDots(3, 0);
    disk.Add(disk.Cluster(3), {.name = "INSIDE", .cluster = 4, .size = 1});
    disk.Chain({4});
    disk.Add(disk.Root(), {.name = "FOLDER", .attributes = 0x10, .cluster = 3});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    const auto inside = volume.FindObjectByPath(u"/folder/inside", 0);
    ASSERT_TRUE(inside);
    EXPECT_EQ(volume.GetObjectPath(*inside), u"/FOLDER/INSIDE");
    EXPECT_EQ(Read(4, 1), "e");
}

TEST_F(FatVolume, FindsObjectsByTheirFirstCluster)
{
    cFatDisk disk(16);
    disk.Add(disk.Root(), {.name = "FOLDER", .attributes = 0x10, .cluster = 3});
    disk.Chain({3});
    disk.AddDots(3, 0);
    disk.Add(disk.Cluster(3), {.name = "INSIDE", .cluster = 4, .size = 600});
    disk.Chain({4, 9});
    ASSERT_NO_FATAL_FAILURE(Mount(disk.io));
    const auto folder = volume.GetObjectById(3);
    ASSERT_TRUE(folder && folder->IsFolder());
    EXPECT_EQ(folder->name, u"FOLDER");
    const auto file = volume.GetObjectById(4);
    ASSERT_TRUE(file && file->kind == eFsObject::File);
    EXPECT_EQ(file->name, u"file4") << "its folder is not known";
    EXPECT_EQ(file->size, 1024u);
    for (const uint32_t none : {1u, 5u, disk.clusters + 2})
        EXPECT_FALSE(volume.GetObjectById(none)) << none;
}

TEST_F(FatVolume, MountsByTheCopyOfItsBootSector)
{
    for (const uint32_t blocksPerSector : {1u, 2u, 4u, 8u}) {
        cFatDisk disk(32);
        const auto sector = [&](uint32_t number) { return disk.Block(number * blocksPerSector); };
        cFatDisk::Put(disk.Block(0) + 11, static_cast<uint16_t>(blocksPerSector * kBlockSize));
        std::fill(sector(8), sector(22), uint8_t{0}); // from the first FAT to the root
        cFatDisk::Put<uint32_t>(sector(8) + 4 * cFatDisk::kRootCluster, 0x0FFFFFFF);
        disk.Add(sector(21), {.name = "FILE"});
        std::memcpy(sector(6), disk.Block(0), kBlockSize);
        std::memset(disk.Block(0), 0, kBlockSize);
        record = sPartRecord(disk.io, 0, static_cast<uint64_t>(disk.io.GetBlockCount()));
        const auto found = cVFSDetectManager().Detect(record);
        ASSERT_TRUE(found) << blocksPerSector;
        EXPECT_TRUE(found->UsedBackupMetadata());
        EXPECT_TRUE(found->FindObjectByPath(u"/FILE", 0));
    }
}

TEST_F(FatVolume, MountsAnImageThatWasCutShort)
{
    cFatDisk disk(12);
    disk.Chain({3, 4});
    disk.Chain({5, 300});
    cSubrangeIO half(disk.io.Clone(), 0, 200);
    ASSERT_NO_FATAL_FAILURE(Mount(half));
    EXPECT_EQ(Read(3, 1024), "de");
    EXPECT_EQ(Read(5, 1024), "f?");

    // But not one that says it is thousands of times as large.
    cFatDisk::Put(disk.Block(0) + 32, uint32_t{1} << 30);
    record = sPartRecord(disk.io, 0, 200);
    EXPECT_FALSE(volume.Mount(record));
}

TEST_F(FatVolume, MountsFromItsFirstFatOn)
{
    cFatDisk disk(16);
    disk.Chain({3, 9});
    record = sPartRecord(disk.io, 8, 4000);
    ASSERT_TRUE(volume.MountFromHint(record, {.entryBits = 16, .clusterSize = 512, .clusterCount = 4085}));
    EXPECT_EQ(volume.GetDataStartSector(), 36u) << "two FATs of 16 sectors, a root of four clusters";
    EXPECT_EQ(Read(3, 1024), "gm");
    EXPECT_FALSE(volume.MountFromHint(record, {.entryBits = 32, .clusterSize = 512, .clusterCount = 400}));
}

} // namespace
} // namespace tessaro
