/*
 * Runs the background reader over fake disks whose blocks hold their own numbers, so that a chunk
 * put in the wrong place shows. A test gives the reader a disk, starts a run and takes chunks
 * until WaitChunk answers null. ReadRun does that for plain disks, and checks data, look-ahead and
 * read marks on the way. The disks count their requests, which shows what the reader asked for and
 * how often it failed. The later tests break off, destroy or crash the reader in the middle of a
 * run, where the danger is waiting for ever.
 */
#include "io/async_io.h"

#include "base/guards/exception.h"
#include "io/events.h"
#include "io/raid/mirror_io.h"
#include "io/raid/parity_io.h"
#include "io/raid/stripe_io.h"

#include "support/failing_io.h"
#include "support/screen.h"

#include <gtest/gtest.h>

#include <functional>

using namespace tessaro;
using namespace std::chrono_literals;

namespace {

// What one run delivered: the sizes of its chunks in order, the blocks that were not read, and the
// block behind the last chunk.
struct sRun {
    std::vector<uint32_t> chunks;
    std::vector<int64_t> marked;
    int64_t end = 0;
};

// Reads on to the run's end and checks every block, look-ahead included.
sRun ReadRun(cAsyncIO &reader, int64_t first, int64_t end)
{
    sRun run;
    run.end = first;
    while (const cAsyncIO::sChunk *chunk = reader.WaitChunk()) {
        EXPECT_EQ(chunk->first, run.end);
        // The look-ahead is what the run still holds behind the chunk, 256 blocks at most. In a
        // run of 8300 from block 0 the first chunk of 8192 has 108 blocks ahead, and the second
        // has none.
        EXPECT_EQ(chunk->lookAhead, std::min<int64_t>(end - run.end - chunk->count, 256));
        for (uint32_t i = 0; i < chunk->count + chunk->lookAhead; ++i) {
            const int64_t block = run.end + i;
            const bool isData = chunk->readMap.TestBit(i);
            // A block that was not read must come as zeros, so that what an earlier chunk left in
            // the buffer cannot pass for data.
            if (NumberOfBlock({chunk->data + size_t{i} * kBlockSize, kBlockSize}) != (isData ? block : 0))
                ADD_FAILURE() << "wrong data in block " << block;
            // Blocks of the look-ahead come again in the next chunk. Only the chunk's own blocks
            // are noted, or a bad one could be listed twice.
            if (!isData && i < chunk->count)
                run.marked.push_back(block);
        }
        run.chunks.push_back(chunk->count);
        run.end += chunk->count;
    }
    return run;
}

// Is the event sink for as long as it lives, and keeps the areas passed over as pairs of first
// block and block behind the last. It leaves no sink behind, so two of them must not overlap.
class cAreasPassedOver : public cEventSink {
public:
    cAreasPassedOver() { InstallEventSink(this); }
    ~cAreasPassedOver() override { InstallEventSink(nullptr); }
    void AddEvent(const sEvent &event) override
    {
        if (const auto *area = dynamic_cast<const sPassedOver *>(&event))
            areas.emplace_back(area->first, area->first + area->count);
    }
    std::vector<std::pair<int64_t, int64_t>> areas;
};

} // namespace

TEST(AsyncIO, DeliversEveryRunWhole)
{
    struct sCase {
        int64_t length;
        std::vector<uint32_t> chunks;
    };
    // A full chunk has 8192 blocks and the last one takes the rest, however small: 16484 is 8192 +
    // 8192 + 100.
    for (const sCase &run :
         {sCase{100, {100}}, sCase{8192, {8192}}, sCase{8193, {8192, 1}}, sCase{8300, {8192, 108}},
          sCase{8448, {8192, 256}}, sCase{10000, {8192, 1808}}, sCase{16484, {8192, 8192, 100}}}) {
        cAsyncIO reader;
        const cFailingIO whole(run.length);
        ASSERT_TRUE(reader.Open(whole));
        // A length beyond the end of the disk is cut to what is there.
        EXPECT_EQ(reader.Start(0, INT64_MAX), 0);
        EXPECT_EQ(ReadRun(reader, 0, run.length).chunks, run.chunks);

        // The same run from the middle of a larger disk. The block right behind the run exists
        // here, yet must not be asked for, not even as look-ahead.
        const cFailingIO larger(run.length + 1000);
        ASSERT_TRUE(reader.Open(larger));
        EXPECT_EQ(reader.Start(300, run.length), 300);
        EXPECT_EQ(ReadRun(reader, 300, 300 + run.length).chunks, run.chunks);
        EXPECT_EQ(larger.Requests().ofBlock[static_cast<size_t>(300 + run.length)], 0u);
        EXPECT_EQ(reader.WaitChunk(), nullptr);
    }
}

