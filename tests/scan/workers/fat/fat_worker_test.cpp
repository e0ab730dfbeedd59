/*
 * Checks where the FAT scan finds volumes, which clusters it gives their files, and how it names
 * and flags them, on disks in memory that were spoilt in a known way. FatScanOfImage repeats its
 * tests over images of the three FAT widths. FatScanByHand writes FATs and folder entries through
 * cFatDisk, so that a test knows the clusters to expect. A mounted scan starts from the detected
 * volume, while an unmounted one has to work out from what is left where the clusters begin. Some
 * tests feed a worker directly instead, to save and load its state between two builds.
 */
#include "base/text/utf8.h"
#include "family_scan.h"
#include "fs/fat/fat_disk.h"
#include "scan/workers/fat/fat_worker.h"

#include <numeric>

namespace tessaro {
namespace {

class FatScan : public cFamilyScanTest {
protected:
    // Without findsFat12, a floppy that is not mounted gives no result, so the tests with 12-bit
    // FATs need it.
    FatScan() : cFamilyScanTest(eFsType::Fat) { settings.findsFat12 = true; }

    void OpenVolume(const std::string &image)
    {
        Open(image);
        // Read while the boot sector is still there: tests wipe sectors afterwards and go on
        // taking positions from the layout.
        layout = ReadFatBootSector({Sector(0), kBlockSize}).value();
    }
    // The layout counts in bytes, Sector and Wipe in sectors.
    uint64_t FatStart() const { return layout.clusters.fatStart / kBlockSize; }
    uint64_t DataStart() const { return layout.clusters.dataStart / kBlockSize; }
    // As a quick format does: no chain is left, and nothing of the root's first cluster.
    void Format()
    {
        // Begins behind the first three entries of a FAT32 and runs on to the clusters, so the
        // second FAT goes too. On FAT12 and FAT16 the root lies in between and is cleared with
        // them. On FAT32 it is a chain of clusters, and the bool adds one sector for its start.
        std::fill(Sector(FatStart()) + 12, Sector(DataStart() + layout.IsFat32()), uint8_t{0});
        // Narrower entries begin earlier, so bytes 4 to 11 have to go as well. On FAT32, bytes 8
        // to 11 are the entry of cluster 2, the root, which is set to an end of chain.
        if (!layout.IsFat32())
            std::fill_n(Sector(FatStart()) + 4, 8, uint8_t{0});
        else
            cFatDisk::Put<uint32_t>(Sector(FatStart()) + 8, 0x0FFFFFFF);
    }
    // Expects one list from three builds: the first, another by the same worker after it was
    // saved, and one by a second worker that has only the saved state. The first build passes Keep
    // because the worker is still needed after it.
    void BuildTwiceAndOfASavedState(eMounted mounted, size_t leastLines)
    {
        cVRFSUniScanWorkerFAT worker;
        Feed(worker, mounted);
        const cLines built = BuildAndList(worker, eImported::Keep);
        ASSERT_GT(built.size(), leastLines);
        cMemIOTarget state;
        ASSERT_TRUE(worker.SaveState(state));
        EXPECT_EQ(BuildAndList(worker), built);

        cVRFSUniScanWorkerFAT later;
        // LoadState comes after Attach and reads from the current position, which SaveState left
        // at the end; hence the Seek.
        ASSERT_TRUE(later.Attach(*range, settings) && state.Seek(0) && later.LoadState(state));
        EXPECT_EQ(BuildAndList(later), built);
    }

    sFatLayout layout;
};

class FatScanOfImage : public FatScan, public testing::WithParamInterface<const char *> {
protected:
    void SetUp() override { OpenVolume(GetParam()); }
    // The images hold the entries of deleted files too, which their lists leave out.
    static testing::AssertionResult IsWhole(cVirtualRFS &found)
    {
        return HoldsExactly(found, ListOfImage(GetParam()), {.ignores = [](std::string_view path) {
                                return IsMetadataPath(path) || path.starts_with('~');
                            }});
    }
};
INSTANTIATE_TEST_SUITE_P(Widths, FatScanOfImage, testing::Values("fat12", "fat16", "fat32"),
                         [](const auto &image) { return image.param; });

TEST_P(FatScanOfImage, TakesOverAMountedVolume)
{
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_TRUE(IsWhole(found));
    const sScanResultEntry &result = scan->GetResults()[0];
    // A mounted volume is rated 0. Tests below expect 1 where a boot sector or its copy was found,
    // and 2 where neither is left. The first sector of a result is that of its clusters, not of
    // its boot sector.
    EXPECT_EQ(std::tuple(result.name, result.firstSector, result.blockSize, result.rating),
              std::tuple(u"VOL1", DataStart(), layout.clusters.clusterSize, 0u));
    // $Boot covers what lies before the first FAT, so its size is the offset of that FAT. The
    // second FAT follows one FAT length later.
    EXPECT_EQ(Find(found, u"/$Boot").GetSize(), layout.clusters.fatStart);
    EXPECT_EQ(Find(found, u"/$FAT2").GetFirstRunStart(), layout.clusters.fatStart + layout.clusters.fatSize);
}

TEST_P(FatScanOfImage, FindsAVolumeByItsBootSectorAndWithoutAny)
{
    EXPECT_TRUE(IsWhole(ScanOne()));
    EXPECT_EQ(scan->GetResults()[0].rating, 1u);
    // Clears whatever precedes the FAT, and with it the copy of the boot sector that FAT32 keeps
    // there. The FATs themselves stay.
    Wipe(0, FatStart());
    EXPECT_TRUE(IsWhole(ScanOne()));
    EXPECT_EQ(std::pair(scan->GetResults()[0].firstSector, scan->GetResults()[0].rating),
              std::pair(DataStart(), 2u));
}

TEST_P(FatScanOfImage, KeepsTheNamesAfterAFormat)
{
    Format();
    // Format wiped the start of the root, so its own files are not asked for. Those in folders
    // must still have their name, size, time and content.
    EXPECT_EQ(FindMissing(ScanOne(eMounted::Yes), ListOfImage(GetParam()), false), cLines());
}

TEST_P(FatScanOfImage, KeepsLikeVolumesApart)
{
    // Taken before the disk doubles, because CountSectors would then count both volumes.
    const uint64_t size = CountSectors();
    // Spoilt first and copied afterwards, so that both halves lack the same things. Their folders
    // hold the same cluster numbers, and only the place of a folder tells to which half its files
    // belong.
    Wipe(0, DataStart());
    AppendLikeVolume();
    const auto &results = Scan();
    ASSERT_EQ(results.size(), 2u);
    for (const uint64_t i : {0u, 1u}) {
        EXPECT_EQ(results[i].firstSector, i * size + DataStart());
        EXPECT_TRUE(LiesIn(*results[i].fileSystem, i * size, size));
        EXPECT_EQ(FindMissing(*results[i].fileSystem, ListOfImage(GetParam()), false), cLines());
    }
}

TEST_F(FatScan, FindsFat32ByTheCopyOfItsBootSectorAndChainsInTheSecondFat)
{
    OpenVolume("fat32");
    Wipe(0, 1);
    // Only the start of the first FAT goes, so chains from there have to come from the second. The
    // rating is the same as with the first boot sector.
    Wipe(FatStart(), 20);
    EXPECT_EQ(FindMissing(ScanOne(), ListOfImage("fat32")), cLines());
    EXPECT_EQ(std::pair(scan->GetResults()[0].firstSector, scan->GetResults()[0].rating),
              std::pair(DataStart(), 1u));
}

TEST_F(FatScan, FindsAVolumeThatBeginsBeforeTheRange)
{
    OpenVolume("fat16");
    firstSector = DataStart() + 8;
    cVirtualRFS &found = ScanOne();
    // Sectors count from the start of the range. The clusters begin 8 sectors before it, so the
    // number wraps below zero. What lay in those sectors is out of reach, hence the few files that
    // may be missing.
    EXPECT_EQ(scan->GetResults()[0].firstSector, uint64_t{0} - 8);
    EXPECT_LT(FindMissing(found, ListOfImage("fat16"), false).size(), 10u);
}

// --- Volumes written by hand

class FatScanByHand : public FatScan {
protected:
    // A DOS date holds the years since 1980 from bit 9, the month from bit 5 and the day below:
    // here year 45, month 1, day 1. Tests give it to the later of two entries.
    static constexpr sDosTime kLater{(45 << 9) + (1 << 5) + 1, 0, 0};

