/*
 * Tests the JFS readers in two ways: on whole images from Linux and in the AIX layout, which are
 * compared with stored listings or damaged at chosen fields, and on a small big-endian JFS2 volume
 * that the fixture builds byte by byte. The built volume places a folder entry and the extents of
 * a file behind the first block of their pages, so that a reader which loads only one block of a
 * page would miss them.
 */
#include "fs/jfs/vjfs.h"

#include "fs/jfs/jfs_pages.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kBlock = 4096;
constexpr uint64_t kRootAt = 224; // in an inode

TEST(Jfs, ReadsWhatLinuxWrote)
{
    for (const char *name : {"jfs", "jfs-utf8", "jfs-os2"}) {
        cImageVolume image(name);
        EXPECT_TRUE(HoldsExactly(*image->Clone(), ListOfImage(name))) << name;
        EXPECT_EQ(image.GetLabel(), u"Archiv");
        EXPECT_NE(image->GetCreationTime(), kNoTime);
    }
}

TEST(Jfs, IsKnownAgainByItsPlace)
{
    cImageVolume image("jfs");
    // Copies the volume 8 blocks further into a larger disk. The content is the same, so only the
    // place can make the identities differ.
    const std::unique_ptr<cMemoryIO> moved = cMemoryIO::MakeSparse(image.Bytes().Size() + 8 * kBlock);
    std::ranges::copy(image.Bytes(), moved->Span().subspan(8 * kBlock).begin());
    sPartRecord record(*moved, 8 * kBlock / kBlockSize, image.Bytes().Size() / kBlockSize);
    cVJFS volume;
    ASSERT_TRUE(volume.Mount(record));
    EXPECT_NE(volume.GetIdentity(), image->GetIdentity());
    EXPECT_EQ(volume.GetIdentity(), volume.Clone()->GetIdentity());
}

TEST(Jfs, ReadsTheSameVolumeInTheLayoutOfAix)
{
    for (const auto &[name, blockSize] : {std::pair("jfs2", 4096u), std::pair("jfs2-512", 512u)}) {
        cImageVolume image(name);
        EXPECT_EQ(image->GetTypeCode(), eFsType::AixJ2fs);
        // The size at 56 of the superblock counts units of 512 bytes whatever the block size. With
        // blocks of 4096 the number of blocks is an eighth of it.
        EXPECT_EQ(image->GetBlockCount(), (image.Bytes().U64Be(32768 + 56) * 512) / blockSize);
        EXPECT_TRUE(HoldsExactly(*image->Clone(), ListOfImage("jfs"))) << name;
        EXPECT_EQ(image->GetObjectPath(image->GetObjectById(image.Find(u"FileSet00/a/b/c").id).value()),
                  u"/FileSet00/a/b/c");
    }
}

TEST(Jfs, NamesObjectsThatAreAskedForByTheirIds)
{
    cImageVolume image("jfs");
    const auto pathOf = [&](std::u16string_view path) {
        return image->GetObjectPath(image->GetObjectById(image.Find(path).id).value());
    };
    EXPECT_EQ(image.Find(u"/").name, u"$");
    EXPECT_EQ(pathOf(u"FileSet00/a/b/c"), u"/FileSet00/a/b/c");
    // By its id alone a folder is given its full path, as above, but files and links are not. They
    // get a name made of "file" and their id, directly below the root.
    for (const auto path : {u"FileSet00/empty", u"FileSet00/links/to9"}) {
        const std::string digits = std::to_string(image.Find(path).id);
        EXPECT_EQ(pathOf(path), u"/file" + std::u16string(digits.begin(), digits.end()));
    }
    EXPECT_FALSE(image->GetObjectById(jfs::MakeId(15, 2)));
    EXPECT_FALSE(image->GetObjectById(jfs::MakeId(17, 2)));
}

TEST(Jfs, NamesAreBytesOnlyWhereTheCodePageTakesThem)
{
    // Each 16-bit unit holds one byte of UTF-8 here. The literal is split because the e would
    // otherwise be read as a further digit of \x9F.
    EXPECT_EQ(jfs::DecodeName(u"Gr\xC3\xBC\xC3\x9F"
                              "e",
                              65001),
              u"Grüße");
    // The ü is a single byte that is not valid UTF-8, so the name is kept as it stands, although
    // its beginning could be decoded. In the last case я does not even fit into a byte.
    EXPECT_EQ(jfs::DecodeName(u"Ã©ü", 65001), u"Ã©ü");
    EXPECT_EQ(jfs::DecodeName(u"\xC4\xE0", 1251), u"Да");
    EXPECT_EQ(jfs::DecodeName(u"\xC4я", 1251), u"Äя");
}

TEST(Jfs, AnExtentThatWasNeverWrittenReadsAsZeros)
{
    cImageVolume image("jfs");
    // The first extent follows 32 bytes of header in the root, and its first byte holds flags.
    // 0x08 marks it as allocated but not recorded, so its blocks must not be shown.
    image.Put(image.RecordOf(u"FileSet00/Grüße.txt") + kRootAt + 32, 0x08, 1);
    EXPECT_EQ(image.Read(u"FileSet00/Grüße.txt"), std::string(5000, '\0'));
}

