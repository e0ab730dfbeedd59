/*
 * Copies trees from a volume in memory to a real folder and compares names, contents, dates and
 * links with what is expected there. A test fills the fake volume, often puts older files into the
 * target, runs Copy() and then reads Found() for the files and the scripted owner for what was
 * done or went wrong. The groups go from plain copies over taken names, links and failures to hard
 * links and to volumes that a scan put together.
 */
#include "copyout/copy_fixture.h"

#include "base/text/format.h"
#include "copyout/target/copy_data.h"
#include "platform/folders.h"
#include "rawdetect/raw_detect.h"
#include "scan/search/search_view.h"
#include "scan/store/virtual_rfs.h"
#include "support/memory_io.h"

namespace tessaro {
namespace {

using cFound = std::map<std::string, std::string>;
using cResults = cScriptedOwner::cResults;

class TreeCopy : public cCopyTest {
protected:
    void MakeTarget(const std::string &path, std::string_view content)
    {
        std::filesystem::create_directories(std::filesystem::path(folder / "target/" + path).parent_path());
        WriteContent(folder / "target/" + path, content);
    }
    // Adds a plain file first, so that the folders above it come into being as usual, and then
    // turns it into a link. The reference leads to the entry in the volume, so a caller can still
    // change it.
    cFakeVFS::sEntry &AddLink(std::u16string_view path, std::u16string_view target)
    {
        cFakeVFS::sEntry &link = files.Add(path);
        link.object.kind = eFsObject::Link;
        link.object.linkTarget = target;
        return link;
    }
};

TEST_F(TreeCopy, BringsEverythingWithItsDates)
{
    files.Add(u"Documents/letter.txt", "Dear Sir").object.modified = 1000000000;
    // Writing into a folder changes its date, so this date survives only if the job sets it after
    // everything inside has been written.
    files.Add(u"Documents/").object.modified = 1100000000;
    files.Add(u"Documents/old/empty").object.accessed = 1200000000;
    files.Add(u"nothing in it/");
    AddLink(u"Documents/link", u"../Documents/letter.txt");
    Copy();

    EXPECT_EQ(platform::InfoOf(folder / "target/Documents/letter.txt").modified, 1000000000);
    EXPECT_EQ(platform::InfoOf(folder / "target/Documents").modified, 1100000000);
    EXPECT_EQ(platform::InfoOf(folder / "target/Documents/old/empty").accessed, 1200000000);
    EXPECT_EQ(Found(), (cFound{{"Documents/letter.txt", "Dear Sir"},
                               {"Documents/old/empty", ""},
                               {"Documents/link", "-> ../Documents/letter.txt"}}));
    // Only the two files count as done, not the link or the folders. Found() lists no folders
    // either, so the empty one does not show above.
    EXPECT_EQ(owner.done.size(), 2u);
    EXPECT_EQ(owner.problems, cResults());
}

TEST_F(TreeCopy, CopiesWhatWasChosenAndASingleFileToThePathItself)
{
    files.Add(u"a/one.txt", "1");
    files.Add(u"a/two.txt", "22");
    files.Add(u"b/three.txt", "333");
    struct sChosen : cFileCopyFilter {
        // OneByOne opens "a" without choosing its content, so "one.txt" and "two.txt" are each
        // asked about and only the second is taken. "b" is taken whole, and "three.txt" passes
        // because isInWhole is then true.
        eChosen Accept(const cFSObject &object, bool isInWhole) override
        {
            if (object.name == u"a")
                return eChosen::OneByOne;
            return isInWhole || object.name == u"two.txt" || object.name == u"b" ? eChosen::Whole
                                                                                 : eChosen::No;
        }
    } chosen;
    Copy({.sources = {Object(u"/a"), Object(u"/b")}, .selection = &chosen, .sumsUpFirst = true});
    EXPECT_EQ(Found(), (cFound{{"a/two.txt", "22"}, {"b/three.txt", "333"}}));
    // Only the chosen files are summed up: 2 bytes of "two.txt" and 3 of "three.txt".
    EXPECT_EQ(owner.totalSize, 5u);

    sCopyTask large{.sources = {Root()}, .target = Target() + u"/large"};
    // "one.txt" with its single byte falls to the size and "three.txt" to the mask, which ignores
    // case, so "two.txt" remains.
    large.options.minSize = 2;
    large.options.excludeMasks = u"THR*";
    Copy(large);
    EXPECT_EQ(Found("target/large"), (cFound{{"a/two.txt", "22"}}));

    // With a single file as source the last part of the target is its new name, colon included,
    // and "new" is made on the way.
    Copy({.sources = {Object(u"/a/one.txt")}, .target = Target() + u"/new/chosen: name"});
    EXPECT_EQ(Found("target/new"), (cFound{{"chosen: name", "1"}}));
}

// Whatever the disk calls its files, they arrive, below the target and nowhere else.
TEST_F(TreeCopy, BringsFilesOfHostileNames)
{
    // Each of these characters takes three bytes in UTF-8, so the name has 900 bytes where Linux
    // file systems commonly allow 255. The two long names differ only near their end and must
    // still be two files after they are shortened.
    const std::u16string longName(300, u'語');
    const char16_t *names[] = {u"..",     u".. ",  u"...",  u"",     u" ",    u"a/b",    u"CON",
                               u"bell\a", u"twin", u"twin", u"Twin", u".. /", u"..\x01."};
    for (const char16_t *name : names) {
        // Entries are added under a plain path and renamed afterwards. That way the slashes and
        // dots of the names do not act as a path, and the next round gets a new "file" and a new
        // "x".
        files.Add(u"folder/file", "1").object.name = name;
        files.Add(u"folder/x/in folder", "2");
        files.Add(u"folder/x/").object.name = name;
    }
    files.Add(u"folder/file", "1").object.name = longName + u".txt";
    files.Add(u"folder/file", "1").object.name = longName + u"!.txt";
    // Thirteen names give a file and a folder with one file each, and the long names two more
    // files. The content of the folder ".." is left out, which makes 27.
    const size_t count = 2 * std::size(names) + 2 - 1; // a folder ".." is the way up

    WriteContent(folder / "before", "keep me");
    Copy();
    EXPECT_EQ(owner.problems, cResults());
    EXPECT_EQ(owner.done.size(), count);
    EXPECT_EQ(Found().size(), count);
    // Looks at the parent of the target as well, where only "before" may be added to the copied
    // files.
    EXPECT_EQ(Found("").size(), count + 1) << "something lies outside";
    EXPECT_EQ(ContentOf(folder / "before"), "keep me");
}

TEST_F(TreeCopy, FollowsPathsOfAnyLengthButNoCircles)
{
    // Forty levels of 201 characters make 8040, more than the 4096 bytes that Linux takes as one
    // path.
    std::u16string path;
    for (int level = 0; level < 40; ++level)
        path += std::u16string(200, u'd') + u'/';
    files.Add(path + u"bottom", "here");
    // The first 201 characters are the topmost folder, which becomes a child of the deepest one
    // and so closes a circle.
    files.Entry(files.Add(path).object.id).children.push_back(files.Add(path.substr(0, 201)).object.id);
    Copy();
    ASSERT_EQ(owner.problems.size(), 1u); // of the folder that claims to hold one of those above it
    EXPECT_EQ(owner.problems[0].second, eCopyResult::DoneWithReadErrors);
    EXPECT_EQ(owner.done.size(), 1u);

    std::error_code error;
    platform::cFolder deep = platform::cFolder::Open(folder / "target", error);
    // Goes down one folder at a time, since the whole path would be too long for a single call.
    for (int level = 0; level < 40; ++level)
        deep = deep.OpenFolder(std::string(200, 'd'), error);
    EXPECT_EQ(deep.InfoOf("bottom").size, 4u);
}

TEST_F(TreeCopy, SaysOnceOfEachDamagedFolderThatItIs)
{
    files.Add(u"damaged/sound/file", "1");
    // A folder that is none counts as not read, while one whose listing is merely damaged still
    // yields what it holds. The reports come from the inside out, since the fault of a folder is
    // told after its content.
    files.Add(u"damaged/sound/lost/").ends = eListing::NotFolder;
    files.Add(u"damaged/").ends = eListing::Damaged;
    files.Entry(cFakeVFS::kRootId).ends = eListing::Damaged;
    Copy();
    EXPECT_EQ(Found(), (cFound{{"damaged/sound/file", "1"}}));
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/damaged/sound/lost", eCopyResult::SourceNotRead},
                                        {Target() + u"/damaged", eCopyResult::DoneWithReadErrors},
                                        {Target(), eCopyResult::DoneWithReadErrors}}));
}

