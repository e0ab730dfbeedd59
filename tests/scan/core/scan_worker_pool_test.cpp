/*
 * Runs fake workers in a pool of threads and checks how it shares out windows and deals with
 * workers that throw, hang or outlive the scan. Each call of Scan hands one window to the members
 * and returns the types of those it gave up on, while a callback tells it whether to go on.
 * Latches hold a worker inside its scan for as long as a test needs. As such workers refer to
 * locals of the test, the tests wait until the threads have let go of them before they return.
 */
#include "scan/core/scan_worker_pool.h"

#include "fake_worker.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <map>
#include <mutex>
#include <thread>

using namespace std::chrono_literals;

namespace tessaro {
namespace {

using cPool = cVRFSUniScanWorkerThreadPool;

constexpr auto kGoesOn = [] { return true; };

cPool::sMember Member(eFsType type, std::function<void(const cScanChunk &)> scan, int loadWeight = 1)
{
    return {type, loadWeight, std::make_shared<cFakeWorker>(sFakeWorker{.scan = std::move(scan)})};
}

// A window of one sector, whose memory knows whether somebody still holds it.
std::shared_ptr<const sScanWindow> Window(uint64_t sector)
{
    // Bytes and map live in one block, so that a single pointer in the window keeps both alive for
    // as long as a thread reads from the chunk.
    struct sMemory {
        std::vector<uint8_t> bytes = std::vector<uint8_t>(kBlockSize);
        cBitMap map;
    };
    auto memory = std::make_shared<sMemory>();
    memory->map.Create(1, true);
    auto window = std::make_shared<sScanWindow>();
    window->chunks.emplace_back(memory->bytes.data(), sector, 1, 0, memory->map);
    // The move comes last because the chunk above is still built from this pointer. From here on
    // the window is the owner, and a weak pointer to its memory shows when the last holder is
    // gone.
    window->memory = std::move(memory);
    return window;
}

class cFaults : public cScanErrorSink {
public:
    void ReportFault(eScanFault what, eFsType worker, uint64_t firstSector, uint64_t) override
    {
        EXPECT_EQ(what, eScanFault::ScanSectors);
        // Workers on different threads may fail at the same time. The tests read the map without
        // the lock, but not before the pool is gone.
        const std::lock_guard lock(mutex_);
        sectors[worker].push_back(firstSector);
    }
    std::map<eFsType, std::vector<uint64_t>> sectors;

private:
    std::mutex mutex_;
};

TEST(Threads, EveryWorkerSeesEveryWindowThoughOneFails)
{
    // The entries exist before the threads start, so each worker appends to a vector of its own
    // and the map itself is not changed meanwhile.
    std::map<eFsType, std::vector<uint64_t>> seen{
        {eFsType::Ntfs, {}}, {eFsType::Fat, {}}, {eFsType::Xfs, {}}};
    std::vector<cPool::sMember> members;
    for (auto &[type, sectors] : seen) {
        members.push_back(Member(type, [type = type, &sectors = sectors](const cScanChunk &chunk) {
            sectors.push_back(chunk.GetFirstSector());
            // The sector is noted before the throw, so a window that failed still counts as seen.
            // Of 300 windows this hits 7, 107 and 207, and the worker must be given the ones after
            // them too.
            if (type == eFsType::Fat && chunk.GetFirstSector() % 100 == 7)
                throw std::runtime_error("damaged");
        }));
    }

    cFaults faults;
    std::vector<uint64_t> all;
    {
        cPool pool(members, 2, &faults, {});
        for (uint64_t sector = 0; sector < 300; ++sector) {
            all.push_back(sector);
            EXPECT_TRUE(pool.Scan(Window(sector), kGoesOn).empty());
        }
    }
    for (const auto &[type, sectors] : seen)
        EXPECT_EQ(sectors, all);
    EXPECT_EQ(faults.sectors, (std::map<eFsType, std::vector<uint64_t>>{{eFsType::Fat, {7, 107, 207}}}));
}

TEST(Threads, AWorkerThatHangsIsSetAsideWithAllItNeeds)
{
    std::latch isOver(1);
    std::atomic<int> seenByOthers = 0;
    const auto count = [&](const cScanChunk &) { ++seenByOthers; };
    const auto hang = [&](const cScanChunk &chunk) {
        if (chunk.GetFirstSector() == 1)
            isOver.wait();
        EXPECT_EQ(chunk.From(0).U8(0), 0);
    };
    std::weak_ptr<const void> memory;
    std::weak_ptr<cVRFSUniScanWorker> worker;
    cFaults faults;
    {
        // All on one thread, the hanging one in the middle.
        std::vector<cPool::sMember> members{Member(eFsType::Ntfs, count, 3), Member(eFsType::Fat, hang, 2),
                                            Member(eFsType::Xfs, count, 1)};
        // This has to come before the members are moved into the pool. The test then holds no
        // strong pointer to the worker, so whatever keeps it alive later is the hanging thread.
        worker = members[1].worker;
        cPool pool(std::move(members), 1, &faults, {.usual = 500ms});
        EXPECT_TRUE(pool.Scan(Window(0), kGoesOn).empty());
        const auto window = Window(1);
        memory = window->memory;
        EXPECT_EQ(pool.Scan(window, kGoesOn), std::vector{eFsType::Fat});
        // The worker set aside is not waited for again, hence the empty list. The two others
        // shared its thread and still see all 3 windows, which makes 6.
        EXPECT_TRUE(pool.Scan(Window(2), kGoesOn).empty());
    }
    EXPECT_EQ(seenByOthers, 6);
    EXPECT_EQ(faults.sectors, (std::map<eFsType, std::vector<uint64_t>>{{eFsType::Fat, {1}}}));
    // The pool and the test's own window are gone, yet the hanging thread still uses both objects:
    // once released, it reads a byte of the window.
    EXPECT_FALSE(worker.expired());
    EXPECT_FALSE(memory.expired());

    isOver.count_down();
    while (!worker.expired() || !memory.expired())
        std::this_thread::sleep_for(1ms);
}

TEST(Threads, NobodyWaitsLongForAWorkerWhenThePersonHasHadEnough)
{
    std::latch isOver(1);
    const auto worker = Member(eFsType::Ntfs, [&](const cScanChunk &) { isOver.wait(); });
    cPool pool({worker}, 1, nullptr, {.atTheEnd = 10ms});
    EXPECT_EQ(pool.Scan(Window(0), [] { return false; }), std::vector{eFsType::Ntfs});
    isOver.count_down();
    // The pool still exists here, so the count drops to 1 only if it has let go of the worker it
    // gave up on.
    while (worker.worker.use_count() > 1)
        std::this_thread::sleep_for(1ms);
}

TEST(Threads, AJobIsThrownOutThoughItsWorkerHangs)
{
    struct cScanJob : cJob {
        // Stops the thread while the member that Run uses still exists; the base class destructor
        // would run after it was destroyed.
        ~cScanJob() override { Stop(); }
        int Run() override
        {
            cPool pool({member}, 1, nullptr, {});
            pool.Scan(Window(0), [] { return !IsCurrentStopRequested(); });
            return 0;
        }
        cPool::sMember member;
    };
    std::latch hasBegun(1);
    std::latch isOver(1);
    cScanJob job;
    job.member = Member(eFsType::Ntfs, [&](const cScanChunk &) {
        hasBegun.count_down();
        isOver.wait();
    });
    ASSERT_TRUE(job.Start());
    hasBegun.wait();
    // The worker is held until the next line opens the latch, so a Stop that waited for it without
    // end would never return.
    job.Stop(10ms);
    isOver.count_down();
    while (job.member.worker.use_count() > 1)
        std::this_thread::sleep_for(1ms);
}

TEST(Threads, AWorkerComesBackBeforeAScanThatWasThrownOutIsOver)
{
    struct cThrownOut {};
    std::latch isOver(1);
    std::atomic<bool> isBack = false;
    const auto worker = Member(eFsType::Ntfs, [&](const cScanChunk &) {
        isOver.wait();
        std::this_thread::sleep_for(20ms);
        isBack = true;
    });
    try {
        cPool pool({worker}, 1, nullptr, {});
        pool.Scan(Window(0), [&]() -> bool {
            // The worker waits for this latch, so Scan must ask at least once while it is busy.
            // The exception then leaves Scan, and the pool is destroyed before the handler is
            // reached.
            isOver.count_down();
            throw cThrownOut();
        });
        FAIL();
    } catch (const cThrownOut &) {
        EXPECT_TRUE(isBack);
    }
}

TEST(ScanWorkerPool, GivesHeavyWorkersThreadsOfTheirOwn)
{
    struct sLoad {
        eFsType type;
        int weight;
    };
    std::map<std::thread::id, int> loads;
    std::mutex mutex;
    std::vector<cPool::sMember> members;
    for (const sLoad &load :
         {sLoad{eFsType::Unknown, 10}, sLoad{eFsType::Ntfs, 2}, sLoad{eFsType::Ext, 2},
          sLoad{eFsType::Fat, 4}, sLoad{eFsType::Xfs, 3}, sLoad{eFsType::HfsPlus, 2},
          sLoad{eFsType::ReiserFs, 5}, sLoad{eFsType::LinuxJfs, 2}, sLoad{eFsType::ExFat, 2},
          sLoad{eFsType::ReFs, 3}, sLoad{eFsType::ReFs3, 3}, sLoad{eFsType::Apfs, 12}}) {
        members.push_back(Member(
            load.type,
            [&, load](const cScanChunk &) {
                const std::lock_guard lock(mutex);
                // One window is scanned, so each weight is added once and the sum under a thread's
                // id is the load it was given.
                loads[std::this_thread::get_id()] += load.weight;
            },
            load.weight));
    }
    cPool(std::move(members), 6, nullptr, {}).Scan(Window(0), kGoesOn);

    std::multiset<int> found;
    for (const auto &[thread, load] : loads)
        found.insert(load);
    // The weights add up to 50. Placed from the heaviest down, each on the thread with the least
    // load, 12 and 10 stay alone, 5 + 2 and 3 + 2 + 2 make 7 each, and 4 + 2 and 3 + 3 make 6, one
    // of which takes the last 2 and becomes 8.
    EXPECT_EQ(found, (std::multiset<int>{6, 7, 7, 8, 10, 12}));
}

} // namespace
} // namespace tessaro
