/*
 * Checks the store in which scan workers keep what they find, first as loose records and then as a
 * folder tree. The Put methods weigh new evidence against the record they have and answer null
 * when they refuse it; entries and flags may come before their object and wait for it.
 * LinkObjectsIntoTree hangs the objects below their parents, makes folders for lost ones and turns
 * further names into hard links. Folder sizes and statistics are read from the linked tree, so
 * tests link before they ask for them.
 */
#include "scan/store/vrfs_storage.h"

#include <gtest/gtest.h>

#include <map>

namespace tessaro {
namespace {

using namespace vrfs_flag;

constexpr uint64_t kRoot = 5;
constexpr uint64_t kFirstMade = cVFSRSharedMemoryStorageV4::kFirstMadeId;
constexpr uint32_t kDay = 86400;

cExtentMap Runs(std::initializer_list<std::pair<int64_t, uint64_t>> placesAndLengths)
{
    cExtentMap runs;
    for (const auto &[place, length] : placesAndLengths)
        runs.AppendRun(place, length);
    return runs;
}

struct sStore : cVFSRSharedMemoryStorageV4 {
    sStore() { ResetWithRoot(kRoot); }

    // Three times and one run of 100 bytes make this evidence of kind 12, which is complete.
    // Totals in the tests below are therefore multiples of 100.
    cVRFSObjPtr *File(uint64_t id, uint64_t parent, std::u16string_view name = {})
    {
        return PutFile(id, {parent, name, {kDay, kDay, kDay}}, Runs({{4096, 100}}));
    }

