/*
 * Checks that decoding big-endian UTF-16 turns a tab into a dot and drops an odd last byte.
 */
#include "fs/core/reading/names.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Names, HaveNoControlCharacters)
{
    const uint8_t stored[] = {0x00, 0x41, 0x00, 0x09, 0x04, 0x42, 0xFF};
    EXPECT_EQ(DecodeUtf16BeName(stored), u"A.\u0442");
}

} // namespace
} // namespace tessaro
