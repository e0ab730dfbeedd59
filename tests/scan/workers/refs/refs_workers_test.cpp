/*
 * Feeds images of ReFS volumes to the scan workers and checks which volumes, files, flags and
 * bytes come out. The fixture notes which 4 KiB blocks of an image hold data; Feed shows them to a
 * new worker, Build turns what the worker gathered into a result, and Scan does both. Most tests
 * patch image bytes first and compare the listing afterwards. References to a found file system
 * point into the fixture's results, so the next Build ends their life. The last tests run the
 * whole scan instead, on foreign volumes and on a deduplicated NTFS one.
 */
#include "fs/refs/refs_image.h"

#include "fs/detection/detect_manager.h"
#include "io/streams/mem_io_target.h"
#include "scan/core/uni_scan.h"
#include "scan/workers/refs/refs2_worker.h"
#include "scan/workers/refs/refs_worker.h"
#include "scan/workers/scan_workers.h"
#include "support/fs/damage.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {
namespace {

// With Yes, Feed first lets the worker import the volume that detection finds, then leaves out the
// blocks this volume uses. With No, the worker has nothing but the raw blocks.
enum class eMounted { No, Yes };

// Cancels after a set number of reports: with a patience of 5 the first four calls return true and
// the fifth false. The count keeps falling, so later calls refuse too until a test sets patience
// again.
struct cPerson : cProgressNotifyTarget {
    bool ReportPercent(double) override { return --patience > 0; }
    int64_t patience = INT64_MAX;
};

// The volume's own files of version 1.
bool IsOfVolume(std::string_view path) { return path.starts_with("File System Metadata"); }

bool Has(const std::string &line, std::string_view text) { return line.find(text) != line.npos; }

// GoogleTest makes a new fixture, and so a fresh image, for each test and parameter. Patches to
// the image therefore last through the scans of one test but do not reach the next.
class ReFsScan : public testing::TestWithParam<const char *> {
protected:
    ReFsScan() : isVersion1(image.IsVersion1()), blockSize(image->GetBlockSize())
    {
        const std::string zeros(4096, '\0');
        for (uint64_t at = 0; at < image.Bytes().Size(); at += zeros.size()) {
            if (image.Bytes().Sub(at, zeros.size()) != zeros)
                written.push_back(at / kBlockSize);
        }
    }

    // Attaches to the current range, so Feed, or the test itself, must have filled that before; an
    // empty optional must not be dereferenced here.
    std::unique_ptr<cVRFSUniScanWorker> MakeWorker()
    {
        std::unique_ptr<cVRFSUniScanWorker> made = std::make_unique<cVRFSUniScanWorkerReFS2>();
        if (isVersion1)
            made = std::make_unique<cVRFSUniScanWorkerReFS>();
        EXPECT_TRUE(made->Attach(*range, {}));
        return made;
    }

    // Shows a new worker the blocks that are not zeros, but for those that a mounted volume uses.
    void Feed(eMounted mounted)
    {
        range.emplace(*image.disk, skipped, image.record.GetBlockCount() - skipped);
        worker = MakeWorker();
        sFreeSpaceHolder space;
        // If nothing is detected, or the import gives no map, space stays at its default and the
        // feeding goes on with what that leaves.
        if (const auto volume = mounted == eMounted::Yes ? cVFSDetectManager().Detect(*range) : nullptr)
            space = worker->MapIntactVolume(*volume, person).value_or(sFreeSpaceHolder());
        const cBitMap unused;
        // The bytes are taken from the image now, so patches made since the constructor count.
        // Sector numbers are passed relative to the range: with skipped at 24, sector 32 of the
        // image goes in as 8.
        for (const uint64_t sector : written) {
            if (sector >= skipped && !space.used.TestBit(sector / space.sectorsPerUnit))
                worker->ScanSectors(
                    {image.Bytes().Data() + sector * kBlockSize, sector - skipped, 8, 256, unused});
        }
    }
    // Wants exactly one result; at(0) throws if there is none, which ends the test before a
    // missing file system is used. Tests that expect no result, or several, call BuildResults and
    // CollectResults themselves. The assignment frees the former results, and with them what
    // earlier calls returned.
    cVirtualRFS &Build(eImported imported = eImported::HandOver)
    {
        worker->BuildResults(nullptr, person, imported);
        results = worker->CollectResults();
        EXPECT_EQ(results.size(), 1u);
        return *results.at(0).fileSystem;
    }
    cVirtualRFS &Scan(eMounted mounted)
    {
        Feed(mounted);
        return Build();
    }

