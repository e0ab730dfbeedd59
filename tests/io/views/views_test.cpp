// Stacks of views over a disk with bad sectors: whatever is asked, in whatever pieces, the good blocks
// arrive, the bad ones are named, and nothing else is touched.

#include "io/views/cached_io.h"
#include "io/views/remap_io.h"
#include "io/views/subrange_io.h"
#include "io/views/transform_io.h"

#include "support/failing_io.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace tessaro;

namespace {

// What a block of a view has to hold.
struct sExpected {
    int64_t number = 0; // of the block on the disk
    uint8_t mask = 0;   // every byte is changed by it
    bool isReadable = true;
};
using cModel = std::vector<sExpected>;

constexpr uint8_t kUntouched = 0xEE;
constexpr int64_t kDiskBlocks = 600;

// XORs a unit with one byte made from its position, so that neighbouring units differ. Since XORs
// combine, the model needs just one mask for a block, however many transformations lie over each
// other.
class cMaskAlg : public cIOTransformationAlg {
public:
    explicit cMaskAlg(uint8_t mask) : mask_(mask) {}

    bool Transform(std::span<uint8_t> unit, uint64_t position) override
    {
        for (uint8_t &byte : unit)
            byte ^= MaskOf(position);
        return true;
    }
    std::unique_ptr<cIOTransformationAlg> Derive() const override
    {
        return std::make_unique<cMaskAlg>(mask_);
    }
    bool IsSame(const cIOTransformationAlg &other) const override
    {
        // The cast holds because the stacks here use no other algorithm.
        return static_cast<const cMaskAlg &>(other).mask_ == mask_;
    }
    _guardchar<char16_t> Describe() const override { return u"mask"; }

    uint8_t MaskOf(uint64_t position) const { return static_cast<uint8_t>(mask_ + position); }

private:
    uint8_t mask_;
};

// Builds a random stack of one to four views over a faulty disk and, beside it, a model of what
// each block of the topmost view must hold. Layers are applied to both from the bottom up, and the
// reads then compare the two. The seed decides the whole case, so drawing random numbers in
// another order turns a seed into a different test.
class cStack {
public:
    explicit cStack(uint32_t seed) : random_(seed)
    {
        disk_.Fails().blocksPerSector = Below(2) == 0 ? 1 : 8;
        disk_.Fails().givesWhatLiesBefore = Below(2) == 0;
        for (int64_t i = Below(40); i > 0; --i)
            disk_.Fails().badBlocks.insert(Below(kDiskBlocks));
        // The faults have to be set before this, since the model copies what IsBad says now.
        for (int64_t block = 0; block < kDiskBlocks; ++block)
            model_.push_back({block, 0, !disk_.IsBad(block)});
        view_ = disk_.Clone();
        for (int64_t layers = 1 + Below(4); layers > 0; --layers)
            AddLayer();
        // Without a cache or transformation, only blocks that the finished view shows may be read.
        if (reachable_.empty())
            reachable_ = model_;
    }

    void ReadSomewhere()
    {
        const auto size = static_cast<int64_t>(model_.size());
        // Goes from -1 to size + 1, to try seeks beyond both ends; these must stop at 0 and at
        // size.
        const int64_t first = Below(size + 3) - 1;
        const auto count = static_cast<uint32_t>(1 + Below(Below(4) == 0 ? 300 : 20));
        const uint32_t expected = CountReadable(first, count);
        std::vector<uint8_t> buffer(size_t{count} * kBlockSize, kUntouched);

        const int64_t at = view_->SeekBlock(first);
        ASSERT_EQ(at, std::clamp<int64_t>(first, 0, size)) << description_;
        if (at != first)
            return;
        ASSERT_EQ(view_->ReadBlocks(buffer.data(), count), expected) << description_ << first << '+' << count;
        for (uint32_t i = 0; i < expected; ++i)
            ASSERT_TRUE(HoldsBlock(&buffer[size_t{i} * kBlockSize], first + i)) << description_ << first + i;
    }

