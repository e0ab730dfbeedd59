/*
 * Tests the VMFS reader on a VMFS 5 and a VMFS 6 image, with most tests run once for each through
 * the fixture. A test compares the mounted volume with its known content, or overwrites a few
 * bytes at a computed position and checks what still opens. Positions are bytes from the start of
 * the image, and IsVmfs6 picks between the two layouts.
 */
#include "fs/vmfs/vvmfs.h"

#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint64_t kMegabyte = 1 << 20;
// The volume begins 17 MiB into the image, at sector 34816, so the fixed places below are counted
// from here.
constexpr uint64_t kStart = 17 * kMegabyte;
constexpr uint32_t kTime = 1'600'000'000;

class Vmfs : public testing::TestWithParam<const char *> {
protected:
    bool IsVmfs6() const { return std::string_view(GetParam()) == "vmfs6"; }

    cImageVolume store{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Versions, Vmfs, testing::Values("vmfs5", "vmfs6"));

// The list also has the files that must not open.
TEST_P(Vmfs, ReadsFilesOfEveryAddressingMode)
{
    const std::unique_ptr<cVFS> clone = store->Clone();
    const auto isSystemFile = [](std::string_view path) { return path.ends_with(".sf"); };
    EXPECT_TRUE(HoldsExactly(*clone, ListOfImage(GetParam()), {.ignores = isSystemFile}));
}

TEST_P(Vmfs, MountsWithAndWithoutTheVolumeManagerInFront)
{
    EXPECT_EQ(store->GetTypeCode(), IsVmfs6() ? eFsType::Vmfs6 : eFsType::Vmfs);
    EXPECT_EQ(store.GetLabel(), u"Lager ä");
    EXPECT_EQ(store->GetCreationTime(), kTime);
    EXPECT_EQ(store->GetSectorCount(), store.record.GetBlockCount());
    const std::optional<std::string> data = store.Read(u"vm/direct.vmdk");
    const std::vector<uint8_t> identity = store->GetIdentity();

    // Drops the 17 MiB in front, so the same volume has to mount from its first sector. The data
    // and identity to compare with must be read before this.
    store.record.SetRange(kStart / 512, store.record.GetBlockCount() - kStart / 512);
    ASSERT_TRUE(store.Mount());
    EXPECT_EQ(store->GetDataStartSector(), 0u);
    EXPECT_TRUE(store.Read(u"vm/direct.vmdk") == data);
    EXPECT_NE(store->GetIdentity(), identity);
}

TEST_P(Vmfs, FindsObjectsByTheirIds)
{
    // Asked for as "VM", the folder comes back as the stored "vm". An object found by id alone is
    // named after its number: 0x400004 is 4194308.
    const cFSObject log = store.Find(u"VM/deep/Größe.log");
    EXPECT_EQ(std::tuple(log.created, log.accessed, log.attributes), std::tuple(kTime + 1, kTime + 2, 6u));
    EXPECT_EQ(store->GetObjectPath(log), u"/vm/deep/Größe.log");
    EXPECT_EQ(store->GetObjectById(0x400004)->name, u"file4194308");
    EXPECT_EQ(store.Bytes().U32(store.RecordOf(u"vm/deep/Größe.log") + (IsVmfs6() ? 0x1000 : 0x200)), log.id);
}

TEST_P(Vmfs, RefusesImpossibleGeometries)
{
    const uint64_t superblock = kStart + 2 * kMegabyte;
    const uint64_t descriptorFile = kStart + (IsVmfs6() ? 7 : 4) * kMegabyte;
    const uint64_t addressing = store.RecordOf(u".fdc.sf") + (IsVmfs6() ? 0x1044 : 0x244);
    const std::pair<uint64_t, uint64_t> kFatal[] = {{superblock + 0xA1, 0}, {superblock + 0xA1, 4096},
                                                    {descriptorFile, 0},    {addressing, 2},
                                                    {addressing, 3},        {store.RecordOf(u".sbc.sf"), 0}};
    for (const auto &[at, value] : kFatal) {
        // A fresh image for each change, so that every refusal has a single cause.
        cImageVolume damaged(GetParam());
        damaged.Put(at, value, 4);
        EXPECT_FALSE(damaged.Mount()) << at << " " << value;
    }

    store.Put(kStart + 8 * kMegabyte + 12, 0, 4);
    store.Put(kStart + 9 * kMegabyte + 12, 0, 4);
    EXPECT_FALSE(store.Read(u"vm/pointers.vmdk")) << "pointer blocks of no size";
    EXPECT_FALSE(store.Read(u"vm/deep/Größe.log")) << "sub-blocks of no size";
    EXPECT_TRUE(store.Read(u"vm/direct.vmdk"));
}

TEST_P(Vmfs, ListsNoFolderThatBelongsToAnother)
{
    // With a 4 in these bytes the folder's data no longer speaks for vm, so the listing must not
    // pass as complete.
    const auto folder = static_cast<uint64_t>(store->OpenObject(store.Find(u"vm"))->MapToDevice(0));
    store.Put(folder + (IsVmfs6() ? 952 : 0) + 4, 4, 4);
    EXPECT_EQ(store.List(u"vm"), eListing::Damaged);
}

TEST(VmfsFreeSpace, ComesFromTheBitmapOfVmfs5Only)
{
    EXPECT_FALSE(cImageVolume("vmfs6")->CreateFreeSpaceInfo(nullptr, {}));

    cImageVolume store("vmfs5");
    const sFreeSpaceHolder space = store->CreateFreeSpaceInfo(nullptr, {}).value();
    EXPECT_EQ(std::tuple(space.firstSector, space.sectorsPerUnit), std::tuple(kStart / 512, 2048u));
    // Units of 1 MiB: 0 to 34 are used, 35 is free, 36 to 39 are used and 40 to 47 are free.
    EXPECT_EQ(std::tuple(space.used.CountSetRun(0), space.used.CountSetRun(36), space.used.CountClearRun(40)),
              std::tuple(35u, 4u, 8u));

    struct : cProgressNotifyTarget {
        // Returning false asks the scan to stop, which must give no result instead of a partial
        // bitmap.
        bool ReportPercent(double) override { return false; }
    } impatient;
    EXPECT_FALSE(store->CreateFreeSpaceInfo(&impatient, {}));

    store.Put(store.RecordOf(u".fbb.sf") + 0x214, 65536 + 1024, 8);
    EXPECT_FALSE(store->CreateFreeSpaceInfo(nullptr, {})) << "its second entry is missing";
    const sFreeSpaceOptions tolerant{.isTolerant = true, .unreadableIsUsed = true};
    // The run of 48 takes in units 35 and 40 to 47, which were free above: what can't be read
    // counts as used.
    EXPECT_EQ(store->CreateFreeSpaceInfo(nullptr, tolerant)->used.CountSetRun(0), 48u);
    store.Put(kStart + 10 * kMegabyte + 65536 + 0x200, 1, 4);
    EXPECT_FALSE(store->CreateFreeSpaceInfo(nullptr, tolerant)) << "its first entry has a wrong number";
}

} // namespace
} // namespace tessaro
