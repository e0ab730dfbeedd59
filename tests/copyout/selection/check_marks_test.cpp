/*
 * Clicks through a tree of folders, collects the ticks into a list of selections, copies those for
 * real and compares the files that arrive with the ones the tree shows as ticked. A folder gets
 * its node when its parent is listed, so the helpers list a folder before they ask for a key or a
 * child in it. Marks, view mode and summary belong to the fixture and last through a test, so
 * later clicks build on earlier ones. The random test holds the copy against the tree; the others
 * state the expected files or sums outright.
 */
#include "base/text/format.h"
#include "copyout/copy_fixture.h"
#include "copyout/selection/check_marks.h"
#include "scan/search/search_view.h"
#include "scan/store/virtual_rfs.h"

#include <random>
#include <set>

namespace tessaro {
namespace {

using enum eCheckState;
using cPaths = std::set<std::string>;

class CheckMarks : public cCopyTest {
protected:
    // As the explorer lists it: each of its folders gets a node.
    std::vector<cFSObject> List(sNVWExNode &node)
    {
        std::vector<cFSObject> entries;
        node.GetFolder().fileSystem->EnumerateFolder(node.GetFolder(), [&](const cFSObject &object) {
            if (object.IsDotEntry() || !marks.view.IsInView(object))
                return true;
            // Listing a folder again must not give a subfolder a second node: the first one
            // carries the ticks set so far.
            if (object.IsFolder() && !node.FindChild(sEntryKey(object)))
                marks.AddFolder(node, object);
            entries.push_back(object);
            return true;
        });
        return entries;
    }
    sEntryKey KeyOf(sNVWExNode &node, std::u16string_view name)
    {
        // The name has to be in the folder and in view, as the result of the search is used
        // without a test for its end.
        const std::vector<cFSObject> entries = List(node);
        return sEntryKey(*std::ranges::find(entries, name, &cFSObject::name));
    }
    sNVWExNode &Open(sNVWExNode &node, std::u16string_view name)
    {
        // KeyOf lists the node, and that makes the child which FindChild then returns. It works
        // for folders only, since a file gets no node.
        return *node.FindChild(KeyOf(node, name));
    }
    void Tick(sNVWExNode &node, std::u16string_view name, bool isChecked = true)
    {
        marks.SetEntryCheck(node, KeyOf(node, name), isChecked);
    }

    // Collects and copies.
    cPaths Copied()
    {
        cCopySelectionList list;
        // The assignment empties the summary before Collect gets it by reference, so a second call
        // in one test does not add to the sums of the first.
        marks.Collect(list, summary = {});
        // Files of an earlier call would otherwise be found again and pass for copied ones.
        std::filesystem::remove_all(folder / "target");
        for (const sCopyDataset &set : list)
            Copy({.sources = {*set.fileSystem->GetObjectById(set.fileSystem->GetRootId())},
                  .selection = set.filter.get()});
        cPaths paths;
        // With nothing ticked no copy runs, and the target has just been removed, so an empty
        // container of the same type takes the place of a look into it.
        for (const auto &[path, content] : list.empty() ? decltype(Found())() : Found())
            paths.insert(path);
        EXPECT_EQ(summary.fileCount, paths.size());
        return paths;
    }

    // Opens every folder to see.
    void AddShown(sNVWExNode &node, const std::string &path, cPaths &shown)
    {
        // Remembered to hold the state of this folder against what its whole subtree adds to the
        // set.
        const size_t before = shown.size();
        for (const cFSObject &entry : List(node)) {
            // Folders are entered whatever their state, so a tick deep below an unticked folder is
            // found too. Only files go into the set.
            if (sNVWExNode *child = node.FindChild(sEntryKey(entry)))
                AddShown(*child, path + WideToHostText(entry.name) + '/', shown);
            else if (node.IsChecked(sEntryKey(entry)))
                shown.insert(path + WideToHostText(entry.name));
        }
        // This holds in one direction only: an unticked folder must add nothing, but a ticked one
        // may add nothing either, as it can be empty.
        EXPECT_TRUE(node.GetState() != Unchecked || shown.size() == before) << path;
    }

