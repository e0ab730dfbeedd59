// What it costs a disk to be opened: its partitions are looked for, and its file systems mounted.

#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "storage/storage_manager.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

namespace tessaro {
namespace {

struct sWatch {
    std::function<bool(int64_t block)> isBad = [](int64_t) { return false; };
    int reads = 0;
    // A multiset, so that a block which fails twice is kept twice.
    std::multiset<int64_t> failures = {};
};

// Takes note of the reads of a disk and of its clones, as those who use the disk see them.
class cWatchedDisk : public cMemoryIO {
public:
    // The watch is held by reference and must outlive the disk. Clone copies that reference, so
    // the reads of clones are counted in the same place.
    cWatchedDisk(const cMemoryIO &content, sWatch &watch) : cMemoryIO(content), watch_(watch) {}

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cWatchedDisk>(*this); }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override
    {
        // One call counts as one read, however many blocks it asks for.
        ++watch_.reads;
        uint32_t good = 0;
        // Reads up to the first bad block and notes that one alone. With 8 blocks wanted from 16
        // and block 19 bad, blocks 16 to 18 are read and 19 is noted; those behind it are not
        // tried.
        while (good < count && !watch_.isBad(first + good))
            ++good;
        if (good < count)
            watch_.failures.insert(first + good);
        return cMemoryIO::ReadRange(first, buffer, good, readMap);
    }

    sWatch &watch_;
};

sWatch Open(const cMemoryIO &content, sWatch watch = {})
{
    cVFSDetectManager detector;
    // The disk refers to the parameter watch. The manager that owns the disk is a temporary and is
    // gone at the end of this statement, before watch is handed back.
    cQRNLStorageManager(detector).AddStorage(std::make_unique<cWatchedDisk>(content, watch));
    return watch;
}

TEST(OpeningADisk, TellsTheBlocksThatItsVolumeUsesUnlessItIsTooOld)
{
    for (const char *name : {"ntfs", "ext4", "exfat"}) {
        const auto image = OpenImage(name);
        sPartRecord record(*image, 0, static_cast<uint64_t>(image->GetBlockCount()));
        cVFSDetectManager detector;
        ASSERT_TRUE(detector.DetectAndAttach(record)) << name;
        const std::vector<uint64_t> blocks = detector.SampleUsedBlocks(record, 64, 1'000'000'000);
        // More than 16 and at most 64 blocks, the first of which is block 0. With the greater last
        // argument the same volume counts as too old and gives no sample.
        EXPECT_TRUE(blocks.size() > 16 && blocks.size() <= 64 && blocks.front() == 0) << name;
        EXPECT_TRUE(detector.SampleUsedBlocks(record, 64, 4'000'000'000).empty()) << name;
    }
}

TEST(OpeningADisk, TellsWhetherTheFoldersOfItsVolumeAreWhole)
{
    const auto image = OpenImage("ext4");
    sPartRecord record(*image, 0, static_cast<uint64_t>(image->GetBlockCount()));
    const cVFSDetectManager detector;
    uint64_t objects = 0;
    EXPECT_TRUE(detector.CountObjects(record, objects));
    const std::unique_ptr<cVFS> volume = detector.Detect(record);
    uint64_t listed = 2; // "." and ".." of the root
    WalkFolders(*volume, *volume->GetObjectById(volume->GetRootId()), [&](const sWalkStep &step) {
        // A folder counts for its own entry and for "." and ".." inside it. A root with one folder
        // and two files would give 2 + 3 + 2 = 7.
        listed += step.object.IsFolder() ? 3 : 1;
        return eWalk::Continue;
    });
    EXPECT_EQ(objects, listed) << "each folder once";

    // Half of a striped volume, beside a blank disk.
    constexpr size_t kStripe = 16384;
    // Zeros every second stripe, beginning with the second, so the start of the volume stays and
    // it can still be recognised while parts of its folders are gone. The count must then either
    // fail or come out smaller.
    for (size_t at = kStripe; at + kStripe <= image->Span().size(); at += 2 * kStripe)
        std::ranges::fill(image->Span().subspan(at, kStripe), uint8_t{0});
    uint64_t fewer = 0;
    EXPECT_TRUE(!detector.CountObjects(record, fewer) || fewer < objects);
}

TEST(OpeningADisk, ReadsLittleAndAsksForNoBadBlockTwice)
{
    for (const char *name : {"gpt",           "apfs",      "mbr-logical", "ntfs",       "fat32",      "exfat",
                             "hfs",           "hfsplus",   "reiserfs",    "jfs",        "jfs2",       "xfs",
                             "md-raid5-0.90", "ddf-raid6", "lvm2-0",      "iso-joliet", "udf-linux",  "vmfs5",
                             "nss32",         "nxfs",      "refs1",       "refs3-4k",   "ntfs-dedup", "gpfs",
                             "ext4",          "ufs2",      "btrfs",       "zfs-mirror", "zfs"}) {
        const auto image = OpenImage(name);
        EXPECT_LE(Open(*image).reads, 100) << name;

        // In turn, the damages are the first block, every eighth block, scattered blocks past 40
        // together with the last 19, and the whole disk.
        const int64_t end = image->GetBlockCount();
        const std::function<bool(int64_t)> kDamages[] = {
            [](int64_t block) { return block == 0; },
            [](int64_t block) { return block % 8 == 7; },
            [end](int64_t block) { return block > 40 && (block % 64 == 0 || block > end - 20); },
            [](int64_t) { return true; },
        };
        for (const auto &isBad : kDamages) {
            const std::multiset<int64_t> failures = Open(*image, {isBad}).failures;
            // The set drops repetitions, so equal sizes mean that no block failed twice.
            EXPECT_EQ(failures.size(), std::set(failures.begin(), failures.end()).size())
                << name << &isBad - kDamages;
        }
    }
}

TEST(OpeningADisk, MountsADiscBesideThePartitionFromWhichItBoots)
{
    std::unique_ptr<cMemoryIO> stick = OpenImage("iso-joliet");
    const auto end = static_cast<uint32_t>(stick->GetBlockCount());
    // Two partition entries of four little-endian words each. The first is marked active, has type
    // 0 and spans the whole disc from block 0; the second has type 0xEF and takes 8 blocks from
    // block 100. An ISO 9660 disc leaves its first 32 KiB to the system, so a partition table
    // there does not harm it.
    const uint32_t entries[] = {0x80, 0, 0, end, 0, 0xEF, 100, 8};
    std::memcpy(&stick->Span()[446], entries, sizeof entries);
    std::memcpy(&stick->Span()[510], "\x55\xAA", 2);

    cVFSDetectManager detector;
    cQRNLStorageManager storages(detector);
    const cPartTree &tree = storages.AddStorage(std::move(stick)).tree;
    const auto &partitions = tree.GetItems().front()->GetChildren();
    // The entry that covers the disc has to be kept although its type is 0 and the other partition
    // lies within it.
    ASSERT_EQ(partitions.size(), 2u);
    cVFS *disc = partitions.front()->record.Find<cVFS>();
    ASSERT_TRUE(disc);
    EXPECT_TRUE(HoldsExactly(*disc, ListOfImage("iso-joliet")));
}

} // namespace
} // namespace tessaro
