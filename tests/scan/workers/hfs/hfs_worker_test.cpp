/*
 * Tests how HFS+ and HFSX volumes are recovered, on small disk images that a test damages before
 * the worker sees them. Feed attaches the worker to a range, imports the mounted volume if the
 * range carries one, and passes on the sectors still to be scanned; Build then turns what was
 * noted into results. ScanMounted and ScanSectors run this whole path and differ in whether the
 * image is mounted first. Results are compared with the listing of the undamaged image, or by
 * flags, sizes, streams and rating, where 0 means an imported volume and higher numbers mean
 * weaker evidence.
 */
#include "scan/workers/hfs/hfs_worker.h"

#include "fs/core/reading/apple_streams.h"
#include "fs/hfsplus/vhfsx.h"
#include "io/streams/mem_io_target.h"
#include "scan/core/scan_reader.h"
#include "support/failing_io.h"
#include "support/fs/hfs_disk.h"

#include <gtest/gtest.h>

#include <random>

namespace tessaro {
namespace {

using cLines = std::vector<std::string>;
using cResults = std::vector<sScanResultEntry>;

constexpr size_t kVolumeBytes = 8 << 20;
// HFS+ keeps its second volume header 1024 bytes before the end, here in sector 16382 of 16384.
// The offset counts from the start of the image, so tests wipe this header before they prepend
// anything.
constexpr size_t kAlternateHeader = kVolumeBytes - 1024;

// The answer of ReportPercent decides whether the work goes on: with isPatient false,
// MapIntactVolume gives up and returns no value.
struct cPerson : cProgressNotifyTarget {
    bool ReportPercent(double) override { return isPatient; }
    bool isPatient = true;
};

// Shows the worker what the scanner would: the mounted volume, if there is one, and the sectors it leaves.
void Feed(cVRFSUniScanWorker &worker, sPartRecord &range)
{
    cPerson person;
    // Attach comes before any import or scan. A failed assertion in here leaves only Feed, so the
    // calling test still runs on.
    ASSERT_TRUE(worker.Attach(range, {}));
    // Keeps its default value when nothing is mounted; otherwise it tells the plan which blocks
    // the import has already covered.
    sFreeSpaceHolder space;
    if (cVFS *mounted = range.Find<cVFS>())
        space = worker.MapIntactVolume(*mounted, person).value();
    cScanReader reader(range, cScanPlan(range.GetBlockCount(), std::move(space)));
    while (const auto window = reader.ReadWindow()) {
        for (const cScanChunk &chunk : window->chunks)
            worker.ScanSectors(chunk);
    }
}

// Pass Keep when the same worker must save its state or build once more afterwards; the default is
// for a worker that is finished after this call.
cResults Build(cVRFSUniScanWorker &worker, eImported imported = eImported::HandOver)
{
    cPerson person;
    worker.BuildResults(nullptr, person, imported);
    return worker.CollectResults();
}

cResults Scan(sPartRecord &range)
{
    cVRFSUniScanWorkerHFSP worker;
    Feed(worker, range);
    return Build(worker);
}

cResults ScanSectors(cHfsDisk &disk, uint64_t first = 0)
{
    // Select provides a range without a file system, so Feed skips the import and the results rest
    // on the sectors alone.
    disk.Select(first);
    return Scan(*disk.range);
}

cResults ScanMounted(cHfsDisk &disk)
{
    EXPECT_TRUE(disk.Mount());
    return Scan(*disk.range);
}

uint16_t FlagsOf(const sScanResultEntry &result, std::u16string_view path)
{
    // A missing path makes value() throw, so a test that expects a flag to be absent cannot pass
    // merely because the object is absent.
    return result.fileSystem->GetObjectFlags(result.fileSystem->FindObjectByPath(path, 0).value());
}

cIsDeleted IsDeletedIn(const sScanResultEntry &result)
{
    // Holds a reference to the result, which must outlive the returned function.
    return [&](const cFSObject &object) {
        return result.fileSystem->GetObjectFlags(object) & vrfs_flag::kDeleted;
    };
}

cLines List(const sScanResultEntry &result)
{
    return ListFileSystem(*result.fileSystem, IsDeletedIn(result));
}

// A walk shows the linked folder under only one of its names. The sector scan keeps no overflow extents of
// resource forks.
testing::AssertionResult Holds(const sScanResultEntry &result, const std::string &image)
{
    cLines list = ListOfImage(image, eListed::LiveAndDeleted);
    // The results call this folder Trash, so the expected lines are renamed before the comparison.
    // Only the first match in a line is replaced, 8 characters by 5.
    for (std::string &line : list) {
        if (const size_t at = line.find(".Trashes"); at != line.npos)
            line.replace(at, 8, "Trash");
    }
    // Paths that are left out of the comparison. The resource fork of the font is left out only
    // for a rating other than 0, so an imported volume must still deliver it.
    const auto ignores = [&](std::string_view path) {
        return IsFinderInfo(path) || path.starts_with(".metadata") || path.starts_with("folder link") ||
               path.starts_with(".HFS+ Private Directory Data./") ||
               (result.rating != 0 && path == "font:com.apple.ResourceFork");
    };
    return HoldsExactly(*result.fileSystem, list, {.ignores = ignores, .isDeleted = IsDeletedIn(result)});
}

std::string StreamOf(const sScanResultEntry &result, std::u16string_view path, std::u16string_view name)
{
    const auto stream =
        result.fileSystem->OpenStream(result.fileSystem->FindObjectByPath(path, 0).value(), name);
    // A stream that cannot be opened and one that cannot be read in full give the same answer, and
    // at most 1 MiB is read.
    const auto bytes = stream ? stream->ReadAll(1 << 20) : std::nullopt;
    return bytes ? std::string(bytes->begin(), bytes->end()) : "does not read";
}

// The first byte of the catalog's leaf that holds the record; the image "hfsplus" has them at whole 4 KiB.
size_t LeafOf(const cHfsDisk &disk, std::u16string_view name) { return disk.FindRecord(name) / 4096 * 4096; }

// Into blocks that both images leave free. Answers how far away the copy is.
size_t CopyToFreeSpace(cHfsDisk &disk, size_t at, size_t length, size_t to = 7 << 20)
{
    // Add the returned distance to an offset in the original to get the same place in the copy.
    // The target must not begin inside the source, and nothing checks that the target is really
    // free.
    std::copy_n(&disk.bytes[at], length, &disk.bytes[to]);
    return to - at;
}

// --- A mounted volume

TEST(HfsImport, TakesOverEverythingAlsoFromAWrapper)
{
    for (const bool isWrapped : {false, true}) {
        cHfsDisk disk("hfsplus");
        if (isWrapped)
            disk.Wrap();
        const cResults results = ScanMounted(disk);
        ASSERT_EQ(results.size(), 1u);
        const sScanResultEntry &result = results[0];
        EXPECT_TRUE(Holds(result, "hfsplus"));
        EXPECT_EQ(result.rating, 0u);
        EXPECT_EQ(result.name, u"Macintosh");
        // The sector counts from the start of the range, so a wrapped volume begins behind the
        // wrapper while its length stays the same.
        EXPECT_EQ(result.firstSector, isWrapped ? cHfsDisk::kWrapperBytes / kBlockSize : 0);
        EXPECT_EQ(result.sectorCount, kVolumeBytes / kBlockSize);
        // Finder info begins with four bytes of type and four of creator, followed by the flags,
        // whose high byte is 0x21 here.
        EXPECT_TRUE(StreamOf(result, u"/program", kFinderInfoStream).starts_with("APPLtest\x21"));
        EXPECT_EQ(result.fileSystem->FindObjectByPath(u"/folder link/shared", 0)->size, 30u);
        EXPECT_TRUE(FlagsOf(result, u"/one") & vrfs_flag::kHardLinked);
        EXPECT_FALSE(FlagsOf(result, u"/Trash") & vrfs_flag::kHidden);
        EXPECT_TRUE(FlagsOf(result, u"/....HFS+ Private Data") & vrfs_flag::kHidden);
        EXPECT_TRUE(FlagsOf(result, u"/.metadata/.catalog_file") & vrfs_flag::kSystem);
        EXPECT_FALSE(result.fileSystem->FindObjectByPath(u"/.metadata/.startup_file", 0));
    }
}

TEST(HfsImport, LeavesToTheScanWhatTheVolumeCallsFree)
{
    cHfsDisk disk("hfsplus");
    cVFS &mounted = *disk.Mount();
    cVRFSUniScanWorkerHFSP worker;
    cPerson person;
    worker.Attach(*disk.range, {});
    const sFreeSpaceHolder imported = worker.MapIntactVolume(mounted, person).value();
    const sFreeSpaceHolder own = mounted.CreateFreeSpaceInfo(nullptr, {}).value();
    // Written as block + 1 < count so that the last block is left out without a subtraction that
    // could wrap.
    for (uint64_t block = 1; block + 1 < mounted.GetBlockCount(); ++block) // between the two headers
        ASSERT_EQ(imported.used.TestBit(block), own.used.TestBit(block)) << block;

    person.isPatient = false;
    EXPECT_FALSE(worker.MapIntactVolume(mounted, person));
    person.isPatient = true;
    // A plain HFS volume is refused even by a patient caller. The temporary disk lives until the
    // end of the full expression, so the reference stays valid during the call.
    EXPECT_FALSE(worker.MapIntactVolume(*cHfsDisk("hfs").Mount(), person));
}

TEST(HfsImport, BringsBackWhatTheJournalAndTheFreeSpaceRemember)
{
    cHfsDisk disk("hfsx");
    EXPECT_TRUE(Holds(ScanMounted(disk).at(0), "hfsx"));
}

TEST(HfsImport, SearchesTheJournalBehindABadSectorAndDistrustsItsRecords)
{
    cHfsDisk disk("hfsx");
    disk.Wipe(6 << 20, 1 << 20);                                    // the old leaves in free space
    // In a catalog file record the data fork has its total of blocks at byte 100 and its first
    // extent at 104 (start) and 108 (length). Changing only the total makes the two disagree, and
    // this file must not appear.
    disk.Put(disk.FindRecord(u"journal07.JPG") + 100, 9, 4);        // more blocks than its extents have
    // The key ends where the record begins: 13 characters of two bytes, before them two bytes of
    // name length and four of parent id, so the parent lies 26 + 6 bytes back. With parent 0 the
    // file is expected in the root.
    disk.Put(disk.FindRecord(u"journal09.JPG") - 2 * 13 - 6, 0, 4); // no parent
    // Here the total and the first extent both say 9, so the record agrees with itself and must be
    // accepted although the file needs fewer blocks.
    disk.Put(disk.FindRecord(u"journal06.JPG") + 100, 9, 4);        // blocks in reserve
    disk.Put(disk.FindRecord(u"journal06.JPG") + 108, 9, 4);
    cFailingIO failing(disk.io->Clone());
    // Blocks of this image have 2048 bytes, so a block number times 4 is a sector; adding 1 hits
    // the second sector of the journal.
    failing.Fails().badBlocks = {disk.From(disk.FindRecord(u".journal")).U32Be(104) * 4 + 1};
    sPartRecord range(failing, 0, kVolumeBytes / kBlockSize);
    // The new range reads through the failing device, so the file system is detected on it again;
    // without this Feed would find nothing to import.
    range.SetExtension(cVFSDetectManager().Detect(range));
    const cResults results = Scan(range);
    EXPECT_TRUE(FlagsOf(results.at(0), u"/journal/journal08.JPG") & vrfs_flag::kDeleted);
    EXPECT_GT(results[0].fileSystem->FindObjectByPath(u"/journal/journal06.JPG", 0).value().size, 0u);
    EXPECT_TRUE(FlagsOf(results[0], u"/journal09.JPG") & vrfs_flag::kDeleted);
    EXPECT_FALSE(results[0].fileSystem->FindObjectByPath(u"/journal/journal07.JPG", 0));
}

TEST(HfsImport, ABadSectorInTheLastRecordOfALeafMakesNoEmptyFile)
{
    cHfsDisk disk("hfsx");
    cFailingIO failing(disk.io->Clone());
    const auto sound = disk.Mount();
    const cFSObject file = sound->FindObjectByPath(u"/kept/kept06.JPG", sound->GetRootId()).value();
    failing.Fails().badBlocks = {sound->GetObjectRecordOffset(file) / kBlockSize + 1}; // has its size
    sPartRecord range(failing, 0, kVolumeBytes / kBlockSize);
    range.SetExtension(cVFSDetectManager().Detect(range));
    const cResults results = Scan(range);
    EXPECT_EQ(results.at(0).fileSystem->FindObjectByPath(u"/kept/kept06.JPG", 0).value().size, 1800u);
}

TEST(HfsImport, ANodeThatWasFreedReplacesNothing)
{
    cHfsDisk disk("hfsplus");
    cBTree &catalog = dynamic_cast<cVHFSx &>(*disk.Mount()).GetCatalog();
    // The catalog's highest node serves as the freed one. The check below makes sure that its
    // kind, height and record count are zero before the old leaf is copied over it.
    const auto last = static_cast<size_t>(catalog.MapToDevice(catalog.GetHeader().nodeCount - 1));
    ASSERT_EQ(disk.From(last).U64(8), 0u);
    const size_t old =
        disk.FindRecord(u"classic") + CopyToFreeSpace(disk, LeafOf(disk, u"classic"), 4096, last);
    // Only this record now differs from its live twin. The other records of the copied leaf are
    // exact duplicates and must add nothing, so exactly one deleted file is expected.
    disk.Put(old + 104, 1900, 4);

    const cResults results = ScanMounted(disk);
    const cLines lines = List(results.at(0));
    EXPECT_EQ(
        std::ranges::count_if(lines, [](const auto &line) { return line.starts_with("deleted\tfile"); }), 1);
    const uint32_t id = disk.From(old).U32Be(8);
    const cVFSRSharedMemoryStorageV4 &store = results[0].fileSystem->GetStore();
    EXPECT_EQ(store.FindObject(id)->GetFirstRunStart(),
              disk.From(disk.FindRecord(u"classic")).U32Be(104) * 4096);
    // Catalog ids have 32 bits, so an older version of a file can be stored under its id plus 2^32
    // without meeting the id of another file.
    EXPECT_EQ(store.FindObject(id + (uint64_t{1} << 32))->GetFirstRunStart(), 1900 * 4096);
}

TEST(HfsImport, AHardLinkWithoutTargetIsNoEmptyFile)
{
    cHfsDisk disk("hfsplus");
    // Byte 44 of a file record holds the number of the inode a hard link points to, and no inode
    // has this one. The link must be shown as bad and not as a file of size 0.
    disk.Put(disk.FindRecord(u"two") + 44, 12345, 4);
    EXPECT_EQ(ScanMounted(disk).at(0).fileSystem->FindObjectByPath(u"/d00/two", 0)->kind, eFsObject::Bad);
}

// --- Sectors

TEST(HfsScan, FindsAVolumeByEitherHeader)
{
    for (const auto &[image, label] : {std::pair{"hfsplus", u"Macintosh"}, {"hfsx", u"Journaled"}}) {
        for (const size_t lost : {size_t{1024}, kAlternateHeader}) {
            cHfsDisk disk(image);
            disk.Wipe(lost, 512);
            // Moves the volume to sector 63. If only the second header is left, it lies in sector
            // 63 + 16382 = 16445, and the start must be counted back from there.
            disk.Prepend(63 * 512);
            const cResults results = ScanSectors(disk);
            ASSERT_EQ(results.size(), 1u);
            EXPECT_EQ(std::tie(results[0].firstSector, results[0].rating, results[0].name),
                      std::tuple(63u, 1u, label));
            EXPECT_TRUE(Holds(results[0], image)) << image;
        }
    }
}

TEST(HfsScan, FindsEverythingWithoutAHeaderAlsoInSmallNodes)
{
    cHfsDisk disk("hfsplus");
    disk.Wipe(1024, 512);
    disk.Wipe(kAlternateHeader, 512);
    const cResults results = ScanSectors(disk);
    ASSERT_EQ(results.size(), 1u);
    // Without either header the rating rises from 1 to 10, although the content is still complete.
    EXPECT_EQ(results[0].rating, 10u);
    EXPECT_TRUE(Holds(results[0], "hfsplus"));
}

TEST(HfsScan, FindsEverythingWithoutTheHeaderNodeOfTheCatalogAlsoInSmallNodes)
{
    cHfsDisk disk("hfsplus");
    // The catalog begins at block 194 of 4096 bytes (194 * 8 = 1552 sectors), and its first node
    // is the header node that gets wiped.
    constexpr size_t kCatalog = 1552 * 512;
    disk.Wipe(kCatalog, 4096);
    const cResults results = ScanSectors(disk);
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].rating, 3u);
    EXPECT_TRUE(Holds(results[0], "hfsplus"));
}

