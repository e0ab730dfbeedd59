/*
 * Spoils images of NTFS volumes in memory and checks what a scan still finds in them. A test opens
 * an image, looks up record numbers while the volume is still whole, changes bytes of records at
 * offsets that a loaded copy of the record gives, and then scans. What comes out is compared with
 * the list of the unspoilt image, or by the flags of single paths, where UINT16_MAX means that
 * there is no such object. Many tests run twice, since a mounted volume is taken over while an
 * unmounted one has to be pieced together from what lies on the disk. Results belong to the last
 * scan, so a reference to them ends with the next call of Scan(). Tests that need a failing disk
 * or a provider of file types set up the scan or its worker themselves.
 */
#include "scan/workers/ntfs/ntfs_worker.h"

#include "ntfs_scan.h"
#include "support/failing_io.h"

#include <cstring>
#include <set>

namespace tessaro {
namespace {

using NtfsScan = cNtfsScanTest;

TEST_F(NtfsScan, FindsAVolumeWithoutBootSectors)
{
    for (const std::string image : {"ntfs", "ntfs-hard", "ntfs-4k"}) {
        Open(image);
        // Taken before the zeros are put in front, since the size of the volume is compared and
        // not that of the disk.
        const size_t size = disk->Bytes().size();
        WipeBootSectors();
        // The boot sectors have to be wiped before this, as the wipe counts from both ends of the
        // disk. With 2048 empty sectors in front, a volume that is merely assumed to begin at 0
        // fails the test.
        disk->Bytes().insert(disk->Bytes().begin(), 2048 * kBlockSize, 0);
        const auto &found = Scan();
        ASSERT_EQ(found.size(), 1U) << image;
        EXPECT_EQ(ListFound(found[0]), ListWritten(image));
        EXPECT_EQ(found[0].firstSector, 2048U);
        // Without boot sectors the exact length is not demanded; 8 sectors, or one cluster of 4096
        // bytes, may be missing or too many.
        EXPECT_NEAR(static_cast<double>(found[0].sectorCount), static_cast<double>(size / kBlockSize), 8);
    }
}

TEST_F(NtfsScan, FindsAVolumeThatBeginsBeforeTheRange)
{
    Open("ntfs");
    // The range begins with the first record of the table, 16384 / 512 = 32 sectors into the
    // volume.
    firstBlock = kTable / kBlockSize;
    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    // The start is counted from the range and is unsigned, so 32 sectors before it is 0 - 32,
    // wrapped around to 2^64 - 32.
    EXPECT_EQ(found[0].firstSector, 0 - firstBlock);
    EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
}

TEST_F(NtfsScan, TakesOverAMountedVolume)
{
    for (const std::string image : {"ntfs", "ntfs-hard", "ntfs-4k"}) {
        Open(image);
        // The setting outlives the pass of the loop, so it alternates: the first and the third
        // image are read with the opposite of the default, the second one with the default.
        settings.readsMountedIndexes = !settings.readsMountedIndexes; // which must add nothing
        const auto &found = Scan(eMounted::Yes);
        ASSERT_EQ(found.size(), 1U) << image;
        EXPECT_EQ(found[0].rating, 0U);
        EXPECT_EQ(ListFound(found[0]), ListWritten(image));
    }
}

TEST_F(NtfsScan, TakesNamesFromTheIndexesOfAMountedVolumeWhenAskedTo)
{
    Open("ntfs");
    // Changes the name in the record alone. The index of the folder still has the old one, so the
    // two sources disagree and the test can tell which of them was read.
    uint8_t *record = Record(NumberOf(u"/Documents/report.docx"));
    cNtfsMftRecord known;
    ASSERT_TRUE(known.Load({record, kRecord}));
    // The loaded record only serves to find the offset; the byte is changed on the disk. It is the
    // lower half of a UTF-16 character, so "report" becomes "deport".
    record[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = 'd';
    for (const bool isAsked : {false, true}) {
        settings.readsMountedIndexes = isAsked;
        const sScanResultEntry &found = Scan(eMounted::Yes).at(0);
        EXPECT_NE(FlagsOf(found, u"/Documents/deport.docx"), UINT16_MAX);
        // The old name has to be there exactly when the indexes were asked for, while the name
        // from the record is expected both times.
        EXPECT_EQ(FlagsOf(found, u"/Documents/report.docx") != UINT16_MAX, isAsked);
    }
}

TEST_F(NtfsScan, NamesTheFoldersOfAMountedVolumeWhoseRecordsAreLost)
{
    Open("ntfs");
    // Both numbers are looked up before the loop begins, hence before the first wipe. The names
    // are then left only in the index of the folder above, and the list must still come out
    // complete.
    for (const uint32_t number : {NumberOf(u"/Documents"), NumberOf(u"/Many")})
        Wipe(kTable + number * kRecord, kRecord);
    const auto &found = Scan(eMounted::Yes);
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].rating, 0U);
    EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
}

TEST_F(NtfsScan, ImportsNoMoreOfAForgedTableThanTheVolumeHolds)
{
    // That many clusters of 4096 bytes are just under 8 TiB, so a scan that believed the table's
    // size would hardly come to an end.
    constexpr uint64_t kClusters = 0x7FFFFFFF;
    // A hole of that many clusters, and as many behind the end of the volume.
    for (const std::string_view run : {"\x04\xFF\xFF\xFF\x7F", "\x24\xFF\xFF\xFF\x7F\xFF\x7F"}) {
        // A run begins with a byte whose lower half counts the bytes of its length and whose upper
        // half those of its place. 0x04 has no place and so makes a hole; 0x24 has two bytes for
        // it, 0x7FFF clusters on from the run before. Both have the length 0x7FFFFFFF in four
        // bytes.
        Open("ntfs");
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({Record(0), kRecord}));
        const cNtfsAttribute data = known.Find(eNtfsAttribute::Data).value();
        uint8_t *runs = Record(0) + known.GetOffsetOf(data.GetRunList());
        // Holds for an attribute without a name, whose runs follow directly on its head of 64
        // bytes.
        uint8_t *attribute = runs - attribute_field::kHead;
        // Adds to a number of eight bytes where it stands. It goes through memcpy because the
        // place need not be aligned. The length of an attribute has only four bytes, but its sum
        // stays far below 2^32, so nothing is carried into the fields behind it.
        const auto add = [](uint8_t *place, uint64_t more) {
            more += cByteView(place, 8).U64(0);
            std::memcpy(place, &more, 8);
        };
        // The attribute takes the room of the next one, which no scan needs.
        const uint32_t length = cByteView(attribute, kRecord).U32(attribute_field::kLength);
        // The attribute grows by exactly the length of its neighbour, so a reader that steps from
        // attribute to attribute still lands on the beginning of the one after that.
        add(attribute + attribute_field::kLength,
            cByteView(attribute + length, kRecord).U32(attribute_field::kLength));
        // The last cluster number and the three sizes grow by the same amount as the runs, so that
        // the forged table agrees with itself and is not turned down for a contradiction.
        add(attribute + attribute_field::kLastVcn, kClusters);
        for (const size_t size :
             {attribute_field::kAllocatedSize, attribute_field::kSize, attribute_field::kWrittenSize})
            add(attribute + size, kClusters * 4096);
        // Goes to the zero that ends the runs: 0x21, for example, is followed by one byte of
        // length and two of place, which makes a step of 4. The forged run overwrites that zero
        // and gets a new one behind it.
        while (*runs != 0)
            runs += 1 + (*runs & 15) + (*runs >> 4);
        *std::ranges::copy(run, runs).out = 0;

        const sScanResultEntry &found = Scan(eMounted::Yes).at(0);
        EXPECT_EQ(found.rating, 0U);
        // Object 0 is the table itself. Its size is shown as forged, which proves that the change
        // was read, and yet the files are found.
        EXPECT_GT(found.fileSystem->GetObjectById(0)->size, kClusters * 4096);
        EXPECT_EQ(FlagsOf(found, u"/Documents/report.docx"), 0);
    }
}