    void ReadBytesSomewhere()
    {
        const auto offset =
            static_cast<uint64_t>(Below(static_cast<int64_t>(model_.size() * kBlockSize + 100)));
        const auto length = static_cast<uint32_t>(Below(5000));
        const auto first = static_cast<int64_t>(offset / kBlockSize);
        const auto skip = static_cast<uint32_t>(offset % kBlockSize);
        const uint32_t blocks = CountReadable(first, (skip + length + kBlockSize - 1) / kBlockSize);
        // With blocks of 512 bytes, offset 700 and length 1000 begin 188 bytes into block 1 and
        // touch three blocks. If only two of them can be read, 2 * 512 - 188 = 836 bytes arrive.
        const uint32_t expected = blocks == 0 ? 0 : std::min(length, blocks * kBlockSize - skip);

        // The byte past the asked length is a guard that the read must leave alone.
        std::vector<uint8_t> buffer(length + 1, kUntouched);
        ASSERT_EQ(view_->ReadBytes(buffer.data(), offset, length), expected) << description_ << offset;
        for (uint32_t i = 0; i < expected; ++i)
            ASSERT_EQ(buffer[i], ByteAt(offset + i)) << description_ << offset + i;
        ASSERT_EQ(buffer[length], kUntouched);
    }

    void ExpectNothingElseWasAsked() const
    {
        std::vector<bool> mayBeRead(kDiskBlocks);
        for (const sExpected &block : reachable_)
            mayBeRead[static_cast<size_t>(block.number)] = true;
        for (size_t block = 0; block < kDiskBlocks; ++block)
            ASSERT_TRUE(mayBeRead[block] || disk_.Requests().ofBlock[block] == 0) << description_ << block;
    }

    // The old view is destroyed once its clone exists, so later reads show that the clone stands
    // by itself.
    void SwapWithClone() { view_ = view_->Clone(); }

private:
    // end must be at least 1. Calls with the model's size meet this because no layer leaves the
    // model empty.
    int64_t Below(int64_t end) { return std::uniform_int_distribution<int64_t>(0, end - 1)(random_); }

    void AddLayer()
    {
        switch (Below(4)) {
        case 0:
            return AddWindow();
        case 1:
            return AddRemap();
        case 2:
            return AddCache();
        default:
            return AddTransformation();
        }
    }

    void AddWindow()
    {
        const auto size = static_cast<int64_t>(model_.size());
        const int64_t first = Below(size / 3 + 1);
        // May run past the end: 500 blocks from 150 on, out of 600, leave 450 in the model, and
        // the window has to be cut likewise.
        const int64_t count = 1 + Below(size);
        description_ += "window ";
        view_ = std::make_unique<cSubrangeIO>(std::move(view_), first, count);
        model_ = cModel(model_.begin() + first, model_.begin() + std::min(size, first + count));
    }

    void AddRemap()
    {
        const int64_t used = Below(static_cast<int64_t>(model_.size()));
        // Extents and targets count from block used of the lower view, so the model drops what
        // lies before it.
        model_.erase(model_.begin(), model_.begin() + used);
        const auto size = static_cast<int64_t>(model_.size());
        // Targets mean blocks of the base, not of extents added earlier, so the copies come from
        // this unchanged state.
        const cModel below = model_;
        auto remap = std::make_unique<cIORemapIO>();
        ASSERT_TRUE(remap->Attach(std::move(view_), used));
        for (int64_t extents = Below(8); extents > 0; --extents) {
            const int64_t from = Below(size);
            const int64_t count = 1 + Below(std::min<int64_t>(size - from, 60));
            const int64_t target = Below(size - count + 1);
            ASSERT_TRUE(remap->AddMapping(from, count, target));
            std::copy_n(below.begin() + target, count, model_.begin() + from);
        }
        description_ += "remap ";
        view_ = std::move(remap);
    }

