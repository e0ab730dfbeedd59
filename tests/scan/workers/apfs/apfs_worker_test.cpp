/*
 * Runs the worker that looks for APFS containers over disk images and compares the file systems it
 * builds with lists of what the images hold. A test damages or rearranges the disk in io, then
 * ScanOne attaches a new worker, feeds it the sectors and builds the results. If the container
 * still mounts, the worker can take it over first, and the scan then leaves out what that step
 * reports. The file systems belong to results, so a reference to one should not be used after the
 * next Build.
 */
#include "fs/apfs/apfs_disk.h"
#include "io/streams/mem_io_target.h"
#include "scan/core/scan_reader.h"
#include "scan/store/scan_state.h"
#include "scan/workers/apfs/apfs_worker.h"

#include <numeric>
#include <random>

namespace tessaro {
namespace {

using namespace apfs;
using cLines = std::vector<std::string>;
// Yes lets the worker take over the mounted container before the scan, and No leaves it with the
// bare sectors. Most tests expect much the same from both.
enum class eMounted { No, Yes };

class ApfsScan : public testing::Test, public cApfsDisk {
protected:
    struct cPerson : cProgressNotifyTarget {
        bool ReportPercent(double) override { return goesOn; }
        bool goesOn = true;
    };

    // A new worker each time, so nothing is left over from an earlier scan. It has to come after
    // LayOut, which replaces io and changes the number of sectors that the record is made from.
    void Attach()
    {
        worker.emplace();
        record = sPartRecord(*io, 0, static_cast<uint64_t>(io->GetBlockCount()));
        ASSERT_TRUE(worker->Attach(record, settings));
    }
    void Feed(eMounted mounted)
    {
        Attach();
        // Mapping goes first because the space it returns is what the scan plan leaves out. An
        // empty holder leaves out nothing.
        Read(record, mounted == eMounted::Yes ? worker->MapIntactVolume(Mount(), person).value()
                                              : sFreeSpaceHolder());
    }
    void Read(sPartRecord &source, sFreeSpaceHolder space)
    {
        cScanReader reader(source, cScanPlan(source.GetBlockCount(), std::move(space)));
        while (const auto window = reader.ReadWindow()) {
            for (const cScanChunk &chunk : window->chunks)
                worker->ScanSectors(chunk);
        }
    }
    // Tests that save the state or build again from the same worker afterwards pass Keep.
    std::vector<sScanResultEntry> &Build(eImported imported = eImported::HandOver)
    {
        worker->BuildResults(nullptr, person, imported);
        return results = worker->CollectResults();
    }
    cVirtualRFS &BuildOne(eImported imported = eImported::HandOver)
    {
        EXPECT_EQ(Build(imported).size(), 1u);
        // With no result at() throws and ends the test, where an index would read past the end.
        return *results.at(0).fileSystem;
    }
    cVirtualRFS &ScanOne(eMounted mounted)
    {
        Feed(mounted);
        return BuildOne();
    }

    // Each line begins with the state of the object, so the prefix "live" or "deleted" selects by
    // state, and an empty one keeps everything. Objects with a lost flag are handed to the listing
    // as not live.
    static cLines List(cVirtualRFS &found, std::string_view state = "")
    {
        cLines lines = ListFileSystem(found, [&](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kAnyLost) != 0;
        });
        std::erase_if(lines, [&](const std::string &line) { return !line.starts_with(state); });
        return Sorted(lines);
    }
    static cLines Sorted(cLines lines)
    {
        std::ranges::sort(lines);
        return lines;
    }
    // Answers wanted lines that were not found and says nothing of surplus ones. set_difference
    // needs both sides sorted: wanted is sorted here, and found has to be, as List returns it.
    static cLines Missing(const cLines &wanted, const cLines &found)
    {
        cLines missing;
        std::ranges::set_difference(Sorted(wanted), found, std::back_inserter(missing));
        return missing;
    }