TEST_F(NtfsScan, KeepsWhatItCannotUnpackAndUnpacksWhatItCan)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs-odd");
        const sScanResultEntry &found = Scan(mounted).at(0);
        EXPECT_EQ(found.name, u"");
        const cFSObject overlaid = found.fileSystem->FindObjectByPath(u"/overlaid.exe", kNoObject).value();
        EXPECT_EQ(overlaid.size, 300000U);
        // The file is listed with its size but cannot be opened, rather than giving out packed
        // bytes as its content. The comparison below therefore has to leave it out.
        EXPECT_FALSE(found.fileSystem->OpenObject(overlaid));
        const auto ignores = [](std::string_view path) {
            return IsMetadataPath(path) || path == "overlaid.exe";
        };
        EXPECT_TRUE(HoldsExactly(*found.fileSystem, ListOfImage("ntfs-odd"), {.ignores = ignores}));
    }
}

TEST_F(NtfsScan, FlagsAFileWhoseDataIsInACloud)
{
    // The last tag sets no flag on this link, while the next test expects one for the same tag on
    // a file with data. The tag alone does not decide.
    const std::pair<uint32_t, uint16_t> kFlagsByTag[] = {
        {0x80000015, vrfs_flag::kPlaceholder}, {0x9000401A, vrfs_flag::kPlaceholder}, {0x9000001A, 0}};
    for (const auto &[tag, flags] : kFlagsByTag) {
        Open("ntfs-hard");
        uint8_t *const link = Record(NumberOf(u"/symlink"));
        // Looks for the tag 0xA000000C of a symbolic link, lowest byte first. The length has to be
        // given since the text contains zeros. If nothing is found, the answer is npos, which the
        // check against kRecord catches as well.
        const size_t tagAt = cByteView(link, kRecord).Text().find(std::string_view("\x0C\0\0\xA0", 4));
        ASSERT_LT(tagAt, kRecord);
        std::memcpy(link + tagAt, &tag, sizeof(tag));
        for (const eMounted mounted : {eMounted::No, eMounted::Yes})
            EXPECT_EQ(FlagsOf(Scan(mounted).at(0), u"/symlink"), flags) << tag;
    }
}