    cVirtualRFS &ScanCard(eMounted mounted = eMounted::Yes)
    {
        disk = std::make_unique<cMemoryIO>(card.io.Bytes());
        return ScanOne(mounted);
    }
    // The clusters that a file has, as far as it reads.
    std::vector<uint64_t> ClustersOf(cVirtualRFS &found, std::u16string_view path) const
    {
        std::vector<uint64_t> clusters;
        const cExtentMap runs = Find(found, path).GetRunList();
        // Clusters of the card are one sector long and begin with number 2, so a piece at
        // FirstBlock() + 39 gives 41. The loop ends with the run list: a file of which only a part
        // is known gives fewer clusters than its size needs.
        for (uint64_t at = 0; at < runs.GetEnd(); at += kBlockSize)
            clusters.push_back(static_cast<uint64_t>(runs.MapOffset(at)) / kBlockSize - card.FirstBlock() +
                               2);
        return clusters;
    }

    // A file in one piece whose last sector is filled up with zeros.
    void AddFilled(uint8_t *folder, const sFatTestEntry &file)
    {
        card.Add(folder, file);
        // A file of 600 bytes ends 88 bytes into its second sector, and the 424 bytes behind it
        // become zeros, by which the scan sees that the file is whole. The size must not be a
        // multiple of the sector, or the entire sector after the file would be cleared.
        std::fill_n(card.Cluster(file.cluster) + file.size, kBlockSize - file.size % kBlockSize, uint8_t{0});
    }
    // Three of them, A to C, one behind the other.
    void AddFilesFrom(uint8_t *folder, uint32_t cluster)
    {
        // The sizes need 2, 5 and 1 clusters, so the files fill eight in a row: from 41 on, A has
        // 41 and 42, B has 43 to 47, and C has 48.
        AddFilled(folder, {.name = "A", .cluster = cluster, .size = 600});
        AddFilled(folder, {.name = "B", .cluster = cluster + 2, .size = 2100});
        AddFilled(folder, {.name = "C", .cluster = cluster + 7, .size = 300});
    }

