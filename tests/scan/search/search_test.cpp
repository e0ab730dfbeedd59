/*
 * Tests search queries by themselves, then the job that runs them over a file system. Find starts
 * the fixture's job at the root, waits until it has ended and takes the view, a file system of its
 * own with one folder that holds the hits. A view can be searched again, so some tests hand the
 * result of one Find to the next. The rest look at how a view's ids and objects relate to the file
 * system below it.
 */
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "scan/search/search_job.h"
#include "scan/search/search_query.h"
#include "scan/store/virtual_rfs.h"
#include "support/failing_io.h"
#include "support/fs/fake_vfs.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using cNames = std::vector<std::u16string>;

TEST(SearchQuery, KeepsTheFilesThatFitAllOfIt)
{
    // Dates in a query mean local time. The zone has to stay set while the table is built and
    // while the queries run, or the limits of a day or month would depend on the machine.
    const cInTimeZone zone(kBerlin);
    const auto at = [](const cDateTime &local) { return UnixTimeLocalToUtc(DateTimeToUnixTime(local)); };
    // Makes the pattern with many stars costly: trying every way to share out 250 letters among
    // them would take far too long. It also begins a name of 260 characters whose last three,
    // "end", are not found.
    const std::u16string manyA(250, u'a');
    // Of several words one is enough: x is not in Annual_Report.DOC, but ann?al* fits. A plain
    // word may stand anywhere, while a pattern has to cover the whole name. A leading ~ can stand
    // for a lost letter, but a lone i is too little for that. Sizes include their limit: 0x10sec
    // is 16 sectors of 512 bytes, so below lets 8192 pass and stops 8193. Bounds that contradict
    // each other do not shut out every file.
    const struct {
        std::u16string query;
        std::u16string name;
        bool matches;
        uint64_t size = 0;
        // A file without a time is not held back by dates: dated:2019 finds it.
        uint32_t modified = kNoTime;
    } cases[] = {
        {u"report", u"Annual_Report.DOC", true},
        {u"ЛЕТО", u"лето 2021.png", true},
        {u"*.doc", u"Annual_Report.DOC", true},
        {u"*.do", u"Annual_Report.DOC", false},
        {u"café", u"Cafe\u0301.txt", true}, // as Macs store it
        {u"cafe\u0301", u"CAFÉ.txt", true},
        {u"caf?.*", u"Cafe\u0301.txt", true},
        {u"ext:о\u0438\u0306", u"a.ОЙ", true},
        {u"x\tann?al*", u"Annual_Report.DOC", true},
        {u"ext:*", u"a.jpg", false},
        {u"*a*a*a*a*a*a*a*a*a*a*a*b", manyA, false},
        {u"end", manyA + u"aaaaaaaend", false},
        {u"img_0003", u"~MG_0003.JPG", true}, // deleted from FAT
        {u"img_0003", u"~MG_0004.JPG", false},
        {u"0003", u"~MG_0003.JPG", true},
        {u"g_0003", u"~MG_0003.JPG", true},
        {u"i", u"~MG_0003.JPG", false},
        {u"img_0003.*", u"~MG_0003.JPG", true},
        {u"*img_0003*", u"~MG_0003.JPG", true},
        {u"*0003", u"~MG_0003.JPG", false},
        {u"pdf", u"~DF1A2B3C4D5E6F70.TMP", false}, // as Windows names its own
        {u"ext:jpg over:1mb", u"a.JPG", true, 1 << 20},
        {u"ext:jpg over:1mb", u"a.JPG", false, (1 << 20) - 1},
        {u"ext:jpg ext:png b", u"a.png", false},
        {u"ext:jpg", u"jpg", false},
        {u"over:2kb below:1kb", u"a", true, 5000},
        {u"below:0x10sec", u"a", true, 8192},
        {u"below:0x10sec", u"a", false, 8193},
        {u"dated:201902", u"a", true, 0, at({2019, 2, 1})},
        {u"dated:201902", u"a", true, 0, at({2019, 2, 28, 23, 59, 59})},
        {u"dated:201902", u"a", false, 0, at({2019, 3, 1})},
        {u"dated:20000229", u"a", false, 0, at({2000, 2, 28})},
        {u"dated:2019", u"a", true},
        {u"dated:2031", u"a", true, 0, at({2031, 12, 31})},
        {u"newer:2019 older:2018", u"a", true, 0, at({2020, 1, 1})},
        {u"newer:20190", u"a", false, 0, at({2018, 12, 31, 23, 59, 59})},
        {u"older:2019", u"a", false, 0, at({2019, 1, 1, 0, 0, 1})},
    };
    for (const auto &one : cases) {
        cFSObject file;
        file.name = one.name;
        file.size = one.size;
        file.modified = one.modified;
        EXPECT_EQ(cSearchQuery(one.query).Matches(file), one.matches) << WideToHostText(one.query);
    }
    // Each of these is void as a whole and not merely without its bad part. 2019 had no 29
    // February, no year has a month 13, and 99999999 TB are about 1.1e20 bytes, more than 64 bits
    // can hold.
    for (const auto *query :
         {u" ", u"foo:bar", u"ext:", u"a:ext:b", u"over:1k", u"over:kb", u"over:-1", u"over:99999999tb",
          u"newer:2106", u"dated:20190229", u"dated:201913", u"older:19"})
        EXPECT_TRUE(cSearchQuery(query).IsEmpty()) << WideToHostText(query);
}