// --- Names that are taken

TEST_F(TreeCopy, TouchesFilesThatWereThereOnlyWhenAskedTo)
{
    struct sCase {
        eConflictAnswer answer;
        cFound found;
        std::vector<eResolved> told;
    };
    const cFound replaced{{"a.txt", "new one"}}, kept{{"a.txt", "old"}};
    const sCase cases[] = {
        {eConflictAnswer::KeepExisting, kept, {eResolved::Skipped}},
        {eConflictAnswer::Replace, replaced, {eResolved::Replaced}},
        {eConflictAnswer::KeepBoth, {{"a.txt", "old"}, {"a(1).txt", "new one"}}, {eResolved::GotNewName}},
        {eConflictAnswer::ReplaceSmaller, replaced, {eResolved::Replaced}},
        {eConflictAnswer::ReplaceOfOtherSize, replaced, {eResolved::Replaced}},
        {eConflictAnswer::ReplaceOlder, kept, {eResolved::Skipped}},
        {eConflictAnswer::Abort, kept, {}},
        {eConflictAnswer::Ask, kept, {}},
    };
    // The new file has 7 bytes and is one second older than the one in the target, which has 3. So
    // ReplaceSmaller and ReplaceOfOtherSize replace it, and ReplaceOlder keeps it.
    files.Add(u"a.txt", "new one").object.modified = 1000000000;
    for (const sCase &each : cases) {
        // Each answer is given once by the owner when asked and once by the task beforehand, and
        // both ways must lead to the same result.
        for (const bool isAsked : {true, false}) {
            std::filesystem::remove_all(folder / "target");
            MakeTarget("a.txt", "old");
            std::error_code error;
            platform::cFile::Open(folder / "target/a.txt", platform::cFile::eAccess::Read, error)
                .SetTimes({1000000001, {}});
            owner.conflicts.clear();
            owner.onOverwrite = [&](std::u16string_view path) {
                EXPECT_EQ(path, Target() + u"/a.txt");
                return sOverwriteAnswer{each.answer};
            };
            Copy({.conflictAnswer = isAsked ? eConflictAnswer::Ask : each.answer, .tellsConflicts = true});
            EXPECT_EQ(Found(), each.found) << static_cast<int>(each.answer);
            std::vector<eResolved> told;
            for (const auto &[path, how] : owner.conflicts)
                told.push_back(how);
            EXPECT_EQ(told, each.told) << static_cast<int>(each.answer);
        }
    }
}

