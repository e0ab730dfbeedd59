/*
 * Mounts APFS images, alters their bytes and checks what the mounted volume then lists, opens and
 * reports as free. The fixture is itself the disk: tests change the shared io through helpers such
 * as Block, Set, Zero and Encrypt, then call Mount, so a change must come before the Mount that is
 * to see it. Whole volumes are compared with the stored listing of their image. Damage is judged
 * by how a listing ended together with how many names are left. The tests at the end need no
 * fixture and work on single records and on clones in threads.
 */
#include "fs/apfs/apfs_disk.h"
#include "support/failing_io.h"

#include <thread>

namespace tessaro {
namespace {

using namespace apfs;
using cNames = std::vector<std::u16string>;

class Apfs : public testing::Test, public cApfsDisk {
protected:
    static cFSObject Get(cVFS &files, std::u16string_view path)
    {
        // value() throws when the path is not found, so a wrong path ends the test here instead of
        // passing an empty object on.
        return files.FindObjectByPath(path, 0).value();
    }
    static std::pair<eListing, cNames> List(cVFS &files, std::u16string_view path)
    {
        cNames names;
        // The result tells whether the folder was listed in full, so tests look at it as well as
        // at the names. Damage can leave names and still not end as Complete.
        const eListing ended = files.EnumerateFolder(Get(files, path), [&](const cFSObject &object) {
            if (!object.IsDotEntry())
                names.push_back(object.name);
            return true;
        });
        return {ended, names};
    }
    // Their blocks, the newest first.
    std::vector<uint64_t> Checkpoints() const
    {
        std::vector<uint64_t> blocks = Find(kContainerType);
        // Block 0 holds a container superblock too, but it is not one of the checkpoints, and left
        // in it could take the place of one in the order.
        std::erase(blocks, 0);
        std::ranges::sort(blocks, std::greater(),
                          [this](uint64_t block) { return cObject(Block(block)).GetXid(); });
        return blocks;
    }