    // The predicate holds a reference to the file system, so it must not be kept beyond the next
    // Build.
    static cIsDeleted IsDeletedIn(cVirtualRFS &found)
    {
        return [&found](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kDeleted) != 0;
        };
    }
    static cLines List(cVirtualRFS &found) { return ListFileSystem(found, IsDeletedIn(found)); }

    // What the pages alone give: no links and no empty files.
    cLines ListOfPages() const
    {
        cLines lines = ListOfReFs(GetParam(), eListed::LiveAndDeleted);
        std::erase_if(
            lines, [](const std::string &line) { return Has(line, "\tlink\t") || Has(line, "empty.txt"); });
        return lines;
    }

    // Counts the files that read as a file of the list does, and fails for those that read as none.
    size_t CountRightFiles(cVirtualRFS &found) const
    {
        // A found file may have lost its name or folder, so it is matched by the hash in the last
        // field of its line and not by its path. Files that do not open are left out: losing a
        // file is allowed here, reading it wrongly is not.
        const cLines list = ListOfPages();
        return static_cast<size_t>(std::ranges::count_if(ListFileSystem(found), [&](const std::string &line) {
            if (!Has(line, "\tfile\t") || Has(line, "does not open") || Has(line, "Volume Direct IO"))
                return false;
            const std::string hash = line.substr(line.rfind('\t'));
            EXPECT_TRUE(std::ranges::any_of(list, [&](const std::string &one) {
                return one.ends_with(hash);
            })) << line;
            return true;
        }));
    }

    // Must stay ahead of isVersion1 and blockSize: members are initialised in the order of
    // declaration, and both of these are read from the image.
    cReFsImage image{GetParam()};
    const bool isVersion1;
    const uint32_t blockSize;
    // Gathered once, from the image before a test patches it. A block that was empty then is not
    // shown even if a test fills it later, and one that a test clears is still shown, as zeros.
    // Some tests replace or reverse the list to choose what the worker sees.
    std::vector<uint64_t> written; // the first sectors of such blocks of 4 KiB
    uint64_t skipped = 0;          // sectors before the range
    cPerson person;
    // Declared before the worker that is attached to it, so that it is destroyed after that
    // worker.
    std::optional<sPartRecord> range;
    std::unique_ptr<cVRFSUniScanWorker> worker;
    std::vector<sScanResultEntry> results;
};
INSTANTIATE_TEST_SUITE_P(Images, ReFsScan, testing::ValuesIn(kReFsImages));
using ReFs3Scan = ReFsScan;
using ReFs1Scan = ReFsScan;
// GoogleTest groups tests by the name given to TEST_P, so an alias of the fixture makes a suite of
// its own, with its own images. That is how tests for one generation of the format skip the
// others.
INSTANTIATE_TEST_SUITE_P(Images, ReFs1Scan, testing::Values("refs1"));
INSTANTIATE_TEST_SUITE_P(Images, ReFs3Scan, testing::Values("refs3-4k", "refs3-64k"));

