/*
 * Tests which file systems a partition record accepts and what is diagnosed from them. A fake file
 * system is mounted on a record and then handed over to it. The diagnosis is kept on the record as
 * an extension and given again when asked for later, so a record must be new, or rid of its old
 * diagnosis, before another state can show.
 */
#include "fs/core/partition/alt_file_systems.h"
#include "fs/core/partition/diagnostics.h"

#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

class FileSystemsOfAPartition : public testing::Test {
protected:
    std::unique_ptr<cFakeVFS> MakeMounted(eFsType type = eFsType::Ntfs)
    {
        auto files = std::make_unique<cFakeVFS>();
        files->type = type;
        files->Mount(record);
        return files;
    }

    cMemoryIO disk{std::vector<uint8_t>(1000 * 512)};
    sPartRecord record{disk, 0, 1000};
};

TEST_F(FileSystemsOfAPartition, AreOneMountedAndOneOfEachOtherType)
{
    EXPECT_FALSE(AttachFileSystemToItem(record, std::make_unique<cFakeVFS>()));
    auto first = MakeMounted();
    const cVFS *const mounted = first.get();
    EXPECT_TRUE(AttachFileSystemToItem(record, std::move(first)));
    EXPECT_FALSE(AttachFileSystemToItem(record, MakeMounted()));
    EXPECT_TRUE(AttachFileSystemToItem(record, MakeMounted(eFsType::Fat32)));
    auto second = MakeMounted(eFsType::Fat32);
    const cVFS *const other = second.get();
    // A second Ntfs was refused because the mounted one has that type, but a second Fat32 replaces
    // the Fat32 kept beside it, so the list stays at one.
    EXPECT_TRUE(AttachFileSystemToItem(record, std::move(second)));

    auto *others = record.Find<cAltFileSystems>();
    EXPECT_EQ(others->GetFileSystems().size(), 1u);
    EXPECT_EQ(FindItemFileSystem(record), mounted);
    others->Select(eFsType::Fat32);
    EXPECT_EQ(FindItemFileSystem(record), other);
    // No file system of this type is kept, so the mounted one is found again.
    others->Select(eFsType::Ext);
    EXPECT_EQ(FindItemFileSystem(record), mounted);
}

TEST_F(FileSystemsOfAPartition, AreDiagnosedByTheirRoot)
{
    struct sCase {
        const char *name;
        void (*change)(cFakeVFS &files);
        eFsState state;
    };
    // A damaged listing that still gave an entry means a damaged root, one that gave none means no
    // root. A single folder that is not locked is enough for Intact.
    const sCase kCases[] = {
        {"healthy", [](cFakeVFS &files) { files.Add(u"a"); }, eFsState::Intact},
        {"backup", [](cFakeVFS &files) { files.Add(u"a"), files.usedBackup = true; }, eFsState::UsedBackup},
        {"empty", [](cFakeVFS &) {}, eFsState::EmptyRoot},
        {"locked",
         [](cFakeVFS &files) {
             files.type = eFsType::Apfs;
             files.Add(u"Data/").object.attributes = fs_attribute::kLockedVolume;
         },
         eFsState::Locked},
        {"locked in part",
         [](cFakeVFS &files) {
             files.type = eFsType::Apfs;
             files.Add(u"Data/").object.attributes = fs_attribute::kLockedVolume;
             files.Add(u"Public/");
         },
         eFsState::Intact},
        {"cut off",
         [](cFakeVFS &files) {
             files.Add(u"a");
             files.Entry(files.kRootId).ends = eListing::Damaged;
         },
         eFsState::DamagedRoot},
        {"unreadable", [](cFakeVFS &files) { files.Entry(files.kRootId).ends = eListing::Damaged; },
         eFsState::NoRoot},
        {"no folder", [](cFakeVFS &files) { files.Entry(files.kRootId).object.kind = eFsObject::Bad; },
         eFsState::NoRoot},
    };
    for (const sCase &one : kCases) {
        sPartRecord partition(disk, 0, 1000);
        auto files = std::make_unique<cFakeVFS>();
        files->Mount(partition);
        one.change(*files);
        partition.SetExtension(std::move(files));
        EXPECT_EQ(GetFsDiagnosticsInfo(partition).state, one.state) << one.name;
        // The result is the very object kept on the record, not a copy.
        EXPECT_EQ(&GetFsDiagnosticsInfo(partition), partition.Find<cFsDiagnosticsInfo>());
    }
}

TEST_F(FileSystemsOfAPartition, AreLongerThanItWhenItIsTruncated)
{
    // The partition has 1000 blocks: 1003 still pass as fitting, 1004 do not.
    for (const auto &[units, isTruncated] : {std::pair{1003, false}, {1004, true}, {2, false}}) {
        // Without this, later rounds would get the answer of the first.
        record.RemoveExtension(eExtension::FsDiagnostics);
        auto files = MakeMounted();
        files->blockCount = static_cast<uint64_t>(units);
        record.SetExtension(std::move(files));
        EXPECT_EQ(GetFsDiagnosticsInfo(record).isTruncated, isTruncated) << units;
    }
}

TEST_F(FileSystemsOfAPartition, TellADriveOfTheCloud)
{
    auto files = MakeMounted();
    files->Add(u"restsdk-data/data/dbBackup/index.db");
    record.SetExtension(std::move(files));
    // Called for its side effect: the diagnosis attaches the indicator when it finds the path.
    GetFsDiagnosticsInfo(record);
    EXPECT_TRUE(record.Find<cMyCloudIndicator>());
}

TEST_F(FileSystemsOfAPartition, AreNamedByTheirSignWhenTheyDoNotMount)
{
    EXPECT_EQ(GetFsDiagnosticsInfo(record).state, eFsState::NotFound);

    const std::string_view name = "NTFS    ";
    std::copy(name.begin(), name.end(), disk.Bytes().begin() + 3);
    // The second byte of a little-endian number that starts at 40, so it counts 0x10 * 256, more
    // than the 1000 sectors of the disk.
    disk.Bytes()[41] = 0x10; // 4096 sectors
    // The record of the fixture already keeps its NotFound, so a new one is needed. The root of
    // this tree has nothing below it and is thus the leaf.
    cPartTree tree;
    CreatePartTreeRoot(tree, disk);
    AttachLeafDiagnostics(tree);
    const auto *info = tree.GetItems().front()->record.Find<cFsDiagnosticsInfo>();
    ASSERT_TRUE(info);
    EXPECT_EQ(info->state, eFsState::Unreadable);
    EXPECT_EQ(info->signType, eFsType::Ntfs);
    EXPECT_TRUE(info->isTruncated);
}

} // namespace
} // namespace tessaro
