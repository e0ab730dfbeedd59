// What of the hex viewer needs no window.

#include "viewers/hex/grid/hex_cells.h"
#include "viewers/hex/grid/position_ring.h"
#include "viewers/hex/jobs/data_saver.h"
#include "viewers/hex/jobs/pattern_search.h"
#include "viewers/hex/panels/marks_file.h"
#include "viewers/hex/sources.h"

#include <gtest/gtest.h>
#include <random>

namespace tessaro {
namespace {

using cHits = std::vector<int64_t>;

constexpr int64_t kMiB = 1 << 20;

// The answer of ReportPercent decides whether the work goes on, so clearing goesOn makes the next
// report stop it.
struct sProgress : cProgressNotifyTarget {
    bool ReportPercent(double) override { return goesOn; }
    bool goesOn = true;
};

// Takes so many bytes, and gives those that it has.
class cSmallFile : public cFileIOTarget {
public:
    explicit cSmallFile(std::string content = {}, size_t room = SIZE_MAX)
        : bytes(std::move(content)), room_(room)
    {
    }

    bool IsOpen() const override { return true; }
    uint64_t GetSize() const override { return bytes.size(); }
    size_t Read(std::span<uint8_t> buffer) override
    {
        // position_ advances by what was copied and so can't pass the end, where copy would throw.
        // At the end copy gives 0, which is how a reader learns that the file is over.
        const size_t count = bytes.copy(reinterpret_cast<char *>(buffer.data()), buffer.size(), position_);
        position_ += count;
        return count;
    }
    size_t Write(cByteView data) override
    {
        // A write beyond the room is cut short and returns the smaller count, as on a full disk.
        // The difference is unsigned, so room must not be less than the initial content.
        data = data.Sub(0, room_ - bytes.size());
        bytes += data.Text();
        return data.Size();
    }
    // Succeeds without moving position_, so this file serves readers that go from front to back.
    bool Seek(uint64_t) override { return true; }
    bool Close() override { return true; }