TEST_F(NtfsScan, MakesNoZerosOfWhatIsOnlyInACloud)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        for (const uint32_t tag : {0x9000001A, 0x9000201A, 0x9000001C}) { // the last is none of a cloud
            Open("ntfs-odd");
            uint8_t *const record = Record(NumberOf(u"/overlaid.exe"));
            // The tag 0x80000017 as it stands on the disk. Replacing these four bytes leaves the
            // data of the file as it was.
            const size_t tagAt = cByteView(record, kRecord).Text().find(std::string_view("\x17\0\0\x80", 4));
            ASSERT_LT(tagAt, kRecord);
            std::memcpy(record + tagAt, &tag, sizeof(tag));
            EXPECT_EQ(FlagsOf(Scan(mounted).at(0), u"/overlaid.exe"), vrfs_flag::kPlaceholder) << tag;
        }

        Open("ntfs-hard");
        uint8_t *const record = Record(NumberOf(u"/plain.bin"));
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({record, kRecord}));
        // The attributes of the file are a u32 at 32 of the standard information, so bit 0x40 of
        // byte 34 is 0x400000 of that number.
        record[known.GetOffsetOf(known.GetStandardInformation()) + 34] |=
            0x40; // to be fetched when it is read
        // The file claims that only its first 1234 bytes were ever written. Of an ordinary file
        // the rest reads as zeros; here the rest has yet to be fetched, so a read has to stop
        // there.
        const uint64_t here = 1234;
        std::memcpy(record + known.GetOffsetOf(known.Find(eNtfsAttribute::Data)->GetRunList()) -
                        attribute_field::kHead + attribute_field::kWrittenSize,
                    &here, sizeof(here));
        cVFS &found = *Scan(mounted).at(0).fileSystem;
        const auto data = found.OpenObject(found.FindObjectByPath(u"/plain.bin", kNoObject).value());
        std::vector<uint8_t> bytes(data->GetSize());
        // Makes sure that the read asks for more than is there; otherwise the count below would
        // prove nothing.
        EXPECT_GT(bytes.size(), here);
        EXPECT_EQ(data->ReadAt(0, bytes), here);
    }
}

TEST_F(NtfsScan, MakesNoZerosOfRunsThatStoodInALostRecord)
{
    Open("ntfs-hard");
    const uint32_t base = NumberOf(u"/fragments.bin");
    uint32_t last = 0;
    // Looks for the extension records of the file among the 20 numbers from its own on and keeps
    // the highest. The first four bytes of the reference to the base record are enough to compare.
    // The base itself does not match, since its own reference is 0.
    for (uint32_t number = base; number < base + 20; ++number) {
        if (cByteView(Record(number), kRecord).U32(record_field::kBaseRecord) == base)
            last = number;
    }
    ASSERT_NE(last, 0U);
    // With this record some of the runs are gone, but the file still tells its full size of 700
    // KiB. A read must end early at the gap and not fill it with zeros.
    Wipe(kTable + last * kRecord, kRecord);
    cVirtualRFS &found = *Scan().at(0).fileSystem;
    const auto data = found.OpenObject(found.FindObjectByPath(u"/fragments.bin", kNoObject).value());
    std::vector<uint8_t> bytes(700 * 1024);
    EXPECT_EQ(data->GetSize(), bytes.size());
    const size_t came = data->ReadAt(0, bytes);
    EXPECT_GT(came, 0U);
    EXPECT_LT(came, bytes.size());
}

TEST_F(NtfsScan, ReadsASmallFileUpToTheSectorThatItsRecordHasLost)
{
    Open("ntfs");
    const uint32_t number = NumberOf(u"/Pictures/picture.png");
    // Kept from before the wipe, to compare with what the scan brings back.
    const std::vector<uint8_t> record(Record(number), Record(number) + kRecord);
    Wipe(kTable + number * kRecord + kBlockSize, kBlockSize);
    cVirtualRFS &found = *Scan().at(0).fileSystem;
    const auto file = found.FindObjectByPath(u"/Pictures/picture.png", kNoObject);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->size, 336U);
    std::vector<uint8_t> bytes(336);
    const size_t came = found.OpenObject(*file)->ReadAt(0, bytes);
    // The content begins at 368 in the record, so 512 - 368 = 144 bytes of the 336 lie in the
    // sector that is left.
    EXPECT_EQ(came, 144U);
    // The disk has the update sequence number in the last two bytes of a sector, and the true ones
    // stand in the head of the record. Hence only 510 - 368 = 142 bytes can be compared with the
    // raw record.
    EXPECT_EQ(cByteView(bytes).Sub(0, 142), cByteView(record).Sub(368, 142)); // the last two stand elsewhere
}

// Linux takes the name with it that stood in an extension record.
TEST_F(NtfsScan, KeepsDeletedFilesThatHaveLostTheirName)
{
    constexpr uint8_t kOtherAttribute = 0x50;
    for (const std::u16string_view path : {u"/fragmented-a.bin", u"/Documents/report.docx"}) {
        Open("ntfs");
        const uint32_t number = NumberOf(path);
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({Record(number), kRecord}));
        const uint64_t size = known.Find(eNtfsAttribute::Data)->GetSize();
        const uint64_t name = known.GetOffsetOf(known.Find(eNtfsAttribute::FileName)->GetValue());
        // The value of a resident attribute without a name begins 24 bytes after the attribute, so
        // this is the lowest byte of its type. With another type there, the record has no name any
        // more. Size and offset have to be taken before.
        Record(number)[name - 24] = kOtherAttribute;
        Delete(number);
        cVirtualRFS &found = *Scan().at(0).fileSystem;
        // Without a name there is no path to look for, but the object keeps the number of its
        // record. It must also have been given a folder, as checked below.
        const auto file = found.GetObjectById(number);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->size, size);
        EXPECT_TRUE(found.GetObjectById(file->parentId)->IsFolder());
        EXPECT_TRUE(found.OpenObject(*file)->ReadAll(size));
    }
}

