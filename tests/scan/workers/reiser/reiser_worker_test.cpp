/*
 * Runs the ReiserFS scan over disk images that are damaged in chosen places and checks which
 * files, starts and ratings still come out. A test lays one or more images on the disk, wipes or
 * patches sectors, scans, and compares the listing with the one kept for the image, which the
 * damage cannot change. The image has to be laid before it is damaged, and results are read after
 * the scan that made them. Two tests scan a device with failing sectors, and two feed bytes of a
 * node directly to the code that records nodes.
 */
#include "scan/workers/reiser/reiser_worker.h"

#include "fs/reiser/vreiser.h"
#include "scan/workers/common/volume_list_scan.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"

namespace tessaro {
namespace {

// Counted from the start of the volume: 128 sectors of 512 bytes are 64 KiB, where ReiserFS keeps
// its superblock.
constexpr uint64_t kSuperblockSector = 128;
constexpr uint64_t kVolumeSectors = 48 * 2048;
// The first sector behind the journal. With 8 sectors to a block the journal takes blocks 18 to
// 8210, which are 8192 blocks of log and one header.
constexpr uint64_t kJournalEnd = 8 * 8211;

class ReiserScan : public cVolumeListScanTest {
protected:
    ReiserScan() : cVolumeListScanTest(eFsType::ReiserFs) {}