TEST_P(ReFsScan, FindsEveryFileOfAVolumeWithoutItsHeadAtAnOddSector)
{
    // Not a multiple of 8: 4099 = 512 * 8 + 3, so no block of the volume lies on a 4 KiB boundary
    // of the disk.
    constexpr uint64_t kStart = 4099;
    for (const uint64_t block : {0, 30, isVersion1 ? 646 : 40, isVersion1 ? 700 : 48})
        image.Put(block * blockSize, std::string(4096, '\0'));
    const auto disk = cMemoryIO::MakeSparse(image.Bytes().Size() + kStart * kBlockSize);
    // The list dates from before the blocks above were cleared; copying those only writes zeros
    // onto a disk that is zeros already.
    for (const uint64_t sector : written)
        std::ranges::copy(image.Bytes().Sub(sector * kBlockSize, 4096),
                          &disk->Span()[(kStart + sector) * kBlockSize]);

    // The range covers the disk from sector 0, so the start and size of the volume expected below
    // must come from the pages found and not from the partition record.
    sPartRecord whole(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
    cUniRScan scan(GetScanWorkers());
    scan.EnableFSType(eFsType::ReFs);
    scan.EnableFSType(eFsType::ReFs3);
    sScanSettings settings;
    settings.rawMode = eRawMode::Off;
    ASSERT_TRUE(scan.Run(whole, settings, nullptr));
    ASSERT_EQ(scan.GetResults().size(), 1u);
    const sScanResultEntry &found = scan.GetResults()[0];
    // Only the mounted volume reads where a junction leads; else it is an empty folder.
    const auto ignores = [](auto path) { return IsOfVolume(path) || path == "Forms/junction"; };
    EXPECT_TRUE(HoldsExactly(*found.fileSystem, ListOfPages(), {.ignores = ignores}));
    EXPECT_EQ(std::tie(found.firstSector, found.sectorCount, found.type, found.blockSize, found.rating),
              std::tuple(kStart, image.record.GetBlockCount(), eFsType::ReFs, isVersion1 ? 65536 : blockSize,
                         isVersion1 ? 2u : 1u));
}

TEST_P(ReFsScan, KeepsTwoCopiesOfAVolumeApart)
{
    // The second copy has gone its own way: a file differs.
    const uint64_t second = image.record.GetBlockCount() + 63;
    const auto disk = cMemoryIO::MakeSparse(2 * second * kBlockSize);
    // The place on the device of the first byte of the report. Changing this byte before each copy
    // is made tells the two volumes apart by content, while their pages stay the same.
    const auto data =
        static_cast<uint64_t>(image->OpenObject(image.Find(u"/Documents/report.txt"))->MapToDevice(0));
    range.emplace(*disk, 0, 2 * second);
    worker = MakeWorker();
    const cBitMap unused;
    for (const uint64_t start : {uint64_t{0}, second}) {
        image.Put(data, start == 0 ? "1" : "2");
        for (const uint64_t sector : written)
            std::ranges::copy(image.Bytes().Sub(sector * kBlockSize, 4096),
                              &disk->Span()[(start + sector) * kBlockSize]);
        // Both copies go to one worker, which has to sort the pages by the volume they belong to.
        // Their sector numbers are those of the disk, as the range starts at 0.
        for (const uint64_t sector : written)
            worker->ScanSectors(
                {&disk->Span()[(start + sector) * kBlockSize], start + sector, 8, 256, unused});
    }
    worker->BuildResults(nullptr, person, eImported::HandOver);
    results = worker->CollectResults();
    ASSERT_EQ(results.size(), 2u);
    for (const sScanResultEntry &result : results) {
        cVirtualRFS &found = *result.fileSystem;
        const auto file = found.OpenObject(found.FindObjectByPath(u"/Documents/report.txt", 0).value());
        EXPECT_EQ(file->ReadAll(5000).value().at(0), result.firstSector == second ? '2' : '1');
        EXPECT_EQ(List(found).size(), List(*results[0].fileSystem).size());
    }
    EXPECT_EQ(results[1].firstSector, second);
}

TEST_P(ReFsScan, TellsAFormerStateOfAFileFromItsLastWithoutAMount)
{
    // The file has been written anew, to other clusters.
    const uint64_t extent = image.ExtentOf(u"/Documents/report.txt") + (isVersion1 ? 16 : 0);
    image.Put(extent, image.Bytes().U64(extent) + (isVersion1 ? 4 : 2), 8);
    const cLines lines = List(Scan(eMounted::No));
    for (const std::string state : {"live", "deleted"}) {
        EXPECT_EQ(std::ranges::count_if(lines,
                                        [&](const std::string &line) {
                                            return line.starts_with(state + "\tfile\tDocuments/report.txt");
                                        }),
                  1)
            << state;
    }
}

TEST_P(ReFsScan, FlagsAFileOnWhoseClustersANewerOneLies)
{
    cVirtualRFS &before = Scan(eMounted::No);
    // Read before the second Scan, which frees the file system that before refers to.
    const int64_t deleted =
        before.GetObjectDataStart(before.FindObjectByPath(u"/Documents/deleted.txt", 0).value());
    // A live file takes its place; in version 1 not at the same byte, or the two would be one file.
    const uint64_t extent = image.ExtentOf(u"/Large/in pieces.bin") + (isVersion1 ? 16 : 0);
    const uint64_t unit = static_cast<uint64_t>(deleted) / blockSize;
    const uint64_t band = (64 << 20) / blockSize;
    // Maps a place on the disk to the container number that the volume uses for it, in bands of 64
    // MiB; each number spans two bands of cluster numbers. With blocks of 4 KiB a band is 16384
    // clusters, so cluster 20000 lies in band 1 at 3616, and is written as 4 * 2 * 16384 + 3616 =
    // 134688. The table has four entries, so the deleted file must lie in the first 256 MiB.
    const uint64_t containerAt[] = {2, 4, 5, 3};
    // In version 1 the run starts one unit before the deleted file and reaches over its start.
    image.Put(extent, isVersion1 ? unit - 1 : containerAt[unit / band] * 2 * band + unit % band, 8);
    cVirtualRFS &found = Scan(eMounted::No);
    const auto isOverwritten = [&found](std::u16string_view path) {
        return (found.GetObjectFlags(found.FindObjectByPath(path, 0).value()) & vrfs_flag::kOverwritten) != 0;
    };
    EXPECT_TRUE(isOverwritten(u"/Documents/deleted.txt"));
    EXPECT_FALSE(isOverwritten(u"/Documents/report.txt"));
    // Being overwritten must be told from being deleted: these files have to stay live although
    // clusters were given away.
    for (const std::string &line : List(found)) {
        if (Has(line, "Forms/") || Has(line, "moved.bin") || Has(line, "new name.txt")) {
            EXPECT_TRUE(line.starts_with("live")) << line;
        }
    }
}

TEST_P(ReFsScan, AddsTheDeletedFilesToWhatTheReaderLists)
{
    cVirtualRFS &found = Scan(eMounted::Yes);
    // Compared with the full list, links and empty files included, which the pages alone would not
    // give.
    EXPECT_TRUE(HoldsExactly(found, ListOfReFs(GetParam(), eListed::LiveAndDeleted),
                             {.ignores = IsOfVolume, .isDeleted = IsDeletedIn(found)}));
    EXPECT_EQ(results[0].rating, 0u);
    const auto path = isVersion1 ? u"/File System Metadata/Volume Direct IO File" : u"/Forms/encrypted.bin";
    // The flags are compared as a whole, so one flag too many fails as well; only the link flag
    // may differ.
    EXPECT_EQ(found.GetObjectFlags(found.FindObjectByPath(path, 0).value()) & ~vrfs_flag::kLinked,
              isVersion1 ? vrfs_flag::kSystem : vrfs_flag::kEncrypted);
}

TEST_P(ReFsScan, ImportsTheFoldersBelowADamagedOne)
{
    // Spoils the start of the first page of the folder, so the mounted reader cannot list what it
    // holds. Its subfolders must still come out as live, whereas a file listed in that page is
    // known from older pages and comes out as deleted.
    image.Put(image.PagesOf(u"/Documents")[0].place, std::string(64, 'x'));
    cVirtualRFS &found = Scan(eMounted::Yes);
    for (const auto path :
         {u"/Documents/Work", u"/Documents/Work/Отчёт 報告.bin", u"/Many/file number 49.dat"})
        EXPECT_FALSE(IsDeletedIn(found)(found.FindObjectByPath(path, 0).value()));
    EXPECT_TRUE(IsDeletedIn(found)(found.FindObjectByPath(u"/Documents/report.txt", 0).value()));
}

TEST_P(ReFs3Scan, GivesNoWrongBytesWhenContainersAreLost)
{
    for (const uint64_t leaf : {0, 1}) {
        // Kept as a string of its own, because the wipes below change the image in place and the
        // next turn needs it whole again.
        const std::string before(image.Bytes().Sub(64 * blockSize, 24 * blockSize).Text());
        image.WipeContainerLeaf(blockSize, 0, leaf);
        // Wiping the leaf with 0 must leave enough to read more than 70 files. Once the same leaf
        // is wiped with 1 too, some files are lost but not all. Each count also checks that what
        // still opens has the right bytes.
        const size_t all = CountRightFiles(Scan(eMounted::No));
        image.WipeContainerLeaf(blockSize, 1, leaf);
        const size_t left = CountRightFiles(Scan(eMounted::No));
        EXPECT_GT(all, 70u);
        EXPECT_TRUE(left > 5 && left < all) << left;
        image.Put(64 * blockSize, before);
    }
    // Without the whole region no place can be worked out, so no volume is reported rather than
    // one with guessed places.
    image.Put(64 * blockSize, std::string(24 * blockSize, '\0'));
    Feed(eMounted::No);
    worker->BuildResults(nullptr, person, eImported::HandOver);
    EXPECT_TRUE(worker->CollectResults().empty());
}

TEST_P(ReFs3Scan, ListsWhatItCannotReadAndFlagsWhatWasOverwritten)
{
    // A live file takes the cluster of a deleted one, whose row stands in the old page of the same folder.
    const uint64_t extent = image.ExtentOf(u"/Documents/report.txt");
    const uint64_t other = image.ExtentOf(u"/Documents/new name.txt");
    const uint64_t moved = image.ValueOf(u"/Documents/second name.bin");
    // The name as UTF-16 in little-endian order, cut after its ninth letter. The length of 17
    // bytes is needed, as the text would otherwise end at the first zero.
    const std::string name("d\0e\0l\0e\0t\0e\0d\0.\0t", 17);
    // The name starts 20 bytes into the row. From there the way to the run goes down two levels,
    // each time adding the 16-bit offset found 10 bytes into the row and then the fixed sizes of
    // what stands before the next row.
    const uint64_t row = image.Search(name) - 20;
    const uint64_t attribute = row + image.Bytes().U16(row + 10) + 168 + 40;
    // The deleted file now claims the cluster of a live one. The two patches after this make live
    // files unreadable: they must still be listed with their sizes, but refuse to open.
    image.Put(attribute + image.Bytes().U16(attribute + 10) + 136 + 40, image.Bytes().U64(other), 8);
    image.Put(extent + 20, 0, 4);
    image.Put(moved, 77, 8);

    cVirtualRFS &found = Scan(eMounted::Yes);
    EXPECT_NE(found.GetObjectFlags(found.FindObjectByPath(u"/Documents/deleted.txt", 0).value()) &
                  vrfs_flag::kOverwritten,
              0);
    const auto countUnreadable = [](cVirtualRFS &result, std::string_view start) {
        return std::ranges::count_if(List(result), [&](const std::string &line) {
            return line.starts_with(start) && line.ends_with("does not open");
        });
    };
    EXPECT_EQ(countUnreadable(found, "live\tfile\tDocuments/report.txt\t5000"), 1);
    EXPECT_EQ(countUnreadable(found, "live\tfile\tDocuments/second name.bin\t3500"), 1);
    // The same holds without a mount, where the row is read by the worker alone.
    EXPECT_EQ(countUnreadable(Scan(eMounted::No), "live\tfile\tDocuments/second name.bin\t3500"), 1);
}

TEST_P(ReFsScan, FindsTheSameInWhateverOrderTheCopiesOfAPageLie)
{
    const cLines expected = List(Scan(eMounted::No));
    // Turns round the order of feeding, not the places on the disk, so a choice between copies of
    // a page must not rest on which came first.
    std::ranges::reverse(written);
    EXPECT_EQ(List(Scan(eMounted::No)), expected);
}

TEST_P(ReFs1Scan, FlagsADeletedFileOnWhoseClustersAPageOfTheVolumeLies)
{
    cVirtualRFS &before = Scan(eMounted::No);
    const auto place = static_cast<uint64_t>(
        before.GetObjectDataStart(before.FindObjectByPath(u"/Documents/deleted.txt", 0).value()));
    // Puts a whole page of 16 KiB where the data of the deleted file starts. The feeding shows
    // this block, since the list of written blocks goes by where data was before.
    image.Put(place, std::string(image.Bytes().Sub(image.PagesOf(u"/Large")[0].place, 16384).Text()));
    image.Put(place + 24, 2, 8); // the object table
    for (const bool isOfThisVolume : {false, true}) {
        // The first 8 bytes of a page are its own number. For a page at byte 10485760 that is 640,
        // which fits the place; 639 marks a page that came from elsewhere, such as one inside a
        // file, and it must not count as having overwritten anything.
        image.Put(place, place / 16384 - (isOfThisVolume ? 0 : 1), 8);
        for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
            cVirtualRFS &found = Scan(mounted);
            const uint32_t flags =
                found.GetObjectFlags(found.FindObjectByPath(u"/Documents/deleted.txt", 0).value());
            EXPECT_EQ((flags & vrfs_flag::kOverwritten) != 0, isOfThisVolume);
        }
    }
}