TEST_F(NtfsScan, FlagsDeletedFilesWhoseClustersAreInUseAgain)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        const uint32_t old = NumberOf(u"/fragmented-a.bin");
        const uint32_t next = NumberOf(u"/fragmented-b.bin");
        // Makes the second record a live file with the clusters of the first. The copy still tells
        // the old number, so that of its new place is written into it, and one letter of the name
        // is changed to tell the two apart.
        std::copy_n(Record(old), kRecord, Record(next));
        std::memcpy(Record(next) + record_field::kNumber, &next, 4);
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({Record(next), kRecord}));
        Record(next)[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = 'd';
        // Has to come after the copy, or the copy would be deleted as well and no living file
        // would hold the clusters.
        Delete(old);
        const sScanResultEntry &found = Scan(mounted).at(0);
        EXPECT_EQ(FlagsOf(found, u"/fragmented-a.bin"), vrfs_flag::kDeleted | vrfs_flag::kOverwritten);
        EXPECT_EQ(FlagsOf(found, u"/dragmented-a.bin"), 0);
    }
}

// Two deleted files with the same clusters. The second was moved there from another disk, so it has an older
// creation date. Where both were changed at the same time, either may have the other's data.
TEST_F(NtfsScan, GivesAPlaceToTheDeletedFileThatWasChangedLast)
{
    for (const bool isLater : {false, true}) {
        Open("ntfs");
        const uint32_t old = NumberOf(u"/fragmented-a.bin");
        const uint32_t next = NumberOf(u"/fragmented-b.bin");
        std::copy_n(Record(old), kRecord, Record(next));
        std::memcpy(Record(next) + record_field::kNumber, &next, 4);
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({Record(next), kRecord}));
        Record(next)[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = 'd';
        // The creation time comes first in the standard information. It is made older so that a
        // scan that goes by creation instead of the last change would choose wrongly when isLater
        // is set.
        --Record(next)[known.GetOffsetOf(known.GetStandardInformation()) + 5]; // some days
        if (isLater)
            ChangeLater(Record(next));
        Delete(old);
        Delete(next);
        const sScanResultEntry &found = Scan(eMounted::No).at(0);
        EXPECT_EQ(FlagsOf(found, u"/fragmented-a.bin"), vrfs_flag::kDeleted | vrfs_flag::kOverwritten);
        // The first file counts as overwritten in both passes. The second is spared only if its
        // change is later; at equal times both are doubted.
        EXPECT_EQ(FlagsOf(found, u"/dragmented-a.bin"),
                  vrfs_flag::kDeleted | (isLater ? 0 : vrfs_flag::kOverwritten));
    }
}

TEST_F(NtfsScan, KeepsEncryptedFilesWithTheirKeys)
{
    // The first four bytes are the length of the whole block, lowest byte first: 88 + 2 * 256 =
    // 600, which is 12 bytes of head and 6 * 98 = 588 behind it.
    std::vector<uint8_t> keys{88, 2, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0};
    for (size_t i = 0; i < 6 * 98; ++i)
        keys.push_back(static_cast<uint8_t>(i % 98));
    Open("ntfs-hard");
    const auto &found = Scan();
    const auto file = found.at(0).fileSystem->FindObjectByPath(u"/encrypted.bin", kNoObject);
    ASSERT_TRUE(file);
    // The file is given out as one stream: 600 bytes of keys, one byte between, and 2460 bytes of
    // data that stay encrypted, 3061 in all. The limit of 4000 below is above that.
    EXPECT_EQ(file->size, keys.size() + 1 + 2460);
    EXPECT_EQ(FlagsOf(found[0], u"/encrypted.bin"), vrfs_flag::kEncrypted);
    const auto data = found[0].fileSystem->OpenObject(*file)->ReadAll(4000);
    ASSERT_TRUE(data);
    EXPECT_EQ(cByteView(*data).Sub(0, keys.size()), cByteView(keys));
    EXPECT_TRUE(cByteView(*data).Sub(keys.size() + 1).StartsWith("encrypted|000000|"));
}

TEST_F(NtfsScan, BringsBackDeletedFilesAndFolders)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        // All numbers are looked up before anything is deleted, since the lookup reads the volume
        // as it is at that moment.
        const uint32_t numbers[] = {NumberOf(u"/Documents"), NumberOf(u"/Documents/paper.pdf"),
                                    NumberOf(u"/fragmented-a.bin")};
        std::ranges::for_each(numbers, [this](uint32_t number) { Delete(number); });
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 1U);
        // The list does not tell deleted objects from others, so it has to equal that of the
        // untouched volume. The flags are checked one by one for that reason.
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
        EXPECT_EQ(FlagsOf(found[0], u"/Documents"), vrfs_flag::kDeleted);
        EXPECT_EQ(FlagsOf(found[0], u"/fragmented-a.bin"), vrfs_flag::kDeleted);
        EXPECT_EQ(FlagsOf(found[0], u"/fragmented-b.bin"), 0);
    }
}