    cCheckMarks marks;
    sCopySelectionSummary summary;
};

TEST_F(CheckMarks, WhatIsShownIsCountedAndCopiedAfterAnyClicks)
{
    // The fixed seed makes each run click the same way, so a failing round can be repeated.
    std::mt19937 random(14);
    std::vector<std::u16string> folders{u""};
    // Each folder goes below a random one of those before it, the root included. The first can
    // only become "d0/", the next may become "d1/" or "d0/d1/", so the depth varies.
    for (int i = 0; i < 14; ++i)
        files.Add(folders.emplace_back(folders[random() % folders.size()] + FormatWideText(u"d%d/", i)));
    for (int i = 0; i < 50; ++i) {
        // Every third file is empty, 17 of the 50. They all get the id of the root below, so an id
        // alone cannot tell which of them was ticked.
        auto &file =
            files.Add(folders[random() % folders.size()] + FormatWideText(u"f%d", i), i % 3 ? "x" : "");
        if (file.data.empty())
            file.object.id = cFakeVFS::kRootId; // as on FAT16
    }

    // Round 0 copies without any click, round 24 after 384 of them.
    for (int round = 0; round < 25; ++round) {
        marks.Clear();
        // Clear ends the tree of the last round, so the pointers to its nodes are dropped with it
        // and the list starts anew from the root.
        std::vector<sNVWExNode *> nodes{&marks.AddRoot(files, u"root")};
        for (int click = 0; click < 16 * round; ++click) {
            sNVWExNode &node = *nodes[random() % nodes.size()];
            if (random() % 60 == 0) {
                marks.SetAllChecks(random() % 2);
            } else if (node.GetParent() && random() % 3 == 0) {
                // Turns the whole folder to the opposite: a folder that is ticked in part becomes
                // ticked, a ticked one unticked.
                marks.SetTreeCheck(node, node.GetState() != Checked);
            } else if (const std::vector<cFSObject> entries = List(node); !entries.empty()) {
                const sEntryKey key(entries[random() % entries.size()]);
                const bool wanted = !node.IsChecked(key);
                marks.SetEntryCheck(node, key, wanted);
                ASSERT_EQ(node.IsChecked(key), wanted);
                // Clicking in a folder opens the way into its subfolders. A child is pushed again
                // at each click beside it, which only makes it likelier to be drawn.
                for (const auto &child : node.GetChildren())
                    nodes.push_back(child.get());
            }
        }
        // The copy comes before AddShown, which makes nodes for all folders. This way Collect also
        // has to deal with folders that nobody has opened.
        const cPaths copied = Copied();
        cPaths shown;
        AddShown(*nodes[0], "", shown);
        ASSERT_EQ(copied, shown) << "round " << round;
        EXPECT_TRUE(shown.empty() || marks.IsAnythingChecked());
    }
}

TEST_F(CheckMarks, AFolderThatWasLeftOutOfATickedOneStaysOut)
{
    for (const auto *path : {u"A/a", u"A/B/x", u"A/B/y"})
        files.Add(path, "data");
    sNVWExNode &root = marks.AddRoot(files, u"root");
    sNVWExNode &a = Open(root, u"A");
    marks.SetTreeCheck(a, true);
    // B gets its node only after A was ticked and must take the tick over from it.
    sNVWExNode &b = Open(a, u"B");
    EXPECT_EQ(b.GetState(), Checked);
    marks.SetTreeCheck(b, false);
    Tick(b, u"x");
    // A stays ticked although B below it is so only in part. The root was not ticked itself and
    // shows that something below it is.
    EXPECT_EQ(std::tuple(root.GetState(), a.GetState(), b.GetState()), std::tuple(Partly, Checked, Partly));
    EXPECT_EQ(Copied(), (cPaths{"A/a", "A/B/x"}));
    Tick(b, u"x", false);
    EXPECT_EQ(b.GetState(), Unchecked);
    EXPECT_EQ(Copied(), cPaths{"A/a"});

    // Its own files keep what they were told one by one, those further down do not.
    marks.SetTreeCheck(b, true);
    EXPECT_EQ(Copied(), (cPaths{"A/a", "A/B/y"}));
    marks.SetTreeCheck(a, true);
    EXPECT_EQ(Copied(), (cPaths{"A/a", "A/B/x", "A/B/y"}));

    marks.SetTreeCheck(a, false);
    Tick(b, u"y");
    // A tick that is taken back must leave nothing behind that still counts as checked.
    Tick(b, u"y", false);
    EXPECT_FALSE(marks.IsAnythingChecked());
    EXPECT_EQ(Copied(), cPaths{});
    // The minimum starts at the highest value, which remains when no file was counted.
    EXPECT_EQ(summary.smallestFile, UINT64_MAX);
}

TEST_F(CheckMarks, LosesNothingInFoldersThatLoopOrStandTwice)
{
    files.Add(u"A/shared/x", "1");
    files.Add(u"A/shared/y", "2");
    // The folder "shared" now stands in A and in B, and with the next line it holds A itself, so
    // the way down has no end.
    files.Add(u"B/").children.push_back(files.Add(u"A/shared/").object.id);
    files.Add(u"A/shared/").children.push_back(files.Add(u"A/").object.id);
    sNVWExNode &root = marks.AddRoot(files, u"root");
    // One file is ticked by way of A, the other by way of B. Both ticks must meet in the one place
    // where the folder is copied, and none may be lost.
    Tick(Open(Open(root, u"A"), u"shared"), u"x");
    Tick(Open(Open(root, u"B"), u"shared"), u"y");
    EXPECT_EQ(Copied(), (cPaths{"A/shared/x", "A/shared/y"}));
}

TEST_F(CheckMarks, TakesOnlyWhatIsInViewAlsoFromASearch)
{
    cVirtualRFS found(eFsType::ExFat, 5);
    found.Mount(record);
    auto &store = found.GetStore();
    store.PutFolder(6, {5, u"mixed", {1}});
    store.PutFolder(7, {5, u"sound", {1}});
    for (const auto &[id, parent, name] :
         {std::tuple(10u, 6u, u"lost"), std::tuple(11u, 6u, u"kept"), std::tuple(12u, 7u, u"fine")})
        store.PutDataFile(id, {parent, name, {1}}, cByteView(std::string_view("data")));
    // Of the three files only "lost" is deleted, and it is also the one result of the search
    // below.
    store.AddFlags(10, vrfs_flag::kDeleted);
    store.LinkObjectsIntoTree(nullptr);
    const cDelObjInfoProvider::cFolderFlags flags{{5, 3}, {6, 3}, {7, 2}};
    cVSearchRFS view(found, u"Found");
    view.AddResult(*found.GetObjectById(10));

    marks.view.SetFolderFlags(found, flags);
    marks.view.SetViewMode(eViewMode::Lost);
    marks.AddRoot(found, u"found");
    marks.AddRoot(view, u"search");
    marks.SetAllChecks(true);
    // The deleted file is reached from both roots and copied twice, so its 4 bytes count as 8 in
    // the sum.
    EXPECT_EQ(Copied(), (cPaths{"mixed/lost", "Found/lost"}));
    EXPECT_EQ(summary.byType.at(eFsType::ExFat).bytes, 8u);
    EXPECT_EQ(summary.source, &record);
    // The ticks stay as they are and only the view changes. The search now gives nothing, as its
    // one file is out of view.
    marks.view.SetViewMode(eViewMode::Available);
    EXPECT_EQ(Copied(), (cPaths{"mixed/kept", "sound/fine"}));
}

TEST_F(CheckMarks, SumsUpWhatATargetHasToHold)
{
    files.Add(u"empty");
    files.Add(u"small").object.size = 7;
    files.Add(u"largest for FAT").object.size = UINT32_MAX;
    files.Add(u"deep/large").object.size = uint64_t{1} << 32;
    marks.SetTreeCheck(marks.AddRoot(files, u"Disk"), true);
    cCopySelectionList list;
    marks.Collect(list, summary);
    EXPECT_EQ(list.at(0).name, u"Disk");
    EXPECT_TRUE(dynamic_cast<cCheckBoxFileCopyFilter &>(*list[0].filter).IsWhole(Root()));
    // 0 + 7 + (2^32 - 1) + 2^32 bytes make 2^33 + 6. The empty file is counted but does not become
    // the smallest, which is 7.
    EXPECT_EQ(std::tuple(summary.fileCount, summary.totalBytes, summary.smallestFile, summary.largestFile),
              std::tuple(4u, (2ull << 32) + 6, 7u, 1ull << 32));
    // A file of 2^32 - 1 bytes still fits on FAT, so only the one of 2^32 bytes counts as large.
    EXPECT_EQ(summary.byType.at(eFsType::Ntfs).largeFileCount, 1u);
    EXPECT_EQ(summary.byType.at(eFsType::Ntfs).largeBytes, 1ull << 32);

    // The whole disk is ticked, so a file added later belongs to it. Its size would carry the sum
    // past 64 bits, and the sum has to stop at the highest value instead of wrapping round.
    files.Add(u"absurd").object.size = UINT64_MAX - 5;
    marks.Collect(list, summary = {});
    EXPECT_EQ(summary.totalBytes, UINT64_MAX);
}

TEST_F(CheckMarks, CountsWhatLargeFilesStoreBesideTheirHoles)
{
    constexpr uint64_t kMegabyte = 1 << 20;
    struct : cFakeVFS {
        std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &file) override
        {
            // Each file claims 1 MB at its start and 2 MB at offset 40 MB, with holes around them.
            // The handle needs no disk, as only its map is of interest.
            cExtentMap runs;
            runs.AppendRun(0, kMegabyte);
            runs.AppendRunAt(40 * kMegabyte, kMegabyte, 2 * kMegabyte);
            return std::make_unique<cDirectlyMappedObjectHandle>(nullptr, runs, file.size);
        }
    } large;
    large.Mount(record);
    large.Add(u"virtual machine").object.size = 1000 * kMegabyte;
    large.Add(u"small").object.size = 50 * kMegabyte; // not worth a look
    marks.SetTreeCheck(marks.AddRoot(large, u"Disk"), true);
    cCopySelectionList list;
    marks.Collect(list, summary);
    EXPECT_EQ(summary.totalBytes, 1050 * kMegabyte);
    // The large file counts with the 3 MB in its runs, the small one with its full 50 MB. Had the
    // small one been opened as well, the sum would be 6 MB.
    EXPECT_EQ(summary.storedBytes, 53 * kMegabyte);
}

} // namespace
} // namespace tessaro
