#include "scan/core/scan_worker_pool.h"

#include "base/guards/guarded_call.h"
#include "platform/machine.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <tuple>

namespace tessaro {
namespace {

using cClock = std::chrono::steady_clock;
using sMember = cVRFSUniScanWorkerThreadPool::sMember;

// How often the person is asked while a worker takes its time.
constexpr std::chrono::milliseconds kLook{100};
// How long the threads of a scan that was thrown out may take to come back. Nearly every worker is done in a
// moment, and one that went on would use what the end of the program destroys.
constexpr std::chrono::milliseconds kLastWait{500};

// The reader of the disk and the person have a processor each.
size_t SpareProcessors() { return static_cast<size_t>(std::max(1, platform::ProcessorCount() - 2)); }

} // namespace

// Its thread and the pool share it. What stands below the mutex is guarded by it; the workers themselves
// belong to the thread while it has a window.
class cVRFSUniScanWorkerThread {
public:
    static std::shared_ptr<cVRFSUniScanWorkerThread> Start(std::vector<sMember> members,
                                                           cScanErrorSink *errors)
    {
        auto self = std::make_shared<cVRFSUniScanWorkerThread>(std::move(members), errors);
        self->thread_ = std::thread([self] { self->Run(); });
        return self;
    }

    cVRFSUniScanWorkerThread(std::vector<sMember> members, cScanErrorSink *errors)
        : members_(std::move(members)), errors_(errors)
    {
    }

    // Shows a window to the workers from the given one on, if there is any.
    void Show(std::shared_ptr<const sScanWindow> window, size_t from = 0)
    {
        if (from == members_.size())
            return;
        const std::lock_guard lock(mutex_);
        window_ = std::move(window);
        current_ = from;
        since_ = cClock::now();
        changed_.notify_all();
    }

    // True when all workers have seen the window.
    bool WaitUntilSeen(std::chrono::milliseconds time)
    {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, time, [this] { return window_ == nullptr; });
    }

    // Gives up the thread when its worker is at the same window for so long. The others go on elsewhere.
    struct sStuck {
        sMember member;
        std::vector<sMember> others;
        size_t next; // of the others, the first that has not seen the window
    };
    std::optional<sStuck> SetAside(std::chrono::milliseconds patience)
    {
        const std::lock_guard lock(mutex_);
        if (window_ == nullptr || cClock::now() - since_ < patience)
            return std::nullopt;
        sStuck stuck{members_[current_], members_, current_};
        stuck.others.erase(stuck.others.begin() + static_cast<ptrdiff_t>(current_));
        isLeftAlone_ = true;
        thread_.detach();
        return stuck;
    }

    // It ends when the worker that it is at comes back.
    void AskToEnd()
    {
        const std::lock_guard lock(mutex_);
        isLeftAlone_ = true;
        changed_.notify_all();
    }

    void End(cClock::time_point deadline)
    {
        std::unique_lock lock(mutex_);
        const bool isBack = changed_.wait_until(lock, deadline, [this] { return window_ == nullptr; });
        lock.unlock();
        isBack ? thread_.join() : thread_.detach();
    }

private:
    void Run()
    {
        std::unique_lock lock(mutex_);
        for (;;) {
            changed_.wait(lock, [this] { return window_ != nullptr || isLeftAlone_; });
            for (; current_ < members_.size() && !isLeftAlone_; ++current_) {
                since_ = cClock::now();
                cVRFSUniScanWorker &worker = *members_[current_].worker;
                const std::span<const cScanChunk> chunks = window_->chunks;
                lock.unlock();
                const std::vector<const cScanChunk *> failed = ScanChunks(worker, chunks);
                lock.lock();
                if (!isLeftAlone_)
                    Report(failed);
            }
            window_.reset();
            changed_.notify_all();
            if (isLeftAlone_)
                return;
        }
    }

