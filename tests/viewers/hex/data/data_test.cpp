/*
 * Checks what the grid gets from its data sources when sectors are bad, a disk hangs, or changes
 * lie over the bytes, and how coloured layers combine. Bytes pass from a file or disk into a
 * source, which holds them in blocks of 4096 bytes and tells a filter of each block it loads.
 * While a disk is slow, Read and GetByteMarked return without the bytes, so tests with a hanging
 * handle ask again after its signal. The layer test needs no source: it places definitions and
 * reads the resulting backgrounds as text.
 */
#include "fs/core/vfs.h"
#include "support/screen.h"
#include "viewers/hex/data/colour_layers.h"
#include "viewers/hex/sources.h"

#include <gtest/gtest.h>
#include <random>

namespace tessaro {
namespace {

// The buffer is ten bytes longer than the size the source reports, so a Read that gives more than
// GetSize shows up in the result. Read fills the buffer first, and its count then cuts the vector
// to length.
std::vector<uint8_t> ReadAll(cRawGridDataProvider &source)
{
    std::vector<uint8_t> bytes(size_t(source.GetSize()) + 10);
    bytes.resize(source.Read(0, bytes));
    return bytes;
}

// Also on a machine so busy that the source goes on without it at first.
uint8_t AwaitByte(cRawGridDataProvider &source, int64_t position)
{
    // Each round asks for the byte again. There is no time limit, so a disk that hangs must get
    // its signal before this is called.
    while (!source.GetByteMarked(position).isKnown)
        std::this_thread::yield();
    return source.GetByte(position);
}

TEST(HexDataSource, MarksExactlyTheBadSectorAndWaitsForItOnce)
{
    cFailingIO disk(std::make_unique<cMemoryIO>(std::vector<uint8_t>(8192, 7)));
    disk.Fails().badBlocks = {3};
    std::vector<uint8_t> expected(8192, 7);
    // Block 3 of 512 bytes covers positions 1536 to 2047; its neighbours must keep their 7.
    std::fill_n(expected.begin() + 3 * 512, 512, kBadSectorMarker);

    const std::unique_ptr<cRawGridDataProvider> sources[] = {
        FileOn(disk), std::make_unique<cRawIOGridDataProvider>(disk.Clone())};
    for (const auto &source : sources) {
        EXPECT_EQ(ReadAll(*source->Clone()), expected);
        source->GetByte(0);
        // Taken after the first byte was asked for: going through all 8192 bytes, 512 of them bad,
        // may then add no failed request.
        const int failed = disk.Requests().failed;
        for (size_t i = 0; i < expected.size(); ++i)
            ASSERT_EQ(source->GetByte(int64_t(i)), expected[i]) << i;
        EXPECT_EQ(disk.Requests().failed, failed);

        SetBadSectorReadPolicy(eBadSectors::Mark); // is not for what leaves the viewer
        std::array<uint8_t, 2> two{};
        // Bytes 1534 and 1535 end just before the bad sector. A start at 1535 touches 1536 and
        // fails, and a start at 8191 would need a byte past the end.
        EXPECT_TRUE(source->ReadStrictly(1534, two));
        EXPECT_FALSE(source->ReadStrictly(1535, two));
        EXPECT_FALSE(source->ReadStrictly(8191, two));
        // The policy belongs to no single source, so it is put back before the next source and the
        // next test.
        SetBadSectorReadPolicy(eBadSectors::Short);
        EXPECT_FALSE(source->Write(0, two));
    }
}

TEST(HexDataSource, TellsOfEachBlockThatItLoads)
{
    // Declared before the source, which calls it through a plain pointer, so it is destroyed after
    // the source.
    struct : cRawDataCacheFilter {
        void OnBlockLoaded(int64_t start, cByteView bytes) override
        {
            blocks.emplace_back(start, bytes.Size());
        }
        std::vector<std::pair<int64_t, size_t>> blocks;
    } filter;
    const auto source = FileOf(CountingBytes(5000));
    source->SetCacheFilter(&filter);
    EXPECT_EQ(AwaitByte(*source, 4999), 4999 % 256);
    // A position past the end gives 0 and loads no block.
    EXPECT_EQ(source->GetByte(5000), 0);
    AwaitByte(*source, 4096);
    source->DropCache();
    AwaitByte(*source, 4096);
    // Position 4999 lies in the block from 4096, which has only 5000 - 4096 = 904 bytes. Asking
    // for 4096 next adds no entry; the second one comes from the load after DropCache.
    EXPECT_EQ(filter.blocks, (decltype(filter.blocks){{4096, 904}, {4096, 904}}));
}

TEST(ThreadsHexDataSource, GoesOnWithoutTheBytesOfADiskThatHangs)
{
    struct : cRawDataCacheFilter {
        void OnBlockLoaded(int64_t start, cByteView) override { blocks.push_back(start); }
        void OnBytesLate() override { isLate = true; }
        std::vector<int64_t> blocks;
        bool isLate = false;
    } filter;
    // With a manual reset one signal lets all later reads through as well.
    const auto disk = std::make_shared<cSignal>(cSignal::eReset::Manual);
    const auto source = FileOf(std::make_unique<cHangingHandle>(10'000, disk));
    source->SetCacheFilter(&filter);
    EXPECT_FALSE(source->GetByteMarked(0).isKnown);
    EXPECT_FALSE(source->GetByteMarked(5000).isKnown);
    EXPECT_TRUE(filter.isLate);
    std::array<uint8_t, 2> two{};
    EXPECT_EQ(source->Read(0, two), 0u);

    struct cReading : cJob {
        // The job has to stop here: the source and the buffer that Run uses are destroyed before
        // the destructor of cJob begins.
        ~cReading() override { Stop(); }
        int Run() override { return int(source->Read(0, bytes)); }
        std::unique_ptr<cRawGridDataProvider> source;
        std::array<uint8_t, 2000> bytes{};
    } job;
    job.source = source->Clone();
    job.Start();
    // The disk gets its signal only further down, so the job has to end while its read still has
    // no bytes.
    job.Stop(std::chrono::hours(24));

    disk->Signal();
    EXPECT_EQ(AwaitByte(*source, 0), 7);
    EXPECT_EQ(AwaitByte(*source, 5000), 7);
    // Both blocks were asked for several times while the disk hung, yet each is reported once.
    EXPECT_EQ(filter.blocks, (std::vector<int64_t>{0, 4096}));
}

TEST(ThreadsHexDataSource, NeedsNoSecondReadForBytesThatCameLate)
{
    struct : cRawDataCacheFilter {
        void OnBlockLoaded(int64_t, cByteView) override {}
    } filter;
    const auto disk = std::make_shared<cSignal>(); // lets one read through for each signal
    const auto source = FileOf(std::make_unique<cHangingHandle>(10'000, disk));
    source->SetCacheFilter(&filter);
    std::vector<uint8_t> bytes(5000);
    EXPECT_EQ(source->Read(0, bytes), 0u);
    disk->Signal();
    const auto isThere = [&] {
        source->GetByteMarked(9000); // the rest of the window goes on asking
        return source->Read(0, bytes) == bytes.size();
    };
    // Only one signal has been given. If the bytes of the first read were thrown away when they
    // came late, another read would be needed, and that one would hang.
    EXPECT_TRUE(Eventually(isThere));
    EXPECT_EQ(bytes, std::vector<uint8_t>(5000, 7));
    // Lets a read go on that the question for byte 9000 may have left waiting.
    disk->Signal();
}

TEST(HexDataSource, KnowsItsFileAndIsEmptyWithoutOne)
{
    const auto source = FileOf(CountingBytes(9));
    EXPECT_TRUE(source->IsSameSource(*source->Clone()));
    EXPECT_FALSE(source->IsSameSource(*FileOf(CountingBytes(8))));
    EXPECT_FALSE(source->IsDirectlyMapped());
    EXPECT_TRUE(FileOn(cFailingIO(1))->IsDirectlyMapped());

    const cFSObject orphan;
    EXPECT_FALSE(source->OpenObject(&orphan));
    // A failed open does not keep the former file: the size goes from 9 to 0.
    EXPECT_EQ(source->GetSize(), 0);
    EXPECT_TRUE(ReadAll(*source).empty());
}

TEST(HexDataSource, LaysChangesOverItsBytesAndKeepsWhatTheyReplaced)
{
    std::vector<uint8_t> expected = CountingBytes(300);
    std::vector<bool> isChanged(300);
    cEditableSource source(expected);
    // Made before the first change, yet it has to show every later one, so the clone shares the
    // changes.
    const auto clone = source.Clone();
    std::mt19937 random(1);
    for (int round = 0; round < 60; ++round) {
        const std::vector<uint8_t> bytes(1 + random() % 25, uint8_t(random()));
        // The start is at most 300 less the length, so a write of 25 bytes begins at 275 or before
        // and stays inside.
        const auto at = int64_t(random() % (301 - bytes.size()));
        ASSERT_TRUE(source.Write(at, bytes));
        EXPECT_EQ(source.GetUndoItems().back().position, at);
        // Compared before the new bytes go into expected, which at this point still holds what the
        // write replaced.
        EXPECT_EQ(cByteView(source.GetUndoItems().back().bytes),
                  cByteView(expected).Sub(uint64_t(at), bytes.size()));
        std::ranges::copy(bytes, expected.begin() + at);
        std::fill_n(isChanged.begin() + at, bytes.size(), true);
        ASSERT_EQ(ReadAll(*clone), expected);
        for (size_t i = 0; i < expected.size(); ++i) {
            const cRawGridDataProvider::sByte byte = source.GetByteMarked(int64_t(i));
            ASSERT_EQ(std::pair(byte.value, byte.isChanged), std::pair(expected[i], bool(isChanged[i]))) << i;
        }
    }
    // Would end at 301, one past the end, and this source may not grow.
    EXPECT_FALSE(source.Write(299, CountingBytes(2)));
    source.DiscardChanges();
    EXPECT_EQ(ReadAll(source), CountingBytes(300));
    EXPECT_TRUE(source.GetUndoItems().empty());
}

TEST(HexDataSource, GrowsWhereItMay)
{
    cEditableSource source({1, 2}, true);
    EXPECT_TRUE(source.Write(3, std::vector<uint8_t>{9}));
    // The write at 3 leaves a gap at 2, which becomes 0 and counts as changed.
    EXPECT_EQ(ReadAll(source), (std::vector<uint8_t>{1, 2, 0, 9}));
    EXPECT_TRUE(source.GetByteMarked(2).isChanged);
    source.DiscardChanges();
    EXPECT_EQ(source.GetSize(), 2);
}

// The background of each of the first ten bytes as a digit.
std::string Backgrounds(const cHexViewLayers &layers)
{
    std::string text;
    for (int i = 0; i < 10; ++i)
        text += layers.GetColors(i) ? char('0' + layers.GetColors(i)->back) : '.';
    return text;
}

TEST(HexLayers, ColourByTheLastPlacementOfTheHighestLayer)
{
    cHexViewLayers layers;
    // This reference is used after layer 500 has been added, so adding a layer must not move the
    // others.
    cHexViewCellColorProvider &low = layers.GetLayer(1);
    low.SetRepeatedDef({1, 0}, 8);
    EXPECT_TRUE(low.Place(1, 0));
    EXPECT_FALSE(low.Place(1, 5));
    EXPECT_TRUE(layers.SetLayerDef(500, 5, {{2, 0}, {}, {3, 0}}));
    layers.GetLayer(500).Place(0, 5);
    // Layer 1 colours 1 to 8. Layer 500 lies over it from 0 with 2, nothing, 3, so its empty
    // middle cell lets the 1 below show through.
    EXPECT_EQ(Backgrounds(layers), "213111111.");
    // Names layer 1 although the colour seen at 2 is that of layer 500. At 0 only layer 500 has a
    // placement.
    EXPECT_EQ(layers.FindDefAt(2)->layer, 1);
    EXPECT_EQ(layers.FindDefAt(0)->definition, 5);

    low.SetDef(7, {{4, 0}});
    low.Place(5, 7);
    // The placement at 5 ends the one that began at 1, even behind its own single cell: 6 to 8 do
    // not go back to 1.
    EXPECT_EQ(Backgrounds(layers), "213114....");
    EXPECT_TRUE(low.HasSameDef(7, {{4, 0}}));
    EXPECT_FALSE(low.HasSameDef(0, {{1, 0}}));
    // Takes the position where a placement starts, not a definition: 7 is defined, but nothing
    // starts there.
    EXPECT_FALSE(low.Unplace(7));
    EXPECT_TRUE(low.Unplace(5));
    low.SetRepeatedDef({1, 0}, 3);
    // A changed definition acts on placements already made: the one at 1 now reaches from 1 to 3.
    EXPECT_EQ(Backgrounds(layers), "2131......");
    low.RemoveDef(0);
    EXPECT_FALSE(layers.HasPlacementAt(1, 1));

    low.Place(9, 7);
    layers.ClearLayersBelow500();
    // The 4 just placed at 9 is gone with layer 1, and layer 500 stays.
    EXPECT_EQ(Backgrounds(layers), "2.3.......");
}

} // namespace
} // namespace tessaro