TEST(HfsScan, KeepsTheFinderFlagsAndCutsNoStreamSilently)
{
    cHfsDisk disk("hfsplus");
    const cResults results = ScanSectors(disk);
    // The sector scan keeps only the two flag bytes of the Finder info. The explicit length is
    // needed because the second byte is zero and would end a plain string.
    EXPECT_EQ(StreamOf(results.at(0), u"/program", kFinderInfoStream), std::string("\x21\0", 2));
    EXPECT_EQ(StreamOf(results[0], u"/classic", kFinderInfoStream), "does not read");
    EXPECT_EQ(StreamOf(results[0], u"/font", kResourceForkStream), "does not read");
    EXPECT_EQ(results[0].fileSystem->FindObjectByPath(u"/folder link/shared", 0)->size, 30u);
}

TEST(HfsScan, KeepsTwoVolumesApartAlsoWhenOneLiesInTheOther)
{
    cHfsDisk disk("hfsplus");
    const cHfsDisk other("hfsplus");
    const size_t note = disk.From(0).Text().find("of a file");
    disk.bytes.insert(disk.bytes.end(), other.bytes.begin(), other.bytes.end());
    // One changed letter in the second volume's attribute tells the two apart, so a stream taken
    // from the wrong volume would show.
    disk.bytes[kVolumeBytes + note] = 'O';
    disk.Put(kVolumeBytes + disk.FindRecord(u"classic") + 8, 5000, 4);
    // Byte 44 of the volume header is the number of blocks. 2048 blocks of 4 KiB end the first
    // volume at 8 MiB, where the second begins; 4096 blocks make it enclose the second.
    for (const uint64_t blocks : {2048u, 4096u}) {
        disk.Put(1024 + 44, blocks, 4);
        const cResults results = ScanSectors(disk);
        ASSERT_EQ(results.size(), 2u);
        EXPECT_TRUE(Holds(results[0], "hfsplus"));
        EXPECT_EQ(StreamOf(results[1], u"/program", u"note"), "Of a file");
    }
}

