// Scans for FAT and exFAT on the road that the program takes, and ways to spoil a disk before.

#pragma once

#include "fs/detection/detect_manager.h"
#include "io/streams/mem_io_target.h"
#include "scan/core/scan_reader.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "support/fs/listing.h"
#include "support/images.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

namespace tessaro {

using cLines = std::vector<std::string>;
enum class eMounted { No, Yes };

// Holds a disk in memory, the range of it that is scanned, and the last scan. A test opens the
// disk, spoils it and then scans. Each Select drops the scan before it, and with that the results
// and file systems to which a test may still hold references.
class cFamilyScanTest : public testing::Test {
protected:
    static constexpr uint16_t kDeletedAndOverwritten = vrfs_flag::kDeleted | vrfs_flag::kOverwritten;

    struct cPatientPerson : cProgressNotifyTarget {
        bool ReportPercent(double) override { return true; }
    };

    explicit cFamilyScanTest(eFsType scanned) : type(scanned) { settings.rawMode = eRawMode::Off; }

    void Open(const std::string &image) { disk = OpenImage(image); }
    // A write through this pointer changes what the next scan reads. AppendLikeVolume resizes the
    // bytes, so pointers from before it must not be used again.
    uint8_t *Sector(uint64_t number) { return &disk->Span()[number * kBlockSize]; }
    void Wipe(uint64_t first, uint64_t count) { std::fill_n(Sector(first), count * kBlockSize, uint8_t{0}); }
    uint64_t CountSectors() const { return static_cast<uint64_t>(disk->GetBlockCount()); }
    void AppendLikeVolume()
    {
        std::vector<uint8_t> &bytes = disk->Bytes();
        // Taken before the resize, because it is both the length of the original and the start of
        // the copy: sector 5 of 1000 appears again as 1005.
        const auto size = static_cast<ptrdiff_t>(bytes.size());
        bytes.resize(2 * bytes.size());
        std::copy_n(bytes.begin(), size, bytes.begin() + size);
    }

    void Select(eMounted mounted)
    {
        // The old scan goes first, since it ran over the range that emplace replaces next.
        scan.reset();
        range.emplace(*disk, firstSector, CountSectors() - firstSector);
        if (mounted == eMounted::Yes)
            range->SetExtension(cVFSDetectManager().Detect(*range));
    }
    std::vector<sScanResultEntry> &Scan(eMounted mounted = eMounted::No)
    {
        Select(mounted);
        scan.emplace(GetScanWorkers());
        scan->EnableFSType(type);
        scan->Run(*range, settings, nullptr);
        return scan->GetResults();
    }
    // The one result that there has to be.
    cVirtualRFS &ScanOne(eMounted mounted = eMounted::No)
    {
        EXPECT_EQ(Scan(mounted).size(), 1u);
        return *scan->GetResults().at(0).fileSystem;
    }
    // A worker's scan, without its results.
    void Feed(cVRFSUniScanWorker &worker, eMounted mounted)
    {
        Select(mounted);
        ASSERT_TRUE(worker.Attach(*range, settings));
        sFreeSpaceHolder space;
        // Without a mounted volume the holder stays empty. Otherwise the worker tells the free
        // space, which then moves into the plan that the reader follows.
        if (mounted == eMounted::Yes)
            space = worker.MapIntactVolume(*range->Find<cVFS>(), person).value();
        cScanReader reader(*range, cScanPlan(range->GetBlockCount(), std::move(space)));
        while (const auto window = reader.ReadWindow()) {
            for (const cScanChunk &chunk : window->chunks)
                worker.ScanSectors(chunk);
        }
    }
    cLines BuildAndList(cVRFSUniScanWorker &worker, eImported imported = eImported::HandOver)
    {
        worker.BuildResults(nullptr, person, imported);
        const std::vector<sScanResultEntry> results = worker.CollectResults();
        // Any number of results but one gives an empty list, which BuildTwiceAndOfASavedState
        // rules out by asking for a least number of lines.
        return results.size() == 1 ? ListFileSystem(*results[0].fileSystem) : cLines();
    }

    static cVRFSObjPtr Find(cVirtualRFS &found, std::u16string_view path)
    {
        // A missing path makes value() throw and so fails the test. Tests that expect a path to be
        // absent call FindObjectByPath themselves.
        return *found.GetStore().FindObject(found.FindObjectByPath(path, kNoObject).value().id);
    }
    static uint16_t FlagsOf(cVirtualRFS &found, std::u16string_view path)
    {
        // Other flags are masked out, so that tests can compare with these two or with zero.
        return Find(found, path).flags & kDeletedAndOverwritten;
    }
    // The files of the list that are not there with their name, size, time and content, in whatever folder.
    static cLines FindMissing(cVFS &found, cLines list, bool needsRootFiles = true)
    {
        const auto fromName = [](const std::string &line) {
            const size_t path = line.find("\tfile\t") + 5;
            // Cuts off the folder: of "Pictures/a.png" and the fields behind it stays what begins
            // with "a.png".
            return line.substr(line.find_last_of("/\t", line.find('\t', path + 1) - 1) + 1);
        };
        cLines there = ListFileSystem(found);
        std::ranges::transform(there, there.begin(), fromName);
        std::erase_if(list, [&](const std::string &line) {
            // Lines of folders are dropped. Without needsRootFiles, so are files with no slash in
            // their line, for tests in which the root is wiped.
            return line.find("\tfile\t") == line.npos || (!needsRootFiles && line.find('/') == line.npos) ||
                   std::ranges::count(there, fromName(line)) != 0;
        });
        return list;
    }
    // Whether all files lie in these sectors.
    static bool LiesIn(cVirtualRFS &found, uint64_t first, uint64_t count)
    {
        return std::ranges::all_of(found.GetStore().GetObjects(), [&](const cVRFSObjPtr *object) {
            const int64_t start = object->IsFile() ? object->GetFirstRunStart() : kSparse;
            // A start before the first sector wraps round to a huge number, so one comparison
            // checks both ends. Files without a place on the disk pass.
            return start == kSparse || static_cast<uint64_t>(start) / kBlockSize - first < count;
        });
    }

    const cInTimeZone zone{"UTC0"};
    const eFsType type;
    // Declared before range and scan, which are therefore destroyed first, while the disk still
    // exists.
    std::unique_ptr<cMemoryIO> disk;
    uint64_t firstSector = 0; // of what is scanned
    sScanSettings settings;
    cPatientPerson person;
    std::optional<sPartRecord> range;
    std::optional<cUniRScan> scan;
};

} // namespace tessaro
