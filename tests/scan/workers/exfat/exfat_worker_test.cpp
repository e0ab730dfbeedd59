/*
 * Damages an exFAT image in memory and checks what the scan worker still brings back, with the
 * volume mounted and without. The tests write straight into the disk through Sector and EntriesOf,
 * then scan and compare the result with the listing of the untouched image, or look at its flags
 * and rating. Changes add up within a test. EntriesOf needs a volume that mounts and a path that
 * is still live, so pointers and cluster numbers are fetched before boot sectors are wiped or
 * folders lost.
 */
#include "fs/exfat/dir_sector.h"
#include "fs/fat/fat_disk.h"
#include "scan/workers/exfat/exfat_worker.h"
#include "scan/workers/fat/family_scan.h"

#include <set>

namespace tessaro {
namespace {

class ExFatScan : public cFamilyScanTest {
protected:
    // Of the image.
    static constexpr uint64_t kFat = 2048;
    static constexpr uint64_t kDataStart = 4096;
    // Cluster 5: clusters count from 2 and take 8 blocks each, so three lie before it and the root
    // begins at block 4096 + 24 = 4120.
    static constexpr uint64_t kRoot = kDataStart + 3 * 8;

    ExFatScan() : cFamilyScanTest(eFsType::ExFat) { Open("exfat"); }

    // Where the entries of a file begin.
    uint8_t *EntriesOf(std::u16string_view path)
    {
        Select(eMounted::Yes);
        cVFS &volume = *range->Find<cVFS>();
        return Sector(0) + volume.GetObjectRecordOffset(volume.FindObjectByPath(path, 0).value());
    }
    static void Delete(uint8_t *entries)
    {
        // Byte 1 of the first entry counts those that follow it, hence the inclusive end: a count
        // of 2 changes three entries. Only the high bit goes, so 0x85 becomes 0x05 and 0xC0
        // becomes 0x40, and names, sizes and clusters stay readable.
        for (int i = 0; i <= entries[1]; ++i)
            entries[32 * i] &= 0x7F;
    }
    // As a quick format does: no chain is left but the root's, and that lists the two tables alone.
    void Format()
    {
        // An entry of the FAT has 4 bytes, so the first 24 bytes kept here are entries 0 to 5, the
        // last being the root's.
        std::fill(Sector(kFat) + 4 * 6, Sector(kDataStart), uint8_t{0});
        std::fill(Sector(kRoot) + 3 * 32, Sector(kRoot + 8), uint8_t{0});
    }
    std::pair<uint64_t, uint32_t> PlaceAndRating()
    {
        // A result is placed where its clusters begin, not at its boot sector: 4096 for a volume
        // that starts at 0.
        return {scan->GetResults()[0].firstSector, scan->GetResults()[0].rating};
    }