TEST_F(NtfsScan, PutsFilesIntoTheFolderThatHadTheNumberThen)
{
    Open("ntfs");
    const uint32_t documents = NumberOf(u"/Documents");
    const uint32_t many = NumberOf(u"/Many");
    // The number of one folder now belongs to another, as happens when a record is used again. The
    // copy is taken before the original is deleted and is therefore in use.
    std::copy_n(Record(many), kRecord, Record(documents));
    Delete(many);
    // References to a folder contain its sequence number. Files of the old folder name the earlier
    // one, and the higher one here tells that the record has changed hands.
    Record(documents)[record_field::kSequence] = 2;
    // Writes only the lowest byte, which is enough as long as the two numbers agree in the others.
    Record(documents)[record_field::kNumber] = static_cast<uint8_t>(documents);

    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    // Its name is known from the folder above.
    EXPECT_EQ(FlagsOf(found[0], u"/Documents/small-note.txt"), 0);
    // A scan that went by the number alone would put the note into this folder.
    EXPECT_EQ(FlagsOf(found[0], u"/Many/small-note.txt"), UINT16_MAX);
}

TEST_F(NtfsScan, TellsAVolumeFromTheOneThatLayThereBefore)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        // Only blocks that are not all zeros are copied, so records and data of the older volume
        // survive in between.
        WriteOver(0, "ntfs-again");
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 2U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs-again"));

        // Names of a few folders are gone, and some files have lost their place on the disk.
        std::multiset<std::string> contents;
        // The last column is the content. Comparing it alone also counts files that came back
        // under another name or in another folder.
        const auto contentOf = [](const std::string &line) { return line.substr(line.rfind('\t')); };
        for (const std::string &line : ListWritten("ntfs"))
            contents.insert(contentOf(line));
        const cLines lines = ListFileSystem(*found[1].fileSystem);
        // Nothing is taken out of the set, so files with equal content all count. The lower bound
        // demands that enough of them are right, and the upper one below that few lines are
        // invented.
        const auto right = std::ranges::count_if(
            lines, [&](const std::string &line) { return contents.contains(contentOf(line)); });
        EXPECT_GT(right, 330);
        EXPECT_LT(lines.size(), 360U);
        EXPECT_EQ(FlagsOf(found[1], u"/fragmented-a.bin"), 0);
    }
}

TEST_F(NtfsScan, TellsVolumesApartThatLieOneOverTheOther)
{
    // The second begins where the first has files. From there on its table lies in free space, or among the
    // files as well, where a scan of the free space alone does not see it.
    for (const size_t second : {4u << 20, 7u << 20}) {
        for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
            // Opened anew for each pass, as the second volume is written into the image itself.
            Open("ntfs");
            WriteOver(second, "ntfs-again");
            const auto &found = Scan(mounted);
            ASSERT_EQ(found.size(), 2U);
            EXPECT_EQ(found[0].firstSector, 0U);
            EXPECT_EQ(found[1].firstSector, second / kBlockSize);
            EXPECT_EQ(ListFound(found[1]), ListWritten("ntfs-again"));
            // Only the number of files can be expected to stay: the second volume has overwritten
            // the clusters of some, and their content differs.
            EXPECT_EQ(ListFound(found[0]).size(), ListWritten("ntfs").size());
        }
    }
}

// Rewrites the record of the table so that its runs are told in two pieces, the second of them in
// another record. The table itself stays where it is; only its description is split.
class NtfsTableInPieces : public NtfsScan {
protected:
    using cAttribute = std::vector<uint8_t>;
    // The type of the value decides how many bytes are written, so callers cast to the width of
    // the field. Bytes go out in the order of the machine, which has to be that of the disk,
    // lowest first.
    template <class Number> static void Put(uint8_t *at, Number value)
    {
        std::memcpy(at, &value, sizeof value);
    }

    // Builds a piece of the data attribute with a single run. Count and place have one byte each
    // in it, and the place is signed, so it has to be below 128. Four clusters at cluster 4, for
    // example, give 11 04 04 and a zero that ends the runs.
    static cAttribute DataOf(uint64_t firstVcn, uint64_t count, uint64_t cluster, uint64_t size)
    {
        using namespace attribute_field;
        cAttribute data(kHead + 8);
        Put(&data[kType], eNtfsAttribute::Data);
        Put(&data[kLength], static_cast<uint32_t>(data.size()));
        data[kIsNonResident] = 1;
        Put(&data[kFirstVcn], firstVcn);
        // The last cluster belongs to the piece, hence the 1 less: 4 clusters from 0 on end with
        // 3.
        Put(&data[kLastVcn], firstVcn + count - 1);
        data[kRunList] = kHead;
        for (const size_t sizeAt : {kAllocatedSize, kSize, kWrittenSize})
            Put(&data[sizeAt], size);
        data[kHead] = 0x11; // a run whose length and place take a byte each
        data[kHead + 1] = static_cast<uint8_t>(count);
        data[kHead + 2] = static_cast<uint8_t>(cluster);
        return data;
    }

    // Puts attributes into a record whose head is already there. They begin at 56, behind the
    // update sequence number at 48 and the two words at 50 and 52 that it stands in for. What an
    // old record had behind the end mark stays but no longer counts.
    static void Write(uint8_t *record, const std::vector<cAttribute> &attributes)
    {
        uint8_t *at = record + 56;
        for (const cAttribute &attribute : attributes)
            at = std::ranges::copy(attribute, at).out;
        Put(at, ~uint32_t{0});
        Put(record + record_field::kUsedSize, static_cast<uint32_t>(at + 8 - record));
        // Does what a file system does before it writes: the last two bytes of each sector go into
        // the head, and the sequence number takes their place. Without this the ends of the
        // sectors would not match the number, and the record would pass for a torn one.
        for (size_t sector = 0; sector < 2; ++sector) {
            std::memcpy(record + 50 + 2 * sector, record + 510 + 512 * sector, 2);
            std::memcpy(record + 510 + 512 * sector, record + 48, 2);
        }
    }

