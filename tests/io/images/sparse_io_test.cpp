// What holds for all four formats.

#include "io/images/image_files.h"

#include <random>
#include <thread>

namespace tessaro {
namespace {

class EveryFormat : public ImageFiles, public testing::WithParamInterface<eImageFormat> {
protected:
    const eImageFormat format = GetParam();
};
using SharedImage = EveryFormat;

const auto kFormats =
    testing::Values(eImageFormat::Sparse, eImageFormat::Vmdk, eImageFormat::Vhd, eImageFormat::Vhdx);
std::string NameOf(const testing::TestParamInfo<eImageFormat> &info)
{
    return std::array{"Sparse", "Vmdk", "Vhd", "Vhdx"}[info.index];
}
INSTANTIATE_TEST_SUITE_P(Images, EveryFormat, kFormats, NameOf);
INSTANTIATE_TEST_SUITE_P(Threads, SharedImage, kFormats, NameOf);

// Takes only so many writes, and then is full.
class cFillingFile : public cFlatIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cFillingFile>(*this); }
    std::shared_ptr<int> writesLeft = std::make_shared<int>(INT32_MAX);

private:
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override
    {
        return --*writesLeft >= 0 ? cFlatIO::WriteRange(first, data, count) : 0;
    }
};

TEST_P(EveryFormat, ReadsBackWhatWasWrittenAcrossBlocksAndTables)
{
    constexpr int64_t kBorders[] = {65536, int64_t{1} << 23, int64_t{1} << 24, 99'942'400};
    {
        const auto image = Create(format, 100'000'000);
        for (const int64_t border : kBorders)
            ASSERT_TRUE(WriteNumbered(*image, border - 1, border - 1, 2));
        const int64_t last = image->GetBlockCount() - 1;
        EXPECT_EQ(image->WriteBlocks(last, Numbered(7, 2).data(), 2), 1U);
    }
    const auto image = Open(format);
    ASSERT_TRUE(image);
    for (const int64_t border : kBorders)
        EXPECT_EQ(NumbersAt(*image, border - 2, 4), (cNumbers{0, border - 1, border, 0}));
    EXPECT_EQ(NumbersAt(*image, image->GetBlockCount() - 2, 5), (cNumbers{0, 7}));
    EXPECT_EQ(NumbersAt(*image, 5'000'000, 2), (cNumbers{0, 0}));

    EXPECT_FALSE(WriteNumbered(*image, 0, 1));
    ASSERT_TRUE(image->SetReadOnly(false));
    EXPECT_TRUE(WriteNumbered(*image, 0, 1));
}

