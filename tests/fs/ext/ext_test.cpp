/*
 * Checks the reader of ext2, ext3 and ext4 on whole images, then on the same images with single
 * fields or sectors of their metadata changed. The fixture Ext opens an image, turns paths into
 * places on the disk and writes raw bytes there; Volume() is then asked again and must show the
 * changed disk. Offsets in the tests are those of the format itself: the superblock lies at 1024,
 * and 40 bytes into an inode begins its map of blocks or extents. The last two tests call the
 * mapping functions directly, with an inode and a reader made by hand.
 */
#include "fs/core/partition/diagnostics.h"
#include "fs/ext/vext23.h"
#include "fs/unix/block_map.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessaro {
namespace {

class Ext : public testing::Test {
protected:
    // Replaces the image of an earlier call, so references to its volume end here. What a test
    // needs from before an edit or another Open, such as the groups, it copies first.
    cVExt23 &Open(const std::string &name)
    {
        image.emplace(name);
        list = ListOfImage(name);
        return Volume();
    }
    // The cast throws if the image was mounted as another file system, which ends the test instead
    // of going on with a wrong type.
    cVExt23 &Volume() { return dynamic_cast<cVExt23 &>(**image); }
    testing::AssertionResult IsWhole() { return HoldsExactly(Volume(), list); }

    cFSObject Find(std::u16string_view path) { return image->Find(path); }
    // The place on the disk of one byte of a file or folder, found through the volume as it is
    // now. It has to be asked before an edit that would break the mapping.
    uint64_t PlaceOf(std::u16string_view path, uint64_t offset = 0)
    {
        return static_cast<uint64_t>(Volume().OpenObject(Find(path))->MapToDevice(offset));
    }
    uint32_t U32(uint64_t at) { return image->Bytes().U32(at); }
    void Put(uint64_t at, uint64_t value, size_t bytes) { image->Put(at, value, bytes); }
    void Wipe(uint64_t at, size_t bytes) { image->Put(at, std::string(bytes, 0)); }
    std::pair<eListing, size_t> Count(std::u16string_view folder)
    {
        size_t count = 0;
        // Returns the count itself, which is never zero after the increment and so means "go on".
        // Folders are counted along with files.
        const eListing listing = Volume().EnumerateFolder(Find(folder), [&](auto &) { return ++count; });
        return {listing, count};
    }

