/*
 * Runs whole scans of a simulated disk with two fake workers, from mapping a mounted volume
 * through reading the sectors to building the results. The fixture is also the progress target of
 * the scan: through its callbacks it records stages, plugs the disk in again and skips or stops at
 * a chosen moment. A test first sets what the workers do, then calls Run, which makes a new scan,
 * and afterwards looks at the results of that scan, which last until the next Run.
 */
#include "scan/core/uni_scan.h"

#include "fake_worker.h"
#include "io/raid/raidz_io.h"
#include "storage/raid/zfs_pool.h"
#include "support/failing_io.h"
#include "support/fs/fake_vfs.h"

#include <gtest/gtest.h>

#include <latch>
#include <map>
#include <optional>
#include <set>

using namespace std::chrono_literals;

namespace tessaro {
namespace {

constexpr uint64_t kFirst = 1000;
constexpr uint64_t kSectors = 20'000;

using cNames = std::vector<std::u16string>;
using cStages = std::vector<eScanStage>;

// Scans of a disk by an NTFS and a FAT worker, each of which finds a file system.
class UniScan : public testing::Test, protected cProgressNotifyTarget {
protected:
    UniScan()
    {
        ntfs.finds = {u"ntfs"};
        fat.finds = {u"fat"};
        // The map is static and each test has a fixture of its own, so the pointers must be set
        // anew here, before a scan creates workers.
        acts = {{eFsType::Ntfs, &ntfs}, {eFsType::Fat, &fat}};
    }

    template <eFsType kType> static std::unique_ptr<cVRFSUniScanWorker> Make()
    {
        // The list of workers takes plain functions, which cannot capture the fixture, so the
        // behaviour is looked up by type in the static map.
        return std::make_unique<cFakeWorker>(*acts.at(kType));
    }

    bool Run(std::initializer_list<eFsType> types = {eFsType::Fat32, eFsType::Ntfs},
             const sScanSettings &settings = {})
    {
        stages.clear();
        // Results follow the order of this list and not that of the EnableFSType calls: by default
        // Fat32 is asked for first, and still ntfs comes before fat. Fat32 is no worker's own type
        // here but leads to the FAT one.
        scan.emplace(
            std::vector<sScanWorkerKind>{{eFsType::Ntfs, 2, &Make<eFsType::Ntfs>},
                                         {eFsType::Fat, 4, &Make<eFsType::Fat>, {}, 0, {eFsType::Fat32}}},
            cVRFSUniScanWorkerThreadPool::sPatience{.usual = 1s});
        for (const eFsType type : types)
            EXPECT_TRUE(scan->EnableFSType(type));
        return scan->Run(range, settings, this);
    }

    cNames Found()
    {
        cNames names;
        for (const sScanResultEntry &result : scan->GetResults())
            names.push_back(result.name);
        return names;
    }

    // Puts a file system on the range, which the NTFS worker maps as told.
    void MountVolume()
    {
        auto volume = std::make_unique<cFakeVFS>();
        ASSERT_TRUE(volume->Mount(range));
        range.SetExtension(std::move(volume));
    }

    // False asks to skip what is going on and keep what was found, unlike RequestStop, after which
    // no results are left.
    bool ReportPercent(double) override { return !isSkipped; }
    // The disk is plugged in again when it is missed.
    void ReportWaiting(bool isWaiting) override
    {
        waits.push_back(isWaiting);
        disk.Fails().isGoneFrom = cFailingIO::kNever;
        disk.Fails().isGone = false;
    }
    void ReportStage(int stage) override
    {
        stages.push_back(static_cast<eScanStage>(stage));
        onStage(stages.back());
    }

    static inline std::map<eFsType, const sFakeWorker *> acts;
    sFakeWorker ntfs;
    sFakeWorker fat;
    bool isSkipped = false;
    std::function<void(eScanStage)> onStage = [](eScanStage) {};
    cStages stages;
    std::vector<bool> waits;

