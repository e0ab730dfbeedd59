#include "storage/signs/volume_signs.h"

#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

struct sBytes {
    uint64_t at;
    std::string_view bytes;
};

using namespace std::string_view_literals;

// The first sectors of a volume, of which only some bytes are set.
std::vector<uint8_t> MakeStart(std::initializer_list<sBytes> parts, size_t size = 4096)
{
    std::vector<uint8_t> start(size);
    for (const sBytes &part : parts)
        std::copy(part.bytes.begin(), part.bytes.end(), start.begin() + static_cast<ptrdiff_t>(part.at));
    return start;
}

// 1,000,000 sectors, or blocks of 4096 bytes.
constexpr auto kMillion = "\x40\x42\x0F\0\0\0\0\0"sv;
constexpr auto kMillionBe = "\0\0\0\0\0\x0F\x42\x40"sv;

const std::vector<uint8_t> kNtfs = MakeStart({{3, "NTFS    "}, {11, "\0\x02"sv}, {40, kMillion}});
const std::vector<uint8_t> kExt =
    MakeStart({{1080, "\x53\xEF\x01"}, {1048, "\x02"}, {1052, "\x02"}, {1028, kMillion.substr(0, 4)}});

TEST(VolumeSigns, TellTheSizeOfLostPartitions)
{
    struct sCase {
        const char *name;
        std::vector<uint8_t> start;
        uint64_t sectors; // 0 for none
    };
    const sCase kCases[] = {
        {"NTFS and its second boot sector", kNtfs, 1'000'001},
        {"NTFS without a sector size", MakeStart({{3, "NTFS    "}, {40, kMillion}}), 0},
        {"tiny NTFS", MakeStart({{3, "NTFS    "}, {11, "\0\x02"sv}, {40, "\0\x08"sv}}), 0},
        {"exFAT of 4096-byte sectors", MakeStart({{3, "EXFAT   "}, {108, "\x0C"}, {72, kMillion}}),
         8'000'000},
        {"exFAT of impossible sectors", MakeStart({{3, "EXFAT   "}, {108, "\x0D"}, {72, kMillion}}), 0},
        {"FAT32", MakeStart({{82, "FAT32   "}, {11, "\0\x02"sv}, {32, kMillion}}), 1'000'000},
        {"FAT16", MakeStart({{54, "FAT16   "}, {11, "\0\x02"sv}, {32, kMillion}}), 0},
        {"ReFS", MakeStart({{3, "ReFS"}, {16, "FSRS"}, {32, "\0\x02"sv}, {24, kMillion}}), 1'000'000},
        {"APFS", MakeStart({{32, "NXSB"}, {36, "\0\x10"sv}, {40, kMillion}}), 8'000'000},
        {"ext4", kExt, 8'000'000},
        {"a backup of ext4",
         MakeStart({{1080, "\x53\xEF"}, {1048, "\x02"}, {1052, "\x02"}, {1028, kMillion}}), 0},
        {"XFS", MakeStart({{0, "XFSB\0\0\x10\0"sv}, {8, kMillionBe}}), 8'000'000},
        {"XFS of small blocks", MakeStart({{0, "XFSB\0\0\x08\0"sv}, {8, kMillionBe}}), 0},
        {"HFS+", MakeStart({{1024, "H+"}, {1064, "\0\0\x10\0"sv}, {1068, kMillionBe.substr(4)}}), 8'000'000},
        {"HFSX", MakeStart({{1024, "HX"}, {1064, "\0\0\x10\0"sv}, {1068, kMillionBe.substr(4)}}), 0},
        {"nothing", MakeStart({}), 0},
    };
    for (const sCase &one : kCases) {
        EXPECT_EQ(FsSizeFromBootSector(one.start, 10'000'000, 2048).value_or(0), one.sectors) << one.name;
        if (one.sectors != 0) {
            EXPECT_TRUE(FsSizeFromBootSector(one.start, one.sectors, 2048)) << one.name;
            EXPECT_FALSE(FsSizeFromBootSector(one.start, one.sectors - 1, 2048)) << one.name;
        }
    }

    const std::vector<uint8_t> recorder = MakeStart({{0, "DHFS4.1\0"sv}});
    EXPECT_EQ(FsSizeFromBootSector(recorder, 5000, 0), 5000u);
    EXPECT_FALSE(FsSizeFromBootSector(recorder, 5000, 63));
}