    // The number is the width of a FAT entry in bits. Tests for other widths make their own
    // cFatDisk and put its bytes into the disk.
    cFatDisk card{16};
};
using cClusters = std::vector<uint64_t>;

TEST_F(FatScanByHand, KeepsAFolderInCluster2AndFilesWithoutDataOrDate)
{
    // Cluster 2 is the lowest number there is, and on FAT32 commonly the root's; here it belongs
    // to DCIM. The loop expects the same tree with and without the detected volume.
    card.Add(card.Root(), {.name = "DCIM", .attributes = 0x10, .cluster = 2});
    card.Add(card.Root(), {.name = "EMPTY", .attributes = 0x10, .cluster = 3});
    card.AddDots(2, 0);
    card.AddDots(3, 0);
    card.Add(card.Cluster(2), {.name = "NOTHING"});
    card.Add(card.Cluster(2), {.name = "NODATE", .cluster = 4, .size = 9, .modified = {}});
    for (const uint32_t cluster : {2u, 3u, 4u})
        card.Chain({cluster});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanCard(mounted);
        EXPECT_EQ(Find(found, u"/DCIM/NOTHING").GetSize(), 0u);
        EXPECT_EQ(ClustersOf(found, u"/DCIM/NODATE"), cClusters{4});
        EXPECT_TRUE(Find(found, u"/EMPTY").IsFolder());
    }
}

TEST_F(FatScanByHand, FindsACardWithOneFolderAndNoFat)
{
    card.AddDots(40, 0);
    card.Add(card.Cluster(40), {.name = "A", .cluster = 41, .size = 2000});
    // Cluster 2 gets entries without dots and ends up as the root. Its entry DCIM points to
    // cluster 40, which gives the folder there a name. As the FATs are cleared, A has to be taken
    // in one piece: 2000 bytes are the four clusters from 41 on.
    std::fill_n(card.Cluster(2), kBlockSize, uint8_t{0});
    card.Add(card.Cluster(2), {.name = "DCIM", .attributes = 0x10, .cluster = 40});
    std::fill(card.Block(0), card.Cluster(2), uint8_t{0});
    EXPECT_EQ(ClustersOf(ScanCard(eMounted::No), u"/DCIM/A"), (cClusters{41, 42, 43, 44}));
}

TEST_F(FatScanByHand, FindsACardOfWhichOneFolderIsAllThatIsLeft)
{
    // The dot entry says that its sector is cluster 40, so the clusters begin 38 sectors before
    // it. The entry that named the folder is gone, and it is called by its number in hex, 28.
    card.AddDots(40, 0);
    AddFilesFrom(card.Cluster(40), 41);
    std::fill(card.Block(0), card.Cluster(40), uint8_t{0});
    EXPECT_EQ(ClustersOf(ScanCard(eMounted::No), u"/$Folder00000028/A"), (cClusters{41, 42}));
}

// As of a player with nothing but songs: the boot sector is lost, and no folder tells the layout.
TEST_F(FatScanByHand, FindsAStickWithoutFoldersByItsFatsAndRoot)
{
    const struct {
        int entryBits;
        uint32_t rootSectors;
    } sticks[] = {{16, 32}, {16, 64}, {12, 32}, {12, 14}};
    for (const auto &[entryBits, rootSectors] : sticks) {
        cFatDisk stick(entryBits);
        // The root begins one sector before FirstBlock(). The test gives it another length and
        // lays clusters of two sectors behind it, so cluster n begins at dataStart + 2 * (n - 2).
        const uint32_t dataStart = stick.FirstBlock() - 1 + rootSectors; // there lie clusters of two sectors
        // Entries 0 and 1 stand for no cluster. Their values mark the beginning of a FAT.
        stick.SetNext(0, 0xFFF8);
        stick.SetNext(1, 0xFFFF);
        stick.Chain({41, 42});
        stick.Chain({50, 60, 61});
        stick.Add(stick.Root(), {.name = "A", .cluster = 41, .size = 1500});
        stick.Add(stick.Root(), {.name = "B", .cluster = 50, .size = 3000});
        // Cluster 41 begins 2 * 39 sectors behind dataStart. A ends at byte 1500 from there, and
        // the 36 zeros up to the end of that sector make this visible.
        std::fill_n(stick.Block(dataStart + 2 * 39) + 1500, 3 * kBlockSize - 1500, uint8_t{0});
        std::fill(stick.Block(0), stick.Fat(0), uint8_t{0});
        disk = std::make_unique<cMemoryIO>(stick.io.Bytes());
        const cExtentMap runs = Find(ScanOne(eMounted::No), u"/B").GetRunList();
        EXPECT_EQ(scan->GetResults()[0].firstSector, dataStart);
        EXPECT_EQ(runs.MapOffset(0), (dataStart + 2 * 48) * kBlockSize);
        // The second kilobyte of B lies in cluster 60, not behind cluster 50. To get there, the
        // scan needs the chain, the cluster size and the length of the root.
        EXPECT_EQ(runs.MapOffset(1024), (dataStart + 2 * 58) * kBlockSize);
    }
}

// Short letters fit clusters of any size, but are seen with the right one alone.
TEST_F(FatScanByHand, FindsTheClusterSizeOfAStickWithOneFolderOfShortLetters)
{
    constexpr uint32_t kRootSectors = 32, kClusterSectors = 4;
    cFatDisk stick(16);
    const uint32_t dataStart = stick.FirstBlock() - 1 + kRootSectors;
    // Takes away boot sector and FATs, so the entries and the letters alone can tell the layout.
    // The root and cluster 2 become empty folders for the entries that follow.
    std::fill(stick.Block(0), stick.Block(dataStart + kClusterSectors), uint8_t{0});
    stick.Add(stick.Root(), {.name = "DOCS", .attributes = 0x10, .cluster = 2});
    stick.Add(stick.Block(dataStart), {.name = ".", .attributes = 0x10, .cluster = 2});
    stick.Add(stick.Block(dataStart), {.name = "..", .attributes = 0x10});
    for (uint32_t i = 0; i < 5; ++i) {
        // Letter i has cluster 3 + i, which begins i + 1 clusters behind dataStart. Its 20 bytes
        // are followed by zeros up to the end of the cluster. Letter 4, in cluster 7, lies 20
        // sectors behind dataStart; with clusters of one sector it would be sought 5 sectors
        // behind, among the zeros of letter 0.
        uint8_t *const letter = stick.Block(dataStart + kClusterSectors * (i + 1));
        std::fill_n(letter + 20, kClusterSectors * kBlockSize - 20, uint8_t{0});
        stick.Add(stick.Block(dataStart), {.name = std::to_string(i), .cluster = 3 + i, .size = 20});
    }
    disk = std::make_unique<cMemoryIO>(stick.io.Bytes());
    EXPECT_EQ(Find(ScanOne(), u"/DOCS/4").GetFirstRunStart(), (dataStart + 5 * kClusterSectors) * kBlockSize);
}

// There are fewer sectors before its clusters than a root has elsewhere.
TEST_F(FatScanByHand, FindsTheRootOfAFloppyWithoutItsFirstTrack)
{
    cFatDisk floppy(12);
    for (const uint32_t folder : {40u, 50u}) {
        floppy.AddDots(folder, 0);
        floppy.Add(floppy.Root(),
                   {.name = folder == 40 ? "OLD" : "NEW", .attributes = 0x10, .cluster = folder});
    }
    floppy.Add(floppy.Root(), {.name = "SONG", .cluster = 60, .size = 1000});
    // Leaves the root as the first thing on the disk. The dots in clusters 40 and 50 agree on
    // where the clusters begin, and the root is known by its entries for these same two numbers.
    std::fill(floppy.Block(0), floppy.Root(), uint8_t{0});
    disk = std::make_unique<cMemoryIO>(floppy.io.Bytes());
    cVirtualRFS &found = ScanOne();
    EXPECT_TRUE(Find(found, u"/OLD").IsFolder());
    EXPECT_EQ(Find(found, u"/SONG").GetFirstRunStart(), floppy.Cluster(60) - floppy.Block(0));
}

TEST_F(FatScanByHand, FollowsTheOneFatThatAMountedVolumeKeeps)
{
    cFatDisk volume(32);
    volume.Add(volume.Root(), {.name = "A", .cluster = 3, .size = 1024});
    volume.Chain({3, 4});
    // Saved before the second Chain and put back after it: the first FAT then leads from 3 to 4,
    // the second from 3 to 9.
    const std::vector<uint8_t> old(volume.Fat(0), volume.Fat(1));
    volume.Chain({3, 9});
    std::ranges::copy(old, volume.Fat(0));
    // In this field of a FAT32 boot sector, bit 7 says that the FATs are not kept alike, and the
    // low bits give the number of the one in use: 1, the second. A therefore goes on in cluster 9.
    volume.Block(0)[40] = 0x81;
    disk = std::make_unique<cMemoryIO>(volume.io.Bytes());
    EXPECT_EQ(Find(ScanOne(eMounted::Yes), u"/A").GetRunList().MapOffset(512),
              (volume.FirstBlock() + 9 - 2) * kBlockSize);
}

TEST_F(FatScanByHand, KeepsAPieceOfAFolderFarBehindItsFiles)
{
    card.AddDots(40, 0);
    AddFilesFrom(card.Cluster(40), 41);
    // A piece without dots does not tell its own number. It is the files from 61 on, where its
    // entries say, that tie it to the volume of the first folder. Both pieces have an A of 600
    // bytes, and the list must show both.
    std::fill_n(card.Cluster(3000), kBlockSize, uint8_t{0});
    AddFilesFrom(card.Cluster(3000), 61);
    std::fill(card.Block(0), card.Cluster(40), uint8_t{0});
    const cLines lines = ListFileSystem(ScanCard(eMounted::No));
    EXPECT_EQ(std::ranges::count_if(
                  lines, [](const std::string &line) { return line.find("/A\t600") != line.npos; }),
              2);
}

TEST_F(FatScanByHand, DoesNotGiveANewVolumeTheFolderOfAnOldOne)
{
    // The clusters of the old one lay 10 sectors earlier.
    std::fill_n(card.Cluster(40), kBlockSize, uint8_t{0});
    AddFilesFrom(card.Cluster(40), 41);
    // Bytes 26 and 27 of an entry hold the lower half of its cluster. A lies in cluster 41 of the
    // card but now claims 51, which is right only for a volume whose clusters begin 10 sectors
    // earlier. The files are written before this, so that their ends stay where the data is.
    for (const size_t entry : {0u, 1u, 2u})
        card.Cluster(40)[32 * entry + 26] += 10;
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(scan->GetResults()[0].firstSector, card.FirstBlock() - 10);
    // 39 sectors behind the first block lies cluster 41 of the card, the first of the eight
    // clusters that the three files take.
    EXPECT_TRUE(LiesIn(found, card.FirstBlock() + 39, 8));
}

TEST_F(FatScanByHand, FindsAnOldFolderBeforeTheFatOfTheMountedVolume)
{
    card.AddDots(2, 0);
    AddFilesFrom(card.Cluster(2), 81);
    // The new format leaves 64 sectors free before its FAT.
    cFatDisk::Put<uint16_t>(card.Block(0) + 14, 64);
    // The mounted volume now has its FAT at sector 64, and the old folder lies in front of it,
    // where the new format knows no clusters. The files are still expected where the old numbers,
    // 81 and 82, put them.
    std::fill(card.Block(64), card.Block(97), uint8_t{0});
    EXPECT_EQ(ClustersOf(ScanCard(), u"/$Folder00000002/A"), (cClusters{81, 82}));
}

TEST_F(FatScanByHand, DoesNotGiveAnOldVolumeTheFatOfANewOne)
{
    cFatDisk volume(32);
    for (const uint32_t folder : {40u, 50u})
        volume.AddDots(folder, 0);
    volume.Add(volume.Cluster(40), {.name = "A", .cluster = 388, .size = 1024});
    volume.Chain({388, 389});
    // A sector of a FAT32 has 128 entries. Those of 388 and 260 both stand fifth in theirs, in
    // sectors 3 and 2 of the FAT. Read one sector off, the entry of 388 would be that of 260, and
    // A would go on in 300.
    volume.Chain({260, 300}); // A would have it, if the second FAT began one sector earlier
    // The new format has a single FAT, which covers the start of that one.
    std::fill(volume.Block(1), volume.Block(14), uint8_t{0});
    // These fields describe the new format: 11 reserved sectors, one FAT of two sectors, and the
    // root in cluster 2.
    cFatDisk::Put<uint16_t>(volume.Block(0) + 14, 11);
    volume.Block(0)[16] = 1;
    cFatDisk::Put<uint32_t>(volume.Block(0) + 36, 2);
    cFatDisk::Put<uint32_t>(volume.Block(0) + 44, 2);
    // Stored with the low byte first, this sets entry 0 to 0x0FFFFFF8 and entry 1 to 0x0FFFFFFF,
    // with which a FAT32 begins.
    cFatDisk::Put(volume.Block(11), 0x0FFFFFFF'0FFFFFF8);
    disk = std::make_unique<cMemoryIO>(volume.io.Bytes());
    // The entry of 388 stands far enough into the old FAT to be still there, and leads to 389.
    EXPECT_EQ(Find(ScanOne(), u"/$Folder00000028/A").GetRunList().MapOffset(512),
              volume.Cluster(389) - volume.Block(0));
}

TEST_F(FatScanByHand, DoubtsAFileThatDoesNotEndWhereItShould)
{
    AddFilesFrom(card.Root(), 41);
    for (const std::vector<uint32_t> &chain : {std::vector{41u, 42u}, {43, 44, 45, 46, 47}, {48}})
        card.Chain(chain);
    // PIECES and SMALL have no zeros behind their end, WHOLE and KEPT do. There are two of each
    // because the end may lie in a later sector, with 600 bytes, or in the first, with 300.
    card.Add(card.Root(), {.name = "\xE5PIECES", .cluster = 10, .size = 600});
    AddFilled(card.Root(), {.name = "\xE5WHOLE", .cluster = 15, .size = 600});
    card.Add(card.Root(), {.name = "\xE5SMALL", .cluster = 17, .size = 300});
    AddFilled(card.Root(), {.name = "\xE5KEPT", .cluster = 18, .size = 300});
    // At 511 bytes, a single byte of the sector is left to tell about the end, and nothing clears
    // it.
    card.Add(card.Root(), {.name = "\xE5NEARLY", .cluster = 50, .size = 511});
    AddFilled(card.Root(), {.name = "\xE5SAME", .cluster = 60, .size = 600});
    AddFilled(card.Root(), {.name = "\xE5TOO", .cluster = 62, .size = 600});
    // This one lies around a file of another kind, and over one that was deleted before.
    card.Add(card.Root(), {.name = "\xE5INNER", .cluster = 21, .size = 512});
    card.Add(card.Root(), {.name = "\xE5GONE", .cluster = 22, .size = 512});
    // 1100 bytes are two clusters and 76 bytes. In one piece they would be 20 to 22, but the zeros
    // from byte 76 on stand in 23. So the file passes over 21, where INNER lies, and uses 22,
    // where GONE lay before.
    card.Add(card.Root(), {.name = "\xE5OUTER", .cluster = 20, .size = 1100});
    // Bytes that count upwards make 20 and 22 look alike, and unlike 21. In 22 they also go on
    // beyond byte 76, so the file cannot end there.
    for (const uint32_t cluster : {20u, 22u})
        std::iota(card.Cluster(cluster), card.Cluster(cluster + 1), uint8_t{1});
    std::fill(card.Cluster(23) + 1100 % kBlockSize, card.Cluster(24), uint8_t{0});
    // And this one around a live file.
    card.Chain({31, 32});
    card.Add(card.Root(), {.name = "BETWEEN", .cluster = 31, .size = 1024});
    // In one piece this would take 30 to 32, but the chain of BETWEEN holds 31 and 32. Behind them
    // it goes on in 33 and ends at byte 76 of 34, where the zeros begin.
    card.Add(card.Root(), {.name = "\xE5ROUND", .cluster = 30, .size = 1100});
    std::fill(card.Cluster(34) + 1100 % kBlockSize, card.Cluster(35), uint8_t{0});

    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(FlagsOf(found, u"/~PIECES"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/~WHOLE"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/~SMALL"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/~KEPT"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/~NEARLY"), kDeletedAndOverwritten);
    EXPECT_EQ(ClustersOf(found, u"/~OUTER"), (cClusters{20, 22, 23}));
    EXPECT_EQ(FlagsOf(found, u"/~INNER"), vrfs_flag::kDeleted);
    EXPECT_EQ(ClustersOf(found, u"/~ROUND"), (cClusters{30, 33, 34}));
    EXPECT_EQ(FlagsOf(found, u"/~ROUND"), vrfs_flag::kDeleted);
}

TEST_F(FatScanByHand, PlacesADeletedFilmAroundAnOlderOne)
{
    card.AddDots(2, 0);
    card.Add(card.Root(), {.name = "NOTES", .attributes = 0x10, .cluster = 2});
    for (uint32_t i = 0; i < 8; ++i)
        AddFilled(card.Cluster(2), {.name = "\xE5N" + std::to_string(i), .cluster = 10 + i, .size = 300});
    for (const uint32_t cluster : {71u, 72u, 73u, 74u})
        std::iota(card.Cluster(cluster), card.Cluster(cluster + 1), uint8_t{1});
    for (const uint32_t cluster : {71u, 72u}) {
        // Stored with the low byte first, this gives the bytes 0, 0, 0 and 20, the length of a
        // film's first box, and its type follows. Clusters 71 and 72 now both begin like a film.
        cFatDisk::Put<uint32_t>(card.Cluster(cluster), 20 << 24);
        std::memcpy(card.Cluster(cluster) + 4, "ftypqt  ", 8);
    }
    card.Add(card.Root(), {.name = "\xE5OVER", .cluster = 70, .size = 3000}); // both lie in its place
    card.Add(card.Root(),
             {.name = "\xE5IEW", .extension = "MOV", .cluster = 71, .size = 1100, .modified = kLater});
    // This film lies whole in 72, which would be the second cluster of the later one from 71. With
    // 1100 bytes that one needs three clusters, so it takes 71, 73 and 74, and the zeros behind
    // byte 76 of 74 confirm its end.
    AddFilled(card.Root(), {.name = "\xE5LDER", .extension = "MOV", .cluster = 72, .size = 300});
    std::fill(card.Cluster(74) + 1100 % kBlockSize, card.Cluster(75), uint8_t{0});
    settings.rawMode = eRawMode::Detect;
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(ClustersOf(found, u"/~IEW.MOV"), (cClusters{71, 73, 74}));
    EXPECT_EQ(FlagsOf(found, u"/~IEW.MOV"), vrfs_flag::kDeleted);
}

TEST_F(FatScanByHand, DoubtsFilesInPiecesAlsoWhenAllIsDeleted)
{
    // Where the groups begin. None reaches the next: the notes end in 81, the films in 207, the
    // songs in 307 and the pairs in 414.
    constexpr uint32_t kNotes = 10, kFilms = 200, kSongs = 300, kPairs = 400;
    for (uint32_t folder = 2; folder < 9; ++folder)
        card.AddDots(folder, 0);
    // Twelve go into each of the folders 2 to 4. A sector has room for 16 entries, of which the
    // dots take two.
    for (uint32_t i = 0; i < 36; ++i)
        AddFilled(card.Cluster(2 + i / 12),
                  {.name = "\xE5OTE" + std::to_string(i), .cluster = kNotes + 2 * i, .size = 600});
    for (uint32_t i = 0; i < 4; ++i) {
        // A camera leaves in the last sector what was in its memory.
        const std::string number = std::to_string(i);
        const uint32_t film = kFilms + 2 * i;
        card.Add(card.Cluster(5),
                 {.name = "\xE5ILM" + number, .extension = "AVI", .cluster = film, .size = 600});
        // The bytes 0x50 and 0x02 are 592, the length that a RIFF file gives for what follows its
        // first eight bytes. 592 + 8 is 600, the size in the entry, which speaks for the film
        // although no zeros mark its end.
        std::memcpy(card.Cluster(film), "RIFF\x50\x02\0\0AVI LIST", 16);
        // The songs were written over.
        card.Add(card.Cluster(6),
                 {.name = "\xE5ONG" + number, .extension = "MP3", .cluster = kSongs + 2 * i, .size = 600});
        // These were saved two at a time, and lie in turn.
        for (const uint32_t half : {0u, 1u}) {
            // For i = 1 the two films begin in 404 and 405, and each needs two clusters. In one
            // piece the first would run into the start of the second, and the second into what
            // belongs to the first, so both are doubted.
            const uint32_t cluster = kPairs + 4 * i + half;
            card.Add(card.Cluster(half == 0 ? 7 : 8),
                     {.name = "\xE5OTH" + number, .extension = "MOV", .cluster = cluster, .size = 600});
            card.Cluster(cluster)[3] = 20;
            std::memcpy(card.Cluster(cluster) + 4, "ftypqt  ", 8);
        }
    }
    // It has neither zeros behind its end nor a start that is known, so nothing speaks for it.
    card.Add(card.Cluster(5), {.name = "\xE5IECES", .cluster = 100, .size = 600});

    settings.rawMode = eRawMode::Detect;
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000002/~OTE0"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000005/~IECES"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000005/~ILM0.AVI"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000006/~ONG0.MP3"), kDeletedAndOverwritten);
    for (const std::u16string_view path : {u"/$Folder00000007/~OTH1.MOV", u"/$Folder00000008/~OTH1.MOV"})
        EXPECT_EQ(FlagsOf(found, path), kDeletedAndOverwritten);
}