TEST_P(ReFs1Scan, MakesNoVolumeOfOnePage)
{
    // Just the first 4 KiB of one page are shown, which is too little evidence for a volume.
    written = {image.PagesOf(u"/Large")[0].place / kBlockSize};
    Feed(eMounted::No);
    worker->BuildResults(nullptr, person, eImported::HandOver);
    EXPECT_TRUE(worker->CollectResults().empty());
}

TEST_P(ReFs1Scan, NamesAFolderByItsOwnRecordAndEndsAFileWithItsRunsOrItsHole)
{
    const uint64_t sparse = image.ValueOf(u"/Large/sparse.bin");
    const uint64_t plain = image.ValueOf(u"/Large/in pieces.bin");
    // The root folder is not among the pages shown, so the paths below can be found only if the
    // folders get their names from their own pages.
    written = {image.PagesOf(u"/Large")[0].place / kBlockSize,
               image.PagesOf(u"/Documents")[0].place / kBlockSize};
    // The size of a file stands 104 bytes into its value. Both files now claim 1000000 bytes, more
    // than their runs hold. The plain one must be cut to its runs, 4 * 65536 = 262144 bytes, while
    // the sparse one must read as the reader gives it.
    image.Put(sparse + 104, 1'000'000, 8);
    image.Put(plain + 104, 1'000'000, 8);
    cVirtualRFS &found = Scan(eMounted::No);
    const auto data = found.OpenObject(found.FindObjectByPath(u"/Large/sparse.bin", 0).value());
    EXPECT_EQ(cByteView(data->ReadAll(1'000'000).value()).Text(), image.Read(u"/Large/sparse.bin"));
    EXPECT_EQ(found.FindObjectByPath(u"/Large/in pieces.bin", 0).value().size, 4 * 65536u);
}

