/*
 * Checks in which order cVFSDetectManager asks its readers and what it makes of their answers. The
 * readers come from a small table of fakes, most of which look at the first byte of a partition,
 * so a test chooses the file system by writing one letter to a disk in memory. Detect is given a
 * record with known bounds, while DetectAtSignature has to work out a partition from a block found
 * somewhere on the disk. The fixture is also the event sink, which shows how a volume was found.
 */
#include "fs/detection/detect_manager.h"

#include "base/guards/exception.h"
#include "fs/core/events.h"
#include "storage/parsers/encrypted/luks.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessaro {
namespace {

// File systems that are there when the partition's first byte says so.
template <eFsType Type> std::unique_ptr<cVFS> Make()
{
    auto files = std::make_unique<cFakeVFS>();
    files->type = Type;
    return files;
}

// The offset is relative to the volume, so the letter belongs at the partition's first block. A
// failed read counts as no sign.
template <char Sign> bool HasSign(cBaseIO &volume, const sPartRecord &)
{
    uint8_t first = 0;
    return volume.ReadBytesExact(&first, 0, 1) && first == Sign;
}

bool AlwaysThere(cBaseIO &, const sPartRecord &) { return true; }

std::unique_ptr<cVFS> MakeBroken()
{
    struct cBroken : cFakeVFS {
        bool MountVolume() override { return false; }
    };
    return std::make_unique<cBroken>();
}

std::unique_ptr<cVFS> MakeThrowing() { throw cException("a fault of the reader"); }

// For 'n' the first pass meets a reader that does not mount and one that throws, and must go on to
// Ntfs, which stands before Fat. For 'b' the further pass gives Btrfs, although the backup entry
// for Ntfs is the first of the table.
constexpr sFsReader kReaders[] = {
    {ePass::Backup, eFsType::Ntfs, HasSign<'b'>, Make<eFsType::Ntfs>},
    {ePass::First, eFsType::Ext, AlwaysThere, MakeBroken},
    {ePass::First, eFsType::Udf, AlwaysThere, MakeThrowing},
    {ePass::First, eFsType::Ntfs, HasSign<'n'>, Make<eFsType::Ntfs>},
    {ePass::First, eFsType::Fat, HasSign<'n'>, Make<eFsType::Fat>},
    {ePass::Further, eFsType::Btrfs, HasSign<'b'>, Make<eFsType::Btrfs>},
    {ePass::Further, eFsType::Zfs, HasSign<'z'>, Make<eFsType::Zfs>},
    {ePass::Backup, eFsType::HfsPlus, HasSign<'h'>, Make<eFsType::HfsPlus>},
};

class Detection : public testing::Test, public cEventSink {
protected:
    // The sink is a bare pointer to this fixture, so the destructor has to take it back before the
    // fixture is gone.
    Detection() { InstallEventSink(this); }
    ~Detection() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        if (event.category == eEventCategory::FileSystems)
            events.push_back(event.code);
    }

    cMemoryIO disk{std::vector<uint8_t>(4096 * 512)};
    const cVFSDetectManager manager{kReaders};
    std::vector<int> events;
};

TEST_F(Detection, AsksTheReadersInOrderAndInPasses)
{
    for (const auto &[sign, type] :
         {std::pair{'n', eFsType::Ntfs}, {'b', eFsType::Btrfs}, {'h', eFsType::HfsPlus}}) {
        disk.Bytes()[2 * 512] = static_cast<uint8_t>(sign);
        sPartRecord record(disk, 2, 100);
        const std::unique_ptr<cVFS> found = manager.Detect(record);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->GetTypeCode(), type);
    }
    // The events of all three rounds are gathered here, so this one must come from 'h', the sign
    // that just the backup pass knows.
    EXPECT_EQ(events, (std::vector<int>{sFileSystemEvent::kDetectedByBackup}));

    // Block 1 is all zeros and bears no sign; the record after it was given no disk at all.
    sPartRecord nothing(disk, 1, 100);
    EXPECT_FALSE(manager.Detect(nothing));
    sPartRecord unset;
    EXPECT_FALSE(manager.Detect(unset));
}