    // Only the first name of a file is found in the sectors.
    static bool IsOfTwoNames(std::string_view path) { return path == "links/hard" || path == "a/b/c/deep"; }
    static testing::AssertionResult HoldsAll(cVFS &found, const char *image)
    {
        const auto ignores = [](std::string_view path) { return IsOfTwoNames(path); };
        return HoldsExactly(found, ListOfImage(image, eListed::LiveAndDeleted), {.ignores = ignores});
    }
    // Level 1 is a leaf, level 2 a node right above the leaves. The sectors ascend, so back() is
    // the last such node on the disk, and copies in the journal are found too. The steps of 8
    // sectors begin at the start of the disk, which fits volumes laid at 0 or 2048 but not at 63.
    std::vector<uint64_t> FindNodes(uint32_t level)
    {
        std::vector<uint64_t> sectors;
        for (uint64_t sector = 0; sector < CountSectors(); sector += 8) {
            if (reiser::cNode({Sector(sector), 4096}).GetLevel() == level)
                sectors.push_back(sector);
        }
        return sectors;
    }
};

TEST_F(ReiserScan, AMountedVolumeShowsItsLiveObjectsOnceAndItsDeletedFiles)
{
    Lay({"reiserfs"});
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    EXPECT_TRUE(HoldsExactly(found, ListOfImage("reiserfs", eListed::LiveAndDeleted),
                             {.isDeleted = IsDeletedIn(found)}));
    EXPECT_EQ(scan->GetResults()[0].rating, 0u);
}

TEST_F(ReiserScan, FindsAVolumeWithoutItsSuperblock)
{
    Lay({"reiserfs"}, 63);
    // The superblock stands at 63 + 128 = 191 here. The start at 63 also keeps the blocks of the
    // volume off the multiples of 8 sectors, so the scan may not count on that alignment.
    Wipe(63 + kSuperblockSector, 8);
    EXPECT_TRUE(HoldsAll(ScanOne(), "reiserfs"));
    const sScanResultEntry &result = scan->GetResults()[0];
    EXPECT_EQ(std::tuple(result.firstSector, result.sectorCount, result.blockSize, result.rating),
              std::tuple(63u, kVolumeSectors, 4096u, 2u));
}

TEST_F(ReiserScan, DeadFilesDoNotSpoilThoseThatTookTheirIds)
{
    Lay({"reiserfs-aged"}, 2048);
    EXPECT_EQ(FindMissing(ScanOne(), ListOfImage("reiserfs-aged")), cLines());

    // Also when the node above them has lost a leaf, which costs only the files in that one.
    Wipe(2048 + cImageVolume("reiserfs-aged").RecordOf(u"many/file-250") / 4096 * 8, 8);
    EXPECT_LE(FindMissing(ScanOne(), ListOfImage("reiserfs-aged")).size(), 5u);
}

TEST_F(ReiserScan, AFileHasItsOwnNameAndContentOrIsOverwritten)
{
    Lay({"reiserfs-churned"});
    const cLines list = ListOfImage("reiserfs-churned", eListed::LiveAndDeleted);
    for (const eMounted mounted : {eMounted::Yes, eMounted::No}) {
        cVirtualRFS &found = ScanOne(mounted);
        // The listing says "deleted" where this returns true. Here that means overwritten, so a
        // deleted file with intact content is listed as live.
        const auto isOverwritten = [&found](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kOverwritten) != 0;
        };
        size_t overwritten = 0, rescued = 0;
        for (const std::string &line : ListFileSystem(found, isOverwritten)) {
            if (line.starts_with("deleted\t")) {
                EXPECT_TRUE(line.starts_with("deleted\tfile\tmany/later-")) << line;
                ++overwritten;
            } else if (line.starts_with("live\tfile\tmany/") && !line.starts_with("live\tfile\tmany/file-")) {
                // A rescued file is deleted in the list of the image, so the "live" at the start,
                // four characters, is swapped for "deleted". The rest of the line has to match,
                // which ties the name to its own content.
                EXPECT_EQ(std::ranges::count(list, "deleted" + line.substr(4)), 1) << line;
                ++rescued;
            }
        }
        // Without these two the loop would also pass on an empty listing.
        EXPECT_GT(overwritten, 10u);
        EXPECT_GT(rescued, 10u);
    }
}

TEST_F(ReiserScan, FindsAVolumeThatBeginsBeforeTheRange)
{
    Lay({"reiserfs"});
    // The range begins behind the superblock at 128, so the start has to follow from the nodes. It
    // is told relative to the range, 203 sectors ahead of it.
    firstSector = 203;
    EXPECT_TRUE(HoldsAll(ScanOne(), "reiserfs"));
    EXPECT_EQ(scan->GetResults()[0].firstSector, -firstSector);
}

TEST_F(ReiserScan, VolumesSideBySideDoNotMix)
{
    // The first and the last are the same image, so their nodes are equal and the places alone
    // tell them apart.
    Lay({"reiserfs", "reiserfs-aged", "reiserfs"});
    const std::vector<sScanResultEntry> &results = Scan();
    ASSERT_EQ(results.size(), 3u);
    for (const sScanResultEntry &result : results) {
        EXPECT_EQ(result.firstSector % kVolumeSectors, 0u);
        EXPECT_TRUE(LiesIn(*result.fileSystem, result.firstSector, kVolumeSectors));
        EXPECT_TRUE(result.firstSector == kVolumeSectors || HoldsAll(*result.fileSystem, "reiserfs"));
    }
}

// The journal has more of the leaves then.
TEST_F(ReiserScan, FindsTheStartOfAVolumeThatHasLostMostLeavesOfItsTree)
{
    for (const char *image : {"reiserfs", "reiserfs-churned"}) {
        Lay({image}, 2048);
        // The counter moves for leaves behind the journal alone, since that side of the condition
        // is tested first. Of those the first three are wiped, the fourth stays, and so on.
        for (size_t i = 0; const uint64_t leaf : FindNodes(1)) {
            if (leaf >= 2048 + kJournalEnd && ++i % 4 != 0)
                Wipe(leaf, 8);
        }
        // A copy in the journal stands at another place than the block it copies. Taken at face
        // value, it would move the start or make a second volume.
        EXPECT_EQ(Scan().size(), 1u) << image;
        EXPECT_EQ(scan->GetResults()[0].firstSector, 2048u) << image;
    }
}

TEST_F(ReiserScan, WeakerEvidenceStillGivesTheStart)
{
    // Each node has lost its first leaf.
    Lay({"reiserfs"}, 2048);
    // A child is a block number within the volume: block 9000 is at sector 2048 + 8 * 9000 =
    // 74048.
    for (const uint64_t sector : FindNodes(2))
        Wipe(2048 + 8 * uint64_t{reiser::cNode({Sector(sector), 4096}).GetChild(0)}, 8);
    EXPECT_LE(FindMissing(ScanOne(), ListOfImage("reiserfs")).size(), 10u);
    EXPECT_EQ(scan->GetResults()[0].firstSector, 2048u);

    // One node is left, cut down to its first key.
    Lay({"reiserfs"}, 2048);
    const std::vector<uint64_t> nodes = FindNodes(2);
    uint8_t *const node = Sector(nodes.back());
    // A node has a head of 24 bytes, then its keys of 16 bytes, then its children of 8 bytes, one
    // more than there are keys. The first two children move to 24 + 16 = 40, right behind the
    // first key.
    std::copy_n(node + 24 + 16 * reiser::cNode({node, 4096}).GetCount(), 16, node + 40);
    // Writes the count 1 and the free space, low byte first. 24 + 16 + 2 * 8 = 56 bytes are in
    // use, so 4040 are free, stored as 0xC8 0x0F. The sizes have to add up to the block again, or
    // the node is not recognized.
    std::ranges::copy(std::array<uint8_t, 4>{1, 0, (4096 - 56) & 0xFF, (4096 - 56) >> 8}, node + 2);
    for (const uint64_t sector : std::span(nodes).first(nodes.size() - 1))
        Wipe(sector, 8);
    ScanOne();
    EXPECT_EQ(std::tuple(scan->GetResults()[0].firstSector, scan->GetResults()[0].rating),
              std::tuple(2048u, 3u));

    // Without any, the volume is taken to begin with the range.
    Wipe(nodes.back(), 8);
    firstSector = 2048;
    EXPECT_LE(FindMissing(ScanOne(), ListOfImage("reiserfs")).size(), 10u);
    EXPECT_EQ(scan->GetResults()[0].rating, 100u);
}

TEST_F(ReiserScan, ALostLeafOfAMountedVolumeGivesNoFileTheDataOfAnother)
{
    Lay({"reiserfs"});
    // Clears blocks 18 to 8210, the journal. Otherwise the leaves wiped below could still be read
    // from their copies there.
    Wipe(8 * 18, kJournalEnd - 8 * 18);
    const std::vector<uint64_t> leaves = FindNodes(1);
    for (size_t i = 20; i < leaves.size(); i += 5)
        Wipe(leaves[i], 8);
    const cLines list = ListOfImage("reiserfs", eListed::LiveAndDeleted);
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    size_t whole = 0;
    for (const std::string &line : ListFileSystem(found, IsDeletedIn(found))) {
        if (!line.starts_with("live\tfile") || line.find("does not") != line.npos)
            continue;
        // "live", "file" and their tabs take 10 characters, so the search begins at the path and
        // finds the tab behind it. The path is left out because a name may be lost with its leaf,
        // but what follows has to be that of a file in the image.
        const std::string facts = line.substr(line.find('\t', 10));
        EXPECT_TRUE(std::ranges::any_of(list, [&](const std::string &one) { return one.ends_with(facts); }))
            << line;
        ++whole;
    }
    EXPECT_GT(whole, 300u);
}

TEST_F(ReiserScan, BlockNumbersInABadSectorAreNoHoles)
{
    Lay({"reiserfs"});
    Wipe(8 * 18, kJournalEnd - 8 * 18);
    cImageVolume image("reiserfs");
    const uint64_t id = image.Find(u"holes/pieces").id;
    cFailingIO failing(disk->Clone());
    static_cast<cVReiser &>(*image).GetTree().Search(id, id, [&](const reiser::sItem &item, uint32_t block) {
        // The bad sector lies wholly inside an item of this size. With a location of 1024 it is
        // sector 4 of the block, bytes 2048 to 2559, while the item ends behind 3072.
        if (item.body.Size() > 2048)
            failing.Fails().badBlocks = {8 * int64_t{block} + item.location / 512 + 2};
        return true;
    });
    sPartRecord record(failing, 0, CountSectors());
    cUniRScan ofFailing(GetScanWorkers());
    ofFailing.EnableFSType(type);
    ofFailing.Run(record, settings, nullptr);
    const auto data = ofFailing.GetResults().at(0).fileSystem->OpenStoredObject(id);
    // A block number of zero stands for a hole in ReiserFS. If the bad sector passed for zeros,
    // the file would seem readable with holes in it.
    EXPECT_FALSE(data && data->ReadAll(1 << 24));
}

TEST_F(ReiserScan, BadSectorsInTheRootAndBelowItMakeNoFileDeleted)
{
    Lay({"reiserfs"});
    const int64_t root = 8 * int64_t{cByteView(Sector(kSuperblockSector), kBlockSize).U32(8)};
    const reiser::cNode node({Sector(static_cast<uint64_t>(root)), 4096});
    cFailingIO failing(disk->Clone());
    // The root loses its last 512 bytes, and its first child loses the sector with its head.
    failing.Fails().badBlocks = {root + 7, 8 * int64_t{node.GetChild(0)}};
    sPartRecord record(failing, 0, CountSectors());
    cUniRScan ofFailing(GetScanWorkers());
    ofFailing.EnableFSType(type);
    record.SetExtension(cVFSDetectManager().Detect(record));
    ofFailing.Run(record, settings, nullptr);
    cVirtualRFS &found = *ofFailing.GetResults().at(0).fileSystem;
    size_t live = 0;
    for (const std::string &line : ListFileSystem(found, IsDeletedIn(found)))
        live += line.starts_with("live\tfile");
    EXPECT_GT(live, 400u);
}

TEST_F(ReiserScan, KnowsNodesByTheirSizes)
{
    Lay({"reiserfs"});
    const uint64_t leaf = FindNodes(1).back(), node = FindNodes(2).back();
    const uint64_t firstChild = 24 + 16 * uint64_t{reiser::cNode({Sector(node), 4096}).GetCount()};
    // Each case writes one 16-bit value into a good node. The two that stay known write the level
    // that is there already, so they show that the node passes when unchanged. In a leaf the item
    // heads begin at 24, each with its location at 20 and its version at 22.
    const struct {
        const char *what;
        uint64_t sector, at;
        uint16_t value;
        bool isKnown;
    } kCases[] = {
        {"a leaf", leaf, 0, 1, true},
        {"no power of two", leaf, 4, 4097, false},
        {"an item at 0", leaf, 24 + 20, 0, false},
        {"an item behind the block", leaf, 24 + 20, 4095, false},
        {"a third version", leaf, 24 + 22, 2, false},
        {"a node", node, 0, 2, true},
        {"a higher node", node, 0, 3, false},
        {"a child in the bitmap", node, firstChild, 17, false},
        {"an empty child", node, firstChild + 4, 0, false},
    };
    cBitMap wasRead;
    wasRead.Create(16, true);
    for (const auto &[what, sector, at, value, isKnown] : kCases) {
        std::vector<uint8_t> bytes(Sector(sector), Sector(sector + 16));
        std::memcpy(&bytes[at], &value, 2);
        cVRFSUniScanWorkerReiserFS worker;
        worker.ScanSectors({bytes.data(), 100, 1, 15, wasRead});
        // The node is fed as sector 100. Two sectors from 99 on touch it, sector 99 alone does
        // not.
        EXPECT_EQ(worker.IsRangeClaimed(99, 2), isKnown) << what;
        EXPECT_FALSE(worker.IsRangeClaimed(99, 1));
    }
}

TEST_F(ReiserScan, SavesANodeWithOneKey)
{
    Lay({"reiserfs"});
    const uint64_t sector = FindNodes(2).back();
    std::vector<uint8_t> bytes(Sector(sector), Sector(sector + 16));
    const uint32_t count = reiser::cNode({bytes.data(), 4096}).GetCount();
    const std::vector<uint8_t> children(&bytes[24 + 16 * count], &bytes[24 + 16 * count] + 16);
    std::ranges::copy(children, &bytes[24 + 16]);
    // Level 2, one key, and the free space, which is 4096 - 24 - 16 - 16 = 4040.
    const uint16_t header[] = {2, 1, 4096 - 24 - 16 - 2 * 8};
    std::memcpy(bytes.data(), header, sizeof(header));

    cBitMap wasRead;
    wasRead.Create(16, true);
    reiser_scan::cFoundNodes found, loaded;
    found.Scan({bytes.data(), 100, 1, 15, wasRead});
    cMemIOTarget saved;
    cScanStateWriter out(saved);
    found.Save(out);
    ASSERT_TRUE(out.Finish() && saved.Seek(0));
    cScanStateReader in(saved);
    ASSERT_TRUE(loaded.Load(in));
    const reiser_scan::sNodeRec &node = loaded.GetNodes().at(100);
    EXPECT_EQ(node.blockSize, 4096u);
    EXPECT_EQ(node.keys, found.GetNodes().at(100).keys);
    EXPECT_EQ(node.children, (std::vector{cByteView(children).U32(0), cByteView(children).U32(8)}));
}

TEST_F(ReiserScan, FindsNothingInOtherVolumes)
{
    Lay({"jfs", "ntfs", "fat32", "samples"});
    EXPECT_TRUE(Scan().empty());
}

TEST_F(ReiserScan, GoesOnFromASavedState)
{
    Lay({"reiserfs"});
    ExpectStateToSurvive<cVRFSUniScanWorkerReiserFS>(eMounted::No);
    ExpectStateToSurvive<cVRFSUniScanWorkerReiserFS>(eMounted::Yes);
}

} // namespace
} // namespace tessaro