TEST(Jfs, DamageIsToldAndNotReadAsHoles)
{
    cImageVolume image("jfs");
    // The address of the first extent is at 44, 12 bytes into the entry at 32, and here leads to a
    // page of further extents.
    const uint64_t extents =
        kBlock * image.Bytes().U32(image.RecordOf(u"FileSet00/holes/pieces") + kRootAt + 44);
    // The first 8 bytes of a page link to its successor. The whole read must fail, as ending
    // quietly would pass the missing extents off as holes.
    image.Put(extents, extents / kBlock, 8); // is its own next leaf
    EXPECT_EQ(image.Read(u"FileSet00/holes/pieces"), std::nullopt);

    // Byte 8 of an inode is its own number. One that disagrees with the place where the inode was
    // found makes the object bad.
    image.Put(image.RecordOf(u"FileSet00/empty") + 8, 9999, 4);
    EXPECT_EQ(image.Find(u"FileSet00/empty").kind, eFsObject::Bad);

    const uint64_t entries = FindFirstJfsLeaf(image, u"FileSet00/many");
    image.Put(entries, entries / kBlock, 8);
    std::vector<std::u16string> names;
    EXPECT_EQ(image.List(u"FileSet00/many", &names), eListing::Damaged);
    // Byte 17 is the number of entries in the leaf. They are listed once, beside two names that
    // are not in the leaf, and then the circle is noticed.
    EXPECT_EQ(names.size(), 2u + image.Bytes().U8(entries + 17));
}

// A JFS2 volume with blocks of 512 bytes and two filesets, which share their inode map.
class Jfs2 : public testing::Test {
protected:
    // kSuperblock is an offset in bytes, the other places are block numbers and kPieces is a
    // count. The areas follow each other without overlap: two of 32 blocks for inodes, two of 16
    // for maps, two pages of 8, and the data from 208 to 247 on a disk of 256.
    static constexpr uint64_t kSuperblock = 64 * 512, kAggregateInodes = 96, kFilesetInodes = 128;
    static constexpr uint64_t kAggregateMap = 160, kFilesetMap = 176, kFolderPage = 192, kExtentPage = 200;
    static constexpr uint64_t kData = 208, kPieces = 40;