TEST_F(Detection, TakesNoBackupOnAnEncryptedVolumeForItsFileSystem)
{
    disk.Bytes()[0] = 'h';
    sPartRecord record(disk, 0, 100);
    EXPECT_TRUE(manager.Detect(record));
    // The same record that was found by its backup a moment ago is refused once it is marked as
    // encrypted.
    record.SetExtension(std::make_unique<cLUKS2PartInfo>());
    EXPECT_FALSE(manager.Detect(record));
}

TEST_F(Detection, MakesAPartitionOfASignature)
{
    cVFSDetectManager detector(kReaders);
    cPartTree tree;
    ASSERT_TRUE(CreatePartTreeRoot(tree, disk));
    disk.Bytes()[2048 * 512] = 'n';
    std::vector<uint8_t> block(1536);
    const std::string_view name = "NTFS    ";
    std::copy(name.begin(), name.end(), block.begin() + 3);

    uint32_t flags = 0;
    // Block 5000 lies past the 4096 blocks of the disk. Block 1000 is inside, but no reader finds
    // its sign there, so the name in the block is not enough. Neither attempt may leave an item in
    // the tree.
    EXPECT_FALSE(detector.DetectAtSignature(tree, 5000, block, flags));
    EXPECT_FALSE(detector.DetectAtSignature(tree, 1000, block, flags));
    EXPECT_TRUE(tree.GetItems().front()->GetChildren().empty());

    const cPartTreeItem *item = detector.DetectAtSignature(tree, 2048, block, flags);
    ASSERT_TRUE(item);
    EXPECT_EQ(item->record.GetFirstBlock(), 2048u);
    // The partition gets 100 blocks, not the 2048 that remain to the end of the disk.
    EXPECT_EQ(item->record.GetBlockCount(), 100u);
    EXPECT_EQ(FindItemWithIdentity(tree, item->record.Find<cVFS>()->GetIdentity()), item);

    // It is known now.
    EXPECT_FALSE(detector.DetectAtSignature(tree, 2048, block, flags));
    EXPECT_EQ(tree.GetItems().front()->GetChildren().size(), 1u);
    EXPECT_EQ(flags, 0u);
}

TEST_F(Detection, SaysOfASignatureThatItIsOfZfs)
{
    cVFSDetectManager detector(kReaders);
    cPartTree tree;
    ASSERT_TRUE(CreatePartTreeRoot(tree, disk));
    disk.Bytes()[1024 * 512] = 'z';
    std::vector<uint8_t> uberblock(1536);
    // The magic number 0x00BAB10C in little-endian order; its fourth byte is already zero.
    std::memcpy(uberblock.data(), "\x0C\xB1\xBA", 3);
    uint32_t flags = 1;
    const auto isOther = [](eFsType type) { return type != eFsType::Zfs; };
    EXPECT_FALSE(detector.DetectAtSignature(tree, 1024 + 256, uberblock, flags, isOther));
    // A filter that rejects Zfs leaves the flags as they were.
    EXPECT_EQ(flags, 1u);
    const cPartTreeItem *item = detector.DetectAtSignature(tree, 1024 + 256, uberblock, flags);
    ASSERT_TRUE(item);
    // The uberblock was met 256 blocks, or 128 KiB, into the volume, so the partition starts
    // before the signature. The new flag is added to the bit that the caller had set.
    EXPECT_EQ(item->record.GetFirstBlock(), 1024u);
    EXPECT_EQ(flags, 1u | cVFSDetectManager::kFoundZfs);
}

TEST_F(Detection, ListsWhatCanBeFound)
{
    using enum eFsType;
    // Ntfs is listed once in spite of its two entries, and the types of the further pass are left
    // out.
    EXPECT_EQ(manager.ListSupportedTypes(), (std::vector<eFsType>{Ntfs, Fat, Ext, HfsPlus, Udf}));
    EXPECT_EQ(cVFSDetectManager().ListSupportedTypes().size(), 17u);
    EXPECT_TRUE(cVFSDetectManager().IsTypeSupported(Nss));
    EXPECT_FALSE(cVFSDetectManager().IsTypeSupported(Hfs));
}

} // namespace
} // namespace tessaro
