/*
 * Puts records of files, folders, links and streams into a store and checks how the file system
 * above that store lists, finds, opens and reads them. Tests fill store_ through the Put methods,
 * call LinkObjectsIntoTree where they need folder contents or paths, and then ask fs_ by object
 * id. The places of runs are byte offsets in the scanned range, whose first sector is block 100 of
 * a disk that can tell its blocks apart, so the bytes read show where they came from. Transformers
 * come from a map of the file system or from a common one that outlives a single test.
 */
#include "scan/store/virtual_rfs.h"

#include "fs/core/walk.h"
#include "io/streams/mem_io_target.h"
#include "scan/store/scan_state.h"
#include "support/failing_io.h"
#include "support/memory_io.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using namespace vrfs_flag;

constexpr uint64_t kRoot = 5;
constexpr uint64_t kFirstSector = 100; // of the scanned range
constexpr uint32_t kTime = 1'600'000'000;

cExtentMap At(int64_t place, uint64_t length)
{
    cExtentMap runs;
    runs.AppendRun(place, length);
    return runs;
}

// Files on a disk whose blocks hold their numbers.
class VirtualRFS : public testing::Test {
protected:
    // EXPECT is used because the ASSERT macros return from the function and cannot stand in a
    // constructor. Records are put into the store after this, so mounting needs no objects yet.
    VirtualRFS() { EXPECT_TRUE(fs_.Mount(source_)); }

    // An unknown id fails the test but still gives an empty object, so the caller goes on without
    // touching an empty optional.
    cFSObject Object(uint64_t id)
    {
        const std::optional<cFSObject> object = fs_.GetObjectById(id);
        EXPECT_TRUE(object) << id;
        return object.value_or(cFSObject());
    }
    std::vector<std::u16string> List(uint64_t folder)
    {
        // Names keep the order of enumeration and begin with "." and "..", so an expected list is
        // two entries longer than the folder has children.
        std::vector<std::u16string> names;
        fs_.EnumerateFolder(Object(folder), [&](const cFSObject &object) {
            names.push_back(object.name);
            return true;
        });
        return names;
    }
    std::string Read(uint64_t id)
    {
        const auto handle = fs_.OpenObject(Object(id));
        // Both a refused open and a failed read end in "none", while an empty file gives "".
        // Comparisons of sizes must therefore count a failure as 4 characters.
        const auto data = handle ? handle->ReadAll(1 << 20) : std::nullopt;
        return data ? std::string(data->begin(), data->end()) : "none";
    }

    // The order of these members matters: source_ is built from disk_, and store_ is bound to a
    // part of fs_. The range takes blocks 100 to 899 of the disk, so its last sector is number
    // 799.
    cFailingIO disk_{1000};
    sPartRecord source_{disk_, kFirstSector, 800};
    cVirtualRFS fs_{eFsType::Ntfs, kRoot};
    cVFSRSharedMemoryStorageV4 &store_ = fs_.GetStore();
};

TEST_F(VirtualRFS, LeavesOutHiddenAndSystemObjectsWhenAsked)
{
    store_.PutFile(10, {kRoot, u"hidden"}, At(0, 10))->flags |= kHidden;
    store_.PutFile(11, {kRoot, u"system"}, At(0, 10))->flags |= kSystem;
    store_.LinkObjectsIntoTree(nullptr);
    fs_.showsHidden = false;
    EXPECT_EQ(List(kRoot), (std::vector<std::u16string>{u".", u"..", u"system"}));
    // Hidden objects were off and system ones on, so the swap turns both around. The tree is not
    // linked again, which shows that the two switches act when a folder is listed.
    std::swap(fs_.showsHidden, fs_.showsSystem);
    EXPECT_EQ(List(kRoot), (std::vector<std::u16string>{u".", u"..", u"hidden"}));
}

TEST_F(VirtualRFS, KeptTimesAreShownAsTheyWereStored)
{
    // The zone must differ from UTC, or a shifted time would look like a kept one. Kolkata is
    // 19800 seconds ahead, so the object shows 1599980200, which is 1600000000 again in local
    // time.
    const cInTimeZone zone(kKolkata);
    store_.PutFile(10, {kRoot, u"photo", kTime}, At(0, 10));
    fs_.keepsTimes = true;
    // The clone has to take keepsTimes along. The creation time was not given and must stay
    // kNoTime instead of being shifted by the zone.
    const cFSObject photo = fs_.Clone()->GetObjectById(10).value();
    EXPECT_EQ(UnixTimeUtcToLocal(photo.modified), kTime);
    EXPECT_EQ(photo.created, kNoTime);
}