    void ZeroAll(uint32_t type)
    {
        for (const uint64_t block : Find(type))
            Zero(block);
    }
    // Moves the leaf with the inode of that object. The former one stays behind, and a node that names it.
    // Answers where the inode was.
    uint64_t MoveLeafOf(std::u16string_view path)
    {
        const uint64_t inode = InodeOf(path);
        // The last two blocks of the used part take the moved leaf and the stale node, so what
        // they held is gone.
        const uint64_t moved = kUsed / kBlock - 1;
        const uint64_t staleNode = moved - 1;
        std::ranges::copy(Block(inode / kBlock), Block(moved).begin());
        const uint64_t tree = Mount().GetVolumes().at(0).objectMapTree;
        // The node is copied before the loop below changes it, so the copy goes on naming the
        // former leaf.
        std::ranges::copy(Block(tree), Block(staleNode).begin());
        // Offset 8 of an APFS object holds its id, which for a node of an object map is its own
        // block number. Without this the copy would not pass for a node at its new place.
        Set(staleNode * kBlock + 8, staleNode);
        const cNode map = cNode::From(Block(tree)).value();
        for (uint32_t i = 0; i < map.GetCount(); ++i) {
            if (map.GetRecord(i)->value.U64(8) == inode / kBlock)
                Set(tree * kBlock + map.GetRecord(i)->valueOffset + 8, moved);
        }
        return inode;
    }
    // Makes the disk that many copies of the container's used part, each behind a gap.
    void LayOut(uint64_t gapSectors, int copies = 1)
    {
        // Only the first kUsed bytes are kept. A snapshot tree behind them would be cut off, so
        // the reference to it is cleared beforehand.
        for (const uint64_t volume : Find(kVolumeType)) {
            if (cVolumeSuperblock(Block(volume)).GetSnapshotTree() >= kUsed / kBlock) // it is an empty one
                Set(volume * kBlock + 152, uint64_t{0});
        }
        const std::span<uint8_t> used = io->Span().first(kUsed);
        std::vector<uint8_t> bytes;
        for (int i = 0; i < copies; ++i) {
            // Copy number i begins after i + 1 gaps and i used parts: LayOut(63) puts one at
            // sector 63, and LayOut(0, 2) the second at byte kUsed. The bytes are gathered first,
            // because used points into the io that is replaced at the end.
            bytes.resize(bytes.size() + gapSectors * kBlockSize);
            bytes.insert(bytes.end(), used.begin(), used.end());
        }
        io = std::make_unique<cMemoryIO>(std::move(bytes));
    }
    // The saved state with one key. It ends with no sets of keys and no snapshots.
    void LoadKey(uint64_t start, const sUuid &volume, cByteView key)
    {
        cMemIOTarget state;
        // The two empty counts at the end take 2 + 4 bytes, so writing begins 6 bytes before the
        // end. This holds only while the worker has neither keys nor snapshots.
        ASSERT_TRUE(worker->SaveState(state) && state.Seek(state.GetSize() - 6));
        cScanStateWriter out(state);
        out.Number(1, 2);
        out.Number(start, 8);
        out.Number(2, 2);
        out.Number(1, 8);
        out.Bytes(volume.Bytes());
        out.Bytes(key);
        // The last number written is the empty count of snapshots again. The state must be
        // finished and rewound before it can be loaded.
        out.Number(1, 4);
        out.Number(0, 4);
        ASSERT_TRUE(out.Finish() && state.Seek(0) && worker->LoadState(state));
    }

