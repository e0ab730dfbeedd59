/*
 * Checks how UDF discs are recognised, mounted and read, also when one of two stored copies is
 * gone or a descriptor contradicts the rest. Descriptors carry a checksum and a CRC in their tag.
 * A test that wants a field to be judged by its meaning goes through Change, which makes both
 * right again, while a plain Put leaves the descriptor broken. Sector sizes differ between the
 * images, so byte places are computed from 512, 2048 or 4096.
 */
#include "fs/udf/vudf.h"

#include "base/checksums.h"
#include "storage/signs/volume_signs.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// Changes a field of a descriptor and makes its tag right again.
void Change(cImageVolume &disc, uint64_t descriptor, uint64_t field, uint64_t value, size_t width)
{
    // The new value goes in first, since it may belong to the bytes summed below or even be the
    // length of the CRC.
    disc.Put(descriptor + field, value, width);
    const cByteView bytes = disc.Bytes().Sub(descriptor);
    // The CRC covers the bytes after the 16-byte tag, as many as the tag says at byte 10. It is
    // stored before the checksum is formed, because the checksum covers it.
    disc.Put(descriptor + 8, ComputeCrc16Ccitt(bytes.Sub(16, bytes.U16(10))), 2);
    // Adds the bytes of the tag except byte 4, where the sum itself is stored. Just its lowest
    // byte is kept.
    uint64_t sum = 0;
    for (uint64_t i = 0; i < 16; ++i)
        sum += i == 4 ? 0 : bytes.U8(i);
    disc.Put(descriptor + 4, sum, 1);
}

// Of udf-linux: the entries of a file in one piece and of one in forty, and the continuation of the latter.
constexpr uint64_t kOnePiece = 268 * 512;
constexpr uint64_t kFortyPieces = 854 * 512;
constexpr uint64_t kContinuation = 1122 * 512;
constexpr uint64_t kDescriptors = 216;

// How many bytes can be read of the file whose entry stands there; -1 when it does not open.
int64_t ReadableAt(cImageVolume &disc, uint64_t entry)
{
    cFSObject file;
    // An id counts blocks of 512 bytes from the start of the partition's data, while the entry is
    // given as a byte place in the image.
    file.id = entry / 512 - disc->GetDataStartSector();
    const auto handle = disc->OpenObject(file);
    std::vector<uint8_t> room(size_t{1} << 20);
    return handle ? static_cast<int64_t>(handle->ReadAt(0, room)) : -1;
}

// The list also has a link, which is not read and must not go unmentioned.
TEST(Udf, ReadsHolesContinuedListsEmbeddedDataAndLatinNames)
{
    cImageVolume disc("udf-linux");
    EXPECT_TRUE(HoldsExactly(*disc->Clone(), ListOfImage("udf-linux")));
}

TEST(Udf, IsPreferredOnADiscThatAlsoHasIso9660)
{
    cImageVolume disc("udf-bridge");
    EXPECT_EQ(disc->GetTypeCode(), eFsType::Udf);
    EXPECT_TRUE(HoldsExactly(*disc, ListOfImage("udf-bridge")));
    EXPECT_EQ(disc->GetObjectPath(disc.Find(u"DOCS/old/letter.txt")), u"/docs/old/letter.txt");

    constexpr uint64_t kAnchor = 256 * 2048;
    const std::string anchor(disc.Bytes().Sub(kAnchor, 2048).Text());
    const uint64_t kLastAnchor = disc.Bytes().Size() - 2048;
    // The anchor at the end of the disc has to go first, or the volume would still be found
    // through it.
    disc.Put(kLastAnchor, 0, 2);
    // With the 16 bytes of the tag, a CRC over 2033 bytes would end at 2049, one byte past the
    // sector. Change computes it all the same, so the length alone is wrong.
    Change(disc, kAnchor, 10, 2033, 2);
    EXPECT_EQ(disc->GetTypeCode(), eFsType::Iso9660) << "its CRC covers more than the sector";
    disc.Put(2 * kAnchor, anchor);
    EXPECT_EQ(disc->GetTypeCode(), eFsType::Udf) << "by the anchor's second place";
    Change(disc, disc->GetDataStartSector() * 512, 0, 255, 2);
    EXPECT_EQ(disc->GetTypeCode(), eFsType::Iso9660) << "without a file set";
}

