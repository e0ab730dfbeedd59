/*
 * Checks which volumes a scan finds when NTFS partitions lie side by side, have lost parts or
 * contain copies of record tables. The tests build a disk in memory, damage it and compare the
 * listed files, or the number of files at each starting sector, with those of an intact or lone
 * partition. They share the disk of the fixture: Open begins it anew, and PartitionThatIs leaves
 * its result there besides returning a copy.
 */
#include "fs/core/walk.h"
#include "fs/ntfs/mft_record.h"
#include "ntfs_scan.h"

#include <cstring>
#include <map>

namespace tessaro {
namespace {

class NtfsVolumes : public cNtfsScanTest {
protected:
    // The order carries meaning: from kWithoutBootSectors on, each fate includes the damage of the
    // ones between that and itself. kFormattedAgain is tested for equality and adds nothing to the
    // later ones.
    enum eFate { kWhole, kFormattedAgain, kWithoutBootSectors, kWithoutBeginning, kWithoutIndexes };

    std::vector<uint8_t> PartitionThatIs(eFate fate)
    {
        Open("ntfs");
        if (fate == kFormattedAgain)
            WriteOver(0, "ntfs-again");
        if (fate >= kWithoutBootSectors)
            WipeBootSectors();
        if (fate >= kWithoutBeginning) {
            // This takes the records below kFirstFile along with what lies before the table. The
            // mirror goes too, since it repeats the first four of them.
            Wipe(0, kTable + kFirstFile * kRecord);
            Wipe(kMirror, 4 * kRecord);
        }
        // Just the sector with the INDX mark is wiped; the rest of an index block stays on the
        // disk.
        for (size_t at = 0; fate == kWithoutIndexes && at < disk->Bytes().size(); at += kBlockSize) {
            if (cByteView(disk->Bytes()).Sub(at).StartsWith("INDX"))
                Wipe(at, kBlockSize);
        }
        return disk->Bytes();
    }

