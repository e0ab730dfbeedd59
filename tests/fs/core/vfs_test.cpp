/*
 * Tests what file systems have in common: finding an object by its path and the path of an object,
 * the default identity, clones, and the conversion of stored times. A fake file system holds the
 * entries, and the tests bend its parents and flags to reach the odd cases.
 */
#include "fs/core/vfs.h"

#include "fs/core/fs_time.h"
#include "support/fs/fake_vfs.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Vfs, FindsObjectsByPath)
{
    cFakeVFS files;
    const uint64_t a = files.Add(u"a/").object.id;
    const uint64_t b = files.Add(u"a/B/").object.id;
    const uint64_t c = files.Add(u"a/B/c.txt", "x").object.id;

    struct sCase {
        std::u16string_view path;
        uint64_t start, found;
    };
    // A leading slash leads to the root whatever the start is, and so does an empty path. A slash
    // at the end fits a folder but not a file. A found of 0 means no object.
    const sCase kCases[] = {
        {u"//a///b/", 0, b},        {u"/a/b/C.TXT", 0, c},  {u"b/c.txt", a, c}, {u"", a, cFakeVFS::kRootId},
        {u"///", a, files.kRootId}, {u"/a/B/c.txt/", 0, 0}, {u"/a/d", 0, 0},    {u"x", c, 0},
        {u"../a/./b", a, b},        {u"a", 12345, 0},
    };
    for (const sCase &one : kCases) {
        const auto found = files.FindObjectByPath(one.path, one.start);
        EXPECT_EQ(found ? found->id : 0, one.found) << std::string(one.path.begin(), one.path.end());
    }

    files.isCaseSensitive = true;
    EXPECT_FALSE(files.FindObjectByPath(u"/a/b", 0));
}

TEST(Vfs, TellsThePathOfAnObject)
{
    cFakeVFS files;
    const cFSObject file = files.Add(u"a/b/c.txt").object;
    EXPECT_EQ(files.GetObjectPath(file), u"/a/b/c.txt");
    EXPECT_EQ(files.GetObjectPath(*files.GetObjectById(files.kRootId)), u"/");

    // On FAT an empty file has the root's id.
    cFSObject empty = file;
    empty.id = files.kRootId;
    // If the id alone decided, this file would be told as the root.
    EXPECT_EQ(files.GetObjectPath(empty), u"/a/b/c.txt");

    const uint64_t a = files.FindObjectByPath(u"/a", 0)->id;
    // Now a lies in b and b in a, so climbing from parent to parent never reaches the root.
    files.Entry(a).object.parentId = file.parentId;
    EXPECT_FALSE(files.GetObjectPath(file));
    files.Entry(a).object.parentId = 12345;
    EXPECT_FALSE(files.GetObjectPath(file));
}

TEST(Vfs, IsKnownByItsTypeAndSizeWhereAReaderSaysNoMore)
{
    cFakeVFS files;
    files.type = eFsType::Fat32;
    files.blockCount = 258;
    // The qualified call takes the base version. One byte for the type is followed by eight for
    // the count, low byte first: 258 = 1 * 256 + 2.
    EXPECT_EQ(files.cVFS::GetIdentity(), (std::vector<uint8_t>{7, 2, 1, 0, 0, 0, 0, 0, 0}));
}

TEST(Vfs, CloneOutlivesThePartition)
{
    std::unique_ptr<cVFS> clone;
    {
        cMemoryIO disk(std::vector<uint8_t>(100 * 512));
        sPartRecord record(disk, 10, 50, 7);
        record.SetExtension(std::make_unique<cPartNameData>(u"Photos"));
        cFakeVFS files;
        EXPECT_FALSE(files.Clone());
        ASSERT_TRUE(files.Mount(record));
        files.Add(u"a.txt");
        clone = files.Clone();
    }
    // Disk, record and file system are gone by now, so the clone must have a record of its own,
    // extensions included.
    ASSERT_TRUE(clone);
    EXPECT_EQ(clone->GetRecord().GetFirstBlock(), 10u);
    EXPECT_EQ(clone->GetRecord().GetBlockCount(), 50u);
    EXPECT_EQ(clone->GetRecord().Find<cPartNameData>()->name, u"Photos");
    EXPECT_TRUE(clone->FindObjectByPath(u"/a.txt", 0));
}

TEST(FsTime, KnowsWhatIsNoTime)
{
    // In steps of 100 ns since 1601: 13222353600 s - 11644473600 s = 1577880000 s. For HFS below,
    // 3660724800 - 2082844800 gives the same.
    EXPECT_EQ(TimeFromWindows(132'223'536'000'000'000), 1'577'880'000u);
    EXPECT_EQ(TimeFromWindows(0), kNoTime);
    EXPECT_EQ(TimeFromWindows(UINT64_MAX), kNoTime);
    EXPECT_EQ(TimeFromHfs(0), kNoTime);
    EXPECT_EQ(TimeFromHfs(3'660'724'800), 1'577'880'000u);
    EXPECT_EQ(TimeFromUnix(INT64_MIN), kNoTime);
}

} // namespace
} // namespace tessaro