TEST(Udf, PrefersAVolumeOfLargeSectorsToTheOlderOneBeneathIt)
{
    cImageVolume disc("udf-4k-over-512");
    EXPECT_EQ(disc->GetBlockSize(), 4096u);
    EXPECT_EQ(disc.GetLabel(), u"Größe");
    // Spoils one byte of the recognition area, which begins at 32 KiB. The choice then falls on
    // the older volume.
    disc.Put(32769, "?");
    EXPECT_EQ(disc.GetLabel(), u"old");
    // Removes the anchor of the older volume. The other one has its anchor at 256 * 4096, which is
    // also 512 * 2048, the second place to look on a disc with sectors of 2048 bytes.
    disc.Put(256 * 512, 0, 2);
    EXPECT_EQ(disc->GetBlockSize(), 4096u) << "though its anchor is first taken for one of 2048 bytes";
}

TEST(Udf, DoesWithoutTheFirstOfWhatIsStoredTwice)
{
    for (const std::string image : {"udf-linux", "udf-bridge"}) {
        const uint64_t sector = image == "udf-linux" ? 512 : 2048;
        const std::vector<std::string> list = ListOfImage(image);
        cImageVolume disc(image);
        // The anchor tells at byte 20 in which sector the first row of volume descriptors begins.
        // A second row has to stand in for what is wiped from it.
        const uint64_t row = disc.Bytes().U32(256 * sector + 20);
        for (uint64_t i = 0; i < 6; ++i) {
            // A new copy for each step, so that just one descriptor is absent at a time.
            cImageVolume damaged(image);
            damaged.Put((row + i) * sector, std::string(512, '\0'));
            EXPECT_TRUE(HoldsExactly(*damaged, list)) << image << ": descriptor " << i;
        }
        disc.Put(256 * sector, std::string(512, '\0'));
        EXPECT_EQ(disc->GetTypeCode(), eFsType::Udf) << "by the anchor at the end";
        EXPECT_TRUE(HoldsExactly(*disc, list)) << image;
    }
}

