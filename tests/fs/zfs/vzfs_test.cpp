/*
 * Tests the ZFS reader on a single-disk image, on pools of several disks and on hand-built
 * big-endian blocks. The Zfs fixture is itself the mounted image, so its tests look up paths,
 * damage bytes with Put and read again. The pool tests join member disks into vdevs and the vdevs
 * into a stripe, then mount a volume on a record that covers the stripe. The last group needs no
 * image: it fills block pointers and checksums by hand and passes them to the decoding functions
 * directly.
 */
#include "fs/zfs/vzfs.h"

#include "crypto/sha256.h"
#include "fs/zfs/zap.h"
#include "io/raid/mirror_io.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/raid/zfs_pool.h"
#include "support/array_images.h"
#include "support/failing_io.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"

#include <bit>

namespace tessaro {
namespace {

using cNames = std::vector<std::u16string>;

// The folder "odd" holds what can't be read in full or is too large to compare, such as locked and
// ganged data, and has tests of its own.
const sListingRules kWithoutOdd{
    .ignores = [](std::string_view path) { return path.starts_with("odd") || path.empty(); }};

// Inherits the image, so (*this)-> reaches the mounted volume while Find, Read and Put are called
// directly.
class Zfs : public testing::Test, protected cImageVolume {
protected:
    Zfs() : cImageVolume("zfs") {}

    std::unique_ptr<cObjectHandle> Open(std::u16string_view path) { return (*this)->OpenObject(Find(path)); }

