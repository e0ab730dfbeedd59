#include "support/fs/damage.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// The images of tests/images with which a reader has to live.
const std::vector<const char *> kImages = {
    "ext3",           "ext4",  "ext4-meta", "ufs1",        "ufs2-be",   "ufs-snap",  "apfs",
    "apfs-snapshots", "ntfs",  "ntfs-hard", "ntfs-4k",     "fat12",     "fat16",     "fat32",
    "exfat",          "hfs",   "hfsplus",   "hfsx",        "reiserfs",  "jfs",       "jfs2",
    "jfs2-512",       "xfs",   "xfs-v4-1k", "iso-joliet",  "iso-plain", "udf-linux", "udf-bridge",
    "vmfs5",          "vmfs6", "nss32",     "nss64",       "nxfs",      "refs1",     "refs3-4k",
    "ntfs-dedup",     "gpfs",  "btrfs",     "btrfs-raid1", "zfs-mirror"};

class Damage : public testing::TestWithParam<const char *> {};
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Damage);
INSTANTIATE_TEST_SUITE_P(Images, Damage, testing::ValuesIn(kImages));

TEST_P(Damage, IsSurvived) { SurviveDamage(GetParam()); }

// But for those whose trees are given up by the page, since its checksum tells that it is damaged.
std::vector<const char *> ImagesReadBySector()
{
    std::vector<const char *> images = kImages;
    std::erase(images, std::string_view("btrfs-raid1"));
    return images;
}

class BadSectors : public testing::TestWithParam<const char *> {};
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(BadSectors);
INSTANTIATE_TEST_SUITE_P(Images, BadSectors, testing::ValuesIn(ImagesReadBySector()));

TEST_P(BadSectors, CostNoMoreThanTheyHeld) { LoseSectors(GetParam()); }

} // namespace
} // namespace tessaro