    static std::vector<const cScanChunk *> ScanChunks(cVRFSUniScanWorker &worker,
                                                      std::span<const cScanChunk> chunks)
    {
        std::vector<const cScanChunk *> failed;
        for (const cScanChunk &chunk : chunks) {
            if (!GuardedCall([&] { worker.ScanSectors(chunk); }))
                failed.push_back(&chunk);
        }
        return failed;
    }

    void Report(const std::vector<const cScanChunk *> &failed)
    {
        if (errors_ == nullptr)
            return;
        for (const cScanChunk *chunk : failed)
            errors_->ReportFault(eScanFault::ScanSectors, members_[current_].type, chunk->GetFirstSector(),
                                 chunk->GetCount() + chunk->GetLookAhead());
    }

    std::thread thread_; // the pool's

    std::mutex mutex_;
    std::condition_variable changed_;
    const std::vector<sMember> members_;
    cScanErrorSink *const errors_;
    std::shared_ptr<const sScanWindow> window_; // null when there is nothing to do
    size_t current_ = 0;                        // the worker that examines it ...
    cClock::time_point since_;                  // ... from this moment on
    bool isLeftAlone_ = false;                  // the pool is no longer interested
};

cVRFSUniScanWorkerThreadPool::cVRFSUniScanWorkerThreadPool(std::vector<sMember> members, int threadCount,
                                                           cScanErrorSink *errors, sPatience patience)
    : errors_(errors), patience_(patience)
{
    const size_t wanted = threadCount > 0 ? static_cast<size_t>(threadCount) : SpareProcessors();
    for (std::vector<sMember> &share : ShareOut(std::move(members), wanted))
        threads_.push_back(cVRFSUniScanWorkerThread::Start(std::move(share), errors));
}

cVRFSUniScanWorkerThreadPool::~cVRFSUniScanWorkerThreadPool()
{
    for (const auto &thread : threads_)
        thread->AskToEnd();
    const cClock::time_point deadline = cClock::now() + kLastWait;
    for (const auto &thread : threads_)
        thread->End(deadline);
}

std::vector<std::vector<sMember>> cVRFSUniScanWorkerThreadPool::ShareOut(std::vector<sMember> members,
                                                                         size_t threadCount)
{
    std::sort(members.begin(), members.end(), [](const sMember &a, const sMember &b) {
        return std::tie(a.loadWeight, a.type) > std::tie(b.loadWeight, b.type);
    });
    std::vector<std::vector<sMember>> shares(std::min(threadCount, members.size()));
    std::vector<int> loads(shares.size());
    for (sMember &member : members) {
        const auto least = std::min_element(loads.begin(), loads.end());
        *least += member.loadWeight;
        shares[static_cast<size_t>(least - loads.begin())].push_back(std::move(member));
    }
    return shares;
}

std::vector<eFsType> cVRFSUniScanWorkerThreadPool::Scan(const std::shared_ptr<const sScanWindow> &window,
                                                        const std::function<bool()> &goesOn)
{
    for (const auto &thread : threads_)
        thread->Show(window);

    std::vector<eFsType> setAside;
    for (auto &thread : threads_) {
        while (!thread->WaitUntilSeen(kLook)) {
            const auto patience = goesOn() ? patience_.usual : std::min(patience_.usual, patience_.atTheEnd);
            auto stuck = thread->SetAside(patience);
            if (!stuck)
                continue;
            setAside.push_back(stuck->member.type);
            ReportStuck(stuck->member, *window);
            thread = cVRFSUniScanWorkerThread::Start(std::move(stuck->others), errors_);
            thread->Show(window, stuck->next);
        }
    }
    return setAside;
}

void cVRFSUniScanWorkerThreadPool::ReportStuck(const sMember &member, const sScanWindow &window) const
{
    DispatchGlobalEvent(sCaughtException(sCaughtException::kInCall, "a scan worker does not come back"));
    if (errors_ == nullptr)
        return;
    const uint64_t first = window.chunks.front().GetFirstSector();
    errors_->ReportFault(eScanFault::ScanSectors, member.type, first, window.chunks.back().GetEnd() - first);
}

} // namespace tessaro
