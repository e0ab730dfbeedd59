/*
 * Checks the Btrfs reader from whole volumes down to single extents and LZO segments. The fixture
 * mounts one image, and its tests alter bytes through Put, which keeps node checksums right, or
 * through cImageVolume::Put, which leaves them wrong so that the other copy is needed. Sectors
 * that cannot be read come from cFailingIO, put in front of a clone of the disk and mounted as a
 * volume of its own. Later tests join several disks with cRaidJIO or feed hand-made chunks to
 * cBtrfsLogicalIO. What comes back is compared with the listing of the image, or must be missing
 * or cut short rather than made up.
 */
#include "fs/btrfs/vbtrfs.h"

#include "base/checksums.h"
#include "fs/btrfs/btrfs_handle.h"
#include "fs/core/reading/tolerant_read.h"
#include "io/raid/span_io.h"
#include "support/array_images.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"

using namespace std::string_literals;

namespace tessaro {
namespace {

constexpr uint64_t kSuper = cBtrfsSuperblock::kOffset;

class Btrfs : public testing::Test, protected cImageVolume {
protected:
    Btrfs() : cImageVolume("btrfs") {}

    std::unique_ptr<cObjectHandle> Open(std::u16string_view path) { return (*this)->OpenObject(Find(path)); }

    // Makes the checksum of a changed node right again, or its other copy would be read.
    template <class... Value> void Put(uint64_t at, const Value &...value)
    {
        cImageVolume::Put(at, value...);
        // Nodes start at multiples of 4096. They are told from file data by the volume's id at
        // byte 32, which the superblock has in the same place, so its checksum is renewed too. The
        // sum covers the 4064 bytes after the 32 that are kept for it. A change that runs on into
        // the next node renews only the first.
        const uint64_t node = at / 4096 * 4096;
        if (Bytes().Sub(node + 32, 16) == Bytes().Sub(kSuper + 32, 16))
            cImageVolume::Put(node, ComputeCrc32C(Bytes().Sub(node + 32, 4064)), 4);
    }

    void LoseBothCopies(uint64_t node)
    {
        // A copy of its own, as the view would change with the first write. Once the first copy is
        // wiped, the same search finds the second.
        const std::string bytes(Bytes().Sub(node, 4096).Text());
        for (int copy = 0; copy < 2; ++copy)
            cImageVolume::Put(Search(bytes), std::string(4096, 0));
    }

    // Makes a sector of a node unreadable in both copies.
    void LoseSector(cFailingIO &failing, uint64_t place)
    {
        const cByteView node = Bytes().Sub(place / 4096 * 4096, 4096);
        // The two copies are equal byte for byte, so comparing whole nodes finds both without
        // knowing where the chunks lie. The image stays as it is; only the given disk fails there.
        for (uint64_t copy = 0; copy < Bytes().Size(); copy += 4096) {
            if (Bytes().Sub(copy, 4096) == node)
                failing.Fails().badBlocks.insert(static_cast<int64_t>((copy + place % 4096) / 512));
        }
        ASSERT_EQ(failing.Fails().badBlocks.size(), 2u);
    }

    // The first extent item of a file, in the leaf that has its inode.
    uint64_t ExtentItemOf(std::u16string_view path)
    {
        const uint64_t leaf = RecordOf(path) / 4096 * 4096;
        // The high part of an id is not part of the key on disk. Offset 0 asks for the extent at
        // the start of the file.
        const sBtrfsKey wanted{Find(path).id & 0xFFFFFFFF, eBtrfsItem::FileExtent, 0};
        // A leaf has a header of 101 bytes and then items of 25: a key of 17, the offset of the
        // data and its size. The offset counts from the end of the header, so 101 is added again.
        for (uint64_t item = leaf + 101; item < leaf + 4096; item += 25) {
            if (sBtrfsKey::From(Bytes().Sub(item)) == wanted)
                return leaf + 101 + Bytes().U32(item + 17);
        }
        throw std::runtime_error("the extent is in another leaf");
    }
};

TEST_F(Btrfs, HoldsWhatLinuxWrote)
{
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("btrfs")));
    EXPECT_EQ(GetLabel(), u"Bütter");
    EXPECT_EQ(record.Find<cBtrfsVolumeInfo>()->label, u"Bütter");
    EXPECT_EQ(record.Find<cBtrfsVolumeInfo>()->deviceId, 1u);
    EXPECT_EQ((*this)->GetIdentity().size(), 17u);
    EXPECT_EQ((*this)->GetSectorCount(), 256u * 2048);
}