TEST(AsyncIO, StartsNothingWhereNothingIs)
{
    cAsyncIO reader;
    EXPECT_EQ(reader.Start(0, 1), -1);
    // The disk is a temporary that ends with this statement, so the reader cannot lean on the
    // object it was given.
    ASSERT_TRUE(reader.Open(cFailingIO(100)));
    EXPECT_EQ(reader.WaitChunk(), nullptr);
    // A run without length, one that starts at the end and one that starts before the disk are all
    // refused with -1. WaitChunk must then answer null at once, as no chunk will ever come.
    EXPECT_EQ(reader.Start(0, 0), -1);
    EXPECT_EQ(reader.Start(100, 1), -1);
    EXPECT_EQ(reader.Start(-1, 1), -1);
    EXPECT_EQ(reader.WaitChunk(), nullptr);
}

TEST(AsyncIO, LosesOnlyTheBadSectorsAndHardlyAsksTwice)
{
    cFailingIO disk(30000);
    std::vector<int64_t> bad;
    // One bad sector for every 128 blocks, at a place that shifts: 128 gives 128 - 1 - 1 = 126,
    // 256 gives 253, and 896 gives 895, as 7 % 7 is 0. The list stays in ascending order, which
    // the comparison with the marked blocks needs.
    for (int64_t block = 128; block < disk.GetBlockCount(); block += 128)
        bad.push_back(block - 1 - block / 128 % 7);
    bad.push_back(disk.GetBlockCount() - 1);
    disk.Fails().badBlocks = {bad.begin(), bad.end()};

    cAsyncIO reader;
    reader.SetTolerant(true);
    ASSERT_TRUE(reader.Open(disk));
    reader.Start(0, disk.GetBlockCount());
    EXPECT_EQ(ReadRun(reader, 0, disk.GetBlockCount()).marked, bad);
    // There are 235 bad sectors, so 470 failed requests are the most allowed.
    EXPECT_LE(disk.Requests().failed, 2 * static_cast<int>(bad.size()));
}

TEST(AsyncIO, PassesOverALargeBadAreaAndSaysSo)
{
    constexpr int64_t kBad = 8000;
    constexpr int64_t kBehind = kBad + 20000; // two chunks further
    cFailingIO disk(50000);
    for (int64_t block = kBad; block < kBehind; ++block)
        disk.Fails().badBlocks.insert(block);

    // Declared before the reader, so that the reader has ended before the sink is taken away.
    const cAreasPassedOver log;
    cDiskWait scan;
    scan.PassOverBadAreas();
    const cDiskWait::cScope reads(scan.Share());
    cAsyncIO reader;
    reader.SetTolerant(true);
    ASSERT_TRUE(reader.Open(disk));
    reader.Start(0, disk.GetBlockCount());
    const sRun run = ReadRun(reader, 0, disk.GetBlockCount());

    EXPECT_LT(disk.Requests().failed, 120);
    EXPECT_EQ(run.marked.front(), kBad);
    // The marked blocks ascend, so this holds only if there is no gap between the first and the
    // last.
    EXPECT_EQ(run.marked.back() - run.marked.front() + 1, std::ssize(run.marked));
    const int64_t end = run.marked.back() + 1;
    EXPECT_GE(end, kBehind);
    // Where the area ends is not known beforehand, so some good blocks may be lost behind it: an
    // eighth of its length, here 2500, which puts the end at 30500 at the latest.
    EXPECT_LE(end, kBehind + 20000 / 8);
    EXPECT_EQ(log.areas, (std::vector{std::pair(kBad, end)}));
}

// It is noticed to be gone only some time after it was unplugged.
TEST(AsyncIO, PassesOverNothingWhenAllOfTheDiskFails)
{
    cFailingIO disk(50000);
    disk.Fails().isDeadFrom = 9000;
    const cAreasPassedOver log;
    cDiskWait scan;
    scan.PassOverBadAreas();
    const cDiskWait::cScope reads(scan.Share());
    {
        cAsyncIO reader;
        reader.SetTolerant(true);
        ASSERT_TRUE(reader.Open(disk));
        reader.Start(0, disk.GetBlockCount());
        ReadRun(reader, 0, disk.GetBlockCount());
    }
    // Block 30000 and the last block must have been asked for. Had the failures from 9000 on been
    // taken for a bad area, they could have been skipped.
    EXPECT_GE(disk.Requests().ofBlock.back(), 1u);
    EXPECT_GE(disk.Requests().ofBlock[30000], 1u);
}