    // The order matters: the range refers to the disk and the scan works on the range, so the scan
    // has to be destroyed first and the disk after both.
    cFailingIO disk{kFirst + kSectors};
    sPartRecord range{disk, kFirst, kSectors};
    std::optional<cUniRScan> scan;
};

// It takes any arguments and returns bool, so that it fits attach, scan and build alike.
const auto kFail = [](auto &&...) -> bool { throw std::runtime_error("damaged"); };

TEST_F(UniScan, ShowsTheWholeRangeToEveryWorkerAndCollectsWhatTheyFind)
{
    uint64_t seen[2] = {};
    ntfs.scan = [&](const cScanChunk &chunk) { seen[0] += chunk.GetCount(); };
    fat.scan = [&](const cScanChunk &chunk) { seen[1] += chunk.GetCount(); };
    disk.Fails().badBlocks = {5000, 5001};

    EXPECT_TRUE(Run());
    EXPECT_EQ(seen[0], kSectors);
    EXPECT_EQ(seen[1], kSectors);
    EXPECT_EQ(Found(), (cNames{u"ntfs", u"fat"}));
    // BuildResults comes once for each of the two workers. MapVolume is absent, as no volume is
    // mounted on the range.
    EXPECT_EQ(stages, (cStages{eScanStage::ReadSectors, eScanStage::BuildResults, eScanStage::BuildResults}));

    cVirtualRFS &found = *scan->GetResults().front().fileSystem;
    EXPECT_EQ(found.GetObjectById(found.GetRootId())->size, 4u);
    const cVirtualRFS::sScan &record = found.scan;
    // The scan is recorded in blocks of the disk, not in sectors of the range, which would begin
    // at 0.
    EXPECT_EQ(record.firstSector, kFirst);
    EXPECT_EQ(record.endSector, kFirst + kSectors);
    EXPECT_NE(record.began, kNoTime);
    EXPECT_GE(record.ended, record.began);
}

TEST_F(UniScan, ReadsTheDisksOfARaidZPoolWithTheirLabels)
{
    cNestedIOResourceChain members, vdevs;
    members.AddMember(disk, cRaidZIO::kLabelBlocks);
    members.AddMember(disk, cRaidZIO::kLabelBlocks);
    cRaidZIO set;
    cRaidJIO pool;
    ASSERT_TRUE(set.OpenWithLayout(members, 1, 1) && vdevs.AddMember(set) && pool.Open(vdevs, true));
    range = sPartRecord(pool, 0, static_cast<uint64_t>(pool.GetBlockCount()));
    // This marks the range as an assembled pool, so that the scan turns to the disks below it
    // instead of the pool's own blocks.
    range.SetExtension(std::make_unique<cZFSAssembledPoolInfo>());
    uint64_t seen = 0;
    ntfs.scan = [&](const cScanChunk &chunk) { seen += chunk.GetCount(); };

    EXPECT_TRUE(Run());
    // One disk serves as both members, and each is read from its very first block, labels
    // included: 2 * 21,000 = 42,000 sectors. Results are therefore mounted on the range that was
    // scanned and not on the one passed in.
    EXPECT_EQ(seen, 2 * (kFirst + kSectors));
    EXPECT_TRUE(scan->GetResults().front().fileSystem->IsMountedOn(GetRangeToScan(range)));
}

TEST_F(UniScan, PutsRecycledFilesBackWhenAskedTo)
{
    std::string index(300, '\0'); // of one file, number 1
    // Each replacement puts in as many bytes as it takes out, so the index keeps its 300 bytes and
    // the offsets below stay valid.
    index.replace(12, 2, "\x18\x01");
    index.replace(20, 8, "C:\\a.txt");
    index[280] = 1;
    ntfs.fill = [&](cVFSRSharedMemoryStorageV4 &store) {
        store.PutFolder(17, {5, u"Recycled", {}});
        // The 1 in the name ties this file to the record with number 1 in the index, whose path
        // puts it back in the root as a.txt.
        store.PutDataFile(18, {17, u"Dc1.txt", {}}, std::string_view("data"));
        store.PutDataFile(19, {17, u"INFO2", {}}, index);
    };
    for (const bool isAsked : {false, true}) {
        EXPECT_TRUE(Run({eFsType::Ntfs}, {.restoresRecycled = isAsked}));
        cVirtualRFS &found = *scan->GetResults().front().fileSystem;
        EXPECT_EQ(found.FindObjectByPath(u"/a.txt", found.GetRootId()).has_value(), isAsked);
    }
}

TEST_F(UniScan, WaitsForADiskThatHasGoneAndReadsOnFromTheSameBlock)
{
    uint64_t seen = 0;
    ntfs.scan = [&](const cScanChunk &chunk) {
        // Counts a sector only if it holds the content of its own block. A sector lost, or filled
        // with zeros while the disk was away, would leave the sum short, and one read twice would
        // make it too large.
        for (uint32_t i = 0; i < chunk.GetCount(); ++i)
            seen += NumberOfBlock(chunk.From(i).Sub(0, kBlockSize)) ==
                    int64_t(kFirst + chunk.GetFirstSector() + i);
    };
    // This is a block of the disk, so sector 11,000 of the range is the first one missing.
    // ReportWaiting brings the disk back, without which the scan could not finish.
    disk.Fails().isGoneFrom = 12'000;
    EXPECT_TRUE(Run());
    EXPECT_EQ(seen, kSectors);
    EXPECT_EQ(waits, (std::vector{true, false}));
}

TEST_F(UniScan, HasNothingToDoWithoutSectorsOrWorkers)
{
    EXPECT_FALSE(Run({}));
    // No worker in the list handles this type. The call needs the scan that the Run before it has
    // made, even though that one had nothing to do.
    EXPECT_FALSE(scan->EnableFSType(eFsType::Apfs));
    ntfs.attach = fat.attach = [] { return false; };
    EXPECT_FALSE(Run());
    range = sPartRecord();
    EXPECT_FALSE(Run());
    EXPECT_TRUE(Found().empty());
    EXPECT_TRUE(stages.empty());
}

TEST_F(UniScan, AFailingWorkerCostsTheOthersNothing)
{
    struct cFaults : cScanErrorSink {
        void ReportFault(eScanFault what, eFsType worker, uint64_t, uint64_t) override
        {
            EXPECT_EQ(worker, eFsType::Ntfs);
            all.insert(what);
        }
        std::set<eScanFault> all;
    } faults;
    const auto run = [&] { return Run({eFsType::Fat, eFsType::Ntfs}, {.errors = &faults}); };
    // Put back before each further step, so that a single kind of failure is at work at a time.
    // The faults, in contrast, add up over all three runs.
    const sFakeWorker whole = ntfs;

    ntfs.attach = kFail;
    EXPECT_TRUE(run());
    EXPECT_EQ(Found(), cNames{u"fat"});

    ntfs = whole;
    ntfs.scan = kFail;
    EXPECT_TRUE(run());
    // A worker whose scan throws may still build results from what it has. One that cannot even
    // attach, as above, yields none.
    EXPECT_EQ(Found(), (cNames{u"ntfs", u"fat"}));

    ntfs = whole;
    ntfs.build = kFail;
    // A failed build makes the whole run count as failed, yet the entries of both workers stay in
    // the results.
    EXPECT_FALSE(run());
    EXPECT_EQ(Found(), (cNames{u"ntfs", u"fat"}));
    EXPECT_EQ(faults.all, (std::set{eScanFault::Attach, eScanFault::ScanSectors, eScanFault::Build}));
}

TEST_F(UniScan, GoesOnWithoutAWorkerThatHangs)
{
    // Static, because nothing here waits for the hanging thread: it may still be busy with the
    // latch after the test has returned.
    static std::latch isOver(1);
    ntfs.scan = [](const cScanChunk &) { isOver.wait(); };
    uint64_t seen = 0;
    fat.scan = [&](const cScanChunk &chunk) { seen += chunk.GetCount(); };
    EXPECT_FALSE(Run());
    EXPECT_EQ(seen, kSectors);
    EXPECT_EQ(Found(), cNames{u"fat"});
    isOver.count_down();
}

TEST_F(UniScan, ReadsOnlyWhatAnIntactVolumeLeavesFree)
{
    MountVolume();
    uint64_t seen = 0;
    ntfs.scan = [&](const cScanChunk &chunk) { seen += chunk.GetCount(); };
    ntfs.mapVolume = [](cProgressNotifyTarget &) {
        sFreeSpaceHolder volume;
        volume.sectorsPerUnit = 8;
        volume.used.Create(1000, true);
        // Of the 1000 units, 50 are free, which gives 400 sectors. The 12,000 behind the volume's
        // 8000 are read as well, 12,400 in all.
        volume.used.SetRange(100, 50, false);
        return std::optional(std::move(volume));
    };
    EXPECT_TRUE(Run({})); // nobody has to ask for the worker of a volume that is there
    EXPECT_EQ(seen, 50 * 8 + kSectors - 1000 * 8);
    EXPECT_EQ(Found(), cNames{u"ntfs"});
    EXPECT_EQ(stages.front(), eScanStage::MapVolume);

    int attached = 0;
    // Counts how many workers are attached. After the failed mapping, a second one must start
    // afresh and see the whole range, as the first may hold half of the volume's data.
    ntfs.attach = [&] { return ++attached > 0; };
    ntfs.mapVolume = [](cProgressNotifyTarget &) -> std::optional<sFreeSpaceHolder> {
        throw std::runtime_error("damaged");
    };
    seen = 0;
    EXPECT_TRUE(Run({}));
    EXPECT_EQ(seen, kSectors);
    EXPECT_EQ(attached, 2) << "the worker that failed goes on with half a volume";
}

TEST_F(UniScan, SkippedItKeepsWhatWasSeenAndStoppedItDropsIt)
{
    MountVolume();
    for (const eScanStage when : {eScanStage::MapVolume, eScanStage::ReadSectors, eScanStage::BuildResults}) {
        uint64_t seen = 0;
        fat.scan = [&](const cScanChunk &chunk) { seen += chunk.GetCount(); };

        // Once set, the flag has to stay, since later stages are reported too and a plain
        // assignment would clear it again.
        onStage = [&](eScanStage stage) { isSkipped |= stage == when; };
        bool isBuilt = false;
        // Skipping must not cut the building short: the target given to the worker says to go on
        // even while the fixture's own answer is false. A skip during mapping ends the run before
        // anything is built.
        ntfs.build = [&](cProgressNotifyTarget &progress) { isBuilt = progress.ReportPercent(1); };
        EXPECT_EQ(Run(), when != eScanStage::MapVolume);
        EXPECT_EQ(isBuilt, when != eScanStage::MapVolume);
        EXPECT_EQ(Found(), when == eScanStage::MapVolume ? cNames() : (cNames{u"ntfs", u"fat"}));
        if (when == eScanStage::ReadSectors) {
            // The skip takes effect after the first chunk, which still reaches the worker.
            EXPECT_EQ(seen, cAsyncIO::kChunkBlocks);
        }
        isSkipped = false;

        onStage = [&](eScanStage stage) {
            // The stage is reported from within Run, so this stops the scan that is running. Now
            // the building, if it is reached, is told to end, and nothing is kept.
            if (stage == when)
                scan->RequestStop();
        };
        ntfs.build = [](cProgressNotifyTarget &progress) { EXPECT_FALSE(progress.ReportPercent(1)); };
        EXPECT_FALSE(Run());
        EXPECT_TRUE(Found().empty());
    }
}

} // namespace
} // namespace tessaro