TEST(HfsScan, AnOlderCopyOfAFileHasItsOwnStreamsAndMayBeOverwritten)
{
    cHfsDisk disk("hfsplus");
    const size_t old = disk.FindRecord(u"program") + CopyToFreeSpace(disk, LeafOf(disk, u"program"), 4096);
    // The old copy now claims the first block of a live file, which is what must mark it as
    // overwritten.
    disk.Put(old + 104, disk.From(disk.FindRecord(u"pieces0")).U32Be(104), 4);
    // Byte 168 is the size of the resource fork. With 7 in the copy and 34 in the live record,
    // each version must open its own stream.
    disk.Put(old + 168, 7, 8);
    const cResults results = ScanSectors(disk);
    cVirtualRFS &found = *results.at(0).fileSystem;
    const uint64_t id = disk.From(old).U32Be(8);
    const cFSObject copy = found.GetObjectById(id + (uint64_t{1} << 32)).value();
    EXPECT_EQ(found.GetObjectFlags(copy) & vrfs_flag::kAnyDeleted,
              vrfs_flag::kDeleted | vrfs_flag::kOverwritten);
    EXPECT_EQ(found.OpenStream(copy, kResourceForkStream)->GetSize(), 7u);
    EXPECT_EQ(found.OpenStream(*found.GetObjectById(id), kResourceForkStream)->GetSize(), 34u);
}

