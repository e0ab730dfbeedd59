#include "scan/workers/ntfs/ntfs_worker.h"

#include "fs/ntfs/mft_record.h"
#include "ntfs_scan.h"
#include "support/failing_io.h"

#include <cstring>
#include <set>

namespace tessaro {
namespace {

class NtfsScan : public cNtfsScanTest {
protected:
    // As file systems do: the record still tells everything, but the next file will have it.
    void Delete(uint32_t number)
    {
        uint8_t *record = Record(number);
        ++record[16];
        record[18] = 0;
        record[22] &= 0xFE;
    }

    // What was written later; zeros are what it does not use.
    void WriteOver(size_t place, const std::string &image)
    {
        constexpr size_t kBlock = 4096;
        const std::unique_ptr<cMemoryIO> later = OpenImage(image);
        const std::span<const uint8_t> bytes = later->Bytes();
        disk->Bytes().resize(std::max(disk->Bytes().size(), place + bytes.size()));
        for (size_t at = 0; at < bytes.size(); at += kBlock) {
            const auto block = bytes.subspan(at, kBlock);
            if (std::ranges::any_of(block, [](uint8_t byte) { return byte != 0; }))
                std::ranges::copy(block, At(place + at));
        }
    }
};

TEST_F(NtfsScan, FindsAVolumeWithoutBootSectors)
{
    for (const std::string image : {"ntfs", "ntfs-hard", "ntfs-4k"}) {
        Open(image);
        const size_t size = disk->Bytes().size();
        WipeBootSectors();
        disk->Bytes().insert(disk->Bytes().begin(), 2048 * kBlockSize, 0);
        const auto &found = Scan();
        ASSERT_EQ(found.size(), 1U) << image;
        EXPECT_EQ(ListFound(found[0]), ListWritten(image));
        EXPECT_EQ(found[0].firstSector, 2048U);
        EXPECT_NEAR(static_cast<double>(found[0].sectorCount), static_cast<double>(size / kBlockSize), 8);
    }
}

TEST_F(NtfsScan, FindsAVolumeThatBeginsBeforeTheRange)
{
    Open("ntfs");
    firstBlock = kTable / kBlockSize;
    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found[0].firstSector, 0 - firstBlock);
    EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
}

TEST_F(NtfsScan, TakesOverAMountedVolume)
{
    for (const std::string image : {"ntfs", "ntfs-hard", "ntfs-4k"}) {
        Open(image);
        settings.readsMountedIndexes = !settings.readsMountedIndexes; // which have nothing to add
        const auto &found = Scan(eMounted::Yes);
        ASSERT_EQ(found.size(), 1U) << image;
        EXPECT_EQ(found[0].rating, 0U);
        EXPECT_EQ(ListFound(found[0]), ListWritten(image));
    }
}

TEST_F(NtfsScan, KeepsEncryptedFilesWithTheirKeys)
{
    std::vector<uint8_t> keys{88, 2, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0};
    for (size_t i = 0; i < 6 * 98; ++i)
        keys.push_back(static_cast<uint8_t>(i % 98));
    Open("ntfs-hard");
    const auto &found = Scan();
    const auto file = found.at(0).fileSystem->FindObjectByPath(u"/encrypted.bin", kNoObject);
    ASSERT_TRUE(file);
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
        const uint32_t numbers[] = {NumberOf(u"/Documents"), NumberOf(u"/Documents/paper.pdf"),
                                    NumberOf(u"/fragmented-a.bin")};
        std::ranges::for_each(numbers, [this](uint32_t number) { Delete(number); });
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 1U);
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
    std::copy_n(Record(many), kRecord, Record(documents));
    Delete(many);
    Record(documents)[16] = 2;
    Record(documents)[44] = static_cast<uint8_t>(documents);

    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    // Its name is known from the folder above.
    EXPECT_EQ(FlagsOf(found[0], u"/Documents/small-note.txt"), 0);
    EXPECT_EQ(FlagsOf(found[0], u"/Many/small-note.txt"), UINT16_MAX);
}

TEST_F(NtfsScan, TellsAVolumeFromTheOneThatLayThereBefore)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        WriteOver(0, "ntfs-again");
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 2U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs-again"));

        // Names of a few folders are gone, and some files have lost their place on the disk.
        std::multiset<std::string> contents;
        const auto contentOf = [](const std::string &line) { return line.substr(line.rfind('\t')); };
        for (const std::string &line : ListWritten("ntfs"))
            contents.insert(contentOf(line));
        const cLines lines = ListFileSystem(*found[1].fileSystem);
        const auto right = std::ranges::count_if(
            lines, [&](const std::string &line) { return contents.contains(contentOf(line)); });
        EXPECT_GT(right, 330);
        EXPECT_LT(lines.size(), 360U);
        EXPECT_EQ(FlagsOf(found[1], u"/fragmented-a.bin"), 0);
    }
}