TEST_F(Btrfs, ReadsAVolumeThatWasGivenANewId)
{
    Put(kSuper + 188, Bytes().U64(kSuper + 188) | 0x400, 8);
    // Saves the old id, which the nodes still carry, before the next line overwrites it.
    Put(kSuper + 571, std::string(Bytes().Sub(kSuper + 32, 16).Text()));
    cImageVolume::Put(kSuper + 32, "the id of a copy");
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("btrfs")));
}

TEST_F(Btrfs, ReadsTheOtherCopyOfADamagedNode)
{
    // Zeros in the middle, which only the checksum tells from items.
    const uint64_t inode = RecordOf(u"/[root]/mixed");
    // The fixture's Put would renew the checksum and so make the zeros look valid. This one leaves
    // it wrong.
    cImageVolume::Put(inode, std::string(160, 0));
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("btrfs")));
    cImageVolume::Put(inode / 4096 * 4096, std::string(4096, 0));
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("btrfs")));
}

TEST_F(Btrfs, MountsFromTheSecondSuperblock)
{
    Put(kSuper, std::string(4096, 0));
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("btrfs")));
    EXPECT_TRUE((*this)->UsedBackupMetadata());
    Put((64 << 20) + 48, 0, 8); // of a volume with another start
    EXPECT_FALSE(Mount());
}

TEST_F(Btrfs, ClonesOutliveTheMount)
{
    const std::unique_ptr<cVFS> clone = (*this)->Clone();
    const std::unique_ptr<cObjectHandle> data = Open(u"/[root]/mixed")->Clone();
    // The image changes after the clones were made, and they must go on reading as before.
    Put(0, "x");
    EXPECT_EQ(data->ReadAll(1 << 20), Open(u"/[root]/mixed")->ReadAll(1 << 20));
    EXPECT_TRUE(data->IsSameAs(*Open(u"/[root]/mixed")));
    EXPECT_FALSE(data->IsSameAs(*Open(u"/[root]/no/large")));
    EXPECT_TRUE(HoldsExactly(*clone, ListOfImage("btrfs")));
}

TEST_F(Btrfs, MakesNothingUpOnceTheDiskIsGone)
{
    cFailingIO failing(disk->Clone());
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cVBTRFS volume;
    ASSERT_TRUE(volume.Mount(whole));
    // Opened while the disk still works, so that only the reading of the content can fail below.
    const auto file = volume.OpenObject(volume.FindObjectByPath(u"/[root]/no/large", 0).value());
    failing.Fails().isGone = true;
    // The policy is set by a free function and not on the volume, so it has to be put back at the
    // end or later tests would run with it.
    SetBadSectorReadPolicy(eBadSectors::Mark); // which fills in for bad sectors
    std::vector<uint8_t> buffer(10000);
    // Bad sectors may be filled in under this policy, but a disk that is gone must give no bytes.
    EXPECT_EQ(file->ReadAt(0, buffer), 0u);
    SetBadSectorReadPolicy(eBadSectors::Short);
}

TEST_F(Btrfs, FindsObjectsByTheirIds)
{
    for (const std::u16string path : {u"/[root]/deep/er/still/Grüße 日本語", u"/x (257)/own", u"/x", u"/"})
        EXPECT_EQ((*this)->GetObjectPath(*(*this)->GetObjectById(Find(path).id)), path);
    EXPECT_EQ(Find(u"/[root]/deep/er/..").id, Find(u"/[root]/deep").id);
    // An id has the subvolume in the bits from 48 up. There is no subvolume 99, although 256 is
    // the usual number of a top folder.
    EXPECT_FALSE((*this)->GetObjectById(uint64_t{99} << 48 | 256));
}