    // The path of every object below the root, as the tree has it.
    std::vector<std::string> Tree()
    {
        std::vector<std::string> paths;
        List(kRoot, "", paths);
        return paths;
    }
    // Lists a folder before its contents, in the order of GetChildren. A nameless object appears
    // as '#' and its decimal id. The recursion goes as deep as the folders do and would not end in
    // a circle, so it is meant for small, linked trees.
    void List(uint64_t folder, const std::string &path, std::vector<std::string> &paths)
    {
        for (const uint64_t id : FindObject(folder)->GetChildren()) {
            const cVRFSObjPtr &child = *FindObject(id);
            const std::string name(child.GetName());
            paths.push_back(path + (name.empty() ? '#' + std::to_string(id) : name));
            if (child.IsFolder())
                List(id, paths.back() + '/', paths);
        }
    }
};

using cPaths = std::vector<std::string>;

// --- What a worker found

TEST(VRFSStorage, KeepsWhatEvidenceOfEachKindSays)
{
    sStore store;
    const cExtentMap one = Runs({{4096, 100}});
    // Sparse bytes count towards the size: 512 + 1024 + 10 = 1546.
    const cExtentMap several = Runs({{8192, 512}, {kSparse, 1024}, {0, 10}});
    const sVRFSTransform compressed{eVRFSTransform::NtfsCompressed, 65536};
    const std::string text = "content";
    // The initializers run from top to bottom, so all these objects are stored before the first
    // one is checked. The pointers must survive the later Puts.
    const struct {
        // Also the index into kVRFSKinds, which tells how many times a kind keeps and where its
        // data is.
        int kind;
        cVRFSObjPtr *object;
        uint64_t size;
    } cases[] = {
        {1, store.PutFolder(101, {}), 0},
        {2, store.PutFolder(102, {.times = kDay}), 0},
        {11, store.PutFolder(111, {.times = {kDay, 2 * kDay, 3 * kDay}}), 0},
        {3, store.PutFile(103, {}, one), 100},
        {4, store.PutFile(104, {}, several), 1546},
        {5, store.PutFile(105, {.times = kDay}, one), 100},
        {6, store.PutFile(106, {.times = kDay}, several), 1546},
        {12, store.PutFile(112, {.times = {kDay, 2 * kDay, 3 * kDay}}, one), 100},
        {13, store.PutFile(113, {.times = {kDay, 2 * kDay, 3 * kDay}}, several), 1546},
        {15, store.PutFile(115, {.times = {kDay, 2 * kDay, 3 * kDay}}, one, compressed), 100},
        {19, store.PutFile(119, {.times = {kDay, 2 * kDay, 3 * kDay}}, several, compressed), 1546},
        {10, store.PutDataFile(110, {}, text), 7},
        {17, store.PutDataFile(117, {.times = {kDay, 2 * kDay, 3 * kDay}}, text), 7},
        {20, store.PutDataFile(120, {.times = kDay}, text, {eVRFSTransform::WindowsDedup, 0}, 9000), 9000},
        {21, store.PutSymbolicLink(121, {.times = {kDay, 2 * kDay, 3 * kDay}}, text, eFsTarget::File), 7},
        {22, store.PutHardLink(122, {}, 103), 0},
    };
    for (const auto &[kind, object, size] : cases) {
        SCOPED_TRACE(kind);
        ASSERT_NE(object, nullptr);
        EXPECT_EQ(object->GetKindNumber(), kind);
        EXPECT_EQ(object->GetSize(), size);
        // One time is that of modification, and of three the last is that of creation. Kind 10 was
        // put without a time here and has none, whatever the table says.
        EXPECT_EQ(object->GetModifyTime(), kVRFSKinds[kind].times == 0 || kind == 10 ? kNoTime : kDay);
        EXPECT_EQ(object->GetCreateTime(), kVRFSKinds[kind].times == 3 ? 3 * kDay : kNoTime);
        // Folders and files with runs are incomplete when no time came with them. Data in memory
        // and hard links without times are not.
        const bool isIncomplete = kind == 1 || kind == 3 || kind == 4;
        EXPECT_EQ(object->flags, isIncomplete ? kIncomplete : 0);
        const bool isInMemory = kVRFSKinds[kind].data == eVRFSData::Memory;
        EXPECT_EQ(object->GetData().Text(), isInMemory ? text : "");
        // The size tells which runs were put. Folders, links and data in memory must answer an
        // empty list.
        const cExtentMap &runs = size == 100 ? one : several;
        EXPECT_EQ(object->GetRunList(), object->IsFile() && !isInMemory ? runs : cExtentMap());
    }
    EXPECT_EQ(store.FindObject(115)->GetTransform().parameter, 65536u);
    EXPECT_EQ(store.FindObject(122)->GetHardLinkTarget(), 103u);
    // A file without runs is refused, and the refusal must leave no empty record behind.
    EXPECT_EQ(store.PutFile(123, {}, {}), nullptr);
    EXPECT_EQ(store.FindObject(123), nullptr);
}

TEST(VRFSStorage, PoorerEvidenceNeverReplacesRicher)
{
    const cExtentMap one = Runs({{4096, 100}});
    const cExtentMap several = Runs({{8192, 512}, {0, 10}});
    const sVRFSTimes three{kDay, kDay, kDay};
    sStore store;

    cVRFSObjPtr *folder = store.PutFolder(10, {kRoot, u"a", {}});
    folder->flags |= kDeleted;
    // A single time does not replace this record, but three times do. The kind then changes from 1
    // to 11 in the same object.
    EXPECT_EQ(store.PutFolder(10, {kRoot, u"b", kDay}), nullptr);
    EXPECT_EQ(store.PutFolder(10, {.times = three}), folder);
    EXPECT_EQ(folder->GetKindNumber(), 11);
    // Stronger evidence drops the old flags, kDeleted among them, but keeps the name and parent
    // that it does not bring itself.
    EXPECT_EQ(folder->flags, 0);
    EXPECT_EQ(folder->GetName(), "a");
    EXPECT_EQ(store.PutFolder(10, {kRoot, u"b", {}}), nullptr);
    // Fewer times are accepted here because the time is later, two days against one. The name is
    // replaced, and the parent stays as none was given.
    EXPECT_EQ(store.PutFolder(10, {.name = u"b", .times = 2 * kDay}), folder);
    EXPECT_EQ(folder->GetName(), "b");
    EXPECT_EQ(folder->parent, kRoot);
    EXPECT_EQ(folder->GetModifyTime(), 2 * kDay);

    cVRFSObjPtr *file = store.PutFile(11, {kRoot, u"f", three}, one);
    EXPECT_EQ(store.PutFile(11, {}, one), nullptr);
    // With an equal time neither other runs nor a folder can take the place of the file. The next
    // Put with a later time does, and brings its own place and size.
    EXPECT_EQ(store.PutFile(11, {.times = three}, several), nullptr);
    EXPECT_EQ(store.PutFolder(11, {.times = three}), nullptr);
    EXPECT_EQ(store.PutFile(11, {.times = 2 * kDay}, Runs({{512, 7}})), file);
    EXPECT_EQ(file->GetFirstRunStart(), 512);
    EXPECT_EQ(file->GetSize(), 7u);

    cVRFSObjPtr *data = store.PutDataFile(12, {kRoot, u"d", kDay}, std::string_view("old"));
    // New content is taken over, but the record stays of kind 10 although three times were
    // offered.
    EXPECT_EQ(store.PutDataFile(12, {.times = three}, std::string_view("new!")), data);
    EXPECT_EQ(data->GetKindNumber(), 10);
    EXPECT_EQ(data->GetData().Text(), "new!");

    // Erasing also forgets how good the evidence was, so runs without a time, refused before, are
    // now welcome.
    store.EraseObject(11);
    EXPECT_EQ(store.FindObject(11), nullptr);
    EXPECT_EQ(store.PutFile(11, {}, several)->GetKindNumber(), 4);
}

TEST(VRFSStorage, ReadsRunsWhereTheyLieInTheFile)
{
    sStore store;
    cExtentMap holes;
    // The run belongs at byte 4096 of the file and lies at 8192. The file thus begins with a hole,
    // and its first run start is kSparse.
    holes.InsertRun(4096, 8192, 512);
    EXPECT_EQ(store.PutFile(10, {.times = kDay}, holes)->GetRunList(), holes);
    EXPECT_EQ(store.FindObject(10)->GetFirstRunStart(), kSparse);

    // Fragments before and behind each other, far apart and side by side.
    cExtentMap scattered;
    // Places jump forwards and backwards by up to 2^61. The lengths come out as 259, 255, 255, 257
    // and 256, on both sides of what fits into one byte.
    for (const int64_t place : {int64_t{1} << 50, int64_t{0}, int64_t{700}, int64_t{1} << 61, int64_t{512}})
        scattered.AppendRun(place, 255 + static_cast<uint64_t>(place % 7));
    cVRFSObjPtr *file = store.PutFile(11, {}, scattered);
    EXPECT_EQ(file->GetRunList(), scattered);
    EXPECT_EQ(file->GetFirstRunStart(), int64_t{1} << 50);
    // A single run replaces five, so the kind falls from 4 to 3 and the size follows the new run.
    store.SetRunList(*file, Runs({{512, 1024}}));
    EXPECT_EQ(file->GetKindNumber(), 3);
    EXPECT_EQ(file->GetSize(), 1024u);
}

TEST(VRFSStorage, ASizeOfItsOwnNeverAddsForeignBytesToAFile)
{
    sStore store;
    const cExtentMap run = Runs({{4096, 65536}});
    const sVRFSTransform compressed{eVRFSTransform::NtfsCompressed, 65536};
    const struct {
        sVRFSTransform transform;
        uint64_t size;
        uint64_t runLength;
    } cases[] = {{{}, 60000, 60000}, {{}, 70000, 65536}, {compressed, 60000, 65536}};
    for (const auto &[transform, size, runLength] : cases) {
        cVRFSObjPtr *file = store.PutFile(store.NewObjectId(), {}, run, transform);
        store.SetSize(*file, size);
        EXPECT_EQ(file->GetSize(), size);
        EXPECT_EQ(file->GetRunList(), Runs({{4096, runLength}}));
        EXPECT_EQ(file->GetTransform().id, transform.id);
    }
}

TEST(VRFSStorage, MetadataAndEmptyFilesAreNothingThatAPersonCouldMiss)
{
    sStore store;
    // The name alone marks this one as metadata, as it has no system flag. The third file has a
    // harmless name but no bytes.
    store.File(15, kRoot, u"$LogFile");
    store.File(16, kRoot, u"$Secure")->flags |= kSystem;
    store.PutDataFile(17, {kRoot, u"empty"}, {});
    EXPECT_FALSE(store.HasUserFiles());
    store.File(18, kRoot, u"letter.doc");
    EXPECT_TRUE(store.HasUserFiles());
}

// Malware of USB disks hides all that people have by the same flag.
TEST(VRFSStorage, TheFlagOfSystemFilesAloneMakesNoMetadata)
{
    // The file has the system flag in each case, so the name of its folder or its own must decide.
    const struct {
        const char16_t *folder;
        const char16_t *name;
        bool isMetadata;
    } cases[] = {{u"System Volume Information", u"tracking.log", true},
                 {u"$Extend", u"Tops", true},
                 {u"", u"$TxfLog.blf", true},
                 {u"", u"photo.jpg", false}, // the folder is lost
                 {u"Photos", u"photo.jpg", false}};
    for (const auto &[folder, name, isMetadata] : cases) {
        sStore store;
        store.PutFolder(30, {kRoot, folder});
        store.File(31, 30, name)->flags |= kSystem;
        // Asked before and after linking, because the answer must not depend on whether the tree
        // exists yet.
        EXPECT_EQ(store.HasUserFiles(), !isMetadata);
        store.LinkObjectsIntoTree(nullptr);
        EXPECT_EQ(store.HasUserFiles(), !isMetadata) << "linked";
    }
}

// --- Folder entries

TEST(VRFSStorage, AnObjectLearnsWhatWasSaidOfItBefore)
{
    sStore store;
    // The name ends at the control character, and what follows is dropped. The entry alone makes
    // no object, but is kept until the record comes.
    store.AddDirEntry(10, kRoot, u"late\x01ubbish", eDirEntry::Primary);
    store.AddFlags(10, kHidden);
    EXPECT_EQ(store.FindObject(10), nullptr);

    const cVRFSObjPtr *file = store.File(10, kNoObject);
    EXPECT_EQ(file->GetName(), "late");
    EXPECT_EQ(file->parent, kRoot);
    EXPECT_EQ(file->flags, kHidden);

    // The record brings its own parent, 77, which stays, while the name is filled in from the
    // entry. As a string of bytes the name needs a code page and is flagged so.
    store.AddDirEntry(11, kRoot, "caf\x82", eDirEntry::Secondary);
    EXPECT_EQ(store.File(11, 77)->flags, kCodePageName);
    EXPECT_EQ(store.FindObject(11)->parent, 77u);
    // A name in UTF-16 needs no code page, so the flag has to go with the old name.
    store.SetName(*store.FindObject(11), u"café");
    EXPECT_EQ(store.FindObject(11)->flags, 0);
}

TEST(VRFSStorage, SecondaryEntriesOnlyFillWhatIsMissing)
{
    // The same entries come once after the record and once before it, and both orders must end
    // alike.
    for (const bool isKnown : {true, false}) {
        SCOPED_TRACE(isKnown);
        sStore store;
        if (isKnown)
            store.File(10, kNoObject);
        store.AddDirEntry(10, 20, u"..", eDirEntry::Secondary);
        store.AddDirEntry(10, 21, u"weak", eDirEntry::Secondary);
        store.AddDirEntry(10, 22, u"weaker", eDirEntry::Secondary);
        if (!isKnown)
            store.PutFolder(9, {}); // another object between the entries changes nothing
        // The primary entry overrides what the secondary ones had filled in, name and parent
        // together. The secondary one after it changes nothing.
        store.AddDirEntry(10, 23, u"strong", eDirEntry::Primary);
        store.AddDirEntry(10, 24, u"late", eDirEntry::Secondary);
        if (!isKnown)
            store.File(10, kNoObject);
        EXPECT_EQ(store.FindObject(10)->GetName(), "strong");
        EXPECT_EQ(store.FindObject(10)->parent, 23u);
        EXPECT_EQ(store.FindObject(10)->flags, 0);
    }
}

// --- The folder tree

TEST(VRFSLinking, PutsFilesIntoTheirFoldersAndLeavesEmptyOnesOut)
{
    sStore store;
    // Files and folders are put before their parents, so linking cannot depend on the order in
    // which they were found.
    store.File(30, 20, u"deep");
    store.File(12, kRoot, u"top");
    store.PutFolder(20, {21, u"b"});
    store.PutFolder(21, {kRoot, u"a"});
    store.PutFolder(22, {kRoot, u"empty"});
    store.FindObject(30)->flags |= kDeleted;
    store.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(store.Tree(), (cPaths{"top", "a", "a/b", "a/b/deep"}));
    // Only the two files count, at 100 bytes each; the folders do not. The deleted one is in both
    // totals.
    EXPECT_EQ(store.GetStatistics().all.count, 2u);
    EXPECT_EQ(store.GetStatistics().all.bytes, 200u);
    EXPECT_EQ(store.GetStatistics().deleted.bytes, 100u);
    EXPECT_TRUE(store.RootHasChildren());
    EXPECT_TRUE(store.HasUserFiles());

    store.SumFolderSizes();
    EXPECT_EQ(store.FindObject(21)->GetSize(), 100u);
    EXPECT_EQ(store.FindObject(kRoot)->GetSize(), 200u);
    // Takes 30 from the folder's 100 without summing again. An unknown id is answered with false.
    EXPECT_TRUE(store.SubtractFromTotal(21, 30));
    EXPECT_EQ(store.FindObject(21)->GetSize(), 70u);
    EXPECT_FALSE(store.SubtractFromTotal(999, 30));
}

TEST(VRFSLinking, AFolderIsAsLargeAsAllNamesInIt)
{
    sStore store;
    store.PutFolder(20, {kRoot, u"folder"});
    store.File(10, 20, u"file");
    // A hard link counts with the size of its target, which makes 100 + 100 for the folder. The
    // link to the folder itself adds nothing, or the root would have 400.
    store.PutHardLink(11, {20, u"further name"}, 10);
    store.PutHardLink(12, {kRoot, u"name of a folder"}, 20);
    store.LinkObjectsIntoTree(nullptr);
    store.SumFolderSizes();
    EXPECT_EQ(store.FindObject(20)->GetSize(), 200u);
    EXPECT_EQ(store.FindObject(kRoot)->GetSize(), 200u);
}

TEST(VRFSLinking, CollectsLostObjectsAgainAndAgain)
{
    sStore store;
    store.File(10, kNoObject, u"alone");
    store.File(11, 50, u"in unknown folder");
    store.File(12, 51, u"in named folder");
    store.AddDirEntry(51, kRoot, u"named", eDirEntry::Primary);
    // Object 10 is a file and cannot hold anything, so a folder has to be made in its place.
    store.File(13, 10, u"below a file");
    // Folders 52 and 53 name each other as parents. Linking must cut the circle at one of them and
    // keep the rest below it.
    store.PutFolder(52, {53, u"snake"});
    store.PutFolder(53, {52, u"tail"});
    store.File(14, 52, u"in a circle");
    store.PutFolder(54, {54, u"own parent"});
    store.File(15, 54, u"x");

    const std::string group = "$LostFiles/$Group100000000000001";
    // The folder that stands in for object 10 has an id made from the one it replaces, 2^57 + 10,
    // as the file keeps its own.
    const uint64_t replaced = (uint64_t{1} << 57) + 10;
    const cPaths expected{
        "$LostFiles",
        group,
        group + "/alone",
        group + "/#50",
        group + "/#50/in unknown folder",
        group + "/#" + std::to_string(replaced),
        group + "/#" + std::to_string(replaced) + "/below a file",
        group + "/tail",
        group + "/tail/snake",
        group + "/tail/snake/in a circle",
        group + "/own parent",
        group + "/own parent/x",
        "named",
        "named/in named folder",
    };
    store.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(store.Tree(), expected);
    store.LinkObjectsIntoTree(nullptr);
    // Linking twice and linking after the made folders are gone must both give the same tree. The
    // made ids are part of the expected names, so they have to come out the same too.
    store.RemoveSyntheticFolders();
    store.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(store.Tree(), expected);
}

TEST(VRFSLinking, GivesFilesTheirFurtherNamesWhateverCameFirst)
{
    for (const bool isRecordFirst : {true, false}) {
        SCOPED_TRACE(isRecordFirst);
        sStore store;
        store.PutFolder(20, {kRoot, u"folder"});
        if (isRecordFirst)
            store.File(10, kRoot, u"one");
        // Three entries leave one further name: "one" is what the record says itself, and "two"
        // counts once though it comes twice. The entry for folder 20 is ignored.
        store.AddDirEntry(10, 20, u"two", eDirEntry::Primary);
        store.AddDirEntry(10, kRoot, u"one", eDirEntry::Primary);
        store.AddDirEntry(10, 20, u"two", eDirEntry::Primary);
        store.AddDirEntry(20, kRoot, u"folders have one name", eDirEntry::Primary);
        if (!isRecordFirst)
            store.File(10, kRoot, u"one");
        store.LinkObjectsIntoTree(nullptr);
        EXPECT_EQ(store.Tree(), (cPaths{"one", "folder", "folder/two"}));
        // Nothing is lost here, so the first id that the store makes goes to the hard link.
        EXPECT_EQ(store.FindObject(kFirstMade)->GetHardLinkTarget(), 10u);
        EXPECT_EQ(store.FindObject(10)->flags & kHardLinked, kHardLinked);
    }
}

TEST(VRFSLinking, ARecordOverrulesASingleOldEntry)
{
    sStore store;
    // A lone entry that came before the record and contradicts it counts as out of date. It must
    // not become a hard link.
    store.AddDirEntry(10, kRoot, u"old name", eDirEntry::Primary);
    store.File(10, kRoot, u"new name");
    store.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(store.Tree(), cPaths{"new name"});
}

TEST(VRFSLinking, OpensANewGroupAfterTenThousand)
{
    sStore store;
    // Ids 100 to 20100 are 20001 files without a parent: two full groups and one file over.
    for (uint64_t id = 100; id < 20'101; ++id)
        store.File(id, kNoObject);
    store.LinkObjectsIntoTree(nullptr);
    std::vector<size_t> sizes;
    for (const uint64_t group : store.FindObject(kFirstMade)->GetChildren())
        sizes.push_back(store.FindObject(group)->GetChildren().size());
    EXPECT_EQ(sizes, (std::vector<size_t>{10'000, 10'000, 1}));
}

TEST(VRFSLinking, MakesIdsOfItsOwnBesideThoseOfAnyDisk)
{
    sStore store;
    // These ids lie around the middle and at the end of the range. The store must find free ones
    // between them, 2^63 + 1 for the folder of lost files and 2^63 + 2 for its group.
    for (const uint64_t id : {(uint64_t{1} << 63) - 1, uint64_t{1} << 63, kVolumeKeysId, kNoObject - 1})
        store.File(id, kNoObject);
    // kNoObject stands for having no parent and cannot be an id itself.
    EXPECT_EQ(store.File(kNoObject, kRoot), nullptr);
    store.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(store.FindObject((uint64_t{1} << 63) + 1)->GetName(), "$LostFiles");
    // The keys of volumes are in no folder.
    EXPECT_EQ(store.FindObject((uint64_t{1} << 63) + 2)->GetChildren().size(), 3u);
    EXPECT_EQ(store.GetStatistics().all.count, 3u);
}

TEST(VRFSLinking, WalksAsDeepAsTheDiskSaysOnlyOnce)
{
    sStore store;
    constexpr uint64_t kDepth = 100'000;
    // Each folder lies in the one before it, and each holds a file. Folders have ids 100 to 100099
    // and files 100100 to 200099, so they do not collide. A walk that recursed for each level
    // could run out of stack.
    for (uint64_t id = 100; id < 100 + kDepth; ++id) {
        store.PutFolder(id, {id == 100 ? kRoot : id - 1});
        store.File(id + kDepth, id);
    }
    store.LinkObjectsIntoTree(nullptr);
    // One child means that the whole chain was linked and nothing ended up among the lost objects.
    EXPECT_EQ(store.FindObject(kRoot)->GetChildren().size(), 1u);
    store.SumFolderSizes();
    EXPECT_EQ(store.FindObject(kRoot)->GetSize(), 100 * kDepth);
}

TEST(VRFSLinking, ACopyOfAStoreOutlivesIt)
{
    cExtentMap runs;
    runs.AppendRun(4096, 512);
    runs.AppendRun(0, 512);
    sStore copy;
    // CopyFrom has to replace this file, which is not in the tree expected below.
    copy.File(99, kRoot, u"was here before");
    {
        sStore store;
        store.PutFolder(20, {kRoot, u"folder"});
        store.PutFile(10, {20, u"in pieces"}, runs);
        store.PutDataFile(11, {20, u"small"}, std::string_view("data"));
        store.PutExtAttrData(11, "stream", std::string_view("more"));
        store.LinkObjectsIntoTree(nullptr);
        // Added after linking, so the entry is still waiting when the store is copied. It must be
        // copied too and take effect in the copy.
        store.AddDirEntry(11, kRoot, u"further name", eDirEntry::Primary);
        copy.CopyFrom(store);
    }
    // The records are copied but not the tree, so the copy has to be linked by itself. By now the
    // source is destroyed, and runs, names and data must come from the copy's own memory.
    EXPECT_FALSE(copy.RootHasChildren());
    copy.LinkObjectsIntoTree(nullptr);
    EXPECT_EQ(copy.Tree(), (cPaths{"folder", "folder/in pieces", "folder/small", "further name"}));
    EXPECT_EQ(copy.FindObject(10)->GetRunList().MapOffset(512), 0);
    EXPECT_EQ(copy.FindObject(11)->GetData().Text(), "data");
    EXPECT_EQ(copy.FindExtAttr(11, "stream")->value.Text(), "more");
}

TEST(VRFSLinking, ObjectsCanJoinTheTreeLater)
{
    sStore store;
    store.PutFolder(20, {kRoot, u"bin"});
    store.File(10, 20, u"Dc1");
    store.File(11, 20, u"Dc2");
    store.LinkObjectsIntoTree(nullptr);

    cVRFSObjPtr &root = *store.FindObject(kRoot);
    // The copy gets the record but not the children of the bin, as the tree below shows.
    cVRFSObjPtr &copy = store.CopyRecord(*store.FindObject(20));
    store.SetName(copy, u"former place");
    const std::span<const uint64_t> before = root.GetChildren();
    store.AddChild(root, copy);
    store.AddChild(copy, *store.File(12, kNoObject, u"more"));
    // A folder is not added to itself, so this call leaves no trace in the tree.
    store.AddChild(copy, copy);
    EXPECT_EQ(before.size(), 1u);
    EXPECT_EQ(store.Tree(), (cPaths{"bin", "bin/Dc1", "bin/Dc2", "former place", "former place/more"}));

    // Somebody may still hang a folder below itself.
    store.AddChild(copy, root);
    // The root now lies below its own child. Summing must still come to an end, and the bin beside
    // the circle gets its 2 * 100 bytes.
    store.SumFolderSizes();
    EXPECT_EQ(store.FindObject(20)->GetSize(), 200u);
}

} // namespace
} // namespace tessaro
