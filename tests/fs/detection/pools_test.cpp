// ZFS pools and Btrfs volumes of several disks, as they are listed.

#include "base/checksums.h"
#include "crypto/sha256.h"
#include "fs/detection/detect_manager.h"
#include "storage/raid/assembly.h"
#include "support/array_images.h"
#include "support/fs/listing.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessaro {
namespace {

class Pools : public testing::Test {
protected:
    // Adds a clone, so the test keeps its own disk and can add it again or later.
    void Add(const cBaseIO &disk) { storages.AddStorage(disk.Clone()); }
    int Join() { return AssembleVirtualRaids(storages).created; }

    // The file systems that are listed, on single disks too.
    std::vector<cVFS *> Volumes()
    {
        // The pointers belong to the records of the storages, so they are not to be used after
        // storages.Clear().
        std::vector<cVFS *> volumes;
        for (const sStorage &storage : storages.GetStorages())
            storage.tree.ForEachItem([&](const cPartTreeItem &item) {
                if (cVFS *volume = item.record.Find<cVFS>())
                    volumes.push_back(volume);
            });
        return volumes;
    }
    void ExpectOnly(const std::string &image)
    {
        // Ends this function when the count is wrong, since front() needs a volume; the calling
        // test goes on.
        ASSERT_EQ(Volumes().size(), 1u) << image;
        EXPECT_TRUE(HoldsExactly(*Volumes().front()->Clone(), ListOfImage(image))) << image;
    }

    // Declared before the manager that is built on it, and so destroyed after it.
    cVFSDetectManager detector;
    cQRNLStorageManager storages{detector};
};

struct sPool {
    const char *image;
    size_t disks;
    std::vector<size_t> spared; // one of them may be missing
};
const sPool kPools[] = {{"zfs-raidz", 8, {2, 5}}, {"zfs-raidz3", 7, {0, 6}}, {"zfs-stripe", 2, {}},
                        {"btrfs-raid0", 2, {}},   {"btrfs-raid5", 3, {1}},   {"btrfs-raid10", 4, {3}}};

TEST_F(Pools, AreListedOnceWithAllTheirFiles)
{
    for (const sPool &pool : kPools) {
        std::vector<cDiskWithSerial> disks = OpenMembers(pool.image, pool.disks);
        // The first disk goes to the end, so the members must be put in order by what they say of
        // themselves.
        std::ranges::rotate(disks, disks.begin() + 1);
        storages.Clear();
        for (const cDiskWithSerial &disk : disks)
            Add(disk);
        EXPECT_EQ(Join(), 1);
        ExpectOnly(pool.image);
        // A pool that is already assembled is not made a second time.
        EXPECT_EQ(Join(), 0);
        ExpectOnly(pool.image);
        for (const cDiskWithSerial &copy : OpenMembers(pool.image, pool.disks))
            Add(copy);
        EXPECT_EQ(Join(), 0) << "a second image of each disk, or the other half of a mirror";
        ExpectOnly(pool.image);
    }
}

TEST_F(Pools, HaveTheNameOfTheVolumeOrOfItsFileSystem)
{
    const std::tuple<const char *, size_t, std::u16string_view> pools[] = {
        {"btrfs-raid5", 3, u"Btrfs (3 drives)"}, {"zfs-stripe", 2, u"tank"}};
    for (const auto &[image, count, name] : pools) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(image, count);
        storages.Clear();
        for (const cDiskWithSerial &disk : disks)
            Add(disk);
        EXPECT_EQ(Join(), 1);
        // The assembled pool is the last storage. The ZFS pool bears its own name, while this
        // Btrfs volume gets one made from its number of disks.
        EXPECT_EQ(storages.GetStorages().back().io->GetName(), name);
    }
}

TEST_F(Pools, DoWithoutADiskUntilItTurnsUp)
{
    for (const sPool &pool : kPools)
        for (const size_t missing : pool.spared) {
            const std::vector<cDiskWithSerial> disks = OpenMembers(pool.image, pool.disks);
            storages.Clear();
            for (size_t i = 0; i < disks.size(); ++i)
                if (i != missing)
                    Add(disks[i]);
            EXPECT_EQ(Join(), 1);
            ExpectOnly(pool.image);
            Add(disks[missing]);
            // The pool is assembled again with the full set, and the new one takes the place of
            // the old: for 8 disks there are 9 storages, not 10.
            EXPECT_EQ(Join(), 1);
            ExpectOnly(pool.image);
            EXPECT_EQ(storages.GetStorages().size(), disks.size() + 1);
        }
}