// Stripes of other disks lie between the parts of the area, or its sectors are rebuilt.
TEST(AsyncIO, PassesOverALargeBadAreaOfAMember)
{
    constexpr int64_t kBad = 8000;
    constexpr int64_t kBehind = kBad + 20000;
    constexpr int64_t kMostPassed = 20000 + 20000 / 8;
    constexpr sParityLayout kLayout = {eParityLayout::LeftSymmetric, 128};
    cRaid0IO striped;
    cRaid5IO whole, degraded;
    cRaid1IO mirror;
    const struct {
        const char *what;
        cRaidIO &array;
        std::function<bool(const cBaseIoResource &)> open;
        // RAID0 may lose what is passed over on the dying member. The full RAID5 and the mirror
        // can rebuild it and may lose nothing. Without its third member, a row of the RAID5 can
        // lose both the dying member's stripe and the missing one's, hence twice as much.
        int64_t mostLost;
        bool lacksMember = false;
    } cases[] = {
        {"RAID0", striped,
         [&](const auto &members) { return striped.OpenWithLayout(members, 128, true, true); }, kMostPassed},
        {"RAID5", whole,
         [&](const auto &members) { return whole.OpenWithLayout(members, kLayout, true, true); }, 0},
        {"RAID5 that lacks a member", degraded,
         [&](const auto &members) { return degraded.OpenWithLayout(members, kLayout, true, true); },
         2 * kMostPassed, true},
        {"RAID1", mirror,
         [&](const auto &members) { return mirror.OpenWithLayout(members, false, true, false); }, 0},
    };
    for (const auto &[what, array, open, mostLost, lacksMember] : cases) {
        SCOPED_TRACE(what);
        const cFailingIO sound(50000);
        cFailingIO dying(50000);
        for (int64_t block = kBad; block < kBehind; ++block)
            dying.Fails().badBlocks.insert(block);
        cNestedIOResourceChain members;
        members.AddMember(sound);
        members.AddMember(dying);
        if (lacksMember)
            members.AddPlaceholder();
        else
            members.AddMember(sound);
        ASSERT_TRUE(open(members));

        const cAreasPassedOver log;
        cDiskWait scan;
        scan.PassOverBadAreas();
        const cDiskWait::cScope reads(scan.Share());
        {
            cAsyncIO reader;
            reader.SetTolerant(true);
            ASSERT_TRUE(reader.Open(array));
            reader.Start(0, array.GetBlockCount());
            int64_t end = 0, lost = 0;
            // ReadRun is of no use here: blocks of a striped array do not hold the array's own
            // block numbers. Only the read marks are counted.
            while (const cAsyncIO::sChunk *chunk = reader.WaitChunk()) {
                end = chunk->first + chunk->count;
                for (uint32_t i = 0; i < chunk->count; ++i)
                    lost += !chunk->readMap.TestBit(i);
            }
            EXPECT_EQ(end, array.GetBlockCount());
            EXPECT_LE(lost, mostLost);
        }
        EXPECT_LT(dying.Requests().failed, 200);
        const int failed = dying.Requests().failed;
        std::vector<uint8_t> buffer(kBlockSize);
        // Reads every hundredth block past the reader, but still within the scope of the scan. On
        // the RAID0 about 200 of these reads fall into the bad area, so 50 new failures at most
        // mean that the area stays passed over.
        for (int64_t block = 0; block < array.GetBlockCount(); block += 100)
            array.ReadBlocksAt(block, buffer.data(), 1);
        EXPECT_LE(dying.Requests().failed, failed + 50) << "the results are put together from the same disks";
        EXPECT_LE(log.areas.size(), 2u);
    }
}

TEST(AsyncIO, EndsAtABadSectorUnlessItIsTolerant)
{
    cFailingIO disk(30000);
    disk.Fails().badBlocks = {8300};
    cAsyncIO reader;
    ASSERT_TRUE(reader.Open(disk));
    reader.Start(0, 30000);
    // The run ends as if the disk had 8300 blocks. ReadRun is given that end, so the look-ahead of
    // the first chunk has to stop before the bad sector too.
    EXPECT_EQ(ReadRun(reader, 0, 8300).chunks, (std::vector<uint32_t>{8192, 108}));
    EXPECT_FALSE(reader.IsGone());
}

