/*
 * Checks ReFS volumes of version 1 and version 3, the latter with two cluster sizes, and the
 * container map that turns cluster numbers into places. The parameterised tests get an image by
 * name, find pages, rows and values in it through cReFsImage, overwrite a few bytes there and read
 * again. Offsets differ between the versions, so many places are chosen by IsVersion1. Where a
 * test damages several places in turn, it puts the old bytes back, so that each damage is judged
 * alone.
 */
#include "fs/refs/refs_image.h"

#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "fs/refs/container_map.h"
#include "support/failing_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

class ReFs : public testing::TestWithParam<const char *> {
protected:
    size_t CountEntries(std::u16string_view folder, eListing expected)
    {
        size_t count = 0;
        // The comma operator counts the entry unless it is a dot entry, and then returns true so
        // that the enumeration goes on.
        const auto note = [&count](const cFSObject &entry) { return count += !entry.IsDotEntry(), true; };
        EXPECT_EQ(image->EnumerateFolder(image.Find(folder), note), expected);
        return count;
    }

    cReFsImage image{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Images, ReFs, testing::ValuesIn(kReFsImages));
using ReFs3 = ReFs;
// The alias gives the same fixture a second suite name, so that tests declared with ReFs3 run on
// the version 3 images alone.
INSTANTIATE_TEST_SUITE_P(Images, ReFs3, testing::Values("refs3-4k", "refs3-64k"));

TEST_P(ReFs, ListsAndReadsEverything)
{
    EXPECT_TRUE(HoldsExactly(*image, ListOfReFs(GetParam())));
    EXPECT_EQ(image->GetTypeCode(), image.IsVersion1() ? eFsType::ReFs : eFsType::ReFs3);
    EXPECT_EQ(image->GetIdentity().size(), 17u);
    EXPECT_EQ(image->GetSectorCount(), image.record.GetBlockCount());
}

// Also the rows that go on in a cluster which is not the next one.
TEST_P(ReFs, FindsEveryObjectByItsIdInACloneThatListedNothing)
{
    // The clone has to find each object from its id alone, as the walk below lists folders in the
    // other volume.
    const std::unique_ptr<cVFS> clone = image->Clone();
    WalkFolders(*image, image.Find(u"/"), [&](const sWalkStep &step) {
        const cFSObject &listed = step.object;
        SCOPED_TRACE(WideToHostText(listed.name));
        const cFSObject found = clone->GetObjectById(listed.id).value();
        EXPECT_EQ(found.name, listed.name);
        EXPECT_EQ(found.size, listed.size);
        // The times lie at different distances from the modified time, so a mix-up of two fields
        // would show.
        EXPECT_EQ(std::tie(found.created, found.accessed),
                  std::tuple(listed.modified - 5000, listed.modified + 7000));
        // PagesOf halves a folder's id to get its object, so folders have even ids. In version 3
        // an object with an odd id, when looked up by that id, reports the root as its parent
        // instead of its folder.
        EXPECT_EQ(found.parentId,
                  found.id % 2 == 0 || image.IsVersion1() ? listed.parentId : clone->GetRootId());
        // An encrypted file does not open, so there would be no handle to read from.
        if (listed.kind == eFsObject::File && (listed.attributes & fs_attribute::kEncrypted) == 0) {
            EXPECT_EQ(clone->OpenObject(listed)->ReadAll(1 << 20),
                      image->OpenObject(listed)->ReadAll(1 << 20));
        }
        return eWalk::Continue;
    });
    EXPECT_EQ(clone->GetObjectPath(image.Find(u"/documents/WORK")), u"/Documents/Work");
    EXPECT_EQ(image.RecordOf(u"/Documents"), image.PagesOf(u"/Documents")[0].rows[0]);
    EXPECT_FALSE(clone->GetObjectById(4));
}

TEST_P(ReFs, TellsWhichClustersAreUsed)
{
    // The text of the deleted file is still in the image, but its cluster must count as free.
    const uint64_t deleted = image.Search("Documents/deleted.txt");
    const auto live =
        static_cast<uint64_t>(image->OpenObject(image.Find(u"/Documents/report.txt"))->MapToDevice(0));
    const sFreeSpaceHolder space = image->CreateFreeSpaceInfo(nullptr, {}).value();
    // One bit stands for a unit of this many bytes, so byte places are divided by it before the
    // bitmap is asked.
    const uint64_t unit = space.sectorsPerUnit * kBlockSize;
    EXPECT_EQ(space.used.GetSize(), image.Bytes().Size() / unit);
    EXPECT_TRUE(space.used.TestBit(live / unit));
    EXPECT_FALSE(space.used.TestBit(deleted / unit));
    EXPECT_FALSE(space.used.TestBit(space.used.GetSize() - 1));
}

TEST_P(ReFs, LosesOnlyTheBranchOfADamagedPage)
{
    const std::vector<cReFsImage::sPage> pages = image.PagesOf(u"/Many");
    // The number of bytes at the start of a page reference that are enough to name the page: 8 in
    // version 1 and 32 in version 3.
    const uint64_t marker = image.IsVersion1() ? 8 : 32;
    const std::string ownName(reinterpret_cast<const char *>(pages[0].ref.data()), marker);
    // The damages all strike the branch under row 1 of the root page, which is pages[2], since the
    // root comes first and row 0 leads to pages[1]. Two change the page itself and two change the
    // row that leads to it. Writing the root's own reference into the row makes the root its own
    // child.
    const std::pair<uint64_t, std::string> kDamages[] = {
        {pages[2].place + (image.IsVersion1() ? 0 : 32), "\xff\xff"}, // another page
        {pages[2].place + (image.IsVersion1() ? 24 : 72), "\x55"},    // of another table
        {pages[0].values[1], ownName},                                // a cycle
        {image.IsVersion1() ? pages[0].rows[1] : pages[0].values[1] + marker + 2, std::string(1, '\4')},
    };
    for (const auto &[at, bytes] : kDamages) {
        // This must be a copy, because a view would show the damaged bytes after the next Put.
        const std::string before(image.Bytes().Sub(at, bytes.size()).Text());
        image.Put(at, bytes);
        // The folder has 48 files and the lost branch holds 20 of them, so 28 remain.
        EXPECT_EQ(CountEntries(u"/Many", eListing::Damaged), 48u - 20) << at;
        image.Put(at, before);
    }
    // Without the root page no branch can be reached. The folder is then empty but still reported
    // as damaged.
    image.Put(pages[0].place, std::string(64, 'x'));
    EXPECT_EQ(CountEntries(u"/Many", eListing::Damaged), 0u);
}

TEST_P(ReFs, LosesOnlyTheRowsThatTouchABadSector)
{
    const cReFsImage::sPage leaf = image.PagesOf(u"/Many").at(1);
    cFailingIO disk(image.disk->Clone());
    // Takes the sector in which the middle row of the leaf begins, so that there are rows before
    // and after it that must survive.
    disk.Fails().badBlocks = {static_cast<int64_t>(leaf.rows.at(leaf.rows.size() / 2) / kBlockSize)};
    sPartRecord record(disk, 0, static_cast<uint64_t>(disk.GetBlockCount()));
    const std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(record);
    size_t right = 0;
    const auto read = [&](const cFSObject &file) {
        const auto data = file.IsDotEntry() ? nullptr : volume->OpenObject(file);
        // A file that does not open and one that fails while being read both end as nullopt here,
        // and neither is counted.
        const auto bytes = data ? data->ReadAll(1 << 20) : std::nullopt;
        if (bytes) {
            ++right;
            EXPECT_EQ(image.Read(u"/Many/" + std::u16string(file.name)), cByteView(*bytes).Text());
        }
        return true;
    };
    EXPECT_EQ(volume->EnumerateFolder(*volume->FindObjectByPath(u"/Many", 0), read), eListing::Damaged);
    // The bad sector must cost at least one file and at most three, so 45 to 47 files have to be
    // read correctly.
    EXPECT_TRUE(right >= 48 - 3 && right < 48) << right;
}

TEST_P(ReFs, OpensNoFileThatItsExtentsDoNotCover)
{
    // The size field stands at byte 104 of the value in version 1 and at byte 88 in version 3. A
    // size of 1 MiB is more than the extents cover, and the file must then stay closed instead of
    // being read in part.
    const uint64_t size = image.ValueOf(u"/Documents/report.txt") + (image.IsVersion1() ? 104 : 88);
    image.Put(size, 1 << 20, 8);
    EXPECT_EQ(image.Read(u"/Documents/report.txt"), std::nullopt);

    // An impossible number in the first extent keeps the whole file closed, although its other
    // extents are unchanged.
    image.Put(image.ExtentOf(u"/Large/in pieces.bin") + (image.IsVersion1() ? 16 : 0), uint64_t{1} << 40, 8);
    EXPECT_EQ(image.Read(u"/Large/in pieces.bin"), std::nullopt);
}

TEST_P(ReFs, MountsNoOtherVersionOrClusterSize)
{
    // Byte 40 is tried for the version and byte 36 for the cluster size, with one number too many
    // and with zero.
    for (const auto &[at, value] : {std::pair{40u, 2u}, {36u, 16u}, {36u, 0u}}) {
        const uint8_t before = image.Bytes().U8(at);
        image.Put(at, value, 1);
        EXPECT_EQ(image.Mount(), nullptr) << at;
        image.Put(at, before, 1);
    }
}

TEST_P(ReFs, TakesTheOlderCheckpointWhenTheNewerIsLost)
{
    const uint64_t size = image->GetBlockSize();
    const bool isFirst = image.IsVersion1();
    // The two checkpoints stand in clusters 646 and 700 in version 1, and in 48 and 40 in version
    // 3, where the changed field lies 32 bytes in. After the first change the volume must still
    // mount from the other checkpoint; after the second there is none left.
    image.Put(isFirst ? 646 * size : 48 * size + 32, 1, 8);
    EXPECT_TRUE(image.Read(isFirst ? u"/Documents/new name.txt" : u"/Documents/old name.txt"));
    image.Put(isFirst ? 700 * size : 40 * size + 32, 1, 8);
    EXPECT_EQ(image.Mount(), nullptr);
}

TEST_P(ReFs3, CompletesTheContainerTableFromItsCopy)
{
    // The cluster size is fetched first, because asking for it needs a volume that still mounts.
    const uint64_t size = image->GetBlockSize();
    // Leaf 0 of the copy is in cluster 64 + 12 = 76 and that of the table in cluster 64. One of
    // them is enough, but with both wiped the containers 2 and 3 are described nowhere and the
    // mount must fail.
    image.WipeContainerLeaf(size, 1, 0);
    EXPECT_TRUE(HoldsExactly(*image, ListOfReFs(GetParam())));
    image.WipeContainerLeaf(size, 0, 0);
    EXPECT_EQ(image.Mount(), nullptr);
}

TEST_P(ReFs3, TakesGapsForHolesOnlyInSparseFiles)
{
    for (const char16_t *path : {u"/Large/sparse.bin", u"/Forms/ends in a hole.bin"}) {
        // The new attributes no longer mark the file as sparse. A gap between its extents then
        // means lost data, which must not be passed off as zeros.
        image.Put(image.ValueOf(path) + 72, 0x20, 4);
        EXPECT_EQ(image.Read(path), std::nullopt);
    }
}

TEST_P(ReFs3, ListsAMovedFileWhoseRecordIsLost)
{
    // The row now refers to a record that does not exist. The size comes from the row itself and
    // is still listed, while the data cannot be reached.
    image.Put(image.ValueOf(u"/Documents/Work/moved.bin"), 77, 8);
    EXPECT_EQ(image.Find(u"/Documents/Work/moved.bin").size, 2500u);
    EXPECT_EQ(image.Read(u"/Documents/Work/moved.bin"), std::nullopt);
}

TEST(ReFs1, FindsTheParentOfAFolderWhoseLinkHasNoType)
{
    cReFsImage image("refs1");
    const cFSObject work = image.Find(u"/Documents/Work");
    // The value of the folder's first row holds a small node of its own, 168 bytes in. Its first
    // row, the link to the parent, follows a node header of 32 bytes.
    const uint64_t node = image.PagesOf(u"/Documents/Work")[0].values[0] + 168;
    const uint64_t link = node + 32;
    image.Put(link + 24, 0, 4);
    EXPECT_EQ(image->GetObjectPath(image->GetObjectById(work.id).value()), u"/Documents/Work");

    // As the second row, its value is counted back from the row's end.
    const uint64_t index = node + image.Bytes().U32(node + 16);
    // Swaps the first two entries of the node's row index. The first gets the offset of the
    // second, and the second gets 32, the offset of the link.
    image.Put(index, image.Bytes().U32(index + 4) | uint64_t{32} << 32, 8);
    image.Put(link + 12, image.Bytes().U32(link + 12) - 4, 4);
    EXPECT_EQ(image->GetObjectPath(image->GetObjectById(work.id).value()), u"/Documents/Work");
}

TEST(ReFsContainers, AreMergedOnlyWhereNumbersAndPlacesFollowEachOther)
{
    constexpr uint64_t kBand = 16384;
    cContainerMap map(4096);
    // Containers are joined when both number and place go up by one. Thus 3 and 4 at places 9 and
    // 10 form one run. Container 2 stays apart because of its place, and 6 because of its number.
    // Adding 3 a second time changes nothing, which leaves three runs.
    for (const auto &[container, place] : {std::pair{2u, 0u}, {3u, 9u}, {4u, 10u}, {6u, 11u}, {3u, 9u}})
        map.Add({container, place * kBand, kBand});
    EXPECT_EQ(map.GetRuns().size(), 3u);
    // A container's clusters are numbered from twice its number times the band. Container 2 begins
    // at 65536, so 80384 is cluster 14848 in it, and its place is 0.
    EXPECT_EQ(map.TranslateCluster(80384), 14848u);
    EXPECT_EQ(map.TranslateRun(8 * kBand + 5, 10), 10 * kBand + 5);
    EXPECT_EQ(map.TranslateRun(12 * kBand, kBand), 11 * kBand);
    // A run may fill container 6 to its end, but one cluster more makes the whole translation
    // fail.
    EXPECT_EQ(map.TranslateRun(12 * kBand + 1, kBand), std::nullopt);
    EXPECT_EQ(map.TranslateRun(10 * kBand, 1), std::nullopt);
    // For a cluster of the absent container 5, TranslateCluster gives the number back unchanged,
    // while TranslateRun reports the failure.
    EXPECT_EQ(map.TranslateCluster(10 * kBand), 10 * kBand);
    EXPECT_EQ(map.TranslateRun(30, 1), 30u);
}

TEST(ReFsContainers, OfALostLeafLieBetweenTheirNeighboursWhereTheyFit)
{
    constexpr uint64_t kBand = 16384;
    cContainerMap map(4096);
    // Between 2 and 5 two containers are absent and exactly the places 1 and 2 are free, so 4 must
    // be at place 2. Between 5 and 8 two are absent as well, but the five places from 4 to 8 are
    // free, which leaves their position open.
    for (const auto &[container, place] : {std::pair{2u, 0u}, {5u, 3u}, {8u, 9u}})
        map.Add({container, place * kBand, kBand});
    map.CloseGaps();
    EXPECT_EQ(map.TranslateRun(2 * 4 * kBand + 5, 1), 2 * kBand + 5);
    EXPECT_EQ(map.TranslateRun(2 * 6 * kBand, 1), std::nullopt) << "there is room for more than the two";
    EXPECT_EQ(map.TranslateRun(2 * 9 * kBand, 1), std::nullopt) << "nothing tells what follows the last one";
}

} // namespace
} // namespace tessaro