    const std::vector<std::string> list = ListOfImage("apfs");
};

TEST_F(Apfs, ReadsEveryObjectOfATreeOfThreeLevels)
{
    // Levels count from 0 at the leaves, so a node of level 2 proves three levels. Without one in
    // the image the rest would pass without testing the deep tree.
    ASSERT_TRUE(std::ranges::any_of(Find(kRootNodeType, kFileTreeType), [this](uint64_t block) {
        return cNode::From(Block(block))->GetLevel() == 2;
    }));
    cVAPFS &files = Mount();
    EXPECT_TRUE(HoldsExactly(files, list));
    EXPECT_EQ(record.Find<cPartNameData>()->name, u"Data");
    EXPECT_EQ(files.GetIdentity().size(), 17u);
    EXPECT_EQ(Get(files, u"/Data/second name").attributes, fs_attribute::kHardLinked | 6);
    EXPECT_EQ(files.OpenObject(Get(files, u"/Data/sparse"))->FindHole(0), (sHole{0, 65536}));
}

TEST_F(Apfs, FindsObjectsByIdBeforeAnyFolderWasListed)
{
    for (const std::u16string_view path :
         {u"/Data/heir", u"/Data/docs/clone", u"/Data/docs/inner", u"/Data"}) {
        // The id comes from one mount and is looked up in the next, where no folder has been read
        // yet. It must therefore mean the same in both and lead to its parents without help from
        // an earlier listing.
        const uint64_t id = Get(Mount(), path).id;
        cVAPFS &files = Mount();
        EXPECT_EQ(files.GetObjectPath(files.GetObjectById(id).value()), path);
    }
    // Ids that belong to nothing must give no object, not one with made-up data.
    for (const uint64_t id : {uint64_t{2}, MakeObjectId(2, 16), MakeObjectId(1, 99999)})
        EXPECT_FALSE(Mount().GetObjectById(id));
}

TEST_F(Apfs, ListsACompressedFileWithItsTrueSizeAndDoesNotOpenIt)
{
    // The flag is written to the disk, so it has to be set before the Mount below.
    FlagAsCompressed(u"/Data/compressed.txt");
    cVAPFS &files = Mount();
    const cFSObject file = Get(files, u"/Data/compressed.txt");
    EXPECT_EQ(file.size, 23893u);
    EXPECT_NE(file.attributes & fs_attribute::kCompressed, 0u);
    EXPECT_FALSE(files.OpenObject(file));
}

TEST_F(Apfs, ShowsEverySnapshotWithTheFilesOfItsTime)
{
    // Replaces the image of the fixture, so the member list, which was made for the plain one,
    // does not fit this test.
    io = OpenImage("apfs-snapshots");
    cVAPFS &files = Mount();
    EXPECT_EQ(List(files, u"/").second, (cNames{u"Data", u".Snapshots"}));
    EXPECT_EQ(List(files, u"/.Snapshots").second.size(), 61u);
    EXPECT_EQ(List(files, u"/.Snapshots/snapshot 60").second, cNames{u"kept"});
    const cFSObject brief = Get(files, u"/.Snapshots/Data.2024-01-01/brief");
    EXPECT_TRUE(cByteView(files.OpenObject(brief)->ReadAll(6000).value()).StartsWith("brief|000000|"));
    EXPECT_EQ(files.GetObjectPath(brief), u"/.Snapshots/Data.2024-01-01/brief");
    EXPECT_EQ(Get(files, u"/.Snapshots").attributes, 0U);
    // The same folder had no attributes a line above. Encrypting changes only the disk, so the
    // lock shows after another Mount.
    EncryptVolume(std::vector<uint8_t>(32, 7));
    EXPECT_EQ(Get(Mount(), u"/.Snapshots").attributes, fs_attribute::kLockedVolume);
}

TEST_F(Apfs, MountsTheNewestCheckpointThatIsWhole)
{
    // Taken once, before the changes below: Checkpoints sorts by the transaction numbers, and one
    // of them is about to be altered.
    const std::vector<uint64_t> checkpoints = Checkpoints();
    const uint64_t newest = Mount().GetVolumes().at(0).xid;
    // Block 0 now holds the second newest superblock, so a mount that trusted it alone would show
    // an older state.
    std::ranges::copy(Block(checkpoints[1]), Block(0).begin());
    // Byte 23 is the highest of the eight bytes from 16 on, lowest first, so this checkpoint now
    // claims by far the largest transaction. Its checksum was not renewed, and that must rule it
    // out.
    Block(checkpoints[2])[23] = 0x7F; // its transaction
    EXPECT_EQ(Mount().GetVolumes().at(0).xid, newest);

    // The newest superblock itself stays whole here, but the object map it points to is gone. The
    // mount has to go back to an older checkpoint.
    Zero(cContainerSuperblock(Block(checkpoints[0])).GetObjectMap());
    EXPECT_LT(Mount().GetVolumes().at(0).xid, newest);
}

TEST_F(Apfs, MountsByACheckpointAndSaysWhenTheNewestIsLost)
{
    EXPECT_FALSE(Mount().LacksLastChanges());
    // Without block 0 the superblock has to come from the checkpoints. That counts as backup
    // metadata, yet nothing is lost while the newest is among them.
    Zero(0);
    EXPECT_TRUE(HoldsExactly(Mount(), list));
    EXPECT_TRUE(Mount().UsedBackupMetadata());
    EXPECT_FALSE(Mount().LacksLastChanges());
    // Block 0 is still zero from above, so now an older checkpoint is the best there is.
    Zero(Checkpoints()[0]);
    EXPECT_TRUE(Mount().LacksLastChanges());
}

TEST_F(Apfs, TellsOfAnEntryThatCannotBeRead)
{
    const uint64_t folder = Get(Mount(), u"/Data/long").id & kNumberMask;
    const size_t count = List(Mount(), u"/Data/long").second.size();
    uint64_t key = 0;
    ForEachRecord(eRecord::DirEntry, [&](const sRecord &entry, uint64_t) {
        // Ids of the mounted volume carry more than the number on disk, hence the mask above. A
        // later match replaces an earlier one, so key ends as the offset in the image of the
        // folder's last entry.
        if (NumberOf(KeyOf(entry)) == folder)
            key = static_cast<uint64_t>(entry.key.begin() - io->Span().data());
    });
    // The length follows the eight bytes with the number and the record type. A name of length 0
    // cannot be valid, so just this entry drops out and the listing must say so.
    Set(key + 8, uint32_t{0}); // the length of the name
    const auto [ended, names] = List(Mount(), u"/Data/long");
    EXPECT_EQ(std::pair(ended, names.size()), std::pair(eListing::Damaged, count - 1));
}

TEST_F(Apfs, ListsNoDevicesPipesAndSockets)
{
    const size_t count = List(Mount(), u"/Data").second.size();
    // In octal this is 020644, a character device. It is left out on purpose and not for damage,
    // so the listing still ends as Complete with one name less.
    Set(InodeOf(u"/Data/compressed.txt") + 80, uint16_t{0x21A4}); // the mode
    const auto [ended, names] = List(Mount(), u"/Data");
    EXPECT_EQ(std::pair(ended, names.size()), std::pair(eListing::Complete, count - 1));
}

TEST_F(Apfs, SaysWhatALostLeafCosts)
{
    const uint64_t folder = Get(Mount(), u"/Data/long").id & kNumberMask;
    const uint64_t file = Get(Mount(), u"/Data/pieces-a").id & kNumberMask;
    const cLeafIndex leaves = Leaves();
    // Looks for leaves that begin with exactly these keys, as the search is for equality with
    // firstKey. The first leaf holds entries of the folder, the second extents of the file.
    for (const uint64_t key : {MakeKey(folder, eRecord::DirEntry), MakeKey(file, eRecord::Extent)})
        Zero(*std::ranges::find(leaves, key, &sLeaf::firstKey)->block);

    cVAPFS &files = Mount();
    const auto [ended, names] = List(files, u"/Data/long");
    EXPECT_EQ(ended, eListing::Damaged);
    // The folder spans several leaves, so losing one must not cost the names in the others.
    EXPECT_GT(names.size(), 140u);
    EXPECT_EQ(List(files, u"/Data/docs").first, eListing::Complete);
    // The inode is still there, but the place of the data is unknown. Reading has to fail rather
    // than give zeros.
    EXPECT_FALSE(files.OpenObject(Get(files, u"/Data/pieces-a"))->ReadAll(UINT32_MAX));
}

// As a copy of a failing disk has them.
TEST_F(Apfs, TakesZerosInALeafForNoFilesContent)
{
    size_t unreadable = 0;
    // Starts at 1 because sector 0 has the header of the node. Each round wipes the same sector in
    // all leaves and begins with a new image, so the damage does not add up.
    for (size_t sector = 1; sector < kBlock / kBlockSize; ++sector) {
        io = OpenImage("apfs");
        for (const sLeaf &leaf : Leaves())
            std::ranges::fill(Block(*leaf.block).subspan(sector * kBlockSize, kBlockSize), uint8_t{0});
        for (const std::string &line : ListFileSystem(Mount())) {
            // Looks only at lines for files whose content was read. Such a line must be in the
            // list of the whole image, so a file may go missing or be unreadable, but never show
            // other content.
            const bool isRead = line.find("\tfile\t") != line.npos && line.find("does not") == line.npos;
            EXPECT_TRUE(!isRead || std::ranges::count(list, line) != 0) << sector << " " << line;
            unreadable += line.find("\tbad\t") != line.npos;
        }
    }
    EXPECT_GT(unreadable, 0u); // their names are still there
}

TEST_F(Apfs, SaysThatVolumesOrSnapshotsAreLost)
{
    const auto tree = [this](uint64_t map) { return cObjectMapHead(Block(map)).GetTree(); };
    for (const char *image : {"apfs", "apfs-snapshots"}) {
        io = OpenImage(image);
        EXPECT_EQ(List(Mount(), u"/").first, eListing::Complete);
        const uint64_t last = Mount().GetVolumes().back().position / kBlock;
        const cContainerSuperblock newest(Block(Checkpoints()[0]));
        // Both block numbers are worked out before the loop body replaces io. One is the block of
        // the last volume, the other the root of the tree that leads to the volumes.
        for (const uint64_t lost : {last, tree(newest.GetObjectMap())}) {
            io = OpenImage(image);
            Zero(lost);
            EXPECT_EQ(List(Mount(), u"/").first, eListing::Damaged) << image << lost;
        }
    }
}

TEST_F(Apfs, ReportsAVolumeThatItCannotRead)
{
    EncryptVolume(std::vector<uint8_t>(32, 7));
    cVAPFS &files = Mount();
    EXPECT_EQ(Get(files, u"/Data").attributes, fs_attribute::kLockedVolume);
    // The volume still shows as a folder, but listing it must not end as Complete with no names,
    // which would look like an empty volume.
    EXPECT_EQ(List(files, u"/Data"), std::pair(eListing::Damaged, cNames()));
}

TEST_F(Apfs, ReadsTheSecondHalfOfAFusionDriveOnlyWhenItIsThere)
{
    const std::unique_ptr<cBaseIO> both = MakeFusionDrive(u"/Data/forked");
    cVAPFS &half = Mount();
    EXPECT_FALSE(half.OpenObject(Get(half, u"/Data/forked")));

    // The record spans both halves as one disk, from block 0 to the end.
    sPartRecord whole(*both, 0, static_cast<uint64_t>(both->GetBlockCount()));
    cVAPFS files;
    ASSERT_TRUE(files.Mount(whole));
    EXPECT_TRUE(HoldsExactly(files, list));
}

TEST_F(Apfs, TellsTheFreeSpaceOfEachCheckpoint)
{
    cVAPFS &files = Mount();
    const sFreeSpaceHolder space = files.CreateFreeSpaceInfo(nullptr, {}).value();
    EXPECT_EQ(space.used.GetSize(), 32768u);
    const auto file = files.OpenObject(Get(files, u"/Data/pieces-b"));
    // The bitmap has one bit for each block, so byte offsets are divided by kBlock.
    for (const sExtent &run : file->GetExtents())
        EXPECT_TRUE(space.used.TestBit(static_cast<uint64_t>(run.volumeOffset) / kBlock));
    // Other tests build their own structures in block 30000 and rely on it being free.
    EXPECT_FALSE(space.used.TestBit(30000));

    const std::vector<sMetadataCopy> copies = files.ListMetadataCopies();
    ASSERT_EQ(copies.size(), Checkpoints().size());
    EXPECT_TRUE(copies.back().name.starts_with(u"Gen00"));
    EXPECT_EQ(files.CreateFreeSpaceInfo(nullptr, {copies.back().index})->used.CountSetRun(0),
              space.used.CountSetRun(0));
    // One past the last index names no checkpoint and must not fall back to the current one.
    EXPECT_FALSE(files.CreateFreeSpaceInfo(nullptr, {copies.back().index + 1}));
}

TEST_F(Apfs, FindsTheFreeSpaceOfALargeContainerThroughAddressBlocks)
{
    // Kept by value from the untouched disk, to compare with at the end.
    const sFreeSpaceHolder direct = Mount().CreateFreeSpaceInfo(nullptr, {}).value();
    constexpr uint64_t kAddresses = 30000;
    for (const uint64_t manager : Find(5)) {
        const cByteView bytes(Block(manager));
        // The address must be copied before the manager's own entry is overwritten below, as bytes
        // looks at the same block. Only the manager of the newest checkpoint gives its address to
        // the new block.
        if (cObject(bytes).GetXid() == cObject(Block(Checkpoints()[0])).GetXid())
            Set(kAddresses * kBlock + 40, bytes.U64(bytes.U32(80)));
        // The manager now points to block 30000, which in turn points to what the manager had
        // pointed to. The count at 68 says that there is one such address block.
        Set(manager * kBlock + bytes.U32(80), kAddresses);
        Set(manager * kBlock + 68, uint32_t{1});
    }
    Set(kAddresses * kBlock + 36, uint32_t{1});
    EXPECT_FALSE(Mount().CreateFreeSpaceInfo(nullptr, {})) << "the block does not carry its number";
    Set(kAddresses * kBlock + 8, kAddresses);
    const sFreeSpaceHolder indirect = Mount().CreateFreeSpaceInfo(nullptr, {}).value();
    for (uint64_t block = 0; block < direct.used.GetSize(); ++block)
        ASSERT_EQ(indirect.used.TestBit(block), direct.used.TestBit(block));
}

TEST_F(Apfs, KeepsTheFirstWholeKeysOfTheKeybags)
{
    const auto der = [](int tag, const std::string &content) {
        // 0x81 says that one byte of length follows, so content may have up to 255 bytes. "hmac"
        // under tag 0x81 becomes 81 81 04 and the four letters.
        return std::string{static_cast<char>(tag), '\x81', static_cast<char>(content.size())} + content;
    };
    const auto key = [&](const std::string &wrapped, const std::string &more) {
        const std::string inner = der(0x80, "0") + der(0x81, "sixteen letters.") + der(0x82, {2, 0, 0, 0}) +
                                  der(0x83, wrapped) + more;
        return der(0x30, der(0x80, "0") + der(0x81, "hmac") + der(0x82, "salt") + der(0xA3, inner));
    };
    const sUuid volume = Mount().GetVolumes().at(0).uuid;
    using cEntries = std::vector<std::pair<uint16_t, std::string>>;
    const auto write = [&](uint64_t block, const sUuid &owner, uint32_t type, const cEntries &entries) {
        uint64_t at = block * kBlock + 48;
        for (const auto &[tag, data] : entries) {
            Set(at, volume);
            Set(at + 16, std::array{tag, static_cast<uint16_t>(data.size())});
            std::ranges::copy(data, &io->Span()[at + 24]);
            // Entries start at multiples of 16. Data of 40 bytes takes 24 + 40 = 64, and the 16
            // bytes of place take 40, rounded up to 48.
            at += (24 + data.size() + 15) / 16 * 16;
        }
        Set(block * kBlock + 24, type);
        Set(block * kBlock + 32, std::array<uint16_t, 3>{2, static_cast<uint16_t>(entries.size()), 2000});
        // Comes last, as it encrypts what was written above. The key is the owner's id twice: the
        // container's for the first keybag, the volume's for the second.
        Encrypt(block, block, std::bit_cast<std::array<uint8_t, 32>>(std::array{owner, owner}));
    };
    // 0x7531 is 30001, lowest byte first. The length 16 is given because the text has zeros, at
    // the first of which it would else end.
    const std::string place =
        std::string("\x31\x75\0\0\0\0\0\0\1\0\0\0\0\0\0\0", 16); // block 30001, one block
    // The broken key has 63 bytes and claims them in its header, but only 40 are stored, so it
    // must be passed over. Of the two whole ones the first counts, and the entry with tag 3 leads
    // to the second keybag.
    write(30000, cContainerSuperblock(Block(0)).GetUuid(), 0x6B657973,
          {{2, key("broken", "").substr(0, 40)}, {2, key("first", "")}, {2, key("second", "")}, {3, place}});
    write(30001, volume, 0x72656373, {{3, key("wrapper", der(0x84, {1, 2}) + der(0x85, "pepper"))}});
    Set(Checkpoints()[0] * kBlock + 1296, std::array<uint64_t, 2>{30000, 1});

    cVAPFS &files = Mount();
    const sVolKeyInfo &keys = files.GetEncryptionInfo().at(volume);
    EXPECT_EQ(cByteView(keys.volumeKey.wrappedKey).Text(), "first");
    EXPECT_EQ(cByteView(keys.keyEncryptionKey.wrappedKey).Text(), "wrapper");
    EXPECT_EQ(cByteView(keys.derivationSalt).Text(), "pepper");
    // From the bytes 1 and 2 under tag 0x84, highest first: 1 * 256 + 2.
    EXPECT_EQ(keys.iterations, 258u);
    EXPECT_EQ(Get(files, u"/Data").attributes, fs_attribute::kLockedVolume);
}

TEST_F(Apfs, DecryptsAnyPartOfAFileUpToABadSector)
{
    // Eight bytes, then two keys of 32, so the second key starts at 40. The data below is
    // encrypted with that one.
    std::vector<uint8_t> keys(8 + 2 * 32, 9);
    std::fill_n(keys.begin(), 40, uint8_t{0});
    std::vector<uint8_t> plain(3 * kBlock); // the middle is a hole
    for (size_t i = 0; i < kBlock; ++i)
        plain[i] = plain[2 * kBlock + i] = Block(30000)[i] = Block(30001)[i] = static_cast<uint8_t>(i / 7);
    Encrypt(30000, 30000, cByteView(keys).Sub(40));
    Encrypt(30001, 77, cByteView(keys).Sub(40));
    // Four numbers for each run: offset in the file, place on the disk, length, and the place that
    // decryption counts from. The last run lies in block 30001 but is encrypted as block 77, so
    // using the disk's place would give garbage. UINT64_MAX marks the hole.
    const auto runs = std::bit_cast<std::array<uint8_t, 96>>(
        std::array<uint64_t, 12>{0, 30000 * kBlock, kBlock, 30000 * kBlock, kBlock, UINT64_MAX, kBlock, 0,
                                 2 * kBlock, 30001 * kBlock, kBlock, 77 * kBlock});
    const auto disk = std::make_shared<cFailingIO>(io->Clone());
    // Key 2, counted from 0, would end at byte 8 + 3 * 32 = 104, but there are only 72.
    EXPECT_FALSE(OpenEncryptedFile(disk, {}, runs, plain.size(), keys, 2));

    const auto file = OpenEncryptedFile(disk, {}, runs, plain.size() - 10, keys, 1)->Clone();
    std::vector<uint8_t> read(plain.size());
    // Starts inside a sector and asks for more than is left: the file ends 10 bytes early, so
    // 12288 - 10 - 333 = 11945 bytes come back.
    read.resize(file->ReadAt(333, read));
    EXPECT_EQ(read, std::vector(plain.begin() + 333, plain.end() - 10));
    // The third sector of the last block. Two blocks and the two sectors before it can be read,
    // 8192 + 1024 bytes.
    disk->Fails().badBlocks = {30001 * 8 + 2};
    EXPECT_EQ(OpenEncryptedFile(disk, {}, runs, plain.size(), keys, 1)->ReadAt(0, read), 2 * kBlock + 1024);
}

TEST(ApfsRecords, KeepTheObjectsOfASystemVolumeApart)
{
    EXPECT_EQ(NormaliseObjectId(0x3000000000000010), 0x10u);
    // The low 48 bits are kept in both examples. Cutting to 32 bits would turn this id into the
    // 0x10 above.
    EXPECT_EQ(NormaliseObjectId(0x3FFFFFFF00000010), 0xFFFF00000010u);
}

TEST(ApfsRecords, ReadANameWithoutAHash)
{
    // Eight bytes of key, then a length of two bytes that counts the closing zero: 4 for "abc".
    // With a hash the length field has four bytes.
    const std::string key("12345678\4\0abc\0", 14);
    EXPECT_EQ(sDirEntry::From({key, key})->name, "abc");
}

TEST(ThreadsOfApfs, ListAndReadClonesSideBySide)
{
    cApfsDisk disk;
    cVAPFS &files = disk.Mount();
    const auto read = [](const std::unique_ptr<cVFS> &clone) {
        EXPECT_TRUE(HoldsExactly(*clone, ListOfImage("apfs")));
    };
    // Each thread owns its clone, and the second clone is made while the first may already be
    // reading. The threads are declared last, so they are joined before the disk goes away.
    const std::jthread one(read, files.Clone());
    const std::jthread other(read, files.Clone());
}

} // namespace
} // namespace tessaro
