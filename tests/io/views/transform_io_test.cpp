/*
 * Checks a view that reads whole units of blocks from below and passes them through an algorithm.
 * The algorithm here overwrites blocks with the position it is given, so the numbers read show in
 * which unit a block was transformed. Its call count shows whether the view keeps a unit between
 * reads.
 */
#include "io/views/transform_io.h"

#include "io/views/cached_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

// Writes the position of each unit over it, and counts how often it was asked to.
class cPositionAlg : public cIOTransformationAlg {
public:
    explicit cPositionAlg(int &calls) : calls_(calls) {}

    bool Transform(std::span<uint8_t> unit, uint64_t position) override
    {
        ++calls_;
        for (size_t block = 0; block < unit.size(); block += kBlockSize)
            FillNumberedBlock(&unit[block], static_cast<int64_t>(position));
        return true;
    }
    std::unique_ptr<cIOTransformationAlg> Derive() const override
    {
        return std::make_unique<cPositionAlg>(calls_);
    }
    bool IsSame(const cIOTransformationAlg &) const override { return true; }
    _guardchar<char16_t> Describe() const override { return u"position"; }

private:
    // Belongs to the test; derived copies add to the same count and must not outlive it.
    int &calls_;
};

} // namespace

TEST(TransformIO, TransformsEachUnitOnce)
{
    int calls = 0;
    cFailingIO disk(100);
    cIOTransformIO view(disk.Clone(), std::make_unique<cPositionAlg>(calls), 16,
                        cIOTransformIO::ePosition::UnitNumber, 2);
    // The last argument above leaves blocks 0 and 1 plain, so they keep their own numbers; the
    // rest of unit 0 gets 0.
    EXPECT_EQ(NumbersRead(view, 0, 5), (std::vector<int64_t>{0, 1, 0, 0, 0}));
    EXPECT_EQ(NumbersRead(view, 14, 20),
              (std::vector<int64_t>{0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2}));
    EXPECT_EQ(NumbersRead(view, 34, 2), (std::vector<int64_t>{2, 2}));
    // Units 0 and 2 were each needed by two reads, so three calls mean that the latest unit is
    // kept.
    EXPECT_EQ(calls, 3);
    EXPECT_TRUE(view.Clone()->IsSameSource(view));
    EXPECT_EQ(view.MapToUnderlying(700)->offset, 700u);

    EXPECT_FALSE(view.SetAlgorithm(nullptr, 4));
    EXPECT_TRUE(view.SetAlgorithm(std::make_unique<cPositionAlg>(calls), 4));
    // 34 / 4 = 8 with the new size; a 2 would come from the unit kept under the old one.
    EXPECT_EQ(NumbersRead(view, 34, 3), (std::vector<int64_t>{8, 8, 9}));
    view.Close();
    EXPECT_TRUE(NumbersRead(view, 34, 3).empty());
}

TEST(TransformIO, LeavesFillersAsTheyAre)
{
    int calls = 0;
    cFailingIO disk(100);
    disk.Fails().badBlocks = {5};
    auto filled = std::make_unique<cCachedIO>(disk.Clone(), 8, 1, cCachedIO::eUnreadable::IsFilled);
    cIOTransformIO view(std::move(filled), std::make_unique<cPositionAlg>(calls), 4,
                        cIOTransformIO::ePosition::FirstBlock);
    const int64_t filler = -0x4545454545454546; // 0xBA in every byte
    // Transforming block 5 as well would turn the filler into a 4 like its neighbours, and hide
    // that it is bad.
    EXPECT_EQ(NumbersRead(view, 0, 8), (std::vector<int64_t>{0, 0, 0, 0, 4, filler, 4, 4}));
    EXPECT_EQ(NumbersRead(view, 5, 2), (std::vector<int64_t>{filler, 4}));
}

TEST(TransformIO, TakesAUnitThatComesAtTheSecondTry)
{
    int calls = 0;
    cFailingIO disk(100);
    cIOTransformIO view(disk.Clone(), std::make_unique<cPositionAlg>(calls), 4,
                        cIOTransformIO::ePosition::FirstBlock);
    // A failed unit must not be kept. The retry asks once for a part of unit 4 to 7 and once for
    // the whole.
    for (const uint32_t retried : {1, 4}) {
        disk.Fails().badBlocks = {5};
        EXPECT_TRUE(NumbersRead(view, 4, 1).empty());
        disk.Fails().badBlocks.clear();
        EXPECT_EQ(NumbersRead(view, 4, retried).size(), retried);
        EXPECT_EQ(NumbersRead(view, 5, 3), (std::vector<int64_t>{4, 4, 4}));
        NumbersRead(view, 8, 1); // so that the next one is read again
    }
}