    Jfs2()
    {
        PutText(kSuperblock, "J2FS");
        Put(kSuperblock + 8, 1'200'000'000, 8);
        Put(kSuperblock + 56, 256, 8);
        // Both pairs hold a size and its binary logarithm, 512 and 9, and have to agree with each
        // other.
        for (const uint64_t at : {64u, 72u})
            Put(kSuperblock + at, uint64_t{512} << 32 | 9, 8);
        PutBlocks(kSuperblock + 96, kAggregateInodes, 32);
        PutMap(1, kAggregateMap, kAggregateInodes);
        PutMap(16, kFilesetMap, kFilesetInodes);
        PutMap(17, kFilesetMap, kFilesetInodes);

        // The root lists a folder, whose entry lies behind the first block of its page.
        const uint64_t root = PutInode(2, 040755, 256);
        PutOneSlot(root, 0x02);
        PutEntry(root + 32, 3, 0xFF, "folder");
        const uint64_t folder = PutInode(3, 040755, 4096);
        PutOneSlot(folder, 0x04);
        PutBlocks(folder + 32, kFolderPage, 8);
        const uint64_t page = kFolderPage * 512;
        // Marks the page as a leaf with one entry and puts its table of entries into slot 1, which
        // is at byte 32. The 100 written there leads to slot 100 at byte 3200, in the seventh
        // block of the page.
        Put(page + 16, 0x0201'0000'0001, 6);
        PutBlocks(page + 24, kFolderPage, 8);
        Put(page + 32, 100, 1);
        PutEntry(page + 32 * 100, 4, 101, kLongName);
        // The first slot takes 22 bytes of the name behind 10 bytes of head. The rest continues in
        // slot 101 behind 2 bytes.
        PutText(page + 32 * 101 + 2, kLongName.substr(22));

        // So do the later extents of the file, which has a hole behind each block.
        const uint64_t file = PutInode(4, 0100644, kPieces * 1024);
        // The flags 0x04 mean that the entry leads to another page, 0x02 that the page holds the
        // extents themselves. The count includes the two places of 16 bytes that the header takes,
        // so 3 is one entry and 42 are forty.
        Put(file + 16, 0x0400'0003, 4);
        PutBlocks(file + 40, kExtentPage, 8);
        Put(kExtentPage * 512 + 16, 0x0200'0002 + kPieces, 4);
        for (uint64_t i = 0; i < kPieces; ++i) {
            // Piece i covers the file's block 2 * i and leaves the block after it as a hole. Piece
            // 20 starts at byte 20480 of the file and holds the value 21.
            Put(kExtentPage * 512 + 32 + 16 * i, 2 * i, 8);
            PutBlocks(kExtentPage * 512 + 40 + 16 * i, kData + i, 1);
            Put((kData + i) * 512, i + 1, 1);
        }
    }

    // Writes big-endian, as AIX does: the value 0x0102 with a width of 2 gives the bytes 1 and 2.
    void Put(uint64_t at, uint64_t value, uint64_t width)
    {
        for (uint64_t i = 0; i < width; ++i)
            disk.Bytes()[at + i] = static_cast<uint8_t>(value >> 8 * (width - 1 - i));
    }
    void PutText(uint64_t at, std::string_view text) { std::ranges::copy(text, &disk.Bytes()[at]); }
    // Length and address share 8 bytes, 24 bits for the length and the lower 40 for the address.
    void PutBlocks(uint64_t at, uint64_t address, uint64_t length) { Put(at, length << 40 | address, 8); }
    void PutOneSlot(uint64_t root, uint64_t flags)
    {
        Put(root + 16, flags << 8 | 1, 2);
        Put(root + 24, 1, 1);
    }
    void PutEntry(uint64_t slot, uint64_t inode, uint64_t next, std::string_view name)
    {
        Put(slot, inode, 8);
        Put(slot + 8, next << 8 | name.size(), 2);
        PutText(slot + 10, name.substr(0, 22));
    }
    // Answers where its root is.
    uint64_t PutInode(uint64_t number, uint64_t mode, uint64_t size, uint64_t table = kFilesetInodes)
    {
        const uint64_t at = (table + number) * 512;
        Put(at, number, 8);
        // Inodes of the shared table all say that they belong to fileset 16. That is why the
        // lookup in fileset 17 finds nothing, although its map leads to the same inodes.
        Put(at + 12, table == kFilesetInodes ? 16 : 1, 4);
        Put(at + 32, size, 8);
        Put(at + 60, mode, 4);
        for (const uint64_t time : {80u, 96u, 112u})
            Put(at + time, 1'300'000'000 + time, 8);
        return at + kRootAt;
    }
    void PutMap(uint64_t number, uint64_t map, uint64_t inodes)
    {
        const uint64_t root = PutInode(number, 0100000, 8192, kAggregateInodes);
        Put(root + 16, 0x0200'0003, 4);
        PutBlocks(root + 40, map, 16);
        // The list of inode extents starts 3072 bytes into the second page of the map, at 4096 +
        // 3072.
        PutBlocks(map * 512 + 7168, inodes, 32);
    }

    static constexpr std::string_view kLongName = "a name that is longer than one slot, grün";
    // The record refers to the disk and is initialised from it, so the disk has to be declared
    // first.
    cMemoryIO disk{std::vector<uint8_t>(256 * 512)};
    sPartRecord record{disk, 0, 256};
    cVJ2FS volume;
};

TEST_F(Jfs2, ReadsPagesOfSeveralBlocks)
{
    ASSERT_TRUE(cVJ2FS::Probe(disk, record));
    ASSERT_TRUE(volume.Mount(record));
    const std::unique_ptr<cVFS> clone = volume.Clone();
    EXPECT_EQ(clone->GetCreationTime(), 1'200'000'000u);
    const cFSObject file =
        clone->FindObjectByPath(u"/FileSet00/folder/a name that is longer than one slot, grün", 0).value();
    EXPECT_EQ(std::tuple(file.accessed, file.modified, file.created),
              std::tuple(1'300'000'080u, 1'300'000'096u, 1'300'000'112u));
    std::vector<uint8_t> expected(kPieces * 1024);
    for (uint64_t i = 0; i < kPieces; ++i)
        expected[1024 * i] = static_cast<uint8_t>(i + 1);
    EXPECT_EQ(clone->OpenObject(file)->ReadAll(1 << 20), expected);

    EXPECT_EQ(clone->GetObjectById(file.id).value().name, u"file1000000004");
    EXPECT_EQ(clone->FindObjectByPath(u"/FileSet00/folder/.", 0).value().parentId, jfs::MakeId(16, 2));
    EXPECT_EQ(clone->FindObjectByPath(u"/FileSet01", 0).value().id, jfs::MakeId(17, 2));
    EXPECT_FALSE(clone->GetObjectById(jfs::MakeId(17, 2))) << "that inode is of another fileset";
}

TEST_F(Jfs2, RefusesSizesThatDisagree)
{
    Put(kSuperblock + 68, 10, 4);
    EXPECT_FALSE(cVJ2FS().Mount(record));
    // Puts the first pair right again, so that the second refusal can only come from the other
    // pair. That one is consistent in itself, 1024 and 10, but contradicts the first.
    Put(kSuperblock + 68, 9, 4);
    Put(kSuperblock + 72, uint64_t{1024} << 32 | 10, 8);
    EXPECT_FALSE(cVJ2FS().Mount(record));
}

} // namespace
} // namespace tessaro