TEST_F(Btrfs, TellsWhereDataAndHolesLie)
{
    const auto plain = Open(u"/[root]/no/holes");
    EXPECT_TRUE(Bytes().Sub(static_cast<uint64_t>(plain->MapToDevice(700000))).StartsWith("b|000000|"));
    EXPECT_EQ(plain->MapToDevice(0), kSparse);
    // FindHole gives the next hole at or after a place, with its end exclusive. The file has data
    // from 299008 to 311296 and from 696320 to 708608, so a search from 300000, inside the first
    // piece, finds the hole between them. The last hole ends with the file, at no multiple of
    // 4096.
    EXPECT_EQ(plain->FindHole(0), (sHole{0, 299008}));
    EXPECT_EQ(plain->FindHole(300000), (sHole{311296, 696320}));
    EXPECT_EQ(plain->FindHole(700000), (sHole{708608, 1048579}));
    // Compressed bytes on the disk are not the bytes of the file, so no place is given for them.
    EXPECT_EQ(Open(u"/[root]/zlib/large")->MapToDevice(0), kSparse);
    EXPECT_EQ(Bytes().U64(RecordOf(u"/[root]/no/large") + 16), 300001u);
}

TEST_F(Btrfs, TellsWhatIsInUse)
{
    const sFreeSpaceHolder space = (*this)->CreateFreeSpaceInfo(nullptr, {}).value();
    // One bit stands for 4096 bytes.
    const auto isUsed = [&](int64_t place) {
        return space.used.TestBit(static_cast<uint64_t>(place) / 4096);
    };
    EXPECT_TRUE(isUsed(65536)); // the superblock
    EXPECT_TRUE(isUsed(Open(u"/[root]/no/holes")->MapToDevice(700000)));
    // Both copies of a node.
    const uint64_t node = RecordOf(u"/[root]/no/large") / 4096 * 4096;
    uint64_t copies = 0;
    // Goes through the image for places with the same bytes as the node and counts those marked as
    // used. Marking only the copy that was read would give 1.
    for (uint64_t at = 0; at < space.used.GetSize() * 4096; at += 4096)
        copies += Bytes().Sub(at, 4096) == Bytes().Sub(node, 4096) && isUsed(static_cast<int64_t>(at));
    EXPECT_EQ(copies, 2u);
    EXPECT_FALSE(isUsed((256 << 20) - 4096));
}

TEST_F(Btrfs, ReadsUpToADamagedStream)
{
    for (const std::u16string codec : {u"zlib", u"lzo", u"zstd"}) {
        const std::u16string path = u"/[root]/" + codec + u"/large";
        const std::string whole = *Read(path);
        // Wipes the start of the second stream. Each stream holds 131072 bytes of the file, so
        // just the first part can be read.
        Put(static_cast<uint64_t>(Open(path)->GetExtents()[1].volumeOffset), std::string(4096, 0));
        EXPECT_EQ(Read(path), whole.substr(0, 131072));
    }
}

TEST_F(Btrfs, NeverPassesAStreamWithAWrongChecksum)
{
    const auto stream = static_cast<uint64_t>(Open(u"/[root]/zlib/cut")->GetExtents()[0].volumeOffset);
    // Inflating may get past such damage and give wrong bytes. The checksum at the end of zlib
    // data shows it, so the file must not come back in full length.
    Put(stream + 300, "damage");
    EXPECT_LT(Read(u"/[root]/zlib/cut")->size(), 50001u);
}

TEST_F(Btrfs, DoesNotMakeUpDataForExtentsThatItCannotRead)
{
    struct sChange {
        uint64_t at, value;
        size_t width;
    };
    // An item for data outside the tree has 53 bytes: 21 of header, then 32 with the address on
    // the disk, lengths and offset.
    const uint64_t item = ExtentItemOf(u"/x/own");
    const std::string before(Bytes().Sub(item, 53).Text());
    // Encrypted, an unknown codec, an unknown type, an address that no chunk covers.
    for (const sChange change : {sChange{17, 1, 1}, {16, 9, 1}, {20, 3, 1}, {21, 4096, 8}}) {
        // Put renews the checksum of the leaf, so the changed item is really read and not its
        // other copy. The old bytes are put back after each round, so the changes are tried one by
        // one.
        Put(item + change.at, change.value, change.width);
        EXPECT_EQ(Read(u"/x/own").value_or(""), "") << change.at;
        Put(item, before);
    }
}

