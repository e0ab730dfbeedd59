#include "storage/tree_builder.h"

#include "storage/partition_type.h"

#include "support/failing_io.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {
namespace {

using namespace std::string_view_literals;

struct sFoundPart {
    int level;
    uint64_t first;
    uint64_t count;
    int type;

    friend bool operator==(const sFoundPart &, const sFoundPart &) = default;
    friend std::ostream &operator<<(std::ostream &out, const sFoundPart &part)
    {
        return out << "{" << part.level << ", " << part.first << ", " << part.count << ", " << part.type
                   << "}";
    }
};

// What lies below the root.
std::vector<sFoundPart> PartitionsOf(cBaseIO &disk)
{
    cPartTree tree;
    cPartTreeBuilder(tree).BuildPartitionTree(disk);
    std::vector<sFoundPart> found;
    tree.ForEachItem([&found](const cPartTreeItem &item) {
        int level = 0;
        for (const cPartTreeItem *above = item.GetParent(); above; above = above->GetParent())
            ++level;
        if (level > 0)
            found.push_back(
                {level, item.record.GetFirstBlock(), item.record.GetBlockCount(), item.record.GetType()});
    });
    return found;
}

// The disk in an enclosure that shows its sectors as they are.
std::unique_ptr<cFailingIO> WithLargeSectors(const std::string &image)
{
    auto disk = std::make_unique<cFailingIO>(OpenImage(image));
    disk->Fails().blocksPerSector = 8;
    return disk;
}

void PutU32(cMemoryIO &disk, size_t at, uint32_t value) { std::memcpy(&disk.Bytes()[at], &value, 4); }

void Put(cMemoryIO &disk, uint64_t at, std::string_view bytes)
{
    std::ranges::copy(bytes, disk.Bytes().begin() + static_cast<ptrdiff_t>(at));
}

// A volume of 4096 sectors.
void FormatAsBtrfs(cMemoryIO &disk, uint64_t sector)
{
    Put(disk, (sector + 128) * kBlockSize + 64, "_BHRfS_M");
    PutU32(disk, (sector + 128) * kBlockSize + 48, 128 * kBlockSize);
    PutU32(disk, (sector + 128) * kBlockSize + 209, 4096 * kBlockSize);
}

// The same.
void FormatAsNtfs(cMemoryIO &disk, uint64_t sector)
{
    Put(disk, sector * kBlockSize + 3, "NTFS    ");
    PutU32(disk, sector * kBlockSize + 11, kBlockSize);
    PutU32(disk, sector * kBlockSize + 40, 4095);
}

// Swap space of 4096 sectors.
void FormatAsSwap(cMemoryIO &disk, uint64_t sector)
{
    Put(disk, sector * kBlockSize + 4086, "SWAPSPACE2");
    PutU32(disk, sector * kBlockSize + 1028, 4096 / 8 - 1); // its last page
}

void PutMbrEntry(cMemoryIO &disk, uint64_t table, size_t entry, uint8_t type, uint32_t first, uint32_t count)
{
    const uint64_t at = table * kBlockSize + 446 + 16 * entry;
    disk.Bytes()[at + 4] = type;
    PutU32(disk, at + 8, first);
    PutU32(disk, at + 12, count);
    Put(disk, table * kBlockSize + 510, "\x55\xAA");
}

TEST(Mbr, FollowsTheChainOfLogicalPartitions)
{
    const auto disk = OpenImage("mbr-logical");
    EXPECT_EQ(PartitionsOf(*disk), (std::vector<sFoundPart>{{1, 64, 2048, 7},
                                                            {1, 4096, 10000, 5},
                                                            {2, 4200, 1000, 7},
                                                            {2, 6000, 1500, 12},
                                                            {2, 8000, 2000, 131}}));

    const auto large = WithLargeSectors("mbr-logical-4k");
    EXPECT_EQ(PartitionsOf(*large),
              (std::vector<sFoundPart>{
                  {1, 256 * 8, 3840 * 8, 5}, {2, 512 * 8, 1025 * 8, 131}, {2, 2048 * 8, 1025 * 8, 131}}));
}

TEST(Mbr, EndsWhereAChainBitesItsTail)
{
    const auto disk = OpenImage("mbr-logical");
    const size_t lastRecord = 7936 * kBlockSize; // of the third logical partition
    disk->Bytes()[lastRecord + 446 + 16 + 4] = 5;
    PutU32(*disk, lastRecord + 446 + 16 + 8, 5936 - 4096);
    PutU32(*disk, lastRecord + 446 + 16 + 12, 1);
    EXPECT_EQ(PartitionsOf(*disk).size(), 5u);
}

TEST(Mbr, LosesNoOtherPartitionWithABrokenChain)
{
    const auto disk = OpenImage("mbr-logical");
    const size_t third = 446 + 2 * 16;
    disk->Bytes()[third + 4] = 7;
    PutU32(*disk, third + 8, 14200);
    PutU32(*disk, third + 12, 100);
    std::fill_n(disk->Bytes().begin() + 4096 * kBlockSize, kBlockSize, uint8_t{0});
    EXPECT_EQ(PartitionsOf(*disk),
              (std::vector<sFoundPart>{{1, 64, 2048, 7}, {1, 4096, 10000, 5}, {1, 14200, 100, 7}}));
}

TEST(Mbr, IsNotSeenInTheCodeOfABootSector)
{
    for (const char *image : {"fat12", "exfat", "ntfs"}) {
        const auto disk = OpenImage(image);
        EXPECT_TRUE(PartitionsOf(*disk).empty()) << image;
    }
}

TEST(Gpt, ReadsPartitionsAndTheirNames)
{
    const auto disk = OpenImage("gpt");
    cPartTree tree;
    EXPECT_TRUE(cPartTreeBuilder(tree).BuildPartitionTree(*disk));
    const auto &whole = *tree.GetItems().front()->GetChildren().front(); // as the MBR before the table has it
    EXPECT_EQ(whole.record.GetBlockCount(), 8191u);
    ASSERT_EQ(whole.GetChildren().size(), 3u);
    const sPartRecord &data = whole.GetChildren()[0]->record;
    const sPartRecord &system = whole.GetChildren()[1]->record;
    EXPECT_EQ(data.GetFirstBlock(), 2048u);
    EXPECT_EQ(data.GetBlockCount(), 2048u);
    EXPECT_EQ(data.Find<cPartNameData>()->name, u"data");
    EXPECT_EQ(system.Find<cPartNameData>()->name, u"Система");
    EXPECT_EQ(system.Find<cGPTPartInfo>()->role, eGptRole::EfiSystem);
}

TEST(Gpt, IsReadFromItsBackupAndInEverySectorSize)
{
    const std::vector<sFoundPart> partitions = {
        {1, 1, 8191, 238}, {2, 2048, 2048, 24451}, {2, 64, 64, 239}, {2, 4096, 905, 130}};
    const auto disk = OpenImage("gpt");
    EXPECT_EQ(PartitionsOf(*disk), partitions);
    cFailingIO worn(disk->Clone());
    worn.Fails().badBlocks = {7}; // among the entries behind the first header
    EXPECT_EQ(PartitionsOf(worn), partitions);
    worn.Fails().badBlocks = {7, 8191};
    EXPECT_EQ(PartitionsOf(worn), partitions) << "none of which is in use";
    std::fill_n(disk->Bytes().begin() + kBlockSize, kBlockSize, uint8_t{0}); // the first header
    EXPECT_EQ(PartitionsOf(*disk), partitions);

    const std::vector<sFoundPart> large = {{2, 256 * 8, 1025 * 8, partition_type::kUnknown}};
    const auto rawSectors = WithLargeSectors("gpt-4k");
    EXPECT_EQ(PartitionsOf(*rawSectors).back(), large.back());
    const auto emulated = OpenImage("gpt-4k"); // the same disk in an enclosure that shows small ones
    EXPECT_EQ(PartitionsOf(*emulated).back(), large.back());
}

TEST(Gpt, BelievesNoSizeOfItsEntries)
{
    for (const uint32_t entrySize : {0u, 7u, 0xFFFFFFF8u}) {
        const auto disk = OpenImage("gpt");
        std::fill_n(disk->Bytes().begin() + kBlockSize, kBlockSize, uint8_t{0});
        PutU32(*disk, disk->Bytes().size() - kBlockSize + 84, entrySize);
        EXPECT_EQ(PartitionsOf(*disk).size(), 1u) << entrySize;
    }
}

TEST(PartTreeBuilder, HidesNoBtrfsVolumeBehindTheLostPartitionsUnderIt)
{
    constexpr uint64_t kLost = 32768;
    cMemoryIO disk(std::vector<uint8_t>(65536 * kBlockSize));
    FormatAsNtfs(disk, kLost);
    EXPECT_EQ(PartitionsOf(disk), (std::vector<sFoundPart>{{1, kLost, 4096, 0}}));

    Put(disk, 128 * kBlockSize + 64, "_BHRfS_M");
    PutU32(disk, 128 * kBlockSize + 48, 128 * kBlockSize);
    EXPECT_TRUE(PartitionsOf(disk).empty());

    FormatAsNtfs(disk, 2048); // which a volume made later would have cleared
    EXPECT_EQ(PartitionsOf(disk).front(), (sFoundPart{1, 2048, 4096, 0}));
}

// Which of them is older does not show: JFS, UDF and UFS clear little when they are made, and partitions are
// made on disks that were one volume.
TEST(PartTreeBuilder, ListsAVolumeOnTheWholeDiskBesideALostPartition)
{
    constexpr uint64_t kBlocks = 65536;
    const auto makeDisk = [] { return cMemoryIO(std::vector<uint8_t>(kBlocks * kBlockSize)); };
    const std::vector<sFoundPart> lost = {{1, 2048, 4096, 0}}, both = {{1, 0, kBlocks, 0}, lost[0]};

    cMemoryIO jfs = makeDisk(), udf = makeDisk(), ufs = makeDisk(), btrfs = makeDisk();
    Put(jfs, 32768, "JFS1");
    Put(udf, 32768, "\0BEA01"sv);
    Put(ufs, 65536 + 48, "\0\x80\0\0\0\x10\0\0\x08"sv); // sizes of a block and its pieces
    Put(ufs, 65536 + 1372, "\x19\x01\x54\x19");
    FormatAsBtrfs(btrfs, 0);
    for (cMemoryIO *disk : {&jfs, &udf, &ufs, &btrfs}) {
        EXPECT_TRUE(PartitionsOf(*disk).empty());
        FormatAsBtrfs(*disk, 2048);
        EXPECT_EQ(PartitionsOf(*disk), disk == &btrfs ? lost : both) << "Btrfs would have cleared the place";
    }

    for (cMemoryIO *disk : {&jfs, &udf, &ufs}) {
        std::fill_n(disk->Bytes().begin() + 2048 * kBlockSize, 256 * kBlockSize, uint8_t{0});
        FormatAsNtfs(*disk, 2048);
        EXPECT_EQ(PartitionsOf(*disk), both);
    }

    cMemoryIO vmfs = makeDisk();
    PutU32(vmfs, 4096 * kBlockSize, 0xC001D00D);
    EXPECT_EQ(PartitionsOf(vmfs).size(), 1u);
    FormatAsBtrfs(vmfs, 0);
    EXPECT_EQ(PartitionsOf(vmfs).size(), 2u);
}

TEST(PartTreeBuilder, ListsABtrfsDiskThatGotATableUntilAPartitionIsInUse)
{
    cMemoryIO disk(std::vector<uint8_t>(65536 * kBlockSize));
    FormatAsBtrfs(disk, 0);
    PutMbrEntry(disk, 0, 0, 7, 2048, 60000);
    const std::vector<sFoundPart> partition = {{1, 2048, 60000, 7}};
    EXPECT_EQ(PartitionsOf(disk), (std::vector<sFoundPart>{partition[0], {1, 0, 65536, 0}}));
    FormatAsNtfs(disk, 2048);
    EXPECT_EQ(PartitionsOf(disk), partition);
}

TEST(PartTreeBuilder, ListsABtrfsDiskUnderDeletedSwapSpaceUntilAnotherPartitionWasInUse)
{
    cMemoryIO disk(std::vector<uint8_t>(65536 * kBlockSize));
    FormatAsBtrfs(disk, 0);
    FormatAsSwap(disk, 2048);
    const sFoundPart whole = {1, 0, 65536, 0}, swap = {1, 2048, 4096, 0}, next = {1, 6144, 4096, 0};
    EXPECT_EQ(PartitionsOf(disk), (std::vector<sFoundPart>{whole, swap}));
    FormatAsNtfs(disk, 6144);
    EXPECT_EQ(PartitionsOf(disk), (std::vector<sFoundPart>{swap, next}));
}

// No scan looks for Btrfs.
TEST(PartTreeBuilder, FindsDeletedBtrfsPartitionsBehindSwapSpaceAndAmongLogicalOnes)
{
    cMemoryIO disk(std::vector<uint8_t>(131072 * kBlockSize));
    FormatAsSwap(disk, 2048);
    FormatAsBtrfs(disk, 2048 + 4096);
    EXPECT_EQ(PartitionsOf(disk), (std::vector<sFoundPart>{{1, 2048, 4096, 0}, {1, 6144, 4096, 0}}));

    PutMbrEntry(disk, 0, 0, 5, 40960, 90000);
    PutMbrEntry(disk, 40960, 0, 7, 2048, 2048);
    FormatAsBtrfs(disk, 47104); // its record stood a megabyte before it
    const std::vector<sFoundPart> found = PartitionsOf(disk);
    EXPECT_EQ(std::ranges::count(found, sFoundPart{2, 47104, 4096, partition_type::kUnknown}), 1);
}

// A partition that begins with the very table it stands in would otherwise be looked into for ever.
TEST(PartTreeBuilder, PassesOverTablesThatContainThemselves)
{
    const auto disk = OpenImage("gpt");
    std::vector<uint8_t> &bytes = disk->Bytes();
    for (size_t entry = 0; entry < 128; ++entry) {
        uint8_t *at = &bytes[2 * kBlockSize + entry * 128];
        std::memcpy(at, &bytes[2 * kBlockSize], 128);
        const uint64_t range[] = {entry % 2, 8191};
        std::memcpy(at + 32, range, 16);
    }
    EXPECT_LE(PartitionsOf(*disk).size(), 65536u);
}

TEST(PartTreeBuilder, SurvivesDamagedTables)
{
    std::mt19937 random(1);
    for (const char *image : {"gpt", "gpt-4k", "mbr-logical", "mbr-logical-4k"}) {
        const auto disk = OpenImage(image);
        std::vector<uint8_t> &bytes = disk->Bytes();
        std::vector<size_t> tables; // all that is on these disks
        for (size_t at = 0; at < bytes.size(); ++at) {
            if (bytes[at] != 0)
                tables.push_back(at);
        }
        for (int round = 0; round < 100; ++round) {
            std::vector<std::pair<size_t, uint8_t>> before;
            for (size_t changes = 1 + random() % 6; changes > 0; --changes) {
                const size_t at = std::min(tables[random() % tables.size()] + random() % 8, bytes.size() - 1);
                before.emplace_back(at, bytes[at]);
                bytes[at] = static_cast<uint8_t>(random() % 2 == 0 ? random() : random() % 2 * 255);
            }
            EXPECT_LE(PartitionsOf(*disk).size(), 1000u) << image << ", round " << round;
            for (auto change = before.rbegin(); change != before.rend(); ++change)
                bytes[change->first] = change->second;
        }
    }
}

TEST(PartTreeBuilder, FindsPartitionsWhoseTableIsLost)
{
    const auto volume = OpenImage("exfat");
    const uint64_t blocks = volume->Bytes().size() / kBlockSize;
    std::vector<uint8_t> bytes((2048 + 2 * (blocks + 2048)) * kBlockSize);
    const uint64_t second = (2048 + blocks + 2047) / 2048 * 2048;
    for (const uint64_t at : {uint64_t{2048}, second})
        std::ranges::copy(volume->Bytes(), bytes.begin() + static_cast<ptrdiff_t>(at * kBlockSize));
    cMemoryIO disk(std::move(bytes));
    const std::vector<sFoundPart> lost{{1, 2048, blocks, 0}, {1, second, blocks, 0}};
    EXPECT_EQ(PartitionsOf(disk), lost);

    // Someone has deleted them all.
    disk.Bytes()[510] = 0x55;
    disk.Bytes()[511] = 0xAA;
    EXPECT_EQ(PartitionsOf(disk), lost);
    std::ranges::copy(std::string_view("FAT16"), disk.Bytes().begin() + 54);
    disk.Bytes()[12] = 2;
    disk.Bytes()[20] = 4;
    EXPECT_EQ(PartitionsOf(disk), std::vector<sFoundPart>()) << "the disk was formatted as one volume";
    disk.Bytes()[446 + 4] = partition_type::kProtective;
    PutU32(disk, 446 + 8, 1);
    PutU32(disk, 446 + 12, 1);
    std::ranges::copy(std::string_view("EFI PART"), disk.Bytes().begin() + kBlockSize);
    PutU32(disk, kBlockSize + 84, 128);
    EXPECT_EQ(PartitionsOf(disk), lost) << "it was one volume before it got its table";

    const std::string_view reserved("\x16\xE3\xC9\xE3\x5C\x0B\xB8\x4D\x81\x7D\xF9\x2D\xF0\x02\x15\xAE");
    std::ranges::copy(reserved, disk.Bytes().begin() + 2 * kBlockSize);
    PutU32(disk, kBlockSize + 24, 1);
    PutU32(disk, kBlockSize + 72, 2);
    PutU32(disk, kBlockSize + 80, 1);
    PutU32(disk, 2 * kBlockSize + 32, 2048);
    PutU32(disk, 2 * kBlockSize + 40, 32767);
    EXPECT_EQ(PartitionsOf(disk), lost) << "Windows reserves a part of each disk that it initialises";

    for (const uint64_t at : {uint64_t{2048}, second})
        std::fill_n(disk.Bytes().begin() + static_cast<ptrdiff_t>(at * kBlockSize), 8 * kBlockSize,
                    uint8_t{0});
    std::fill_n(disk.Bytes().begin(), 64, uint8_t{0});
    EXPECT_EQ(PartitionsOf(disk).size(), 2u) << "there is nothing else to show";
    std::ranges::copy(std::string_view("_BHRfS_M"), disk.Bytes().begin() + 65536 + 64);
    PutU32(disk, 65536 + 48, 65536);
    EXPECT_TRUE(PartitionsOf(disk).empty())
        << "the disk is one volume, whose start the new table has not hit";
}

TEST(PartTreeBuilder, LosesNoTableToABadSectorBesideIt)
{
    cFailingIO disk(OpenImage("mbr-logical"));
    disk.Fails().badBlocks = {1, 5, 39};
    EXPECT_EQ(PartitionsOf(disk).size(), 5u);
}

} // namespace
} // namespace tessaro