    // Returning true keeps the enumeration going. The id must exist, because the object found is
    // used unchecked.
    cNames NamesIn(uint64_t id)
    {
        cNames names;
        (*this)->EnumerateFolder(*(*this)->GetObjectById(id), [&](const cFSObject &entry) {
            names.push_back(entry.name);
            return true;
        });
        return names;
    }
};

TEST_F(Zfs, HoldsWhatOpenZfsWrote)
{
    EXPECT_TRUE(HoldsExactly(**this, ListOfImage("zfs"), kWithoutOdd));
    EXPECT_EQ(GetLabel(), u"tank");
    EXPECT_EQ((*this)->GetSectorCount(), record.GetBlockCount());
    EXPECT_EQ(List(u"/"), eListing::Complete);
    EXPECT_EQ(List(u"/crowd"), eListing::Complete);
    EXPECT_EQ(Find(u"/znodes/.hidden").attributes, 6 | fs_attribute::kHidden | fs_attribute::kHardLinked);
    EXPECT_EQ(Find(u"/unmounted").attributes, fs_attribute::kSystem);
    EXPECT_EQ(Read(u"/link"), "deep/er");
}

TEST_F(Zfs, ClonesOutliveTheMount)
{
    const std::unique_ptr<cVFS> clone = (*this)->Clone();
    // Both clones are taken before the image changes and used only after it.
    const std::unique_ptr<cObjectHandle> data = Open(u"/lzjb/mixed")->Clone();
    Put(0, "x");
    EXPECT_EQ(data->ReadAll(1 << 20), Open(u"/lzjb/mixed")->ReadAll(1 << 20));
    EXPECT_TRUE(data->IsSameAs(*Open(u"/lzjb/mixed")));
    EXPECT_FALSE(data->IsSameAs(*Open(u"/lzjb/large")));
    EXPECT_EQ(clone->GetIdentity(), (*this)->GetIdentity());
    EXPECT_TRUE(clone->FindObjectByPath(u"/clone/child/own", 0));
}

TEST_F(Zfs, FindsObjectsByTheirIds)
{
    for (const std::u16string path : {u"/znodes/deep/er/still/Grüße 日本語", u"/crowd/file 77",
                                      u"/clone/child/own", u"/odd/huge", u"/link", u"/"})
        EXPECT_EQ((*this)->GetObjectPath(*(*this)->GetObjectById(Find(path).id)), path);
    // Crosses from the root of a child dataset into its parent.
    EXPECT_EQ(Find(u"/clone/child/..").id, Find(u"/clone").id);
    EXPECT_EQ(NamesIn(cVZFS::kMetadataId), (cNames{u".", u"..", u".datasets", u".zvols"}));
    EXPECT_EQ(NamesIn(cVZFS::kMetadataId + 1).size(), 2u + 13);
    // Volumes of different datasets are gathered in one folder, so a name can occur twice.
    EXPECT_EQ(NamesIn(cVZFS::kMetadataId + 2), (cNames{u".", u"..", u"volume", u"volume", u"huge"}));
}

TEST_F(Zfs, TellsWhereDataAndHolesLie)
{
    const auto plain = Open(u"/off/holes");
    EXPECT_TRUE(Bytes().Sub(static_cast<uint64_t>(plain->MapToDevice(700000))).StartsWith("b|000000|"));
    EXPECT_EQ(plain->MapToDevice(0), kSparse);
    // The search starts inside a data block and gives the next hole: 311296 is 19 * 16384 and
    // 688128 is 42 * 16384. Offset 700000 above lies in block 42, the first one after it. A file
    // without holes gives an empty one at its end, as in the next line.
    EXPECT_EQ(plain->FindHole(300000), (sHole{311296, 688128}));
    EXPECT_EQ(Open(u"/off/large")->FindHole(0), (sHole{300001, 300001}));

    const auto huge = Open(u"/odd/huge");
    constexpr uint64_t kWritten = uint64_t{99} << 30;
    std::array<uint8_t, 7> text;
    EXPECT_EQ(huge->GetSize(), uint64_t{100} << 30);
    // All 99 GiB before the only data have to come back as a single hole.
    EXPECT_EQ(huge->FindHole(0), (sHole{0, kWritten}));
    EXPECT_EQ(huge->ReadAt(kWritten, text), text.size());
    EXPECT_EQ(cByteView(text).Text(), "far out");
}

TEST_F(Zfs, GivesNothingOfEncryptedDatasetsAndGangBlocks)
{
    cNames names;
    // The folder is still found and marked as locked, but its listing must say that something is
    // withheld and must not show the name inside.
    EXPECT_EQ(List(u"/odd/locked", &names), eListing::Damaged);
    EXPECT_EQ(std::ranges::count(names, u"secret"), 0);
    EXPECT_TRUE(Find(u"/odd/locked").attributes & fs_attribute::kLockedVolume);
    EXPECT_TRUE(Find(u"/odd/locked/volume").attributes & fs_attribute::kLockedVolume);
    EXPECT_FALSE(Open(u"/odd/locked/volume"));

    const std::string ganged = *Read(u"/odd/ganged");
    EXPECT_LT(ganged.size(), Find(u"/odd/ganged").size);
    // A read that stops early is fine. What does come has to be the file's own letters, not bytes
    // of the gang structures.
    EXPECT_EQ(ganged.find_first_not_of("gan"), std::string::npos);
}

TEST_F(Zfs, ReadsUpToADamagedBlock)
{
    for (const std::u16string codec : {u"lzjb", u"gzip", u"lz4", u"zstd"}) {
        const std::u16string path = u"/" + codec + u"/large";
        const std::string whole = *Read(path);
        // The intact content and the extent are both fetched before the damage. Only the second
        // block is lost, so the first 16384 bytes must still come, whichever codec packed them.
        const sExtent second = Open(path)->GetExtents()[1];
        Put(static_cast<uint64_t>(second.volumeOffset), std::string(second.length, '\xFF'));
        EXPECT_EQ(Read(path), whole.substr(0, 16384));
    }
}

TEST_F(Zfs, TellsOfALostLeafOfAFolder)
{
    Put(static_cast<uint64_t>(Open(u"/crowd")->GetExtents()[1].volumeOffset), "lost");
    EXPECT_EQ(List(u"/crowd"), eListing::Complete) << "metadata has a second copy";

    // The copies of a block are equal.
    const sExtent leaf = Open(u"/crowd")->GetExtents()[1];
    const std::string rest(Bytes().Sub(static_cast<uint64_t>(leaf.volumeOffset) + 4, leaf.length - 4).Text());
    // The first copy now starts with "lost", so the search uses the bytes after those four. It
    // starts behind the first copy, as it would otherwise find that one again. Stepping back 4
    // gives the start of the second copy, and with both spoiled the leaf is gone.
    Put(Search(rest, static_cast<uint64_t>(leaf.volumeOffset) + leaf.length) - 4, "lost");
    cNames names;
    EXPECT_EQ(List(u"/crowd", &names), eListing::Damaged);
    EXPECT_GT(names.size(), 100u);
    EXPECT_LT(names.size(), 400u);
}

TEST_F(Zfs, MountsFromTheSecondLabelAndFromAnOlderTransaction)
{
    Put(0, std::string(256 << 10, 0));
    sZfsBlockPtr newest;
    // The first label is zeroed above, so this walks the second one, which starts at 256 KiB and
    // has its ring of uberblocks 128 KiB further on, in slots of 1024 bytes. The root block
    // pointer is at byte 40 of a slot, and the highest birth marks the newest. Empty slots have
    // birth 0 and never win.
    for (uint64_t slot = 384 << 10; slot < 512 << 10; slot += 1024) {
        const sZfsBlockPtr mos = DecodeBlockPointer({Bytes().Sub(slot + 40)});
        newest = mos.GetBirth() > newest.GetBirth() ? mos : newest;
    }
    for (size_t copy = 0; copy < sZfsBlockPtr::kCopies; ++copy) {
        // Positions in block pointers are counted from behind the labels at the front, hence the
        // added kLabelBlocks. The losses add up: the first rounds leave another copy of the newest
        // root, while the last round leaves only older transactions to mount from.
        Put((newest.GetDva(copy).sector + cRaidZIO::kLabelBlocks) * kBlockSize, std::string(512, 0));
        ASSERT_TRUE(Mount());
        EXPECT_EQ(Read(u"/clone/child/own"), "of the child");
    }
}

TEST_F(Zfs, RestoresAHandleFromRuns)
{
    for (const auto &[path, codec] :
         {std::pair(u"/lz4/large", 15ull), {u"/lzjb/large", 2}, {u"/off/holes", 15}}) {
        const auto original = Open(path);
        cExtentMap runs;
        // The extents list only data, so a hole at the very start has to be added by hand. A file
        // without holes gives its end as hole.first, which isn't 0, and nothing is added.
        if (const sHole hole = original->FindHole(0); hole.first == 0)
            runs.AppendRun(kSparse, hole.end);
        for (const sExtent &run : original->GetExtents())
            runs.InsertRun(run.fileOffset, run.volumeOffset, run.length);
        // The last argument packs the codec into the upper 32 bits and the block size of 16384
        // into the lower ones. A bare 100, as in the refusal below, fits neither.
        const auto restored = RestoreZfsHandle(disk->Clone(), runs, original->GetSize(), codec << 32 | 16384);
        EXPECT_TRUE(restored->Clone()->ReadAll(1 << 21) == original->ReadAll(1 << 21)) << codec;
        EXPECT_FALSE(RestoreZfsHandle(disk->Clone(), runs, original->GetSize(), 100));
    }
}

// --- Several disks

sPartRecord WholeOf(cBaseIO &io) { return {io, 0, static_cast<uint64_t>(io.GetBlockCount())}; }

// A pool put together from its vdevs. The record is made after the stripe is open because it takes
// its block count from it, and the extension marks it as an assembled pool. The volume stays
// unmounted, so that a test can probe first or mount the record in a volume of its own.
struct sPool {
    explicit sPool(const cNestedIOResourceChain &vdevs)
    {
        EXPECT_TRUE(stripe.Open(vdevs, true));
        record = WholeOf(stripe);
        record.SetExtension(std::make_unique<cZFSAssembledPoolInfo>());
    }