class Search : public testing::Test {
protected:
    Search() { files.Mount(record); }

    // Gives null where nothing was found. A void query does so too: it starts and ends like any
    // other.
    std::unique_ptr<cVSearchRFS> Find(cVFS &where, const std::u16string &query,
                                      cDelObjInfoProvider filter = {})
    {
        EXPECT_TRUE(job.StartSearch({*where.GetObjectById(where.GetRootId()), query, u"Found", filter}));
        // A signal alone does not say that the job is over, so the state is asked again after each
        // one.
        while (!job.HasEnded())
            news.Wait();
        return job.TakeView();
    }
    static std::vector<cFSObject> EntriesOf(cVFS &view, const cFSObject &folder)
    {
        std::vector<cFSObject> entries;
        view.EnumerateFolder(folder, [&](const cFSObject &object) {
            if (!object.IsDotEntry())
                entries.push_back(object);
            return true;
        });
        return entries;
    }
    // The folder of the results has the id 1 in a view, and the hits are numbered from 2.
    static std::vector<cFSObject> ResultsOf(cVFS &view) { return EntriesOf(view, *view.GetObjectById(1)); }
    static cNames NamesIn(cVFS &view)
    {
        cNames names;
        for (const cFSObject &object : ResultsOf(view))
            names.push_back(object.name);
        return names;
    }

    cFailingIO disk{1000};
    sPartRecord record{disk, 0, 1000};
    cFakeVFS files;
    cSignal news;
    // Declared last and therefore destroyed first, while the signal that its callback uses still
    // exists.
    cAsyncSearchJob job{[this] { news.Signal(); }};
};

TEST_F(Search, FindsFilesInATreeThatLoopsAndAgainInWhatItFound)
{
    files.Add(u"notes/a note.txt", "one");
    const uint64_t id = files.Add(u"notes/old/b note.doc", "two").object.id;
    // Makes notes a child of its own subfolder. A walk that did not remember where it had been
    // would go round without end, or find the same two files again and again.
    files.Add(u"notes/old/").children.push_back(files.Add(u"notes/").object.id);
    EXPECT_FALSE(job.StartSearch({files.Entry(id).object, u"note", u"Found"})) << "it is no folder";
    EXPECT_FALSE(Find(files, u"foo:bar"));
    // Only a folder has this name, and folders are no hits.
    EXPECT_FALSE(Find(files, u"old"));

    auto first = Find(files, u"note");
    EXPECT_EQ(NamesIn(*first), (cNames{u"a note.txt", u"b note.doc"}));
    EXPECT_EQ(job.TakeNewResults().size(), 2u);
    const auto second = Find(*first, u"ext:doc");
    // The second view must not depend on the one it was searched in: its base is `files` itself,
    // as checked next.
    first.reset();
    EXPECT_EQ(&second->GetBaseFS(), &files);
    // The single hit has the id 2, so 3 belongs to nothing.
    EXPECT_EQ(second->MapToBaseObjectId(2), id);
    EXPECT_EQ(second->MapToBaseObjectId(3), cVSearchRFS::kNoId);

    const auto clone = second->Clone();
    EXPECT_EQ(clone->GetIdentity(), second->GetIdentity());
    // The path is found in spite of its letter case, the folder's name being "Found".
    const cFSObject hit = *clone->FindObjectByPath(u"/found/B NOTE.DOC", 0);
    // The clone reads through another file system object than `files`, and still gets the same
    // content.
    EXPECT_NE(cVSearchRFS::FindOriginal(hit)->fileSystem, &files);
    EXPECT_EQ(clone->OpenObject(hit)->ReadAll(9), (std::vector<uint8_t>{'t', 'w', 'o'}));
}

