#include "scan/core/former_volumes.h"

#include "scan/store/virtual_rfs.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

namespace tessaro {
namespace {

constexpr uint32_t kEarly = 1'500'000'000, kLate = 1'700'000'000;

// All its space is in use.
class cFullVFS : public cFakeVFS {
public:
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *,
                                                        const sFreeSpaceOptions &) override
    {
        sFreeSpaceHolder space;
        space.used.Create(8192, true);
        return space;
    }
};

// Where photos begin.
class cPhotos : public cFileByTypeInfoProvider {
public:
    uint32_t GetTypeAt(uint64_t sector) const override { return places.contains(sector); }
    uint32_t TypeIdByFileName(std::u16string_view name) const override { return name.ends_with(u".jpg"); }
    std::u16string_view GetExtensionById(uint32_t) const override { return u"jpg"; }

    std::set<uint64_t> places;
};

// Two volumes on a disk of 4 MiB, each with a file, of which the test tells where it lies.
class FormerVolumes : public testing::Test {
protected:
    void AddVolume(eFsType type, uint64_t firstSector, uint32_t created, int64_t place, uint64_t length)
    {
        auto found = std::make_unique<cVirtualRFS>(type, 5);
        ASSERT_TRUE(found->Mount(range));
        cExtentMap runs;
        runs.AppendRun(place, length);
        found->GetStore().PutFile(16, {5, u"file.jpg", {created, created, created}}, runs);
        results.push_back(
            {.fileSystem = std::move(found), .name = {}, .firstSector = firstSector, .type = type});
    }
    void Mount(eFsType type)
    {
        auto mounted = std::make_unique<cFakeVFS>();
        mounted->type = type;
        range.SetExtension(std::move(mounted));
    }
    // For each volume, whether its file is said to be overwritten.
    std::vector<bool> Flag()
    {
        FlagFilesOfFormerVolumes(results, &types, range);
        std::vector<bool> flags;
        for (const sScanResultEntry &result : results)
            flags.push_back((result.fileSystem->GetStore().FindObject(16)->flags & vrfs_flag::kOverwritten) !=
                            0);
        return flags;
    }
    // The image of a disc of 2 MiB.
    void MountDisc()
    {
        Mount(eFsType::Iso9660);
        static_cast<cFakeVFS *>(range.Find<cVFS>())->blockCount = 4096;
    }
    void PutDescriptorOfDisc(size_t sector, uint8_t halfMegabytes)
    {
        uint8_t *descriptor = &disk.Bytes()[sector * 512];
        std::memcpy(descriptor, "\1CD001", 6);
        descriptor[81] = halfMegabytes; // in blocks of 2 KiB
        descriptor[129] = 8;
    }
    void PutExFatBootSector(size_t at)
    {
        uint8_t *sector = &disk.Bytes()[at];
        std::memcpy(sector,
                    "\xEB\x76\x90"
                    "EXFAT   ",
                    11);
        const uint64_t sectors = 4096;
        std::memcpy(sector + 72, &sectors, 8);
        sector[80] = 24; // the FAT, its length, the clusters, how many, the root
        sector[84] = 8;
        sector[88] = 32;
        sector[92] = 200;
        sector[96] = 4;
        sector[108] = 9; // 512 bytes, and 8 such in a cluster
        sector[109] = 3;
        sector[110] = 1;
        sector[510] = 0x55;
        sector[511] = 0xAA;
    }