    static constexpr size_t kUsed = size_t{27}
                                    << 20; // of the images; free-space maps and an empty tree follow
    const cLines live = Sorted(ListOfImage("apfs"));
    // Stays in the order of the image, with the folder of the volume in front, since one test
    // skips that first line. The live list is sorted because it is compared with List directly.
    const cLines all = ListOfImage("apfs", eListed::LiveAndDeleted);
    sScanSettings settings;
    cPerson person;
    std::optional<cVRFSUniScanWorkerAPFS> worker;
    std::vector<sScanResultEntry> results;
};

TEST_F(ApfsScan, TakesOverAMountedContainerAndAddsWhatWasDeleted)
{
    LayOut(0);
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    // What is live must match exactly. Deleted objects are only checked for being there, as a scan
    // may find more of them than the list has.
    EXPECT_EQ(List(found, "live"), live);
    EXPECT_EQ(Missing(all, List(found)), cLines());
    EXPECT_EQ(results[0].rating, 0u);

    // A block has 8 sectors. The leaf belongs to the live tree, so its sectors were not scanned
    // and are not claimed, while the start of the container is.
    const uint64_t leaf = *Leaves()[5].block;
    EXPECT_FALSE(worker->IsRangeClaimed(leaf * 8, 8)); // it was left out of the scan
    EXPECT_TRUE(worker->IsRangeClaimed(0, 1));
}

TEST_F(ApfsScan, FindsAContainerByWhateverIsLeftOfIt)
{
    const auto expectFound = [this](uint32_t rating) {
        // The scan needs the shifted disk, but the next step erases by the block numbers of the
        // unshifted one, so that is put aside and restored.
        const std::unique_ptr<cBaseIO> container = io->Clone();
        LayOut(63);
        cVirtualRFS &found = ScanOne(eMounted::No);
        EXPECT_EQ(std::pair(results[0].firstSector, results[0].rating), std::pair(uint64_t{63}, rating));
        const cLines lines = List(found);
        io = std::make_unique<cMemoryIO>(dynamic_cast<cMemoryIO &>(*container));
        return lines;
    };
    LayOut(0);
    // Each step removes more: the superblock in block 0, then all container superblocks, then
    // those of the volume. The rating rises from 1 to 3 as less is left to go by.
    Zero(0);
    const cLines whole = expectFound(1);
    EXPECT_EQ(Missing(all, whole), cLines());
    ZeroAll(kContainerType);
    EXPECT_EQ(expectFound(2), whole);

    // Nothing tells any more what the volume was called, or which leaves are the live ones.
    ZeroAll(kVolumeType);
    cLines nameless(all.begin() + 1, all.end());
    for (std::string &line : nameless)
        line.replace(line.find("Data"), 4, "$Folder00000001").replace(0, line.find('\t'), "deleted");
    // A deleted file keeps only one of its names.
    std::erase_if(nameless, [](const std::string &line) { return line.find("/second name") != line.npos; });
    EXPECT_EQ(Missing(nameless, expectFound(3)), cLines());
}

TEST_F(ApfsScan, FindsDeletedFilesInLeavesWithoutATree)
{
    LayOut(0);
    // Only the newest superblock of the volume is left. The leaves of former states are still on
    // the disk, but no superblock leads to them through a tree.
    const uint64_t newest = Mount().GetVolumes().at(0).position / kBlock;
    for (const uint64_t block : Find(kVolumeType)) {
        if (block != newest)
            Zero(block);
    }
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_EQ(List(found, "live"), live);
        EXPECT_EQ(Missing(all, List(found)), cLines());
    }
}

