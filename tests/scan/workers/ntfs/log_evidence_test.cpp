#include "fs/ntfs/mft_record.h"
#include "ntfs_scan.h"

#include <cstring>
#include <functional>

namespace tessaro {
namespace {

constexpr uint64_t kFileTime = 132'444'736'000'000'000; // some day in 2020
constexpr uint32_t kUnixTime = 1'600'000'000;
constexpr uint64_t kRoot = 5 | uint64_t{5} << 48;

// A page of the journal, filled from its beginning. What stands in it are operations as the file system logs
// them, each with its head.
class cLogPage {
public:
    // The operations change so many clusters.
    explicit cLogPage(uint16_t clusters = 1) : clusters_(clusters)
    {
        std::memcpy(bytes_.data(), "RCRD", 4);
        Put(4, uint16_t{0x28});
        Put(6, uint16_t{9});
    }

    template <class Number> void Put(size_t at, Number value)
    {
        std::memcpy(&bytes_.at(at), &value, sizeof(value));
    }
    void PutBytes(size_t at, cByteView value) { std::copy(value.begin(), value.end(), &bytes_.at(at)); }

    uint16_t GetDataAt() const { return static_cast<uint16_t>(32 + 8 * clusters_); }

    // The head of a log record, and what the operation does; answers where that begins.
    size_t Add(uint64_t number, uint16_t redo, uint16_t undo, cByteView data)
    {
        const size_t operation = end_ + 48;
        Put(end_, number);
        Put(operation, redo);
        Put(operation + 2, undo);
        Put(operation + 4, GetDataAt());
        Put(operation + 6, static_cast<uint16_t>(data.Size()));
        Put(operation + 14, clusters_);
        PutBytes(operation + GetDataAt(), data);
        end_ = operation + (GetDataAt() + data.Size() + 63) / 64 * 64;
        return operation;
    }
    size_t AddImage(cByteView record)
    {
        PutBytes(end_, record);
        return end_ += record.Size();
    }