TEST_P(ReFsScan, KeepsAVolumeThatBeginsBeforeTheRange)
{
    const size_t all = CountRightFiles(Scan(eMounted::No));
    skipped = 24;
    EXPECT_EQ(CountRightFiles(Scan(eMounted::No)), all);
    // The start lies 24 sectors before the range, and the unsigned number wraps to 2^64 - 24.
    // Adding the start of the range wraps it back to 0.
    EXPECT_EQ(results[0].firstSector, 0 - skipped);
}

TEST_P(ReFsScan, ClaimsTheFirstSectorsOfLeaves)
{
    const uint64_t sector = image.PagesOf(u"/Large")[0].place / kBlockSize;
    Feed(eMounted::No);
    // Just the first sector of the page is claimed: not the 5 before it, and not the other 31 of
    // its 16 KiB.
    EXPECT_TRUE(worker->IsRangeClaimed(sector, 1));
    EXPECT_FALSE(worker->IsRangeClaimed(sector - 5, 5));
    EXPECT_FALSE(worker->IsRangeClaimed(sector + 1, 31));
}

TEST_P(ReFsScan, EndsWhenItIsAskedTo)
{
    Feed(eMounted::No);
    // Set after the feeding, so that the whole allowance is spent in BuildResults. A cancelled
    // build must leave no partial result.
    person.patience = 5;
    worker->BuildResults(nullptr, person, eImported::HandOver);
    EXPECT_TRUE(worker->CollectResults().empty());
    person.patience = 20;
    // The import has to give no map at all when it is stopped at the twentieth report.
    EXPECT_FALSE(MakeWorker()->MapIntactVolume(*image, person));
}

