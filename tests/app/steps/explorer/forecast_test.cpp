/*
 * Checks the mark that the explorer gives each lost file by what lies at its first sector, and
 * that it reads the disk sparingly for this. The test lays out a small disk, adds files that start
 * at chosen sectors and findings of a scan, and compares the pictures in the forecast column. A
 * counting device then tells how often, and where, the disk was read.
 */
#include "app/steps/explorer/explorer_fixture.h"
#include "base/text/format.h"
#include "rawdetect/raw_detect.h"
#include "support/memory_io.h"

namespace tessaro {
namespace {

TEST_F(Explorer, MarksFilesByTheirStartAndReadsOnlyThoseInSight)
{
    constexpr int kOthers = 3000;
    constexpr int64_t kFirst = 100; // of the scanned area
    std::vector<uint8_t> bytes(8000 * 512);
    std::ranges::copy(std::string_view("%PDF-1.4\n%\xE2\xE3\xCF\xD3\n"), bytes.begin() + (kFirst + 10) * 512);
    std::fill_n(bytes.begin() + (kFirst + 30) * 512, 512, 1);
    cFailingIO device(std::make_unique<cMemoryIO>(bytes));
    sPartRecord scanned(device, kFirst, 7000);

    auto &store = AddResult(eFsType::Ntfs, {}, 0, &scanned);
    // Sectors count from the start of the area. At 10 there is a PDF header, at 20 and 50 only
    // zeros, at 30 bytes of 1, and 9000 lies beyond the 7000 sectors.
    const std::pair<const char16_t *, int64_t> starts[] = {{u"a.pdf", 10}, {u"b", 10},
                                                           {u"c.bin", 20}, {u"d.iso", 20},
                                                           {u"e.bin", 30}, {u"f beyond the end", 9000},
                                                           {u"g.pdf", 50}, {u"h overwritten.pdf", 50}};
    uint64_t id = 10;
    for (const auto &[name, sector] : starts)
        AddFile(store, id++, 5, name, true, sector);
    // The last id given belongs to the overwritten file, so this must come before the next loop.
    store.AddFlags(id - 1, vrfs_flag::kOverwritten);
    for (int i = 0; i < kOthers; ++i)
        AddFile(store, id++, 5, FormatWideText(u"other %04d", i), true, 100 + 2 * i);

    auto headers = std::make_unique<cRawFileHeaderMapStorageExtension>();
    cIRawDetect detector;
    // The findings know of a PDF at sector 50, where the device itself holds zeros. g.pdf is
    // therefore marked like a.pdf without any reading.
    detector.RecordHeader(detector.TypeIdByExtension(u"pdf"), 50);
    sRawFindings findings = detector.GetFindings();
    findings.scannedRuns[20] = 1; // and nothing known was there
    detector.SetFindings(findings);
    detector.ExportTypeTables(headers->CreateStorage());
    results.back().record.SetExtension(std::move(headers));

    Explore([&] {
        const auto markOf = [&](int item) { return list->GetCellPictureIndex(item, list->kForecastColumn); };
        // The marks come later than the rows. d.iso keeps -1 for good, so the first row after the
        // eight is waited for instead.
        WaitFor([&] { return markOf(8) >= 0; });
        const std::vector<int> marks = Call([&] {
            return std::vector{markOf(0), markOf(1), markOf(2), markOf(3),
                               markOf(4), markOf(5), markOf(6), markOf(7)};
        });
        EXPECT_EQ(marks, (std::vector{11, 12, 13, -1, 10, 10, 11, 10}));
        Press("END");
        WaitFor([&] { return markOf(7 + kOthers) == 13; });
        // What the scan has recorded is not read again.
        EXPECT_EQ(device.Requests().ofBlock[kFirst + 50], 0u);
        // Far fewer requests than the 3008 files: those never scrolled into sight cost nothing.
        EXPECT_LT(device.Requests().all, 200);
    });
    // The result was made from scanned, which ends with this function, while results belongs to
    // the fixture and lives longer.
    results.clear();
}

} // namespace
} // namespace tessaro