// The order of the entries tells nothing: in a full folder, new ones take the room of those that were
// deleted.
TEST_F(FatScanByHand, CallsADeletedFileByItsLastName)
{
    // On the disk, a long name stands directly before the short entry to which it belongs, so it
    // has to be added first.
    const auto add = [this](std::u16string longName, std::string_view name, uint32_t cluster, sDosTime time) {
        card.AddLongName(card.Root(), std::move(longName), true);
        card.Add(card.Root(), {.name = name, .cluster = cluster, .size = 512, .modified = time});
    };
    constexpr sDosTime kEarlier{(43 << 9) + (1 << 5) + 1, 0, 0};
    add(u"letter.docx", "\xE5OTE", 20, kLater);
    add(u"~WRD0000.tmp", "\xE5WRD0000", 20, kLater);
    // The version before it, which was put aside.
    add(u"~WRL0001.tmp", "\xE5WRL0001", 30, kEarlier);
    // The name letter.docx belongs to the later content in cluster 20. The older content in 30
    // therefore goes by its other name, ~WRL0001.tmp, although letter.docx was entered after it.
    add(u"letter.docx", "\xE5OTE", 30, kEarlier);
    // Here that had another name for good.
    add(u"plan.docx", "\xE5LAN", 40, kEarlier);
    add(u"plan.bak", "\xE5LAN", 40, kEarlier);
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(ClustersOf(found, u"/letter.docx"), cClusters{20});
    EXPECT_EQ(ClustersOf(found, u"/~WRL0001.tmp"), cClusters{30});
    EXPECT_EQ(ClustersOf(found, u"/plan.bak"), cClusters{40});
    // The second name of a place has to be gone altogether, or the same content would be listed
    // twice.
    for (const std::u16string_view path : {u"/~WRD0000.tmp", u"/plan.docx"})
        EXPECT_FALSE(found.FindObjectByPath(path, kNoObject));
}