TEST_P(ReFsScan, BuildsTheSameOnceMoreAndFromItsSavedState)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        const cLines expected = List(Scan(mounted));
        Feed(mounted);
        // Keep leaves the worker able to save its state and to build again; the build after saving
        // hands its data over, so saving has to come first.
        EXPECT_EQ(List(Build(eImported::Keep)), expected);
        cMemIOTarget state;
        ASSERT_TRUE(worker->SaveState(state));
        EXPECT_EQ(List(Build()), expected);

        worker = MakeWorker();
        // Writing left the position at the end, so the state must be rewound before it is loaded.
        state.Seek(0);
        ASSERT_TRUE(worker->LoadState(state));
        EXPECT_EQ(List(Build()), expected);
        // Tries ever shorter states: from 1000 bytes it goes to 999, 749, 561 and so on down to 1.
        // Each is cut from the one before, which works because the size only shrinks. A state cut
        // at such a place must be refused and not loaded in part.
        for (uint64_t size = state.GetSize() - 1; size > 0; size = size * 3 / 4) {
            state.SetSize(size);
            state.Seek(0);
            EXPECT_FALSE(MakeWorker()->LoadState(state)) << size;
        }
    }
    cMemIOTarget nothing;
    EXPECT_TRUE(MakeWorker()->SaveState(nothing));
    // A worker that was shown nothing still writes a few fixed bytes.
    EXPECT_EQ(nothing.GetSize(), isVersion1 ? 13u : 5u);
}