TEST_F(TreeCopy, EndsWhenTheOverwriteQuestionIsGivenUp)
{
    files.Add(u"a.txt", "new");
    files.Add(u"b.txt", "new");
    MakeTarget("a.txt", "old");
    Copy();
    // "b.txt" meets no other file, yet it is missing too: giving up the question ends the whole
    // copy, not just one file.
    EXPECT_EQ(Found(), (cFound{{"a.txt", "old"}}));
}

TEST_F(TreeCopy, KeepsBothOfTwoRecoveredFilesOfOneName)
{
    files.Add(u"a.txt", "first").object.name = u"A.txt";
    files.Add(u"a.txt", "second");
    files.Add(u"a.txt", "third").object.name = u"a.txt ";
    files.Add(u"folder/a.txt", "fourth");
    files.Add(u"x/a.txt", "fifth");
    files.Add(u"x/").object.name = u"folder";
    // Replace is meant for files that were there before the copy. "fourth" and "fifth" both come
    // from the volume, so neither may replace the other, though their two folders become one.
    Copy({.conflictAnswer = eConflictAnswer::Replace});
    EXPECT_EQ(Found(), (cFound{{"A.txt", "first"},
                               {"a.txt", "second"},
                               {"a.txt ", "third"},
                               {"folder/a.txt", "fourth"},
                               {"folder/a(1).txt", "fifth"}}));
}