TEST(Udf, FindsTheRootWithoutItsFileSet)
{
    // Bad blocks are counted in units of 512 bytes, so sector 257 of the bridge disc, with 2048
    // bytes each, becomes 1028.
    for (const auto &[image, fileSet] : {std::pair("udf-linux", 265), {"udf-bridge", 257 * 4}}) {
        cFailingIO failing(OpenImage(image)->Clone());
        failing.Fails().badBlocks = {fileSet};
        sPartRecord record(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
        cVUDF disc;
        ASSERT_TRUE(disc.Mount(record)) << image;
        EXPECT_TRUE(HoldsExactly(disc, ListOfImage(image))) << image;
    }
}

TEST(Udf, RefusesVolumesWhoseBlocksAreNotInPlace)
{
    EXPECT_FALSE(cImageVolume("udf-virtual").Mount());
    cImageVolume disc("udf-sparable");
    EXPECT_EQ(disc.List(u""), eListing::Complete);
    // The name stands 17 bytes into the sparing table, and the first entry begins at byte 56. With
    // the 32 there, the table says that blocks have been moved elsewhere, and the volume must be
    // refused.
    disc.Put(disc.Search("*UDF Sparing Table") - 17 + 56, 32, 4);
    EXPECT_FALSE(disc.Mount());
}

TEST(Udf, EndsAFileWhereItsDescriptorsCannotBeFollowed)
{
    // The last number is what ReadableAt must return. A shortened extent still gives the full
    // size, since the rest reads as a hole, while a descriptor that cannot be followed ends the
    // file at that point.
    const struct {
        const char *fault;
        uint64_t descriptor, field, value;
        size_t width;
        int64_t readable;
    } kCases[] = {
        {"none, for the rest is a hole", kOnePiece, kDescriptors, 1024, 4, 288894},
        {"another partition", kOnePiece, kDescriptors + 8, 1, 2, 0},
        {"an unknown kind of descriptors", kOnePiece, 34, 2, 1, 0},
        {"embedded data ends with its entry", kOnePiece, 34, 3, 1, 16},
        {"no file entry", kOnePiece, 0, 262, 2, -1},
    };
    for (const auto &one : kCases) {
        cImageVolume disc("udf-linux");
        Change(disc, one.descriptor, one.field, one.value, one.width);
        EXPECT_EQ(ReadableAt(disc, one.descriptor), one.readable) << one.fault;
    }

    cImageVolume disc("udf-linux");
    const uint64_t itself = kContinuation / 512 - disc->GetDataStartSector();
    // The lower half is a length of 512 whose two top bits mark a continuation of the list, and
    // the upper half is the block to go on with. From byte 216 the entry of 512 bytes has room for
    // 18 descriptors of 16 bytes: 17 pieces and the link to the continuation. Those 17 pieces of
    // 4096 bytes are what must remain.
    Change(disc, kContinuation, 24, itself << 32 | 0xC0000200, 8);
    EXPECT_EQ(ReadableAt(disc, kFortyPieces), 17 * 4096) << "a continuation that names itself";
}

TEST(Udf, SaysWhenAFolderHasLostALiveEntry)
{
    cImageVolume disc("udf-bridge");
    const uint64_t identifier = disc.Search("\x08report.txt") - 38;
    const uint64_t entry = disc.RecordOf(u"docs/report.txt");
    // Byte 18 of an identifier holds its flags, and 4 marks it as deleted.
    Change(disc, identifier, 18, 4, 1);
    EXPECT_EQ(disc.Read(u"docs/report.txt")->size(), 70'000u) << "deleted, but its entry is sound";
    // Written without Change, so the checksums of the entry no longer match. As long as the name
    // is deleted this costs nothing; once it is live again, the folder has lost a file.
    disc.Put(entry + 60, 1, 1);
    EXPECT_EQ(disc.List(u"docs"), eListing::Complete);
    Change(disc, identifier, 18, 0, 1);
    EXPECT_EQ(disc.List(u"docs"), eListing::Damaged);

    const uint64_t folder = disc.RecordOf(u"many");
    // Makes the folder 8 bytes shorter, so that its size ends within the last identifier.
    Change(disc, folder, 56, disc.Bytes().U64(folder + 56) - 8, 8);
    std::vector<std::u16string> names;
    EXPECT_EQ(disc.List(u"many", &names), eListing::Damaged) << "its last identifier is cut";
    EXPECT_EQ(names.size(), 120u);
}

TEST(Udf, TellsZerosThatEndAFolderFromWipedIdentifiers)
{
    cImageVolume disc("udf-bridge");
    // The literal is split because the f of the name would otherwise be read as a further
    // hexadecimal digit. The identifier has 38 bytes before its name and 12 of name, which makes
    // 50, rounded up to 52.
    disc.Put(disc.Search("\x08"
                         "file119.dat") -
                 38,
             std::string(52, '\0'));
    EXPECT_EQ(disc.List(u"many"), eListing::Complete);
    cImageVolume wiped("udf-bridge");
    // Identifiers follow after these zeros, so they cannot be the folder's end.
    wiped.Put(wiped.Search("\x08"
                           "file050.dat") -
                  38,
              std::string(512, '\0'));
    EXPECT_EQ(wiped.List(u"many"), eListing::Damaged);
}

TEST(Udf, DoesNotGiveADeletedNameTheDataOfALaterFile)
{
    cImageVolume disc("udf-linux");
    const uint64_t deleted = disc.Search("\x08gone2") - 38;
    const uint64_t block = disc.Find(u"plain").id;
    const uint64_t uniqueId = disc.Bytes().U64(kOnePiece + 200);
    const auto isListed = [&] { return disc->FindObjectByPath(u"/gone2", 0).has_value(); };

    // Leads the deleted name to the block of a live file. The fields used here are the length at
    // byte 20, the block at 24 and the unique id at 32.
    Change(disc, deleted, 24, block, 4);
    EXPECT_FALSE(isListed()) << "an address of no length leads nowhere";
    Change(disc, deleted, 20, 512, 4);
    EXPECT_TRUE(isListed()) << "old writers give no unique id";
    Change(disc, deleted, 32, uniqueId, 4);
    EXPECT_TRUE(isListed());
    // A unique id that differs from the one in the entry shows that the block now belongs to
    // another file. Leaving out such a name is no damage to the folder.
    Change(disc, deleted, 32, uniqueId + 1, 4);
    EXPECT_FALSE(isListed());
    EXPECT_EQ(disc.List(u""), eListing::Complete);
}

TEST(Udf, IsFoundByItsAnchor)
{
    cImageVolume disc("udf-linux");
    // The sectors handed over begin with the anchor, which stands 256 sectors into its volume, so
    // sector 1256 means a start at 1000.
    const sVolumeAtSign found = IdentifyVolume(1256, disc.Bytes().Sub(256 * 512, 1536)).value();
    EXPECT_EQ(std::pair(found.type, found.firstSector), std::pair(eFsType::Udf, uint64_t{1000}));
    EXPECT_GT(disc->GetSectorCount(), disc.record.GetBlockCount() - 300);
}

} // namespace
} // namespace tessaro
