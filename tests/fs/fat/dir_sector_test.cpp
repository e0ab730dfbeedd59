/*
 * Checks IsFatDirSector, which tells from the 512 bytes of a sector alone whether it belongs to a
 * folder. The first test asks it about each sector of a real volume and compares the answers with
 * the sectors that the folders there occupy. The second writes small contents into the root of an
 * empty FAT16 disk, among them texts that nearly pass for entries.
 */
#include "fs/fat/dir_sector.h"

#include "fat_disk.h"
#include "fs/core/walk.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <set>

namespace tessaro {
namespace {

TEST(FatDirSector, KnowsTheFoldersOfAVolumeAndNothingElse)
{
    const std::unique_ptr<cMemoryIO> disk = OpenImage("fat16");
    sPartRecord record(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
    cVFAT volume;
    ASSERT_TRUE(volume.Mount(record));
    std::set<int64_t> folders; // sectors
    // Takes the extents of a folder apart into sector numbers, as a folder may lie in several
    // runs.
    const auto add = [&](const cFSObject &folder) {
        const auto data = volume.OpenObject(folder);
        for (const sExtent &run : data->GetExtents()) {
            for (uint64_t at = 0; at < run.length; at += kBlockSize)
                folders.insert((run.volumeOffset + static_cast<int64_t>(at)) / kBlockSize);
        }
    };
    // The walk starts in the root and adds the folders that it meets; the root's own sectors are
    // added here.
    add(*volume.GetObjectById(volume.GetRootId()));
    WalkFolders(volume, *volume.GetObjectById(volume.GetRootId()), [&](const sWalkStep &step) {
        if (step.object.IsFolder())
            add(step.object);
        return eWalk::Continue;
    });

    for (int64_t sector = 0; sector < disk->GetBlockCount(); ++sector) {
        const cByteView bytes =
            cByteView(disk->Bytes()).Sub(static_cast<uint64_t>(sector) * kBlockSize, kBlockSize);
        // A folder sector that begins with 0 has no entries left to know it by, so the answer
        // there has to be no.
        const bool isBehindTheEnd = bytes.U8(0) == 0;
        // Asserts instead of expecting, so the test stops at the first wrong sector.
        ASSERT_EQ(IsFatDirSector(bytes), folders.contains(sector) && !isBehindTheEnd) << sector;
    }
}

TEST(FatDirSector, LooksAtEveryEntry)
{
    const struct {
        const char *what;
        bool isOne;
        std::function<void(cFatDisk &, uint8_t *)> write;
    } cases[] = {
        {"nothing", false, [](cFatDisk &, uint8_t *) {}},
        {"a file", true,
         [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "TOM'S", .extension = "TXT"}); }},
        {"a file of a device without a clock", true,
         [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "A", .modified = {}}); }},
        {"an impossible date", false,
         [](cFatDisk &disk, uint8_t *at) {
             // Day 1 of month 1 + 12 = 13. A date of all zeros, as in the case before, is accepted
             // though it is no real day either.
             disk.Add(at, {.name = "A", .modified = {0x21 + (12 << 5), 0, 0}});
         }},
        {"an impossible name", false, [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "A*"}); }},
        {"a gap in a name", false, [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "A B"}); }},
        {"a size without data", false,
         [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "A", .size = 5}); }},
        {"a long name", true,
         [](cFatDisk &disk, uint8_t *at) {
             disk.AddLongName(at, u"a name of three pieces, surely");
             disk.Add(at, {.name = "A+B~1"});
         }},
        {"a long name that lacks a piece", false,
         [](cFatDisk &disk, uint8_t *at) {
             // Thirty characters need three pieces of 13, stored from the last to the first. The
             // entry at 32 is piece 2, and numbered 1 it leaves the row without a 2.
             disk.AddLongName(at, u"a name of three pieces, surely");
             at[32] = 1;
             disk.Add(at, {.name = "ANAMEO~1"});
         }},
        {"a long name and no file", false,
         [](cFatDisk &disk, uint8_t *at) { disk.AddLongName(at, u"a name"); }},
        {"a short text that might be a label", false,
         [](cFatDisk &, uint8_t *at) { std::memcpy(at, "Hello there, this is all.", 25); }},
        {"the last letters of a text that might be a folder", false,
         [](cFatDisk &, uint8_t *at) { std::memcpy(at, "2b86dfef67776", 13); }},
        {"the last letters of a text that might be a label", false,
         [](cFatDisk &, uint8_t *at) { std::memcpy(at, "best wishes\r\n", 13); }},
        {"a label", true, [](cFatDisk &disk, uint8_t *at) { disk.Add(at, {.name = "A", .attributes = 8}); }},
        {"two labels", false,
         [](cFatDisk &disk, uint8_t *at) {
             disk.Add(at, {.name = "A", .attributes = 8});
             disk.Add(at, {.name = "B", .attributes = 8});
         }},
        {"something behind the end", false,
         [](cFatDisk &disk, uint8_t *at) {
             disk.Add(at, {.name = "A"});
             // Entry 1 is empty and ends the folder, so a byte in the last entry speaks against
             // it.
             at[500] = 1;
         }},
        {"E5 behind the end", true,
         [](cFatDisk &disk, uint8_t *at) {
             disk.Add(at, {.name = "A"});
             // Fills the other 15 entries to the end of the sector, 32 + 480 = 512. A byte of E5
             // in front marks a deleted entry, so what follows in it is not held against the
             // sector.
             std::memset(at + 32, 0xE5, 480);
         }},
    };
    for (const auto &[what, isOne, write] : cases) {
        // A new disk for each case, so nothing of the one before is left in the root.
        cFatDisk disk(16);
        write(disk, disk.Root());
        EXPECT_EQ(IsFatDirSector({disk.Root(), kBlockSize}), isOne) << what;
    }
}

} // namespace
} // namespace tessaro