TEST_F(FatScanByHand, ListsAFileOfAnEmptiedBinOnceInItsOwnFolder)
{
    card.Add(card.Root(), {.name = "HOLIDAY", .attributes = 0x10, .cluster = 2});
    card.AddLongName(card.Root(), u"$RECYCLE.BIN");
    card.Add(card.Root(), {.name = "$RECYCLE", .attributes = 0x10, .cluster = 3});
    for (const uint32_t folder : {2, 3, 4}) // nobody knows the name of the last one
        card.AddDots(folder, 0);
    // The first cluster shows which entries mean the same file. 50 is in the bin and in folder 4,
    // and stays in the bin, which at least has a name. 20 is in the bin and in HOLIDAY, and stays
    // in HOLIDAY. 30 and 40 have a single entry each and stay where they are.
    card.Add(card.Cluster(4), {.name = "\xE5MG_0003", .cluster = 50, .size = 512});
    card.Add(card.Cluster(3), {.name = "\xE5R3B4C5D", .cluster = 50, .size = 512});
    card.Add(card.Cluster(2), {.name = "\xE5MG_0001", .cluster = 20, .size = 512});
    card.Add(card.Cluster(2), {.name = "\xE5MG_0002", .cluster = 30, .size = 512}); // a copy
    card.Add(card.Cluster(3), {.name = "\xE5RA1B2C3", .cluster = 20, .size = 512});
    card.Add(card.Cluster(3), {.name = "\xE5RD4E5F6", .cluster = 40, .size = 512}); // nobody knows from where
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(ClustersOf(found, u"/HOLIDAY/~MG_0001"), cClusters{20});
    EXPECT_EQ(ClustersOf(found, u"/HOLIDAY/~MG_0002"), cClusters{30});
    EXPECT_EQ(ClustersOf(found, u"/$RECYCLE.BIN/~RD4E5F6"), cClusters{40});
    EXPECT_EQ(ClustersOf(found, u"/$RECYCLE.BIN/~R3B4C5D"), cClusters{50});
    for (const std::u16string_view path : {u"/$RECYCLE.BIN/~RA1B2C3", u"/$Folder00000004/~MG_0003"})
        EXPECT_FALSE(found.FindObjectByPath(path, kNoObject));
}

TEST_F(FatScanByHand, PlacesDeletedFilesAroundLiveOnes)
{
    card.Chain({12, 13});
    card.Add(card.Root(), {.name = "LIVE", .cluster = 12, .size = 1024});
    card.AddLongName(card.Root(), u"a long name.txt", true);
    card.Add(card.Root(), {.name = "\xE5LONGN~1", .extension = "TXT", .cluster = 20, .size = 1024});
    // Thirteen characters fill one entry of a long name exactly, so nothing in it shows whether
    // more followed. The extension of the short entry, LOG, is put behind it.
    card.AddLongName(card.Root(), u"its end is go", true);
    card.Add(card.Root(), {.name = "\xE5TSEND~1", .extension = "LOG", .cluster = 22, .size = 512});
    // Three clusters from 11 on would meet LIVE in 12 and 13, so the file goes on in 14 and 15.
    // The next one, UNDER, begins in 13, within LIVE, and keeps that cluster alone.
    card.Add(card.Root(), {.name = "\xE5ROUND", .cluster = 11, .size = 1536});
    card.Add(card.Root(), {.name = "\xE5UNDER", .cluster = 13, .size = 1536});
    // The literal is split because a hexadecimal escape takes in all hex digits that follow: the E
    // of the name would become part of it.
    card.Add(card.Root(), {.name = "\xE5"
                                   "ENAMED",
                           .cluster = 12,
                           .size = 1024});
    // This one and OLD both begin in 30. The later one gets the place, and the older one counts as
    // written over.
    card.Add(card.Root(), {.name = "\xE5NEW", .cluster = 30, .size = 1024, .modified = kLater});
    card.Add(card.Root(), {.name = "\xE5OLD", .cluster = 30, .size = 512});
    card.Add(card.Root(), {.name = "\xE5OVER", .cluster = 40, .size = 1024, .modified = kLater});
    card.Add(card.Root(), {.name = "\xE5INSIDE", .cluster = 41, .size = 512});
    card.Add(card.Root(), {.name = "\xE5NOWHERE", .cluster = 0, .size = 512});
    cVirtualRFS &found = ScanCard();

    const struct {
        std::u16string_view path;
        cClusters clusters;
        uint16_t flags;
    } cases[] = {
        {u"/LIVE", {12, 13}, 0},
        {u"/a long name.txt", {20, 21}, vrfs_flag::kDeleted},
        {u"/its end is go.LOG", {22}, vrfs_flag::kDeleted},
        {u"/~ROUND", {11, 14, 15}, kDeletedAndOverwritten},
        {u"/~UNDER", {13}, kDeletedAndOverwritten},
        {u"/~NEW", {30, 31}, vrfs_flag::kDeleted},
        {u"/~OLD", {30}, kDeletedAndOverwritten},
        {u"/~OVER", {40, 41}, kDeletedAndOverwritten}, // or else it lies around the other one
        {u"/~NOWHERE", {}, vrfs_flag::kDeleted},
    };
    for (const auto &expected : cases) {
        EXPECT_EQ(ClustersOf(found, expected.path), expected.clusters);
        EXPECT_EQ(FlagsOf(found, expected.path), expected.flags) << &expected - cases;
    }
    // Its entry has the start and size of LIVE, so it is an earlier name of a file that is still
    // there, not a lost file.
    EXPECT_FALSE(found.FindObjectByPath(u"/~ENAMED", kNoObject));
    EXPECT_EQ(Find(found, u"/~UNDER").GetSize(), 1536u);
    // The size stays that of the entry, but two of the three clusters are unknown, so reading all
    // of it fails. NOWHERE has no first cluster and cannot even be opened.
    EXPECT_FALSE(found.OpenStoredObject(Find(found, u"/~UNDER").GetId())->ReadAll(1536));
    EXPECT_FALSE(found.OpenStoredObject(Find(found, u"/~NOWHERE").GetId()));
}

TEST_F(FatScanByHand, PassesOverADeletedFileThatIsSeenToBeWhole)
{
    card.Add(card.Root(), {.name = "\xE5OUTER", .cluster = 10, .size = 1024, .modified = kLater});
    card.Add(card.Root(), {.name = "\xE5INNER", .cluster = 11, .size = 100});
    // The zeros behind byte 100 show that this file is whole in 11. The later OUTER cannot have
    // used that cluster and goes on in 12. A file of 512 bytes, like INSIDE in the test before,
    // has no such end to show.
    std::fill(card.Cluster(11) + 100, card.Cluster(12), uint8_t{0});
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(ClustersOf(found, u"/~OUTER"), (cClusters{10, 12}));
    EXPECT_EQ(FlagsOf(found, u"/~INNER"), vrfs_flag::kDeleted);
}

