/*
 * Reads ISO 9660 images with plain and with Joliet names and checks them against stored listings,
 * then changes single fields of directory records and descriptors. A record is found by searching
 * for its identifier, and the offsets that follow are counted from the start of that record.
 */
#include "fs/iso9660/viso9660.h"

#include "fs/core/walk.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// The identifier stands at byte 33 of a directory record, so the record starts 33 bytes before the
// place where the text is found.
uint64_t RecordNamed(const cImageVolume &disc, std::string_view identifier)
{
    return disc.Search(identifier) - 33;
}

// The discs were written in Tokyo, and the Joliet one has a further descriptor behind that of Joliet.
TEST(Iso9660, IsReadWholeWithPlainAndWithJolietNames)
{
    for (const auto &[name, label] : {std::pair("iso-plain", u"My disc"), std::pair("iso-joliet", u"DISC")}) {
        cImageVolume disc(name);
        EXPECT_TRUE(HoldsExactly(*disc->Clone(), ListOfImage(name)));
        EXPECT_EQ(disc.GetLabel(), label);
        EXPECT_EQ(disc->GetSectorCount(), disc.record.GetBlockCount());
        EXPECT_EQ(disc.Find(u"Docs/Report.txt").size, 70'000u);
    }
}

TEST(Iso9660, FindsEveryObjectByItsIdEvenEmptyFiles)
{
    cImageVolume disc("iso-plain");
    WalkFolders(*disc, disc.Find(u""), [&](const sWalkStep &step) {
        const cFSObject found = disc->GetObjectById(step.object.id).value();
        EXPECT_EQ(found.name, step.object.name);
        EXPECT_EQ(found.parentId, step.object.parentId);
        return eWalk::Continue;
    });
    EXPECT_EQ(disc->GetObjectPath(disc.Find(u"docs/old/letter.txt")), u"/DOCS/OLD/LETTER.TXT");
    EXPECT_FALSE(disc->GetObjectById(disc->GetRootId() + 5000));
}

TEST(Iso9660, JoinsTheExtentsOfAFileAboveFourGigabytes)
{
    cImageVolume disc("iso-4500m");
    std::vector<std::u16string> names;
    EXPECT_EQ(disc.List(u"", &names), eListing::Complete);
    EXPECT_EQ(names, (std::vector<std::u16string>{u"..", u"big.bin"}));
    const auto file = disc->OpenObject(disc.Find(u"big.bin"));
    // The length of one extent has 32 bits and ends below 4,294,967,296, so this size can only be
    // the sum of several records.
    EXPECT_EQ(file->GetSize(), 4'718'592'000u);
    EXPECT_EQ(file->GetPlainRuns()->GetEnd(), 4'718'592'000u);
}

TEST(Iso9660, DoesNotHandOutPackedBytes)
{
    for (const char *name : {"iso-zisofs", "iso-zisofs-joliet"})
        EXPECT_FALSE(cImageVolume(name).Read(u"packed.txt")) << name;
    EXPECT_EQ(cImageVolume("iso-zisofs").Find(u"packed.txt").size, 100'000u);
}

TEST(Iso9660, HeedsTheRarerFieldsOfARecord)
{
    cImageVolume disc("iso-plain");
    const uint64_t report = RecordNamed(disc, "REPORT.TXT;1");
    // Byte 1 is the length of the extended attributes in blocks. They precede the content, which
    // therefore starts one block later than before.
    disc.Put(report + 1, 1, 1);
    EXPECT_TRUE(disc.Read(u"docs/report.txt")->starts_with("docs/report.txt 4 ")) << "behind its attributes";
    disc.Put(report + 26, 1, 1);
    EXPECT_FALSE(disc.Read(u"docs/report.txt")) << "interleaved";

    // Flag 0x80 announces a further record of the same file. The next record has another name, so
    // file007 is incomplete, while file008 must not be swallowed as its continuation.
    disc.Put(RecordNamed(disc, "FILE007.DAT;1") + 25, 0x80, 1);
    // 45 is 33 plus the 12 characters of "FILE009.DAT;", the place of the version. A version other
    // than 1 stays part of the name.
    disc.Put(RecordNamed(disc, "FILE009.DAT;1") + 45, "2");
    EXPECT_FALSE(disc.Read(u"many/file007.dat")) << "its further extents are missing";
    EXPECT_EQ(disc.Read(u"many/file008.dat")->size(), 18u);
    EXPECT_EQ(disc.Read(u"many/file009.dat;2")->size(), 19u);
}

TEST(Iso9660, SaysWhenAFolderHasLostRecords)
{
    cImageVolume disc("iso-plain");
    const uint64_t folder = RecordNamed(disc, "FILE000.DAT;1") / 2048 * 2048;
    // The second block of the folder is lost, but records in later blocks must still be found.
    disc.Put(folder + 2048, std::string(2048, '\0'));
    EXPECT_EQ(disc.List(u"many"), eListing::Damaged);
    EXPECT_EQ(disc.Read(u"many/file119.dat")->size(), 129u);

    // Byte 32 is the length of the identifier. With 200 it runs out of its record, and the listing
    // ends before FILE002.DAT.
    disc.Put(RecordNamed(disc, "FILE002.DAT;1") + 32, 200, 1);
    std::vector<std::u16string> names;
    EXPECT_EQ(disc.List(u"many", &names), eListing::Damaged);
    EXPECT_EQ(names, (std::vector<std::u16string>{u"..", u"FILE000.DAT", u"FILE001.DAT"}));
}

TEST(Iso9660, NeedsAPrimaryDescriptorWithAPossibleBlockSize)
{
    // The descriptor starts at 32768 with its type, followed by five characters of identifier.
    // Byte 129 is the upper half of the little-endian block size, so a 1 there turns 2048 into
    // 256.
    const std::tuple<uint64_t, std::string, bool> kCases[] = {
        {1, "CDROM", true}, {1, "CD002", false}, {0, "\3", false}, {129, "\1", false}};
    for (const auto &[at, bytes, mounts] : kCases) {
        cImageVolume disc("iso-plain");
        disc.Put(32768 + at, bytes);
        EXPECT_EQ(disc.Mount() != nullptr, mounts) << at << bytes;
    }
}

} // namespace
} // namespace tessaro