    void AddCache()
    {
        KeepReachable();
        const auto unit = static_cast<uint32_t>(1 + Below(16));
        description_ += "cache" + std::to_string(unit) + ' ';
        view_ = std::make_unique<cCachedIO>(std::move(view_), unit, static_cast<uint32_t>(Below(2)));
    }

    void AddTransformation()
    {
        KeepReachable();
        const auto unit = static_cast<size_t>(1 + Below(10));
        const auto plain = static_cast<size_t>(Below(20));
        cMaskAlg mask(static_cast<uint8_t>(Below(256)));
        description_ += "transformation" + std::to_string(unit) + ' ';
        view_ = std::make_unique<cIOTransformIO>(std::move(view_), mask.Derive(), static_cast<uint32_t>(unit),
                                                 cIOTransformIO::ePosition::UnitNumber,
                                                 static_cast<int64_t>(plain));
        for (size_t first = 0; first < model_.size(); first += unit) {
            const size_t end = std::min(first + unit, model_.size());
            // The length is compared first, as the range of a short last unit would run past the
            // model. One missing or bad block makes the unit unreadable.
            const bool isWhole =
                end == first + unit && std::all_of(&model_[first], &model_[first] + unit,
                                                   [](const sExpected &block) { return block.isReadable; });
            // Plain blocks keep their state even in a bad unit. With unit 4 and plain 6, blocks 4
            // and 5 stay as they were, while 6 and 7 are XORed with mask + 1 and need the whole of
            // 4 to 7.
            for (size_t block = std::max(first, plain); block < end; ++block) {
                model_[block].mask ^= mask.MaskOf(first / unit);
                model_[block].isReadable = isWhole;
            }
        }
    }

    // Views from here on read whole units of what lies below.
    void KeepReachable()
    {
        // Layers come from the bottom up, so the first call records what lies below the lowest
        // such view, and later calls must not replace it.
        if (reachable_.empty())
            reachable_ = model_;
    }

    // Reads end at the first bad block, so only the good ones before it count. A start outside the
    // model gives 0.
    uint32_t CountReadable(int64_t first, uint32_t count) const
    {
        uint32_t readable = 0;
        while (readable < count && first >= 0 && first + readable < static_cast<int64_t>(model_.size()) &&
               model_[static_cast<size_t>(first + readable)].isReadable)
            ++readable;
        return readable;
    }

    // A disk block repeats its number as eight bytes, lowest first: 300 gives 0x2C, 0x01 and six
    // zeros, each XORed with the mask.
    uint8_t ByteAt(uint64_t offset) const
    {
        const sExpected &block = model_[offset / kBlockSize];
        return static_cast<uint8_t>(static_cast<uint64_t>(block.number) >> offset % 8 * 8) ^ block.mask;
    }

    bool HoldsBlock(const uint8_t *data, int64_t block) const
    {
        for (uint64_t i = 0; i < kBlockSize; ++i) {
            if (data[i] != ByteAt(static_cast<uint64_t>(block) * kBlockSize + i))
                return false;
        }
        return true;
    }

    std::mt19937 random_;
    cFailingIO disk_{kDiskBlocks};
    std::unique_ptr<cBaseIO> view_;
    cModel model_;
    cModel reachable_; // what may be asked of the disk
    // Names the layers from the bottom up in failure messages.
    std::string description_;
};

} // namespace

TEST(Views, DeliverEveryGoodBlockAndNameTheBadOnes)
{
    // A failed ASSERT leaves only the stack's method, not this loop, so the loop asks for failures
    // itself and ends after the seed that had one.
    for (uint32_t seed = 0; seed < 100 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        cStack stack(seed);
        for (int i = 0; i < 30; ++i) {
            stack.ReadSomewhere();
            stack.ReadBytesSomewhere();
            if (i == 15)
                stack.SwapWithClone();
        }
        stack.ExpectNothingElseWasAsked();
    }
}