TEST_F(FatScanByHand, DoubtsALostPhotoWhosePlaceBeginsOtherwise)
{
    // These files get 512 bytes, a whole cluster, so that there is no end to judge and only the
    // first bytes count.
    const struct {
        std::string_view extension;
        std::string_view start;
        bool isDoubted;
    } cases[] = {{"JPG", "\xFF\xD8\xFF\xEE", false}, // also one that the search by content does not know
                 {"JPG", "\x89PNG", false},          // people rename pictures
                 {"JPG", "%PDF-1.4", true},
                 {"PNG", "some text", true},
                 {"PDF", "%PDF-1.4", false},
                 {"PDF", "\r\n%PDF-1.4", false}, // readers do not mind
                 {"PDF", "GIF89a", true},
                 {"TXT", "GIF89a", false}};
    for (uint32_t i = 0; i < std::size(cases); ++i) {
        const std::string name = "\xE5" + std::to_string(i);
        card.Add(card.Root(),
                 {.name = name, .extension = cases[i].extension, .cluster = 20 + i, .size = 512});
        std::ranges::copy(cases[i].start, card.Cluster(20 + i));
    }
    // What a Mac keeps beside its photos.
    for (const uint32_t cluster : {40u, 41u}) {
        card.AddLongName(card.Root(), cluster == 40 ? u"._a.jpg" : u"._b.jpg", true);
        card.Add(card.Root(), {.name = "\xE5", .extension = "JPG", .cluster = cluster, .size = 512});
    }
    // Stored with the low byte first, this gives 00 05 16 07, the mark of an AppleDouble file.
    // Only ._a.jpg gets it; ._b.jpg begins neither so nor like a picture and is doubted.
    cFatDisk::Put<uint32_t>(card.Cluster(40), 0x07160500);
    // What existed in a folder that was lost.
    card.AddDots(50, 0);
    card.Add(card.Cluster(50), {.name = "A", .extension = "JPG", .cluster = 51, .size = 512});
    card.Add(card.Cluster(50), {.name = "B", .extension = "JPG", .cluster = 52, .size = 512});
    // It does not begin like a photo either, but the 112 zeros behind its 400 bytes show that it
    // is whole.
    AddFilled(card.Cluster(50), {.name = "C", .extension = "JPG", .cluster = 53, .size = 400});
    std::ranges::copy(cases[0].start, card.Cluster(51));
    cVirtualRFS &found = ScanCard();
    // The entries in this folder are not deleted ones, yet their files count as deleted, since no
    // entry leads to the folder any more. Its name is cluster 50 in hex.
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000032/A.JPG"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000032/B.JPG"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/$Folder00000032/C.JPG"), vrfs_flag::kDeleted); // it ends as it should
    EXPECT_EQ(FlagsOf(found, u"/._a.jpg"), vrfs_flag::kDeleted);
    EXPECT_EQ(FlagsOf(found, u"/._b.jpg"), kDeletedAndOverwritten);
    for (uint32_t i = 0; i < std::size(cases); ++i) {
        const std::string path = "/~" + std::to_string(i) + "." + std::string(cases[i].extension);
        EXPECT_EQ(FlagsOf(found, Utf8ToWideText(path)),
                  cases[i].isDoubted ? kDeletedAndOverwritten : vrfs_flag::kDeleted)
            << path;
    }
}

// --- After a repair

TEST_F(FatScanByHand, GivesTheFilesThatARepairHasSavedTheirNames)
{
    card.Chain({5});
    card.Add(card.Root(), {.name = "LETTERS", .attributes = 0x10, .cluster = 5});
    card.AddDots(5, 0);
    // Both this entry and the next begin in 41, and 1100 as well as 1200 bytes need three
    // clusters, as many as the chain 41, 42, 50 has. The later one, BOOK, gets the saved file, and
    // this one is doubted.
    card.Add(card.Cluster(5), {.name = "\xE5OLDER", .cluster = 41, .size = 1100});
    card.Add(card.Cluster(5), {.name = "\xE5"
                                       "BOOK",
                               .cluster = 41,
                               .size = 1200,
                               .modified = kLater});
    // 100 bytes need one cluster, but the chain from 60 has two. So the entry does not fit
    // FSCK0001.REC, which keeps its own name.
    card.Add(card.Cluster(5), {.name = "\xE5OTHER", .cluster = 60, .size = 100});
    card.Add(card.Cluster(5), {.name = "\xE5GAIN", .cluster = 70, .size = 600});
    card.Chain({41, 42, 50});
    card.Chain({60, 61});
    // The size of a saved chain is a multiple of the cluster size, since a repair does not know
    // where the file ended: 3 * 512 is 1536.
    card.Add(card.Root(), {.name = "FSCK0000", .extension = "REC", .cluster = 41, .size = 1536});
    card.Add(card.Root(), {.name = "FSCK0001", .extension = "REC", .cluster = 60, .size = 1024});
    // This one was deleted since.
    card.Add(card.Root(), {.name = "\xE5SCK0002", .extension = "REC", .cluster = 70, .size = 1024});

    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanCard(mounted);
        EXPECT_EQ(ClustersOf(found, u"/LETTERS/~BOOK"), (cClusters{41, 42, 50}));
        EXPECT_EQ(FlagsOf(found, u"/LETTERS/~BOOK"), vrfs_flag::kDeleted);
        EXPECT_EQ(FlagsOf(found, u"/LETTERS/~OLDER"), kDeletedAndOverwritten);
        EXPECT_FALSE(found.FindObjectByPath(u"/FSCK0000.REC", kNoObject)) << "it would be there twice";
        EXPECT_EQ(ClustersOf(found, u"/FSCK0001.REC"), (cClusters{60, 61})) << "nobody knows its name";
        EXPECT_EQ(FlagsOf(found, u"/LETTERS/~OTHER"), kDeletedAndOverwritten);
        EXPECT_EQ(FlagsOf(found, u"/LETTERS/~GAIN"), vrfs_flag::kDeleted);
        EXPECT_FALSE(found.FindObjectByPath(u"/~SCK0002.REC", kNoObject));
        // Comes last in the loop, because it selects the range anew and so ends the scan to which
        // the file system above belongs.
        BuildTwiceAndOfASavedState(mounted, 5);
    }
}

TEST_F(FatScanByHand, KeepsAPersonsOwnFileThatIsNamedLikeOneOfARepair)
{
    card.Chain({20});
    card.Add(card.Root(), {.name = "\xE5OTE", .cluster = 20, .size = 290});
    // 300 is no multiple of 512, as the size of a saved chain would be, so the name alone proves
    // nothing. The file keeps its name and cluster, and the deleted entry for the same place is
    // doubted.
    card.Add(card.Root(), {.name = "FILE0001", .extension = "CHK", .cluster = 20, .size = 300});
    card.Add(card.Root(), {.name = "\xE5LDER", .cluster = 30, .size = 290});
    // The same again with a file that was itself deleted: the later entry keeps the place, and the
    // older one is doubted.
    card.Add(card.Root(),
             {.name = "\xE5ILE0002", .extension = "CHK", .cluster = 30, .size = 300, .modified = kLater});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanCard(mounted);
        EXPECT_EQ(ClustersOf(found, u"/FILE0001.CHK"), cClusters{20});
        EXPECT_EQ(FlagsOf(found, u"/~OTE"), kDeletedAndOverwritten);
        EXPECT_EQ(ClustersOf(found, u"/~ILE0002.CHK"), cClusters{30});
        EXPECT_EQ(FlagsOf(found, u"/~LDER"), kDeletedAndOverwritten);
    }
}