    cRaidJIO stripe;
    sPartRecord record;
    cVZFS volume;
};

// Builds three vdevs from eight disks: disk 0 alone, disks 1 to 3 with one parity, and disks 4 to
// 7 with two. A missing disk leaves a placeholder, since the others would otherwise move to wrong
// columns. Disk 0 is added even if it is listed as missing.
cNestedIOResourceChain RaidZVdevs(const std::vector<cDiskWithSerial> &disks, std::vector<size_t> missing = {})
{
    cNestedIOResourceChain vdevs;
    vdevs.AddMember(disks[0]);
    for (const auto &[first, parity] : {std::pair(1u, 1u), {4u, 2u}}) {
        cNestedIOResourceChain members;
        // Each set has two disks more than its parity: 1 + 1 + 2 = 4 ends the first, 4 + 2 + 2 = 8
        // the second.
        for (size_t disk = first; disk < first + parity + 2; ++disk) {
            if (std::ranges::count(missing, disk))
                members.AddPlaceholder();
            else
                members.AddMember(disks[disk], cRaidZIO::kLabelBlocks);
        }
        cRaidZIO set;
        EXPECT_TRUE(set.OpenWithLayout(members, 8, parity));
        vdevs.AddMember(set);
    }
    return vdevs;
}

TEST(ZfsPools, EachHalfOfAMirrorIsWhole)
{
    for (cDiskWithSerial &disk : OpenMembers("zfs-mirror", 2)) {
        sPartRecord record = WholeOf(disk);
        cVZFS volume;
        ASSERT_TRUE(cVZFS::Probe(disk, record) && volume.Mount(record));
        EXPECT_TRUE(HoldsExactly(volume, ListOfImage("zfs-mirror")));
    }
}

TEST(ZfsPools, GiveNothingOfAFileThatADiskWasStillToGet)
{
    cDiskWithSerial disk = OpenMembers("zfs-mirror", 2)[0];
    sPartRecord record = WholeOf(disk);
    auto label = *ReadZfsComponent(disk);
    // Makes the label say that the disk has not yet received everything, so its content can't be
    // taken as complete.
    label.isWhole = false;
    record.SetExtension(label.CloneExtension());
    cVZFS volume;
    ASSERT_TRUE(volume.Mount(record));
    const auto open = [&] { return volume.OpenObject(*volume.FindObjectByPath(u"/large", 0)); };
    const sExtent second = open()->GetExtents()[1];
    const std::vector<uint8_t> whole = *open()->ReadAll(1 << 20);
    // Zeros stand for a block that never reached this disk. The intact bytes are read before this,
    // and the read below must end where the block begins instead of passing zeros on as data.
    std::ranges::fill(disk.Span().subspan(size_t(second.volumeOffset), second.length), uint8_t{0});
    std::vector<uint8_t> start(whole.size());
    start.resize(open()->ReadAt(0, start));
    EXPECT_TRUE(std::ranges::equal(start, cByteView(whole).Sub(0, second.fileOffset)));
}

// Alone, where the label names a list of what the disk lacks, which is empty; and together with the other
// half.
TEST(ZfsPools, ABadSectorOfAMirrorCostsNoMoreThanItself)
{
    constexpr uint64_t kEmptyList = 82; // an object of the image
    std::vector<cDiskWithSerial> disks = OpenMembers("zfs-mirror", 2);
    auto label = *ReadZfsComponent(disks[0]);
    label.isWhole = false;
    label.missingList = kEmptyList;
    sPartRecord whole = WholeOf(disks[0]);
    cVZFS original;
    ASSERT_TRUE(original.Mount(whole));
    const cFSObject large = *original.FindObjectByPath(u"/large", 0);
    const std::vector<uint8_t> bytes = *original.OpenObject(large)->ReadAll(large.size);
    const uint64_t bad = original.OpenObject(large)->GetExtents()[1].fileOffset + 4096;
    const int64_t badBlock = original.OpenObject(large)->MapToDevice(bad) / kBlockSize;

    cFailingIO failing(disks[0].Clone()), other(disks[1].Clone());
    // The same block fails on both disks, so the mirror has no good half to turn to and must
    // behave like the single disk.
    failing.Fails().badBlocks = other.Fails().badBlocks = {badBlock};
    sPartRecord alone = WholeOf(failing);
    alone.SetExtension(label.CloneExtension());
    cNestedIOResourceChain halves, vdevs;
    halves.AddMember(failing);
    halves.AddMember(other);
    cRaid1IO mirror;
    ASSERT_TRUE(mirror.OpenWithLayout(halves, false, true, false) && vdevs.AddMember(mirror));
    sPool both(vdevs);
    for (sPartRecord *record : {&alone, &both.record}) {
        cVZFS volume;
        ASSERT_TRUE(volume.Mount(*record));
        const auto data = volume.OpenObject(large);
        std::vector<uint8_t> read(bytes.size());
        // The read gives exactly the bytes before the bad sector, and a new one right behind it
        // gives the rest. The lost 512 bytes are then filled in from the original, so that one
        // comparison covers everything else.
        EXPECT_EQ(data->ReadAt(0, read), bad);
        EXPECT_EQ(data->ReadAt(bad + kBlockSize, std::span(read).subspan(bad + kBlockSize)),
                  bytes.size() - bad - kBlockSize);
        std::ranges::copy(std::span(bytes).subspan(bad, kBlockSize), read.begin() + int64_t(bad));
        EXPECT_EQ(read, bytes);
    }
}

TEST(ZfsPools, AStripeIsWholeWithAllDisksAndNeverWrongWithOne)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("zfs-stripe", 2);
    cNestedIOResourceChain vdevs;
    for (const cDiskWithSerial &disk : disks)
        vdevs.AddMember(disk);
    sPool pool(vdevs);
    ASSERT_TRUE(pool.volume.Mount(pool.record));
    EXPECT_TRUE(HoldsExactly(pool.volume, ListOfImage("zfs-stripe")));
    // A plain stripe can be scanned as it is, unlike RAID-Z, where the scan gets a range of its
    // own.
    EXPECT_EQ(&GetRangeToScan(pool.record), &pool.record);