    const cLines list = ListOfImage("exfat");
};

TEST_F(ExFatScan, TakesOverAMountedVolume)
{
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_TRUE(HoldsExactly(found, list));
    EXPECT_EQ(PlaceAndRating(), std::pair(kDataStart, 0u));
    EXPECT_EQ(scan->GetResults()[0].name, u"VOL1");
    EXPECT_EQ(Find(found, u"/$FAT").GetFirstRunStart(), kFat * kBlockSize);
}

TEST_F(ExFatScan, BringsBackDeletedFilesAndFolders)
{
    const std::vector<std::u16string_view> paths{u"/Pictures/picture.png",
                                                 u"/Pictures/large picture with a long name.png",
                                                 u"/Pictures", u"/fragmented-a.bin", u"/empty.bin"};
    // The folder comes after the files in it, because a path can no longer be looked up through a
    // folder that is deleted.
    for (const std::u16string_view path : paths)
        Delete(EntriesOf(path));
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_TRUE(HoldsExactly(found, list));
        for (const std::u16string_view path : paths)
            EXPECT_EQ(FlagsOf(found, path), vrfs_flag::kDeleted);
    }
}

// As some drivers delete, and as a deletion leaves them that was cut off.
TEST_F(ExFatScan, BringsBackFilesOfWhichOnlyTheFirstEntryIsDeleted)
{
    const std::u16string_view path = u"/Documents/paper.pdf";
    *EntriesOf(path) &= 0x7F;
    EXPECT_EQ(FlagsOf(ScanOne(eMounted::Yes), path), vrfs_flag::kDeleted);
    // The boot region takes 12 sectors and its backup the next 12, so this leaves neither.
    Wipe(0, 24);
    cVirtualRFS &found = ScanOne();
    EXPECT_EQ(FindMissing(found, list), cLines());
    EXPECT_EQ(FlagsOf(found, path), vrfs_flag::kDeleted);
}

// A repair makes one file of all that lies side by side and that no folder leads to.
TEST_F(ExFatScan, GivesFilesBackThatARepairHasSavedAsOne)
{
    // Offsets from the first entry of a file: the stream entry follows at 32, with the first
    // cluster at its byte 20 and the length at its byte 24, and the name begins in the entry at
    // 64.
    constexpr size_t kStream = 32, kCluster = kStream + 20, kSize = kStream + 24, kName = 64;
    const std::u16string_view path = u"/Pictures/large picture with a long name.png";
    uint8_t *const deleted = EntriesOf(path);
    uint8_t *const saved = EntriesOf(u"/Documents/small-note.txt");
    const uint64_t size = cByteView(deleted, 64).U64(kSize);
    std::copy_n(deleted + kStream, 32, saved + kStream);
    // For 10000 bytes this gives (2 + 2) * 4096 = 16384, one cluster more than the three that the
    // file takes itself.
    const uint64_t savedSize = (size / 4096 + 2) * 4096; // with what lies behind it
    cFatDisk::Put<uint64_t>(saved + kStream + 8, savedSize);
    cFatDisk::Put<uint64_t>(saved + kSize, savedSize);
    const std::u16string_view name = u"FILE0000000.CHK";
    // The 15 characters just fill one name entry. The old name has 14 and so one such entry too,
    // which is why the count of entries can stay as it is.
    saved[kStream + 3] = static_cast<uint8_t>(name.size());
    std::memcpy(saved + kName + 2, name.data(), 2 * name.size());
    Delete(deleted);
    ASSERT_NE(cByteView(deleted, 64).U32(kCluster), 0u);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        // The flags must be equal, so kOverwritten is ruled out although the live FILE0000000.CHK
        // has the same clusters.
        EXPECT_EQ(FlagsOf(found, path), vrfs_flag::kDeleted);
        EXPECT_EQ(Find(found, path).GetSize(), size);
    }
}

TEST_F(ExFatScan, FillsWhatWasReservedAndNotWrittenWithZeros)
{
    EntriesOf(u"/Documents/small-note.txt")[32 + 8] = 5;
    // Only the low byte of the valid length is cleared, which rounds it down to a multiple of 256:
    // 0x1234 would become 0x1200. What lies beyond it reads as zeros on the mounted volume, whose
    // listing is the measure here.
    EntriesOf(u"/Documents/paper.pdf")[32 + 8] = 0;
    Select(eMounted::Yes);
    const cLines asMounted = ListFileSystem(*range->Find<cVFS>());
    EXPECT_NE(asMounted, list);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_TRUE(HoldsExactly(ScanOne(mounted), asMounted));

    // Byte 3 of the little-endian length counts 2^24 bytes a step, so 8 makes it at least
    // 134217728.
    EntriesOf(u"/Documents/report.docx")[32 + 24 + 3] = 8; // damage: the volume has no room for that
    EXPECT_EQ(Find(ScanOne(eMounted::Yes), u"/Documents/report.docx").GetRunList().GetEnd(), 718u);
}

TEST_F(ExFatScan, FlagsADeletedFileWhosePlaceALiveOneHas)
{
    constexpr size_t kCluster = 32 + 20;
    uint8_t *const deleted = EntriesOf(u"/Documents/paper.pdf");
    // The deleted file now begins in the first cluster of the live one; the live one must stay
    // without a flag.
    std::copy_n(EntriesOf(u"/Documents/report.docx") + kCluster, 4, deleted + kCluster);
    Delete(deleted);
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_EQ(FlagsOf(found, u"/Documents/paper.pdf"), kDeletedAndOverwritten);
    EXPECT_EQ(FlagsOf(found, u"/Documents/report.docx"), 0);
}

TEST_F(ExFatScan, FindsAVolumeByWhateverIsLeft)
{
    const struct {
        uint64_t first;
        uint64_t count;
        uint32_t rating;
    } losses[] = {{0, 0, 1}, {0, 12, 1}, {12, 12, 2}, {kDataStart, kRoot - kDataStart, 2}};
    // The losses add up on one disk. The rating stays 1 while the boot region or its backup is
    // there and becomes 2 once both are gone, also without the tables in front of the root. With
    // the root wiped as well, below, it is 3.
    for (const auto &loss : losses) {
        Wipe(loss.first, loss.count);
        EXPECT_TRUE(HoldsExactly(ScanOne(), list)) << loss.first;
        EXPECT_EQ(PlaceAndRating(), std::pair(kDataStart, loss.rating));
    }
    Wipe(0, kRoot + 8);
    EXPECT_EQ(FindMissing(ScanOne(), list, false), cLines());
    EXPECT_EQ(PlaceAndRating(), std::pair(kDataStart, 3u));
}

