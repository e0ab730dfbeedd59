/*
 * Runs the XFS scan over images of several versions of the format, after damage or with bytes
 * patched in, and checks names, sizes, flags and the place of the volume. Opening an image gives
 * two things: the disk that is scanned and changed, and an untouched copy that stays mounted.
 * Tests ask the copy where an inode or its data lies, write there on the disk, scan and compare.
 * An image therefore has to be opened before anything is patched, and the positions stay right
 * however much the disk is harmed.
 */
#include "scan/workers/xfs/xfs_worker.h"

#include "fs/xfs/vxfs.h"
#include "fs/xfs/xfs_image.h"
#include "scan/workers/fat/family_scan.h"

#include <random>

namespace tessaro {
namespace {

// In bytes. The groups of a volume of 50 MiB begin at 0, 17 and 34 MiB, so the last one has 16
// MiB.
constexpr uint64_t kGroup = 17 << 20;
constexpr uint64_t kVolume = 50 << 20;

class XfsScan : public cFamilyScanTest {
protected:
    XfsScan() : cFamilyScanTest(eFsType::Xfs) {}

    void Open(const std::string &name)
    {
        cFamilyScanTest::Open(image = name);
        intact = OpenImage(name);
        whole = sPartRecord(*intact, 0, CountSectors());
        ASSERT_TRUE(volume.Mount(whole));
    }
    // These two tell of the volume as it was.
    cFSObject ObjectOf(std::u16string_view path) { return volume.FindObjectByPath(path, 0).value(); }
    uint64_t InodeOf(std::u16string_view path)
    {
        return static_cast<uint64_t>(volume.GetObjectRecordOffset(ObjectOf(path)));
    }
    uint64_t StartOf(std::u16string_view path)
    {
        return static_cast<uint64_t>(volume.OpenObject(ObjectOf(path))->MapToDevice(0));
    }
    // Turns a byte position into the block number that extents hold. An inode number is its block
    // number times the inodes per block, plus an index: with blocks of 4096 and inodes of 512
    // bytes, inode 1050 is in block 1050 / 8 = 131. Dividing the position by the block size would
    // not do, since the group stands in the upper bits of the number.
    uint64_t BlockOf(uint64_t position)
    {
        return volume.GetSuperblock().geometry.InodeAt(position).value() /
               (volume.GetBlockSize() / volume.GetSuperblock().geometry.inodeSize);
    }
    // Changes the disk that is scanned, not the mounted copy. The bytes have to fit before its
    // end.
    void Put(uint64_t at, std::string_view bytes)
    {
        std::ranges::copy(bytes, disk->Span().subspan(at).begin());
    }
    // Writes records about one inode under the UUID of the volume. They go to the start of the log
    // each time, so a second call replaces what the first one wrote.
    void PutIntoLog(uint64_t date, uint64_t inode, uint64_t generation, uint64_t size,
                    const std::string &extents)
    {
        const sXfsSuperblock &superblock = volume.GetSuperblock();
        Put(static_cast<uint64_t>(*superblock.geometry.PositionOfBlocks(superblock.logStart)),
            XfsLogRecords(cByteView(superblock.uuid).Text(), date, inode, generation, size, extents));
    }
    // Takes a byte position, not the number of a sector.
    void WipeSector(uint64_t at) { Put(at, std::string(kBlockSize, '\0')); }

    // Takes bytes, while the results count sectors. If no volume begins there, the index equals
    // the size and at() throws, which fails the test.
    const sScanResultEntry &ScanResultAt(uint64_t start)
    {
        const std::vector<sScanResultEntry> &results = Scan();
        const auto found = std::ranges::find(results, start / kBlockSize, &sScanResultEntry::firstSector);
        return results.at(static_cast<size_t>(found - results.begin()));
    }

    static cIsDeleted IsDeletedIn(cVirtualRFS &found)
    {
        return [&found](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kDeleted) != 0;
        };
    }
    // Without the files that show metadata, and without folders.
    static cLines List(cVirtualRFS &found, std::string_view state = "")
    {
        cLines lines = ListFileSystem(found, IsDeletedIn(found));
        for (std::string &line : lines) { // the number of a group is made up
            // Cuts "/$Group7/name" down to "/name", so that lists with different numbers compare
            // equal.
            if (const size_t group = line.find("/$Group"); group != line.npos)
                line.erase(group, line.find('/', group + 1) - group);
        }
        return Select(lines, state);
    }
    // The state is a prefix of the line, so "live" works as well as "deleted" with the kind behind
    // it, and the empty default keeps both states. Sorting lets two lists be compared as a whole.
    static cLines Select(cLines lines, std::string_view state)
    {
        std::erase_if(lines, [&](const std::string &line) {
            return !line.starts_with(state) || line.find("\tfolder\t") != line.npos ||
                   line.find("\t$Superblocks\t") != line.npos || line.find("\t$Inodes\t") != line.npos;
        });
        std::ranges::sort(lines);
        return lines;
    }
    using cFamilyScanTest::Select;
    cLines ListLive()
    {
        cLines list = Select(ListOfImage(image), "live");
        std::erase_if(list, [this](const std::string &line) { return IsUnreadAttribute(image, line); });
        return list;
    }
    // The line of the image's list for a path.
    std::string LineOf(const std::string &path)
    {
        // The path has to be in the list. The tabs on both sides keep it from matching a part of a
        // longer path.
        const cLines list = ListOfImage(image, eListed::LiveAndDeleted);
        return *std::ranges::find_if(
            list, [&](const std::string &line) { return line.find("\t" + path + "\t") != line.npos; });
    }

