// What is particular to each format.

#include "base/checksums.h"
#include "io/images/image_files.h"
#include "io/images/open_source.h"
#include "io/images/record_builder.h"

#include <algorithm>
#include <map>
#include <random>

namespace tessaro {
namespace {

using enum eImageFormat;
using ImageFormats = ImageFiles;

constexpr uint64_t kMiB = 1 << 20;

TEST_F(ImageFormats, BeginAsSmallAsTheirTablesAllow)
{
    const struct {
        eImageFormat format;
        int64_t asked;
        int64_t given;
        uint64_t fileSize;
    } cases[] = {
        {Sparse, 1, 1, 3 * 512},
        {Sparse, (1 << 30) + 1, (1 << 30) + 1, 4 * 512},
        {Vmdk, 1, 1, 128 * 512},
        {Vmdk, 20'971'520, 20'971'520, 2688 * 512},
        {Vmdk, UINT32_MAX - 1000, 0, 0},
        {Vhd, 1, 4096, 5 * 512},
        {Vhd, 100'000'000, 100'003'840, 195 * 512},
        {Vhd, 300'000'000, 0xFF00000, 515 * 512},
        {Vhdx, 1, 1, 4 * kMiB},
        {Vhdx, int64_t{1} << 33, int64_t{1} << 33, 5 * kMiB},
        {Vhdx, 0, 0, 5 * kMiB}, // what was there
    };
    for (const auto &[format, asked, given, fileSize] : cases) {
        EXPECT_EQ(MakeImage(format)->CreateNew(File(), asked, false), given);
        EXPECT_EQ(SizeOf("image"), fileSize) << asked;
    }
    EXPECT_EQ(cVHDXIO().CreateNew(File("image", true), 1, false), 0);
}

TEST_F(ImageFormats, ReadWhatQemuWrites)
{
    Patch(3 * 512, Numbered(3, 2), "raw");
    Patch(69'998 * 512, Numbered(69'998, 3), "raw"); // ends in the middle of a grain
    const std::pair<eImageFormat, std::string> kinds[] = {
        {Vhd, "vpc -o subformat=dynamic"},
        {Vhdx, "vhdx -o subformat=dynamic,block_size=1M"},
        {Vmdk, "vmdk -o subformat=monolithicSparse"},
        {Vmdk, "vmdk -o subformat=streamOptimized"},
    };
    for (const auto &[format, options] : kinds) {
        SCOPED_TRACE(options);
        ASSERT_TRUE(Qemu("convert -f raw -O " + options + " raw image"));
        const auto image = Open(format);
        ASSERT_TRUE(image);
        EXPECT_EQ(NumbersAt(*image, 2, 4), (cNumbers{0, 3, 4, 0}));
        EXPECT_EQ(NumbersAt(*image, 30'000, 1), cNumbers{0});
        EXPECT_EQ(NumbersAt(*image, 69'997, 4), (cNumbers{0, 69'998, 69'999, 70'000}));
    }
    EXPECT_FALSE(Open(Vmdk, false)) << "compressed";
    EXPECT_FALSE(Open(Vmdk)->SetReadOnly(false));

    const uint64_t grain = Open(Vmdk)->MapToUnderlying(0)->offset;
    Patch(grain + 12, std::string(8, '\xFF'));
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 2, 4), cNumbers()) << "a damaged grain is no zeros";

    ASSERT_TRUE(Qemu("convert -f raw -O vpc -o subformat=fixed raw image"));
    EXPECT_FALSE(Open(Vhd));
}