// The first sectors of FAT and root are written most often, and wear out first.
TEST_F(ExFatScan, BelievesABootSectorThatTheOtherFoldersBearOut)
{
    // With entries of 4 bytes this sector holds the start of the chains, the root's among them.
    // The rating expected is still 1, as for an undamaged volume that is not mounted.
    Wipe(kFat, 1);
    Wipe(kRoot, 8);
    EXPECT_EQ(FindMissing(ScanOne(), list, false), cLines());
    EXPECT_EQ(PlaceAndRating(), std::pair(kDataStart, 1u));
}

TEST_F(ExFatScan, ShowsTheSectorsOfItsFoldersAlsoWithoutAFat)
{
    // Boot sectors and FAT go together, so there is no $FAT to show, and the place of the root has
    // to come from the folder sectors themselves.
    Wipe(0, kDataStart);
    cVirtualRFS &found = ScanOne();
    EXPECT_FALSE(found.FindObjectByPath(u"/$FAT", kNoObject));
    EXPECT_EQ(Find(found, u"/$Folders").GetFirstRunStart(), kRoot * kBlockSize);
    EXPECT_NE(Find(found, u"/$Folders").flags & vrfs_flag::kSystem, 0);
}

TEST_F(ExFatScan, KeepsTheNamesAfterAFormat)
{
    Format();
    EXPECT_EQ(FindMissing(ScanOne(eMounted::Yes), list, false), cLines());
}

TEST_F(ExFatScan, DoubtsOnlyFilesInPiecesWhenTheChainsAreGone)
{
    std::fill(Sector(kFat) + 4 * 6, Sector(kDataStart), uint8_t{0});
    cVirtualRFS &found = ScanOne();
    std::set<std::string> doubted;
    for (const cVRFSObjPtr *object : found.GetStore().GetObjects()) {
        if (object->flags & vrfs_flag::kOverwritten)
            doubted.emplace(object->GetName());
    }
    // A file in one piece says so in its stream entry and needs no chain. These two do need one,
    // so their content can't be followed and their lines are the ones missing from the list.
    EXPECT_EQ(doubted, (std::set<std::string>{"fragmented-a.bin", "fragmented-b.bin"}));
    EXPECT_EQ(FindMissing(found, list).size(), doubted.size());
}

TEST_F(ExFatScan, GuessesThePiecesOfAFileAroundAnOlderOneThatIsWhole)
{
    constexpr uint8_t kHasData = 1;
    constexpr uint32_t kYear = 1 << 25, kElsewhere = 300;
    uint8_t *outer = EntriesOf(u"/Documents/exact-cluster.bin");
    uint8_t *report = EntriesOf(u"/Documents/report.docx");
    uint8_t *paper = EntriesOf(u"/Documents/paper.pdf"); // right behind it, and then a live picture
    uint8_t *behind = EntriesOf(u"/Pictures/large picture with a long name.png");
    const auto resize = [](uint8_t *entries, uint64_t size) {
        for (const size_t at : {32 + 8, 32 + 24})
            cFatDisk::Put(entries + at, size);
    };
    resize(outer, 10 * 4096);
    resize(report, 2 * 4096);
    // Without the bit of value 2 the file no longer claims to be in one piece, so its second
    // cluster has to be guessed.
    report[32 + 1] = kHasData;
    // The year begins at bit 25 of a timestamp, so this makes both times one year later.
    for (const size_t time : {8, 12})
        cFatDisk::Put(report + time, cByteView(report, 32).U32(time) + kYear);
    cFatDisk::Put(behind + 32 + 20, kElsewhere);
    for (uint8_t *entries : {outer, report, paper})
        Delete(entries);

    settings.rawMode = eRawMode::Detect;
    cVirtualRFS &found = *Scan().at(0).fileSystem;
    const cExtentMap runs = Find(found, u"/Documents/report.docx").GetRunList();
    // The first piece is cluster 25, at block 4096 + 23 * 8 = 4280, and the second is cluster 28,
    // at block 4304. The two clusters between them are left to paper.pdf, and the place behind
    // that is free because the live picture was moved to cluster 300.
    EXPECT_EQ(runs.MapOffset(0), (kDataStart + 23 * 8) * kBlockSize);
    EXPECT_EQ(runs.MapOffset(4096), (kDataStart + 26 * 8) * kBlockSize);
}

