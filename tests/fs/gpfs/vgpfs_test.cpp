#include "fs/gpfs/vgpfs.h"

#include "io/raid/span_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint64_t kDescriptor = 1 << 20;
constexpr uint32_t kTime = 1'600'000'000;

// The lists also have the files that must not open.
TEST(Gpfs, ReadsFilesOfEveryDepthAndNamesOfEveryLength)
{
    cImageVolume volume("gpfs");
    EXPECT_TRUE(HoldsExactly(*volume->Clone(), ListOfImage("gpfs")));
    EXPECT_EQ(volume->GetCreationTime(), kTime);
    EXPECT_EQ(volume->GetSectorCount(), volume.record.GetBlockCount());
}

TEST(Gpfs, ReadsTwoDisksWhenTheyAreSpanned)
{
    cImageVolume disks("gpfs-two-disks");
    EXPECT_FALSE(disks.Mount());

    cNestedIOResourceChain members;
    members.AddMember(*disks.disk, 0, 2048);
    members.AddMember(*disks.disk, 2048, 2048);
    cRaidJIO span;
    ASSERT_TRUE(span.Open(members, true));
    disks.record = sPartRecord(span, 0, 4096);
    EXPECT_TRUE(HoldsExactly(*disks->Clone(), ListOfImage("gpfs-two-disks")));
    EXPECT_GT(disks.RecordOf(u".inodes"), 2048u * 512);
}

TEST(Gpfs, FindsObjectsByTheirIdsAndInodesByTheirPlaces)
{
    cImageVolume volume("gpfs");
    const cFSObject deep = volume->GetObjectById(volume.Find(u"home/inside/deep").id).value();
    EXPECT_EQ(volume->GetObjectPath(deep), u"/home/inside/deep") << "through a folder that lies in its inode";
    EXPECT_EQ(std::pair(deep.created, deep.accessed), std::pair(kTime + 1, kTime + 2));
    EXPECT_EQ(volume->GetObjectById(0)->name, u".inodes");
    EXPECT_FALSE(volume->GetObjectById(5000));
    EXPECT_TRUE(volume->OpenObjectById(volume.RecordOf(u"indirect") + 7)
                    ->IsSameAs(*volume->OpenObject(volume.Find(u"indirect"))));
}

TEST(Gpfs, RefusesImpossibleDescriptors)
{
    // Each changes one byte.
    const std::pair<uint64_t, uint8_t> kCases[] = {{138, 0}, {143, 0}, {141, 1}, {146, 3},
                                                   {150, 1}, {592, 0}, {604, 2}, {612, 0}};
    for (const auto &[at, value] : kCases) {
        cImageVolume volume("gpfs");
        volume.Put(kDescriptor + at, value, 1);
        EXPECT_FALSE(volume.Mount()) << at;
    }
}

TEST(Gpfs, EndsAListingAtANameThatIsTooLong)
{
    cImageVolume volume("gpfs");
    volume.Put(volume.Search(std::string(247, 'n')) + 247, "n");
    EXPECT_EQ(volume.List(u"home"), eListing::Damaged);
}

TEST(Gpfs, TellsZerosThatEndAFolderFromAWipedBlock)
{
    cImageVolume volume("gpfs");
    std::vector<std::u16string> before, after;
    EXPECT_EQ(volume.List(u"home", &before), eListing::Complete) << "its third block is a hole";

    const uint64_t secondAddress = volume.RecordOf(u"home") + 128 + 24;
    const std::string addresses(volume.Bytes().Sub(secondAddress, 48).Text());
    volume.Put(secondAddress, addresses.substr(24) + addresses.substr(0, 24));
    EXPECT_EQ(volume.List(u"home", &after), eListing::Damaged);
    EXPECT_EQ(after, before);
}

TEST(Gpfs, OpensNoFileThatTakesMoreRoomThanTheVolumeHas)
{
    cImageVolume volume("gpfs");
    ASSERT_TRUE(volume.Read(u"direct"));
    const uint64_t inode = volume.RecordOf(u"direct");
    const std::string address(volume.Bytes().Sub(inode + 128, 24).Text());
    for (uint64_t i = 0; i < 16; ++i)
        volume.Put(inode + 128 + 24 * i, address);
    volume.Put(kDescriptor + 142, 2, 1); // blocks of 258 KiB
    volume.Put(inode + 21, 0x40, 1);     // 4 MiB
    EXPECT_FALSE(volume.Read(u"direct"));
}

} // namespace
} // namespace tessaro
