#include "support/fs/damage.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace tessaro {
namespace {

// The images of tests/images with which a reader has to live.
const std::vector<const char *> kImages = {"ntfs",  "ntfs-hard", "ntfs-4k", "fat12",
                                           "fat16", "fat32",     "exfat"};

class Damage : public testing::TestWithParam<const char *> {};
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Damage);
INSTANTIATE_TEST_SUITE_P(Images, Damage, testing::ValuesIn(kImages));

// DAMAGE_SEED and DAMAGE_ROUNDS let it look further than a test has time to.
TEST_P(Damage, IsSurvived)
{
    const char *const seed = std::getenv("DAMAGE_SEED");
    const char *const rounds = std::getenv("DAMAGE_ROUNDS");
    SurviveDamage(GetParam(), seed ? std::strtoull(seed, nullptr, 10) : 1, rounds ? std::atoi(rounds) : 30);
}

} // namespace
} // namespace tessaro