TEST_F(Btrfs, TakesAHalfWipedExtentForNeitherAHoleNorPlainData)
{
    const uint64_t item = ExtentItemOf(u"/x/own");
    const std::string before(Bytes().Sub(item, 53).Text());
    // Zeros in the first 18 bytes clear codec and encryption and would pass for plain data. Zeros
    // from 21 on clear the address, and address 0 usually means a hole. Neither may be believed
    // when the rest of the item does not fit.
    for (const auto &[first, end] : {std::pair(0u, 18u), {21u, 53u}, {0u, 53u}}) {
        Put(item + first, std::string(end - first, 0));
        EXPECT_EQ(Read(u"/x/own"), std::nullopt) << first << " to " << end;
        Put(item, before);
    }
}

TEST_F(Btrfs, TakesItemsWithoutDataAndWithSeveralRecords)
{
    std::vector<sBtrfsExtent> extents;
    // A header alone, with nothing after it, is accepted and adds no extent.
    EXPECT_TRUE(AddBtrfsExtent(extents, 0, std::string(21, 0), 4096));
    const std::string item(Bytes().Sub(ExtentItemOf(u"/x/own"), 53).Text());
    // The item followed by a second set of its 32 bytes after the header. Each set becomes an
    // extent, and the second begins where the first ends, at 8192.
    EXPECT_TRUE(AddBtrfsExtent(extents, 0, item + item.substr(21), 4096));
    ASSERT_EQ(extents.size(), 2u);
    EXPECT_EQ(extents[1].fileOffset, 8192u);
}

TEST_F(Btrfs, TellsOfALostLeaf)
{
    LoseBothCopies(RecordOf(u"/[root]/crowd/file 350") / 4096 * 4096);
    // The folder's entry is in another leaf, so the name survives while its inode does not.
    EXPECT_EQ(Find(u"/[root]/crowd/file 350").kind, eFsObject::Bad);
    EXPECT_EQ(Read(u"/[root]/crowd/file 350"), std::nullopt);

    // The folder's entries follow its inode, in many leaves.
    const uint64_t inode = RecordOf(u"/[root]/crowd");
    const cFSObject crowd = Find(u"/[root]/crowd");
    // The start of a key on disk: the folder's number in eight bytes and the item type 0x54. Only
    // six bytes come from the id, since the two above them hold the subvolume; they are zero on
    // disk.
    const std::string key =
        std::string(cByteView(reinterpret_cast<const uint8_t *>(&crowd.id), 6).Text()) + "\0\0\x54"s;
    uint64_t entries = inode / (8 << 20) * (8 << 20);
    // Looks for a node whose first key is an entry of this folder. Byte 100 is the level, and 0
    // means a leaf; without that test an inner node could match and far more would be lost.
    while (!Bytes().Sub(entries + 101).StartsWith(key) || Bytes().U8(entries + 100) != 0)
        entries += 4096;
    LoseBothCopies(entries);
    std::vector<std::u16string> names;
    EXPECT_EQ(List(u"/[root]/crowd", &names), eListing::Damaged);
    EXPECT_GT(names.size(), 600u);
    EXPECT_LT(names.size(), 700u);
}

TEST_F(Btrfs, KeepsTheTopSubvolumeWhenTheRootTreeIsLost)
{
    const std::optional<std::string> before = Read(u"/[root]/mixed");
    // A node has the volume's id at byte 32 and its own address right after it. The superblock
    // gives the address of the root tree at byte 80, so the two together find its top node, and 32
    // is taken off to reach its start.
    const std::string uuidAndAddress =
        std::string(Bytes().Sub(kSuper + 32, 16).Text()) + std::string(Bytes().Sub(kSuper + 80, 8).Text());
    LoseBothCopies(Search(uuidAndAddress) - 32);
    std::vector<std::u16string> names;
    EXPECT_EQ(List(u"", &names), eListing::Damaged) << "it had other subvolumes";
    EXPECT_EQ(std::ranges::count(names, u"[root]"), 1);
    EXPECT_EQ(Read(u"/[root]/mixed"), before);
}

TEST_F(Btrfs, KeepsASubvolumeWhoseRootItemHasLostItsEnd)
{
    const std::string topFolderAndRoot =
        "\0\1\0\0\0\0\0\0"s + std::string(Bytes().Sub(RecordOf(u"/x") + 48, 8).Text());
    const uint64_t item = Search(topFolderAndRoot) - 168;
    // Bytes 183 and 438 of the item must lie in different sectors, or the one bad sector would
    // take both.
    ASSERT_NE((item + 183) / 512, (item + 438) / 512);
    cFailingIO failing(disk->Clone());
    LoseSector(failing, item + 438);
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cVBTRFS volume;
    ASSERT_TRUE(volume.Mount(whole));
    EXPECT_TRUE(volume.FindObjectByPath(u"/x/own", 0));
}