TEST_F(ApfsScan, GivesALeafThatNoObjectMapNamesToTheOnlyVolume)
{
    LayOut(0);
    // Only the present state of the volume still has superblocks and object maps.
    const cVAPFS::sVolEntry volume = Mount().GetVolumes().at(0);
    // Transaction ids grow, so the container superblock with the highest one describes the present
    // state.
    const uint64_t checkpoint = std::ranges::max(
        Find(kContainerType), {}, [this](uint64_t block) { return cObject(Block(block)).GetXid(); });
    const uint64_t map = cContainerSuperblock(Block(checkpoint)).GetObjectMap();
    std::set<uint64_t> present{volume.position / kBlock};
    // Walks both object maps, that of the volume and that of the container, and notes their nodes.
    // The head start of two trees in one list saves a second loop.
    for (std::vector<uint64_t> ahead{volume.objectMapTree, cObjectMapHead(Block(map)).GetTree()};
         !ahead.empty();) {
        const cNode node = cNode::From(Block(ahead.back())).value();
        present.insert(ahead.back());
        ahead.pop_back();
        // Records of inner nodes hold the blocks of further nodes. Those of leaves name mapped
        // objects and must not be followed here.
        for (uint32_t i = 0; !node.IsLeaf() && i < node.GetCount(); ++i)
            ahead.push_back(node.GetRecord(i)->value.U64(0));
    }
    const std::pair<uint32_t, uint32_t> kinds[] = {
        {kVolumeType, 0}, {kRootNodeType, kObjectMapType}, {kNodeType, kObjectMapType}};
    for (const auto &[type, subtype] : kinds) {
        for (const uint64_t block : Find(type, subtype)) {
            if (!present.contains(block))
                Zero(block);
        }
    }
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_EQ(List(found, "live"), live);
        EXPECT_EQ(Missing(all, List(found)), cLines());
    }

    // A container behind this one has its own.
    LayOut(0, 2);
    Feed(eMounted::No);
    ASSERT_EQ(Build().size(), 2u);
    // The second container is a full copy, so each must get its own stray leaves and neither may
    // come out short.
    for (const sScanResultEntry &result : results)
        EXPECT_EQ(Missing(all, List(*result.fileSystem)), cLines());
    // Back to a single container, as LayOut takes the first kUsed bytes of the disk.
    LayOut(0);

    // A second volume may have written them as well.
    const uint64_t second = kUsed / kBlock - 1;
    // The second superblock gets a root tree that cannot be found and a UUID of its own. With two
    // volumes to choose from, the stray leaves go to neither, and no deleted object is listed.
    std::ranges::copy(Block(volume.position / kBlock), Block(second).begin());
    Set(second * kBlock + 136, UINT64_MAX);
    Set(second * kBlock + 240, sUuid{UINT64_MAX, UINT64_MAX});
    EXPECT_EQ(List(ScanOne(eMounted::Yes), "deleted"), cLines());
}

TEST_F(ApfsScan, KeepsAFormerContentBesideTheLiveFile)
{
    LayOut(0);
    const uint64_t number = Mount().FindObjectByPath(u"/Data/forked", 0)->id & kNumberMask;
    const uint64_t formerInode = MoveLeafOf(u"/Data/forked");
    // This changes the extents of the live tree to the block before the two that MoveLeafOf has
    // taken. The former leaf keeps the old place of the data.
    ForEachRecord(eRecord::Extent, [&](const sRecord &extent, uint64_t position) {
        if (NumberOf(KeyOf(extent)) == number)
            Set(position + 8, kUsed / kBlock - 3);
    });

    cVirtualRFS &found = ScanOne(eMounted::Yes);
    const auto read = [&](uint64_t id) { return found.OpenStoredObject(id)->ReadAll(100).value(); };
    const uint64_t id = MakeObjectId(1, number);
    // The former content is an object of its own, with 2^32 added to the id of the live file, and
    // has the same path.
    const uint64_t formerId = id + (uint64_t{1} << 32);
    // The live file now reads 23 zeros, and the former one still reads its text and has both
    // streams.
    EXPECT_EQ(read(id), std::vector<uint8_t>(23));
    EXPECT_EQ(found.GetObjectPath(found.GetObjectById(formerId).value()), u"/Data/forked");
    EXPECT_TRUE(cByteView(read(formerId)).StartsWith("forked|000000|"));
    EXPECT_EQ(found.GetStreams(*found.GetObjectById(formerId)).size(), 2u);

    constexpr uint8_t kUnknownField = 0x7F;
    // Without a name in the former inode, the name has to come from elsewhere, and the path must
    // not change.
    Set(formerInode + 96, kUnknownField); // in place of the name
    cVirtualRFS &nameless = ScanOne(eMounted::Yes);
    EXPECT_EQ(nameless.GetObjectPath(nameless.GetObjectById(formerId).value()), u"/Data/forked");
}

TEST_F(ApfsScan, LeavesFilesInAFolderWhoseNumberAFileHasByNow)
{
    LayOut(0);
    MoveLeafOf(u"/Data/docs");
    // InodeOf is asked again because the leaf has moved. The mode 0x81ED is octal 100755, a
    // regular file, while the leaf left behind still describes a folder.
    Set(InodeOf(u"/Data/docs") + 80, uint16_t{0x81ED});
    cLines inside = live;
    std::erase_if(inside, [](const std::string &line) { return line.find("\tData/docs/") == line.npos; });
    // Makes sure that the list is not empty, or the comparison below would pass without having
    // checked a thing.
    EXPECT_GT(inside.size(), 2u);
    EXPECT_EQ(Missing(inside, List(ScanOne(eMounted::No), "live")), cLines());
}