TEST_F(VirtualRFS, ALinkWithoutATargetIsALink)
{
    // The kind comes from the way the object was put, so an empty target does not turn the link
    // into a file.
    store_.PutSymbolicLink(10, {kRoot, u"junction"}, "", eFsTarget::Folder);
    EXPECT_EQ(Object(10).kind, eFsObject::Link);
}

// Every file reads as one letter, begins at its parameter, and is damaged.
class cLetterTransformer : public cVTransformer {
public:
    explicit cLetterTransformer(uint8_t letter) : letter_(letter) {}
    std::unique_ptr<cObjectHandle> Open(const sVRFSStoredData &stored) const override
    {
        return std::make_unique<cStoredObjectHandle>(std::vector<uint8_t>(stored.size, letter_));
    }
    int64_t GetDataStart(const sVRFSStoredData &stored) const override
    {
        return static_cast<int64_t>(stored.parameter);
    }
    bool CheckData(const sVRFSStoredData &) const override { return false; }

private:
    const uint8_t letter_;
};

TEST_F(VirtualRFS, ReadsThroughRegisteredTransformers)
{
    constexpr eVRFSTransform kLow{7};
    constexpr eVRFSTransform kHigh{200};
    store_.PutFile(10, {kRoot}, At(512, 3), {kLow, 77});
    store_.PutFile(11, {kRoot}, At(512, 3), {kHigh, 77});
    // With no transformer for number 7 the file does not open, yet CheckObject does not call it
    // damaged, since there is nothing that could judge the data.
    EXPECT_EQ(Read(10), "none");
    EXPECT_TRUE(fs_.CheckObject(10));

    GetCommonTransformers()[kLow] = GetCommonTransformers()[kHigh] =
        std::make_shared<cLetterTransformer>('c');
    // The file system's own map goes before the common one: number 200 is in both, and object 11
    // reads as 'o'.
    fs_.GetTransformers()[kHigh] = std::make_shared<cLetterTransformer>('o');
    EXPECT_EQ(Read(10), "ccc");
    EXPECT_EQ(Read(11), "ooo");
    EXPECT_FALSE(fs_.CheckObject(10));
    // Both transformers would answer the parameter, 77. Object 10 is still said to begin at its
    // run, at 512, and object 11 at 77.
    EXPECT_EQ(fs_.GetObjectDataStart(Object(10)), 512);
    EXPECT_EQ(fs_.GetObjectDataStart(Object(11)), 77);
    // The common map outlives this fixture. Number 200 left in it would let a file open in the
    // compression test, which expects "none" for it.
    GetCommonTransformers().clear();
}