TEST_F(ExFatScan, TrustsFilesWithChainsWhereThoseInOnePieceHaveThemToo)
{
    constexpr uint8_t kFile = 0x85, kFolder = 0x10, kStream = 0xC0, kIsOnePiece = 2;
    std::vector<uint8_t *> streams;
    for (uint64_t sector = kRoot; sector < CountSectors(); ++sector) {
        if (!IsExFatDirSector({Sector(sector), kBlockSize}, UINT32_MAX))
            continue;
        // The loop ends before the last entry of the sector, since entry[32] would lie in the next
        // one. Folders are left out and keep their one-piece bit, so they can be read without the
        // FAT.
        for (uint8_t *entry = Sector(sector); entry < Sector(sector) + kBlockSize - 32; entry += 32) {
            if (entry[0] == kFile && entry[32] == kStream && (entry[4] & kFolder) == 0)
                streams.push_back(entry + 32);
        }
    }
    for (uint8_t *stream : streams)
        stream[1] &= ~kIsOnePiece;
    std::fill(Sector(kFat) + 4 * 6, Sector(kDataStart), uint8_t{0});
    cVirtualRFS &found = ScanOne();
    // When no file has the one-piece bit, its absence doesn't tell that a file is in pieces, so
    // the lost chains alone raise no doubt.
    EXPECT_EQ(FlagsOf(found, u"/Documents/paper.pdf"), 0);
    EXPECT_EQ(FlagsOf(found, u"/Pictures/large picture with a long name.png"), 0);

    // Files that were written at the same time lie in turn, and each begins before the end of another one.
    constexpr uint64_t kSize = 64 * 4096 - 100;
    for (uint8_t *stream : streams) {
        for (const size_t at : {8, 24})
            cFatDisk::Put(stream + at, kSize);
    }
    const std::vector<const cVRFSObjPtr *> objects = ScanOne().GetStore().GetObjects();
    // Objects of another size pass; 64 * 4096 - 100 = 262044 bytes picks out the files changed
    // above.
    EXPECT_TRUE(std::ranges::all_of(objects, [](const cVRFSObjPtr *object) {
        return !object->IsFile() || object->GetSize() != kSize ||
               (object->flags & vrfs_flag::kOverwritten) != 0;
    }));
}

TEST_F(ExFatScan, KeepsWhatFollowsALostSectorOfAFolder)
{
    // Turns the folder's first cluster into a sector: cluster 5, for example, would give 4096 + 3
    // * 8 = 4120.
    const uint64_t many = kDataStart + (cByteView(EntriesOf(u"/Many"), 64).U32(32 + 20) - 2) * 8;
    Wipe(many, 1);
    // A sector has 16 entries and a file takes at least three, so files can begin at entries 0, 3,
    // 6, 9, 12 and 15: six are hit, the last one reaching into the next sector.
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_LE(FindMissing(ScanOne(mounted), list).size(), 6u);
    const std::vector<const cVRFSObjPtr *> objects =
        scan->GetResults()[0].fileSystem->GetStore().GetObjects();
    EXPECT_TRUE(std::ranges::none_of(
        objects, [](const cVRFSObjPtr *object) { return (object->flags & vrfs_flag::kDeleted) != 0; }));
}

TEST_F(ExFatScan, KeepsTheRestOfALostFolderWhoseFirstSectorIsGone)
{
    // Must be read before Format, which takes the folder out of the root and with it the path.
    const uint32_t many = cByteView(EntriesOf(u"/Many"), 64).U32(32 + 20);
    Format();
    Wipe(kDataStart + (many - 2) * 8, 1);
    // No more than the six entries that touch the sector.
    EXPECT_LE(FindMissing(ScanOne(eMounted::Yes), list, false).size(), 6u);
}

TEST_F(ExFatScan, FindsAVolumeByOneFolderOfFiles)
{
    const uint64_t many = kDataStart + (cByteView(EntriesOf(u"/Many"), 64).U32(32 + 20) - 2) * 8;
    // Only folder sectors in front of /Many are wiped, and its place was read while the volume
    // could still be mounted.
    for (uint64_t sector = kDataStart; sector < many; ++sector) {
        if (IsExFatDirSector({Sector(sector), kBlockSize}, UINT32_MAX))
            Wipe(sector, 1);
    }
    Wipe(0, kDataStart);
    cLines inMany = list;
    std::erase_if(inMany, [](const std::string &line) { return line.find("\tMany/") == line.npos; });
    EXPECT_EQ(FindMissing(ScanOne(), inMany), cLines());
    EXPECT_EQ(PlaceAndRating(), std::pair(kDataStart, 3u));
}