TEST_F(ApfsScan, KeepsTwoLikeContainersApart)
{
    LayOut(0);
    ZeroAll(kContainerType);
    // Searched while there is one container. Adding kUsed to these positions then reaches the same
    // superblocks in the second copy.
    const std::vector<uint64_t> superblocks = Find(kVolumeType);
    LayOut(0, 2);
    const auto expectBoth = [this] {
        Feed(eMounted::No);
        ASSERT_EQ(Build().size(), 2u);
        for (const sScanResultEntry &result : results)
            EXPECT_EQ(List(*result.fileSystem, "live"), live);
    };
    expectBoth(); // one is a copy of the other, with the same UUID
    // Now the second volume has another UUID. The two must be told apart with equal and with
    // different ones.
    for (const uint64_t block : superblocks)
        Set(kUsed + block * kBlock + 240, uint64_t{1});
    expectBoth();
}

TEST_F(ApfsScan, KeepsTheLeavesOfAFormerContainerOutOfTheNewVolume)
{
    LayOut(0);
    // A copy is needed, as the image that replaces io frees the bytes.
    const std::vector<uint8_t> former(io->Span().begin(), io->Span().end());
    const std::vector<uint64_t> nodes = Find(kRootNodeType, kObjectMapType);
    const std::vector<uint64_t> leaves = Find(kNodeType, kFileTreeType);
    // All that the new container does not use is left of the former one, which had lived much longer.
    io = OpenImage("apfs-snapshots");
    // Taken from the new container before anything is added, so that leaves of the former one go
    // only into blocks that it does not use.
    const sFreeSpaceHolder space = Mount().CreateFreeSpaceInfo(nullptr, {}).value();
    LayOut(0);
    const auto leave = [&](uint64_t from, uint64_t to) {
        std::copy_n(&former[from * kBlock], kBlock, Block(to).begin());
        // Offset 16 is the transaction id. 100000 makes the remains look newer than the container
        // that lives here, so age alone would prefer the wrong ones.
        Set(to * kBlock + 16, uint64_t{100000});
    };
    for (const uint64_t block : leaves) {
        if (!space.used.TestBit(block))
            leave(block, block);
    }
    // The nodes go to the end of the used part, counting down, and each is given its new block
    // number as its id.
    for (uint64_t spare = kUsed / kBlock; const uint64_t block : nodes) {
        leave(block, --spare);
        Set(spare * kBlock + 8, spare);
    }

    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cLines lines = List(ScanOne(mounted), "deleted\tfile");
        // The former files may be listed, but in folders without a known name. More than 20 of
        // them show that the remains were read at all, and nothing but the new container's own
        // deleted files may be left over.
        EXPECT_GT(
            std::erase_if(lines, [](const std::string &line) { return line.find("\t$Folder") != line.npos; }),
            20u);
        std::erase_if(lines, [](const std::string &line) { return line.find("/brief") != line.npos; });
        EXPECT_EQ(lines, cLines());
    }
}

TEST_F(ApfsScan, FlagsDeletedFilesWhoseBlocksAreUsedAgain)
{
    LayOut(0);
    const uint64_t number = Mount().FindObjectByPath(u"/Data/forked", 0)->id & kNumberMask;
    const auto get = [this](std::u16string_view path) {
        return results.at(0).fileSystem->FindObjectByPath(path, 0).value();
    };
    cVirtualRFS &before = ScanOne(eMounted::Yes);
    // Where the deleted file has its data, taken before the live file is pointed at that same
    // block below.
    const int64_t place = before.OpenObject(get(u"/Data/old/file07"))->MapToDevice(0);
    ForEachRecord(eRecord::Extent, [&](const sRecord &extent, uint64_t position) {
        if (NumberOf(KeyOf(extent)) == number)
            Set(position + 8, static_cast<uint64_t>(place) / kBlock);
    });

    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        // The block of file07 belongs to a live file by now, so its content can no longer be
        // relied on. The two below lost nothing and are merely deleted.
        EXPECT_NE(found.GetObjectFlags(get(u"/Data/old/file07")) & vrfs_flag::kOverwritten, 0);
        // The second shares its blocks with its clone, which lives.
        for (const std::u16string_view path : {u"/Data/old/file08", u"/Data/parted"})
            EXPECT_EQ(found.GetObjectFlags(get(path)) & vrfs_flag::kAnyDeleted, vrfs_flag::kDeleted);
    }
}

