/*
 * Checks ReadFatBootSector on boot sectors made field by field. sFields describes a valid FAT16
 * volume, Read writes it into a block and parses it, and a test names only the fields that it
 * changes. Together they cover the width of the FAT, the layout, and what is refused.
 */
#include "fs/fat/boot_sector.h"

#include "fat_disk.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessaro {
namespace {

// The defaults fit together: 1 + 2 * 20 + 32 sectors lie before the data, which leaves 4981
// clusters, and 20 sectors of FAT hold 5120 entries. Designated initializers have to keep the
// order of the members.
struct sFields {
    const char *type = "FAT16   ";
    uint8_t jump = 0xEB;
    uint16_t sectorSize = 512;
    uint8_t sectorsPerCluster = 4;
    uint16_t reserved = 1;
    uint8_t fats = 2;
    uint16_t rootEntries = 512;
    uint32_t sectors = 20000;
    uint16_t sectorsPerFat = 20;
};

std::optional<sFatLayout> Read(const sFields &fields)
{
    std::vector<uint8_t> block(512);
    // Writes as many bytes as the type of the value has, so the types in sFields must match the
    // widths on the disk.
    const auto put = [&block](size_t at, auto value) { std::memcpy(&block[at], &value, sizeof value); };
    block[0] = fields.jump;
    put(11, fields.sectorSize);
    put(13, fields.sectorsPerCluster);
    put(14, fields.reserved);
    put(16, fields.fats);
    put(17, fields.rootEntries);
    block[21] = 0xF8;
    put(22, fields.sectorsPerFat);
    put(32, fields.sectors);
    std::memcpy(&block[54], fields.type, 8);
    put(510, uint16_t{0xAA55});
    return ReadFatBootSector(block);
}

TEST(FatBootSector, TellsTheWidthOfTheFat)
{
    // Boot sector, two FATs and 512 root entries of 32 bytes, which take 32 sectors.
    constexpr uint32_t kBeforeClusters = 1 + 2 * 20 + 32;
    for (const char *type :
         {"FAT12   ", "FAT16   ", "TFAT16  ", "FAT     ", "        ", "\0\0\0\0\0\0\0\0"}) {
        // The number of clusters alone decides: 4084 is the most that FAT12 may have, and 4085
        // makes it FAT16, whatever the text says.
        EXPECT_EQ(Read({.type = type, .sectors = kBeforeClusters + 4 * 4084})->clusters.entryBits, 12)
            << type;
        EXPECT_EQ(Read({.type = type, .sectors = kBeforeClusters + 4 * 4085})->clusters.entryBits, 16)
            << type;
    }
}

TEST(FatBootSector, IsKnownWithoutItsTypeText)
{
    EXPECT_TRUE(Read({.type = "        "}));
    EXPECT_FALSE(Read({.type = "        ", .jump = 0}));
    EXPECT_FALSE(Read({.type = "        ", .reserved = 0}));
    EXPECT_FALSE(Read({.type = "        ", .rootEntries = 0}));
    EXPECT_FALSE(Read({.type = "        ", .sectorsPerFat = 10})) << "the FAT is too small";

    cFatDisk fat32(32);
    uint8_t *const boot = fat32.Block(0);
    std::memcpy(boot, "\xEB\x58\x90", 3);
    boot[21] = 0xF8;
    cFatDisk::Put<uint16_t>(boot + 510, 0xAA55);
    // FAT32 keeps its type text at 82, not at 54.
    std::memset(boot + 82, ' ', 8);
    EXPECT_TRUE(ReadFatBootSector({boot, kBlockSize})->IsFat32());
}

TEST(FatBootSector, TellsWhereEverythingLies)
{
    // Two reserved sectors and two FATs of three put the root at sector 8. Its 240 * 32 = 7680
    // bytes need two sectors of 4096, so the data begins at sector 10.
    const auto layout =
        Read({.sectorSize = 4096, .reserved = 2, .rootEntries = 240, .sectors = 4000, .sectorsPerFat = 3});
    ASSERT_TRUE(layout);
    EXPECT_EQ(layout->clusters.fatStart, 2u * 4096);
    EXPECT_EQ(layout->rootStart, 8u * 4096);
    EXPECT_EQ(layout->rootSize, 240u * 32);
    EXPECT_EQ(layout->clusters.dataStart, 10u * 4096) << "the root takes whole sectors";
    EXPECT_EQ(layout->clusters.clusterSize, 4u * 4096);
    EXPECT_EQ(layout->clusters.clusterCount, 3990u / 4);
}

TEST(FatBootSector, RefusesWhatCannotBe)
{
    // Shows that the defaults are accepted, so each refusal below comes from the one field that
    // differs.
    EXPECT_TRUE(Read({}));
    EXPECT_FALSE(Read({.sectorSize = 0}));
    EXPECT_FALSE(Read({.sectorSize = 256}));
    EXPECT_FALSE(Read({.sectorSize = 768}));
    EXPECT_FALSE(Read({.sectorsPerCluster = 0}));
    EXPECT_FALSE(Read({.sectorsPerCluster = 3}));
    EXPECT_FALSE(Read({.fats = 0}));
    EXPECT_FALSE(Read({.fats = 3}));
    EXPECT_FALSE(Read({.sectors = 0}));
    EXPECT_FALSE(Read({.sectors = 1 + 40 + 32 + 3})) << "no room for a cluster";
}

} // namespace
} // namespace tessaro