    void WriteTo(uint8_t *place)
    {
        for (size_t sector = 0; sector < 8; ++sector) {
            std::memcpy(&bytes_[0x2A + 2 * sector], &bytes_[512 * sector + 510], 2);
            Put(512 * sector + 510, uint16_t{1});
        }
        Put(0x28, uint16_t{1});
        std::ranges::copy(bytes_, place);
    }

private:
    const uint16_t clusters_;
    std::vector<uint8_t> bytes_ = std::vector<uint8_t>(4096);
    size_t end_ = 0x80;
};

// The attribute of a file's name:
//
//   0   the folder u64, four times u64       48  size u64
//   64  characters u8, 1 for a long name u8  66  the name
std::vector<uint8_t> FileName(uint64_t folder, std::u16string_view name, uint64_t size)
{
    std::vector<uint8_t> bytes(66 + 2 * name.size());
    std::memcpy(&bytes[0], &folder, 8);
    for (size_t at = 8; at < 40; at += 8)
        std::memcpy(&bytes[at], &kFileTime, 8);
    std::memcpy(&bytes[48], &size, 8);
    bytes[64] = static_cast<uint8_t>(name.size());
    bytes[65] = 1;
    std::memcpy(&bytes[66], name.data(), 2 * name.size());
    return bytes;
}

class NtfsLog : public cNtfsScanTest {
protected:
    // The journal's first page.
    uint8_t *Journal()
    {
        sPartRecord whole(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        const auto volume = cVFSDetectManager().Detect(whole);
        return At(static_cast<size_t>(volume->OpenObject(*volume->GetObjectById(2))->MapToDevice(0)));
    }

    // Size and content of a file that was written.
    static std::string DataOf(const cLines &lines, const std::string &path)
    {
        for (const std::string &line : lines) {
            if (line.starts_with("live\tfile\t" + path + "\t"))
                return line.substr(path.size() + 11, line.find('\t', path.size() + 11) - path.size() - 11) +
                       line.substr(line.rfind('\t'));
        }
        return "no " + path;
    }
};

constexpr uint16_t kFromLog = vrfs_flag::kIncomplete | vrfs_flag::kDeleted;

TEST_F(NtfsLog, KeepsRecordsThatAreGoneFromTheTable)
{
    Open("ntfs");
    cLogPage page;
    for (const char16_t *path :
         {u"/fragmented-a.bin", u"/Documents/report.docx", u"/Documents/small-note.txt"}) {
        const uint32_t number = NumberOf(path);
        page.AddImage({Record(number), kRecord});
        Wipe(kTable + number * kRecord, kRecord);
    }
    page.WriteTo(Journal());

    const auto &found = Scan();
    ASSERT_EQ(found.size(), 1U);
    const cLines lines = ListFound(found[0]);
    for (const std::string path : {"fragmented-a.bin", "Documents/report.docx", "Documents/small-note.txt"})
        EXPECT_EQ(DataOf(lines, path), DataOf(ListWritten("ntfs"), path));
    EXPECT_EQ(FlagsOf(found[0], u"/fragmented-a.bin"), kFromLog);
}

TEST_F(NtfsLog, AFolderThatOnlyTheLogNamesIsDeleted)
{
    Open("ntfs");
    const uint32_t number = NumberOf(u"/Documents");
    cNtfsMftRecord known;
    ASSERT_TRUE(known.Load({Record(number), kRecord}));
    Record(number)[known.GetOffsetOf(known.FindFileName()->GetNameBytes())] = 'M';
    cLogPage page;
    page.AddImage({Record(number), kRecord});
    page.WriteTo(Journal());
    Wipe(kTable + number * kRecord, kRecord);
    EXPECT_EQ(FlagsOf(Scan().at(0), u"/Mocuments"), kFromLog);
}

// The runs of a file, its size, and its name in one of the ways in which that is logged.
TEST_F(NtfsLog, JoinsWhatOperationsTellOfAFile)
{
    const std::vector<uint8_t> name = FileName(kRoot, u"back.bin", 0);
    const std::function<void(cLogPage &, uint64_t)> waysToName[] = {
        [&](cLogPage &page, uint64_t file) { // the journal of changes
            // 8  file u64   16  folder u64   32  time u64   56  bytes of the name u16, its place u16
            std::vector<uint8_t> entry(80);
            std::memcpy(&entry[8], &file, 8);
            std::memcpy(&entry[16], &kRoot, 8);
            std::memcpy(&entry[32], &kFileTime, 8);
            entry[56] = 16;
            std::memcpy(&entry[60], u"back.bin", 16);
            page.Add(1000, 8, 0, entry);
        },
        [&](cLogPage &page, uint64_t file) { // an entry for the root of an index
            std::vector<uint8_t> entry(16);
            std::memcpy(&entry[0], &file, 8);
            entry.insert(entry.end(), name.begin(), name.end());
            entry.resize(104);
            page.Put(page.Add(1000, 0x0C, 0x0D, entry) + 18, uint16_t{64});
        },
        [&](cLogPage &page, uint64_t file) { // and for another block of it
            std::vector<uint8_t> entry(16);
            std::memcpy(&entry[0], &file, 8);
            entry.insert(entry.end(), name.begin(), name.end());
            entry.resize(104);
            const size_t operation = page.Add(1000, 0x0E, 0x0F, entry);
            page.Put(operation - 24, uint32_t{104} + page.GetDataAt());
            page.Put(operation - 16, uint32_t{1});
        },
    };
    for (size_t i = 0; i < 2 * std::size(waysToName); ++i) {
        Open("ntfs");
        const uint32_t number = NumberOf(u"/fragmented-a.bin");
        cNtfsMftRecord record;
        ASSERT_TRUE(record.Load({Record(number), kRecord}));
        const auto data = record.Find(eNtfsAttribute::Data);
        const uint64_t place = number * kRecord; // in the table

        cLogPage page(i % 2 == 0 ? 1 : 8);
        waysToName[i / 2](page, number | uint64_t{1} << 48);
        std::vector<uint8_t> sizes(24);
        const uint64_t allocated = data->GetAllocatedSize();
        const uint64_t size = data->GetSize();
        std::memcpy(&sizes[0], &allocated, 8);
        std::memcpy(&sizes[8], &size, 8);
        const size_t setsSizes = page.Add(1030, 0x0B, 0x0B, sizes);
        const uint64_t firstStep = 4096; // a copy extends its file step by step
        std::memcpy(&sizes[8], &firstStep, 8);
        const size_t setsFirstSizes = page.Add(1010, 0x0B, 0x0B, sizes);
        const size_t setsRuns = page.Add(1020, 9, 9, data->GetRunList());
        page.Put(setsRuns + 18, uint16_t{64});
        for (const size_t operation : {setsSizes, setsFirstSizes, setsRuns}) {
            page.Put(operation + 20, static_cast<uint16_t>(place % 4096 / 512));
            page.Put(operation + 24, uint64_t{place / 4096});
        }
        Wipe(kTable + number * kRecord, kRecord);
        page.WriteTo(Journal());

        const auto &found = Scan();
        ASSERT_EQ(found.size(), 1U);
        EXPECT_EQ(DataOf(ListFound(found[0]), "back.bin"), DataOf(ListWritten("ntfs"), "fragmented-a.bin"));
        EXPECT_EQ(FlagsOf(found[0], u"/back.bin"), kFromLog);
        const auto file = found[0].fileSystem->FindObjectByPath(u"/back.bin", kNoObject);
        EXPECT_EQ(file->modified, kUnixTime);
    }
}

} // namespace
} // namespace tessaro