TEST(VolumeSigns, TellWhereAVolumeBegins)
{
    struct sCase {
        std::vector<uint8_t> block;
        uint64_t foundAt;
        eFsType type; // Unknown for none
        uint64_t first;
    };
    const cByteView ext = cByteView(kExt).Sub(1024);
    const sCase kCases[] = {
        {kNtfs, 2048, eFsType::Ntfs, 2048},
        {kNtfs, 1, eFsType::Unknown, 0},
        {{ext.begin(), ext.end()}, 2050, eFsType::Ext, 2048},
        {{ext.begin(), ext.end()}, 1, eFsType::Unknown, 0},
        {MakeStart({{64, "_BHRfS_M"}, {48, "\0\0\x01"sv}}), 2176, eFsType::Btrfs, 2048},
        {MakeStart({{64, "_BHRfS_M"}, {48, "\0\0\0\x04"sv}}), 2048 + 131072, eFsType::Btrfs, 2048},
        {MakeStart({{1372, "\x19\x01\x54\x19"}, {48, "\0\x40\0\0"sv}, {52, "\0\x08\0\0"sv}, {56, "\x08"}}),
         128, eFsType::Ufs, 0},
        {MakeStart(
             {{1372, "\x19\x54\x01\x19"}, {48, "\0\0\x40\0"sv}, {52, "\0\0\x08\0"sv}, {56, "\0\0\0\x08"sv}}),
         128, eFsType::UfsBigEndian, 0},
        {MakeStart({}), 2048, eFsType::Unknown, 0},
    };
    for (const sCase &one : kCases) {
        const sVolumeAtSign found = IdentifyVolume(one.foundAt, one.block).value_or(sVolumeAtSign{});
        EXPECT_EQ(found.type, one.type) << one.foundAt;
        EXPECT_EQ(found.firstSector, one.first) << one.foundAt;
    }
    EXPECT_FALSE(IdentifyVolume(2048, kNtfs, [](eFsType type) { return type != eFsType::Ntfs; }));
}

TEST(VolumeSigns, SayWhatADamagedVolumeWas)
{
    std::vector<uint8_t> disk = kExt;
    cMemoryIO small(disk);
    EXPECT_EQ(RecogniseVolume(small, 0)->type, eFsType::Ext);
    EXPECT_EQ(RecogniseVolume(small, 0)->sectorCount, 8'000'000u);
    EXPECT_FALSE(RecogniseVolume(small, 1));
    EXPECT_FALSE(RecogniseVolume(small, UINT64_MAX));

    // A boot sector counts for more than what an older volume left behind it.
    std::copy_n(kNtfs.begin(), 512, disk.begin());
    cMemoryIO reformatted(disk);
    EXPECT_EQ(RecogniseVolume(reformatted, 0)->type, eFsType::Ntfs);
}

TEST(VolumeSigns, TellTheSizeOfEveryVolumeThatDoesNotMount)
{
    const std::pair<const char *, eFsType> volumes[] = {
        {"ntfs", eFsType::Ntfs},
        {"fat12", eFsType::Fat},
        {"fat32", eFsType::Fat32},
        {"exfat", eFsType::ExFat},
        {"refs3-4k", eFsType::ReFs},
        {"apfs", eFsType::Apfs},
        {"hfsplus", eFsType::HfsPlus},
        {"hfsx", eFsType::HfsPlus},
        {"ext4", eFsType::Ext},
        {"xfs", eFsType::Xfs},
        {"reiserfs", eFsType::ReiserFs},
        {"ufs1", eFsType::Ufs},
        {"ufs1-be", eFsType::UfsBigEndian},
    };
    for (const auto &[name, type] : volumes) {
        const auto disk = OpenImage(name);
        const auto blocks = static_cast<uint64_t>(disk->GetBlockCount());
        const sVolumeClaim claim = RecogniseVolume(*disk, 0).value_or(sVolumeClaim{});
        EXPECT_EQ(claim.type, type) << name;
        EXPECT_TRUE(claim.sectorCount <= blocks && claim.sectorCount > blocks / 10 * 9)
            << name << ' ' << claim.sectorCount << " of " << blocks;
    }
}

TEST(VolumeSigns, TellAVolumeFromTheStartOfOneInStripes)
{
    for (const char *name : {"ntfs", "exfat", "fat32", "ext4", "xfs", "gpt"}) {
        const auto whole = OpenImage(name);
        EXPECT_EQ(HasCopyInPlace(*whole, 0, 128), true) << name;
        EXPECT_EQ(HasCopyInPlace(*whole, 0, 1 << 20), std::nullopt) << name;
        // As the first of two disks has it, with stripes of 64 KiB.
        constexpr size_t kStripe = 65536;
        const std::span<uint8_t> bytes = whole->Span();
        for (size_t at = 0; at < bytes.size() / 2; at += kStripe)
            std::ranges::copy(cByteView(bytes).Sub(2 * at, kStripe), &bytes[at]);
        std::ranges::fill(bytes.subspan(bytes.size() / 2), 0);
        EXPECT_EQ(HasCopyInPlace(*whole, 0, 128), false) << name;
    }
}

} // namespace
} // namespace tessaro