TEST_F(TreeCopy, TellsOfADamagedFileUnderTheNameThatItGot)
{
    files.Add(u"film", "damaged").readableBytes = 3;
    const std::pair<eConflictAnswer, std::u16string_view> cases[] = {
        {eConflictAnswer::Replace, u"/film"}, {eConflictAnswer::KeepBoth, u"/film(1)"}};
    for (const auto &[answer, name] : cases) {
        // The first round replaced "film", so it is put back and the name is taken again in the
        // second.
        MakeTarget("film", "old");
        owner.problems.clear();
        Copy({.conflictAnswer = answer});
        EXPECT_EQ(owner.problems,
                  (cResults{{Target() + std::u16string(name), eCopyResult::DoneWithReadErrors}}));
    }
}

TEST_F(TreeCopy, WritesThroughNoLinkAndIntoNoFile)
{
    std::filesystem::create_directories(folder / "target");
    WriteContent(folder / "precious", "keep me");
    // Followed as a folder, this link leads out of the target to where "precious" lies, and
    // "planted/precious" would overwrite that file. The next link would do the same to a file
    // written through it.
    std::filesystem::create_symlink("..", folder / "target/planted");
    std::filesystem::create_symlink("../precious", folder / "target/file");
    MakeTarget("folder", "a file");

    files.Add(u"planted/precious", "1");
    files.Add(u"file", "2");
    files.Add(u"folder/x", "3");
    // A recovered link is as dangerous as a planted one: the folder of the same name must not be
    // written through it. Its target would lie above the root, so it is held at "." instead.
    AddLink(u"recovered", u"..");
    files.Add(u"x/precious", "4");
    files.Add(u"x/").object.name = u"recovered";
    Copy({.conflictAnswer = eConflictAnswer::Replace});

    EXPECT_EQ(ContentOf(folder / "precious"), "keep me");
    EXPECT_EQ(Found(), (cFound{{"planted", "-> .."},
                               {"planted(1)/precious", "1"},
                               {"file", "-> ../precious"},
                               {"file(1)", "2"},
                               {"folder", "a file"},
                               {"folder(1)/x", "3"},
                               {"recovered", "-> ."},
                               {"recovered(1)/precious", "4"}}));
}

TEST_F(TreeCopy, MakesLinksThatLeadWhereTheyDidInsideTheTarget)
{
    files.Add(u"Users/anna/a.txt", "a");
    // Outside Ext a backslash separates folders and becomes a slash. Absolute targets become
    // relative to the folder of the link, so "/Users/anna/a.txt" seen from "Users/anna" is just
    // "a.txt". Steps above the root are dropped: "/../../etc" means "/etc", which from
    // "Users/anna" is "../../etc".
    AddLink(u"Users/relative", u"anna\\a.txt");
    AddLink(u"Users/anna/near", u"/Users/anna/a.txt");
    AddLink(u"Users/anna/far", u"/../../etc");
    AddLink(u"junction", u"/Users");
    AddLink(u"Users/up", u"..\\..\\..\\etc");
    Copy();
    EXPECT_EQ(Found(), (cFound{{"Users/anna/a.txt", "a"},
                               {"Users/relative", "-> anna/a.txt"},
                               {"Users/anna/near", "-> a.txt"},
                               {"Users/anna/far", "-> ../../etc"},
                               {"Users/up", "-> ../etc"},
                               {"junction", "-> Users"}}));

    // With "anna" as the source the links lie one level higher in the target, so the way to "etc"
    // needs one step up instead of two.
    Copy({.sources = {Object(u"Users/anna")}, .target = Target() + u"2"});
    EXPECT_EQ(Found("target2"),
              (cFound{{"anna/a.txt", "a"}, {"anna/near", "-> a.txt"}, {"anna/far", "-> ../etc"}}));

    // On Ext a backslash is an ordinary character of a name, so it must not become a slash.
    files.type = eFsType::Ext;
    Copy({.sources = {Object(u"Users/relative")}, .target = Target() + u"3"});
    EXPECT_EQ(Found("target3").at("relative").find('/'), std::string::npos) << "there it is part of a name";
}

