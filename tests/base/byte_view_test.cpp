/*
 * Checks bounds handling in three small byte helpers. The view reads little and big endian numbers
 * at odd addresses and answers zero or an empty view outside its bytes, while the typed buffer
 * throws for a bad index. The zero test is run over many lengths.
 */
#include "base/buffers.h"
#include "base/byte_view.h"
#include "base/zeros.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(ByteView, ReadsNumbersAtAnyAddress)
{
    const std::vector<uint8_t> bytes = {0, 1, 2, 3, 4, 5, 6, 7, 8};
    const cByteView view(bytes);
    EXPECT_EQ(view.U16(1), 0x0201);
    EXPECT_EQ(view.U32(1), 0x04030201u);
    EXPECT_EQ(view.U64(1), 0x0807060504030201u);
    EXPECT_EQ(view.U16Be(1), 0x0102);
    EXPECT_EQ(view.U32Be(1), 0x01020304u);
    EXPECT_EQ(view.U64Be(1), 0x0102030405060708u);
}

TEST(ByteView, NeverLeavesItsBytes)
{
    const std::vector<uint8_t> bytes(8, 0xFF);
    const cByteView view(bytes);
    // The last two offsets catch sums that wrap: UINT64_MAX - 1 plus 8 is 6, which looks like a
    // position inside the 8 bytes.
    for (const uint64_t at : {uint64_t{8}, uint64_t{1} << 32, UINT64_MAX - 1, UINT64_MAX}) {
        EXPECT_EQ(view.U8(at), 0);
        EXPECT_EQ(view.U64(at), 0u);
        EXPECT_TRUE(view.Sub(at, UINT64_MAX).IsEmpty());
        EXPECT_FALSE(view.Has(at, 1));
        EXPECT_FALSE(view.Has(1, at));
    }
    EXPECT_EQ(view.U16(7), 0); // not half a number
    EXPECT_EQ(view.Sub(5, UINT64_MAX).Size(), 3u);
    EXPECT_TRUE(view.Has(8, 0));
    EXPECT_EQ(cByteView().U32(0), 0u);
}

TEST(Typebuf, ChecksEveryIndex)
{
    _typebuf<int> numbers = {1, 2, 3};
    EXPECT_EQ(numbers[2], 3);
    EXPECT_THROW(numbers[3], cException);
    EXPECT_THROW(numbers[static_cast<size_t>(-1)], cException);
}

TEST(ByteView, IsZeroFilledOnlyWithoutAnyOtherByte)
{
    for (size_t size = 0; size < 40; ++size) {
        EXPECT_TRUE(IsZeroFilled(std::string(size, 0)));
        EXPECT_EQ(IsZeroFilled(std::string(size, 1)), size == 0);
        // Moves one odd byte through each position, so heads and tails of block-wise comparisons
        // are covered too.
        for (size_t at = 0; at < size; ++at)
            EXPECT_FALSE(IsZeroFilled(std::string(size, 0).replace(at, 1, "x")));
    }
}

} // namespace
} // namespace tessaro