uint64_t NumberAt(std::span<uint8_t> bytes, uint64_t at)
{
    // Copied by bytes, since the place need not be aligned for a 64-bit number.
    uint64_t number;
    std::memcpy(&number, &bytes[at], 8);
    return number;
}
void PutNumber(std::span<uint8_t> bytes, uint64_t at, uint64_t number)
{
    std::memcpy(&bytes[at], &number, 8);
}

// As one of the smallest size, which the readers take on any disk. The checksum covers its place, too.
void SealUberblock(std::span<uint8_t> disk, uint64_t at)
{
    // With blocks of 512 bytes the checksum lies at 480 and the magic number at 472. The magic is
    // written first because the hash covers it.
    constexpr uint64_t kMagic = 0x0210DA7AB10C7A11, kSum = kBlockSize - 32;
    PutNumber(disk, at + kSum - 8, kMagic);
    // The offset of the block is hashed where the checksum itself would stand, so an uberblock
    // that is right at one place is wrong at another.
    std::array<uint8_t, 32> place = {};
    PutNumber(place, 0, at);
    cSha256 hash;
    hash.Update(disk.subspan(at, kSum));
    hash.Update(place);
    const cSha256::cDigest digest = hash.Final();
    // The digest is stored as four numbers: each group of 8 bytes is read as big-endian and
    // written in the order of the machine.
    for (uint64_t word = 0; word < digest.size(); word += 8)
        PutNumber(disk, at + kSum + word, cByteView(digest).U64Be(word));
}

// What the disk says of the state of its pool: older by so many changes, or the same number of another one.
void ChangeZfsState(cDiskWithSerial &disk, uint64_t older, uint64_t other)
{
    // The uberblocks of the two labels at the front of the disk; each label takes 256 KiB and has
    // its ring in the second half.
    for (const uint64_t ring : {128 << 10, 384 << 10})
        for (uint64_t at = ring; at < ring + (128 << 10); at += kBlockSize)
            if (NumberAt(disk.Span(), at) == 0x00BAB10C) {
                // The number of the transaction goes down by older, and the checksum of the root
                // block changes by other. Both are covered by the uberblock's own checksum, so it
                // has to be sealed again.
                PutNumber(disk.Span(), at + 16, NumberAt(disk.Span(), at + 16) - older);
                PutNumber(disk.Span(), at + 136, NumberAt(disk.Span(), at + 136) + other);
                SealUberblock(disk.Span(), at);
            }
}
void ChangeBtrfsState(cDiskWithSerial &disk, uint64_t older, uint64_t other)
{
    const std::span<uint8_t> super = disk.Span().subspan(65536, 4096);
    // The generation goes down, or the count of used bytes differs at the same generation.
    PutNumber(super, 72, NumberAt(super, 72) - older);
    PutNumber(super, 120, NumberAt(super, 120) + other);
}

// The disk that was replaced, or one of a copy of the pool, claims the place of another one.
TEST_F(Pools, TakeNoDiskThatMissedTheLastChanges)
{
    for (const auto &[image, count, change] :
         {std::tuple("zfs-raidz", 8, &ChangeZfsState), std::tuple("btrfs-raid5", 3, &ChangeBtrfsState)})
        for (const auto &[older, other] : {std::pair(3, 0), {0, 1}}) {
            std::vector<cDiskWithSerial> disks = OpenMembers(image, size_t(count));
            cDiskWithSerial former = OpenMembers(image, size_t(count))[2];
            change(former, uint64_t(older), uint64_t(other));
            // The start of the disk, by which it is recognised, stays. The rest is overwritten, so
            // a single block taken from this disk would show in the listing.
            std::ranges::fill(former.Span().subspan(5 << 20), uint8_t{0x55});
            // The former disk is added first, so coming early must not win it the place. Without
            // the real disk 2 the pool has to be made from the others and their redundancy, still
            // without the former one.
            for (const bool isThereToo : {true, false}) {
                storages.Clear();
                Add(former);
                for (size_t i = 0; i < disks.size(); ++i)
                    if (isThereToo || i != 2)
                        Add(disks[i]);
                EXPECT_EQ(Join(), 1);
                ExpectOnly(image);
            }
        }
}

