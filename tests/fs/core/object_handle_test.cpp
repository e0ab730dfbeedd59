/*
 * Tests reading a file through the runs that map it to a volume, and what becomes of sectors that
 * cannot be read. A map and a disk in memory go into a handle, whose ReadAt returns how many bytes
 * it got, so that a short count tells of lost data. ReadBytesTolerant is tested on a disk
 * directly, with eBadSectors choosing between zeros, markers and an early end. The other tests
 * cover clones, holes, comparison and the handle as a stream.
 */
#include "fs/core/object_handle.h"

#include "fs/core/obj_handle_io_target.h"
#include "io/defects.h"
#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"
#include "support/failing_io.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <numeric>

namespace tessaro {
namespace {

// A volume of which byte i is i / 16, so that neighbours differ soon.
std::shared_ptr<cBaseIO> MakeVolume()
{
    std::vector<uint8_t> bytes(16384);
    // The values run from 1 to 255 and are never 0, so a zero in a buffer cannot come from the
    // volume. Offsets 0 and 4096 give 1 and 2, so a run read 4096 bytes off shows.
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(1 + i / 16 % 255);
    return std::make_shared<cMemoryIO>(std::move(bytes));
}

uint8_t ByteOfVolume(size_t at) { return static_cast<uint8_t>(1 + at / 16 % 255); }

TEST(ObjectHandle, ReadsAcrossRunsAndHoles)
{
    // Data, a gap from 4096, a sparse run from 8192 and data at 9192. From 9292 up to the size no
    // run follows, and that must read as zeros too.
    cExtentMap runs;
    runs.InsertRun(0, 4096, 4096);
    runs.InsertRun(8192, kSparse, 1000);
    runs.InsertRun(9192, 300, 100);
    cDirectlyMappedObjectHandle file(MakeVolume(), runs, 10000);

    std::vector<uint8_t> expected(10000);
    for (size_t i = 0; i < 4096; ++i)
        expected[i] = ByteOfVolume(4096 + i);
    for (size_t i = 0; i < 100; ++i)
        expected[9192 + i] = ByteOfVolume(300 + i);

    std::vector<uint8_t> whole(20000, 0xCC);
    ASSERT_EQ(file.ReadAt(0, whole), 10000u);
    whole.resize(10000);
    EXPECT_EQ(whole, expected);

    // Steps of 101 put the borders of the runs at changing places within a piece. The last offset
    // is 99 * 101 = 9999, where one byte is left.
    for (size_t offset = 0; offset < 10100; offset += 101) {
        std::vector<uint8_t> piece(333, 0xCC);
        piece.resize(file.ReadAt(offset, piece));
        ASSERT_EQ(piece.size(), std::min<size_t>(333, 10000 - std::min<size_t>(offset, 10000)));
        ASSERT_TRUE(std::equal(piece.begin(), piece.end(), expected.begin() + static_cast<ptrdiff_t>(offset)))
            << offset;
    }
    // Adding a length to this offset would wrap around to a small number.
    EXPECT_EQ(file.ReadAt(UINT64_MAX, whole), 0u);
}

// What a scan could not find of a file's beginning must not be copied as zeros.
TEST(ObjectHandle, DoesNotReadBeforeTheFirstKnownRun)
{
    cExtentMap runs;
    // A gap between runs reads as zeros in such a map, but this one before the first run gives
    // nothing.
    runs.InsertRun(512, 0, 512);
    cDirectlyMappedObjectHandle file(MakeVolume(), runs, 1024);
    std::vector<uint8_t> buffer(1024);
    EXPECT_EQ(file.ReadAt(0, buffer), 0u);
    EXPECT_EQ(file.ReadAt(512, buffer), 512u);
}

// The file is blocks 1 to 10 of the disk, so three good sectors, 1536 bytes, come before bad block
// 4. A read from 700 ends at the same border, after 836 bytes.
TEST(ObjectHandle, EndsBeforeABadSectorOrMarksIt)
{
    auto disk = std::make_shared<cFailingIO>(100);
    disk->Fails().badBlocks = {4, 5, 9};
    cExtentMap runs;
    runs.AppendRun(512, 10 * 512);

    std::vector<uint8_t> buffer(10 * 512);
    cDirectlyMappedObjectHandle honest(disk, runs, buffer.size());
    EXPECT_EQ(honest.ReadAt(0, buffer), 3u * 512);
    EXPECT_EQ(honest.ReadAt(700, buffer), 3u * 512 - 700);

    cDirectlyMappedObjectHandle marking(disk, runs, buffer.size(), eBadSectors::Mark);
    // The read starts within a sector, yet the marked stretches must follow the sectors of the
    // disk and not the start of the request.
    ASSERT_EQ(marking.ReadAt(100, std::span(buffer).subspan(100)), buffer.size() - 100);
    for (int64_t block = 2; block <= 10; ++block) {
        const cByteView content = cByteView(buffer).Sub(static_cast<uint64_t>(block - 1) * 512, 512);
        if (disk->IsBad(block))
            EXPECT_EQ(std::accumulate(content.begin(), content.end(), 0), 512 * kBadSectorMarker) << block;
        else
            EXPECT_EQ(NumberOfBlock(content), block);
    }

    std::vector<uint8_t> viewed(buffer.size());
    // The handle beneath still ends at bad sectors, and the wrapper puts the markers in. The first
    // 100 bytes are not compared, as the marking read above left them out.
    ASSERT_TRUE(cObjHandleIOTarget::Marking(honest.Clone())->ReadExact(viewed));
    EXPECT_TRUE(cByteView(viewed).Sub(100) == cByteView(buffer).Sub(100));
    EXPECT_EQ(ReadMarked(honest, 700, viewed), viewed.size() - 700);
}

// Of its bad sectors it knows that 14 holds no data and that 15 is bad.
struct sDiskWithDefectMap : cFailingIO, cIODefectsProvider {
    sDiskWithDefectMap() : cFailingIO(100) { Fails().badBlocks = {14, 15, 17}; }