    const cFSObject large = *pool.volume.FindObjectByPath(u"/large", 0);
    const std::vector<uint8_t> whole = *pool.volume.OpenObject(large)->ReadAll(large.size);
    std::vector<uint8_t> block(131072);
    size_t blocks = 0;
    for (cDiskWithSerial &disk : disks) {
        sPartRecord record = WholeOf(disk);
        cVZFS half;
        ASSERT_TRUE(half.Mount(record));
        for (uint64_t at = 0; at < large.size; at += block.size()) {
            const size_t came = half.OpenObject(large)->ReadAt(at, block);
            // A single disk may give less than was asked, even nothing, but what it gives must be
            // right.
            EXPECT_TRUE(cByteView(block).Sub(0, came) == cByteView(whole).Sub(at, came));
            blocks += came / block.size();
        }
    }
    // Each full block has to come from one disk and not from both. The division counts a partial
    // read as 0, and a tail shorter than 131072 bytes adds nothing on either side.
    EXPECT_EQ(blocks, large.size / block.size());
}

TEST(ZfsPools, RaidZIsReadByColumnsAlsoWithoutSomeDisks)
{
    std::vector<cDiskWithSerial> disks = OpenMembers("zfs-raidz", 8);
    // No case exceeds the parity of a set: at most one disk of 1 to 3 and at most two of 4 to 7.
    for (const std::vector<size_t> &missing : {std::vector<size_t>(), {1, 7}, {3, 4}, {2, 5, 6}, {4, 6}}) {
        sPool pool(RaidZVdevs(disks, missing));
        ASSERT_TRUE(cVZFS::Probe(pool.stripe, pool.record) && pool.volume.Mount(pool.record));
        EXPECT_TRUE(HoldsExactly(*pool.volume.Clone(), ListOfImage("zfs-raidz")));
    }
    // One member holds only some columns, so it must not be taken for a volume.
    EXPECT_FALSE(cVZFS::Probe(disks[1], WholeOf(disks[1])));
}

TEST(ZfsPools, RaidZ3SparesAnyThreeDisks)
{
    const std::vector<cDiskWithSerial> disks = OpenMembers("zfs-raidz3", 7);
    // Each bit stands for a disk: 22 is binary 10110 and leaves out disks 1, 2 and 4. Of the 128
    // masks, the 35 with three bits set are tried.
    for (unsigned missing = 0; missing < 1u << disks.size(); ++missing) {
        if (std::popcount(missing) != 3)
            continue;
        cNestedIOResourceChain members, vdevs;
        for (size_t disk = 0; disk < disks.size(); ++disk) {
            if (missing >> disk & 1)
                members.AddPlaceholder();
            else
                members.AddMember(disks[disk], cRaidZIO::kLabelBlocks);
        }
        cRaidZIO set;
        ASSERT_TRUE(set.OpenWithLayout(members, 1, 3) && vdevs.AddMember(set));
        sPool pool(vdevs);
        ASSERT_TRUE(pool.volume.Mount(pool.record)) << missing;
        EXPECT_TRUE(HoldsExactly(pool.volume, ListOfImage("zfs-raidz3"))) << missing;
    }
}

TEST(ZfsPools, AScanOfRaidZReadsTheDisksThatAreThere)
{
    const std::vector<cDiskWithSerial> disks = OpenMembers("zfs-raidz", 8);
    sPool pool(RaidZVdevs(disks, {1}));
    const sPartRecord &range = GetRangeToScan(pool.record);
    const auto diskSize = static_cast<uint64_t>(disks[0].GetByteSize());
    // Only the seven disks present count, one after the other. With disk 1 left out, the second
    // place belongs to disk 2, whose first bytes are compared below.
    EXPECT_EQ(range.GetBlockCount() * kBlockSize, 7 * diskSize);
    std::vector<uint8_t> label(1 << 16);
    ASSERT_TRUE(range.GetIO()->ReadBytesExact(label.data(), diskSize, 1 << 16));
    EXPECT_TRUE(std::ranges::equal(label, disks[2].Span().first(label.size())));
    // This new record lacks the extension that sPool adds, so nothing tells it apart from other
    // disks.
    EXPECT_FALSE(IsStripeOfRaidZ(WholeOf(pool.stripe)));
    EXPECT_FALSE(BuildRaidJFromStripe(disks[0]));
}

// --- Byte order

void PutBe(std::vector<uint8_t> &bytes, size_t at, uint64_t value, size_t width = 8)
{
    for (size_t i = 0; i < width; ++i)
        bytes[at + i] = static_cast<uint8_t>(value >> 8 * (width - 1 - i));
}

TEST(ZfsBlocks, OneThatIsMarkedAsEmptyHoldsZeros)
{
    sZfsBlockPtr pointer;
    pointer.words[0] = 1;
    pointer.words[6] = uint64_t{static_cast<uint8_t>(eZfsCodec::Zeros)} << 32;
    // Filled with 0xFF so that zeros have to be written and not just left there. The size fields
    // are 0, which means one sector of 512 bytes, and the pool has no disk to read from.
    std::vector<uint8_t> block(pointer.GetLogicalSize(), 0xFF);
    EXPECT_TRUE(cZfsPool({}).ReadZfsBlock(pointer, block).isWhole);
    EXPECT_EQ(block, std::vector<uint8_t>(kBlockSize));
}

TEST(ZfsBigEndian, UberblocksAreSummedWithTheirOffset)
{
    std::vector<uint8_t> block(1024);
    PutBe(block, 984, 0x0210DA7AB10C7A11);
    // The checksum covers its own field, which holds the block's offset while the sum is taken, so
    // this must be stored before hashing and is replaced by the hash afterwards. A block moved to
    // another offset therefore fails, and so does one read in the wrong byte order.
    PutBe(block, 992, 0x20400);
    cSha256 hash;
    hash.Update(block);
    std::ranges::copy(hash.Final(), block.begin() + 992);
    EXPECT_TRUE(VerifyEmbeddedChecksum({block, true}, 0x20400));
    EXPECT_FALSE(VerifyEmbeddedChecksum({block, true}, 0x20000));
    EXPECT_FALSE(VerifyEmbeddedChecksum({block, false}, 0x20400));
}

// In ZLE a byte below 64 is followed by that many literals plus one, and a larger one stands for
// itself minus 63 zeros. So 7 copies the 8 bytes of the type, 126 gives 63 zeros, and 0 copies the
// 7 that ends the entry's value at byte 71. Then 6 zeros lead to the name at byte 78, and 192 +
// 192 + 46 zeros fill up from 82 to 512.
TEST(ZfsBigEndian, AnEmbeddedFolderIsRead)
{
    // A micro ZAP of 512 bytes in ZLE: its type, then the entry "name" for object 7.
    const std::vector<uint8_t> stream = {7, 0x80,   0, 0,   0,   0,   0,   0,   3,   63 + 63, 0,
                                         7, 63 + 6, 3, 'n', 'a', 'm', 'e', 255, 255, 63 + 46};
    std::vector<uint8_t> bytes(512);
    // A dnode of a folder with one level, one block pointer and a data block of one sector. The
    // pointer starts at byte 64.
    bytes[0] = 20;
    bytes[2] = bytes[3] = 1;
    PutBe(bytes, 8, 1, 2);
    // An embedded block keeps its data in the words of the pointer. Each group of 8 bytes is read
    // as a little-endian number and stored big-endian, so it lies reversed on disk. The 21 bytes
    // need three words, the last one padded with zeros.
    for (size_t word = 0; word < 3; ++word) {
        std::array<uint8_t, 8> part = {};
        std::ranges::copy(cByteView(stream).Sub(8 * word, 8), part.begin());
        PutBe(bytes, 64 + 8 * word, cByteView(part).U64(0));
    }
    // 128 marks the pointer as embedded and 14 is ZLE. Both sizes are stored less one: 20 for the
    // 21 packed bytes and 511 for the 512 unpacked ones.
    PutBe(bytes, 64 + 48, uint64_t{128 + 14} << 32 | (stream.size() - 1) << 25 | 511);
    cZfsPool pool({});
    EXPECT_EQ(ZapLookup(pool, *cZfsDnode::From({{bytes, true}}), "name"), 7u);
}

} // namespace
} // namespace tessaro