TEST_F(TreeCopy, MakesNoLinksThatLeadOutOfTheTargetThroughOthers)
{
    files.type = eFsType::Ext;
    files.Add(u"srv/releases/5/bin/tool", "5");
    files.Add(u"srv/releases/shared/conf", "c");
    AddLink(u"srv/current", u"releases/5");
    // "current" leads to "releases/5", so the step up arrives in "releases" and the result is
    // "releases/shared/conf". Shortening the text alone would give "shared/conf", which does not
    // exist in "srv".
    AddLink(u"srv/conf", u"current/../shared/conf"); // beside what "current" leads to
    AddLink(u"srv/tool", u"current/bin/tool");
    AddLink(u"x/y/up", u"../..");
    // "up" already leads to the root, so the further steps up are dropped and "../.." remains.
    // "further" goes through this link in turn and arrives at "etc/passwd" below the root.
    AddLink(u"x/y/out", u"up/../..");
    AddLink(u"x/y/further", u"out/../../etc/./passwd");
    // Leads through itself, so following links has to come to an end here too.
    AddLink(u"x/loop", u"loop/../loop/..");
    Copy();
    const cFound found = Found();
    EXPECT_EQ(found.at("srv/conf"), "-> releases/shared/conf");
    EXPECT_EQ(found.at("srv/tool"), "-> current/bin/tool");
    EXPECT_EQ(found.at("x/y/out"), "-> ../..");
    EXPECT_EQ(found.at("x/y/further"), "-> ../../etc/passwd");
    EXPECT_EQ(ContentOf(folder / "target/srv/conf"), "c");
    const std::string target = std::filesystem::canonical(folder / "target");
    for (const auto &[path, content] : found) {
        // Follows the links on the disk as far as they exist, so the check covers where a path
        // really ends and not just its text. The weak form also accepts ends that do not exist.
        const std::string end = std::filesystem::weakly_canonical(target + '/' + path);
        EXPECT_TRUE(end.starts_with(target)) << path << content;
    }
}

TEST_F(TreeCopy, WritesWhereALinkLedWhenItIsToMakeNone)
{
    using namespace std::string_literals;
    AddLink(u"link", u"a/ü");
    // After the marker comes the byte order mark FF FE and the target in UTF-16 with the low byte
    // first, closed by a zero character. The suffix s keeps the zero bytes, at which a plain
    // literal would end.
    const cFound asFile{{"link", "!<symlink>\xFF\xFE"s + "a\0/\0\xFC\0\0\0"s}};
    Copy({.flags = copy_flag::kLinks});
    EXPECT_EQ(Found(), asFile);
    // This time a link would be made, but the file of the first copy has the name and is kept.
    Copy({.conflictAnswer = eConflictAnswer::KeepExisting});
    EXPECT_EQ(Found(), asFile);
    // With no flags the link is passed over silently, and no target folder is made for nothing.
    Copy({.target = Target() + u"2", .flags = 0});
    EXPECT_FALSE(std::filesystem::exists(folder / "target2"));
    EXPECT_EQ(owner.problems, cResults());
}

// --- Failures

TEST_F(TreeCopy, ReportsDamagedEntriesAndLinksWithoutATarget)
{
    files.Add(u"bad").object.kind = eFsObject::Bad;
    AddLink(u"link", u"");
    Copy();
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/bad", eCopyResult::SourceNotOpened},
                                        {Target() + u"/link", eCopyResult::SourceNotOpened}}));
}