    // As on a volume that was full: the last of the first 16 records tells where the others are.
    void SplitTable()
    {
        // 4 clusters of 4096 bytes hold 16 records of 1024, numbers 0 to 15. The record with the
        // second piece has to be among them, since it must be readable before that piece is known.
        constexpr uint64_t kFirstClusters = 4;
        uint8_t *const base = Record(0);
        uint8_t *const rest = Record(15);
        std::copy_n(base, 56, rest);
        Put(rest + record_field::kSequence, uint16_t{15});
        // A reference has the record number in its lower 48 bits and the sequence number above:
        // record 0 with sequence 1. The sequence 15 set just above is what the list entry for this
        // record names.
        Put(rest + record_field::kBaseRecord, uint64_t{1} << 48);
        Put(rest + record_field::kNumber, uint32_t{15});

        constexpr uint8_t kValueAt = 24;
        constexpr uint8_t kEntrySize = 32;
        // A resident attribute of 24 bytes of head and two entries of 32, 88 in all. An entry
        // takes 26 bytes, where an empty name stands, and is filled up to a multiple of 8.
        cAttribute list(kValueAt + 2 * kEntrySize);
        Put(&list[attribute_field::kType], eNtfsAttribute::AttributeList);
        Put(&list[attribute_field::kLength], static_cast<uint32_t>(list.size()));
        list[attribute_field::kValueSize] = 2 * kEntrySize;
        list[attribute_field::kValue] = kValueAt;
        for (uint64_t i = 0; i < 2; ++i) {
            uint8_t *const entry = &list[kValueAt + i * kEntrySize];
            Put(entry + list_entry_field::kType, eNtfsAttribute::Data);
            entry[list_entry_field::kLength] = kEntrySize;
            entry[list_entry_field::kName] = 26;
            Put(entry + list_entry_field::kFirstVcn, i * kFirstClusters);
            Put(entry + list_entry_field::kRecord, i == 0 ? uint64_t{1} << 48 : uint64_t{15} << 48 | 15);
        }

        // Collects the attributes up to the data, which is the last because they are ordered by
        // type. They are taken as they stand on the disk, so they must end before the two replaced
        // bytes at 510. The size left over at the end is that of the last one, the table's data.
        std::vector<cAttribute> attributes;
        uint64_t size = 0;
        for (const uint8_t *at = base + 56; cByteView(at, 4).U32(0) <= uint32_t(eNtfsAttribute::Data);
             at += attributes.back().size()) {
            attributes.emplace_back(at, at + cByteView(at, 8).U32(attribute_field::kLength));
            size = cByteView(attributes.back()).U64(attribute_field::kAllocatedSize);
        }
        const uint64_t clusters = size / 4096;
        attributes.back() = DataOf(0, kFirstClusters, kTable / 4096, size);
        // Goes behind the first attribute to keep the order by type.
        attributes.insert(attributes.begin() + 1, list);
        Write(base, attributes);
        Write(rest,
              {DataOf(kFirstClusters, clusters - kFirstClusters, kTable / 4096 + kFirstClusters, size)});
        // The mirror still has the record as it was, with all runs in one piece, and a scan could
        // read the whole table from there.
        Wipe(kMirror, 4 * kRecord);
    }
};

TEST_F(NtfsTableInPieces, IsReadWhole)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        SplitTable();
        // A scan without a mounted volume shall not learn from a boot sector where the table is,
        // but has to put the pieces together from the records.
        if (mounted == eMounted::No)
            WipeBootSectors();
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 1U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
    }
}

TEST_F(NtfsScan, ReadsDeduplicatedFiles)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs-dedup");
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 1U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs-dedup"));
    }
}

TEST_F(NtfsScan, FindsAVolumeWhoseBeginningIsLost)
{
    Open("ntfs");
    WipeBootSectors();
    Wipe(0, kTable + kFirstFile * kRecord);
    // The mirror still knows where the table lies.
    ASSERT_EQ(Scan().size(), 1U);
    // Every call scans anew, so the result is that of the disk as it is at this point.
    EXPECT_EQ(ListFound(Scan()[0]), ListWritten("ntfs"));
    // Without it there are only folders and their indexes.
    Wipe(kMirror, 4 * kRecord);
    ASSERT_EQ(Scan().size(), 1U);
    EXPECT_EQ(ListFound(Scan()[0]), ListWritten("ntfs"));
    // The poorest source gets a worse rating than the 0 of a mounted volume.
    EXPECT_EQ(Scan()[0].rating, 3U);
    EXPECT_EQ(Scan()[0].sectorCount, disk->Bytes().size() / kBlockSize);
}

// Knows one place where a picture begins.
class cPicture : public cFileByTypeInfoProvider {
public:
    // Places are counted in sectors. 0 means that no type is known there, and 1 is the only type
    // this provider has.
    uint32_t GetTypeAt(uint64_t at) const override { return at == sector ? 1 : 0; }
    uint32_t TypeIdByFileName(std::u16string_view) const override { return 0; }
    std::u16string_view GetExtensionById(uint32_t) const override { return u"png"; }

