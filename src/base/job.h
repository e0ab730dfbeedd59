// Work in the background: a job owns one thread while it runs.
//
// A job is stopped by asking. Its body looks at IsStopRequested, or learns it from the answer of
// ReportPercent; every block read and every wait look too. When the time-out of Stop has passed, these same
// places throw cJobAborted, which unwinds the body to the job's guard: so a body is written to be left at any
// of them, and no destructor reads a device or waits for a signal.
//
// The thread uses the members and overrides of the derived class, which are gone before the destructor of
// cJob runs. So the most derived class calls Stop in its own destructor.

#pragma once

#include "base/text/text.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <thread>

namespace tessaro {

// Thrown through the body of a job that was asked to stop and did not. Not an error; never caught but by the
// job itself.
struct cJobAborted {};

// A lock that its holder may take again.
using cCriticalSection = std::recursive_mutex;
using cSafeCriticalSectionAccess = std::lock_guard<std::recursive_mutex>;

class cJob {
public:
    static constexpr std::chrono::milliseconds kPatience{4000};

    cJob() = default;
    cJob(const cJob &) = delete;
    cJob &operator=(const cJob &) = delete;
    virtual ~cJob();

    // Runs the body on a new thread, after stopping a run that is still going on. False when there is no
    // thread to be had, and on the job's own thread.
    bool Start();
    // Asks the body to end and does not wait.
    void RequestStop();
    // Asks, waits, and throws the body out after the time-out. The thread has ended when this returns; only
    // on the job's own thread it just asks.
    void Stop(std::chrono::milliseconds timeout = kPatience);

    bool IsRunning() const { return isRunning_; }
    // Any thread may ask. In the body it throws cJobAborted when the time to end by itself has passed.
    bool IsStopRequested() const;

    // The same for code that does not know what job it runs in: every read of a device calls it. False
    // outside a job.
    static bool IsCurrentStopRequested();

protected:
    // The body. Its result goes to OnFinished.
    virtual int Run() = 0;
    // On the job's thread, the last thing it does: 0 after an exception. Never thrown out.
    virtual void OnFinished(int /*result*/) {}

private:
    friend class cSignal;
    enum class eAsked { Nothing, Stop, Abort };

    static std::stop_token CurrentStopToken();

    void AskToStop();
    void EndRun(std::unique_lock<std::mutex> &lock, std::chrono::milliseconds timeout);
    void RunThreadBody();

    std::mutex state_; // guards what follows; the atomic ones are read without it
    std::condition_variable ended_;
    std::thread thread_;
    unsigned run_ = 0; // counts the starts, so that nobody stops a later run than they meant
    std::stop_source stop_;
    std::atomic<eAsked> asked_ = eAsked::Nothing;
    std::atomic<bool> isRunning_ = false;
    bool isInBody_ = false; // of the job's thread alone
};

// A flag that threads wait for. A wait inside a job ends when that job is asked to stop, and throws
// cJobAborted when the time to end by itself has passed.
class cSignal {
public:
    enum class eReset { Automatic, Manual };

    explicit cSignal(eReset reset = eReset::Automatic) : reset_(reset) {}

    void Signal();
    void Reset();

    // True when it was signalled, which an automatic one forgets then, so that one wait ends for each signal;
    // false when the job was asked to stop or the time is over.
    bool Wait();
    bool WaitFor(std::chrono::milliseconds time);

private:
    bool TakeSignal();

    std::mutex mutex_;
    std::condition_variable_any changed_;
    const eReset reset_;
    bool isSignalled_ = false;
};

// What a long operation reports to, and learns from that it must stop.
class cProgressNotifyTarget {
public:
    virtual ~cProgressNotifyTarget() = default;
    // 0 to 100; false asks the operation to stop.
    virtual bool ReportPercent(double percent) = 0;
    // A number that names the phase that begins.
    virtual void ReportStage(int /*stage*/) {}
    // Whether it waits for a disk that was unplugged. From any thread that reads for the operation.
    virtual void ReportWaiting(bool /*isWaiting*/) {}
};

} // namespace tessaro
