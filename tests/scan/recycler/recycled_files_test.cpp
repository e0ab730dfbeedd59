/*
 * Checks how recycled files get back the paths they were deleted from. Each test fills the
 * fixture's store by hand with a bin, its files and the records of their former paths, which the
 * free functions build in two forms: one index for many files, or one companion for each file.
 * Restore links the objects into a tree, lists it, runs RestoreRecycledFiles and returns the paths
 * that are new. Objects have to be added before that call, as it is there that they are linked.
 */
#include "scan/recycler/recycled_files.h"

#include "base/text/code_pages.h"
#include "fs/core/walk.h"
#include "scan/store/virtual_rfs.h"
#include "support/memory_io.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

using namespace std::string_view_literals;

namespace tessaro {
namespace {

using cPaths = std::set<std::u16string>;

// Writes the lowest `size` bytes, low byte first: 800 in 4 bytes becomes 20 03 00 00 in hex. A
// size above 8 would shift by 64 bits or more, which is undefined.
void Append(std::string &bytes, uint64_t number, int size)
{
    for (int i = 0; i < size; ++i)
        bytes.push_back(static_cast<char>(number >> 8 * i));
}

// Writes exactly `units` UTF-16 units, low byte first. A shorter text is filled up with zeros,
// which also end it; a longer one is cut.
void AppendWide(std::string &bytes, std::u16string_view text, size_t units)
{
    for (size_t i = 0; i < units; ++i)
        Append(bytes, i < text.size() ? text[i] : 0, 2);
}

// Twenty bytes, with the size of the records that follow at offset 12.
std::string IndexHead(uint32_t recordSize)
{
    std::string head;
    for (const uint32_t number : {5U, 0U, 0U, recordSize, 0U})
        Append(head, number, 4);
    return head;
}

// The path in the code page fills 260 bytes, the number stands at 260, and zeros reach to 280. The
// larger form adds the path once more as 260 wide units, so 280 + 520 = 800 bytes.
std::string IndexRecord(uint32_t recordSize, uint32_t number, std::u16string_view path, int codePage)
{
    std::string record = WideToMultiByteText(path, codePage);
    record.resize(260);
    Append(record, number, 4);
    record.resize(280);
    if (recordSize == 800)
        AppendWide(record, path, 260);
    return record;
}

// Three numbers of 8 bytes come first. Version 2 then gives the length of the path with its
// closing zero and just that many units. Any other version gets a fixed field of 260 units, so
// version 1 takes 24 + 520 = 544 bytes.
std::string Companion(int version, std::u16string_view path)
{
    std::string bytes;
    Append(bytes, static_cast<uint64_t>(version), 8);
    Append(bytes, 1, 8);
    Append(bytes, 133'000'000'000'000'000, 8);
    if (version == 2)
        Append(bytes, path.size() + 1, 4);
    AppendWide(bytes, path, version == 2 ? path.size() + 1 : 260);
    return bytes;
}

// The result of a scan with a recycle bin in it.
class RecycledFiles : public testing::Test {
protected:
    RecycledFiles() { EXPECT_TRUE(result.Mount(range)); }

    uint64_t AddFolder(uint64_t parent, std::u16string_view name)
    {
        store.PutFolder(++lastId, {.parent = parent, .name = name});
        return lastId;
    }
    uint64_t AddFile(uint64_t parent, const cVRFSName &name, std::string_view data = "data")
    {
        store.PutDataFile(++lastId, {.parent = parent, .name = name}, data);
        return lastId;
    }

    // Every object that appeared, and every folder that was made for it.
    cPaths Restore(int codePage = 1250)
    {
        store.LinkObjectsIntoTree(nullptr);
        const cPaths before = ListPaths();
        RestoreRecycledFiles(result, codePage);
        cPaths restored = ListPaths();
        // A path that existed before is dropped, so this cannot show what left the bin; ListPaths
        // does.
        std::erase_if(restored, [&](const std::u16string &path) { return before.contains(path); });
        return restored;
    }

    cPaths ListPaths()
    {
        cPaths paths;
        WalkFolders(result, *result.GetObjectById(kRoot), [&](const sWalkStep &step) {
            // The folder is empty for objects in the root, which would otherwise come out as
            // //name.
            paths.insert(u"/" + std::u16string(step.folder) + (step.folder.empty() ? u"" : u"/") +
                         step.object.name);
            return eWalk::Continue;
        });
        return paths;
    }

    static constexpr uint64_t kRoot = 5;
    cMemoryIO disk{std::vector<uint8_t>(4096)};
    sPartRecord range{disk, 0, 8};
    cVirtualRFS result{eFsType::Ntfs, kRoot};
    // Refers into `result` and so has to be declared after it.
    cVFSRSharedMemoryStorageV4 &store = result.GetStore();
    // Raised before each use, so ids run from 101 and stay clear of the root's 5.
    uint64_t lastId = 100;
};

TEST_F(RecycledFiles, ComeFromTheIndexOfOldBins)
{
    const uint64_t bin = AddFolder(kRoot, u"Recycler");
    // The index below has numbers 1 to 4. The last three names must not match any: dcx has no
    // number, Dc4a has a letter behind it, and 99999999999 does not fit into 32 bits.
    for (const char16_t *name : {u"Dc1.doc", u"DC2", u"De3.txt", u"dcx", u"Dc4a", u"Dc99999999999.txt"})
        AddFile(bin, name);
    // Restore is told code page 1250, yet the names in 1251 come out right, so they have to be
    // read from the wide text. The 100 letters at the end are less than a record and must yield
    // nothing.
    AddFile(bin, u"INFO2",
            IndexHead(800) + IndexRecord(800, 1, u"C:\\Письма\\отчёт.doc", 1251) +
                IndexRecord(800, 2, u"C:\\read me", 1250) +
                IndexRecord(800, 3, u"E:\\Письма\\список.txt", 1251) +
                IndexRecord(800, 4, u"C:\\never", 1250) + std::string(100, 'x'));
    // A folder with an index of its own, whose numbers begin at 1 again. Its records of 280 bytes
    // have no wide text, so here the code page decides what becomes of the Ř.
    const uint64_t person = AddFolder(bin, u"S-1-5-21");
    AddFile(person, u"Dc1.txt");
    AddFile(person, u"info", IndexHead(280) + IndexRecord(280, 1, u"C:\\Řeka.txt", 1250));

    // Drives are dropped: C: and E: both lead into the one folder /Письма.
    EXPECT_EQ(Restore(),
              (cPaths{u"/Письма", u"/Письма/отчёт.doc", u"/Письма/список.txt", u"/read me", u"/Řeka.txt"}));
}

TEST_F(RecycledFiles, ComeFromTheirCompanionsInNewBins)
{
    // Differs from C:\Users only in letter case, so files from there have to land in this folder
    // and not in a second one.
    AddFile(AddFolder(kRoot, u"USERS"), u"there.txt");
    const uint64_t nobodys = AddFolder(kRoot, u"$Recycle.Bin"); // as on a stick
    AddFile(nobodys, u"$RA");
    AddFile(nobodys, u"$IA", Companion(2, u"E:\\from a stick"));
    AddFile(nobodys, u"~RB"); // deleted from FAT, which costs the first letter
    AddFile(nobodys, u"~IB", Companion(2, u"E:\\from an emptied bin"));
    const uint64_t bin = AddFolder(nobodys, u"S-1-5-21-1000");
    const struct {
        const char16_t *companion;
        const char16_t *file;
        std::string data;
    } cases[] = {
        {u"$IABC.txt", u"$RABC.txt", Companion(1, u"C:\\Users\\u\\a.txt")},
        {u"$i2", u"$r2", Companion(2, u"\\\\?\\C:\\users\\u\\b.txt")},
        {u"$I3", u"$R3", Companion(3, u"C:\\of the future")},
        {u"$I6", u"$R6", Companion(2, u"users\\u\\no drive.txt")},
        {u"$I4", u"$R4", Companion(1, u"C:\\too short").substr(0, 36)},
        {u"$I5", u"$R5", Companion(1, u"C:\\too long") + std::string(32768, '\0')},
        {u"$Icase", u"$RCASE", Companion(1, u"C:\\another one")},
    };
    for (const auto &test : cases) {
        AddFile(bin, test.file);
        AddFile(bin, test.companion, test.data);
    }
    EXPECT_EQ(Restore(), (cPaths{u"/USERS/u", u"/USERS/u/a.txt", u"/USERS/u/b.txt", u"/USERS/u/no drive.txt",
                                 u"/from a stick", u"/from an emptied bin"}));
}

// Else nobody could tell that both are the same, and all would be saved twice.
TEST_F(RecycledFiles, LeaveTheBinThatWasEmptied)
{
    const uint64_t bin = AddFolder(kRoot, u"$RECYCLE.BIN");
    AddFile(bin, u"~IA.txt", Companion(2, u"E:\\letter.txt"));
    const uint64_t letter = AddFile(bin, u"~RA.txt");
    AddFile(bin, u"~IB", Companion(2, u"E:\\Docs"));
    const uint64_t folder = AddFolder(bin, u"~RB");
    AddFile(folder, u"inner.txt");
    // Has no companion ~IC.txt, so nothing tells its path and it stays in the bin.
    const uint64_t unknown = AddFile(bin, u"~RC.txt");
    AddFile(bin, u"~ID.txt", Companion(2, u"E:\\photo.txt"));
    // The companion ~ID.txt has no ~RD.txt beside it. Its path E:\photo.txt fits this deleted file
    // but for the first letter, which the file gets back.
    const uint64_t photo = AddFile(kRoot, u"~hoto.txt"); // by its former entry
    for (const uint64_t id : {letter, folder, unknown, photo})
        store.AddFlags(id, vrfs_flag::kDeleted);
    EXPECT_EQ(Restore(), (cPaths{u"/letter.txt", u"/Docs", u"/Docs/inner.txt", u"/photo.txt"}));
    // The whole tree shows that files are moved and not copied: ~RA.txt, ~RB and ~hoto.txt are
    // gone, while the companions remain.
    EXPECT_EQ(ListPaths(), (cPaths{u"/$RECYCLE.BIN", u"/$RECYCLE.BIN/~IA.txt", u"/$RECYCLE.BIN/~IB",
                                   u"/$RECYCLE.BIN/~RC.txt", u"/$RECYCLE.BIN/~ID.txt", u"/letter.txt",
                                   u"/Docs", u"/Docs/inner.txt", u"/photo.txt"}));
}

// A recycled folder stands in two places then, and must not come to stand in itself.
TEST_F(RecycledFiles, GoNowhereWhereNoFileEverWas)
{
    const uint64_t bin = AddFolder(AddFolder(kRoot, u"$RECYCLE.BIN"), u"S-1-5-21-1000");
    // 300 folders in each other make 2 + 600 = 602 characters, more than the fixed field of
    // version 1 could hold.
    const std::u16string deep = u"C:" + [] {
        std::u16string path;
        for (int i = 0; i < 300; ++i)
            path += u"\\a";
        return path;
    }();
    // Paths that lead into a bin, contain a dot folder or an empty part, or name no file at all.
    for (const std::u16string_view path :
         {u"C:\\$Recycle.Bin\\S-1-5-21-1000\\$R0\\x"sv, u"C:\\recycled\\x"sv, u"C:\\a\\..\\x"sv,
          u"C:\\.\\x"sv, u"C:\\a\\\\x"sv, u"C:\\a\\"sv, u"C:\\"sv, std::u16string_view(deep)}) {
        AddFile(AddFolder(bin, std::u16string(u"$R").append(path)), u"inner.txt");
        AddFile(bin, std::u16string(u"$I").append(path), Companion(2, path));
    }
    EXPECT_EQ(Restore(), cPaths());
}

TEST_F(RecycledFiles, KeepTheirDataAndTheirChildren)
{
    const uint64_t bin = AddFolder(kRoot, u"RECYCLED");
    AddFile(bin, cVRFSName("DC1.TXT"), "Dear Sir"); // as FAT keeps short names
    const uint64_t folder = AddFolder(bin, u"DC2");
    AddFile(folder, u"inner.txt");
    AddFile(AddFolder(folder, u"src"), u"main.c");
    AddFile(bin, u"INFO2",
            IndexHead(800) + IndexRecord(800, 1, u"C:\\письмо.txt", 1251) +
                IndexRecord(800, 2, u"C:\\Docs", 1250));
    EXPECT_EQ(Restore(),
              (cPaths{u"/письмо.txt", u"/Docs", u"/Docs/inner.txt", u"/Docs/src", u"/Docs/src/main.c"}));
    // The way up from the object has to agree with the way down to it, so a move must change
    // parents as well as children.
    EXPECT_EQ(result.GetObjectPath(*result.FindObjectByPath(u"/Docs/src/main.c", kRoot)),
              u"/Docs/src/main.c");

    const auto letter = result.FindObjectByPath(u"/письмо.txt", kRoot);
    // Nothing in this test sets the flag, so restoring has to mark the file as deleted.
    EXPECT_NE(result.GetObjectFlags(*letter) & vrfs_flag::kDeleted, 0);
    std::string data(8, ' ');
    EXPECT_EQ(result.OpenObject(*letter)->ReadAt(0, {reinterpret_cast<uint8_t *>(data.data()), 8}), 8U);
    EXPECT_EQ(data, "Dear Sir");
}

} // namespace
} // namespace tessaro