    std::optional<cImageVolume> image;
    std::vector<std::string> list;
};

TEST_F(Ext, ReadsWhatLinuxWrote)
{
    for (const char *name : {"ext2", "ext3", "ext4", "ext4-4k", "ext4-meta", "ext4-dirty"}) {
        EXPECT_FALSE(Open(name).HasRebuiltDescriptors()) << name;
        EXPECT_TRUE(HoldsExactly(*Volume().Clone(), ListOfImage(name))) << name;
        EXPECT_EQ(image->GetLabel(), u"Tür");
        EXPECT_EQ(Volume().GetSectorCount(), image->record.GetBlockCount());
    }
}

TEST_F(Ext, FindsObjectsByTheirInodes)
{
    Open("ext4");
    // Goes from the path to the number and back, so the parents must be found from the inode
    // alone.
    EXPECT_EQ(Volume().GetObjectPath(*Volume().GetObjectById(Find(u"deep/er/still").id)), u"/deep/er/still");
    EXPECT_EQ(Volume().GetObjectById(13)->name, u"file13");
    EXPECT_FALSE(Volume().GetObjectById(0) || Volume().GetObjectById(1 << 20));
    EXPECT_EQ(Find(u"deep/second name").attributes, fs_attribute::kHardLinked | 6);
    EXPECT_EQ(Volume().EnumerateFolder(Find(u"future"), [](auto &) { return true; }), eListing::NotFolder);

    const std::vector<uint8_t> identity = Volume().GetIdentity();
    EXPECT_EQ(identity.size(), 25u);
    // Clears the time at which the file system was made; the creation time of the root then stands
    // in for it.
    Put(1024 + 264, 0, 4);
    EXPECT_EQ(Volume().GetCreationTime(), Find(u"/").created);
    EXPECT_NE(Open("ext3").GetIdentity(), identity);
}

TEST_F(Ext, NamesAnAttributeByItsNamespace)
{
    Open("ext4");
    // In an attribute entry the name follows 16 bytes of fields. The number of the namespace is
    // the second of them, at name - 15, and the size of the value lies at name - 8.
    const size_t name = image->Bytes().Text().find("four", image->RecordOf(u"attributes"));
    // In the order of the namespace numbers from 1 to 8. Numbers 2, 3 and 8 stand for a whole
    // name, so the stored "four" does not show there; the others put their prefix, if they have
    // one, before it.
    const std::u16string kNames[] = {u"four",
                                     u"system.posix_acl_access",
                                     u"system.posix_acl_default",
                                     u"trusted.four",
                                     u"four",
                                     u"security.four",
                                     u"system.four",
                                     u"system.richacl"};
    for (uint64_t i = 0; i < std::size(kNames); ++i) {
        Put(name - 15, i + 1, 1);
        const auto handle = Volume().OpenStream(Find(u"attributes"), kNames[i]);
        ASSERT_TRUE(handle) << i;
        EXPECT_EQ(cByteView(handle->ReadAll(100).value()).Text(), "small");
    }
    // The loop has left the number at 8, so the attribute is still found under the last name.
    Put(name - 8, 0, 4); // no value
    EXPECT_EQ(Volume().OpenStream(Find(u"attributes"), kNames[7])->GetSize(), 0u);
}

TEST_F(Ext, MountsFromABackupSuperblockAndItsDescriptors)
{
    for (const char *name : {"ext2", "ext4-4k"}) {
        Open(name);
        // Reaches over the superblock and the first descriptors for both block sizes: these begin
        // at 2048 with blocks of 1 KiB and at 4096 with blocks of 4 KiB.
        Wipe(0, 8192);
        EXPECT_TRUE(Volume().UsedBackupMetadata()) << name;
        EXPECT_TRUE(IsWhole()) << name;
    }
    // The image is still ext4-4k with its start wiped. Group 1 begins at 32768 * 4096 bytes, which
    // is 128 MiB, and its copy of the superblock has its group number at 90. Neither 3 nor 0 is
    // right there, so the copy is refused.
    for (const int otherGroup : {3, 0}) {
        Put((128 << 20) + 90, otherGroup, 2);
        EXPECT_FALSE(image->Mount());
    }
    // Sets the revision to 0. The wrong number 0 from the loop is still in place but no longer
    // counts.
    Put((128 << 20) + 76, 0, 4);
    EXPECT_TRUE(image->Mount()) << "the first revision does not number the groups";
}

TEST_F(Ext, TakesUnreadableDescriptorsFromABackup)
{
    for (const char *name : {"ext2", "ext4", "ext4-4k", "ext4-meta"}) {
        const auto disk = std::make_unique<cFailingIO>(OpenImage(name));
        const std::vector<sExtGroup> groups = Open(name).GetGroups();
        // Only the first sector of the descriptors fails, which is sector 4 with blocks of 1 KiB
        // and sector 8 with blocks of 4 KiB. The superblock stays readable, so the mount itself
        // needs no backup.
        disk->Fails().badBlocks = {std::max(2048u, Volume().GetBlockSize()) / kBlockSize};
        sPartRecord record(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        cVExt23 volume;
        ASSERT_TRUE(volume.Mount(record)) << name;
        EXPECT_FALSE(volume.HasRebuiltDescriptors()) << name;
        EXPECT_TRUE(HoldsExactly(volume, list)) << name;
    }
}

TEST_F(Ext, RefusesImpossibleSuperblocks)
{
    Open("ext2");
    // Offsets within the superblock, each with a value that cannot be. A 7 at 24 would mean blocks
    // of 1024 << 7 bytes, and 1 << 30 blocks would take 1 TiB. Of the inode sizes at 88, 100 and
    // 384 are no powers of two, and 2048 is larger than a block of this image.
    const std::pair<int, uint32_t> kFields[] = {{0, 0xFFFFFFFF}, {4, 1 << 30}, {24, 7},   {32, 0},
                                                {40, 0},         {88, 100},    {88, 384}, {88, 2048}};
    for (const auto &[at, value] : kFields) {
        const uint32_t before = U32(1024 + at);
        Put(1024 + at, value, 4);
        // A refused superblock shows in the use of a backup, not in a failed mount. Each field is
        // put back afterwards, so one fault is tested at a time.
        EXPECT_TRUE(Volume().UsedBackupMetadata()) << at << " " << value;
        Put(1024 + at, before, 4);
    }
    // A size of 0 for the inodes, unlike the wrong ones above, leaves everything readable.
    Put(1024 + 88, 0, 2);
    EXPECT_TRUE(IsWhole());
}

TEST_F(Ext, GuessesTheInodeTablesOfLostDescriptors)
{
    for (const char *name : {"ext2", "ext3", "ext4", "ext4-4k"}) {
        const std::vector<sExtGroup> groups = Open(name).GetGroups();
        // These descriptors can be read but hold only zeros, unlike those in a sector that fails,
        // so the tables have to be found again by other means.
        Wipe(std::max(2048u, Volume().GetBlockSize()), 1024);
        const cVExt23 &repaired = Volume();
        EXPECT_TRUE(repaired.HasRebuiltDescriptors());
        image->record.SetExtension(repaired.Clone());
        EXPECT_EQ(GetFsDiagnosticsInfo(image->record).state, eFsState::Unreadable);
        // Compares the inode tables alone; the other fields of a rebuilt group may differ from the
        // former ones.
        EXPECT_TRUE(std::ranges::equal(repaired.GetGroups(), groups, {}, &sExtGroup::inodeTable,
                                       &sExtGroup::inodeTable))
            << name;
    }
}

TEST_F(Ext, KeepsTheNeighboursOfABadDescriptor)
{
    const std::vector<sExtGroup> groups = Open("ext4-meta").GetGroups();
    // Descriptors take 64 bytes here, so this is the field of group 1 for its inode table. It now
    // names the block bitmap of group 0, which cannot be a table; the group loses its table, but
    // group 2 keeps its own.
    Put(2048 + 64 + 8, groups[0].blockBitmap, 4);
    const cVExt23 &repaired = Volume();
    EXPECT_EQ(repaired.GetInodeTableBlock(1), -1);
    EXPECT_EQ(repaired.GetGroups()[2].inodeTable, groups[2].inodeTable);
}

TEST_F(Ext, MountsFromAHint)
{
    const sExtSuperblock superblock = Open("ext4").GetSuperblock();
    cVExt23::sHint hint{superblock.blockSize,  superblock.inodeSize,  superblock.inodesPerGroup,
                        superblock.inodeCount, superblock.blockCount, Volume().GetGroups()};
    // The hint was filled before, because this takes away the superblock and the first
    // descriptors. A hint that lacks one group does not fit its own block count and is refused.
    Wipe(0, 4096);
    cVExt23 hinted;
    ASSERT_TRUE(hinted.MountFromHint(image->record, hint));
    EXPECT_TRUE(HoldsExactly(hinted, ListOfImage("ext4")));
    hint.groups.pop_back();
    EXPECT_FALSE(cVExt23().MountFromHint(image->record, hint));
}

TEST_F(Ext, CountsFreeSpaceAsTheSuperblockDoes)
{
    for (const char *name : {"ext2", "ext4", "ext4-4k", "ext4-meta"}) {
        const sFreeSpaceHolder space = Open(name).CreateFreeSpaceInfo(nullptr, {}).value();
        uint32_t free = 0;
        // The superblock holds its own count of free blocks at 12, so the bitmaps of all groups
        // together are checked against a number that was stored apart from them.
        for (uint64_t block = 0; block < Volume().GetBlockCount(); ++block)
            free += !space.used.TestBit(block);
        EXPECT_EQ(free, U32(1024 + 12)) << name;
        const uint64_t data = PlaceOf(u"sizes/1");
        EXPECT_TRUE(space.used.TestBit(data / Volume().GetBlockSize()));
    }
    Open("ext4");
    // The descriptor of group 1, and with it the place of its bitmap. Block 16000 belongs to that
    // group, as groups have 8192 blocks here: where the map is given all the same, what is unknown
    // counts as used.
    Wipe(2048 + 64, 64);
    EXPECT_FALSE(Volume().CreateFreeSpaceInfo(nullptr, {}));
    EXPECT_TRUE(Volume().CreateFreeSpaceInfo(nullptr, {0, true, true})->used.TestBit(16000));
}

TEST_F(Ext, ListsInlineFilesAndDoesNotOpenThem)
{
    Open("ext4-inline");
    EXPECT_EQ(Find(u"small 3").size, 5u);
    EXPECT_FALSE(Volume().OpenObject(Find(u"small 3")));
    EXPECT_EQ(Count(u"little folder").first, eListing::Damaged);
    EXPECT_EQ(Volume().OpenStream(Find(u"large"), u"huge")->ReadAll(4096)->size(), 3000u);

    // The flags of the inode lie at 32. The file keeps its extents, so it could be mapped, but
    // what it holds would be encrypted.
    Put(image->RecordOf(u"large") + 32, ext_flag::kExtents | ext_flag::kEncrypted, 4);
    EXPECT_FALSE(Volume().OpenObject(Find(u"large")));
}

TEST_F(Ext, GoesOnBehindALostBlockOfAFolder)
{
    Open("ext2");
    const size_t all = Count(u"many").second;
    Wipe(PlaceOf(u"many", 2048), 1024);
    const auto [listing, count] = Count(u"many");
    EXPECT_EQ(listing, eListing::Damaged);
    // One block of 1024 bytes is lost. With 40 bytes or more for an entry, no more than 25 names
    // can go with it.
    EXPECT_TRUE(count < all && count >= all - 1024 / 40) << count;

    // The name of the first entry begins at 8, so "." becomes "x". A folder that does not begin
    // with itself gives no entries at all.
    Put(PlaceOf(u"sizes") + 8, 'x', 1);
    EXPECT_EQ(Count(u"sizes"), std::pair(eListing::Damaged, size_t{0}));
}

TEST_F(Ext, OpensNoFileWithoutAnyExtentThatIsLeft)
{
    Open("ext4");
    const uint64_t root = image->RecordOf(u"holes/pieces") + 40;
    // The root has a header of 12 bytes and then an index entry, whose block number is at 4. That
    // makes root + 16 the place of the leaf.
    const uint64_t leaf = U32(root + 16) * uint64_t{1024};
    // In turn: a leaf without its magic number, one without entries, one that claims to be a level
    // above the leaves, a root with a depth of 6 where 5 is the limit, and a root with five
    // entries where 60 bytes have room for four.
    const std::pair<uint64_t, uint16_t> kFaults[] = {
        {leaf, 0}, {leaf + 2, 0}, {leaf + 6, 1}, {root + 6, 6}, {root + 2, 5}};
    for (const auto &[at, value] : kFaults) {
        const uint32_t before = U32(at);
        Put(at, value, 2);
        EXPECT_FALSE(Volume().OpenObject(Find(u"holes/pieces"))) << at - leaf;
        Put(at, before, 4);
    }
}

TEST_F(Ext, ReadsWhatABrokenExtentTreeStillMaps)
{
    Open("ext4");
    const uint64_t leaf = U32(image->RecordOf(u"holes/pieces") + 40 + 16) * uint64_t{1024};
    const std::string whole = image->Read(u"holes/pieces").value();
    // The first field of an extent is its first block in the file, so this gives an offset in the
    // file, not on the disk. It reads the leaf as it is now and must be called before the edits.
    const auto offsetOf = [&](uint32_t extent) { return U32(leaf + 12 + 12 * extent) * uint64_t{1024}; };
    // An entry without a length; then a lost sector, in which the last bytes of one entry and the first ones
    // of another lie.
    const uint64_t second = offsetOf(1), third = offsetOf(2);
    // Entry 41 begins at 12 + 12 * 41 = 504 and ends at 516, so the wipe from 512 on takes the low
    // part of its place on the disk.
    const uint64_t lost = offsetOf(41);
    Put(leaf + 12 + 12 + 4, 0, 2);
    const auto file = Volume().OpenObject(Find(u"holes/pieces"));
    std::vector<uint8_t> data(whole.size());
    // Reading stops before the gap instead of filling it with zeros, and goes on if it is begun
    // behind it.
    EXPECT_LE(file->ReadAt(0, data), second);
    EXPECT_EQ(file->ReadAt(third, data), whole.size() - third);
    EXPECT_EQ(cByteView(data).Sub(0, whole.size() - third).Text(), whole.substr(third));

    Wipe(leaf + 512, 512);
    EXPECT_LE(third + Volume().OpenObject(Find(u"holes/pieces"))->ReadAt(third, data), lost);
}

TEST_F(Ext, TellsOfAFolderThatHasLostAnExtent)
{
    Open("ext4");
    const uint64_t root = image->RecordOf(u"many") + 40;
    // With a depth of 0 the extents lie in the inode itself, and root + 16 is the length of the
    // first one. In a deeper tree the same bytes would point to a leaf.
    ASSERT_EQ(image->Bytes().U16(root + 6), 0);
    Put(root + 12 + 4, 0, 2);
    EXPECT_EQ(Count(u"many").first, eListing::Damaged);
}

TEST_F(Ext, TakesALostSectorOfPointersForNoHole)
{
    Open("ext2");
    // Pointer 12, behind the 12 direct ones, leads to a block of 256 pointers with four bytes
    // each.
    const uint64_t pointers = U32(image->RecordOf(u"sizes/300000") + 40 + 12 * 4) * uint64_t{1024};
    Wipe(pointers + 512, 512);
    std::vector<uint8_t> data(300000);
    // The second half of the block is gone, so 12 + 128 blocks are read. A single zero pointer
    // would be a hole, but a whole sector of them is taken as a loss. From block 12 + 256 on
    // another pointer block is in charge, and the rest of 25568 bytes can be read.
    EXPECT_EQ(Volume().OpenObject(Find(u"sizes/300000"))->ReadAt(0, data), (12 + 128) * 1024u);
    EXPECT_EQ(Volume().OpenObject(Find(u"sizes/300000"))->ReadAt((12 + 256) * 1024, data),
              300000u - 268 * 1024);
}

TEST_F(Ext, ReadsAFileAroundPointersThatCannotBeRead)
{
    Open("ext2");
    Put(image->RecordOf(u"sizes/300000") + 40 + 12 * 4, 1 << 30, 4); // behind the end of the disk
    std::vector<uint8_t> data(300000);
    EXPECT_EQ(Volume().OpenObject(Find(u"sizes/300000"))->ReadAt(0, data), 12 * 1024u);
    EXPECT_EQ(Volume().OpenObject(Find(u"sizes/300000"))->ReadAt((12 + 256) * 1024, data),
              300000u - 268 * 1024);
}

TEST_F(Ext, ReadsNoGroupsThatAreOnlyClaimed)
{
    constexpr uint64_t kGroups = 1 << 20, kBlocksPerGroup = 8192;
    Open("ext4");
    const uint64_t inodesPerGroup = U32(1024 + 40);
    Put(1024, kGroups * inodesPerGroup, 4);
    // The claim is 2^33 blocks, which is split into a low half of 0 and a high half of 2. The
    // inode count grows along with it, so the fields of the superblock agree with each other and
    // only the size of the disk speaks against them.
    Put(1024 + 4, kGroups * kBlocksPerGroup & UINT32_MAX, 4);
    Put(1024 + 336, kGroups * kBlocksPerGroup >> 32, 4);
    EXPECT_LT(Volume().GetGroups().size(), size_t{1} << 15);
    EXPECT_TRUE(IsWhole());
}

TEST_F(Ext, DatesFilesFrom1970To2106)
{
    Open("ext4");
    const uint64_t record = image->RecordOf(u"sizes/1");
    // Seconds as stored, a counter of overruns of 2^32 seconds, and the result. -1'742'000'000 +
    // 4'294'967'296 is 2'552'967'296; 153'000'000 with one overrun no longer fits into 32 bits and
    // gives no time, as does one before 1970.
    const std::tuple<int32_t, uint32_t, uint32_t> kTimes[] = {{1'500'000'000, 0, 1'500'000'000},
                                                              {-95'000'000, 0, kNoTime},          // 1966
                                                              {-1'742'000'000, 1, 2'552'967'296}, // 2050
                                                              {153'000'000, 1, kNoTime}};         // 2110
    for (const auto &[seconds, overruns, expected] : kTimes) {
        Put(record + 16, static_cast<uint32_t>(seconds), 4);
        Put(record + 136, overruns, 4);
        EXPECT_EQ(Find(u"sizes/1").modified, expected) << seconds;
    }
}

TEST_F(Ext, ListsNoDevicesPipesAndSockets)
{
    Open("ext4");
    const size_t all = Count(u"sizes").second;
    const uint64_t record = image->RecordOf(u"sizes/1");
    // The highest four bits of the mode tell the type: pipe, character device, block device and
    // socket. Leaving one out is no damage, so the listing stays complete.
    for (const uint64_t mode : {0x11A4, 0x21A4, 0x61A4, 0xC1A4}) {
        Put(record, mode, 2);
        EXPECT_EQ(Count(u"sizes"), std::pair(eListing::Complete, all - 1)) << mode;
    }
}

TEST_F(Ext, ReadsUnwrittenExtentsAsZerosAndLetsLaterOnesWin)
{
    Open("ext4");
    const uint64_t root = image->RecordOf(u"sizes/12288") + 40;
    const int64_t data = U32(root + 20) * int64_t{1024};
    Put(root + 2, 2, 2);
    // Writes the start and the length of a second extent at once: block 4, and 0x8000 + 2 for two
    // blocks that were never written. The first extent still claims all 12 blocks, but it ends
    // where the later one begins and does not come back behind it, so the last 8192 bytes are
    // sparse.
    Put(root + 24, uint64_t{0x8000 + 2} << 32 | 4, 8);
    const auto file = Volume().OpenObject(Find(u"sizes/12288"));
    EXPECT_TRUE(
        std::ranges::equal(file->GetExtents(), std::vector<sExtent>{{0, data, 4096}, {4096, kSparse, 8192}}));
}

// As a file of 100 blocks on the image of a volume that broke off.
TEST(ExtentTree, MapsMoreThanAnImageHoldsButNotMoreThanTheVolume)
{
    sInodeInfo inode{.type = eInodeType::File, .data = eInodeData::ExtentTree, .size = 100 * 1024};
    // A header with one entry and a depth of 0, then an extent of 100 blocks from block 20 on. It
    // ends at 120 KiB, beyond the 50 KiB of the image but within the 200 KiB of the volume. No
    // block has to be read for it, so the reader may fail.
    inode.area = {0x0A, 0xF3, 1, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 100, 0, 0, 0, 20};
    const cReadVolume read = [](uint64_t, std::span<uint8_t>) { return false; };
    sUnixFormat format{
        .unitSize = 1024, .blockSize = 1024, .deviceBytes = 50 * 1024, .volumeBytes = 200 * 1024};
    EXPECT_EQ(MapExtentTree(inode, format, read)->CountStored(), inode.size);
    // With no size known for the volume, the device is the limit. The extent is then dropped
    // whole, not cut to the 30 blocks that would fit.
    format.volumeBytes = 0;
    EXPECT_EQ(MapExtentTree(inode, format, read)->CountStored(), 0u);
}

TEST(BlockMap, ReachesThroughThreeLevelsAndTellsMapsFromOtherBytes)
{
    constexpr sUnixFormat kFormat{eFsType::Ext, 1024, 1024, 4, 100 * 1024};
    // The first byte behind the 12 direct, 256 single and 256 * 256 double indirect blocks, thus
    // the first one that needs the third level.
    constexpr uint64_t kTriple = (12 + 256 + 256 * 256) * uint64_t{1024};
    std::vector<uint8_t> blocks(100 * 1024);
    const cReadVolume read = [&](uint64_t offset, std::span<uint8_t> buffer) {
        std::ranges::copy(cByteView(blocks).Sub(offset, buffer.size()), buffer.begin());
        return offset < blocks.size();
    };
    sInodeInfo inode{.size = kTriple + 10};
    inode.area[14 * 4] = 1;
    // Block 1 points to 2, 2 to 3 and 3 to 4, so the ten bytes of data lie at 4096 and all before
    // them is a hole.
    for (uint8_t block = 1; block <= 3; ++block)
        blocks[block * 1024] = block + 1;
    // Maps the inode anew at each call, so the edits below take effect.
    const auto isSound = [&] { return CheckBlockMap(MapBlockMap(inode, kFormat, read).value(), kFormat); };

    EXPECT_TRUE(std::ranges::equal(MapBlockMap(inode, kFormat, read)->runs.GetExtents(),
                                   std::vector<sExtent>{{0, kSparse, kTriple}, {kTriple, 4096, 10}}));
    EXPECT_TRUE(isSound());
    for (const int direct : {4, 2, 200}) { // twice as data, as an indirect block too, outside
        inode.area[0] = static_cast<uint8_t>(direct);
        EXPECT_FALSE(isSound()) << direct;
    }
    inode.area[0] = 0;
    // The third pointer of the last level, though the file ends within the first block there.
    blocks[3 * 1024 + 8] = 9; // behind the end
    EXPECT_FALSE(isSound());
    // The first block of pointers now leads back to itself, and there is no map at all.
    blocks[1024] = 1;
    EXPECT_FALSE(MapBlockMap(inode, kFormat, read));
}

} // namespace
} // namespace tessaro