TEST_F(ApfsScan, ReadsAFileUpToAnExtentThatIsLost)
{
    LayOut(0);
    const uint64_t number = Mount().FindObjectByPath(u"/Data/pieces-a", 0)->id & kNumberMask;
    uint64_t last = 0;
    ForEachRecord(eRecord::Extent, [&](const sRecord &extent, uint64_t position) {
        if (NumberOf(KeyOf(extent)) == number)
            last = position;
    });
    const uint64_t size = Mount().FindObjectByPath(u"/Data/pieces-a", 0)->size;
    Set(last + 8, UINT64_MAX / 2); // a block that no disk has
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        const cFSObject file = found.FindObjectByPath(u"/Data/pieces-a", 0).value();
        // The size is that of the inode and stays whole. Reading must stop at the lost extent,
        // with some bytes but not all, and may not fill the rest.
        EXPECT_EQ(file.size, size);
        std::vector<uint8_t> buffer(size);
        const size_t read = found.OpenObject(file)->ReadAt(0, buffer);
        EXPECT_GT(read, 0u);
        EXPECT_LT(read, size);
    }
}

TEST_F(ApfsScan, CallsNoFileDeletedWhereTheListOfVolumesIsLost)
{
    // Erases the tree of each container superblock's object map, which leads to the volumes. Heads
    // that do not pass the test are skipped, as their tree field could point anywhere.
    for (const uint64_t superblock : Find(kContainerType)) {
        const cObjectMapHead map(Block(cContainerSuperblock(Block(superblock)).GetObjectMap()));
        if (map.HasPhysicalTrees())
            Zero(map.GetTree());
    }
    // Not finding a volume in a list that is gone proves nothing, so its files must stay live.
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_EQ(Missing(live, List(ScanOne(mounted), "live")), cLines());
}

TEST_F(ApfsScan, TellsInWhichFolderAFileLostItsInode)
{
    const uint64_t inode = InodeOf(u"/Data/pieces-a");
    // Clears just the sector with the inode, not the whole leaf. The folder still has an entry for
    // the file, and must note that what it names was not found.
    std::ranges::fill(io->Span().subspan(inode - inode % kBlockSize, kBlockSize), uint8_t{0});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        const uint64_t folder = found.FindObjectByPath(u"/Data", 0).value().id;
        EXPECT_TRUE(found.GetStore().FindObject(folder)->HasLostEntries());
    }
}

TEST_F(ApfsScan, KeepsEmptyFolders)
{
    LayOut(0);
    // A file becomes a folder.
    Set(InodeOf(u"/Data/empty") + 80, uint16_t{0x41ED});
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_EQ(Missing({"live\tfolder\tData/empty\t\t\t"}, List(found)), cLines());
        // APFS keeps this folder beside the root for itself. It must not appear just because empty
        // folders are now listed.
        EXPECT_FALSE(found.FindObjectByPath(u"/Data/private-dir", 0));
    }
}

TEST_F(ApfsScan, FindsDataOnTheSecondHalfOfAFusionDrive)
{
    LayOut(0);
    const std::unique_ptr<cBaseIO> both = MakeFusionDrive(u"/Data/forked");
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        // The record spans both halves, so it is built here instead of by Attach, which knows only
        // io.
        sPartRecord whole(*both, 0, static_cast<uint64_t>(both->GetBlockCount()));
        cVAPFS files;
        ASSERT_TRUE(worker.emplace().Attach(whole, settings) && files.Mount(whole));
        Read(whole,
             mounted == eMounted::Yes ? worker->MapIntactVolume(files, person).value() : sFreeSpaceHolder());
        EXPECT_EQ(List(BuildOne(), "live"), live);
        // The file systems read through the record of this round, so they have to go before it
        // does.
        results.clear();
    }
    // One half alone still lists the file, since the names are there, but its data lies on the
    // other half and it must not open.
    cVirtualRFS &half = ScanOne(eMounted::No);
    EXPECT_FALSE(half.OpenObject(half.FindObjectByPath(u"/Data/forked", 0).value()));
}

