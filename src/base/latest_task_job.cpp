#include "base/latest_task_job.h"

#include <utility>

namespace tessaro {

void cLatestTaskJob::Request(cTask task)
{
    SetNext(std::move(task));
    if (!IsRunning())
        Start();
}

void cLatestTaskJob::Finish(std::chrono::milliseconds timeout)
{
    SetNext(nullptr);
    Stop(timeout);
    runner_.Stop(timeout);
}

void cLatestTaskJob::SetNext(cTask task)
{
    const std::lock_guard lock(mutex_);
    next_ = std::move(task);
    requested_.Signal();
}

int cLatestTaskJob::Run()
{
    while (requested_.Wait()) {
        runner_.Stop();
        // A request that came meanwhile is taken now; its signal must not stop its own task later.
        std::unique_lock lock(mutex_);
        requested_.Reset();
        runner_.task = std::exchange(next_, nullptr);
        lock.unlock();
        if (runner_.task)
            runner_.Start();
    }
    return 1;
}

int cLatestTaskJob::cRunner::Run()
{
    std::exchange(task, nullptr)();
    return 1;
}

} // namespace tessaro
