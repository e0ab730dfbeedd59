/*
 * Mounts an exFAT image held in memory, damages chosen bytes of it and checks what can still be
 * listed and read. Mount detects the volume on the disk as it is at that moment, so the tests call
 * it again after an edit. CountFiles lists one folder and checks how the listing ended, while the
 * fixture, as the event sink, gathers the damages that are reported on the way.
 */
#include "fs/exfat/vexfat.h"

#include "fs/core/events.h"
#include "fs/detection/detect_manager.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

// Installs itself as the event sink for as long as it lives. The destructor takes it out again, or
// later events would go to an object that is gone.
class ExFatVolume : public testing::Test, public cEventSink {
protected:
    ExFatVolume() : disk(OpenImage("exfat")) { InstallEventSink(this); }
    ~ExFatVolume() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        if (const auto *damaged = dynamic_cast<const sFolderDamaged *>(&event))
            damages.push_back(damaged->offset);
    }

    std::unique_ptr<cVFS> Mount()
    {
        record = sPartRecord(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        return cVFSDetectManager().Detect(record);
    }

    // Counts files but not folders, and goes on to the end because the callback returns true. A
    // folder that cannot be found makes value() throw, which fails the test.
    static size_t CountFiles(cVFS &volume, std::u16string_view folder, eListing expected)
    {
        size_t count = 0;
        const auto countIt = [&count](const cFSObject &object) {
            count += object.kind == eFsObject::File;
            return true;
        };
        EXPECT_EQ(volume.EnumerateFolder(volume.FindObjectByPath(folder, 0).value(), countIt), expected);
        return count;
    }

    std::unique_ptr<cMemoryIO> disk;
    sPartRecord record;
    std::vector<int64_t> damages;
};

TEST_F(ExFatVolume, IsReadWhole)
{
    const auto volume = Mount();
    ASSERT_TRUE(volume);
    EXPECT_EQ(ListFileSystem(*volume), ListOfImage("exfat"));
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"VOL1");
}

TEST_F(ExFatVolume, SharesWhatItsClonesHaveSeen)
{
    const auto volume = Mount();
    // The clone is made before the lookup and can still open the file, so what one of them sees
    // later reaches the other as well. A volume from another Mount shares nothing with them.
    const auto clone = volume->Clone();
    const auto file = volume->FindObjectByPath(u"/Documents/small-note.txt", 0);
    ASSERT_TRUE(file && clone);
    ASSERT_TRUE(clone->OpenObject(*file));
    EXPECT_EQ(clone->OpenObject(*file)->GetSize(), file->size);
    EXPECT_EQ(clone->GetObjectPath(*file), u"/Documents/small-note.txt");

    const auto stranger = Mount();
    EXPECT_FALSE(stranger->OpenObject(*file)) << "it has not seen the folder";
    EXPECT_FALSE(stranger->GetObjectById(file->id));
}

TEST_F(ExFatVolume, GivesWhatIsLeftOfADamagedFolder)
{
    const auto volume = Mount();
    const size_t all = CountFiles(*volume, u"/Many", eListing::Complete);
    const auto folder = volume->OpenObject(*volume->FindObjectByPath(u"/Many", 0));
    // The third sector of the folder. Each pass overwrites the same 512 bytes, so nothing has to
    // be restored in between.
    uint8_t *const sector = disk->Bytes().data() + folder->MapToDevice(1024);
    for (const int fill : {0x00, 0x61, 0x85, 0xFF}) {
        std::memset(sector, fill, 512);
        // Without this the fill of zeros would begin with an end mark; now the zeros come behind
        // an entry that is none.
        sector[0] = 0xFF;
        damages.clear();
        const size_t left = CountFiles(*Mount(), u"/Many", eListing::Damaged);
        EXPECT_LT(left, all) << fill;
        // A sector has 16 entries and a file takes at least three, so the sector touches six files
        // at most, for example one entry of a first file and five whole ones. Seven leaves one to
        // spare.
        EXPECT_GE(left, all - 7) << fill;
        EXPECT_FALSE(damages.empty());
    }
}

TEST_F(ExFatVolume, TellsALostSectorFromTheEndOfAFolder)
{
    const auto volume = Mount();
    const size_t all = CountFiles(*volume, u"/Many", eListing::Complete);
    const auto folder = volume->OpenObject(*volume->FindObjectByPath(u"/Many", 0));
    uint8_t *const entries = disk->Bytes().data() + folder->MapToDevice(0);
    // A sector of nothing but zeros counts as lost, and the files behind it are still found. One
    // byte other than zero in its last entry makes the empty first entry a real end, so the folder
    // is complete and has no files.
    std::memset(entries, 0, 512);
    EXPECT_GE(CountFiles(*Mount(), u"/Many", eListing::Damaged), all - 7);
    entries[511] = 1; // what some devices leave behind the one empty entry that they write
    EXPECT_EQ(CountFiles(*Mount(), u"/Many", eListing::Complete), 0u);
}