TEST_F(Btrfs, LosesOnlyWhatStoodOnABadSectorOfALeaf)
{
    cFailingIO failing(disk->Clone());
    LoseSector(failing, RecordOf(u"/[root]/crowd/file 350"));
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cVBTRFS volume;
    ASSERT_TRUE(volume.Mount(whole));
    std::vector<_guardchar<char16_t>> lost;
    // Returns true each time so that the listing goes on past the bad objects and counts them all.
    volume.EnumerateFolder(*volume.FindObjectByPath(u"/[root]/crowd", 0), [&](const cFSObject &object) {
        if (object.kind == eFsObject::Bad)
            lost.push_back(object.name);
        return true;
    });
    EXPECT_EQ(std::ranges::count(lost, u"file 350"), 1);
    // A reader that gave up the whole leaf for one bad sector would report many more.
    EXPECT_LT(lost.size(), 5u) << "the leaf has the inodes of many more";
}

TEST_F(Btrfs, RefusesASuperblockThatMakesNoSense)
{
    const std::string before(Bytes().Sub(kSuper, 4096).Text());
    // The second superblock has to go first, or Mount would fall back on it and accept the volume.
    Put(64 << 20, std::string(4096, 0)); // its copy
    // Sector sizes, node sizes, sizes of the system chunks, the type of their key, RAID1C3, another device.
    const std::pair<uint64_t, uint32_t> kChanges[] = {
        {144, 1536}, {144, 256},     {148, 2048},          {148, 1 << 17}, {160, 96},
        {160, 2049}, {811 + 8, 227}, {811 + 17 + 24, 514}, {201, 2}};
    for (const auto &[at, value] : kChanges) {
        // The checksum is renewed with the value, so it is the value that gets the superblock
        // refused.
        Put(kSuper + at, value, 4);
        EXPECT_FALSE(Mount()) << at;
        Put(kSuper, before);
    }
    EXPECT_TRUE(Mount());
}

TEST(BtrfsProfiles, ReadWithAsManyDisksAsTheyNeed)
{
    struct sSet {
        std::string profile;
        size_t count;
        std::vector<size_t> given;
        bool mounts = true;
    };
    // The numbers given are indexes into the members, in the order in which they are joined, so
    // that order must not matter. One disk may be missing from raid1, raid10 and raid5 and two
    // from raid6; raid0 needs both.
    const sSet kSets[] = {
        {"single", 2, {1, 0}},    {"raid0", 2, {0, 1}},     {"raid0", 2, {0}, false},
        {"raid1", 2, {0}},        {"raid1", 2, {1}},        {"raid10", 4, {0, 1, 2, 3}},
        {"raid10", 4, {1, 2, 3}}, {"raid10", 4, {0, 2, 3}}, {"raid5", 3, {2, 0, 1}},
        {"raid5", 3, {0, 2}},     {"raid5", 3, {1}, false}, {"raid6", 4, {0, 1, 2, 3}},
        {"raid6", 4, {0, 3}},     {"raid6", 4, {2, 0}},
    };
    const auto stranger = OpenImage("btrfs");
    for (const sSet &set : kSets) {
        SCOPED_TRACE(set.profile + testing::PrintToString(set.given));
        const std::vector<cDiskWithSerial> disks = OpenMembers("btrfs-" + set.profile, set.count);
        cNestedIOResourceChain members;
        for (const size_t disk : set.given) {
            members.AddMember(disks[disk]);
            // A disk of another volume follows each member and must be ignored.
            members.AddMember(*stranger);
        }
        cRaidJIO joined;
        ASSERT_TRUE(joined.Open(members, true));
        sPartRecord record(joined, 0, static_cast<uint64_t>(joined.GetBlockCount()));
        cVBTRFS volume;
        ASSERT_EQ(volume.Mount(record), set.mounts);
        if (!set.mounts)
            continue;
        // Reads through a clone, so that the clones of volumes on several disks are tested as
        // well.
        EXPECT_TRUE(HoldsExactly(*volume.Clone(), ListOfImage("btrfs-" + set.profile)));

        const int64_t place =
            volume.OpenObject(*volume.FindObjectByPath(u"/[root]/striped", 0))->MapToDevice(0);
        std::array<uint8_t, 16> first = {};
        // For the other profiles the array stays zero and cannot start with the text, so the
        // comparison below then demands kSparse: striped data has no single place. For these two
        // it demands a real place with the file's first bytes.
        if (set.profile == "single" || set.profile == "raid1")
            joined.ReadBytes(first.data(), static_cast<uint64_t>(place), sizeof first);
        EXPECT_EQ(cByteView(first).StartsWith(set.profile + "|000000"), place != kSparse);
    }
}