    cMemoryIO disk{std::vector<uint8_t>(4 << 20)};
    sPartRecord range{disk, 0, 8192};
    cPhotos types;
    std::vector<sScanResultEntry> results;
};

TEST_F(FormerVolumes, LoseWhatALaterOneHasWritten)
{
    AddVolume(eFsType::Ext, 0, kEarly, 1 << 20, 100'000);
    AddVolume(eFsType::Ntfs, 0, kLate, (1 << 20) + 65536, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

TEST_F(FormerVolumes, KeepWhatNobodyHasWrittenOver)
{
    AddVolume(eFsType::Ext, 0, kEarly, 1 << 20, 65536);
    AddVolume(eFsType::Ntfs, 0, kLate, (1 << 20) + 65536, 4096);
    EXPECT_EQ(Flag(), (std::vector{false, false}));
}

TEST_F(FormerVolumes, AreThoseThatAreNotMountedWhereACameraHasAWrongClock)
{
    Mount(eFsType::ExFat);
    AddVolume(eFsType::ExFat, 32, kEarly, 1 << 20, 4096);
    results.back().bootSector = 0;
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{false, true}));
}

TEST_F(FormerVolumes, LoseWhatADeletedFileOfALaterOneHolds)
{
    Mount(eFsType::Ntfs);
    for (const bool isLater : {true, false}) { // else it may be left of themselves
        results.clear();
        AddVolume(eFsType::Ntfs, 0, isLater ? kLate : kEarly, 1 << 20, 100'000);
        results[0].fileSystem->GetStore().AddFlags(16, vrfs_flag::kDeleted);
        AddVolume(eFsType::Ext, 0, kEarly, (1 << 20) + 50'000, 100'000);
        EXPECT_EQ(Flag(), (std::vector{false, isLater}));
    }
}

// On a whole disk the place of a volume that has no files yet, and of a former one whose start is lost, is
// known by the partition alone.
TEST_F(FormerVolumes, LoseWhatTheVolumeOnAPartitionUses)
{
    sPartRecord partition(disk, 4096, 4096);
    partition.SetExtension(std::make_unique<cFullVFS>()); // NTFS
    range.SetExtension(std::make_unique<cPartitionsWithin>(std::vector{&partition}));
    AddVolume(eFsType::ExFat, 4133, kLate, 3 << 20, 4096);
    AddVolume(eFsType::ExFat, 37, kLate, 1 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// Both begin in one place, and the later one has no files yet.
TEST_F(FormerVolumes, MayHaveTheTypeOfTheMountedOne)
{
    range.SetExtension(std::make_unique<cFullVFS>()); // with blocks of 512 bytes
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 4096);
    results.back().blockSize = 4096;
    AddVolume(eFsType::Ntfs, 0, kEarly, 2 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

TEST_F(FormerVolumes, TheMountedOneIsNone)
{
    Mount(eFsType::Ntfs);
    AddVolume(eFsType::Ext, 0, kLate, 1 << 20, 4096);
    AddVolume(eFsType::Ntfs, 0, kEarly, 1 << 20, 4096);
    results.back().rating = 0;
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// Its formatting has blanked both ends, though it counts them as free.
TEST_F(FormerVolumes, LoseWhatTheFormattingOfTheMountedOneHasBlanked)
{
    Mount(eFsType::Xfs);
    AddVolume(eFsType::Ntfs, 0, kEarly, (4 << 20) - 4096, 4096);
    AddVolume(eFsType::Ntfs, 0, kEarly, (4 << 20) - (132 << 10), 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// A bad sector in its metadata keeps the scan from taking it over.
TEST_F(FormerVolumes, AMountedOneKeepsItsFilesWhenItHadToBeRebuilt)
{
    range.SetExtension(std::make_unique<cFullVFS>()); // NTFS
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 4096);
    AddVolume(eFsType::Ext, 0, kEarly, 1 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{false, true}));
}

// The image has the volume of the test above, from its second sector on.
TEST_F(FormerVolumes, AVolumeInADiskImageDoesNoHarmToTheImage)
{
    constexpr int64_t kImage = 1 << 20;
    PutExFatBootSector(kImage + 512);
    AddVolume(eFsType::Ntfs, 0, kEarly, kImage, 3 << 20);
    AddVolume(eFsType::ExFat, kImage / 512 + 33, kLate, kImage + 65536, 4096);
    results.back().bootSector = kImage / 512 + 1;
    EXPECT_EQ(Flag(), (std::vector{false, false}));
    // Nor is it lost when the image is a file in use.
    Mount(eFsType::Ntfs);
    EXPECT_EQ(Flag(), (std::vector{false, false}));
    EXPECT_FALSE(results.back().isFormer);
}

TEST_F(FormerVolumes, ADeletedDiskImageDoesNoHarmToTheVolumeInIt)
{
    Mount(eFsType::Ntfs);
    PutExFatBootSector(1 << 20);
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 3 << 20);
    results.back().fileSystem->GetStore().AddFlags(16, vrfs_flag::kDeleted);
    AddVolume(eFsType::ExFat, (1 << 20) / 512 + 32, kEarly, (1 << 20) + 65536, 4096);
    results.back().bootSector = (1 << 20) / 512;
    EXPECT_EQ(Flag(), (std::vector{false, false}));
    EXPECT_TRUE(results.back().isFormer); // deleted with the image
}

// Something that was written there and deleted since has their place.
TEST_F(FormerVolumes, LoseWhatBeginsAsNoFileDoesWhereOthersOfItsKindAreStillThere)
{
    Mount(eFsType::ExFat);
    AddVolume(eFsType::Ntfs, 0, kEarly, 1 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{false})); // perhaps nobody knows such photos by their content
    cExtentMap runs;
    runs.AppendRun(2 << 20, 4096);
    results[0].fileSystem->GetStore().PutFile(17, {5, u"other.jpg"}, runs);
    types.places = {(2 << 20) / 512};
    std::memcpy(&disk.Bytes()[1 << 20], "\xFF\xD8\xFF\xEE", 4);
    EXPECT_EQ(Flag(), (std::vector{false})); // a photo, though of a program that nobody knows
    disk.Bytes()[1 << 20] = 0;
    EXPECT_EQ(Flag(), (std::vector{true}));
}

// The volume in use has a partition, and is rebuilt like the others.
TEST_F(FormerVolumes, AreToldFromTheMountedOne)
{
    sPartRecord partition(disk, 2048, 6144);
    auto mounted = std::make_unique<cFakeVFS>(); // NTFS
    mounted->Add(u"file.jpg").object.modified = kLate;
    partition.SetExtension(std::move(mounted));
    range.SetExtension(std::make_unique<cPartitionsWithin>(std::vector{&partition}));
    AddVolume(eFsType::Ntfs, 2048, kEarly, 2 << 20, 4096);
    AddVolume(eFsType::Ntfs, 2048, kLate, 3 << 20, 4096);
    AddVolume(eFsType::ExFat, 0, kEarly, 2 << 20, 4096); // on the whole disk
    AddVolume(eFsType::ExFat, 0, kEarly, 1 << 19, 4096); // on a partition before it
    for (const sScanResultEntry &result : results)
        result.fileSystem->GetStore().LinkObjectsIntoTree(nullptr);
    Flag();
    std::vector<bool> former;
    for (const sScanResultEntry &result : results)
        former.push_back(result.isFormer);
    EXPECT_EQ(former, (std::vector{true, false, true, false}));
}

// A disc counts no free blocks.
TEST_F(FormerVolumes, LoseAllThatLayUnderTheImageOfADisc)
{
    MountDisc();
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 4096);
    AddVolume(eFsType::ExFat, 0, kLate, 3 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));

    // The image has a partition of its own.
    PutExFatBootSector(1 << 19);
    disk.Bytes()[(1 << 19) + 73] = 8; // of 2048 sectors
    results.back().bootSector = 1024;
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// The file system of such a disc may end before its image does.
TEST_F(FormerVolumes, LoseWhatLayUnderTheEndOfAnImage)
{
    Mount(eFsType::Udf);
    PutDescriptorOfDisc(64, 4);
    AddVolume(eFsType::Ntfs, 0, kLate, 1 << 20, 4096);
    AddVolume(eFsType::ExFat, 0, kLate, 3 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// The disc's file system has a partition of 1 MiB. Its image also has one from which a computer starts, with
// free space.
TEST_F(FormerVolumes, LoseWhatLayUnderTheOtherPartitionsOfAnImage)
{
    sPartRecord partition(disk, 64, 2048);
    auto disc = std::make_unique<cFakeVFS>();
    disc->type = eFsType::Iso9660;
    disc->blockCount = 2048;
    partition.SetExtension(std::move(disc));
    range.SetExtension(std::make_unique<cPartitionsWithin>(std::vector{&partition}));
    PutDescriptorOfDisc(64, 4);
    PutDescriptorOfDisc(128, 2);
    AddVolume(eFsType::Ntfs, 0, kLate, (2 << 20) - 4096, 4096);
    AddVolume(eFsType::ExFat, 0, kLate, 2 << 20, 4096);
    EXPECT_EQ(Flag(), (std::vector{true, false}));
}

// On a stick that was formatted after it, and has lost its first sector.
TEST_F(FormerVolumes, AreTheImageOfADiscWhereALaterOneStandsInIt)
{
    MountDisc();
    AddVolume(eFsType::ExFat, 0, kEarly, 1 << 20, 4096);
    types.places = {2048};
    EXPECT_EQ(Flag(), (std::vector{false}));

    // Its boot sector tells as much of a volume without photos.
    types.places = {};
    PutExFatBootSector(1 << 19);
    results.back().bootSector = 1024;
    EXPECT_EQ(Flag(), (std::vector{false}));
}

} // namespace
} // namespace tessaro