TEST(AsyncIO, EndsWhenTheDiskIsUnplugged)
{
    cFailingIO disk(30000);
    disk.Fails().isGoneFrom = 20000;
    cAsyncIO reader;
    reader.SetTolerant(true);
    ASSERT_TRUE(reader.Open(disk));
    reader.Start(0, 30000);
    int64_t end = 0;
    while (const cAsyncIO::sChunk *chunk = reader.WaitChunk())
        end = chunk->first + chunk->count;
    // Up to 128 good blocks before the break may be lost, so the end lies between 19872 and 20000.
    EXPECT_GT(end, 20000 - 128 - 1);
    EXPECT_LE(end, 20000);
    EXPECT_TRUE(reader.IsGone());
}

TEST(AsyncIO, StartsAgainAfterABrokenOffRun)
{
    cFailingIO disk(60000);
    cAsyncIO reader;
    ASSERT_TRUE(reader.Open(disk));
    for (int chunksTaken = 0; chunksTaken < 4; ++chunksTaken) {
        reader.Start(0, 60000);
        for (int i = 0; i < chunksTaken; ++i)
            EXPECT_EQ(reader.WaitChunk()->first, i * 8192);
        // Starts anew with the first run unfinished, after none to three of its eight chunks were
        // taken. No leftover chunk may come through: ReadRun expects the first one at block 1000.
        reader.Start(1000, 9000);
        EXPECT_EQ(ReadRun(reader, 1000, 10000).end, 10000);
    }
}

TEST(AsyncIO, StopsBetweenTheSectorsOfADyingDisk)
{
    cFailingIO disk(10000);
    for (int64_t block = 0; block < 10000; ++block)
        disk.Fails().badBlocks.insert(block);
    disk.Fails().delay = 10ms;
    const auto start = std::chrono::steady_clock::now();
    {
        cAsyncIO reader;
        reader.SetTolerant(true);
        ASSERT_TRUE(reader.Open(disk));
        reader.Start(0, 10000);
        // Waits until a read has failed. Otherwise the reader could be destroyed before it began,
        // and nothing would be tested.
        EXPECT_TRUE(Eventually([&] { return disk.Requests().failed > 0; }));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, 50s) << "all of it takes 100";
}

namespace {

class cThrowingIO : public cFailingIO {
public:
    using cFailingIO::cFailingIO;
    // The reader does not keep the temporary it is opened with, so the copy has to throw as well.
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cThrowingIO>(GetBlockCount()); }

protected:
    uint32_t ReadRange(int64_t, uint8_t *, uint32_t, cBitMap *) override { throw cException("broken"); }
};

class cTestJob : public cJob {
public:
    explicit cTestJob(std::function<void()> body) : body_(std::move(body)) {}
    // Stops while body_ and this class's Run still exist. In the base destructor it would be too
    // late.
    ~cTestJob() override { Stop(); }

protected:
    int Run() override
    {
        body_();
        return 0;
    }

private:
    std::function<void()> body_;
};

} // namespace

TEST(AsyncIO, NobodyWaitsForAReaderThatBroke)
{
    cAsyncIO reader;
    ASSERT_TRUE(reader.Open(cThrowingIO(10000)));
    // The start succeeds, because the exception comes only with the first read. WaitChunk must
    // then answer null instead of waiting for a chunk that nobody fills.
    EXPECT_EQ(reader.Start(0, 10000), 0);
    EXPECT_EQ(reader.WaitChunk(), nullptr);
}

TEST(AsyncIO, AJobThatWaitsForAChunkCanBeStopped)
{
    cFailingIO disk(10000);
    // Slow reads keep the first chunk away, so that the job really has to wait for it. The null it
    // gets then comes from being stopped, not from the end of the run.
    disk.Fails().readDelay = 20ms;
    cAsyncIO reader;
    ASSERT_TRUE(reader.Open(disk));
    reader.Start(0, 10000);
    const auto start = std::chrono::steady_clock::now();
    cTestJob job([&] { EXPECT_EQ(reader.WaitChunk(), nullptr); });
    job.Start();
    job.Stop();
    EXPECT_LT(std::chrono::steady_clock::now() - start, cJob::kPatience);
}