TEST_F(ApfsScan, ListsACompressedFileThatDoesNotOpen)
{
    LayOut(0);
    FlagAsCompressed(u"/Data/compressed.txt");
    cVirtualRFS &found = ScanOne(eMounted::No);
    const cFSObject file = found.FindObjectByPath(u"/Data/compressed.txt", 0).value();
    // The size is known and is shown, but opening is refused, so nobody gets packed bytes as the
    // content.
    EXPECT_EQ(file.size, 23893u);
    EXPECT_FALSE(found.OpenObject(file));
}

TEST_F(ApfsScan, PutsEachSnapshotIntoAFolderOfItsOwn)
{
    io = OpenImage("apfs-snapshots");
    LayOut(0);
    const auto count = [](cVirtualRFS &found, std::string_view text) {
        return std::ranges::count_if(List(found, "live"),
                                     [&](const std::string &line) { return line.find(text) != line.npos; });
    };
    EXPECT_EQ(List(ScanOne(eMounted::Yes), "live"), Sorted(ListFileSystem(Mount())));
    cVirtualRFS &found = ScanOne(eMounted::No);
    EXPECT_EQ(count(found, "folder\t.Snapshots/Data.20"), 61);
    // The file is in all 61 snapshots and in the live volume, which makes 62. The other file is
    // found once.
    EXPECT_EQ(count(found, "/kept\t5000"), 62);
    EXPECT_EQ(count(found, "/brief\t6000"), 1);

    // Takes effect with the next Attach, which hands the settings to a new worker.
    settings.readsSnapshots = false;
    EXPECT_EQ(count(ScanOne(eMounted::Yes), ".Snapshots"), 0);
}

TEST_F(ApfsScan, ReadsAnEncryptedVolumeOnlyWithItsKey)
{
    std::vector<uint8_t> key(32);
    std::iota(key.begin(), key.end(), uint8_t{1});
    LayOut(0);
    // Read while the volume is still plain; the key is filed under this UUID later.
    const sUuid volume = Mount().GetVolumes().at(0).uuid;
    EncryptVolume(key);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        // Mounting needs the container at the start of the disk. The bare scan finds it 2048
        // sectors further on, and the key has to be stored with that same start.
        const uint64_t start = mounted == eMounted::Yes ? 0 : 2048;
        LayOut(start);
        Feed(mounted);
        cVirtualRFS &locked = BuildOne(eImported::Keep);
        EXPECT_EQ(locked.GetObjectById(1)->attributes, fs_attribute::kEncrypted);
        // Without a key the volume appears as an encrypted folder with nothing in it that could be
        // read.
        EXPECT_EQ(List(locked), (cLines{"live\tdamaged\t\t\t\t", "live\tfolder\tData\t\t\t"}));

        LoadKey(start, volume, key);
        cMemIOTarget state;
        // The state with the key is saved once more and loaded into a new worker, so the key must
        // survive both ways.
        ASSERT_TRUE(worker->SaveState(state) && state.Seek(0));
        Attach();
        ASSERT_TRUE(worker->LoadState(state));
        cVirtualRFS &found = BuildOne();
        EXPECT_EQ(List(found, "live"), live);
        EXPECT_EQ(found.GetStore().FindObject(kVolumeKeysId)->GetSize(), 72u);
    }
}