// The files of a volume on these disks, compared with those that Linux read.
testing::AssertionResult HoldsAllOf(const std::string &image, const std::vector<const cBaseIO *> &disks)
{
    cNestedIOResourceChain members;
    for (const cBaseIO *disk : disks)
        members.AddMember(*disk);
    cRaidJIO joined;
    joined.Open(members, true);
    sPartRecord record(joined, 0, static_cast<uint64_t>(joined.GetBlockCount()));
    cVBTRFS volume;
    // A mount that fails becomes a failed result with a message, so callers need no check of their
    // own.
    return volume.Mount(record) ? HoldsExactly(volume, ListOfImage(image))
                                : testing::AssertionFailure() << "does not mount";
}

TEST(BtrfsMirrors, ReadWhatADiskMissedWhileItWasAwayFromTheOther)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("btrfs-away", 2);
    for (const eBtrfsChecksum kind : {eBtrfsChecksum::Crc32C, eBtrfsChecksum::Blake2b}) {
        // Only the kind of checksum in the superblock changes. The stored sums stay as they are,
        // and the files must be read all the same.
        for (cDiskWithSerial &disk : disks)
            disk.Span()[65536 + 196] = static_cast<uint8_t>(kind);
        // Both orders, since the disk with the old data may come first or second.
        EXPECT_TRUE(HoldsAllOf("btrfs-away", {&disks[0], &disks[1]}));
        EXPECT_TRUE(HoldsAllOf("btrfs-away", {&disks[1], &disks[0]}));
    }
}

TEST(BtrfsMirrors, ReadABadSectorFromTheOtherDisk)
{
    for (const auto &[image, count] : {std::pair("btrfs-raid1", 2), {"btrfs-raid10", 4}}) {
        const std::vector<cDiskWithSerial> disks = OpenMembers(image, static_cast<size_t>(count));
        cFailingIO failing(disks[0].Clone());
        // One bad block in five leaves no run of eight good ones, so each 4096 bytes on this disk
        // have at least one. The first 2048 blocks are spared, and with them the superblock at 64
        // KiB.
        for (int64_t block = 2048; block < failing.GetBlockCount(); block += 5)
            failing.Fails().badBlocks.insert(block);
        std::vector<const cBaseIO *> given{&failing};
        for (const cDiskWithSerial &disk : std::span(disks).subspan(1))
            given.push_back(&disk);
        EXPECT_TRUE(HoldsAllOf(image, given)) << image;
    }
}

// 512 bytes long, with stripes of 64 KiB, each on one of the devices.
std::string MakeChunk(int type, const std::vector<char> &devices)
{
    std::string item(48, '\0');
    // Numbers are stored lowest byte first: 2 in the second byte is 512, and 1 in the third byte
    // of the stripe length is 65536.
    item[1] = 2;
    item[18] = 1;
    item[24] = static_cast<char>(type);
    item[44] = static_cast<char>(devices.size());
    for (const char device : devices) {
        std::string stripe(16, '\0');
        stripe[0] = device;
        // The second byte counts 256, so device 1 starts at 14 * 256 = 3584, which is block 7, and
        // device 2 at block 14. Reading block 0 of the chunk thus tells by its number which disk
        // it came from.
        stripe[9] = static_cast<char>(2 * 7 * device);
        item += stripe + std::string(16, device);
    }
    return item;
}

