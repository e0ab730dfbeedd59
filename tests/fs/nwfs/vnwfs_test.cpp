/*
 * Mounts a built NetWare image and checks listing, reading and lookup by number, first on the
 * sound image and then on damaged ones. A mount needs the cNWPartData extension on the partition
 * record, which DescribeSegment attaches and the fixture asks for in its constructor. The damage
 * tests patch bytes in the shared image or read it through a failing disk, and then expect either
 * no mount or a listing that admits its loss.
 */
#include "fs/nwfs/vnwfs.h"

#include "storage/parsers/volumes/netware.h"
#include "support/failing_io.h"
#include "support/fs/damage.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// What the table of the NetWare partition would say of the image.
void DescribeSegment(sPartRecord &record)
{
    auto segment = std::make_unique<cNWPartData>();
    segment->sectorsPerBlock = 8;
    segment->directoryBlock = 2;
    record.SetExtension(std::move(segment));
}

class Nwfs : public testing::Test {
protected:
    Nwfs() { DescribeSegment(segment.record); }

    cImageVolume segment{"nwfs"};
};

// The list also has the files that must not be read to their end.
TEST_F(Nwfs, ReadsChainsTailsAndLongNames)
{
    EXPECT_TRUE(HoldsExactly(*segment->Clone(), ListOfImage("nwfs")));
    EXPECT_EQ(segment.Find(u"packed").attributes, fs_attribute::kCompressed);
    EXPECT_FALSE(segment.Read(u"system"));
    EXPECT_EQ(segment->GetSectorCount(), segment.record.GetBlockCount());
}

TEST_F(Nwfs, FindsObjectsAndBlocksByTheirNumbers)
{
    const std::u16string path = u"/SYSTEM/Letters of 1996/For the Mac";
    EXPECT_EQ(segment->GetObjectPath(segment->GetObjectById(segment.Find(path).id).value()), path);
    // The octal escape ends before the F, so the search is for the byte 3 and the three letters
    // F39. The record begins 11 bytes before that length byte.
    EXPECT_EQ(segment.RecordOf(u"system/f39"), segment.Search("\3F39") - 11);
    EXPECT_FALSE(segment->GetObjectById(64));

    const auto &volume = dynamic_cast<const cVNWFS &>(*segment);
    EXPECT_EQ(std::tuple(volume.IsBlockInUse(580), volume.IsBlockInUse(581), volume.IsBlockInUse(5000)),
              std::tuple(true, false, false));
}

TEST_F(Nwfs, NeedsItsSegmentDescribedAndItsChainsInOrder)
{
    EXPECT_FALSE(cImageVolume("nwfs").Mount());
    // Block 2 is the directory's first block, and its 8-byte FAT entry begins at byte 16. The
    // second half of the entry, at byte 20, names the next block, so a 2 there closes a circle.
    segment.Put(2 * 8 + 4, 2, 4);
    EXPECT_FALSE(segment.Mount()) << "the directory's first block follows itself";
}

TEST_F(Nwfs, ListsWhatABadSectorOfTheDirectoryLeaves)
{
    for (const int64_t bad : {2 * 8 + 5, 7 * 8 + 1}) { // of the directory; of the FAT entry of its last block
        cFailingIO disk(segment.disk->Clone());
        disk.Fails().badBlocks = {bad};
        // The new record has no extension, so it must be described again before it can be mounted.
        segment.record = sPartRecord(disk, 0, segment.record.GetBlockCount());
        DescribeSegment(segment.record);
        ASSERT_TRUE(segment.Mount());
        EXPECT_EQ(segment.List(u"system"), eListing::Damaged);
        EXPECT_EQ(segment.Read(u"system/f39")->size(), 40u);
    }
}

TEST_F(Nwfs, SaysWhenAWipedFatHasCutTheDirectoryShort)
{
    EXPECT_EQ(segment.List(u"system"), eListing::Complete);
    // Clears both halves of entry 2, so the chain leads nowhere after the directory's first block.
    segment.Put(2 * 8, 0, 8);
    EXPECT_EQ(segment.List(u"system"), eListing::Damaged);
}

TEST(NwfsDamage, IsSurvived) { SurviveDamage("nwfs", UseMounted, DescribeSegment); }

} // namespace
} // namespace tessaro