TEST(HfsScan, WhatLiesUnderATreeOrAResourceForkIsOverwritten)
{
    for (const bool isUnderTree : {false, true}) {
        cHfsDisk disk("hfsplus");
        const size_t old =
            disk.FindRecord(u"classic") + CopyToFreeSpace(disk, LeafOf(disk, u"classic"), 4096);
        // An id without a live record keeps the copy from being taken for an older version of a
        // file, so it is found under 5000 itself.
        disk.Put(old + 8, 5000, 4);
        // Byte 288 of the volume header is the first block of the catalog file (its fork data at
        // 272 plus 16); byte 184 of a file record is the first block of the resource fork.
        disk.Put(old + 104, disk.From(isUnderTree ? 1024 + 288 : disk.FindRecord(u"alias") + 184).U32Be(0),
                 4);
        for (const bool isMounted : {false, true}) {
            const cResults results = isMounted ? ScanMounted(disk) : ScanSectors(disk);
            EXPECT_TRUE(results.at(0).fileSystem->GetStore().FindObject(5000)->flags &
                        vrfs_flag::kOverwritten)
                << isUnderTree << isMounted;
        }
    }
}

// As after a new format, which counts the ids from the beginning.
TEST(HfsScan, TwoFilesWithOneIdDoNotShareOverflowExtents)
{
    cHfsDisk disk("hfsplus");
    const size_t live = disk.FindRecord(u"pieces0");
    const uint64_t id = disk.From(live).U32Be(8);
    disk.Put(live + CopyToFreeSpace(disk, LeafOf(disk, u"pieces0"), 4096) + 104, 1900, 4);

    const size_t leaf = (7 << 20) + 4096;
    // Builds an extents leaf of 1024 bytes by hand: kind 0xFF for a leaf, height 1, one record.
    disk.Put(leaf + 8, 0xFF010001, 4);
    // Record offsets stand at the end of a node, last one first. The record begins at 14, behind
    // the node descriptor, and free space at 90, as 12 bytes of key and 64 of extents make 76.
    disk.Put(leaf + 1020, (14 + 76) << 16 | 14, 4);
    // Key length 10, fork type 0 for the data fork, a zero byte of padding, and the file id in the
    // low 32 bits.
    disk.Put(leaf + 14, uint64_t{10} << 48 | id, 8);
    disk.Put(leaf + 26, uint64_t{1910} << 32 | 40, 8);
    // Only a record that begins where the eight extents of the catalog end is their continuation.
    for (const auto &[forkBlock, place] : {std::pair<uint32_t, int64_t>{8, 1911 * 4096}, {9, kSparse}}) {
        // This is the first fork block the record covers. With 8, block 9 of the fork is the
        // second of the extent at 1910, hence 1911; with 9 the record does not join on, and the
        // block must stay unmapped.
        disk.Put(leaf + 22, forkBlock, 4);
        const cResults results = ScanSectors(disk);
        cVirtualRFS &found = *results.at(0).fileSystem;
        const cFSObject old = found.GetObjectById(id + (uint64_t{1} << 32)).value();
        EXPECT_EQ(found.OpenObject(old)->MapToDevice(9 * 4096), place);
    }
}