TEST_F(VirtualRFS, ListsWhatAWorkerFound)
{
    store_.PutFolder(20, {kRoot, u"folder", kTime});
    // This name is given as bytes, which become letters by way of the code page: in 866, 0x80 and
    // 0x81 are А and Б.
    store_.PutFile(10, {20, "\x80\x81.txt", {kTime, kTime + 1, kTime + 2}}, At(512, 1000));
    store_.PutFile(11, {20}, At(0, 10));
    // Nothing is put under 0x1A, so linking has to make that folder, and its name shows the id in
    // hexadecimal.
    store_.PutFile(12, {0x1A, u"in an unknown folder"}, At(0, 10));
    // The record already has a name in folder 20, so this entry becomes a second name in the root,
    // and the file gets the attribute of hard-linked files.
    store_.AddDirEntry(10, kRoot, u"further name", eDirEntry::Primary);
    store_.AddFlags(10, kDeleted | kHidden | kOwnerReads);
    fs_.SetCodePage(866);
    store_.LinkObjectsIntoTree(nullptr);
    store_.SumFolderSizes();

    using cNames = std::vector<std::u16string>;
    EXPECT_EQ(List(kRoot), (cNames{u".", u"..", u"folder", u"$LostFiles", u"further name"}));
    EXPECT_EQ(List(20), (cNames{u".", u"..", u"АБ.txt", u"file#0000000B"}));
    EXPECT_EQ(Object(0x1A).name, u"$Folder0000001A");
    // The sum of both files in the folder: 1000 + 10.
    EXPECT_EQ(Object(20).size, 1010u);

    const cFSObject file = Object(10);
    EXPECT_EQ(file.kind, eFsObject::File);
    EXPECT_EQ(file.size, 1000u);
    EXPECT_EQ(file.created, kTime + 2);
    EXPECT_EQ(file.attributes, fs_attribute::kHidden | fs_attribute::kOwnerReads | fs_attribute::kHardLinked);
    EXPECT_EQ(fs_.GetObjectFlags(file) & kAnyLost, kDeleted);
    EXPECT_EQ(fs_.GetObjectPath(file), u"/folder/АБ.txt");

    // The search ignores case. What it finds under the further name has the id and size of the
    // file itself, but the folder of that name as its parent.
    const std::optional<cFSObject> further = fs_.FindObjectByPath(u"/Further Name", kRoot);
    ASSERT_TRUE(further);
    EXPECT_EQ(further->id, 10u);
    EXPECT_EQ(further->parentId, kRoot);
    EXPECT_EQ(further->size, 1000u);
}

TEST_F(VirtualRFS, ReadsFilesWhereTheyLieOnTheScannedRange)
{
    store_.PutFile(10, {}, At(3 * 512, 700));
    store_.PutDataFile(11, {}, std::string_view("small"));
    // An empty file opens and reads as "", unlike the placeholder below, whose content is not on
    // the disk and which must not pass for 100 zeros.
    store_.PutDataFile(12, {}, {});
    store_.PutFile(13, {}, At(kSparse, 100))->flags |= kPlaceholder;

    const std::string data = Read(10);
    ASSERT_EQ(data.size(), 700u);
    EXPECT_EQ(fs_.GetObjectDataStart(Object(10)), 3 * 512);
    EXPECT_EQ(Read(11), "small");
    EXPECT_EQ(Read(12), "");
    EXPECT_EQ(Read(13), "none");
    EXPECT_EQ(Read(kRoot), "none");

    // The clone reads the same from another thread, when the file system is gone.
    std::vector<uint8_t> block(512);
    const std::unique_ptr<cVFS> clone = fs_.Clone();
    EXPECT_EQ(clone->GetIdentity(), fs_.GetIdentity());
    EXPECT_EQ(clone->OpenObject(*clone->GetObjectById(10))->ReadAt(0, block), 512u);
    // The file begins at sector 3 of the range, which is block 103 of the disk.
    EXPECT_EQ(NumberOfBlock(block), static_cast<int64_t>(kFirstSector) + 3);
}

TEST_F(VirtualRFS, UnpacksCompressedFiles)
{
    // One 'a' and what repeats it for 4096 bytes; the rest of the unit lies nowhere.
    cMemoryIO disk(std::vector<uint8_t>{0x03, 0xB0, 0x02, 'a', 0xFC, 0x0F});
    disk.Bytes().resize(4 * 512);
    sPartRecord source(disk, 0, 4);
    ASSERT_TRUE(fs_.Mount(source));
    // 512 bytes on the disk and 65024 sparse ones make up the unit of 65536 that the transform
    // names as its parameter.
    cExtentMap runs = At(0, 512);
    runs.AppendRun(kSparse, 65536 - 512);
    // The unit unpacks to 4096 bytes, and the file's own size cuts off the last 96.
    store_.SetSize(*store_.PutFile(10, {}, runs, {eVRFSTransform::NtfsCompressed, 65536}), 4000);
    EXPECT_EQ(Read(10), std::string(4000, 'a'));

    store_.PutFile(11, {}, runs, {eVRFSTransform{200}, 0});
    // An unknown transform must not fall back to the packed bytes.
    EXPECT_EQ(Read(11), "none");
}