// What stands in the target at any moment is what a killed program leaves.
TEST_F(TreeCopy, GivesAFileItsNameOnlyWhenItIsWhole)
{
    // Two pieces, so that the first report comes while the file is still incomplete.
    const std::string film(2 * cDataCopier::kPiece, 'x');
    files.Add(u"film.mkv", film);
    MakeTarget("film.mkv.partial", "of an earlier run");
    std::vector<std::string> meanwhile;
    owner.onProgress = [&](double) {
        // Only the first report is of interest, since the file may have its final name by a later
        // one.
        if (meanwhile.empty())
            for (const auto &[name, content] : Found())
                meanwhile.push_back(name);
    };
    Copy();
    // The file of the earlier run is not touched, so the new one is written as "film.mkv.partial1"
    // until it is whole.
    EXPECT_EQ(meanwhile, (std::vector<std::string>{"film.mkv.partial", "film.mkv.partial1"}));
    EXPECT_TRUE(Found() == (cFound{{"film.mkv", film}, {"film.mkv.partial", "of an earlier run"}}));
}

TEST_F(TreeCopy, LeavesNothingBehindOfAFileThatCannotBeRead)
{
    for (const auto answer : {eConflictAnswer::KeepBoth, eConflictAnswer::Replace}) {
        MakeTarget("a.txt", "old");
        // Each round adds one more "a.txt" to the volume, so the first copy reports one problem
        // and the second two, three in all.
        files.Add(u"a.txt", "damaged").readableBytes = 3;
        Copy({.flags = 0, .conflictAnswer = answer});
        EXPECT_EQ(Found(), (cFound{{"a.txt", "old"}}));
    }
    EXPECT_EQ(owner.problems.size(), 3u);
    EXPECT_EQ(owner.problems[0], std::pair(Target() + u"/a.txt", eCopyResult::SourceNotRead));

    sCopyTask task{.flags = 0, .conflictAnswer = eConflictAnswer::Replace};
    task.options.deleteFailedFiles = false;
    Copy(task);
    // When failed files are kept, the 3 readable bytes of both get names of their own. Even with
    // Replace a failed file does not take the place of the old one.
    EXPECT_EQ(Found(), (cFound{{"a.txt", "old"}, {"a(1).txt", "dam"}, {"a(2).txt", "dam"}}));
}

// --- What files have beside their data

TEST_F(TreeCopy, LinksFilesOfSeveralNamesInsteadOfCopyingThemAgain)
{
    const uint64_t id = files.Add(u"a/one", "data").object.id;
    files.Entry(id).object.attributes = fs_attribute::kHardLinked;
    // The same file now has one name in "a" and the same name twice in "b", so three places must
    // share one content.
    files.Entry(files.Add(u"b/").object.id).children = {id, id};
    MakeTarget("b/one", "old");
    // A stranger's file in the folder ".hlDedup" has to survive, and the job may leave nothing of
    // its own beside it.
    MakeTarget(".hlDedup/0000000000000007", "of someone else");
    Copy({.flags = copy_flag::kLinkFiles, .conflictAnswer = eConflictAnswer::Replace});

    EXPECT_EQ(Found(), (cFound{{"a/one", "data"},
                               {"b/one", "data"},
                               {"b/one(2)", "data"}, // the first number was on its way to replace the old one
                               {".hlDedup/0000000000000007", "of someone else"}}));
    // Equal inode numbers prove that these are names of one file and not copies with the same
    // content.
    const uint64_t inode = platform::InfoOf(folder / "target/a/one").inode;
    EXPECT_EQ(platform::InfoOf(folder / "target/b/one").inode, inode);
    EXPECT_EQ(platform::InfoOf(folder / "target/b/one(2)").inode, inode);
}