TEST_F(ImageFormats, RefuseHeadersThatWouldMislead)
{
    const struct {
        const char *what;
        eImageFormat format;
        std::vector<uint64_t> offsets;
        uint8_t value;
    } cases[] = {
        {"another size of the disk", Vhd, {53}, 0x10},
        {"another size of a block", Vhd, {512 + 33}, 0x10},
        {"a block over the table", Vhd, {1536 + 3}, 3},
        {"a block over the footer", Vhd, {1536 + 3}, 5},
        {"a block over the metadata", Vhdx, {3 * kMiB + 2}, 0x20},
        {"no header that tells of the log", Vhdx, {0x10008, 0x20008}, 1},
        {"a version to come", Vmdk, {4}, 4},
        {"line ends changed by a transfer as text", Vmdk, {75}, '\n'},
        {"no descriptor that tells of a parent", Vmdk, {31}, 1},
    };
    for (const auto &[what, format, offsets, value] : cases) {
        ASSERT_TRUE(WriteNumbered(*Create(format, 10'000), 0, 1));
        for (const uint64_t offset : offsets)
            Patch(offset, {&value, 1});
        EXPECT_FALSE(Open(format)) << what;
    }
}

TEST_F(ImageFormats, VmdkAsksBothItsTables)
{
    constexpr uint64_t kRedundantTable = 22 * kBlockSize;
    ASSERT_TRUE(WriteNumbered(*Create(Vmdk, 1000), 127, 1, 2)); // grains at 128 and 256
    Patch(kRedundantTable, cRecordBuilder(8).U32(4, 128).View());
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 127, 1), cNumbers{1}) << "the other table still has a lost entry";
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 128, 1), cNumbers()) << "the grain of another place";
    Patch(8, cRecordBuilder(4).U32(0, 1).View());
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 127, 2), (cNumbers{1, 2})) << "the redundant table is not in use";
}

TEST_F(ImageFormats, VhdLosesOnlyWhatALostSectorOfItsTableNamed)
{
    constexpr int64_t kBlock = 4096, kInTableSector = 128;
    ASSERT_TRUE(WriteNumbered(*Create(Vhd, 300 * kBlock), 5, 1));
    Patch(1536 + 512, std::string(512, '\0'));
    EXPECT_EQ(NumbersAt(*Open(Vhd), 5, 1), cNumbers{1});
    EXPECT_EQ(NumbersAt(*Open(Vhd), kInTableSector * kBlock - 1, 2), cNumbers{0});
    EXPECT_EQ(NumbersAt(*Open(Vhd), 256 * kBlock, 1), cNumbers{0});

    // The same where ddrescue tells that the sector was not read.
    std::ofstream(folder / "image.map")
        << "# Mapfile. Created by GNU ddrescue version 1.27\n0x0 ? 1\n"
        << "0x0 0x800 +\n0x800 0x200 -\n0xA00 0x" << std::hex << SizeOf("image") - 0xA00 << " +\n";
    EXPECT_EQ(NumbersAt(*Open(Vhd), 5, 1), cNumbers{1});
    EXPECT_EQ(NumbersAt(*Open(Vhd), kInTableSector * kBlock - 1, 2), cNumbers{0});
}

TEST_F(ImageFormats, VhdWithoutAParentIsReadWhereTheBitmapOfABlockIsLost)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vhd, 4000), 0, 1, 2));
    const uint64_t bitmap = Open(Vhd)->MapToUnderlying(0)->offset - kBlockSize;
    Patch(bitmap, std::string(kBlockSize, '\0'));
    const auto expectData = [&] {
        cBitMap map;
        map.Create(3, false);
        EXPECT_EQ(NumbersAt(*Open(Vhd), 0, 3, &map), (cNumbers{1, 2, 0}));
        EXPECT_EQ(map.CountSetRun(0), 3u);
    };
    expectData();
    std::ofstream(folder / "image.map")
        << "# Mapfile. Created by GNU ddrescue version 1.27\n0x0 ? 1\n"
        << std::hex << "0x0 0x" << bitmap << " +\n0x" << bitmap << " 0x200 -\n0x" << bitmap + kBlockSize
        << " 0x" << SizeOf("image") - bitmap - kBlockSize << " +\n";
    expectData();
}

TEST_F(ImageFormats, VmdkHidesItsParentBehindAGrainOfZeros)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vmdk, 1000), 0, 1));
    for (const uint64_t table : {22, 27})
        Patch(table * kBlockSize, cRecordBuilder(4).U32(0, 1).View());
    const auto image = Open(Vmdk);
    image->AttachParent(std::make_unique<cFailingIO>(1000));
    EXPECT_EQ(NumbersAt(*image, 126, 4), (cNumbers{0, 0, 128, 129}));
}