// What one file system can read with a parameter, another one cannot.
TEST_F(VirtualRFS, OpensEachFileAsItsFileSystemStoredIt)
{
    using enum eVRFSTransform;
    const struct {
        sVRFSTransform transform;
        bool opens;
    } cases[] = {
        {{Zfs, uint64_t{3} << 32 | 16384}, true},
        {{Zfs, 3}, false},
        {{Btrfs, 3}, true},
        {{Btrfs, 16384}, false},
        {{ApfsEncrypted, 0}, true},
        {{ApfsEncrypted, 1}, false},
    };
    store_.PutDataFile(kVolumeKeysId, {}, std::string(8 + 32, '\0')); // a single one
    store_.PutFile(10, {}, At(4096, 4096));
    for (const auto &[transform, opens] : cases) {
        const uint64_t id = store_.NewObjectId();
        store_.PutFile(id, {}, At(4096, 4096), transform);
        SCOPED_TRACE(id);
        const std::string data = Read(id);
        // A file that opens gives 4096 bytes, and a refused one gives the 4 letters of "none".
        EXPECT_EQ(data.size(), opens ? 4096u : 4u);
        // Object 10 has the same run without a transform. Zfs and Btrfs deliver those bytes
        // unchanged, while decryption alters them.
        EXPECT_EQ(data == Read(10), opens && transform.id != ApfsEncrypted);
    }
}

TEST_F(VirtualRFS, ShowsWhereLinksLeadUnlessThatIsNoPath)
{
    store_.PutSymbolicLink(10, {}, "/etc/caf\xC3\xA9", eFsTarget::Folder);
    EXPECT_EQ(Object(10).kind, eFsObject::Link);
    EXPECT_EQ(Object(10).target, eFsTarget::Folder);
    EXPECT_EQ(Object(10).linkTarget, u"/etc/café");
    EXPECT_EQ(Read(10), "/etc/caf\xC3\xA9");

    const sVRFSTransform link{eVRFSTransform::SymbolicLink, 3};
    store_.PutFile(11, {}, At(0, 16), link);
    // No path is 2^60 bytes long, so the target has to stay empty without a try to read that much.
    store_.PutFile(12, {}, At(0, uint64_t{1} << 60), link);
    // Block 101 is byte 512 of the range, where object 13 begins. Object 11 lies in the block
    // before it and stays readable.
    disk_.Fails().badBlocks = {kFirstSector + 1};
    store_.PutFile(13, {}, At(512, 16), link);
    EXPECT_FALSE(Object(11).linkTarget.empty());
    EXPECT_EQ(Object(12).linkTarget, u"");
    EXPECT_EQ(Object(13).linkTarget, u"");
}

TEST_F(VirtualRFS, KeepsTheKeysOfVolumesToItself)
{
    store_.PutDataFile(kVolumeKeysId, {kRoot, u".volumekeys"}, std::string_view("secret"));
    // A hard link and a stream are two detours to the keys. Neither may show up, just as the
    // object itself is not found by its id.
    store_.PutHardLink(10, {kRoot, u"keys"}, kVolumeKeysId);
    store_.PutExtAttrObject(11, "keys", kVolumeKeysId);
    store_.PutFile(11, {kRoot, u"file"}, At(0, 10));
    store_.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(List(kRoot), (std::vector<std::u16string>{u".", u"..", u"file"}));
    EXPECT_FALSE(fs_.GetObjectById(kVolumeKeysId));
    EXPECT_FALSE(fs_.OpenStoredObject(kVolumeKeysId));
    EXPECT_TRUE(fs_.GetStreams(Object(11)).empty());
}

TEST_F(VirtualRFS, OpensTheStreamsOfAnObject)
{
    EXPECT_FALSE(fs_.HasStreams());
    store_.PutExtAttrData(10, "user.\xF0\x9F\x98\x80", std::string_view("old"));
    // The second value under the same name replaces the first, so the stream has 5 bytes and
    // appears once.
    store_.PutExtAttrData(10, "user.\xF0\x9F\x98\x80", std::string_view("value"));
    store_.PutExtAttrRuns(10, "Zone", At(512, 600));
    store_.PutExtAttrObject(10, "big", 11);
    // Object 12 is never put, so this stream is left out of the list. The streams come before
    // object 10 itself, which must not matter.
    store_.PutExtAttrObject(10, "lost", 12);
    store_.PutExtAttrData(9, "other", std::string_view("x"));
    store_.PutFile(10, {}, At(0, 1));
    store_.PutFile(11, {}, At(0, 300));

    std::vector<std::pair<std::u16string, uint64_t>> found;
    for (const sFsStream &stream : fs_.GetStreams(Object(10))) {
        found.emplace_back(stream.name, stream.size);
        EXPECT_EQ(fs_.OpenStream(Object(10), stream.name)->GetSize(), stream.size);
    }
    EXPECT_EQ(found, (decltype(found){{u"Zone", 600}, {u"big", 300}, {u"user.😀", 5}}));
    EXPECT_FALSE(fs_.OpenStream(Object(10), u"other"));
}