    std::string bytes;

private:
    const size_t room_;
    size_t position_ = 0;
};

cHits Scan(const sHexSearchRecord &search, cRawGridDataProvider &source, int64_t first, int64_t end)
{
    sProgress progress;
    cHits hits;
    ScanForPattern(progress, search, source, first, end, [&](int64_t hit) {
        hits.push_back(hit);
        // False lets the scan go on to the next hit.
        return false;
    });
    return hits;
}

// The matcher itself, tried at each position, gives the expected hits, and the chunked scan must
// agree with it forwards and backwards. The seed is fixed, so a failure can be repeated.
TEST(HexSearch, FindsWhatTryingEachPositionFinds)
{
    constexpr int64_t kFirst = 5;
    std::vector<uint8_t> bytes(2 * kMiB + 70'000);
    std::minstd_rand random(1);
    std::ranges::generate(bytes, [&] { return uint8_t("abcdefAB"[random() % 8]); });
    // Nine bytes stay behind the range, so the run of twelve a's around end, which reaches end +
    // 6, still lies in the data.
    const int64_t end = std::ssize(bytes) - 9;
    // Across the borders of the chunks in both directions, at the ends of the range, and at steps.
    for (const int64_t at : {kFirst, kFirst + kMiB, end - kMiB - 2, end, int64_t{70'007}})
        std::fill_n(bytes.begin() + at - 5, 12, 'a');
    const auto source = FileOf(bytes);

    for (const std::u16string_view text : {u"'aaaa'", u"-'a'*1*'aa'"}) {
        sHexSearchRecord search;
        search.pattern.Parse(text);
        cHits all;
        for (int64_t at = kFirst; at < end; ++at) {
            if (search.pattern.Matches(cByteView(bytes).Sub(uint64_t(at))))
                all.push_back(at);
        }
        for (const int64_t step : {0, 1, 10, 512, 70'000}) {
            search.blockStep = step;
            search.offsetInBlock = step > 7 ? 7 : 0;
            cHits expected = all;
            std::erase_if(expected, [&](int64_t at) {
                // Without a step the four bytes of a match must end by the end of the range. With
                // a step only the start has to lie in the range, and steps count from position 0,
                // not from kFirst: 512 with offset 7 allows 7, 519, 1031 and so on.
                return step ? at % step != search.offsetInBlock : at + 4 > end;
            });
            search.isForward = true;
            EXPECT_EQ(Scan(search, *source, kFirst, end), expected) << step;
            search.isForward = false;
            // A backward scan reports the same hits, highest position first.
            std::ranges::reverse(expected);
            EXPECT_EQ(Scan(search, *source, kFirst, end), expected) << step;
        }
        EXPECT_TRUE(Scan(search, *source, kFirst, kFirst + 3).empty());
    }
}

TEST(HexSearch, FindsWhatLiesRightBehindABadSectorAndNothingInIt)
{
    std::vector<uint8_t> bytes(2 * kMiB);
    for (const int64_t at : {int64_t{600}, kMiB + 1024})
        bytes[size_t(at)] = 0x55;
    cFailingIO disk(std::make_unique<cMemoryIO>(bytes));
    // Sector 2049 covers kMiB + 512 to kMiB + 1023, so the second 0x55 is the first byte after it.
    // A scan that gave up the rest of its chunk at the failure would lose that hit.
    disk.Fails().badBlocks = {kMiB / 512 + 1};
    sHexSearchRecord search;
    search.pattern.Parse(u"55");
    EXPECT_EQ(Scan(search, *FileOn(disk), 0, 2 * kMiB), (cHits{600, kMiB + 1024}));
}

TEST(HexSave, TellsHowItEnded)
{
    cFailingIO disk(std::make_unique<cMemoryIO>(CountingBytes(512 * 400)));
    disk.Fails().badBlocks = {1};
    const auto source = FileOn(disk);
    sProgress progress;
    cSmallFile file;
    // The length reaches far past the source and is cut to it: 204 800 - 1024 bytes are 512 * 398.
    // Position 1024 is a multiple of 256, so the copy starts with 00 like fresh counting bytes.
    EXPECT_EQ(CopyRange(*source, 1024, INT64_MAX, file, progress), eSaved::Done);
    EXPECT_EQ(cByteView(file.bytes), cByteView(CountingBytes(512 * 398)));
    // Byte 512, the last one asked for, is the first of the bad sector 1.
    EXPECT_EQ(CopyRange(*source, 0, 513, file, progress), eSaved::ReadFailed);
    // Room for 99 of 100 bytes gives a short write, which counts as a failure.
    cSmallFile full({}, 99);
    EXPECT_EQ(CopyRange(*source, 0, 100, full, progress), eSaved::WriteFailed);
    progress.goesOn = false;
    EXPECT_EQ(CopyRange(*source, 1024, 100'000, file, progress), eSaved::Stopped);
}

TEST(HexMarks, AreWrittenSoThatTheyLoadAgain)
{
    using namespace std::string_literals;
    cSmallFile file;
    ASSERT_TRUE(WriteMarks(file, {{0x102, u"я\U0001F600"}}));
    // After the signature come the position in eight bytes, lowest first (02 01 is 0x102), the
    // length of the text in two, and the text. The two halves of the surrogate pair are encoded
    // separately with three bytes each, so the length is 2 + 6 = 8. The s suffix keeps the zeros
    // inside the literal.
    EXPECT_EQ(file.bytes, "HPLST001\2\1\0\0\0\0\0\0\x08\0\xD1\x8F\xED\xA0\xBD\xED\xB8\x80"s);

    // A text holds at most 4095 bytes. 4091 + 5 is cut by one letter, while the six bytes of the
    // emoji go as a whole, although its first half would fit.
    const std::u16string almostFull(4091, u'a');
    cSmallFile longOnes;
    ASSERT_TRUE(WriteMarks(
        longOnes, {{1, almostFull + u"aaaaa"}, {2, almostFull + u"\U0001F600"}, {UINT64_MAX, u"z"}}));
    // Seven bytes are too few for another position, so they count as the end and not as damage.
    longOnes.bytes += "7 stray";
    // Loading merges: the text at 1 is replaced and the mark at 5 stays.
    cMarkedPositions marks{{1, u"old"}, {5, u"kept"}};
    // The signature has to be read first, since ReadMarks goes on where that stopped.
    EXPECT_TRUE(ReadMarksSignature(longOnes) && ReadMarks(longOnes, marks));
    EXPECT_EQ(marks, (cMarkedPositions{
                         {1, almostFull + u"aaaa"}, {2, almostFull}, {5, u"kept"}, {UINT64_MAX, u"z"}}));

    // A position without a length, a text of two bytes where three are announced, and a length of
    // 5000 (88 13), which is over the limit although the bytes are there.
    for (const std::string &damaged :
         {"12345678"s, "12345678\3\0ab"s, "12345678\x88\x13"s + std::string(5000, 'a')}) {
        cSmallFile cut(file.bytes + damaged);
        marks.clear();
        EXPECT_TRUE(ReadMarksSignature(cut));
        EXPECT_FALSE(ReadMarks(cut, marks));
        // The good mark before the damage is kept.
        EXPECT_EQ(marks.size(), 1u);
    }
    // The signature fills the eight bytes, so the first mark finds no room.
    cSmallFile full({}, 8);
    EXPECT_FALSE(WriteMarks(full, marks));
}

TEST(HexCells, ShowTheCursorOverTheSelectionOverChangesOverLayers)
{
    cEditableSource source(CountingBytes(9));
    cHexViewCharCell cell;
    cell.SetSource(&source);
    cell.GetLayers().GetLayer(1).SetRepeatedDef({1, 2}, 9);
    cell.GetLayers().GetLayer(1).Place(0, 0);
    cell.SetSelection(0, 2);
    // True says that the byte was changed. Bytes 0 and 1 are selected, and the selection hides
    // that.
    EXPECT_EQ(cell.GetColours(0, true), (sByteColours{0xE8D6B6, 0xB17F27}));
    cell.SetActive(true);
    EXPECT_EQ(cell.GetColours(0, true), (sByteColours{0x996E22, 0xFFFFFF}));
    EXPECT_EQ(cell.GetColours(1, true).text, 0xFFFFFFu);
    // Byte 2 lies outside the selection. A change replaces the second colour of the layer's pair
    // and leaves the first.
    EXPECT_EQ(cell.GetColours(2, true), (sByteColours{1, 0x4020D0}));
    EXPECT_EQ(cell.GetColours(2, false), (sByteColours{1, 2}));

    // UTF-8 is refused because a cell shows one byte, which there need not be a whole character.
    EXPECT_FALSE(cell.SetCodePage(65001));
    EXPECT_TRUE(cell.SetCodePage(1252));
    std::u16string shown;
    for (const int byte : {0x00, 0x1F, 0x41, 0x7F, 0x80, 0xAD, 0xFF})
        shown += cell.GetCharacter(uint8_t(byte));
    // Control characters and the soft hyphen 0xAD come out as dots, while 0x80 is the euro sign in
    // code page 1252.
    EXPECT_EQ(shown, u"..A.€..");
}

TEST(HexPositionRing, ForgetsTheOldest)
{
    cPositionRing ring;
    // More than the ring holds, so the first positions are overwritten.
    for (int position = 1; position <= 5000; ++position)
        ring.Push(position);
    EXPECT_FALSE(ring.Peek(1));
    int steps = 0;
    for (; ring.Peek(-1); ++steps)
        ring.Step(-1);
    // The walk ends at the oldest position kept. With the one it started from that makes kCapacity
    // - 1 positions.
    EXPECT_EQ(steps, cPositionRing::kCapacity - 2);
    // After the walk the current position is 5000 - steps, and the next newer one is one more.
    EXPECT_EQ(ring.Peek(1), 5000 - steps + 1);
}

} // namespace
} // namespace tessaro