TEST_F(ImageFormats, VmdkGivesNothingOfADamagedCompressedGrain)
{
    std::string noise(2 << 16, 0); // deflate stores it as it is, so only the checksum can tell
    std::ranges::generate(noise, [random = std::mt19937()]() mutable { return char(random()); });
    Patch(0, noise, "raw");
    ASSERT_TRUE(Qemu("convert -f raw -O vmdk -o subformat=streamOptimized raw image"));
    Patch(Open(Vmdk)->MapToUnderlying(0)->offset + 100, std::string("damage"));
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 0, 1), cNumbers());

    EXPECT_EQ(NumbersAt(*Open(Vmdk), 128, 1).size(), 1U);
    Patch(Open(Vmdk)->MapToUnderlying(1 << 16)->offset, cRecordBuilder(8).U64(0, 256).View());
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 128, 1), cNumbers()) << "the grain of another place";
}

TEST_F(ImageFormats, AreOpenedAsTheDisksThatTheyHold)
{
    for (const eImageFormat format : {Sparse, Vmdk, Vhd, Vhdx}) {
        ASSERT_TRUE(WriteNumbered(*Create(format, 4000), 10, 1));
        EXPECT_EQ(NumbersAt(*OpenSource(folder / "image"), 9, 3), (cNumbers{0, 1, 0}));
    }
    ASSERT_TRUE(Qemu("create -f vmdk base 1M") && Qemu("create -f vmdk -F vmdk -b base image"));
    EXPECT_EQ(OpenSource(folder / "image")->GetIOKind(), eIOKind::DiskImage) << "half of it is elsewhere";
}

TEST_F(ImageFormats, MakeUpNothingForAMissingParent)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vhd, 4000), 10, 1));
    const uint32_t checksum = cByteView(ContentOf(folder / "image")).U32Be(64);
    Patch(60, cRecordBuilder(8).U32Be(0, 4).U32Be(4, checksum - 1).View());
    EXPECT_EQ(NumbersAt(*Open(Vhd), 10, 2), cNumbers{1});

    ASSERT_TRUE(Qemu("create -f vmdk base 1M") && Qemu("create -f vmdk -F vmdk -b base image"));
    const auto child = Open(Vmdk, false);
    EXPECT_EQ(NumbersAt(*child, 10, 2), cNumbers());
    EXPECT_FALSE(WriteNumbered(*child, 10, 1));
    child->AttachParent(std::make_unique<cFailingIO>(2048));
    EXPECT_EQ(NumbersAt(*child, 10, 2), (cNumbers{10, 11}));
}