// Most of a page is zeros, and damage there tries nothing; so this changes only numbers of pages that are not
// 0.
TEST_P(ReFsScan, SurvivesDamageToTheNumbersOfItsPagesAndOfItsState)
{
    // Marks the sectors that hold file contents, so that the damage falls on pages and not on data
    // that no parser looks at.
    sFreeSpaceHolder files = Scan(eMounted::Yes).CreateFreeSpaceInfo(nullptr, {}).value();
    std::vector<uint64_t> numbers;
    for (const uint64_t sector : written) {
        for (uint64_t at = sector * kBlockSize; at < (sector + 8) * kBlockSize && !files.used.TestBit(sector);
             at += 4) {
            if (image.Bytes().U32(at) != 0)
                numbers.push_back(at);
        }
    }
    // More rounds can be asked for through the environment; there are 12 otherwise. The round is
    // the seed, so a failing one can be run again alike.
    const char *const rounds = std::getenv("DAMAGE_ROUNDS");
    for (uint32_t seed = 0; seed < (rounds ? std::stoul(rounds) : 12); ++seed) {
        std::mt19937 random(seed);
        // Mixes limits with near misses, as these get past simple checks: for 16 the choices
        // include 17, 8, 32 and 16 with one bit flipped. The shift binds more tightly than the
        // exclusive or.
        const auto damaged = [&random](uint32_t value) {
            return std::array<uint32_t, 8>{0,
                                           1,
                                           UINT32_MAX,
                                           value + 1,
                                           value - 8,
                                           value * 2,
                                           value ^ 1u << random() % 32,
                                           static_cast<uint32_t>(random())}[random() % 8];
        };
        std::map<uint64_t, uint32_t> before;
        for (size_t left = 1 + random() % 200; left > 0; --left) {
            const uint64_t at = numbers[random() % numbers.size()];
            // Keeps the first value seen at a place. If the same number is hit twice, the second
            // value is already damaged, and storing it would leave the image spoiled for the later
            // rounds.
            before.try_emplace(at, image.Bytes().U32(at));
            image.Put(at, damaged(image.Bytes().U32(at)), 4);
        }
        UseMounted(image.record);
        Feed(seed % 2 == 0 ? eMounted::Yes : eMounted::No);
        // Of 12 rounds, 0, 3, 6 and 9 damage the saved state as well; 0 and 6 do so after a mount,
        // 3 and 9 without. The result of loading is ignored on purpose, as a worker that refused
        // its state must still get through the build.
        if (cMemIOTarget state; seed % 3 == 0 && worker->SaveState(state)) {
            state.Seek(random() % state.GetSize());
            const uint32_t number = damaged(0);
            state.Write({reinterpret_cast<const uint8_t *>(&number), sizeof(number)});
            state.Seek(0);
            (worker = MakeWorker())->LoadState(state);
        }
        // Any number of results is right here, so Build with its demand for one would not do. The
        // round passes if everything found can be used to the end without a crash or a hang.
        worker->BuildResults(nullptr, person, eImported::HandOver);
        for (const sScanResultEntry &found : worker->CollectResults())
            UseWhole(*found.fileSystem);
        for (const auto &[at, value] : before)
            image.Put(at, value, 4);
    }
}

// Runs the scan with just the given types enabled and searching by raw file types off. The results
// are moved out, so they go on living after the scan and its workers are gone.
std::vector<sScanResultEntry> ScanFor(std::initializer_list<eFsType> types, sPartRecord &range)
{
    cUniRScan scan(GetScanWorkers());
    for (const eFsType type : types)
        scan.EnableFSType(type);
    sScanSettings settings;
    settings.rawMode = eRawMode::Off;
    EXPECT_TRUE(scan.Run(range, settings, nullptr));
    return std::move(scan.GetResults());
}

TEST(ReFsWorkers, FindNothingInOtherVolumes)
{
    for (const char *name : {"ntfs", "fat16", "exfat", "samples"}) {
        cImageVolume other(name);
        EXPECT_TRUE(ScanFor({eFsType::ReFs, eFsType::ReFs3}, other.record).empty()) << name;
    }
}