TEST_P(EveryFormat, TellsFillersAndWhereDataLies)
{
    const auto image = Create(format, 200'000);
    ASSERT_TRUE(WriteNumbered(*image, 65535, 9));
    cBitMap map;
    map.Create(2, false);
    EXPECT_EQ(NumbersAt(*image, 65535, 2, &map), (cNumbers{9, 0}));
    EXPECT_TRUE(map.TestBit(0));
    EXPECT_EQ(map.TestBit(1), format != eImageFormat::Sparse);

    const auto mapped = image->MapToUnderlying(65535 * kBlockSize + 3);
    ASSERT_EQ(mapped.has_value(), format != eImageFormat::Sparse);
    if (mapped) {
        EXPECT_EQ(mapped->offset % kBlockSize, 3U);
        EXPECT_EQ(NumbersAt(*mapped->device, int64_t(mapped->offset / kBlockSize), 1), cNumbers{9});
        EXPECT_EQ(image->MapToUnderlying(65536 * kBlockSize)->device, nullptr);
    }
}

TEST_P(EveryFormat, ShowsItsParentAroundWhatWasWritten)
{
    cFailingIO parent(70'000);
    parent.Fails().badBlocks = {102};
    const auto image = Create(format, 70'000);
    ASSERT_TRUE(image->AttachCloneOfParent(parent));
    ASSERT_TRUE(WriteNumbered(*image, 66'001, 5));

    const std::unique_ptr<cBaseIO> clone = image->Clone();
    EXPECT_TRUE(clone->IsSameSource(*image));
    EXPECT_EQ(NumbersAt(*clone, 66'000, 3), (cNumbers{66'000, 5, 66'002}));
    EXPECT_EQ(NumbersAt(*clone, 100, 4), (cNumbers{100, 101}));
    EXPECT_EQ(clone->GetPartsOf(0, 1).size(), 2U);
    if (const auto mapped = clone->MapToUnderlying(100 * kBlockSize + 3)) {
        EXPECT_TRUE(mapped->device->IsSameSource(parent));
        EXPECT_EQ(mapped->offset, 100 * kBlockSize + 3);
    }

    image->AttachParent(nullptr);
    EXPECT_EQ(NumbersAt(*image, 100, 4), cNumbers(4));
    EXPECT_FALSE(clone->IsSameSource(*image));
}

TEST_P(EveryFormat, StaysSoundWhereverTheDiskFillsUp)
{
    bool isWritten = false;
    for (int writes = 0; !isWritten; ++writes) {
        SCOPED_TRACE(writes);
        ASSERT_LT(writes, 20);
        const cNestedIOResource file(std::make_unique<cFillingFile>());
        ASSERT_TRUE(file.parent->Open(cNamedFileResource(File().parent->GetPath()), false));
        int &writesLeft = *static_cast<cFillingFile &>(*file.parent).writesLeft;
        auto image = MakeImage(format);
        ASSERT_GT(image->CreateNew(file, 20'000'000, true), 0);
        ASSERT_TRUE(WriteNumbered(*image, 1, 1));

        writesLeft = writes;
        isWritten = WriteNumbered(*image, 19'000'000, 2);
        writesLeft = INT32_MAX;
        ASSERT_TRUE(WriteNumbered(*image, 19'000'001, 3));

        image.reset();
        image = Open(format);
        EXPECT_EQ(NumbersAt(*image, 1, 1), cNumbers{1});
        EXPECT_EQ(NumbersAt(*image, 19'000'001, 1), cNumbers{3});
        EXPECT_TRUE(!isWritten || NumbersAt(*image, 19'000'000, 1) == cNumbers{2});
    }
}

TEST_P(EveryFormat, SurvivesDamagedHeadersAndTables)
{
    ASSERT_TRUE(WriteNumbered(*Create(format, 300'000), 65'530, 1, 12));
    const std::vector<std::vector<uint64_t>> kPlaces = {
        {0, 512, 1024, 1536 + 1016},
        {0, 32, 21 * 512, 24 * 512 - 16},
        {0, 32, 512, 1536 + 40},
        {0x30000, 0x30030, 0x200000, 0x200030, 0x200060, 0x210000, 0x300000}};
    if (format == eImageFormat::Vhdx)
        Patch(0x30004, std::string(4, '\xFF')); // or the copy of the region table would serve

    std::mt19937 random(16);
    const std::vector<uint64_t> &places = kPlaces[size_t(format)];
    const cNestedIOResource file = File();
    for (int round = 0; round < 600; ++round) {
        const uint64_t offset = places[random() % places.size()] + random() % 44;
        std::vector<uint8_t> before(1 + random() % 8);
        ASSERT_TRUE(file.parent->ReadBytesExact(before.data(), offset, uint32_t(before.size())));
        Patch(offset,
              std::string(before.size(), std::array{'\0', '\xFF', '\x7F', char(random())}[random() % 4]));
        if (const auto image = Open(format)) {
            for (const int64_t first :
                 {int64_t{0}, int64_t{65'525}, image->GetBlockCount() / 2, image->GetBlockCount() - 1}) {
                NumbersAt(*image, first, 20);
                image->MapToUnderlying(uint64_t(first) * kBlockSize);
            }
        }
        Patch(offset, before);
    }
    EXPECT_EQ(NumbersAt(*Open(format), 65'530, 2), (cNumbers{1, 2}));
}

TEST_P(SharedImage, GivesEachWriterItsOwnBlocks)
{
    constexpr int64_t kWriters = 4;
    constexpr int64_t kStep = 40'000;
    const auto image = Create(format, 50 * kStep);
    const auto reader = Open(format);
    EXPECT_EQ(NumbersAt(*reader, kStep, 1), cNumbers{0});
    {
        std::vector<std::jthread> writers;
        for (int64_t i = 0; i < kWriters; ++i) {
            std::unique_ptr<cBaseIO> own = i % 2 == 0 ? image->Clone() : Open(format, false);
            writers.emplace_back([i, io = std::move(own)] {
                for (int64_t at = kStep; at < 50 * kStep; at += kStep)
                    EXPECT_TRUE(WriteNumbered(*io, at + i, at + i));
            });
        }
    }
    for (int64_t at = kStep; at < 50 * kStep; at += kStep)
        ASSERT_EQ(NumbersAt(*reader, at, kWriters), (cNumbers{at, at + 1, at + 2, at + 3}));
}

} // namespace
} // namespace tessaro