TEST_F(ApfsScan, DoesNotTrustATreeFromBeforeTheVolumeWasEncrypted)
{
    LayOut(0);
    const cVAPFS::sVolEntry volume = Mount().GetVolumes().at(0);
    Set(volume.position + 264, uint64_t{8});
    for (const uint64_t block : Find(kRootNodeType, kFileTreeType)) {
        // Only the root node of the present transaction is encrypted. Older ones stay readable and
        // would lead to a plain but outdated tree, whose files may be listed but must not open.
        if (cObject(Block(block)).GetXid() == volume.xid)
            Encrypt(block, block, std::vector<uint8_t>(32, 7));
    }
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        EXPECT_FALSE(found.OpenObject(found.FindObjectByPath(u"/Data/forked", 0).value()));
    }
}

TEST_F(ApfsScan, GivesEachVolumeAFolderOfItsOwn)
{
    LayOut(0);
    const cVAPFS::sVolEntry volume = Mount().GetVolumes().at(0);
    const uint64_t second = kUsed / kBlock - 1;
    std::ranges::copy(Block(volume.position / kBlock), Block(second).begin());
    Set(second * kBlock + 240, sUuid{UINT64_MAX, UINT64_MAX});
    // Changes the first letter of the name, so "Data" is listed as "Bata". Both superblocks share
    // one tree, so the ids of their files can differ only by volume.
    Set(second * kBlock + 704, 'B');
    // The container's object map lists it in place of the first, whose index it has.
    const uint64_t map = cContainerSuperblock(Block(0)).GetObjectMap();
    const uint64_t tree = cObjectMapHead(Block(map)).GetTree();
    // The address follows 8 bytes into the value of the record. Once it is changed, the container
    // knows the second volume, and the first is found by its superblock alone.
    Set(tree * kBlock + cNode::From(Block(tree))->GetRecord(0)->valueOffset + 8, second);

    cVirtualRFS &found = ScanOne(eMounted::No);
    EXPECT_NE(found.FindObjectByPath(u"/Data/forked", 0).value().id,
              found.FindObjectByPath(u"/Bata/forked", 0).value().id);
}

TEST_F(ApfsScan, BuildsTheSameFromItsSavedState)
{
    for (const auto &[image, mounted] :
         {std::pair("apfs", eMounted::Yes), {"apfs-snapshots", eMounted::No}}) {
        io = OpenImage(image);
        LayOut(0);
        Feed(mounted);
        cMemIOTarget state;
        ASSERT_TRUE(worker->SaveState(state));
        // Keep leaves the worker with what it took over, so that the second build can be compared
        // with the first.
        const cLines expected = List(BuildOne(eImported::Keep));
        EXPECT_EQ(List(BuildOne()), expected);

        Attach();
        ASSERT_TRUE(state.Seek(0) && worker->LoadState(state));
        EXPECT_EQ(List(BuildOne()), expected);
        // A state that is one byte short must be refused as a whole.
        EXPECT_TRUE(state.SetSize(state.GetSize() - 1) && state.Seek(0));
        EXPECT_FALSE(worker->LoadState(state));
    }
}

TEST_F(ApfsScan, StopsWhenItIsAskedTo)
{
    LayOut(0);
    // The scan is done before the person says stop, so it is building that has to give up, with no
    // half-finished result.
    Feed(eMounted::No);
    person.goesOn = false;
    EXPECT_TRUE(Build().empty());
    EXPECT_FALSE(worker->MapIntactVolume(Mount(), person));
}

TEST_F(ApfsScan, FindsNothingInOtherData)
{
    std::vector<uint8_t> noise(kUsed);
    // The generator has its default seed, so each run sees the same noise and a failure can be
    // repeated.
    std::ranges::generate(
        noise, [random = std::minstd_rand()]() mutable { return static_cast<uint8_t>(random() >> 8); });
    std::unique_ptr<cMemoryIO> disks[] = {std::make_unique<cMemoryIO>(noise), OpenImage("ntfs")};
    for (std::unique_ptr<cMemoryIO> &disk : disks) {
        io = std::move(disk);
        Feed(eMounted::No);
        // Not one sector may be claimed on the whole disk, as a claim on noise or on another file
        // system would be a false find.
        EXPECT_FALSE(worker->IsRangeClaimed(0, UINT64_MAX));
        EXPECT_TRUE(Build().empty());
    }
}

} // namespace
} // namespace tessaro