TEST(HfsScan, StrayAttributesFillInWhenTheirTreeIsLost)
{
    cHfsDisk disk("hfsplus");
    const size_t tree = disk.FindTree(352);
    CopyToFreeSpace(disk, tree + 4096, 4096);
    // Takes away the header node and the first leaf, so the note can come only from the copy made
    // just before.
    disk.Wipe(tree, 2 * 4096);
    EXPECT_EQ(StreamOf(ScanSectors(disk).at(0), u"/program", u"note"), "of a file");
}

TEST(HfsScan, ShowsEmptyFolders)
{
    cHfsDisk disk("hfsplus");
    // No key names the new id as its parent, so this folder has no children that could bring it
    // into the tree.
    disk.Put(disk.FindRecord(u"d03") + 8, 5000, 4);
    for (const bool isMounted : {false, true}) {
        const cResults results = isMounted ? ScanMounted(disk) : ScanSectors(disk);
        const cVRFSObjPtr *root = results.at(0).fileSystem->GetStore().FindObject(hfs_id::kRoot);
        EXPECT_EQ(std::ranges::count(root->GetChildren(), 5000u), 1);
    }
}

TEST(HfsScan, ALostOverflowNodeEndsTheRead)
{
    const cLines list = ListOfImage("hfsplus");
    cHfsDisk disk("hfsplus");
    // Bytes 28 to 31 of a tree's header node give the number of the last leaf; the nodes of the
    // extents tree have 1024 bytes.
    const size_t leaf = disk.FindTree(192) + 1024 * disk.From(disk.FindTree(192)).U32Be(28); // the last one
    disk.Wipe(leaf - 1024, 2048);
    for (const bool isMounted : {false, true}) {
        int shortReads = 0;
        for (const std::string &line : List((isMounted ? ScanMounted(disk) : ScanSectors(disk)).at(0))) {
            if (line.find("\tfile\tpieces") == line.npos)
                continue;
            const bool isShort = line.find("does not read at") != line.npos;
            shortReads += isShort;
            // Either the read stops with an error, or the line equals the original apart from its
            // first field. Wrong content without an error is what must not happen.
            EXPECT_TRUE(isShort || std::ranges::count(list, "live" + line.substr(line.find('\t'))) == 1)
                << line;
        }
        // Without at least one cut read the loop above would have proved nothing.
        EXPECT_GT(shortReads, 0);
    }
}