    // How many objects the volumes have that begin at each sector.
    std::map<uint64_t, size_t> CountByStart()
    {
        std::map<uint64_t, size_t> counts;
        for (const sScanResultEntry &found : Scan()) {
            cVirtualRFS &volume = *found.fileSystem;
            WalkFolders(volume, *volume.GetObjectById(volume.GetRootId()), [&](const sWalkStep &step) {
                // Folders add zero but still create the entry, so a volume in which nothing but
                // folders is met shows up with 0. Results with the same start are added together.
                counts[found.firstSector] += step.object.IsFolder() ? 0 : 1;
                return eWalk::Continue;
            });
        }
        return counts;
    }
};

// Every folder of one has its index in the same cluster as a folder of the other.
TEST_F(NtfsVolumes, ThatAreAlikeKeepTheirOwnFiles)
{
    constexpr eFate kFates[] = {kWhole, kFormattedAgain, kWithoutBootSectors, kWithoutBeginning};
    std::map<eFate, size_t> alone;
    for (const eFate fate : kFates) {
        PartitionThatIs(fate);
        alone[fate] = CountByStart().at(0);
    }
    for (const auto &[first, second] : {std::pair(kWhole, kFormattedAgain),
                                        {kFormattedAgain, kWhole},
                                        {kFormattedAgain, kFormattedAgain},
                                        {kWithoutBootSectors, kWithoutBootSectors},
                                        {kWhole, kWithoutBeginning},
                                        {kWithoutBeginning, kWhole},
                                        {kWithoutBeginning, kWithoutBeginning}}) {
        // The second partition is made first, because each call replaces the disk and the first
        // one has to be what remains there. Its length in sectors is then where the appended one
        // starts.
        const std::vector<uint8_t> behind = PartitionThatIs(second);
        const uint64_t start = PartitionThatIs(first).size() / kBlockSize;
        disk->Bytes().insert(disk->Bytes().end(), behind.begin(), behind.end());
        EXPECT_EQ(CountByStart(), (std::map<uint64_t, size_t>{{0, alone[first]}, {start, alone[second]}}))
            << first << ", " << second;
    }
}

TEST_F(NtfsVolumes, WithoutIndexesAreNotTakenForTheirNeighbours)
{
    PartitionThatIs(kWhole);
    const size_t whole = CountByStart().at(0);
    PartitionThatIs(kWithoutIndexes);
    const size_t bare = CountByStart().at(0);
    for (const auto &[first, second] : {std::pair(kWhole, kWithoutIndexes),
                                        {kWithoutIndexes, kWhole},
                                        {kWithoutIndexes, kWithoutIndexes}}) {
        const std::vector<uint8_t> behind = PartitionThatIs(second);
        const uint64_t start = PartitionThatIs(first).size() / kBlockSize;
        disk->Bytes().insert(disk->Bytes().end(), behind.begin(), behind.end());
        EXPECT_EQ(CountByStart(), (std::map<uint64_t, size_t>{{0, first == kWhole ? whole : bare},
                                                              {start, second == kWhole ? whole : bare}}))
            << first << ", " << second;
    }
}

TEST_F(NtfsVolumes, AreNotMadeOfAShadowCopyThatAloneHasRecordZero)
{
    for (const eFate fate : {kWhole, kWithoutBootSectors}) {
        PartitionThatIs(fate);
        // The copy is made while record 0 still stands in the table. Wiping 16 records there and 4
        // in the mirror then leaves the copy as the one place that has it.
        std::copy_n(Record(0), 100 * kRecord, At(24000 * kBlockSize));
        Wipe(kTable, 16 * kRecord);
        Wipe(kMirror, 4 * kRecord);
        const auto &found = Scan();
        ASSERT_EQ(found.size(), 1U);
        EXPECT_EQ(found[0].firstSector, 0U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
    }
}

TEST_F(NtfsVolumes, AreNotMadeOfTheTablesInShadowCopies)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        for (const eFate fate : {kWhole, kWithoutBootSectors}) {
            PartitionThatIs(fate);
            std::copy_n(Record(0), 100 * kRecord, At(24000 * kBlockSize));
            // Mounting needs the boot sectors, so a volume that lost them is scanned without it in
            // both rounds.
            const auto &found = Scan(fate == kWhole ? mounted : eMounted::No);
            ASSERT_EQ(found.size(), 1U);
            EXPECT_EQ(found[0].firstSector, 0U);
            EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
        }
    }
}

// It lies in this volume, but nothing says where its own one begins.
TEST_F(NtfsVolumes, GiveNoDataOfTheirsToTheFilesOfAForeignMft)
{
    constexpr size_t kPlace = 24000 * size_t{kBlockSize};
    constexpr uint32_t kCopied = 100;
    Open("ntfs");
    settings.rawMode = eRawMode::Off;
    size_t files = 0;
    for (uint32_t number = kFirstFile; number < kFirstFile + kCopied; ++number) {
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({Record(number), kRecord}));
        const auto data = known.Find(eNtfsAttribute::Data);
        if (!data || data->IsResident())
            continue;
        // The copies keep the distances between their numbers: a record that was passed over
        // leaves a gap and does not move the later ones up.
        uint8_t *const copy = At(kPlace + (number - kFirstFile) * kRecord);
        std::copy_n(Record(number), kRecord, copy);
        copy[record_field::kSequence] = 7; // another file of this number
        copy[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = '#';
        ChangeLater(copy); // than the volume was formatted
        // Each copy gets a size of its own, 1013 for the first and 1026 for the second.
        const uint64_t size = 1000 + 13 * ++files;
        // The run list follows the head of the attribute, so stepping back from it by the length
        // of the head gives the attribute's start.
        uint8_t *const attribute = copy + known.GetOffsetOf(data->GetRunList()) - attribute_field::kHead;
        for (const size_t at : {attribute_field::kSize, attribute_field::kWrittenSize})
            std::memcpy(attribute + at, &size, sizeof size);
    }
    ASSERT_GT(files, 8U);

    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    cLines lines = ListFound(found[0]);
    // The # in their names marks the copies. As many lines as there are copies have to go, so each
    // was listed and none of them opens; what remains has to be the volume as it was written.
    EXPECT_EQ(std::erase_if(lines,
                            [](const std::string &line) {
                                return line.find('#') != line.npos && line.ends_with("does not open");
                            }),
              files);
    EXPECT_EQ(lines, ListWritten("ntfs"));
}

// Windows 2000 wrote records without their number, and later ones went on with the same table.
TEST_F(NtfsVolumes, OfTwoWindowsKeepTheFilesOfBothWithoutTheirStart)
{
    Open("ntfs");
    for (uint32_t number = 1; cByteView(Record(number), kRecord).StartsWith("FILE"); number += 2) {
        uint8_t *record = Record(number);
        // These six bytes are the update sequence number and one saved word for each of two
        // sectors. Moved to 0x2A they cover 0x2C to 0x2F, where later records keep their number,
        // and the offset in the header is changed to match.
        const std::vector<uint8_t> array(record + 0x30, record + 0x36);
        std::ranges::copy(array, record + 0x2A);
        record[record_field::kUpdateSequence] = 0x2A;
    }
    WipeBootSectors();
    Wipe(kTable, 16 * kRecord);
    Wipe(kMirror, 4096);
    const auto countFiles = [](const cLines &lines) {
        return std::ranges::count_if(lines,
                                     [](const auto &line) { return line.find("\tfile\t") != line.npos; });
    };
    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(countFiles(ListFound(found[0])), countFiles(ListWritten("ntfs")));
}

TEST_F(NtfsVolumes, OfWhichOnlyRecordsAreLeftArePlacedByTheContentOfTheirFiles)
{
    enum eClue { kNone, kFileEnds, kFileStarts };
    const struct {
        uint32_t start;
        bool hasPartitionTable;
        eClue clue;
        bool isFound;
    } kCases[] = {
        {0, false, kFileEnds, true},  {2048, false, kFileEnds, true}, {2048, false, kFileStarts, true},
        {128, true, kFileEnds, true}, {128, false, kFileEnds, true},  {128, true, kNone, false},
    };
    for (const auto &one : kCases) {
        Open("ntfs");
        sPartRecord whole(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        const auto volume = cVFSDetectManager().Detect(whole);
        WalkFolders(*volume, *volume->GetObjectById(volume->GetRootId()), [&](const sWalkStep &step) {
            const auto file = step.object.name.starts_with(u'$') ? nullptr : volume->OpenObject(step.object);
            const int64_t last = file ? file->MapToDevice(file->GetSize() - 1) : kSparse;
            // The last byte of the sector in which the file ends, so 5000 gives 5119. A one there
            // means that the sector no longer runs out in zeros behind the file, which takes away
            // the clue of kFileEnds.
            if (last != kSparse && one.clue != kFileEnds)
                *At(static_cast<size_t>(last | 511)) = 1;
            return eWalk::Continue;
        });
        std::vector<uint8_t> &bytes = disk->Bytes();
        for (size_t at = 0; at < bytes.size(); at += kBlockSize) {
            if (cByteView(bytes).Sub(at).StartsWith("INDX"))
                Wipe(at, kBlockSize);
        }
        WipeBootSectors();
        Wipe(0, kTable + 16 * kRecord);
        Wipe(kMirror, 4 * kRecord);
        // The wiping above counts from the volume's own start, so the empty sectors come in front
        // of it only now. The partition entry below lands in them and not in the volume.
        bytes.insert(bytes.begin(), size_t{one.start} * kBlockSize, 0);
        if (one.hasPartitionTable) {
            // The low byte of the second word is the partition type, 7 for NTFS. The first sector
            // and the number of sectors follow.
            const uint32_t entry[] = {0, 7, one.start, static_cast<uint32_t>(whole.GetBlockCount())};
            std::memcpy(At(446), entry, sizeof entry);
            std::memcpy(At(510), "\x55\xAA", 2);
        }

        // Headers of files are looked for just where their starts are the clue. With kNone neither
        // clue is left, and the partition table alone must not yield a volume.
        settings.rawMode = one.clue == kFileStarts ? eRawMode::Detect : eRawMode::Off;
        const auto &found = Scan();
        ASSERT_EQ(found.size(), one.isFound ? 1U : 0U) << &one - kCases;
        if (one.isFound) {
            EXPECT_EQ(found[0].firstSector, one.start);
            // The listing is compared for kFileEnds alone, since the other cases changed bytes on
            // the disk, and with them the content of a file that fills its last sector.
            EXPECT_TRUE(one.clue != kFileEnds || ListFound(found[0]) == ListWritten("ntfs")) << &one - kCases;
        }
    }
}

} // namespace
} // namespace tessaro