TEST_F(TreeCopy, CopiesOrLinksFoldersOfSeveralNames)
{
    files.Add(u"a/x/shared/file", "data");
    const uint64_t id = files.Add(u"a/x/shared/").object.id;
    files.Entry(id).object.attributes = fs_attribute::kHardLinked;
    files.Entry(files.Add(u"b/").object.id).children = {id};
    // The folder also contains itself, which must end the descent and not fill the target.
    files.Entry(id).children.push_back(id);
    Copy({.sumsUpFirst = true});
    // Without linking, the 4 bytes are copied for "a/x" and again for "b", and the sum made
    // beforehand has to say so.
    EXPECT_EQ(owner.totalSize, 8u) << "the file is copied twice";
    EXPECT_EQ(Found(), (cFound{{"a/x/shared/file", "data"}, {"b/shared/file", "data"}}));

    MakeTarget("linked/b/shared", "a file");
    Copy({.target = Target() + u"/linked", .flags = copy_flag::kLinkFolders});
    // The content is kept once, in a folder named after the id in 16 hexadecimal digits, and each
    // place gets a link to it. "a/x" is two levels deep and needs "../../", while "b" needs "../";
    // there the name is taken by a file, hence "shared(1)".
    const std::string kept = ".hlFolders/" + WideToHostText(FormatWideText(u"%016llx", id));
    EXPECT_EQ(Found("target/linked"), (cFound{{kept + "/file", "data"},
                                              {"a/x/shared", "-> ../../" + kept},
                                              {"b/shared", "a file"},
                                              {"b/shared(1)", "-> ../" + kept}}));
}

TEST_F(TreeCopy, SetsDamagedFilesApartWhenAskedTo)
{
    files.Add(u"folder/good", "good");
    files.Add(u"folder/bad", std::string(1000, 'x')).readableBytes = 0;
    MakeTarget("$BadFiles/folder/bad", "old");
    Copy({.flags = copy_flag::kTolerant | copy_flag::kSetBadFilesApart});
    // What cannot be read is filled with blocks of 512 bytes: the 16 characters of the marker and
    // 496 zeros. Two of them make 1024 bytes, cut to the 1000 of the file.
    const std::string marker = "*BadData IsHere*" + std::string(496, '\0');
    EXPECT_EQ(Found(), (cFound{{"folder/good", "good"},
                               {"$BadFiles/folder/bad", "old"},
                               {"$BadFiles/folder/bad(1)", (marker + marker).substr(0, 1000)}}));
    // The report names the place where the file belongs, not the one below "$BadFiles" where it
    // was put.
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/folder/bad", eCopyResult::DoneWithReadErrors}}));
}

// --- What a scan found

// An SSD erases the place of a deleted file, and keeps its name and size.
TEST_F(TreeCopy, TellsOfFilesThatCameBackAsZeros)
{
    // The memory behind the disk is all zeros, so every file that has a place on it reads as
    // zeros.
    cFailingIO erased(std::make_unique<cMemoryIO>(std::vector<uint8_t>(100 * kBlockSize)));
    sPartRecord ssd(erased, 0, 100);
    // The tables of file types let the copy see that a "JPG" cannot begin with zeros. That is how
    // "lost.JPG" is noticed without being marked as deleted.
    auto types = std::make_unique<cRawFileHeaderMapStorageExtension>();
    cIRawDetect().ExportTypeTables(types->CreateStorage());
    ssd.SetExtension(std::move(types));
    cVirtualRFS found(eFsType::Ntfs, 5);
    ASSERT_TRUE(found.Mount(ssd));
    const auto add = [&](uint64_t id, const char16_t *name, const cExtentMap &runs, uint16_t flags) {
        found.GetStore().PutFile(id, {5, name, {1'600'000'000}}, runs)->flags |= flags;
    };
    cExtentMap runs, hole;
    runs.AppendRun(10 * kBlockSize, 5 * kBlockSize);
    // A hole reads as zeros without having a place on the disk, so its zeros say nothing about
    // erasure even when the file is deleted.
    hole.AppendRun(kSparse, 5 * kBlockSize);
    add(10, u"zeros by nature", runs, 0);
    add(11, u"deleted", runs, vrfs_flag::kDeleted);
    add(12, u"deleted, under another", runs, vrfs_flag::kDeleted | vrfs_flag::kOverwritten);
    add(13, u"deleted hole", hole, vrfs_flag::kDeleted);
    add(14, u"lost.JPG", runs, 0);
    // Until now the files only carry the number 5 of their parent, so the tree is built before the
    // folder 5 is copied.
    found.GetStore().LinkObjectsIntoTree(nullptr);
    Copy({.sources = {*found.GetObjectById(5)}});
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/deleted", eCopyResult::DoneBlank},
                                        {Target() + u"/deleted, under another", eCopyResult::DoneBlank},
                                        {Target() + u"/lost.JPG", eCopyResult::DoneBlank}}));
    // Done are "zeros by nature" and "deleted hole"; the three blank files count as problems only.
    EXPECT_EQ(owner.done.size(), 2u);
}