TEST_F(NtfsScan, TellsVolumesApartThatLieOneOverTheOther)
{
    // The second begins where the first has files, so a scan of the free space alone does not see its table.
    constexpr size_t kSecond = 4 << 20;
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        WriteOver(kSecond, "ntfs-again");
        const auto &found = Scan(mounted);
        ASSERT_EQ(found.size(), 2U);
        EXPECT_EQ(found[0].firstSector, 0U);
        EXPECT_EQ(found[1].firstSector, kSecond / kBlockSize);
        EXPECT_EQ(ListFound(found[1]), ListWritten("ntfs-again"));
        EXPECT_EQ(ListFound(found[0]).size(), ListWritten("ntfs").size());
    }
}

TEST_F(NtfsScan, FindsAVolumeWhoseBeginningIsLost)
{
    constexpr size_t kFirstFile = 64;
    constexpr size_t kMirror = 12280 * size_t{kBlockSize};
    Open("ntfs");
    WipeBootSectors();
    Wipe(0, kTable + kFirstFile * kRecord);
    // The mirror still knows where the table lies.
    ASSERT_EQ(Scan().size(), 1U);
    EXPECT_EQ(ListFound(Scan()[0]), ListWritten("ntfs"));
    // Without it there are only folders and their indexes.
    Wipe(kMirror, 4 * kRecord);
    ASSERT_EQ(Scan().size(), 1U);
    EXPECT_EQ(ListFound(Scan()[0]), ListWritten("ntfs"));
    EXPECT_EQ(Scan()[0].rating, 3U);
}

// Knows one place where a picture begins.
class cPicture : public cFileByTypeInfoProvider {
public:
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
        record[8] = 100;
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({record, kRecord}));
        // Not in the second in which the volume was formatted.
        ++record[known.GetOffsetOf(known.GetStandardInformation()) + 16 + 4];
        const cByteView runs = known.Find(eNtfsAttribute::Data)->GetRunList();
        ASSERT_EQ(runs.U8(0), 0x21);
        uint8_t *copy = At(kCopySector * kBlockSize);
        std::copy_n(record, kRecord, copy);
        copy[8] = static_cast<uint8_t>(100 + one.newer);
        std::memcpy(copy + known.GetOffsetOf(runs) + 2, &kOtherCluster, 2);

        range.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        cVRFSUniScanWorkerNTFS worker;
        ASSERT_TRUE(worker.Attach(*range, {}));
        const cBitMap all;
        for (uint64_t sector = 0; sector < range->GetBlockCount(); sector += 8192)
            worker.ScanSectors(cScanChunk(At(sector * kBlockSize), sector, 8192, 0, all));
        cPicture picture;
        picture.sector = one.isPicture ? kOtherCluster * 8 : 0;
        worker.BuildResults(&picture, person, eImported::HandOver);
        const auto found = worker.CollectResults();
        ASSERT_EQ(found.size(), 1U);
        const auto startOf = [&](std::u16string_view path) {
            const auto file = found[0].fileSystem->FindObjectByPath(path, kNoObject);
            return file ? found[0].fileSystem->GetObjectDataStart(*file) : kSparse;
        };
        EXPECT_EQ(startOf(kName) == kOtherCluster * 4096, one.hasNameNow);
        EXPECT_EQ(ListFound(found[0]).size(),
                  ListWritten("ntfs").size() + (one.otherVersion.empty() ? 0 : 1));
        if (!one.otherVersion.empty()) {
            EXPECT_EQ(startOf(one.otherVersion) == kOtherCluster * 4096, !one.hasNameNow);
            EXPECT_EQ(FlagsOf(found[0], one.otherVersion) & 3, vrfs_flag::kMadeUp | vrfs_flag::kDeleted);
        }
    }
}

TEST_F(NtfsScan, LosesOnlyWhatStoodInBadSectors)
{
    Open("ntfs");
    const uint32_t lost = NumberOf(u"/Documents/report.docx");
    cFailingIO failing(disk->Clone());
    failing.Fails().badBlocks = {static_cast<int64_t>((kTable + lost * kRecord) / kBlockSize)};
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cUniRScan bad(GetScanWorkers());
    bad.EnableFSType(eFsType::Ntfs);
    bad.Run(whole, {}, nullptr);
    cLines expected = ListWritten("ntfs");
    std::erase_if(expected, [](const auto &line) { return line.find("report.docx") != std::string::npos; });
    EXPECT_EQ(ListFound(bad.GetResults().at(0)), expected);
}

TEST_F(NtfsScan, ShowsWhatWasReadBeforeTheDiskVanished)
{
    Open("ntfs");
    cFailingIO failing(disk->Clone());
    failing.Fails().isGoneFrom = failing.GetBlockCount() / 2;
    sPartRecord whole(failing, 0, static_cast<uint64_t>(failing.GetBlockCount()));
    cUniRScan half(GetScanWorkers());
    half.EnableFSType(eFsType::Ntfs);
    half.Run(whole, {}, nullptr);
    ASSERT_EQ(half.GetResults().size(), 1U);
    EXPECT_TRUE(failing.IsGone());
    EXPECT_EQ(ListFound(half.GetResults()[0]).size(), ListWritten("ntfs").size());
    // Small files are there without the disk.
    EXPECT_NE(FlagsOf(half.GetResults()[0], u"/Documents/small-note.txt"), UINT16_MAX);
}

} // namespace
} // namespace tessaro
