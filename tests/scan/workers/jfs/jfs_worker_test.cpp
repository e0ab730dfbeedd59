/*
 * Puts JFS images into a range of sectors, changes or wipes chosen bytes, scans, and compares what
 * was found with the list made from the same image. Lay comes first, since Sector and Wipe work on
 * what it placed, and edits come before the scan that is to see them. Two tests differ: one hands
 * single inodes straight to a worker, the other takes a worker through a saved state.
 */
#include "scan/workers/jfs/jfs_worker.h"

#include "fs/jfs/jfs_pages.h"
#include "scan/workers/common/volume_list_scan.h"

namespace tessaro {
namespace {

constexpr uint64_t kVolumeSectors = 24 * 2048;
// Counted from the start of the volume: the aggregate's inode table begins at byte 0xB000, which
// is sector 88, and this is its second inode of 512 bytes.
constexpr uint64_t kAggregateInode = 89;

class JfsScan : public cVolumeListScanTest {
protected:
    JfsScan() : cVolumeListScanTest(eFsType::LinuxJfs) {}

    // In the sectors no links are found, and no files without blocks.
    static testing::AssertionResult HoldsTheLiveFiles(cVFS &found, const char *image)
    {
        const auto ignores = [](std::string_view path) {
            return path.starts_with("$LostFiles") || path.find("links/to") != path.npos ||
                   path.ends_with("/empty") || path.ends_with("holes/all");
        };
        return HoldsExactly(found, ListOfImage(image), {.ignores = ignores});
    }
    // Size, time and content of the deleted files among the lines.
    static cLines DeletedFilesOf(const cLines &lines)
    {
        cLines files;
        for (const std::string &line : lines) {
            // The prefix has 13 characters, so the search starts behind it and finds the tab that
            // ends the path. Without the path, a file found under another name or folder still
            // matches.
            if (line.starts_with("deleted\tfile\t"))
                files.push_back(line.substr(line.find('\t', 13)));
        }
        std::ranges::sort(files);
        return files;
    }
    void WipeAggregateInodes(uint64_t start)
    {
        // The address is in blocks of 4096 bytes, hence the factor 8. It is read from the first
        // superblock, so that one must not be wiped before: zeros would give table 0, and sector
        // start + 1 would be wiped instead.
        const uint64_t secondTable = 8 * uint64_t{cByteView(Sector(start + 64), 512).U32(52)};
        Wipe(start + kAggregateInode, 1);
        Wipe(start + secondTable + 1, 1);
    }
};

TEST_F(JfsScan, AMountedVolumeShowsItsLiveObjectsOnceAndItsDeletedFiles)
{
    Lay({"jfs"});
    cVirtualRFS &found = ScanOne(eMounted::Yes);
    const auto isLost = [](std::string_view path) { return path.starts_with("$LostFiles"); };
    EXPECT_TRUE(
        HoldsExactly(found, ListOfImage("jfs"), {.ignores = isLost, .isDeleted = IsDeletedIn(found)}));
    EXPECT_EQ(DeletedFilesOf(ListFileSystem(found, IsDeletedIn(found))),
              DeletedFilesOf(ListOfImage("jfs", eListed::LiveAndDeleted)));
    // Equal ids show that both paths lead to one inode.
    EXPECT_EQ(Find(found, u"/FileSet00/links/hard").GetId(), Find(found, u"/FileSet00/a/b/c/deep").GetId());
}

TEST_F(JfsScan, ADeletedFileWhoseBlocksWereUsedAgainIsOverwritten)
{
    Lay({"jfs"});
    std::vector<uint8_t *> deleted;
    for (uint64_t sector = 0; deleted.size() < 6; ++sector) {
        // No links and a size from 1 to 4096 bytes: a deleted file whose content fits one block,
        // so changing one address moves all of it. The loop ends at the sixth match, so the image
        // must hold that many.
        const cByteView inode(Sector(sector), kBlockSize);
        if (inode.U32(4) == 16 && inode.U32(40) == 0 && inode.U64(24) != 0 && inode.U64(24) <= 4096)
            deleted.push_back(Sector(sector));
    }
    // Replaces the low 32 bits of the start block in the inode's first extent; its length stays.
    // The source is an extent descriptor too, like the one at 16 that locates the inode's own
    // table extent.
    const auto moveOnto = [](uint8_t *inode, const uint8_t *extent) {
        std::copy_n(extent + 4, 4, inode + 268);
    };
    const auto changeAt = [](uint8_t *inode, uint32_t time) { std::memcpy(inode + 64, &time, 4); };
    // By a live file of one byte, and by inodes.
    moveOnto(deleted[0], Sector(cImageVolume("jfs").RecordOf(u"FileSet00/lengths/a") / kBlockSize) + 264);
    moveOnto(deleted[1], deleted[1] + 16);
    // By a file that was deleted later, and by one that was deleted in the same second.
    for (const uint32_t i : {2u, 4u}) {
        // File 2 gets time ...002 and shares its block with file 3 of ...004, so only file 2 has
        // lost its content. Files 4 and 5 both get ...004; neither is the later one, so both are
        // expected as overwritten.
        moveOnto(deleted[i], deleted[i + 1] + 264);
        changeAt(deleted[i], 1'700'000'000 + i);
        changeAt(deleted[i + 1], 1'700'000'004);
    }

    std::set<uint64_t> expected;
    for (const size_t i : {0u, 1u, 2u, 4u, 5u})
        expected.insert(jfs::MakeId(16, cByteView(deleted[i], kBlockSize).U32(8)));
    for (const eMounted mounted : {eMounted::Yes, eMounted::No})
        EXPECT_EQ(FindOverwritten(ScanOne(mounted)), expected);
}

TEST_F(JfsScan, FindsAVolumeThatBeginsBeforeTheRange)
{
    Lay({"jfs"});
    // The superblock at sector 64 is cut off, while the aggregate inode at 89 and the second
    // superblock at 120 remain to give the start.
    firstSector = 70;
    EXPECT_TRUE(HoldsTheLiveFiles(ScanOne(), "jfs"));
}

TEST_F(JfsScan, EachLandmarkGivesTheStart)
{
    const struct {
        bool hasFirst, hasSecond, hasInodes;
        uint32_t rating;
    } kCases[] = {{false, false, true, 1},
                  {false, true, true, 1},
                  {true, true, false, 2},
                  {true, false, false, 3},
                  {false, false, false, 4}};
    for (const auto &[hasFirst, hasSecond, hasInodes, rating] : kCases) {
        Lay({"jfs"}, 63);
        // Must run before the superblocks are wiped, because it reads the second table's address
        // from the first one. A count of 0 in the wipes below leaves that superblock in place.
        if (!hasInodes)
            WipeAggregateInodes(63);
        Wipe(63 + 64, hasFirst ? 0 : 8);
        Wipe(63 + 120, hasSecond ? 0 : 8);
        cVirtualRFS &found = ScanOne();
        EXPECT_TRUE(HoldsTheLiveFiles(found, "jfs")) << rating;
        EXPECT_EQ(DeletedFilesOf(ListFileSystem(found, IsDeletedIn(found))).size(), 100u);
        const sScanResultEntry &result = scan->GetResults()[0];
        EXPECT_EQ(std::tuple(result.firstSector, result.blockSize, result.rating),
                  std::tuple(63u, 4096u, rating));
    }
}

TEST_F(JfsScan, VolumesSideBySideDoNotMix)
{
    const std::initializer_list<const char *> images = {"jfs-os2", "jfs", "jfs-utf8"};
    Lay(images);
    Wipe(64, 8); // the second superblock tells that there is no folder index
    const std::vector<sScanResultEntry> &results = Scan();
    ASSERT_EQ(results.size(), 3u);
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(results[i].firstSector, i * kVolumeSectors);
        EXPECT_TRUE(HoldsTheLiveFiles(*results[i].fileSystem, images.begin()[i]));
    }
}

TEST_F(JfsScan, TheCodePageCountsOnlyWhenItIsAskedFor)
{
    Lay({"jfs-utf8"});
    settings.unixCodePage = 1251;
    EXPECT_TRUE(ScanOne().FindObjectByPath(u"/FileSet00/Grüße.txt", 0));
    // The characters ü and ß are U+00FC and U+00DF. Taken as bytes FC and DF of code page 1251
    // they read as ь and Я.
    settings.jfsNamesAreInCodePage = true;
    EXPECT_TRUE(ScanOne().FindObjectByPath(u"/FileSet00/GrьЯe.txt", 0));
}

TEST_F(JfsScan, ASlotThatNoEntryUsesNamesItsFile)
{
    Lay({"jfs"});
    cImageVolume image("jfs");
    uint8_t *const page = Sector(FindFirstJfsLeaf(image, u"FileSet00/many") / kBlockSize);
    // Drops the last two entries from the page's sorted table but leaves their slots filled. The
    // pointer below uses the lowered count, so it begins at the first dropped entry; the second
    // gets a false link to slot 3 and can no longer name its file, which makes one more missing.
    page[17] -= 2;
    uint8_t *const entries = page + 32 * page[21] + page[17];
    page[32 * entries[1] + 4] = 3;                                         // a short name has no further slot
    EXPECT_EQ(FindMissing(ScanOne(), ListOfImage("jfs")).size(), 2u + 1u); // beside the two without blocks
}

TEST_F(JfsScan, KnowsInodesByTheirFields)
{
    Lay({"jfs"});
    Select(eMounted::No);
    cImageVolume image("jfs");
    const uint64_t file = image.RecordOf(u"FileSet00/a/b/c/deep"), folder = image.RecordOf(u"FileSet00/a");
    // Four bytes are written at the given offset of the inode. The stamp 0x84000000 is above the
    // signed 32-bit range, so it passes only when read as unsigned. Inode number 1 << 24 is
    // 16777216, far more than the 49152 sectors of the volume.
    const struct {
        const char *what;
        uint64_t inode, at;
        uint32_t value;
        bool isKnown;
    } kCases[] = {
        {"formatted in 2040", file, 0, 0x84000000, true},
        {"formatted in 1990", file, 0, 0x259E9D80, false},
        {"no fileset", file, 4, 15, false},
        {"more inodes than sectors", file, 8, 1 << 24, false},
        {"no extents", file, 242, 2, false},
        {"too many extents", file, 242, 20, false},
        {"a link", file, 52, 0120777, false},
        {"slot 9", folder, 248, 9, true},
        {"slot 10", folder, 248, 10, false},
        {"two blocks of the aggregate", kAggregateInode * kBlockSize, 32, 2, true},
        {"three blocks of it", kAggregateInode * kBlockSize, 32, 3, false},
    };
    cBitMap wasRead;
    wasRead.Create(1, true);
    for (const auto &[what, inode, at, value, isKnown] : kCases) {
        // A fresh copy and a fresh worker for each case keep one change or claim from reaching the
        // next.
        std::vector<uint8_t> bytes(Sector(inode / kBlockSize), Sector(inode / kBlockSize + 1));
        std::memcpy(&bytes[at], &value, 4);
        cVRFSUniScanWorkerJFS worker;
        worker.Attach(*range, settings);
        worker.ScanSectors({bytes.data(), 100, 1, 0, wasRead});
        EXPECT_EQ(worker.IsRangeClaimed(100, 1), isKnown) << what;
    }
}

TEST_F(JfsScan, FindsNothingInOtherVolumes)
{
    Lay({"reiserfs", "ntfs", "fat32", "samples"});
    EXPECT_TRUE(Scan().empty());
}

TEST_F(JfsScan, GoesOnFromASavedState)
{
    Lay({"jfs"});
    ExpectStateToSurvive<cVRFSUniScanWorkerJFS>(eMounted::No);
    ExpectStateToSurvive<cVRFSUniScanWorkerJFS>(eMounted::Yes);
}

} // namespace
} // namespace tessaro