    cXInterface *QueryInterface(eInterface) override { return isOffered ? this : nullptr; }
    bool HasStateMap() const override { return isInUse; }
    uint32_t GetStateUnitSize() const override { return kBlockSize; }
    size_t GetSectorStates(uint64_t first, std::span<uint8_t> states) override
    {
        // Block 17 is bad too but is called written, which leaves its failure unexplained. Only
        // one state is given per call, so the caller must go on from the returned count.
        states[0] = first == 14 ? kSectorUnknown : first == 15 ? kSectorUnreadable : kSectorWritten;
        return 1;
    }

    bool isOffered = true;
    bool isInUse = true;
};

TEST(TolerantRead, FillsWhatTheDefectMapOfTheDeviceExplains)
{
    auto device = std::make_unique<sDiskWithDefectMap>();
    // The device is moved into volume below; this reference stays valid as long as volume lives
    // and lets the test switch the map off.
    sDiskWithDefectMap &disk = *device;
    // The subrange starts at block 10, so sector 4 of the buffer is block 14 of the device, and
    // questions to the map must be shifted likewise.
    cCachedIO volume(std::make_unique<cSubrangeIO>(std::move(device), 10));
    std::vector<uint8_t> buffer(10 * 512, 1);
    const auto read = [&] { return ReadBytesTolerant(volume, 0, buffer, eBadSectors::ByDefectMap) / 512; };

    // Block 14 becomes zeros and 15 markers, but 17 ends the read after 7 sectors.
    EXPECT_EQ(read(), 7u);
    EXPECT_EQ(buffer[4 * 512 + 100], 0);
    EXPECT_EQ(buffer[5 * 512 + 100], kBadSectorMarker);
    EXPECT_EQ(NumberOfBlock(cByteView(buffer).Sub(6 * 512, 512)), 16);

    // With the interface but no map in use, bad sectors are marked and the read goes on. Without
    // the interface, further down, it ends before the first of them.
    disk.isInUse = false;
    EXPECT_EQ(read(), 10u);
    EXPECT_EQ(buffer[4 * 512 + 100], kBadSectorMarker);

    disk.isOffered = false;
    EXPECT_EQ(read(), 4u);
}

// The numbers of a node's blocks; 0 for one of zeros.
std::vector<int64_t> ReadNode(cFailingIO &disk, int64_t first, size_t *lost)
{
    std::vector<uint8_t> node(8 * 512, 0xCC);
    const uint64_t offset = static_cast<uint64_t>(first) * 512;
    std::vector<int64_t> numbers(ReadBytesTolerant(disk, offset, node, eBadSectors::Zeros, lost) / 512);
    for (size_t i = 0; i < numbers.size(); ++i)
        numbers[i] = NumberOfBlock(cByteView(node).Sub(i * 512, 512));
    return numbers;
}

TEST(TolerantRead, LosesOfANodeOnlyItsBadSectors)
{
    cFailingIO disk(1000);
    disk.Fails().badBlocks = {10, 13, 23};
    // Each read sets this anew, in bytes: two bad sectors give 1024, and the next node with one
    // gives 512, not 1536.
    size_t lost = 0;
    EXPECT_EQ(ReadNode(disk, 0, &lost), (std::vector<int64_t>{0, 1, 2, 3, 4, 5, 6, 7}));
    EXPECT_EQ(lost, 0u);
    EXPECT_EQ(ReadNode(disk, 8, &lost), (std::vector<int64_t>{8, 9, 0, 11, 12, 0, 14, 15}));
    EXPECT_EQ(lost, 1024u);
    EXPECT_EQ(ReadNode(disk, 16, &lost), (std::vector<int64_t>{16, 17, 18, 19, 20, 21, 22, 0}));
    EXPECT_EQ(lost, 512u);
    EXPECT_EQ(ReadNode(disk, 996, &lost), (std::vector<int64_t>{996, 997, 998, 999}));

    // A disk that is gone must not pass for a node of zeros.
    disk.Fails().isGone = true;
    EXPECT_EQ(ReadNode(disk, 0, &lost), std::vector<int64_t>());
}

// Its first sector says what it is, so the others are not asked for when that is lost.
TEST(TolerantRead, AsksOnceForANodeInABadArea)
{
    cFailingIO disk(1000);
    for (int64_t block = 100; block < 900; ++block)
        disk.Fails().badBlocks.insert(block);
    size_t lost = 0;
    ReadNode(disk, 200, &lost);
    // The first node of the area is left out of the count. The nodes from 208 to 800 are 75, with
    // one failed request each.
    const int before = disk.Requests().failed;
    for (int64_t block = 208; block < 808; block += 8)
        EXPECT_EQ(ReadNode(disk, block, &lost), std::vector<int64_t>());
    EXPECT_EQ(disk.Requests().failed - before, 75);

    std::vector<uint8_t> many(200 * 512);
    EXPECT_EQ(ReadBytesTolerant(disk, 0, many, eBadSectors::Zeros), 100u * 512);
}

TEST(TolerantRead, LosesOfALongTableOnlyItsBadSectors)
{
    cFailingIO disk(1000);
    // These are the first and the last sector of the table, as 500 + 299 = 799. With TableZeros a
    // lost first sector does not end the read, unlike with Zeros.
    disk.Fails().badBlocks = {500, 799};
    std::vector<uint8_t> table(300 * 512, 0xCC);
    size_t lost = 0;
    EXPECT_EQ(ReadBytesTolerant(disk, 500 * 512, table, eBadSectors::TableZeros, &lost), table.size());
    EXPECT_EQ(lost, 1024u);
    EXPECT_EQ(table[0], 0);
    EXPECT_EQ(table.back(), 0);
    for (int64_t block = 501; block < 799; ++block)
        EXPECT_EQ(NumberOfBlock(cByteView(table).Sub(static_cast<uint64_t>(block - 500) * 512, 512)), block);
}

TEST(ObjectHandle, MarksNothingBehindTheEndOfTheDevice)
{
    cExtentMap runs;
    // Half of the run lies behind the end of the device. That is no bad sector, so the read ends
    // there even with Mark.
    runs.AppendRun(16384 - 512, 1024);
    cDirectlyMappedObjectHandle file(MakeVolume(), runs, 1024, eBadSectors::Mark);
    std::vector<uint8_t> buffer(1024);
    EXPECT_EQ(file.ReadAt(0, buffer), 512u);
}

// Every request costs as much as a few sectors do, and most files are small.
TEST(ObjectHandle, ReadsASmallFileInOneRequest)
{
    const auto disk = std::make_shared<cFailingIO>(100);
    cExtentMap runs;
    runs.AppendRun(8 * 512, 1500);
    cDirectlyMappedObjectHandle file(disk, runs, 1500);
    std::vector<uint8_t> buffer(4096);
    EXPECT_EQ(file.ReadAt(0, buffer), 1500u);
    EXPECT_EQ(disk->Requests().all, 1);
}

TEST(ObjectHandle, ReadsAllOrNothing)
{
    cExtentMap runs;
    runs.AppendRun(kSparse, 3'000'000);
    runs.AppendRun(16384 - 100, 100);
    cDirectlyMappedObjectHandle file(MakeVolume(), runs, 3'000'100);
    const auto all = file.ReadAll(3'000'100);
    ASSERT_TRUE(all);
    EXPECT_EQ(all->size(), 3'000'100u);
    EXPECT_EQ(all->back(), ByteOfVolume(16383));
    EXPECT_FALSE(file.ReadAll(3'000'099));

    // This byte lies just behind the end of the volume, and missing it alone makes the whole read
    // fail.
    runs.AppendRun(16384, 1);
    EXPECT_FALSE(cDirectlyMappedObjectHandle(MakeVolume(), runs, 3'000'101).ReadAll(UINT64_MAX));
    EXPECT_TRUE(cStoredObjectHandle().ReadAll(0));
}

TEST(ObjectHandle, CloneReadsTheSame)
{
    cExtentMap runs;
    runs.AppendRun(1000, 600);
    std::unique_ptr<cObjectHandle> clone;
    {
        const cDirectlyMappedObjectHandle file(MakeVolume(), runs, 600);
        // The handle dies with this scope, so the clone must keep the volume alive by itself.
        clone = file.Clone();
    }
    std::vector<uint8_t> buffer(600);
    ASSERT_EQ(clone->ReadAt(0, buffer), 600u);
    EXPECT_EQ(buffer.back(), ByteOfVolume(1599));
}

// Data, a gap, a sparse run, data, and a gap up to the size of 5000.
cExtentMap RunsWithGaps(eGaps gaps)
{
    cExtentMap runs(gaps);
    runs.InsertRun(0, 0, 1000);
    runs.InsertRun(2000, kSparse, 1000);
    runs.InsertRun(3000, 4096, 1000);
    return runs;
}

TEST(ObjectHandle, EndsShortAtAGapThatIsLostData)
{
    // Going through Clone shows that the meaning of the gaps is kept. From 2000 on, the sparse run
    // still counts as known zeros and the data follows it, 2000 bytes together.
    const auto file = cDirectlyMappedObjectHandle(MakeVolume(), RunsWithGaps(eGaps::Lost), 5000).Clone();
    std::vector<uint8_t> buffer(5000);
    EXPECT_EQ(file->ReadAt(0, buffer), 1000u);
    EXPECT_EQ(file->ReadAt(1500, buffer), 0u);
    EXPECT_EQ(file->ReadAt(2000, buffer), 2000u);
    EXPECT_EQ(file->ReadAt(4000, buffer), 0u);
}

TEST(ObjectHandle, FindsOnlyHolesThatReadAsZeros)
{
    const cDirectlyMappedObjectHandle holes(MakeVolume(), RunsWithGaps(eGaps::Holes), 5000);
    // The gap and the sparse run touch at 2000 but are told as two holes. A search that starts
    // within a hole gives only the rest of it, as from 2500.
    EXPECT_EQ(holes.FindHole(0), (sHole{1000, 2000}));
    EXPECT_EQ(holes.FindHole(2500), (sHole{2500, 3000}));
    EXPECT_EQ(holes.FindHole(3000), (sHole{4000, 5000}));
    const cDirectlyMappedObjectHandle lost(MakeVolume(), RunsWithGaps(eGaps::Lost), 5000);
    EXPECT_EQ(lost.FindHole(0), (sHole{2000, 3000}));
    // An empty hole at the size means that none was found.
    EXPECT_EQ(lost.FindHole(3000), (sHole{5000, 5000}));

    // A derived type finds no holes even if it overrides nothing, since it may turn the stored
    // bytes into others.
    struct sDecoding : cDirectlyMappedObjectHandle {
        using cDirectlyMappedObjectHandle::cDirectlyMappedObjectHandle;
    };
    EXPECT_EQ(sDecoding(MakeVolume(), RunsWithGaps(eGaps::Holes), 5000).FindHole(0), (sHole{5000, 5000}));
}

TEST(ObjectHandle, IsTheSameAsOneWithItsRunsOnItsDisk)
{
    const std::shared_ptr<cBaseIO> volume = MakeVolume();
    const cExtentMap runs = RunsWithGaps(eGaps::Holes);
    const cDirectlyMappedObjectHandle file(volume, runs, 5000);
    EXPECT_TRUE(file.IsDirectlyMapped());
    EXPECT_TRUE(file.IsSameAs(*file.Clone()));
    EXPECT_FALSE(file.IsSameAs(cDirectlyMappedObjectHandle(volume, runs, 4000)));
    EXPECT_FALSE(file.IsSameAs(cDirectlyMappedObjectHandle(volume, {}, 5000)));
    // Equal bytes are not enough: the volume must be the same object.
    EXPECT_FALSE(file.IsSameAs(cDirectlyMappedObjectHandle(MakeVolume(), runs, 5000)));

    const cStoredObjectHandle stored({1, 2});
    EXPECT_FALSE(stored.IsDirectlyMapped());
    EXPECT_TRUE(stored.IsSameAs(*stored.Clone()));
    EXPECT_FALSE(stored.IsSameAs(cStoredObjectHandle({1, 3})));
    EXPECT_FALSE(stored.IsSameAs(file) || file.IsSameAs(stored));
}

TEST(ObjectHandle, IsReadAsAStream)
{
    cStoredObjectHandle data({1, 2, 3, 4, 5});
    cObjHandleIOTarget stream(data);
    std::vector<uint8_t> two(2);
    EXPECT_TRUE(stream.ReadExact(two) && stream.ReadExact(two));
    EXPECT_EQ(two, (std::vector<uint8_t>{3, 4}));
    // Four of the five bytes are read by now. After the failed Seek a read must give nothing, not
    // the last byte from the old position.
    EXPECT_FALSE(stream.Seek(6));
    EXPECT_EQ(stream.Read(two), 0u);
    EXPECT_TRUE(stream.SeekFromEnd(1));
    EXPECT_EQ(stream.Read(two), 1u);
    EXPECT_EQ(two[0], 5);

    stream.Close();
    EXPECT_FALSE(stream.IsOpen() || stream.Seek(0));
    EXPECT_EQ(stream.Read(two), 0u);
}

} // namespace
} // namespace tessaro