// Linux makes such chunks while one of four disks is missing.
TEST(BtrfsMirrors, AreReadInARaid10OfTwoStripes)
{
    cFailingIO disk(1000), mirror(1000); // their blocks hold their numbers
    cBtrfsLogicalIO logical;
    for (const auto &[id, io] : {std::pair(1, &disk), {2, &mirror}})
        logical.AddDevice({uint64_t(id), std::string(16, char(id)), 0}, io->Clone());
    // Type 65 is 64 for RAID10 and 1 for data. With just two stripes both hold the same data.
    ASSERT_TRUE(logical.AddChunk(0, MakeChunk(65, {1, 2})));
    EXPECT_EQ(logical.CountCopies(0), 2u);
    EXPECT_EQ(NumbersRead(logical, 0, 1), std::vector<int64_t>{7});
    // Now the first copy cannot be read, and the number must be that of the mirror.
    disk.Fails().badBlocks = {7};
    EXPECT_EQ(NumbersRead(logical, 0, 1), std::vector<int64_t>{14});
}

// Else each of thousands of stripes would open an array of all the others.
TEST(BtrfsProfiles, HaveEachStripeOfAParityOnAnotherDisk)
{
    cBtrfsLogicalIO logical;
    for (const int id : {1, 2})
        logical.AddDevice({uint64_t(id), std::string(16, char(id)), 0}, cFailingIO(1000).Clone());
    // Type 129 is 128 for RAID5 and 1 for data. Device 3 was never added, and a parity chunk is
    // accepted with one disk missing.
    EXPECT_TRUE(logical.AddChunk(0, MakeChunk(129, {1, 2, 3})));
    // Begins at 512, where the chunk before ends, so it is refused for naming devices twice and
    // not for overlapping.
    EXPECT_FALSE(logical.AddChunk(512, MakeChunk(129, {1, 2, 1, 2})));
}

// Fills only the two low bytes, so it holds up to 65535.
std::string Le32(size_t value) { return {char(value), char(value >> 8), 0, 0}; }

// One run of 4 to 238 literals.
std::string LzoSegment(const std::string &data)
{
    // The first byte is 17 plus the number of literals, which is why 238 is the limit. The length
    // counts that byte, the literals and the three bytes that end the stream, so data of 200 gives
    // 204.
    return Le32(data.size() + 4) + char(17 + data.size()) + data + "\x11\0\0"s;
}

TEST(BtrfsLzo, SkipsThePaddingAtTheEndOfASector)
{
    const std::string a(200, 'a'), b(200, 'b'), c(82, 'c');
    std::string segments = LzoSegment(a) + LzoSegment(b) + LzoSegment(c);
    // Leading length 4, then 208, 208 and 90 bytes. Two bytes are left in the sector of 512, too
    // few for the four of the next length, so they are padding and the next segment starts at 512.
    ASSERT_EQ(4 + segments.size(), 510u);
    segments += "\0\0"s + LzoSegment("last");
    std::vector<uint8_t> output(1000);
    const sDecoded decoded =
        DecodeBtrfsExtent(eBtrfsCodec::Lzo, Le32(4 + segments.size()) + segments, output, 512);
    EXPECT_TRUE(decoded.isWhole);
    // The output has room for 1000 bytes but only 486 are decoded, so the size must come from the
    // result.
    EXPECT_EQ(cByteView(output).Sub(0, decoded.size).Text(), a + b + c + "last");
}

TEST_F(Btrfs, RestoresAHandleFromRuns)
{
    const auto original = Open(u"/[root]/zstd/large");
    cExtentMap runs(eGaps::Lost);
    for (const sExtent &stream : original->GetExtents().first(2)) {
        runs.AppendRun(stream.volumeOffset, stream.length);
        // Each stream is followed by a gap that fills it up to the 131072 bytes it unpacks to, so
        // places in the runs agree with places in the file.
        runs.AppendRun(kSparse, 131072 - stream.length);
    }
    std::vector<uint8_t> data(300001);
    data.resize(RestoreBtrfsHandle(disk->Clone(), runs, 300001, 3)->ReadAt(0, data));
    // Only two of the streams are in the runs, so reading stops at 2 * 131072 although the size
    // says 300001.
    EXPECT_EQ(cByteView(data).Text(), Read(u"/[root]/zstd/large")->substr(0, 262144));
    // Codec 3 is zstd, and there is none with number 4.
    EXPECT_FALSE(RestoreBtrfsHandle(disk->Clone(), runs, 300001, 4));
}

} // namespace
} // namespace tessaro