// Its newest root node; nothing when that lies on other disks.
std::span<uint8_t> FindBtrfsRoot(cDiskWithSerial &disk)
{
    constexpr size_t kNode = 4096;
    // The superblock gives a logical address, which is not the place on this disk. Each node
    // carries its own logical address at 48, so the disk is searched for the node that names this
    // one.
    const uint64_t root = NumberAt(disk.Span(), 65536 + 80);
    for (size_t at = 1 << 20; at < disk.Span().size(); at += kNode)
        if (NumberAt(disk.Span(), at + 48) == root)
            return disk.Span().subspan(at, kNode);
    return {};
}

// As if it had been away by then. The superblock names the roots of the last four commits.
void MissLastBtrfsCommit(cDiskWithSerial &disk)
{
    // Must come before the superblock is changed, because the search starts from the root that it
    // names. An empty span is simply left alone.
    std::ranges::fill(FindBtrfsRoot(disk), uint8_t{0});
    const std::span<uint8_t> super = disk.Span().subspan(65536, 4096);
    const uint64_t generation = NumberAt(super, 72) - 1;
    PutNumber(super, 72, generation);
    // Of the four saved roots, the one whose generation is now the current one becomes the root.
    for (size_t commit = 2859; commit < 2859 + 4 * 168; commit += 168)
        if (NumberAt(super, commit + 8) == generation)
            PutNumber(super, 80, NumberAt(super, commit));
}

// As if it had been used without the others.
void ChangeBtrfsRoot(cDiskWithSerial &disk)
{
    // After MissLastBtrfsCommit this finds the root of the commit before, since the superblock
    // names that one by then.
    const std::span<uint8_t> node = FindBtrfsRoot(disk);
    ASSERT_FALSE(node.empty());
    node[64] ^= 1; // of an id that says nothing
    // The first 32 bytes hold the checksum and are not covered by it. It is renewed so that the
    // node stays valid and differs from its twin in content alone.
    const uint32_t checksum = ComputeCrc32C(node.subspan(32));
    std::memcpy(node.data(), &checksum, sizeof checksum);
}

TEST_F(Pools, TellADiskThatMissedTheLastCommitFromHalfOfAMirrorThatWasUsedApart)
{
    for (const bool isBehind : {false, true})
        for (const bool wasApart : {false, true}) {
            std::vector<cDiskWithSerial> disks = OpenMembers("btrfs-raid1", 2);
            if (isBehind)
                MissLastBtrfsCommit(disks[0]);
            if (wasApart)
                ChangeBtrfsRoot(disks[0]);
            PutNumber(disks[0].Span(), 65536 + 96, 1 << 20); // the log tree, which the other was not told
            storages.Clear();
            Add(disks[0]);
            Add(disks[1]);
            // Being behind does not keep the halves apart, but a root of the same commit with
            // other content does, whether or not the disk is behind as well. The differing log
            // tree must not count in any of the four cases.
            EXPECT_EQ(Join(), wasApart ? 0 : 1);
            if (wasApart)
                EXPECT_EQ(Volumes().size(), 2u);
            else
                ExpectOnly("btrfs-raid1");
        }
}

TEST_F(Pools, TakeADiskThatMissedTheLastCommitWhereTheyCannotDoWithoutIt)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("btrfs-raid10", 4);
    MissLastBtrfsCommit(disks[2]);
    // Disk 0 stays away, so disk 2 is needed in spite of its older state, and the files must still
    // come out whole.
    for (const size_t there : {1, 2, 3})
        Add(disks[there]);
    EXPECT_EQ(Join(), 1);
    ExpectOnly("btrfs-raid10");
}

// Of a pool of two.
void ChangeVdevCount(cDiskWithSerial &disk, uint8_t vdevs)
{
    constexpr std::string_view kName("vdev_children\0\0\0", 16);
    // The name is padded with zeros to 16 bytes. Type, length and a big-endian 64-bit value
    // follow, so the lowest byte of the value is 15 further on.
    const auto count = std::ranges::search(disk.Span(), kName).begin() + kName.size() + 15;
    ASSERT_EQ(*count, 2);
    *count = vdevs;
}