TEST_F(TreeCopy, KnowsWhatAScanTookForDeletedOverwrittenOrEncrypted)
{
    cVirtualRFS found(eFsType::Ntfs, 5);
    ASSERT_TRUE(found.Mount(record));
    cExtentMap runs;
    runs.AppendRun(10 * kBlockSize, kBlockSize);
    found.GetStore().PutFile(10, {5, u"there", {}}, runs);
    found.GetStore().PutFile(11, {5, u"deleted", {}}, runs)->flags |= vrfs_flag::kDeleted;
    cExtentMap withKeys = runs;
    withKeys.AppendRun(0, 1);
    // The encrypted file has its data in block 10 and its keys in block 20, so the blocks found in
    // the copy tell which part went where.
    withKeys.AppendRun(20 * kBlockSize, kBlockSize);
    found.GetStore().PutFile(12, {5, u"encrypted", {}}, withKeys)->flags |= vrfs_flag::kEncrypted;
    found.GetStore().PutFile(13, {5, u"without keys", {}}, runs)->flags |= vrfs_flag::kEncrypted;
    found.GetStore().PutFile(14, {5, u"under others", {}}, runs)->flags |= vrfs_flag::kOverwritten;
    found.GetStore().LinkObjectsIntoTree(nullptr);
    // The files 11 and 14 keep the mark, and they are the two that the second copy brings.
    for (const uint64_t id : {10, 12, 13}) // the store takes files without times for deleted
        found.GetStore().FindObject(id)->flags &= static_cast<uint16_t>(~vrfs_flag::kIncomplete);

    sCopyTask task{.sources = {*found.GetObjectById(5)}};
    task.options.copyDeleted = false;
    Copy(task);
    const auto copied = Found();
    ASSERT_EQ(copied.size(), 2u);
    EXPECT_EQ(NumberOfBlock(copied.at("there")), 10);
    const cByteView backup(copied.at("encrypted"));
    // An encrypted file arrives as a backup that wraps its data: block 10 begins after 66 bytes,
    // and the block with the keys comes last.
    EXPECT_EQ(NumberOfBlock(backup.Sub(66, kBlockSize)), 10);
    EXPECT_EQ(NumberOfBlock(backup.Sub(backup.Size() - kBlockSize)), 20);
    EXPECT_EQ(owner.problems, (cResults{{Target() + u"/encrypted", eCopyResult::DoneStillEncrypted},
                                        {Target() + u"/without keys", eCopyResult::EncryptionNotKnown}}));

    // The reverse of the first copy: what was left out there is brought now, and what was brought
    // is left out.
    task.options = {.copyExisting = false, .copyDeleted = true};
    task.target = Target() + u"/deleted";
    Copy(task);
    EXPECT_EQ(Found("target/deleted").size(), 2u);
    EXPECT_EQ(owner.problems.back(),
              std::pair(Target() + u"/deleted/under others", eCopyResult::DoneOverwritten));

    // The same file from the list of what a search found.
    cVSearchRFS view(found, u"Found");
    // Reached through the list of a search, the file has to give the same bytes as it did from its
    // own folder.
    view.AddResult(*found.GetObjectById(12));
    Copy({.sources = {*view.FindObjectByPath(u"/Found/encrypted", 0)}, .target = Target() + u"/single/file"});
    EXPECT_TRUE(Found("target/single").at("file") == copied.at("encrypted"));
}

} // namespace
} // namespace tessaro