TEST_F(ImageFormats, SparseKeepsTheStateOfEverySector)
{
    constexpr uint64_t kBorder = 262'144; // of two blocks of states
    cVYMSparse3IO image;
    ASSERT_GT(image.CreateNew(File(), kBorder + 3, true), 0);
    ASSERT_TRUE(WriteNumbered(image, kBorder - 4, 1, 2));
    EXPECT_EQ(SizeOf("image"), (3 + 2048) * kBlockSize);
    auto &writer = static_cast<cIODefectsWriter &>(*image.QueryInterface(eInterface::DefectsWriter));
    EXPECT_EQ(writer.SetSectorStates(kBorder - 1, 100, kSectorUnreadable), 4U);
    EXPECT_EQ(writer.WriteSectorStates(kBorder + 1, std::vector<uint8_t>{9, kSectorHoldsData, 9}), 2U);
    EXPECT_TRUE(writer.SetSectorState(kBorder - 3, kSectorUnreadable));

    image.Close();
    ASSERT_TRUE(image.Open(File(), true));
    std::vector<uint8_t> states(10);
    states.resize(image.GetSectorStates(kBorder - 5, states));
    EXPECT_EQ(states, (std::vector<uint8_t>{0, 1, 2, 0, 2, 2, 9, 3}));
    EXPECT_EQ(image.GetSectorState(kBorder + 1), 9);
    EXPECT_FALSE(image.SetSectorState(0, 1));

    cBitMap map;
    map.Create(8, true);
    EXPECT_EQ(NumbersAt(image, kBorder - 5, 8, &map), (cNumbers{0, 1, 2, 0, 0, 0, 0, 0}));
    EXPECT_EQ(map.Bytes()[0], 0b1000'0010);
    image.AttachParent(std::make_unique<cFailingIO>(kBorder));
    EXPECT_EQ(NumbersAt(image, kBorder - 5, 6), (cNumbers{kBorder - 5, 1, 2, kBorder - 2, 0, 0}));
}

TEST_F(ImageFormats, VhdxChecksItsHeadersAndMetadata)
{
    const struct {
        uint64_t offset;
        uint32_t value;
        bool opens;
    } cases[] = {
        {0x30008, 1, true}, // the second region table serves
        {0x210000, 512 << 10, false}, {0x210000, 512 << 20, false}, {0x210010, 256, false},
        {0x210010, 3000, false},      {0x210010, 4096, true},       {0x200030, 0x100, false},
    };
    for (const auto &[offset, value, opens] : cases) {
        Create(Vhdx, 100);
        Patch(offset, cRecordBuilder(4).U32(0, value).View());
        EXPECT_EQ(Open(Vhdx) != nullptr, opens) << value;
    }

    Create(Vhdx, 100);
    cRecordBuilder header(4096);
    header.Text(0, "head").U64(8, 10).Text(48, "a log to be played");
    Patch(0x10000, header.View());
    EXPECT_TRUE(Open(Vhdx)) << "a header with a wrong sum does not count";
    Patch(0x10000, header.U32(4, ComputeCrc32C(header.View())).View());
    EXPECT_FALSE(Open(Vhdx, false));
    EXPECT_FALSE(Open(Vhdx)->SetReadOnly(false));
}

// Changes are whole pages by their place in the file; an empty one is filled with zeros.
std::string LogEntry(uint64_t number, uint64_t oldest, const std::map<uint64_t, std::string> &changes)
{
    cRecordBuilder entry(4096 * (1 + size_t(std::ranges::count_if(changes, [](const auto &change) {
                                     return !change.second.empty();
                                 }))));
    entry.Text(0, "loge").U32(8, entry.View().Size()).U32(12, oldest).U64(16, number);
    entry.U32(24, changes.size()).Text(32, "that of this log");
    size_t at = 64, data = 4096;
    for (const auto &[place, page] : changes) {
        entry.Text(at, "zero").U64(at + 8, 4096).U64(at + 16, place);
        if (!page.empty()) {
            entry.Text(at, "desc" + page.substr(4092) + page.substr(0, 8));
            entry.Text(data, "data").Text(data + 8, page.substr(8, 4084));
            data += 4096;
        }
        at += 32;
    }
    entry.U32(4, ComputeCrc32C(entry.View()));
    return std::string(entry.View().Text());
}

TEST_F(ImageFormats, VhdxIsReadAsItsLogWouldLeaveIt)
{
    constexpr uint64_t kHeader = 0x10000, kLog = kMiB, kTable = 3 * kMiB, kFirstBlock = 4 * kMiB;
    ASSERT_TRUE(WriteNumbered(*Create(Vhdx, 100'000), 0, 1, 10));
    const std::string table = ContentOf(folder / "image").substr(kTable, 4096);
    Patch(kTable, std::string(4096, '\0'));
    cRecordBuilder header(4096);
    header.Text(0, "head").U64(8, 10).Text(48, "that of this log").U32(68, kMiB).U64(72, kLog);
    Patch(kHeader, header.U32(4, ComputeCrc32C(header.View())).View());
    Patch(kLog, std::string(kMiB, '\0'));
    EXPECT_EQ(NumbersAt(*Open(Vhdx), 0, 2), (cNumbers{0, 0}));

    // The row begins at the log's last page and goes on at its first.
    constexpr uint64_t kOldest = kMiB - 4096;
    const std::string first = LogEntry(2, kOldest, {{kTable, table}});
    Patch(kLog + kOldest, first.substr(0, 4096));
    Patch(kLog, first.substr(4096));
    Patch(kLog + 4096, LogEntry(3, kOldest, {{kFirstBlock, ""}}));
    std::string torn = LogEntry(4, kOldest, {{kTable, std::string(4096, 'x')}});
    torn.back() = 'y';
    Patch(kLog + 2 * 4096, torn);
    Patch(kLog + 9 * 4096, LogEntry(1, 9 * 4096, {{kTable + 4096, std::string(4096, 'x')}})); // has arrived
    const auto image = Open(Vhdx);
    EXPECT_EQ(NumbersAt(*image, 6, 4), (cNumbers{0, 0, 9, 10}));
    EXPECT_EQ(NumbersAt(*image->Clone(), 7, 2), (cNumbers{0, 9}));
    EXPECT_EQ(ContentOf(folder / "image").substr(kTable, 4096), std::string(4096, '\0')) << "the file stays";
}

TEST_F(ImageFormats, VhdxMakesUpNothingForABlockOfNoKnownState)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vhdx, 100), 5, 1));
    EXPECT_EQ(NumbersAt(*Open(Vhdx), 5, 2), (cNumbers{1, 0}));
    Patch(3 * kMiB, cRecordBuilder(1).U8(0, 4).View());
    EXPECT_EQ(NumbersAt(*Open(Vhdx), 5, 2), cNumbers());
}