// Most of the changed blocks can still be decoded, so only their checksums tell.
TEST_F(Pools, TakeEachBlockOfAMirrorFromTheHalfThatHasItRight)
{
    constexpr size_t kLabels = 4 << 20;
    for (const size_t wrong : {0, 1}) {
        std::vector<cDiskWithSerial> disks = OpenMembers("zfs-mirror", 2);
        // Flips one bit in each block behind the first 4 MiB, where the data of a ZFS disk begins.
        // The halves take turns, so the reader cannot pass by preferring the first disk.
        for (size_t at = kLabels + 300; at < disks[wrong].Span().size(); at += kBlockSize)
            disks[wrong].Span()[at] ^= 1;
        storages.Clear();
        Add(disks[0]);
        Add(disks[1]);
        EXPECT_EQ(Join(), 1);
        ExpectOnly("zfs-mirror");
        EXPECT_EQ(Join(), 0);
    }
}

// It may hold files that were deleted since.
TEST_F(Pools, ListACopyOfADiskFromBeforeOthersWereAdded)
{
    for (const uint8_t vdevs : std::array<uint8_t, 2>{1, 2}) {
        storages.Clear();
        cDiskWithSerial older = OpenMembers("zfs-stripe", 2)[0];
        ChangeZfsState(older, 3, 0);
        ChangeVdevCount(older, vdevs);
        Add(older);
        ASSERT_EQ(Volumes().size(), 1u);
        for (const cDiskWithSerial &disk : OpenMembers("zfs-stripe", 2))
            Add(disk);
        EXPECT_EQ(Join(), 1);
        // A copy that speaks of a pool of one disk is complete in itself and stays listed beside
        // the assembled pool. One that speaks of two disks is listed while it is alone, but no
        // longer once the pool is assembled.
        EXPECT_EQ(Volumes().size(), vdevs == 1 ? 2u : 1u);
        EXPECT_TRUE(HoldsExactly(*Volumes().back()->Clone(), ListOfImage("zfs-stripe")));
    }
}

// It may hold what the other has lost since.
TEST_F(Pools, ListADiskThatFellOutOfAMirrorBesideTheOther)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("zfs-mirror", 2);
    ChangeZfsState(disks[0], 3, 0);
    Add(disks[0]);
    Add(disks[1]);
    // Unlike the half of a Btrfs mirror that is one commit behind, this one is not joined.
    EXPECT_EQ(Join(), 0);
    EXPECT_EQ(Volumes().size(), 2u);
}

// What was written later is lost with the disk: the copy has other data in its place.
TEST_F(Pools, ReadWhatACopyFromBeforeOthersWereAddedHasOfAMissingDisk)
{
    constexpr uint64_t kFilesCame = 8; // the transaction
    // Uberblocks with a later transaction lose their magic number, so the copy's state ends at
    // last. At 8 it has the files and all 7 entries read; at 7 it is from before they came, and 2
    // of them are listed but do not read.
    for (const uint64_t last : {kFilesCame, kFilesCame - 1}) {
        cDiskWithSerial older = OpenMembers("zfs-stripe", 2)[0];
        ChangeVdevCount(older, 1);
        for (const uint64_t ring : {128 << 10, 384 << 10})
            for (uint64_t at = ring; at < ring + (128 << 10); at += kBlockSize)
                if (NumberAt(older.Span(), at + 16) > last)
                    PutNumber(older.Span(), at, 0);
        storages.Clear();
        Add(older);
        // The second disk is current and knows of a pool of two. The older copy has to stand in
        // for the first disk, which is not added.
        Add(OpenMembers("zfs-stripe", 2)[1]);
        EXPECT_EQ(Join(), 1);
        const std::vector<std::string> files = ListFileSystem(*Volumes().back()->Clone());
        const auto isLost = [](const std::string &file) { return file.ends_with("does not read at 0"); };
        EXPECT_EQ(files.size(), 7u);
        EXPECT_EQ(std::ranges::count_if(files, isLost), last == kFilesCame ? 0 : 2);
    }
}

} // namespace
} // namespace tessaro