TEST_F(FatScanByHand, LooksIntoAFolderThatARepairHasSavedAsAFile)
{
    card.AddDots(40, 0);
    card.Add(card.Cluster(40), {.name = "LETTER", .cluster = 41, .size = 600});
    card.Chain({40});
    // LETTER has 600 bytes and needs a second cluster. That it is 50 and not 42 is known only from
    // this chain, which now belongs to FSCK0001.REC.
    card.Chain({41, 50});
    card.Add(card.Root(), {.name = "\xE5UMMER", .attributes = 0x10, .cluster = 40});
    // The one sector of this file is the folder with the dots of cluster 40. The scan has to read
    // it as such, so that it becomes the content of the deleted folder and gives LETTER its name.
    card.Add(card.Root(), {.name = "FSCK0000", .extension = "REC", .cluster = 40, .size = 512});
    card.Add(card.Root(), {.name = "FSCK0001", .extension = "REC", .cluster = 41, .size = 1024});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanCard(mounted);
        EXPECT_EQ(ClustersOf(found, u"/~UMMER/LETTER"), (cClusters{41, 50}));
        EXPECT_EQ(FlagsOf(found, u"/~UMMER/LETTER") & vrfs_flag::kOverwritten, 0);
        EXPECT_FALSE(found.FindObjectByPath(u"/FSCK0000.REC", kNoObject));
        EXPECT_FALSE(found.FindObjectByPath(u"/FSCK0001.REC", kNoObject));
    }
}

TEST_F(FatScan, FindsAPhotoThatARepairHasSavedByItsContent)
{
    OpenVolume("fat32");
    const cVRFSObjPtr picture = Find(ScanOne(eMounted::Yes), u"/Pictures/picture.png");
    // A short name is stored as eight and three characters, filled up with blanks and without a
    // dot.
    const auto entry = std::ranges::search(disk->Span(), std::string_view("PICTURE PNG"));
    ASSERT_FALSE(entry.empty());
    // The length is given because the text ends in a zero byte, at which a plain literal would be
    // cut off. Eleven bytes are the name, byte 11 the attributes.
    std::ranges::copy(std::string_view("FSCK0000REC\x20\0", 13), entry.begin());
    const uint32_t clusterSize = layout.clusters.clusterSize;
    // The size, at offset 28 of the entry, goes up to the end of the last cluster, as a repair
    // leaves it: with clusters of 512 bytes, 1300 would become 1536.
    cFatDisk::Put<uint32_t>(&entry.front() + 28,
                            static_cast<uint32_t>(picture.GetSize() / clusterSize + 1) * clusterSize);
    settings.rawMode = eRawMode::Build;
    const auto &results = Scan(eMounted::Yes);
    // The second result holds what was found by content. There the photo must have its true size
    // again, not the one in the entry.
    ASSERT_EQ(results.size(), 2u);
    const auto files = results[1].fileSystem->GetStore().GetObjects();
    EXPECT_TRUE(std::ranges::any_of(files, [&](const cVRFSObjPtr *file) {
        return file->IsFile() && file->GetName().ends_with(".png") && file->GetSize() == picture.GetSize() &&
               file->GetFirstRunStart() == picture.GetFirstRunStart();
    }));
}

TEST_F(FatScanByHand, KeepsAFolderTogetherWhoseChainIsLostInBothFats)
{
    card.Add(card.Root(), {.name = "DCIM", .attributes = 0x10, .cluster = 5});
    card.AddDots(5, 0);
    std::fill_n(card.Cluster(30), kBlockSize, uint8_t{0});
    for (uint32_t i = 0; i < 20; ++i) {
        // The files get chains, but clusters 5 and 30 of the folder get none in either FAT.
        card.Chain({10 + i});
        // A sector holds 16 entries. Two dots and 14 files fill cluster 5, so the folder has to go
        // on somewhere; IMG24 to IMG29 stand in 30, which has no dots to tell where it belongs.
        card.Add(card.Cluster(i < 14 ? 5 : 30),
                 {.name = "IMG" + std::to_string(10 + i), .cluster = 10 + i, .size = 512});
    }
    cVirtualRFS &found = ScanCard();
    EXPECT_EQ(ClustersOf(found, u"/DCIM/IMG10"), cClusters{10});
    EXPECT_EQ(ClustersOf(found, u"/DCIM/IMG29"), cClusters{29});
}

TEST_F(FatScanByHand, DoesNotGiveAnOldFileTheChainOfANewOne)
{
    card.Chain({20, 50});
    card.Add(card.Root(), {.name = "NEW", .cluster = 20, .size = 1024});
    card.AddDots(5, 0);
    // 1000 bytes need two clusters, just as many as the chain 20, 50 has. But that chain belongs
    // to the live file in the root, so the old one may not count as intact.
    card.Add(card.Cluster(5), {.name = "OLD", .cluster = 20, .size = 1000});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanCard(mounted);
        EXPECT_EQ(FlagsOf(found, u"/NEW"), 0);
        EXPECT_NE(FlagsOf(found, u"/$Folder00000005/OLD") & vrfs_flag::kOverwritten, 0);
    }
}

TEST_F(FatScanByHand, PicksFromBothFatsAndMindsBadClusters)
{
    cFatDisk large(32);
    large.Chain({10, 20, 30, 40});
    large.SetNext(15, 0x0FFFFFF7);
    large.Add(large.Root(), {.name = "FILE", .cluster = 10, .size = 2048});
    // Now both FATs have gaps: the first has 10 as free and ends the chain at 20, the second leads
    // from 30 to 300. So the links of 10 and 20 have to come from the second, and that of 30 from
    // the first.
    cFatDisk::Put<uint32_t>(large.Fat(0) + 4 * 10, 0);
    cFatDisk::Put<uint32_t>(large.Fat(0) + 4 * 20, 0x0FFFFFFF);
    cFatDisk::Put<uint32_t>(large.Fat(1) + 4 * 30, 300);
    disk = std::make_unique<cMemoryIO>(large.io.Bytes());
    const cExtentMap runs = Find(ScanOne(), u"/FILE").GetRunList();
    // No two of the four clusters are neighbours, hence four extents. Byte 1536 is the first one
    // of the last cluster.
    EXPECT_EQ(runs.GetExtents().size(), 4u);
    EXPECT_EQ(runs.MapOffset(1536), large.Cluster(40) - large.Block(0));
}

TEST_F(FatScanByHand, LeavesFloppiesAloneUnlessAskedOrMounted)
{
    cFatDisk floppy(12);
    floppy.Chain({3});
    floppy.Add(floppy.Root(), {.name = "FILE", .cluster = 3, .size = 1});
    disk = std::make_unique<cMemoryIO>(floppy.io.Bytes());
    EXPECT_EQ(Scan().size(), 1u);
    // The disk stays the same over the three scans: the setting takes the floppy from the
    // unmounted scan, and the detected volume brings it back.
    settings.findsFat12 = false;
    EXPECT_EQ(Scan().size(), 0u);
    EXPECT_EQ(Scan(eMounted::Yes).size(), 1u);
}