    std::string image;
    // The record is made on this device and the volume is mounted from the record. Members are
    // destroyed from the last to the first, so the device has to be declared before the other two.
    std::unique_ptr<cMemoryIO> intact;
    sPartRecord whole;
    cVXFS volume;
};

class XfsScanOf : public XfsScan, public testing::WithParamInterface<const char *> {
    void SetUp() override { Open(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(All, XfsScanOf, kXfsImages);

TEST_P(XfsScanOf, FindsTheSameWithAndWithoutTheFirstSuperblock)
{
    const cLines imported = List(ScanOne(eMounted::Yes));
    EXPECT_EQ(scan->GetResults()[0].rating, 0u);
    EXPECT_EQ(Select(imported, "live"), ListLive());

    WipeSector(0);
    // The whole list is compared, so the deleted files have to be the same too, though no mounted
    // volume tells now which files are live.
    EXPECT_EQ(List(ScanOne()), imported);
    const sScanResultEntry &result = scan->GetResults()[0];
    EXPECT_EQ(std::tuple(result.firstSector, result.sectorCount, result.blockSize, result.rating),
              std::tuple(0u, CountSectors(), volume.GetBlockSize(), 2u));
}

TEST_P(XfsScanOf, BringsBackDeletedFilesAndNothingOfTheImageInOne)
{
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    const cLines deleted = List(found, "deleted");
    cLines wanted = Select(ListOfImage(image, eListed::LiveAndDeleted), "deleted\tfile");
    std::erase_if(wanted, [](const std::string &line) { return line.find("\t0\t") != line.npos; });
    for (const std::string &line : wanted) {
        // The last 75 characters hold the time and the data. They identify a file even where its
        // name or folder was lost, and it has to come back exactly once.
        const std::string_view timeAndData = std::string_view(line).substr(line.size() - 75);
        EXPECT_EQ(std::ranges::count_if(deleted,
                                        [&](const std::string &has) { return has.ends_with(timeAndData); }),
                  1)
            << line;
        // The root is in short form, where few names survive: that of the deleted folder may not.
        if (line.find("\tgone/") == line.npos && line.find("\timage.bin") == line.npos) {
            EXPECT_EQ(std::ranges::count(deleted, line), 1) << line;
        }
    }
    EXPECT_EQ(std::ranges::count(deleted, LineOf("block/deleted link")), 1);
    // Before version 5 nothing tells the block of a link from that of a file.
    EXPECT_EQ(std::ranges::count(deleted, LineOf("block/deleted long link")), !image.starts_with("xfs-v4"));
    // The files within image.bin have "inner" in their lines. Their inodes lie in the data of a
    // file and must not be offered as files of this volume.
    for (const std::string &line : deleted)
        EXPECT_EQ(line.find("inner"), line.npos) << line;
    EXPECT_LE(std::ranges::count_if(deleted,
                                    [](const std::string &line) { return line.find("file#") != line.npos; }),
              1);
}

TEST_P(XfsScanOf, GoesOnFromASavedState)
{
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVRFSUniScanWorkerXFS worker;
        Feed(worker, mounted);
        cMemIOTarget saved;
        ASSERT_TRUE(worker.SaveState(saved));
        cLines before = BuildAndList(worker, eImported::Keep);
        // Building a result must not use up what the worker has found, so a second build has to
        // give the same list.
        EXPECT_EQ(BuildAndList(worker), before);

        cVRFSUniScanWorkerXFS later;
        ASSERT_TRUE(later.Attach(*range, settings) && saved.Seek(0) && later.LoadState(saved));
        cLines after = BuildAndList(later);
        for (cLines *lines : {&before, &after}) // the blocks of links are not saved
            std::erase_if(
                *lines, [](const std::string &line) { return line.find("deleted long link") != line.npos; });
        EXPECT_EQ(after, before);

        ASSERT_TRUE(saved.SetSize(saved.GetSize() - 1) && saved.Seek(0));
        EXPECT_FALSE(later.LoadState(saved));
    }
}

// As other programs write it, which know nothing of the notes behind.
TEST_F(XfsScan, GoesOnFromASavedStateWithoutNotes)
{
    Open("xfs-v4");
    cVRFSUniScanWorkerXFS worker, later;
    Feed(worker, eMounted::No);
    cMemIOTarget saved;
    ASSERT_TRUE(worker.SaveState(saved) && saved.Seek(0));
    std::vector<uint8_t> state(saved.GetSize());
    ASSERT_TRUE(saved.ReadExact(state) && later.Attach(*range, settings));
    // The state begins with a count of 4 bytes, followed by 58 bytes for each volume found. With
    // two volumes this looks at byte 4 + 116 = 120.
    EXPECT_EQ(state[4 + 58 * cByteView(state).U32(0)], 0); // no imported volume behind those that were found

    // The state may end with the mark of the notes once that is an inode as any other. The same bytes in the
    // notes do not make a state that loads.
    const std::string mark = std::string(8, '\xFF') + '\0';
    for (bool isLoaded = false; !isLoaded;) {
        // Each pass cuts the state behind the last mark and spoils the first byte of that mark, so
        // the next search has to settle on an earlier one. The loop ends when a state loads, and
        // if the marks run out the assertion stops the test.
        const size_t at = cByteView(state).Text().rfind(mark);
        ASSERT_NE(at, std::string::npos);
        state.resize(at + mark.size());
        state[at] = 0;
        cMemIOTarget plain;
        isLoaded = plain.WriteExact(state) && plain.Seek(0) && later.LoadState(plain);
    }
    EXPECT_EQ(Select(BuildAndList(later), "live\tfile"), Select(BuildAndList(worker), "live\tfile"));
}

TEST_F(XfsScan, PlacesTheVolumeByAnyCopyOfItsSuperblock)
{
    // The last group is shorter; a copy without its AGF cannot tell where it stands.
    for (const uint64_t wiped : {kGroup, kGroup + 512, 2 * kGroup}) {
        // The cases are the superblock of the second group, its AGF in the sector behind, and the
        // superblock of the third group. The first superblock is gone in all of them.
        Open("xfs");
        WipeSector(0);
        WipeSector(wiped);
        // Offset 56 of a superblock holds the inode number of the root. The copies are left
        // without one, except where the second group loses its AGF: that copy says 128 and still
        // must not pass for the start of the volume.
        Put(kGroup + 56, BigEndian(wiped == kGroup + 512 ? 128 : kXfsNone, 8));
        Put(2 * kGroup + 56, BigEndian(kXfsNone, 8));
        EXPECT_EQ(List(ScanOne(), "live"), ListLive()) << wiped;
    }
}

TEST_F(XfsScan, KeepsTwoCopiesOfAVolumeApart)
{
    Open("xfs-v4");
    disk = cMemoryIO::MakeSparse(2 * kVolume);
    // Both have the same UUID and inode numbers, so the places alone tell them apart.
    for (const uint64_t start : {uint64_t{0}, kVolume})
        std::ranges::copy(intact->Span(), disk->Span().subspan(start).begin());
    std::vector<sScanResultEntry> &results = Scan();
    ASSERT_EQ(results.size(), 2u);
    for (const sScanResultEntry &result : results) {
        EXPECT_EQ(List(*result.fileSystem, "live"), ListLive());
        EXPECT_TRUE(LiesIn(*result.fileSystem, result.firstSector, result.sectorCount));
    }
}

TEST_F(XfsScan, FindsACopyWithoutItsFirstSuperblockAndAVolumeThatWasMoved)
{
    for (const uint64_t start : {kVolume, uint64_t{1} << 20}) {
        Open("xfs");
        disk = cMemoryIO::MakeSparse(2 * kVolume);
        // The copy is written second and wins where the two overlap. At 50 MiB they lie side by
        // side. At 1 MiB it leaves just the first MiB of the original, like a volume that was
        // moved.
        for (const uint64_t at : {uint64_t{0}, start})
            Put(at, cByteView(intact->Span()).Text());
        // This is the first superblock of the copy at 50 MiB. In the one that starts at 1 MiB, the
        // sector lies 49 MiB into the volume.
        WipeSector(kVolume);
        const sScanResultEntry &result = ScanResultAt(start);
        EXPECT_EQ(List(*result.fileSystem, "live"), ListLive());
    }
}

// The inodes of version 4 do not tell to which volume they belong.
TEST_F(XfsScan, GivesAnEarlierVolumeNothingOfTheOneWrittenOverIt)
{
    constexpr uint64_t kStart = 32768;
    Open("xfs-v4");
    disk = cMemoryIO::MakeSparse(kStart + kVolume);
    // Of the earlier volume the first 16 KiB are left, with another UUID, which stands at 32.
    Put(0, cByteView(intact->Span()).Sub(0, 16384).Text());
    Put(32, "another");
    Put(kStart, cByteView(intact->Span()).Text());
    EXPECT_EQ(List(*ScanResultAt(kStart).fileSystem, "live"), ListLive());
    // Reporting no volume at 0 is right as well. Then the first result is not the earlier volume,
    // and there is nothing to check.
    const sScanResultEntry &earlier = scan->GetResults().front();
    for (const std::string &line : earlier.firstSector == 0 ? List(*earlier.fileSystem) : cLines())
        EXPECT_EQ(line.find("\t15"), line.npos) << line; // the times of the later one's files begin so
}

TEST_F(XfsScan, OffersNothingOfAFragmentedImageWhoseInodeIsGone)
{
    Open("xfs");
    const std::unique_ptr<cMemoryIO> inner = OpenImage("xfs-v4");
    const cLines before = List(ScanOne());
    // The beginning of another image and that of its second group go to 13 and 15 MiB. They lie 17
    // MiB apart in that image but 2 MiB here, so no single start fits both.
    Put(kGroup - (4 << 20), cByteView(inner->Span()).Sub(0, 1 << 20).Text());
    Put(kGroup - (2 << 20), cByteView(inner->Span()).Sub(kGroup, 1 << 20).Text());
    const cLines after = List(ScanOne());
    EXPECT_EQ(Select(after, "live"), ListLive());
    // The pieces may cover data of deleted files, so the list may get shorter but not longer.
    EXPECT_LE(after.size(), before.size());
}

TEST_F(XfsScan, OffersNothingOfAnImageWithAPartitionTable)
{
    Open("xfs");
    // The search begins behind the volume's own superblock. The next one found has to belong to an
    // image in a file, so the check rules out the copies at multiples of 17 MiB.
    const auto start = static_cast<uint64_t>(cByteView(disk->Span()).Text().find("XFSB", 4096));
    ASSERT_NE(start % kGroup, 0u);
    const std::string head(cByteView(disk->Span()).Sub(start, 380 << 10).Text());
    // 510 zeros, the boot signature and 3584 more zeros make 4096 bytes. The inner volume follows
    // them and no longer begins where the file does.
    Put(start, std::string(510, '\0') + "\x55\xAA" + std::string(3584, '\0') + head);
    for (const std::string &line : List(ScanOne()))
        EXPECT_EQ(line.find("inner"), line.npos) << line;
}

TEST_F(XfsScan, GivesADeletedFileNoNameOfAnEarlierFileWithItsInode)
{
    Open("xfs");
    cVirtualRFS &before = ScanOne();
    const uint64_t contested = Find(before, u"/block/a file 3").GetId();
    const uint64_t later = Find(before, u"/block/a file 9").GetId();
    // An entry holds the inode number, then the length of the name, here 8 in octal. The lower 4
    // bytes of the number stand right before the length, and after this two names claim the inode
    // of file 3.
    Put(cByteView(disk->Span()).Text().find("\10a file 6", StartOf(u"/block")) - 4, BigEndian(contested, 4));
    const auto inode = static_cast<uint64_t>(*volume.GetSuperblock().geometry.PositionOfInode(later));
    // File 9 now looks as if its inode was changed after the name was deleted. Another file may
    // have had the inode since, so the old name proves nothing.
    Put(inode + 48, BigEndian(cByteView(disk->Span()).U64Be(inode + 48) + 60'000'000'000, 8));

    cVirtualRFS &found = ScanOne();
    for (const char16_t *path : {u"/block/a file 3", u"/block/a file 6", u"/block/a file 9"})
        EXPECT_FALSE(found.FindObjectByPath(path, kNoObject));
    // The files lose their names, but file 3 keeps its folder and file 9 can still be opened.
    EXPECT_EQ(found.GetStore().FindObject(contested)->parent, ObjectOf(u"/block").id);
    EXPECT_TRUE(found.OpenStoredObject(later));
}

TEST_F(XfsScan, GivesADeletedFileNoNameThatItsContentContradicts)
{
    for (const std::string name : {"file.pdf", "file.jpg"}) {
        Open("xfs");
        settings.rawMode = eRawMode::Off;
        const int64_t start = Find(ScanOne(), u"/block/a file 3").GetFirstRunStart();
        Put(static_cast<uint64_t>(start), "%PDF-1.4\n%\xE2\xE3\xCF\xD3\n");
        // Both names have 8 characters like the old one, so the length before the name stays true.
        Put(cByteView(disk->Span()).Text().find("\10a file 3", StartOf(u"/block")) + 1, name);
        settings.rawMode = eRawMode::Detect;
        const cLines lines = ListFileSystem(ScanOne());
        EXPECT_EQ(std::ranges::any_of(lines, [&](auto &line) { return line.find(name) != line.npos; }),
                  name == "file.pdf");
    }
}

TEST_F(XfsScan, FollowsTheTreeThatADeletedInodeKept)
{
    for (const bool isCalledTree :
         {true, false}) { // Linux calls the fork of any freed inode a list of extents
        Open("xfs");
        const cFSObject tree = ObjectOf(u"/tree");
        const uint64_t inode = InodeOf(u"/tree");
        Put(inode + 2, BigEndian(0, 2));  // mode
        Put(inode + 16, BigEndian(0, 4)); // links
        Put(inode + 56, BigEndian(0, 8)); // size
        if (!isCalledTree) {
            // Byte 5 is the format of the data fork: 2 is a list of extents, 3 a tree. In this
            // case the tree has to be recognized in spite of the 2.
            Put(inode + 5, BigEndian(2, 1));
            Put(inode + 82, BigEndian(0, 1)); // where the attributes began
        }
        const auto found = ScanOne().OpenStoredObject(tree.id);
        ASSERT_TRUE(found) << isCalledTree;
        // The size in the inode is 0, so it has to follow from the extents, in whole blocks: a
        // file of 10000 bytes comes out with 12288. The surplus is cut off before the data is
        // compared.
        EXPECT_EQ(found->GetSize(), (tree.size + 4095) / 4096 * 4096);
        std::vector<uint8_t> data = found->ReadAll(1 << 26).value();
        data.resize(tree.size);
        EXPECT_EQ(data, volume.OpenObject(tree)->ReadAll(1 << 26));
    }
}

TEST_F(XfsScan, KeepsEmptyFolders)
{
    Open("xfs");
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_TRUE(ScanOne(mounted).FindObjectByPath(u"/empty folder", kNoObject));
}

TEST_F(XfsScan, DoesNotReadWhatLiesBeforeTheRangeAsZeros)
{
    Open("xfs");
    const uint64_t inode = InodeOf(u"/big-b/big-b file 000x");
    ASSERT_GT(inode, kGroup);
    // The inode lies in the second group, where the range will begin, but its extent now points to
    // block 20 of the first group. That data is out of reach, so the file must not open.
    Put(inode + 176, XfsExtent(0, 20, 1));
    firstSector = kGroup / kBlockSize;
    cVirtualRFS &found = ScanOne();
    EXPECT_EQ(scan->GetResults()[0].firstSector, 0 - firstSector);
    EXPECT_FALSE(found.OpenStoredObject(ObjectOf(u"/big-b/big-b file 000x").id));
    const auto other = ObjectOf(u"/big-b/big-b file 004....x");
    EXPECT_EQ(found.OpenStoredObject(other.id)->ReadAll(4096).value(),
              volume.OpenObject(other)->ReadAll(4096));
}

TEST_F(XfsScan, NamesTheFilesOfAFolderThatLostItsInode)
{
    Open("xfs");
    // The names come from the blocks of the folder, which are still there. Without the inode
    // nothing shows that the folder is live, so its files count as deleted.
    WipeSector(InodeOf(u"/big-b"));
    cVirtualRFS &found = ScanOne();
    for (const char16_t *path : {u"/big-b/big-b file 000x", u"/big-b/big-b file 199.x"})
        EXPECT_EQ(FlagsOf(found, path), vrfs_flag::kDeleted);
}

TEST_F(XfsScan, TakesAnInodeOfTheTableForLiveThoughNoFolderListsIt)
{
    Open("xfs-v4");
    // In version 4 the short list of entries begins at 100 in the inode, with their number. At 0
    // the folder looks empty, while the inodes of its files are still in use.
    Put(InodeOf(u"/small") + 100, std::string(1, '\0'));
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_EQ(found.GetStore().FindObject(ObjectOf(u"/small/one").id)->flags & vrfs_flag::kDeleted, 0);
    EXPECT_EQ(Find(found, u"/$Superblocks").GetSize(), 3 * 20480u);
    EXPECT_NE(Find(found, u"/$Inodes").flags & vrfs_flag::kSystem, 0);
}

TEST_F(XfsScan, LeavesOutWhatTheMountedVolumeUses)
{
    Open("xfs");
    Select(eMounted::Yes);
    cVRFSUniScanWorkerXFS worker;
    ASSERT_TRUE(worker.Attach(*range, settings));
    const sFreeSpaceHolder space = worker.MapIntactVolume(*range->Find<cVFS>(), person).value();
    const sFreeSpaceHolder truth = volume.CreateFreeSpaceInfo(nullptr, {}).value();
    // The map may miss a used block but must not mark a free one as used, or deleted files there
    // would not be searched for.
    for (uint64_t block = 0; block < volume.GetBlockCount(); ++block)
        ASSERT_LE(space.used.TestBit(block), truth.used.TestBit(block)) << block;
    const sXfsExtent reserved = UnpackXfsBmbtRecord(cByteView(disk->Span()).Sub(InodeOf(u"/reserved") + 176));
    for (const uint64_t block : {InodeOf(u"/holes") / 4096, StartOf(u"/tree") / 4096,
                                 StartOf(u"/block") / 4096, reserved.startBlock})
        EXPECT_TRUE(space.used.TestBit(block)) << block;
    // Blocks of a folder are claimed as metadata, the content of a file is not.
    EXPECT_TRUE(worker.IsRangeClaimed(StartOf(u"/block") / kBlockSize, 1));
    EXPECT_FALSE(worker.IsRangeClaimed(StartOf(u"/tree") / kBlockSize, 8));
}

TEST_F(XfsScan, TellsWhichFilesCannotBeTrusted)
{
    Open("xfs");
    const int64_t deleted = Find(ScanOne(eMounted::Yes), u"/block/a file 3").GetFirstRunStart();
    // A live file now holds the block of deleted file 3. File 6 keeps its own and stays merely
    // deleted.
    Put(InodeOf(u"/linked") + 176, XfsExtent(0, BlockOf(static_cast<uint64_t>(deleted)), 1));
    Put(InodeOf(u"/holes") + 90, BigEndian(1, 2));             // real-time
    Put(InodeOf(u"/one hole") + 56, BigEndian(1ull << 40, 8)); // larger than the disk
    // BMA3 marks a block of an extent tree. Without it /tree keeps its size but can no longer be
    // opened.
    WipeSector(cByteView(disk->Span()).Text().find("BMA3"));
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_EQ(FlagsOf(found, u"/block/a file 3"), kDeletedAndOverwritten);
        EXPECT_EQ(FlagsOf(found, u"/block/a file 6"), vrfs_flag::kDeleted);
        EXPECT_EQ(Find(found, u"/one hole").GetSize(), 1ull << 40);
        EXPECT_NE(Find(found, u"/.hidden").flags & vrfs_flag::kHidden, 0);
        for (const char16_t *path : {u"/holes", u"/tree"}) {
            EXPECT_EQ(Find(found, path).GetSize(), ObjectOf(path).size);
            EXPECT_FALSE(found.OpenStoredObject(ObjectOf(path).id));
        }
    }
}

// Two deleted files in one place.
class XfsScanOfOnePlace : public XfsScan {
protected:
    void Open(const std::string &name)
    {
        XfsScan::Open(name);
        cVirtualRFS &before = ScanOne(eMounted::Yes);
        const auto inodeOf = [&](std::u16string_view path) {
            const uint64_t number = before.FindObjectByPath(path, before.GetRootId()).value().id;
            return static_cast<uint64_t>(*volume.GetSuperblock().geometry.PositionOfInode(number));
        };
        first = inodeOf(u"/block/a file 3");
        last = inodeOf(u"/block/a file 6");
        // The extents follow the core of the inode, which takes 176 bytes in version 5 and 100
        // before. The sector size is enough to tell apart the two images that these tests open.
        extents = volume.GetSuperblock().sectorSize == 512 ? 176 : 100;
        Put(first + extents, Get(last + extents, 16));
        Put(first + 92, "new"); // its generation, or the log would know better
    }
    std::string Get(uint64_t at, uint64_t length)
    {
        return std::string(cByteView(disk->Span()).Sub(at, length).Text());
    }
    // Whether the first and the last of them are said to be overwritten.
    std::pair<bool, bool> Flags()
    {
        // Scans anew, so the answer is for the disk as it has been patched up to this call.
        cVirtualRFS &found = ScanOne(eMounted::Yes);
        return {FlagsOf(found, u"/block/a file 3") == kDeletedAndOverwritten,
                FlagsOf(found, u"/block/a file 6") == kDeletedAndOverwritten};
    }

    uint64_t first = 0, last = 0; // the places of their inodes
    uint64_t extents = 0;         // in an inode
};

TEST_F(XfsScanOfOnePlace, GivesItToTheFileThatWasDeletedLastEvenWithinASecond)
{
    // By time, where one second tells nothing. By the log, where one write deletes only copies that share
    // blocks.
    for (const auto &[name, order, isDoubted] : {std::tuple("xfs-v4", 48, true), {"xfs", 112, false}}) {
        Open(name);
        const uint64_t date = cByteView(disk->Span()).U64Be(last + order);
        // Offset 48 is the change time, 112 the place of the last change in the log. Equal times
        // leave both files in doubt, while equal places mean a single write and clear both.
        Put(first + order, BigEndian(date, 8));
        EXPECT_EQ(Flags(), std::pair(isDoubted, isDoubted));
        // One more is enough to show that the last file was deleted later. The block was its own
        // then, and the first file is the overwritten one.
        Put(last + order, BigEndian(date + 1, 8));
        EXPECT_EQ(Flags(), std::pair(true, false));
    }
}

TEST_F(XfsScanOfOnePlace, TakesItFromAFileOfAFormerVolume)
{
    Open("xfs");
    // The UUID in an inode is at 160, so the first file now belongs to another volume.
    Put(first + 160, "another");
    // Each volume has a log of its own. The places in them tell nothing, even if they are the same.
    for (const uint64_t place : {uint64_t{9} << 32, cByteView(disk->Span()).U64Be(last + 112)}) {
        Put(first + 112, BigEndian(place, 8));
        EXPECT_EQ(Flags(), std::pair(true, false));
    }
    // The formatting has blanked the end.
    Put(first + extents, XfsExtent(0, BlockOf(kVolume - 4096), 1));
    EXPECT_EQ(Flags(), std::pair(true, false));
    // A block 132 KiB before the end lies outside the blanked part. The two files no longer share
    // a block, so neither counts as overwritten.
    Put(first + extents, XfsExtent(0, BlockOf(kVolume - (132 << 10)), 1));
    EXPECT_EQ(Flags(), std::pair(false, false));
}

// `cp` gives a copy the blocks of its original.
TEST_F(XfsScanOfOnePlace, LeavesItToTheOriginalOfACopyThatWasNotChangedSince)
{
    Open("xfs");
    const uint64_t copy = InodeOf(u"/linked");
    const uint64_t flags = cByteView(disk->Span()).U64Be(copy + 120);
    // A live file gets the same block. The value 2 in its flags at 120 says that it shares blocks,
    // and 48 is its change time. It spares the deleted files if it shares and has an early time,
    // otherwise it has taken the block from them.
    Put(copy + extents, Get(last + extents, 16));
    for (const auto &[shared, changed, isOverwritten] : {std::tuple(2, uint64_t{1} << 32, false),
                                                         {0, uint64_t{1} << 32, true},
                                                         {2, uint64_t{1} << 62, true}}) {
        Put(copy + 120, BigEndian(flags | static_cast<uint64_t>(shared), 8));
        Put(copy + 48, BigEndian(changed, 8));
        EXPECT_EQ(Flags(), std::pair(isOverwritten, isOverwritten)) << shared << " " << changed;
    }
}

TEST_F(XfsScanOfOnePlace, KnowsFromTheLogWhoHadItLater)
{
    Open("xfs");
    const uint64_t date = cByteView(disk->Span()).U64Be(last + 112);
    // The first file is now older than the last and is overwritten in each case. The log decides
    // about the last one: an inode that held the block one place later took it, one place earlier
    // did not, and one of size 0 does not count.
    Put(first + 112, BigEndian(date - 2, 8));
    for (const auto &[later, size, isOverwritten] :
         {std::tuple(1, 4096, true), {-1, 4096, false}, {1, 0, false}}) {
        PutIntoLog(date + later, 12345, 1, size, Get(last + extents, 16));
        EXPECT_EQ(Flags(), std::pair(true, isOverwritten)) << later << " " << size;
    }
}

TEST_F(XfsScanOfOnePlace, TakesItFromAFileWhereAFolderStands)
{
    Open("xfs");
    const uint64_t place = kVolume - (132 << 10);
    // Two blocks, of which the second lies at the place where the block of a folder is put next.
    Put(first + extents, XfsExtent(0, BlockOf(place - 4096), 2));
    EXPECT_EQ(Flags(), std::pair(false, false));
    Put(place, Get(StartOf(u"/block"), 4096));
    EXPECT_EQ(Flags(), std::pair(false, false)); // it is the content of a file
    // At 8 such a block tells the sector it was written to. The bare copy names its old place and
    // passes for content, but with the right sector it is a folder that took the block.
    Put(place + 8, BigEndian(place / kBlockSize, 8));
    EXPECT_EQ(Flags(), std::pair(true, false));
}

TEST_F(XfsScan, TakesSizeAndExtentsOfADeletedFileFromTheLog)
{
    Open("xfs");
    const uint64_t number = Find(ScanOne(eMounted::Yes), u"/block/a file 3").GetId();
    const auto inode = static_cast<uint64_t>(*volume.GetSuperblock().geometry.PositionOfInode(number));
    // The second extent record is at 176 + 16 = 192. It must not become part of the file.
    Put(inode + 192, XfsExtent(1, BlockOf(StartOf(u"/tree")), 1)); // left by an earlier file
    EXPECT_EQ(std::ranges::count(List(ScanOne(eMounted::Yes), "deleted"), LineOf("block/a file 3")), 1);

    const cByteView bytes = cByteView(disk->Span()).Sub(inode, 512);
    const std::string extent(bytes.Sub(176, 16).Text());
    for (const uint64_t size : {1000, 100'000}) { // the latter ends in a hole
        // This is the inode as it was before the deletion: one place earlier in the log and one
        // generation lower, since freeing an inode raises its generation.
        PutIntoLog(bytes.U64Be(112) - 1, number, bytes.U32Be(92) - 1, size, extent);
        EXPECT_EQ(Find(ScanOne(eMounted::Yes), u"/block/a file 3").GetSize(), size);
    }
    // Clears four extent records of 16 bytes, so the file has to come from the log alone. The size
    // is that of the last turn of the loop.
    Put(inode + 176, std::string(64, '\0')); // it was not written before the file was deleted
    EXPECT_EQ(Find(ScanOne(eMounted::Yes), u"/block/a file 3").GetSize(), 100'000u);
}

TEST_F(XfsScan, ShowsAQuotaFileAsTheSystemsOwn)
{
    Open("xfs");
    // Offset 160 of the superblock names the inode of the user quota. The file gets a plain mode
    // without permissions and loses its folder, so its name has to come from this field.
    Put(160, BigEndian(ObjectOf(u"/small/one").id, 8));
    Put(InodeOf(u"/small/one") + 2, BigEndian(0x8000, 2));
    WipeSector(InodeOf(u"/small"));
    EXPECT_NE(Find(ScanOne(), u"/$UserQuota").flags & vrfs_flag::kSystem, 0);
}

TEST_F(XfsScan, ReadsOldFormsOfFolders)
{
    Open("xfs-v4-1k");
    const uint64_t root = volume.GetRootId();
    // Both folders get an entry "old" in an old layout that points to an existing file. The sizes
    // checked below are those of the two files and show that the right inode was read.
    Put(InodeOf(u"/small") + 100, XfsPaddedShortform(root, ObjectOf(u"/small/one").id));
    Put(StartOf(u"/block"), XfsVersion1Leaf(ObjectOf(u"/block").id, root, ObjectOf(u"/block/a file 1").id));
    cVirtualRFS &found = ScanOne();
    EXPECT_EQ(Find(found, u"/small/old").GetSize(), 8192u);
    EXPECT_EQ(Find(found, u"/block/old").GetSize(), 100u);
}

TEST(XfsFindings, SalvagesAnEntryWithTheUpperHalfOfItsFolder)
{
    for (const uint64_t folder : {uint64_t{0xC000'0080}, uint64_t{0x1'8002'0080}}) {
        // The owner fills the last 8 of the 44 bytes, so it stands at 40, and the header ends at
        // 64.
        std::string block = "XDD3" + BigEndian(folder, 44) + std::string(16, '\0');
        // A deleted entry begins with 0xFFFF and its length, 512 - 64 = 448, written over the
        // upper half of its inode number. Of 0x1'8002'0081 just 0x80020081 is left, and the 1 has
        // to come from the folder.
        block += BigEndian(0xFFFF0000 + 512 - 64, 4) + BigEndian(folder + 1, 4) + "\4lost";
        block.resize(510);
        // An unused range repeats its start, 64, in its last two bytes. They end at 512, and the
        // filling behind them must not count as part of the block.
        block += BigEndian(64, 2) + std::string(4096, 'x');
        xfs_scan::cFindings found;
        ASSERT_TRUE(found.RecordDirBlock(block, 8));
        xfs_scan::sDirBlockRec record = found.dirBlocks->at(8);
        EXPECT_EQ(record.blockSize, 512u);
        const sXfsDirEntry entry = xfs_scan::UnpackEntry(record.salvaged);
        EXPECT_EQ(std::pair(entry.inode, entry.name), std::pair(folder + 1, std::string_view("lost")));
    }
}

TEST_F(XfsScan, FindsNothingInOtherBytes)
{
    std::vector<uint8_t> bytes(1 << 22);
    std::ranges::generate(bytes,
                          [random = std::mt19937()]() mutable { return static_cast<uint8_t>(random()); });
    // Each sector begins with a mark that XFS uses, so the random bytes behind it have to give it
    // away. The last two are heads of inodes: a file of version 3 and a folder of version 2.
    const std::string_view kMagics[] = {"XFSB", "XDB3",           "XD2D",          "BMAP",
                                        "XSLM", "IN\x81\xA4\3\2", "IN\x41\xA4\2\1"};
    for (size_t sector = 0; sector < bytes.size() / kBlockSize; ++sector)
        std::ranges::copy(kMagics[sector % std::size(kMagics)], &bytes[sector * kBlockSize]);
    disk = std::make_unique<cMemoryIO>(bytes);
    EXPECT_TRUE(Scan().empty());

    disk = OpenImage("ntfs");
    cVRFSUniScanWorkerXFS worker;
    Feed(worker, eMounted::No);
    cMemIOTarget saved;
    ASSERT_TRUE(worker.SaveState(saved));
    // These 29 bytes are the fixed parts of a state, so nothing in the NTFS volume was recorded.
    EXPECT_EQ(saved.GetSize(), 4 + 1 + 8 + 4 * 4u);
}

} // namespace
} // namespace tessaro