TEST(HfsScan, OfTwoRecordsOfAFolderTheOlderHolds)
{
    cHfsDisk disk("hfsplus");
    const size_t first = disk.FindRecord(u"d03");
    const size_t second = disk.FindRecord(u"d04");
    disk.Put(second + 8, disk.From(first).U32Be(8), 4);
    for (const auto &[years, name] : {std::pair{1, u"d03"}, {-1, u"d04"}}) {
        // Byte 16 is the modification date and the step is 365 days. A negative step wraps in 32
        // bits and the sum wraps back, so the second pass makes d04 one year older than d03.
        disk.Put(second + 16, disk.From(first).U32Be(16) + static_cast<uint32_t>(years * 31'536'000), 4);
        EXPECT_EQ(ScanSectors(disk).at(0).fileSystem->GetObjectById(disk.From(first).U32Be(8))->name, name);
    }
}

TEST(HfsScan, ReadsLeavesWhoseKeysArePadded)
{
    cHfsDisk disk("hfsplus");
    const size_t record = disk.FindRecord(u"classic");
    const size_t leaf = 7 << 20;
    disk.Put(leaf + 8, 0xFF010001, 4);
    // The key of "classic" takes 22 bytes: 2 for its length, 4 for the parent, 2 for the name
    // length and 14 for seven characters.
    CopyToFreeSpace(disk, record - 22, 22, leaf + 14);
    // The data follows 518 bytes behind the start of the key, the length field plus the longest
    // catalog key of 516. The stored key length still says 20, so a reader that trusts it alone
    // would look at byte 36 of the leaf instead of 532.
    CopyToFreeSpace(disk, record, 248, leaf + 14 + 518);
    disk.Put(leaf + 4092, (14 + 518 + 248) << 16 | 14, 4);
    disk.Put(leaf + 14 + 518 + 8, 5000, 4);
    EXPECT_EQ(ScanSectors(disk).at(0).fileSystem->GetObjectById(5000)->size, 10u);
}

TEST(HfsScan, GradesWeakerEvidence)
{
    const auto placeAndRank = [](cHfsDisk &disk) {
        const cResults results = ScanSectors(disk);
        EXPECT_EQ(results.size(), 1u);
        EXPECT_EQ(FlagsOf(results.at(0), u"/kept/kept09.JPG") & vrfs_flag::kDeleted, 0);
        return std::pair(results[0].firstSector, results[0].rating);
    };
    using cAnswer = std::pair<uint64_t, uint32_t>;
    cHfsDisk disk("hfsx");
    // Must be looked up while the header is intact and the volume still begins at 0; later uses
    // add start.
    const size_t catalog = disk.FindTree(272);
    const size_t start = 40 * 512;
    disk.Wipe(kAlternateHeader, 512);
    disk.Prepend(start);

    // The only header is a copy that lies behind its place.
    CopyToFreeSpace(disk, start + 1024, 512, start + 1536);
    disk.Wipe(start + 1024, 512);
    // The header now lies in sector 43, and two sectors back would be 41. The catalog's header
    // node is still there, and the start must come out as 40.
    EXPECT_EQ(placeAndRank(disk), cAnswer(40, 2));

    CopyToFreeSpace(disk, start + 1536, 512, start + 1024);
    disk.Wipe(start + 1536, 512);
    disk.Wipe(start + catalog, 512);
    // With the header back in place but the catalog's header node gone, the start holds and the
    // rating falls to 3.
    EXPECT_EQ(placeAndRank(disk), cAnswer(40, 3));

    // Its blocks are smaller than usual, so that no file ends in place.
    disk.Wipe(start + 1024, 512);
    // With both gone, the start falls back to the beginning of the range, the lowest grade in this
    // test.
    EXPECT_EQ(placeAndRank(disk), cAnswer(0, 11));
}

TEST(HfsScan, WithoutAHeaderTheFilesTellWhereTheirVolumeBegins)
{
    const struct {
        uint32_t start;
        bool hasTable;
        // Starts at 40 and 2048 must be found from the files alone; 1000 only when a partition
        // table names it.
        bool isFound;
    } kCases[] = {{40, false, true}, {2048, false, true}, {1000, true, true}, {1000, false, false}};
    for (const auto &[start, hasTable, isFound] : kCases) {
        cHfsDisk disk("hfsplus");
        disk.Wipe(1024, 512);
        disk.Wipe(kAlternateHeader, 512);
        disk.Prepend(start * 512);
        if (hasTable) {
            disk.Put(446 + 4, 0xAF, 1);
            // An MBR entry is little-endian while Put writes the high byte first, so the numbers
            // are swapped. The type is at byte 4 of the entry, the first sector at 8 and the
            // length at 12.
            disk.Put(446 + 8, __builtin_bswap32(start), 4);
            disk.Put(446 + 12, __builtin_bswap32(kVolumeBytes / 512), 4);
            disk.Put(510, 0x55AA, 2);
        }
        const cResults results = ScanSectors(disk);
        ASSERT_EQ(results.size(), 1u);
        EXPECT_EQ(results[0].firstSector, isFound ? start : 0) << start;
        EXPECT_EQ(bool(Holds(results[0], "hfsplus")), isFound) << start;
        const cFSObject file = results[0].fileSystem->FindObjectByPath(u"/classic", 0).value();
        EXPECT_EQ(file.size, 10u);
        // Without a known start the catalog still yields names and sizes, but block numbers lead
        // nowhere, so the file must refuse to open.
        EXPECT_EQ(results[0].fileSystem->OpenObject(file) != nullptr, isFound) << start;
    }
}