    uint64_t sector = 0;
};

// A copy of a file's record lies about, as a snapshot keeps it, and says that the data lies elsewhere.
TEST_F(NtfsScan, TellsTheVersionsOfAFile)
{
    constexpr uint64_t kCopySector = 24000;
    constexpr uint16_t kOtherCluster = 2900;
    constexpr std::u16string_view kName = u"/Documents/exact-cluster.bin";
    // What is expected of a copy that is older, equally old or newer than the record in the table.
    // An older one becomes a version of its own only if a picture really begins where it says, and
    // then takes its extension from that. One that is equally old is dropped even so. A newer one
    // takes over the name, and the record in the table becomes the other version.
    const struct {
        int newer; // than the record in the table
        bool isPicture;
        std::u16string_view otherVersion; // that does not have the name
        bool hasNameNow;
    } kCases[] = {
        {-1, true, u"/Documents/exact-cluster.001.png", false},
        {-1, false, {}, false},
        {0, true, {}, false},
        {+1, false, u"/Documents/exact-cluster.000.bin", true},
    };
    for (const auto &one : kCases) {
        Open("ntfs");
        uint8_t *record = Record(NumberOf(kName));
        // Sets only the lowest byte. The copy is made from this record and has the same upper
        // bytes, so 99, 100 or 101 in it decides which is newer.
        record[record_field::kLogSequence] = 100;
        ChangeLater(record); // not in the second in which the volume was formatted
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({record, kRecord}));
        const cByteView runs = known.Find(eNtfsAttribute::Data)->GetRunList();
        // One byte of length and two of place: the u16 written at offset 2 further down replaces
        // exactly the place. For a first run that is the cluster itself and not a distance.
        ASSERT_EQ(runs.U8(0), 0x21);
        uint8_t *copy = At(kCopySector * kBlockSize);
        std::copy_n(record, kRecord, copy);
        copy[record_field::kLogSequence] = static_cast<uint8_t>(100 + one.newer);
        std::memcpy(copy + known.GetOffsetOf(runs) + 2, &kOtherCluster, 2);

        // Drives the worker without Scan(), as the provider of file types has to be handed to
        // BuildResults. The order is fixed: attach, feed all sectors, build, collect.
        range.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        cVRFSUniScanWorkerNTFS worker;
        ASSERT_TRUE(worker.Attach(*range, {}));
        const cBitMap all;
        // Chunks have a fixed length of 8192 sectors, 4 MiB, so the image has to be a multiple of
        // that.
        for (uint64_t sector = 0; sector < range->GetBlockCount(); sector += 8192)
            worker.ScanSectors(cScanChunk(At(sector * kBlockSize), sector, 8192, 0, all));
        cPicture picture;
        // 2900 * 8 = 23200, the first sector of the other cluster. For the cases without a
        // picture, 0 points to the boot sector, where no version claims to have its data.
        picture.sector = one.isPicture ? kOtherCluster * 8 : 0;
        worker.BuildResults(&picture, person, eImported::HandOver);
        const auto found = worker.CollectResults();
        ASSERT_EQ(found.size(), 1U);
        // Answers kSparse for a missing path, which is no cluster of a file, so the comparisons
        // below simply come out false.
        const auto startOf = [&](std::u16string_view path) {
            const auto file = found[0].fileSystem->FindObjectByPath(path, kNoObject);
            return file ? found[0].fileSystem->GetObjectDataStart(*file) : kSparse;
        };
        EXPECT_EQ(startOf(kName) == kOtherCluster * 4096, one.hasNameNow);
        EXPECT_EQ(ListFound(found[0]).size(),
                  ListWritten("ntfs").size() + (one.otherVersion.empty() ? 0 : 1));
        if (!one.otherVersion.empty()) {
            // Whichever of the two records did not get the name must be found under the other one,
            // with its own place.
            EXPECT_EQ(startOf(one.otherVersion) == kOtherCluster * 4096, !one.hasNameNow);
            EXPECT_EQ(FlagsOf(found[0], one.otherVersion) & 3, vrfs_flag::kIncomplete | vrfs_flag::kDeleted);
        }
    }
}