TEST_F(FatScanByHand, FindsTheUpperHalfOfAClusterThatWindowsCleared)
{
    // FAT32 keeps a cluster number in two halves of 16 bits. With the upper one cleared, 0x10700
    // reads as 0x700, so a deleted entry fits two places, 65,536 clusters apart, and what lies
    // there has to decide.
    constexpr uint32_t kLow = 0x700;
    constexpr uint32_t kFolder = 0x10000 + kLow;
    OpenVolume("fat32");
    // Looked up before Format, while root and FATs still lead to the picture.
    const uint8_t *picture =
        Sector(0) + Find(ScanOne(eMounted::Yes), u"/Pictures/picture.png").GetFirstRunStart();
    settings.rawMode = eRawMode::Detect;
    Format();
    const auto cluster = [this](uint32_t number) { return Sector(DataStart() + number - 2); };
    card.Add(cluster(2), {.name = "\xE5MAYBE", .cluster = kLow + 11, .size = 512});
    card.Add(cluster(2), {.name = "LIVE", .cluster = kLow + 11, .size = 400});
    // Ends the chain of LIVE, which holds the lower of the two places that MAYBE can have. That
    // leaves the upper one, cluster 0x1070B.
    cFatDisk::Put<uint32_t>(Sector(FatStart()) + 4 * (kLow + 11), 0x0FFFFFFF);
    std::fill_n(cluster(kFolder + 11), kBlockSize, 'm');
    card.Add(cluster(2), {.name = "\xE5OLDER", .attributes = 0x10, .cluster = kLow});
    card.Add(cluster(2), {.name = "\xE5"
                                  "FAR",
                          .cluster = kLow + 9,
                          .size = 100});
    // The dot still has the whole number, so this is known to be the folder that the entry OLDER
    // names as 0x700. NEAR in it is then found in the same upper half.
    card.Add(cluster(kFolder), {.name = ".", .attributes = 0x10, .cluster = kFolder});
    card.Add(cluster(kFolder), {.name = "..", .attributes = 0x10});
    card.Add(cluster(kFolder), {.name = "\xE5NEAR", .cluster = kLow + 1, .size = 512});
    card.Add(cluster(kFolder), {.name = "\xE5TYPE", .extension = "PNG", .cluster = kLow + 5, .size = 512});
    // Here the lower place begins like a PNG and the upper one holds plain letters, so the
    // extension decides for the lower one, unlike for its neighbour in the folder.
    std::copy_n(picture, kBlockSize, cluster(kLow + 5));
    std::fill_n(cluster(kFolder + 5), kBlockSize, 'o');
    std::fill_n(cluster(kFolder + 1), 512, 'n');
    std::fill_n(cluster(kFolder + 9), 100, 'f');
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_EQ(Find(found, u"/~OLDER/~NEAR").GetFirstRunStart(), cluster(kFolder + 1) - Sector(0));
    EXPECT_EQ(Find(found, u"/~OLDER/~TYPE.PNG").GetFirstRunStart(), cluster(kLow + 5) - Sector(0));
    EXPECT_EQ(Find(found, u"/~FAR").GetFirstRunStart(), cluster(kFolder + 9) - Sector(0));
    // It may as well have lain where another file is now.
    EXPECT_EQ(Find(found, u"/~MAYBE").GetFirstRunStart(), cluster(kFolder + 11) - Sector(0));
    EXPECT_EQ(FlagsOf(found, u"/~MAYBE"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/~FAR"), vrfs_flag::kDeleted);
}

// The files of a piece of a folder seem to be those of a volume that begins 65,536 clusters farther back.
TEST_F(FatScanByHand, LeavesAPieceOfADeletedFolderToTheVolumeInWhichItLies)
{
    constexpr uint32_t kLow = 0x700, kPiece = 0x10000 + kLow;
    // Deleted entries may lack their upper half, so the volume around the piece can claim it and
    // there is one result. Live entries keep the whole number: then 0x700 means what it says, the
    // piece fits another volume, and there are two.
    for (const bool isDeleted : {true, false}) {
        OpenVolume("fat32");
        Format();
        const auto cluster = [this](uint32_t number) { return Sector(DataStart() + number - 2); };
        std::fill_n(cluster(kPiece), kBlockSize, uint8_t{0});
        for (uint32_t i = 1; i < 6; ++i) {
            std::fill_n(cluster(kPiece + i), kBlockSize, uint8_t{0});
            std::fill_n(cluster(kPiece + i), 100 + i, 'a');
            const std::string name = (isDeleted ? "\xE5" : "A") + std::to_string(i);
            card.Add(cluster(kPiece), {.name = name, .cluster = kLow + i, .size = 100 + i});
        }
        const auto &results = Scan(eMounted::Yes);
        ASSERT_EQ(results.size(), isDeleted ? 1u : 2u);
        const cLines lines = ListFileSystem(*results.back().fileSystem);
        EXPECT_TRUE(std::ranges::any_of(lines, [](const std::string &line) {
            // File 5 has 100 + 5 bytes. It is looked for in the last result, which is the only one
            // in the first round and the second of two in the other.
            return line.find("5\t105\t") != line.npos;
        })) << testing::PrintToString(lines);
    }
}

TEST_F(FatScanByHand, ClaimsTheSectorsInWhichFoldersBegin)
{
    card.AddDots(5, 0);
    disk = std::make_unique<cMemoryIO>(card.io.Bytes());
    cVRFSUniScanWorkerFAT worker;
    Feed(worker, eMounted::No);
    // Cluster 5 is the fourth sector from the first block on, so four sectors take it in and three
    // end just before it.
    EXPECT_TRUE(worker.IsRangeClaimed(card.FirstBlock(), 4));
    EXPECT_FALSE(worker.IsRangeClaimed(card.FirstBlock(), 3));
}

// --- The saved state

// The rest of a lost folder is known by a deleted file whose long name stands before it. What is missing of
// the short name, its first letter, is that of the long one.
TEST(FatFolder, GoesOnWhereADeletedNameDoes)
{
    using enum fat_scan::cFolderFormat::eFit;
    const fat_scan::cFatFormat format;
    std::vector<uint8_t> folder(kBlockSize);
    // The last entry of the sector, so the short entry to which it belongs can only stand at the
    // start of the next piece.
    uint8_t *piece = &folder[kBlockSize - kFatEntrySize];
    piece[0] = 0xE5;
    piece[11] = 0x0F;
    std::vector<uint8_t> rest(kBlockSize);
    // Eight characters of name, three of extension and the attributes. The mark of a deleted entry
    // stands where the first letter was.
    std::memcpy(rest.data(), "\xE5ORDER  TXT\x20", 12);
    // From b follows B, and the sum agrees. If the sum was made with C, the two do not belong
    // together. From ж no letter of the short name follows, so the answer stays open.
    const struct {
        char16_t letter;
        char lost;
        fat_scan::cFolderFormat::eFit fit;
    } kCases[] = {
        {u'b', 'B', Sure}, {u'B', 'B', Sure}, {u'7', '7', Sure}, {u'b', 'C', No}, {u'ж', 'B', Possible}};
    for (const auto &[letter, lost, fit] : kCases) {
        // Byte 13 of a long name's entry holds a checksum of the short name, made while that still
        // had its first letter. So it is computed here with the letter put back.
        piece[13] = cFatDirEntry(rest).GetNameSum(static_cast<uint8_t>(lost));
        cFatDisk::Put<uint16_t>(piece + 1, letter);
        EXPECT_EQ(format.Continues(folder, rest), fit) << lost;
    }
}

TEST_P(FatScanOfImage, BuildsTheSameOfASavedStateAndMoreThanOnce)
{
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        BuildTwiceAndOfASavedState(mounted, 100);
        // The second round has no boot sector to go by. The mounted one comes first because
        // detection needs that sector.
        Wipe(0, 1);
    }
}

TEST_F(FatScan, KnowsFromASavedStateTheFoldersThatAreLostSince)
{
    OpenVolume("fat12");
    cVRFSUniScanWorkerFAT worker;
    Feed(worker, eMounted::No);
    cMemIOTarget state;
    ASSERT_TRUE(worker.SaveState(state));
    // Wipes the sectors that look like folders after they were read and saved. The names can now
    // come only from the state, not from a second look at the disk.
    for (uint64_t sector = 0; sector < CountSectors(); ++sector) {
        if (fat_scan::CheckDirSector({Sector(sector), kBlockSize}))
            Wipe(sector, 1);
    }
    cVRFSUniScanWorkerFAT later;
    ASSERT_TRUE(later.Attach(*range, settings) && state.Seek(0) && later.LoadState(state));
    EXPECT_EQ(BuildAndList(later), BuildAndList(worker));
}

TEST_F(FatScan, RefusesAStateThatIsCutOrHasNoClusterSize)
{
    constexpr uint64_t kClusterSizeAt = 44;
    OpenVolume("fat12");
    cVRFSUniScanWorkerFAT worker;
    cMemIOTarget state;
    ASSERT_TRUE(worker.SaveState(state));
    // A worker that was fed nothing saves the fixed part alone, 49 bytes.
    EXPECT_EQ(state.GetSize(), 4u + 1 + 4 * 8 + 3 * 4);

    Feed(worker, eMounted::Yes);
    // The stream still holds the state of the empty worker, so it is cut to nothing before the
    // next one is written.
    ASSERT_TRUE(state.SetSize(0) && state.Seek(0) && worker.SaveState(state));
    // Overwrites the cluster size with four zero bytes and leaves the length as it was, so the
    // value alone is the reason to refuse.
    ASSERT_TRUE(state.Seek(kClusterSizeAt) && state.Write(std::string(4, '\0')) == 4 && state.Seek(0));
    EXPECT_FALSE(cVRFSUniScanWorkerFAT().LoadState(state));
    // Saving again over the spoilt state brings the cluster size back, so this time the one byte
    // cut from the end is the reason.
    ASSERT_TRUE(state.Seek(0) && worker.SaveState(state) && state.SetSize(state.GetSize() - 1) &&
                state.Seek(0));
    EXPECT_FALSE(worker.LoadState(state));
}

} // namespace
} // namespace tessaro