TEST(HfsScan, FindsAVolumeWithoutHeadersBesideAnother)
{
    constexpr uint32_t kStart = 1000, kSectors = kVolumeBytes / 512;
    for (const bool hasOtherHeaders : {true, false}) {
        cHfsDisk disk("hfsplus"), other("hfsplus");
        disk.Wipe(1024, 512);
        disk.Wipe(kAlternateHeader, 512);
        if (!hasOtherHeaders) {
            other.Wipe(1024, 512);
            other.Wipe(kAlternateHeader, 512);
        }
        disk.bytes.insert(disk.bytes.end(), other.bytes.begin(), other.bytes.end());
        disk.Prepend(kStart * 512);
        for (const uint32_t i : {0u, 1u}) {
            disk.Put(446 + 16 * i + 4, 0xAF, 1);
            disk.Put(446 + 16 * i + 8, __builtin_bswap32(kStart + i * kSectors), 4);
            disk.Put(446 + 16 * i + 12, __builtin_bswap32(kSectors), 4);
        }
        disk.Put(510, 0x55AA, 2);
        const cResults results = ScanSectors(disk);
        ASSERT_EQ(results.size(), 2u);
        // The order of the results is left open, so the sum is checked: 1000 + 17384 = 18384 = 2 *
        // 1000 + 16384.
        EXPECT_EQ(results[0].firstSector + results[1].firstSector, 2 * kStart + kSectors);
        for (const sScanResultEntry &result : results)
            EXPECT_TRUE(Holds(result, "hfsplus")) << result.firstSector;
    }
}

TEST(HfsScan, AVolumeWithoutFilesThatTellBeginsWithItsPartition)
{
    const cHfsDisk disk("hfsplus");
    hfs_scan::cNotes notes;
    notes.catalogLayouts[8192][100] = {};
    for (const auto &[first, rank] : {std::pair{0, 11}, {8, 10}}) {
        std::vector<hfs_scan::sVolumeRec> volumes;
        hfs_scan::FindVolumes(notes, sPartRecord(*disk.io, static_cast<uint64_t>(first), 1000), volumes);
        // The start counts from the beginning of the range. A range that begins at sector 0 of the
        // device ranks lower than one that begins later.
        EXPECT_EQ(std::pair(volumes.at(0).start, volumes[0].rank), std::pair(int64_t{0}, rank));
    }
}

TEST(HfsScan, AHeaderInTheJournalTellsWhereItsVolumeBegan)
{
    for (const bool isBigEndian : {false, true}) {
        cHfsDisk disk("hfsx");
        const size_t journal = size_t{disk.From(disk.FindRecord(u".journal")).U32Be(104)} * 2048;
        // A journal header may be stored in either byte order. The magic number and the order mark
        // are written in both, as is the journal's size at byte 24.
        disk.Put(journal, isBigEndian ? 0x4A4E4C7812345678 : 0x784C4E4A78563412, 8);
        disk.Put(journal + 24, isBigEndian ? 0x80000 : __builtin_bswap64(0x80000), 8);
        // Together with the next copy this looks like a volume that begins at the journal. The
        // worker must not be misled, and must not claim these sectors.
        CopyToFreeSpace(disk, 1024, 512, journal + 1024);
        CopyToFreeSpace(disk, disk.FindTree(272), 512, journal + 2048);
        disk.Wipe(1024, 512);
        disk.Wipe(kAlternateHeader, 512);

        disk.Select(8); // and the volume begins before the range
        cVRFSUniScanWorkerHFSP worker;
        Feed(worker, *disk.range);
        EXPECT_FALSE(worker.IsRangeClaimed(journal / 512 - 8, 8));
        const cResults results = Build(worker);
        ASSERT_EQ(results.size(), 1u);
        // The start is unsigned, so sector -8 comes back as a huge number and is cast before the
        // comparison.
        EXPECT_EQ(std::pair(static_cast<int64_t>(results[0].firstSector), results[0].rating),
                  std::pair(-8L, 1u));
        EXPECT_EQ(std::ranges::count(List(results[0]), ListOfImage("hfsx").back()), 1);
    }
}