TEST_F(ExFatVolume, ListsItsFoldersThoughTheFirstSectorsOfTheFatAreLost)
{
    const size_t all = CountFiles(*Mount(), u"/Many", eListing::Complete);
    uint8_t *const fat = disk->Bytes().data() + ReadExFatBootSector(disk->Bytes())->clusters.fatStart;
    // An entry of the FAT takes four bytes, so this clears the first 128 and then the first 1024
    // of them. The root must still give enough to find /Many, whose files are all listed although
    // the listing is called damaged.
    for (const size_t lost : {kBlockSize, 8 * kBlockSize}) {
        std::memset(fat, 0, lost);
        const auto volume = Mount();
        EXPECT_GT(CountFiles(*volume, u"/", eListing::Damaged), 0u);
        EXPECT_EQ(CountFiles(*volume, u"/Many", eListing::Damaged), all) << lost;
    }
}

TEST_F(ExFatVolume, ListsWhatIsLeftOfANameAsDamaged)
{
    const auto volume = Mount();
    const auto file = volume->FindObjectByPath(u"/Documents/exact-cluster.bin", 0);
    // The name has 17 characters. Entry 3 of the set, behind the file, its data and the first 15
    // characters, holds the final "in", so the name that is left ends in ".b". The size stands in
    // an entry that is untouched.
    std::memset(disk->Bytes().data() + volume->GetObjectRecordOffset(*file) + 3 * 32, 0xFE, 32);
    const auto damaged = Mount();
    CountFiles(*damaged, u"/Documents", eListing::Damaged);
    const auto left = damaged->FindObjectByPath(u"/Documents/exact-cluster.b", 0);
    ASSERT_TRUE(left);
    EXPECT_EQ(left->size, file->size);
}

TEST_F(ExFatVolume, ReadsZerosWhereNothingWasWritten)
{
    auto volume = Mount();
    const auto file = volume->FindObjectByPath(u"/Documents/small-note.txt", 0);
    std::vector<uint8_t> expected = volume->OpenObject(*file)->ReadAll(100).value();
    // The order matters: expected is only ever cleared further, from byte 5 on and then from byte
    // 0, so it could not get back the five bytes if 0 came first.
    for (const uint8_t written : {uint8_t{5}, uint8_t{0}}) {
        // The lowest byte of the length that was really written, in the second entry of the set.
        // The size of the file is a field of its own and must not change with it.
        disk->Bytes()[static_cast<size_t>(volume->GetObjectRecordOffset(*file)) + 32 + 8] = written;
        std::fill(expected.begin() + written, expected.end(), uint8_t{0});
        volume = Mount();
        const auto now = volume->FindObjectByPath(u"/Documents/small-note.txt", 0);
        EXPECT_EQ(now->size, expected.size());
        EXPECT_EQ(volume->OpenObject(*now)->ReadAll(100), expected);
    }
}

TEST_F(ExFatVolume, MountsByTheCopyOfItsBootSector)
{
    std::memset(disk->Bytes().data(), 0, 512);
    const auto volume = Mount();
    ASSERT_TRUE(volume);
    EXPECT_TRUE(volume->UsedBackupMetadata());

    // A volume that was formatted again may still have the copy of the old one.
    const std::unique_ptr<cMemoryIO> fat = OpenImage("fat12");
    // Now the first sector is a good one of another file system, so the copy must not be taken
    // although it is still intact.
    std::copy_n(fat->Bytes().begin(), 512, disk->Bytes().begin());
    EXPECT_FALSE(cVExFAT::ProbeBackup(*disk, record));
}

TEST_F(ExFatVolume, TellsWhichClustersAreUsed)
{
    const auto volume = Mount();
    auto space = volume->CreateFreeSpaceInfo(nullptr, {});
    ASSERT_TRUE(space);
    EXPECT_EQ(space->used.GetSize(), volume->GetBlockCount());
    const auto file = volume->OpenObject(*volume->FindObjectByPath(u"/fragmented-a.bin", 0));
    for (const sExtent &run : file->GetExtents()) {
        // Turns the byte offset of a run into the number of its first cluster; the map starts at
        // firstSector and not at the start of the disk. Only this first cluster of each run is
        // looked at.
        const uint64_t unit =
            (static_cast<uint64_t>(run.volumeOffset) / 512 - space->firstSector) / space->sectorsPerUnit;
        EXPECT_EQ(space->used.CountSetRun(unit, unit + 1), 1u);
    }
    // The last cluster is free in this image, so a map with every bit set would fail here.
    EXPECT_FALSE(space->used.TestBit(volume->GetBlockCount() - 1));
}

} // namespace
} // namespace tessaro
