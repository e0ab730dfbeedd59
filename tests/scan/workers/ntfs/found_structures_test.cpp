/*
 * Feeds pieces of an NTFS image to cFoundStructures and checks which records, indexes, folders and
 * boot sectors it collects. Examine takes a sector number and the bytes from there on, and adds
 * what it recognises to the lists of the object. A new object is made wherever results must not
 * mix. Some tests change a copy of the bytes, others change the opened image itself, so there the
 * order of change and examination counts.
 */
#include "scan/workers/ntfs/found/found_structures.h"

#include "ntfs_scan.h"

#include <cstring>
#include <functional>

namespace tessaro::ntfs_scan {
namespace {

class NtfsStructures : public cNtfsScanTest {
protected:
    NtfsStructures() { Open("ntfs"); }
};

TEST_F(NtfsStructures, RecordsAreKnownByTheirHeads)
{
    constexpr uint16_t kNone = UINT16_MAX;
    // The changes to a size set its second byte, which counts 256s: 5 makes an allocated size of
    // 1024 into 1280, which is not a whole number of sectors, and 8 makes it 2048, more than the
    // two sectors passed in. A record that was given up or has no links is still collected, but
    // with flags 0, like a deleted one.
    const struct {
        const char *change;
        std::function<void(uint8_t *)> apply;
        uint16_t flags; // kNone when it is no record then
    } kCases[] = {
        {"none", [](uint8_t *) {}, sFoundRecord::kInUse},
        {"deleted", [](uint8_t *r) { r[record_field::kFlags] = 0; }, 0},
        {"without a name in any folder", [](uint8_t *r) { r[record_field::kLinks] = 0; }, 0},
        {"given up", [](uint8_t *r) { std::memcpy(r, "BAAD", 4); }, 0},
        {"an unknown head", [](uint8_t *r) { r[record_field::kUpdateSequence] = 0x28; }, kNone},
        {"attributes inside the head", [](uint8_t *r) { r[record_field::kAttributes] = 0x20; }, kNone},
        {"no attributes",
         [](uint8_t *r) { std::memcpy(r + record_field::kUsedSize, r + record_field::kAttributes, 2); },
         kNone},
        {"more in use than there is", [](uint8_t *r) { r[record_field::kUsedSize + 1] = 8; }, kNone},
        {"an odd size", [](uint8_t *r) { r[record_field::kAllocatedSize + 1] = 5; }, kNone},
        {"longer than what was read", [](uint8_t *r) { r[record_field::kAllocatedSize + 1] = 8; }, kNone},
    };
    const uint32_t number = NumberOf(u"/Documents/report.docx");
    for (const auto &one : kCases) {
        std::vector<uint8_t> bytes(Record(number), Record(number) + kRecord);
        one.apply(bytes.data());
        cFoundStructures found;
        // The result is 2 for a record, which fills two sectors, and 1 when nothing was
        // recognised.
        EXPECT_EQ(found.Examine(7, bytes), one.flags == kNone ? 1U : 2U) << one.change;
        ASSERT_EQ(found.records.GetCount(), one.flags == kNone ? 0U : 1U) << one.change;
        if (one.flags == kNone)
            continue;
        EXPECT_EQ(found.records[0].flags, one.flags) << one.change;
        EXPECT_EQ(found.records[0].number, number);
        EXPECT_EQ(found.records[0].sector, 7U);
        EXPECT_EQ(found.records.FindPart(found.records[0], sFoundPart::Name)->name, "report.docx");
    }
}

TEST_F(NtfsStructures, OldRecordsDoNotKnowTheirNumber)
{
    uint8_t *record = Record(NumberOf(u"/Documents/report.docx"));
    // The six bytes are the update sequence number and one saved word for each of the two sectors.
    // Moved to 0x2A they cover 0x2C to 0x2F, where newer records keep their number. The offset
    // must change along with them, or the sector ends could not be restored.
    std::memmove(record + 0x2A, record + 0x30, 6); // the array that stands behind the head
    record[record_field::kUpdateSequence] = 0x2A;
    cFoundStructures found;
    found.Examine(0, {record, kRecord});
    ASSERT_EQ(found.records.GetCount(), 1U);
    EXPECT_EQ(found.records[0].number, kNoNumber);
}

TEST_F(NtfsStructures, IndexesTellOfFoldersAndOtherIndexesOfNothing)
{
    // The first block of the root's index.
    uint8_t *const block = At(3112 * kBlockSize);
    cFoundStructures found;
    EXPECT_EQ(found.Examine(3112, {block, 4096}), 1U);
    ASSERT_EQ(found.indexes.size(), 1U);
    EXPECT_TRUE(found.indexes[0].isFirst);
    EXPECT_EQ(RecordNumberOf(found.indexes[0].folder), kRootNumber);
    EXPECT_TRUE(std::ranges::any_of(found.folders, [](const auto &f) { return f.name == "Documents"; }));

    // An index by number has short keys.
    const size_t firstEntry = 24 + cByteView(block, 4096).U32(24);
    block[firstEntry + 10] = 4;
    cFoundStructures other;
    other.Examine(0, {block, 4096});
    EXPECT_TRUE(other.indexes.empty());
    EXPECT_TRUE(other.folders.empty());
}

TEST_F(NtfsStructures, ABootSectorThatNoLoaderFollowsMayBeTheCopy)
{
    cFoundStructures found;
    // The same boot sector is given twice: with the sector behind it, where the loader starts, and
    // alone, as a copy at the end of a volume would stand.
    found.Examine(0, {At(0), 2 * kBlockSize});
    found.Examine(1000, {At(0), kBlockSize});
    ASSERT_EQ(found.bootSectors.size(), 2U);
    EXPECT_TRUE(found.bootSectors[0].hasLoader);
    EXPECT_FALSE(found.bootSectors[1].hasLoader);
    // NTFS leaves the sector of the boot copy out of this count, so the volume takes up 24576
    // sectors.
    EXPECT_EQ(found.bootSectors[0].sectorCount, 24575U);
}

} // namespace
} // namespace tessaro::ntfs_scan