TEST(DeduplicatedNtfs, ReadsTheSameImportedAndFound)
{
    cImageVolume image("ntfs-dedup");
    const cLines list = ListOfImage("ntfs-dedup");
    sPartRecord mounted(*image.disk, 0, image.record.GetBlockCount());
    cVFSDetectManager().DetectAndAttach(mounted);
    // With no type enabled the result can come only from the volume that was detected and
    // attached; the next line gets it by scanning instead. Both must resolve the deduplicated
    // files alike.
    EXPECT_TRUE(HoldsExactly(*ScanFor({}, mounted).at(0).fileSystem, list));
    EXPECT_TRUE(HoldsExactly(*ScanFor({eFsType::Ntfs}, image.record).at(0).fileSystem, list));
}

TEST(DeduplicatedNtfs, IsReadFromTheNewestContainersThatExist)
{
    cImageVolume image("ntfs-dedup");
    const std::u16string data =
        u"/System Volume Information/Dedup/ChunkStore/{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E12}.ddp/Data";
    // Scans anew on each call, so the changes of one case do not reach the next. The change is
    // made to the store of the result, and the tree has to be linked again before paths are looked
    // up, as records may have been added, renamed or deleted.
    const auto opens = [&](const std::function<void(cVirtualRFS &, cVRFSObjPtr & container)> &change) {
        const auto found = std::move(ScanFor({eFsType::Ntfs}, image.record).at(0).fileSystem);
        const uint64_t id = found->FindObjectByPath(data + u"/0000002a.00000000.ccc", 0).value().id;
        change(*found, *found->GetStore().FindObject(id));
        found->GetStore().LinkObjectsIntoTree(nullptr);
        return found->OpenObject(found->FindObjectByPath(u"/named maps.bin", 0).value()) != nullptr;
    };
    // Another generation of the container, in which none of the chunks is found.
    const auto generation = [&](uint32_t time) {
        // The time is captured by value because the returned function outlives the parameter of
        // the outer one.
        return [&, time](cVirtualRFS &found, cVRFSObjPtr &container) {
            const uint64_t other = found.FindObjectByPath(data + u"/00000001.00000000.ccc", 0).value().id;
            cExtentMap runs = found.GetStore().FindObject(other)->GetRunList();
            // Takes the first 20480 bytes of another container, so the new file has a container's
            // contents but not the chunks that are looked for.
            runs.TruncateAt(0x5000);
            found.GetStore().PutFile(found.GetStore().NewObjectId(),
                                     {container.parent, u"0000002a.00000001.ccc", {time}}, runs);
        };
    };
    // The newer file wins: the added generation is passed over when its time is the earlier one,
    // and is chosen, so that the file cannot open, when its time is the later one.
    EXPECT_TRUE(opens(generation(1'000'000'000)));
    EXPECT_FALSE(opens(generation(4'000'000'000)));
    EXPECT_FALSE(
        opens([](cVirtualRFS &, cVRFSObjPtr &container) { container.flags |= vrfs_flag::kDeleted; }));
    // Here the deduplicated file itself stands under the name of the container, so reading it
    // would need its own contents first. Opening has to fail instead of calling itself without
    // end.
    EXPECT_FALSE(opens([](cVirtualRFS &found, cVRFSObjPtr &container) {
        const uint64_t file = found.FindObjectByPath(u"/named maps.bin", 0).value().id;
        cVRFSObjPtr &deduplicated = found.GetStore().CopyRecord(*found.GetStore().FindObject(file));
        deduplicated.parent = container.parent;
        found.GetStore().SetName(deduplicated, u"0000002a.00000000.ccc");
        container.flags |= vrfs_flag::kDeleted;
    }));
}

TEST(ThreadsOfDeduplicatedNtfs, ShareTheChunkStoreOfAResult)
{
    cImageVolume image("ntfs-dedup");
    const cLines list = ListOfImage("ntfs-dedup");
    const auto found = std::move(ScanFor({eFsType::Ntfs}, image.record).at(0).fileSystem);
    // Declared last, so its threads are joined before the list and the file system they use are
    // destroyed.
    std::vector<std::jthread> readers;
    // The clone is made on this thread, when the capture is set up, so each reader starts with a
    // file system of its own.
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&list, clone = found->Clone()] { EXPECT_TRUE(HoldsExactly(*clone, list)); });
}

} // namespace
} // namespace tessaro
