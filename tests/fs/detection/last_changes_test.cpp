// A volume that was pulled out says that changes wait in its log; one that was unmounted does not.

#include "fs/core/events.h"
#include "fs/detection/detect_manager.h"
#include "support/fs/image_volume.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// As a system writes it that was not given the time to unmount the volume.
struct sPulledOut {
    const char *image;
    // Changes the bytes of an image so that its log looks as if it were still in use.
    void (*mark)(cImageVolume &volume);
};

// GoogleTest finds this by its name and shows the image in place of the raw bytes of the struct.
void PrintTo(const sPulledOut &volume, std::ostream *out) { *out << volume.image; }

class LastChanges : public testing::TestWithParam<sPulledOut>, public cEventSink {
protected:
    LastChanges() { InstallEventSink(this); }
    ~LastChanges() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        // Adds one for a match and nothing otherwise, so other events do not disturb the count.
        warnings += event.category == eEventCategory::FileSystems &&
                    event.code == sFileSystemEvent::kLacksLastChanges;
    }

    int warnings = 0;
};

void MarkExt(cImageVolume &volume)
{
    // Sets the feature bit that asks for recovery and keeps the others. The journal's superblock
    // must agree: a start of zero means an empty log, so it gets a big-endian 1.
    volume.Put(1024 + 96, volume.Bytes().U32(1024 + 96) | 4, 4);
    const uint64_t journal = volume.Search(std::string_view("\xC0\x3B\x39\x98\0\0\0\4", 8));
    volume.Put(journal + 28, std::string_view("\0\0\0\1", 4));
}

// The records of unmounting become others.
void MarkXfs(cImageVolume &volume)
{
    // Log records start on a block of 512 bytes. The flags of the first operation lie 9 bytes into
    // the block after the header, and clearing them takes away the mark of an unmount.
    for (uint64_t at = 0; at < volume.Bytes().Size(); at += 512) {
        if (volume.Bytes().Sub(at).StartsWith("\xFE\xED\xBA\xBE"))
            volume.Put(at + 512 + 9, 0, 1);
    }
}

void MarkNtfs(cImageVolume &volume)
{
    // Object 2 is the log file. Its restart page gets a restart area at 48 in which a client is in
    // use and the flag of a clean volume is not set.
    const auto log = volume->OpenObject(volume->GetObjectById(2).value());
    const auto page = static_cast<uint64_t>(log->MapToDevice(0));
    volume.Put(page, "RSTR");
    volume.Put(page + 16, 4096, 4);
    volume.Put(page + 24, 48, 2);
    volume.Put(page + 48, 7, 8); // its sequence number
    volume.Put(page + 48 + 12, 0, 2);
    volume.Put(page + 48 + 14, 0, 2);
}

void MarkHfsPlus(cImageVolume &volume)
{
    // One factor is widened first, since block number times block size may not fit in 32 bits.
    const uint64_t description = uint64_t{volume.Bytes().U32Be(1024 + 12)} * volume.Bytes().U32Be(1024 + 40);
    const uint64_t journal = volume.Bytes().U64Be(description + 36);
    volume.Put(journal, "xLNJ"); // by a Mac with an Intel processor
    // The log is empty when its end equals its start, so the end is moved 512 bytes on.
    volume.Put(journal + 16, volume.Bytes().U64(journal + 8) + 512, 8);
}

// The last two need one number each: the state of the JFS superblock, and the address of the log
// tree in that of Btrfs, which is zero when there is none.
INSTANTIATE_TEST_SUITE_P(
    Volumes, LastChanges,
    testing::Values(sPulledOut{"ext4", MarkExt}, sPulledOut{"xfs", MarkXfs}, sPulledOut{"ntfs", MarkNtfs},
                    sPulledOut{"hfsx", MarkHfsPlus},
                    sPulledOut{"jfs", [](cImageVolume &volume) { volume.Put(0x8000 + 40, 1, 4); }},
                    sPulledOut{"btrfs", [](cImageVolume &volume) { volume.Put(0x10000 + 96, 4096, 8); }}));

TEST_P(LastChanges, AreMissedOnlyWhereTheyWaitInTheLog)
{
    cImageVolume volume(GetParam().image);
    EXPECT_FALSE(volume->LacksLastChanges());
    GetParam().mark(volume);
    EXPECT_TRUE(volume->LacksLastChanges());
    EXPECT_TRUE(volume->Clone()->LacksLastChanges());

    sPartRecord record(*volume.disk, 0, static_cast<uint64_t>(volume.disk->GetBlockCount()));
    ASSERT_TRUE(cVFSDetectManager().DetectAndAttach(record));
    // The count runs from the start of the test, so mounting the unmarked image and asking
    // LacksLastChanges must not have warned.
    EXPECT_EQ(warnings, 1);
}

} // namespace
} // namespace tessaro
