/*
 * Compares three CRC functions with known check values, mostly for the text of the digits 1 to 9.
 */
#include "base/checksums.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

namespace tessaro {
namespace {

using namespace std::literals;

TEST(Checksums, AgreeWithThePublishedValues)
{
    EXPECT_EQ(ComputeCrc32("123456789"sv), 0xCBF43926);
    EXPECT_EQ(ComputeCrc32({}), 0u);
    // 0x31C3 belongs to the variant that starts from zero; a start value of 0xFFFF would give
    // 0x29B1 for the same digits.
    EXPECT_EQ(ComputeCrc16Ccitt("123456789"sv), 0x31C3);

    std::vector<uint8_t> rising(32);
    std::iota(rising.begin(), rising.end(), uint8_t{0});
    EXPECT_EQ(ComputeCrc32C("123456789"sv), 0xE3069283);
    EXPECT_EQ(ComputeCrc32C(std::vector<uint8_t>(32, 0x00)), 0x8A9136AA);
    EXPECT_EQ(ComputeCrc32C(std::vector<uint8_t>(32, 0xFF)), 0x62A8AB43);
    EXPECT_EQ(ComputeCrc32C(rising), 0x46DD794E);
    std::ranges::reverse(rising);
    EXPECT_EQ(ComputeCrc32C(rising), 0x113FDB5C);
}

} // namespace
} // namespace tessaro
