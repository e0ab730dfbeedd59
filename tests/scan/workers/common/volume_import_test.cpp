/*
 * Checks how ImportVolume carries the tree of a mounted volume over into a virtual file system.
 * The fixture opens an image or sets up a fake volume and mounts it, and Import builds a fresh
 * result from that. The tests then compare the result with a listing, an allocation table or the
 * entries they added. The fixture is also the progress target, so a test can stop an import after
 * a given number of reports.
 */
#include "scan/workers/common/volume_import.h"

#include "fs/detection/detect_manager.h"
#include "fs/ntfs/ntfs_obj.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/empty_folders.h"
#include "support/fs/fake_vfs.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

class VolumeImport : public testing::Test, public cProgressNotifyTarget {
protected:
    bool ReportPercent(double percent) override
    {
        // The report that stops the import is recorded too: with stopsAfter at 100, the hundredth
        // call makes the size 100 and returns false.
        percents.push_back(percent);
        return percents.size() < stopsAfter;
    }

    void Mount(const std::string &image)
    {
        disk = OpenImage(image);
        source.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        mounted = cVFSDetectManager().Detect(*source);
    }
    cFakeVFS &MountFake()
    {
        disk = cMemoryIO::MakeSparse(1 << 20);
        source.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        mounted = std::make_unique<cFakeVFS>();
        mounted->Mount(*source);
        return static_cast<cFakeVFS &>(*mounted);
    }
    std::optional<sFreeSpaceHolder> Import(const sImportRules &rules = {})
    {
        // A second import starts from nothing, as the old result is replaced. The tree is linked
        // only after ImportVolume has returned, also when it was stopped and gave no space.
        result.emplace(mounted->GetTypeCode(), 1);
        result->Mount(*source);
        auto space = ImportVolume(*mounted, result->GetStore(), *this, rules);
        result->GetStore().LinkObjectsIntoTree(nullptr);
        LinkLiveFolders(result->GetStore());
        return space;
    }

    // Members are destroyed from the last to the first, so the result and the mounted volume go
    // before the record and the disk they were mounted from.
    std::unique_ptr<cMemoryIO> disk;
    std::optional<sPartRecord> source;
    std::unique_ptr<cVFS> mounted;
    std::optional<cVirtualRFS> result;
    std::vector<double> percents;
    size_t stopsAfter = SIZE_MAX;
};

TEST_F(VolumeImport, ShowsWhatBrowsingShows)
{
    // One rule serves all the images. The cast would throw std::bad_cast for an object that is no
    // cNTFSObj, so the import must not ask it about those of FAT and exFAT.
    const auto compression = [](const cObjectHandle &data) {
        return sVRFSTransform{eVRFSTransform::NtfsCompressed,
                              dynamic_cast<const cNTFSObj &>(data).GetUnitSize()};
    };
    const auto isEncrypted = [](std::string_view path) { return path.find("encrypted") != path.npos; };
    for (const char *image : {"fat12", "fat32", "exfat", "ntfs", "ntfs-hard"}) {
        Mount(image);
        ASSERT_TRUE(Import({.transformOf = compression})) << image;
        EXPECT_TRUE(HoldsExactly(*result, ListOfImage(image), {.ignores = isEncrypted})) << image;
    }
}

TEST_F(VolumeImport, MarksTheUnitsThatTheAllocationTableHasInUse)
{
    Mount("fat32");
    cOccupiedSpace occupied(source->GetBlockCount());
    const sFreeSpaceHolder space = Import({.occupied = &occupied}).value();
    const sFreeSpaceHolder table = mounted->CreateFreeSpaceInfo(nullptr, {}).value();
    ASSERT_EQ(space.firstSector, table.firstSector);
    for (uint64_t unit = 0; unit < table.used.GetSize(); ++unit) {
        ASSERT_EQ(space.used.TestBit(unit), table.used.TestBit(unit)) << unit;
    }

    cExtentMap root;
    root.AppendRun(static_cast<int64_t>(space.firstSector * kBlockSize), kBlockSize);
    EXPECT_TRUE(occupied.HasAnyOf(root));
    // Unit 0 begins at firstSector, the block found occupied above. It stays clear here because a
    // folder is what holds it.
    EXPECT_FALSE(Import({.marksFolders = false})->used.TestBit(0));
}

TEST_F(VolumeImport, KeepsWhatCannotBeReadAndHandsOverWhatIsDeleted)
{
    cFakeVFS &files = MountFake();
    files.Add(u"a/cut", "12345").readableBytes = 2;
    files.Add(u"a/bad").object.kind = eFsObject::Bad;
    files.Add(u"a/deleted").object.kind = eFsObject::Deleted;
    files.Entry(files.Add(u"a/good", "678").object.parentId).ends = eListing::Damaged;

    files.Add(u"a/with a stream").streams = {{u"too large", std::string((1 << 20) + 1, 'x')}};

    std::vector<std::u16string> handedOver;
    ASSERT_TRUE(Import({.onObject = [&](const sImportedObject &imported) {
        // An object without an id was handed over and not stored. Its folder must be in the store
        // by then, as the name is looked up while the import still runs.
        if (imported.id == kNoObject)
            handedOver.push_back(result->GetObjectById(imported.folder)->name + u"/" + imported.object.name);
    }}));
    EXPECT_EQ(handedOver, std::vector<std::u16string>{u"a/deleted"});
    const auto find = [this](std::u16string_view path) { return result->FindObjectByPath(path, 1).value(); };
    const auto goOn = [](const cFSObject &) { return true; };
    EXPECT_EQ(result->EnumerateFolder(find(u"a"), goOn), eListing::Damaged);
    EXPECT_EQ(result->EnumerateFolder(*result->GetObjectById(1), goOn), eListing::Complete);
    EXPECT_EQ(find(u"a/cut").size, 5u);
    EXPECT_FALSE(result->OpenObject(find(u"a/cut")));
    EXPECT_FALSE(result->OpenObject(find(u"a/bad")));
    EXPECT_TRUE(result->OpenObject(find(u"a/good"))->ReadAll(3));
    const cFSObject holder = find(u"a/with a stream");
    EXPECT_EQ(result->GetStreams(holder).at(0).size, (1u << 20) + 1);
    EXPECT_FALSE(result->OpenStream(holder, u"too large"));
}

TEST_F(VolumeImport, ReportsOpenEndedProgressUntilItIsStopped)
{
    Mount("fat16");
    stopsAfter = 100;
    EXPECT_FALSE(Import({.objectsAtHalf = 10}));
    ASSERT_EQ(percents.size(), 100u);
    // Index 9 is the tenth report, which stands at half when objectsAtHalf is 10. The hundredth is
    // still short of 100.
    EXPECT_NEAR(percents[9], 50, 0.01);
    EXPECT_NEAR(percents[99], 99.4, 0.05);
}

} // namespace
} // namespace tessaro
