#include "base/job.h"

#include "base/guards/guarded_call.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <system_error>

namespace tessaro {
namespace {

thread_local cJob *t_current = nullptr;

} // namespace

cJob::~cJob()
{
    if (!thread_.joinable())
        return;
    std::fputs("A job is destroyed while it has a thread: its most derived class must call Stop in its "
               "destructor.\n",
               stderr);
    std::abort();
}

bool cJob::Start()
{
    if (t_current == this)
        return false;
    std::unique_lock lock(state_);
    while (thread_.joinable())
        EndRun(lock, kPatience);

    ++run_;
    stop_ = std::stop_source();
    asked_ = eAsked::Nothing;
    isRunning_ = true;
    try {
        thread_ = std::thread(&cJob::RunThreadBody, this);
    } catch (const std::system_error &) {
        isRunning_ = false;
    }
    return isRunning_;
}

void cJob::RequestStop()
{
    const std::lock_guard lock(state_);
    AskToStop();
}

void cJob::Stop(std::chrono::milliseconds timeout)
{
    if (t_current == this)
        return RequestStop();
    std::unique_lock lock(state_);
    EndRun(lock, timeout);
}

bool cJob::IsStopRequested() const
{
    const eAsked asked = asked_.load(std::memory_order_relaxed);
    if (asked == eAsked::Nothing)
        return false;
    // A destructor that looks here while the body unwinds must not throw once more.
    if (asked == eAsked::Abort && t_current == this && isInBody_ && std::uncaught_exceptions() == 0)
        throw cJobAborted();
    return true;
}

bool cJob::IsCurrentStopRequested() { return t_current != nullptr && t_current->IsStopRequested(); }

// What ends a wait on this thread; outside a job nothing does. Throws as every look at the stop flag does.
std::stop_token cJob::CurrentStopToken()
{
    if (t_current == nullptr)
        return {};
    t_current->IsStopRequested();
    return t_current->stop_.get_token();
}

void cJob::AskToStop()
{
    if (asked_ == eAsked::Nothing)
        asked_ = eAsked::Stop;
    stop_.request_stop();
}

// Ends the run that is going on now. Another thread may do the same, or start the next run while this one
// waits.
void cJob::EndRun(std::unique_lock<std::mutex> &lock, std::chrono::milliseconds timeout)
{
    const auto hasEnded = [this, run = run_] { return !isRunning_ || run_ != run; };
    if (!hasEnded()) {
        AskToStop();
        if (!ended_.wait_for(lock, timeout, hasEnded)) {
            asked_ = eAsked::Abort;
            ended_.wait(lock, hasEnded);
        }
    }
    if (!isRunning_ && thread_.joinable())
        thread_.join();
}

void cJob::RunThreadBody()
{
    t_current = this;
    int result = 0;
    isInBody_ = true;
    try {
        GuardedCall([&] { result = Run(); }, sCaughtException::kInJob);
    } catch (const cJobAborted &) {
    }
    isInBody_ = false;
    GuardedCall([&] { OnFinished(result); }, sCaughtException::kInJob);

    // The owner may destroy the job as soon as it has joined this thread: nothing of it is used after this.
    const std::lock_guard lock(state_);
    isRunning_ = false;
    ended_.notify_all();
}

void cSignal::Signal()
{
    const std::lock_guard lock(mutex_);
    isSignalled_ = true;
    changed_.notify_all();
}

void cSignal::Reset()
{
    const std::lock_guard lock(mutex_);
    isSignalled_ = false;
}

bool cSignal::Wait()
{
    const std::stop_token stop = cJob::CurrentStopToken();
    std::unique_lock lock(mutex_);
    changed_.wait(lock, stop, [this] { return isSignalled_; });
    return TakeSignal();
}

bool cSignal::WaitFor(std::chrono::milliseconds time)
{
    const std::stop_token stop = cJob::CurrentStopToken();
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, stop, time, [this] { return isSignalled_; });
    return TakeSignal();
}

bool cSignal::TakeSignal()
{
    const bool wasSignalled = isSignalled_;
    if (reset_ == eReset::Automatic)
        isSignalled_ = false;
    return wasSignalled;
}

} // namespace tessaro