TEST_F(VirtualRFS, KnowsWhichSectorsTheFilesUse)
{
    store_.PutFile(10, {}, At(1024, 1024));
    // Byte 5000 lies in sector 9, because 9 * 512 = 4608, and a single byte is enough to mark the
    // whole sector.
    store_.PutFile(11, {}, At(5000, 1));
    // The run begins at sector 798 and reaches far beyond the range, so it must be cut to sectors
    // 798 and 799. The sparse file after it uses no sector.
    store_.PutFile(12, {}, At(798 * 512, uint64_t{1} << 61));
    store_.PutFile(13, {}, At(kSparse, 100000));
    const std::optional<sFreeSpaceHolder> space = fs_.CreateFreeSpaceInfo(nullptr, {});
    ASSERT_TRUE(space);
    std::vector<uint64_t> used;
    for (uint64_t sector = 0; sector < 800; ++sector) {
        if (space->used.TestBit(sector))
            used.push_back(sector);
    }
    EXPECT_EQ(used, (std::vector<uint64_t>{2, 3, 9, 798, 799}));

    struct : cProgressNotifyTarget {
        bool ReportPercent(double) override { return false; }
    } stopped;
    EXPECT_FALSE(fs_.CreateFreeSpaceInfo(&stopped, {}));
}

TEST_F(VirtualRFS, MakesUpNothingForDataThatIsLostOrUndecodable)
{
    cExtentMap runs(eGaps::Lost);
    runs.InsertRun(0, 0, 512);
    // 512 of 2000 bytes have a place. As gaps count as lost, reading stops at 512 and adds no
    // zeros.
    store_.SetSize(*store_.PutFile(10, {kRoot, u"end is lost"}, runs), 2000);
    // The file now has bytes 0 to 511 and 1024 to 1535. Reading must stop at the hole, although
    // data follows it.
    runs.InsertRun(1024, 4096, 512);
    store_.PutFile(11, {kRoot, u"middle is lost"}, runs);
    store_.PutUndecodableFile(12, {kRoot, u"undecodable"}, 3000);
    store_.PutUndecodableFile(13, {}, 77);
    store_.PutExtAttrObject(12, "stream", 13);

    // The first round looks at the store as it was filled, then saves it and loads it back, so the
    // second round repeats the checks on what was loaded.
    for (const char *when : {"as it was put", "saved and loaded"}) {
        SCOPED_TRACE(when);
        store_.LinkObjectsIntoTree(nullptr);
        // Two entries for "." and "..", and three files. Object 13 has no folder, but as the
        // content of a stream it is not collected as lost.
        EXPECT_EQ(List(kRoot).size(), 2u + 3) << "the holder of the stream is no file of its own";
        std::vector<uint8_t> buffer(2000);
        EXPECT_EQ(fs_.OpenObject(Object(10))->ReadAt(0, buffer), 512u);
        EXPECT_EQ(fs_.OpenObject(Object(11))->ReadAt(0, buffer), 512u);
        EXPECT_EQ(Object(12).size, 3000u);
        EXPECT_FALSE(fs_.OpenObject(Object(12)));
        EXPECT_EQ(fs_.GetStreams(Object(12)).at(0).size, 77u);

        cMemIOTarget stream;
        cScanStateWriter out(stream);
        ASSERT_TRUE(VRFSSaveState(store_, out) == eScanState::Done && out.Finish() && stream.Seek(0));
        cScanStateReader in(stream);
        ASSERT_EQ(VRFSLoadState(store_, in), eScanState::Done);
    }
}

} // namespace
} // namespace tessaro