TEST(HfsScan, KnowsWhereTheVolumeOfAMacBegins)
{
    constexpr int64_t kUsual = 409640;
    const cHfsDisk disk("hfsx");
    const int64_t catalog = static_cast<int64_t>(disk.FindTree(272) / 512);
    const struct {
        // Sectors of the noted header and of the catalog's header node, where 0 means no such
        // node, then the expected answer. A node 8 sectors late leaves the usual start in force;
        // one 9 sectors early moves it to 409640 - 9 = 409631.
        int64_t header, node, start, rank;
    } kCases[] = {{kUsual + 2, 0, kUsual, 2},
                  {kUsual + 100, 0, kUsual, 3},
                  {kUsual + 100, kUsual + catalog + 8, kUsual, 2},
                  {kUsual + 100, kUsual + catalog - 9, kUsual - 9, 2}};
    // Longer than the image, because the noted sectors lie far behind its 16384.
    const sPartRecord source(*disk.io, 0, 500'000);
    for (const auto &[header, node, start, rank] : kCases) {
        hfs_scan::cNotes notes;
        std::ranges::copy(disk.From(1024).Sub(0, 512), notes.volumeHeaders[header].begin());
        if (node != 0)
            notes.headerNodes[node] = *sBTreeHeader::Read(disk.From(disk.FindTree(272)));
        std::vector<hfs_scan::sVolumeRec> volumes;
        hfs_scan::FindVolumes(notes, source, volumes);
        EXPECT_EQ(std::tuple(volumes.at(0).start, volumes[0].rank, volumes[0].nodeSize),
                  std::tuple(start, rank, 8192u));
    }
}

TEST(HfsScan, FindsNothingInOtherData)
{
    for (const char *image : {"hfs", "ntfs", "fat16"}) {
        cHfsDisk disk(image);
        EXPECT_TRUE(ScanSectors(disk).empty()) << image;
    }
    cHfsDisk disk("hfs");
    std::mt19937 random(1);
    std::ranges::generate(disk.bytes, [&] { return static_cast<uint8_t>(random()); });
    // Gives each sector the start of a leaf: kind 0xFF, height 1, one to four records and two zero
    // bytes. Otherwise random data would be turned down before its records are looked at.
    for (size_t at = 0; at < disk.bytes.size(); at += 512)
        disk.Put(at + 8, 0xFF0100010000 + (random() % 4 << 16), 6);
    EXPECT_TRUE(ScanSectors(disk).empty());
}

TEST(HfsScan, ClaimsTheFirstSectorOfWhatItNoted)
{
    cHfsDisk disk("hfsplus");
    disk.Select();
    cVRFSUniScanWorkerHFSP worker;
    Feed(worker, *disk.range);
    const uint64_t leaf = LeafOf(disk, u"classic") / 512;
    // Sector 2 holds the volume header and belongs to this claim.
    EXPECT_TRUE(worker.IsRangeClaimed(0, 3));
    EXPECT_TRUE(worker.IsRangeClaimed(leaf, 1));
    // A node has 4096 bytes, or eight sectors, and only its first is claimed.
    EXPECT_FALSE(worker.IsRangeClaimed(leaf + 1, 7));
}

// --- A later session

TEST(HfsSavedState, BuildsTheSameResults)
{
    for (const char *image : {"hfsplus", "hfsx"}) {
        for (const bool isMounted : {false, true}) {
            cHfsDisk disk(image);
            isMounted ? void(disk.Mount()) : disk.Select();
            cVRFSUniScanWorkerHFSP worker, later;
            Feed(worker, *disk.range);
            // Keep leaves the worker its notes, which are needed for saving and for the second
            // build below.
            const cLines expected = List(Build(worker, eImported::Keep).at(0));
            cMemIOTarget stream;
            ASSERT_TRUE(worker.SaveState(stream));
            EXPECT_EQ(List(Build(worker).at(0)), expected);

            stream.Seek(0);
            // The later worker is attached but gets no sectors and no mounted volume, so its
            // results can come only from the saved state.
            later.Attach(*disk.range, {});
            ASSERT_TRUE(later.LoadState(stream));
            EXPECT_EQ(List(Build(later).at(0)), expected) << image << isMounted;
        }
    }
}

TEST(HfsSavedState, RefusesWhatIsCutShortOrStandsTwice)
{
    cHfsDisk disk("hfsx");
    disk.Select();
    cVRFSUniScanWorkerHFSP worker;
    Feed(worker, *disk.range);
    cMemIOTarget saved;
    ASSERT_TRUE(worker.SaveState(saved));
    std::vector<uint8_t> bytes(saved.GetSize());
    saved.Seek(0);
    saved.Read(bytes);
    EXPECT_EQ(bytes[0], 0);

    const auto loads = [&](cByteView state) {
        cMemIOTarget stream;
        stream.Write(state);
        stream.Seek(0);
        cVRFSUniScanWorkerHFSP later;
        later.Attach(*disk.range, {});
        const bool isLoaded = later.LoadState(stream);
        // Builds even after a refused load, since what a failed load leaves behind must not break
        // the worker.
        Build(later);
        return isLoaded;
    };
    // The lengths grow as 0, 1, 2, 4, 7, 11, so short states are tried densely and long ones
    // sparsely.
    for (size_t size = 0; size < bytes.size(); size += 1 + size / 2)
        EXPECT_FALSE(loads(cByteView(bytes).Sub(0, size))) << size;
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        std::vector<uint8_t> damaged = bytes;
        // Even rounds damage the first 1200 bytes and odd rounds any byte. The answer is ignored,
        // as a changed byte may still make a valid state; only a crash would fail here.
        damaged[random() % (round % 2 == 0 ? 1200 : bytes.size())] = static_cast<uint8_t>(random());
        loads(damaged);
    }
    // Writes the same sector into the entry 24 bytes further on, at byte 37, so that it stands
    // twice.
    std::copy_n(&bytes[13], 8, &bytes[13 + 24]); // the sector of the first header node
    EXPECT_FALSE(loads(bytes));
}

} // namespace
} // namespace tessaro