TEST_F(ImageFormats, VhdxTakesOnlyTheMarkedSectorsOfAPartlyPresentBlock)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vhdx, 66'000), 65'536, 1, 4)); // block 1, at 4 MiB
    Patch(3 * kMiB + 8, cRecordBuilder(8).U64(0, 4 * kMiB | 7).View());
    EXPECT_EQ(NumbersAt(*Open(Vhdx), 65'536, 4), cNumbers()) << "no bitmap";

    Patch(3 * kMiB + 8 * 128, cRecordBuilder(8).U64(0, 36 * kMiB | 6).View());
    Patch(36 * kMiB + 65'536 / 8, cRecordBuilder(512).U8(0, 0b0101).View());
    const auto image = Open(Vhdx, false);
    EXPECT_EQ(NumbersAt(*image, 65'536, 4), (cNumbers{1, 0, 3, 0}));
    image->AttachParent(std::make_unique<cFailingIO>(66'000));
    ASSERT_TRUE(WriteNumbered(*image, 65'539, 9));
    EXPECT_EQ(NumbersAt(*Open(Vhdx), 65'536, 4), (cNumbers{1, 65'537, 3, 9}));
}

TEST_F(ImageFormats, VmdkFindsItsHeaderInTheFooter)
{
    ASSERT_TRUE(WriteNumbered(*Create(Vmdk, 1000), 500, 1));
    Patch(SizeOf("image"), ContentOf(folder / "image").substr(0, 1024));
    Patch(48, cRecordBuilder(16).U64(8, UINT64_MAX).View());
    EXPECT_EQ(NumbersAt(*Open(Vmdk), 499, 2), (cNumbers{0, 1}));
}

TEST_F(ImageFormats, VmdkReadsTheExtentsOfEsx)
{
    // Grains of one sector, in two tables of which only the second is there.
    for (const auto &[sectors, inTable] : {std::pair{5000, 4096}, {200, 100}}) {
        cRecordBuilder extent(40 * kBlockSize);
        extent.Text(0, "COWD").U32(12, uint64_t(sectors)).U32(16, 1).U32(20, 4).U32(24, 2).U32(36, 16);
        extent.U32(4 * kBlockSize + 4, 5).U32(5 * kBlockSize + 4, 39).Put(39 * kBlockSize, Numbered(7));
        Patch(0, extent.View());
        const auto image = Open(Vmdk);
        ASSERT_TRUE(image);
        EXPECT_EQ(NumbersAt(*image, inTable - 1, 4), (cNumbers{0, 0, 7, 0}));
        EXPECT_EQ(image->GetGeometry().heads, 16U);
        EXPECT_EQ(image->GetGeometry().sectorsPerTrack, 63U);
    }
}

} // namespace
} // namespace tessaro
