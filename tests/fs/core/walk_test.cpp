/*
 * Tests the walk through a tree of folders by what a visitor is told. In a folder the files come
 * first, then each subfolder with its content, followed by Leave. The folder where the walk starts
 * is not visited itself: damage to its listing is the result of the walk, while damage further
 * down is told to Leave. Loops and great depth must not keep the walk from ending.
 */
#include "fs/core/walk.h"

#include "support/fs/fake_vfs.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessaro {
namespace {

using cPaths = std::vector<std::u16string>;

// Notes the calls in their order: the path for Visit, and for Leave a < with the name, marked as
// damaged unless the listing was complete.
struct sNotes : cFolderVisitor {
    eWalk Visit(const sWalkStep &step) override
    {
        const std::u16string folder(step.folder);
        seen.push_back(folder + (folder.empty() ? u"" : u"/") + step.object.name);
        // Levels count from 0 for entries of the start folder, so the level equals the slashes in
        // the path.
        EXPECT_EQ(step.level, static_cast<size_t>(std::ranges::count(seen.back(), u'/')));
        // skip is compared with the name alone, stop with the whole path.
        return step.object.name == skip ? eWalk::Skip : seen.back() == stop ? eWalk::Stop : eWalk::Continue;
    }
    bool Leave(const sWalkStep &folder, eListing ended) override
    {
        seen.push_back(u"<" + folder.object.name + (ended == eListing::Complete ? u"" : u" damaged"));
        return true;
    }

    bool WantsAgain(const cFSObject &folder) override
    {
        return (folder.attributes & fs_attribute::kHardLinked) != 0;
    }

    std::u16string skip, stop;
    cPaths seen;
};

cFakeVFS MakeTree()
{
    cFakeVFS files;
    files.Add(u"a/b/deep.txt");
    files.Add(u"a/in a.txt");
    files.Add(u"c/in c.txt");
    files.Add(u"top.txt");
    return files;
}

TEST(Walk, VisitsFoldersBeforeTheirEntriesAndLeavesThemAfter)
{
    cFakeVFS files = MakeTree();
    const cFSObject root = *files.GetObjectById(files.kRootId);
    sNotes all;
    EXPECT_EQ(WalkFolders(files, root, all), eListing::Complete);
    EXPECT_EQ(all.seen, (cPaths{u"top.txt", u"a", u"a/in a.txt", u"a/b", u"a/b/deep.txt", u"<b", u"<a", u"c",
                                u"c/in c.txt", u"<c"}));

    sNotes some;
    some.skip = u"a";
    some.stop = u"c/in c.txt";
    // The skipped folder is visited but neither entered nor left, and after the stop c is not left
    // either.
    EXPECT_EQ(WalkFolders(files, root, some), eListing::Stopped);
    EXPECT_EQ(some.seen, (cPaths{u"top.txt", u"a", u"c", u"c/in c.txt"}));
}

TEST(Walk, TellsOfEachDamagedFolderByItself)
{
    cFakeVFS files = MakeTree();
    // The folder exists already, so Add gives back its entry.
    files.Add(u"a/b/").ends = eListing::Damaged;
    sNotes notes;
    const cFSObject root = *files.GetObjectById(files.kRootId);
    EXPECT_EQ(WalkFolders(files, root, notes), eListing::Complete);
    EXPECT_EQ(std::ranges::count(notes.seen, u"<b damaged"), 1);
    EXPECT_EQ(std::ranges::count(notes.seen, u"<a"), 1);
    EXPECT_EQ(notes.seen.back(), u"<c");
    files.Entry(files.kRootId).ends = eListing::Damaged;
    EXPECT_EQ(WalkFolders(files, root, notes), eListing::Damaged);
    EXPECT_EQ(WalkFolders(files, files.Add(u"top.txt").object, notes), eListing::NotFolder);
}

TEST(Walk, EndsInFoldersThatHoldEachOther)
{
    cFakeVFS files = MakeTree();
    const uint64_t a = files.Add(u"a/").object.id;
    const uint64_t b = files.Add(u"a/b/").object.id;
    // The entries of b lead back to its parent, itself and the root. None is entered again, and b
    // counts as damaged for them.
    files.Entry(b).children = {a, b, files.kRootId, a};
    files.Entry(a).children.push_back(b);
    sNotes notes;
    EXPECT_EQ(WalkFolders(files, *files.GetObjectById(files.kRootId), notes), eListing::Complete);
    EXPECT_EQ(std::ranges::count(notes.seen, u"a/b"), 1);
    EXPECT_EQ(std::ranges::count(notes.seen, u"<b damaged"), 1);

    sNotes below;
    // From here a is entered, and is damaged because it holds b, where the walk began.
    EXPECT_EQ(WalkFolders(files, *files.GetObjectById(b), below), eListing::Damaged);
    EXPECT_EQ(below.seen, (cPaths{u"a", u"a/in a.txt", u"<a damaged"}));
}

TEST(Walk, EntersFoldersOfSeveralNamesAgainWhenAsked)
{
    cFakeVFS files;
    cFSObject &linked = files.Add(u"a/linked/").object;
    linked.attributes = fs_attribute::kHardLinked;
    files.Add(u"a/linked/file");
    files.Entry(files.Add(u"b/").object.id).children = {linked.id};
    // The folder also holds itself. WantsAgain lets it be entered anew under b, but not within
    // itself, which would never end.
    files.Entry(linked.id).children.push_back(linked.id);
    sNotes notes;
    EXPECT_EQ(WalkFolders(files, *files.GetObjectById(files.kRootId), notes), eListing::Complete);
    EXPECT_EQ(notes.seen, (cPaths{u"a", u"a/linked", u"a/linked/file", u"<linked damaged", u"<a", u"b",
                                  u"b/linked", u"b/linked/file", u"<linked damaged", u"<b"}));
}

TEST(Walk, HasNoStackToOverflow)
{
    cFakeVFS files;
    std::u16string path;
    for (size_t level = 0; level < 2000; ++level)
        path += u"d/";
    files.Add(path);
    size_t deepest = 0;
    EXPECT_EQ(WalkFolders(files, *files.GetObjectById(files.kRootId),
                          [&](const sWalkStep &step) {
                              deepest = std::max(deepest, step.level);
                              return eWalk::Continue;
                          }),
              eListing::Complete);
    // The tree is deeper than the walk goes, and as levels start at 0 the last one is one less
    // than their count.
    EXPECT_EQ(deepest, kMostFolderLevels - 1);

    sNotes notes;
    WalkFolders(files, *files.GetObjectById(files.kRootId), notes);
    // Each level has one folder. The deepest one visited is left as damaged because its content is
    // not walked, and the others are left as complete.
    EXPECT_EQ(static_cast<size_t>(std::ranges::count(notes.seen, u"<d")), kMostFolderLevels - 1);
    EXPECT_EQ(std::ranges::count(notes.seen, u"<d damaged"), 1);
}

} // namespace
} // namespace tessaro