TEST_F(Search, KeepsFilesApartThatHaveTheIdOfTheRoot)
{
    for (const auto *name : {u"empty 1", u"empty 2"})
        files.Add(name).object.id = cFakeVFS::kRootId;
    const auto view = Find(files, u"empty");
    const std::vector<cFSObject> hits = ResultsOf(*view);
    ASSERT_EQ(NamesIn(*view), (cNames{u"empty 1", u"empty 2"}));
    EXPECT_NE(hits[0].id, hits[1].id);
    EXPECT_EQ(view->GetObjectById(hits[1].id)->kind, eFsObject::File);
}

TEST_F(Search, StopsAtTenThousand)
{
    // With "last file" 10'001 names contain the word, one more than a search keeps, so it reports
    // more. The pattern file* has to fit from the start of the name and gets exactly 10'000, which
    // must not count as more.
    for (int i = 0; i < 10'000; ++i)
        files.Add(FormatWideText(u"file %d", i));
    files.Add(u"last file");
    EXPECT_EQ(ResultsOf(*Find(files, u"file")).size(), 10'000u);
    EXPECT_TRUE(job.HasFoundMore());
    EXPECT_EQ(ResultsOf(*Find(files, u"file*")).size(), 10'000u);
    EXPECT_FALSE(job.HasFoundMore());
}

TEST_F(Search, AFolderInAViewLeadsBackIntoIt)
{
    files.Add(u"a/b/c", "data");
    cVSearchRFS view(files, u"Found");
    view.AddResult(files.Add(u"a/").object);
    // The subfolder belongs to the view, so that listing can go on from there with the view's ids.
    // The file in it is one of `files`, but its parent id is that of b in the view.
    const cFSObject b = EntriesOf(view, ResultsOf(view).at(0)).at(0);
    EXPECT_EQ(b.fileSystem, &view);
    const cFSObject c = EntriesOf(view, b).at(0);
    EXPECT_EQ(c.fileSystem, &files);
    EXPECT_EQ(c.parentId, b.id);
}

TEST_F(Search, FindsOnlyWhatIsInView)
{
    cVirtualRFS found(eFsType::Ntfs, 5);
    found.Mount(record);
    found.GetStore().PutDataFile(10, {5, u"kept", {1}}, cByteView(std::string_view("x")));
    found.GetStore().PutDataFile(11, {5, u"lost", {1}}, cByteView(std::string_view("x")));
    found.GetStore().AddFlags(11, vrfs_flag::kDeleted);
    found.GetStore().LinkObjectsIntoTree(nullptr);
    const auto all = Find(found, u"*");

    cDelObjInfoProvider filter;
    // The filter has to judge alike in the file system itself and in a view of it, where the hits
    // only stand for the files below.
    for (cVFS *where : std::initializer_list<cVFS *>{&found, all.get()}) {
        filter.SetViewMode(eViewMode::Lost);
        EXPECT_EQ(NamesIn(*Find(*where, u"*", filter)), cNames{u"lost"});
        // If the filter hid this folder in the lost mode, the hits in it could not be reached.
        EXPECT_TRUE(filter.IsInView(*all->GetObjectById(cVSearchRFS::kResultsId)));
        filter.SetViewMode(eViewMode::Available);
        EXPECT_EQ(NamesIn(*Find(*where, u"*", filter)), cNames{u"kept"});
    }

    // Of a former volume all is lost, and its folders' flags know.
    const cDelObjInfoProvider::cFolderFlags former{{5, 1}};
    filter.SetFolderFlags(found, former);
    filter.SetViewMode(eViewMode::Lost);
    EXPECT_EQ(NamesIn(*Find(found, u"*", filter)), (cNames{u"kept", u"lost"}));
}

} // namespace
} // namespace tessaro