TEST_F(ExFatScan, FlagsWhatAMountedVolumeOfAnotherKindUses)
{
    // A FAT12 with large clusters is made over it, and uses one of them.
    const auto paper = static_cast<uint64_t>(Find(ScanOne(), u"/Documents/paper.pdf").GetFirstRunStart());
    cFatDisk over(12);
    over.Block(0)[13] = 128;
    cFatDisk::Put(over.Block(0) + 32, static_cast<uint32_t>(CountSectors()));
    // The FAT12 cluster in which the file begins: a file 1000 blocks behind the first data block
    // would be in cluster 1000 / 128 + 2 = 9. One such cluster covers 16 of the exFAT's.
    const auto cluster = static_cast<uint32_t>((paper / kBlockSize - over.FirstBlock()) / 128 + 2);
    over.Chain({cluster});
    // Copies only what precedes the first data cluster, so the old files keep their bytes and just
    // the table says that one cluster is in use.
    std::copy(over.Block(0), over.Cluster(2), Sector(0));
    Scan(eMounted::Yes);
    const auto old = std::ranges::find(scan->GetResults(), eFsType::ExFat, &sScanResultEntry::type);
    ASSERT_NE(old, scan->GetResults().end());
    EXPECT_EQ(FlagsOf(*old->fileSystem, u"/Documents/paper.pdf"), vrfs_flag::kOverwritten);
    EXPECT_EQ(FlagsOf(*old->fileSystem, u"/fragmented-a.bin"), 0);
}

TEST_F(ExFatScan, KeepsLikeVolumesApart)
{
    // Taken before the disk grows, so that volume i begins at i * size.
    const uint64_t size = CountSectors();
    Wipe(0, kRoot + 8);
    AppendLikeVolume();
    const auto &results = Scan();
    ASSERT_EQ(results.size(), 2u);
    for (const uint64_t i : {0u, 1u}) {
        EXPECT_EQ(results[i].firstSector, i * size + kDataStart);
        EXPECT_TRUE(LiesIn(*results[i].fileSystem, i * size, size));
        EXPECT_EQ(FindMissing(*results[i].fileSystem, list, false), cLines());
    }
}

TEST_F(ExFatScan, KnowsTheSectorsOfFolders)
{
    const std::vector<uint8_t> root(Sector(kRoot), Sector(kRoot + 1));
    EXPECT_TRUE(IsExFatDirSector(root, UINT32_MAX));
    EXPECT_FALSE(IsExFatDirSector(root, 1));
    std::vector<uint8_t> oneByte(kBlockSize);
    oneByte[0] = 5; // a deleted file that says nothing, which only the last entry may be
    EXPECT_FALSE(IsExFatDirSector(oneByte, UINT32_MAX));
    // Entries have 32 bytes, so 96 is the fourth, where the first file begins. It can't have 19
    // entries behind it: a name of 255 characters takes 17 at 15 characters each, and the stream
    // entry makes 18. A zero type ends a folder, so entries in use must not follow it.
    const std::pair<size_t, uint8_t> faults[] = {{0, 0},      {0, 0x84},   {96 + 1, 19},
                                                 {128, 0xC1}, {160, 0x41}, {96, 0}};
    // Starts from the intact sector each time, so every fault has to be enough by itself.
    for (const auto &[at, value] : faults) {
        std::vector<uint8_t> sector = root;
        sector[at] = value;
        EXPECT_FALSE(IsExFatDirSector(sector, UINT32_MAX)) << at;
    }
}

TEST_F(ExFatScan, BuildsTheSameOfASavedState)
{
    Delete(EntriesOf(u"/Many"));
    // The mounted pass has to come first, since the other one wipes the folder sectors for good.
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVRFSUniScanWorkerExFAT worker;
        Feed(worker, mounted);
        cMemIOTarget state;
        ASSERT_TRUE(worker.SaveState(state));
        // The state stands in for the folders that are lost since.
        for (uint64_t sector = kDataStart; mounted == eMounted::No && sector < CountSectors(); ++sector) {
            if (IsExFatDirSector({Sector(sector), kBlockSize}, UINT32_MAX))
                Wipe(sector, 1);
        }
        const cLines built = BuildAndList(worker);
        ASSERT_GT(built.size(), list.size());

        cVRFSUniScanWorkerExFAT later;
        // This worker was never fed, so what it builds rests on the state and, for the second
        // pass, on a disk without its folders.
        ASSERT_TRUE(later.Attach(*range, settings) && state.Seek(0) && later.LoadState(state));
        EXPECT_EQ(BuildAndList(later), built);
        ASSERT_TRUE(state.SetSize(state.GetSize() - 1) && state.Seek(0));
        EXPECT_FALSE(later.LoadState(state));
    }
}

} // namespace
} // namespace tessaro