// Shadow copies keep older copies of the table, and a defragmentation leaves one behind. Without the start of
// the volume nothing tells which is the last.
TEST_F(NtfsScan, DoubtsNoFileForWhatAnOlderCopyOfTheTableSays)
{
    Open("ntfs");
    const uint32_t old = NumberOf(u"/fragmented-a.bin");
    const uint32_t next = NumberOf(u"/fragmented-b.bin");
    WipeBootSectors();
    // Taken after the wipe of the boot sectors, which counts from the end of the disk and would
    // otherwise hit the room added below.
    const size_t place = disk->Bytes().size();
    const size_t length = 512 * kRecord;
    disk->Bytes().resize(place + (size_t{1} << 20));
    std::copy_n(At(kTable), length, At(place));
    // The copy at the end becomes the newer table, and the one at the usual place the outdated
    // one. Places without "FILE" are passed over, since ChangeLater() fails the test on anything
    // that does not load.
    for (size_t at = place + kFirstFile * kRecord; at < place + length; at += kRecord) {
        if (cByteView(At(at), kRecord).StartsWith("FILE"))
            ChangeLater(At(at));
    }
    // Since then a file was deleted, and another one got its clusters.
    uint8_t *const later = At(place + next * kRecord);
    std::copy_n(At(place + old * kRecord), kRecord, later);
    std::memcpy(later + record_field::kNumber, &next, 4);
    cNtfsMftRecord known;
    ASSERT_TRUE(known.Load({later, kRecord}));
    later[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = 'd';
    // In the newer table the file is gone, so only the outdated one still tells of it.
    Wipe(place + old * kRecord, kRecord);
    // Takes the boot sector and the first 16 records of the older table, and the next line the
    // mirror. Nothing is left then that says which table is in use, and the scan has to go by the
    // times.
    Wipe(0, kTable + 16 * kRecord);
    Wipe(kMirror, 4 * kRecord);

    const sScanResultEntry &found = Scan().at(0);
    EXPECT_EQ(FlagsOf(found, u"/dragmented-a.bin"), 0);
    // Not flagged as deleted, since the record that is left says that it is in use, but its
    // clusters belong to the other file.
    EXPECT_EQ(FlagsOf(found, u"/fragmented-a.bin"), vrfs_flag::kOverwritten);
    // A file that both tables tell the same about must not be doubted because its clusters are
    // claimed twice.
    EXPECT_EQ(FlagsOf(found, u"/Documents/exact-cluster.bin"), 0);
}

TEST_F(NtfsScan, LetsNoFoundRecordChangeAFileOfAMountedVolume)
{
    Open("ntfs");
    uint8_t *copy = At(24000 * kBlockSize);
    std::copy_n(Record(NumberOf(u"/Documents/exact-cluster.bin")), kRecord, copy);
    cNtfsMftRecord known;
    ASSERT_TRUE(known.Load({copy, kRecord}));
    // The highest byte of the number, so the copy beats any real record. Together with the later
    // change and the run moved by a cluster below, it would win if it were admitted at all.
    copy[record_field::kLogSequence + 7] = 0x7F; // newer than any other
    ChangeLater(copy);
    ++copy[known.GetOffsetOf(known.Find(eNtfsAttribute::Data)->GetRunList()) + 2];
    EXPECT_EQ(ListFound(Scan(eMounted::Yes).at(0)), ListWritten("ntfs"));
}

TEST_F(NtfsScan, LosesOnlyWhatStoodInBadSectors)
{
    Open("ntfs");
    const uint32_t lost = NumberOf(u"/Documents/report.docx");
    cFailingIO failing(disk->Clone());
    // One sector, the first of the record: 32 + 2 * lost, which is 172 for record 70. The second
    // sector can still be read, but without its head the record is lost.
    failing.Fails().badBlocks = {static_cast<int64_t>((kTable + lost * kRecord) / kBlockSize)};
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    // A scan of its own, because Scan() reads the image directly and would not meet the bad
    // sector.
    cUniRScan bad(GetScanWorkers());
    bad.EnableFSType(eFsType::Ntfs);
    bad.Run(whole, {}, nullptr);
    cLines expected = ListWritten("ntfs");
    std::erase_if(expected, [](const auto &line) { return line.find("report.docx") != std::string::npos; });
    EXPECT_EQ(ListFound(bad.GetResults().at(0)), expected);
}

// Of a person who does not wait for a disk that has gone.
class cImpatientJob final : public cJob, private cProgressNotifyTarget {
public:
    explicit cImpatientJob(std::function<void(cProgressNotifyTarget &)> work) : work_(std::move(work))
    {
        // The work may begin at once, so this comes after the members are set up. The class is
        // final, so no derived part is missing when Run() is called.
        Start();
    }
    ~cImpatientJob() override { Stop(); }
    void WaitForEnd() { ended_.Wait(); }

private:
    int Run() override
    {
        work_(*this);
        return 0;
    }
    void OnFinished(int) override { ended_.Signal(); }
    bool ReportPercent(double) override { return true; }
    // The first report of waiting asks for the stop, whatever its argument; progress never does.
    void ReportWaiting(bool) override { RequestStop(); }

    const std::function<void(cProgressNotifyTarget &)> work_;
    cSignal ended_;
};

TEST_F(NtfsScan, ShowsWhatWasReadBeforeTheDiskVanished)
{
    Open("ntfs");
    cFailingIO failing(disk->Clone());
    // The table lies in the first half, so all records are read before the disk goes.
    failing.Fails().isGoneFrom = failing.GetBlockCount() / 2;
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cUniRScan half(GetScanWorkers());
    half.EnableFSType(eFsType::Ntfs);
    // The job is a temporary that lives to the end of this statement, and waiting keeps it there
    // until the scan has ended. Only then may the results be read, as the work uses the locals by
    // reference.
    cImpatientJob([&](cProgressNotifyTarget &watching) { half.Run(whole, {}, &watching); }).WaitForEnd();
    ASSERT_EQ(half.GetResults().size(), 1U);
    EXPECT_TRUE(failing.IsGone());
    // Names and sizes come from the table, so no file is missing, but content in the second half
    // is. Hence only the number is compared.
    EXPECT_EQ(ListFound(half.GetResults()[0]).size(), ListWritten("ntfs").size());
    // Small files are there without the disk.
    EXPECT_NE(FlagsOf(half.GetResults()[0], u"/Documents/small-note.txt"), UINT16_MAX);
}

} // namespace
} // namespace tessaro
