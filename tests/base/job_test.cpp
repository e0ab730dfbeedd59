/*
 * Tests jobs that run on a thread of their own, together with the signals, guarded calls and event
 * sinks they work with. A cTestJob runs the function it is given and counts starts, returns and
 * ends, so a test can tell a body that returned from one that was thrown out: the latter has an
 * end but no return. Stop asks the body to end and, once its patience is over, has an exception
 * thrown from the next look at the flag or the next wait. The tests named Threads let several
 * threads meet in the same objects.
 */
#include "base/job.h"

#include "base/events.h"
#include "base/guards/exception.h"
#include "base/guards/guarded_call.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <random>
#include <vector>

namespace tessaro {
namespace {

using std::chrono::milliseconds;

// Runs what it is given, and notes how it ended.
class cTestJob : public cJob {
public:
    explicit cTestJob(std::function<int(cTestJob &)> body) : body_(std::move(body)) {}
    ~cTestJob() override
    {
        // Has to happen here, not in the base class: the running body uses body_ and the counters,
        // which are gone by the time the destructor of cJob runs.
        Stop();
        EXPECT_EQ(starts, ends) << "whoever waits for OnFinished would wait for ever";
    }

    // Stays signalled once the first run has ended, so waiting for it late does not block.
    cSignal finished{cSignal::eReset::Manual};
    std::atomic<int> starts = 0;
    std::atomic<int> returns = 0; // of the body, by itself
    std::atomic<int> ends = 0;
    // Starts at -1 to tell a job that has not ended from one that was thrown out, which reports 0.
    std::atomic<int> result = -1;

private:
    int Run() override
    {
        ++starts;
        const int value = body_(*this);
        // Skipped when the body leaves by an exception, which is how returns falls behind starts.
        ++returns;
        return value;
    }
    void OnFinished(int value) override
    {
        result = value;
        ++ends;
        // Signalled last, so whoever wakes from the wait finds the result and the count in place.
        finished.Signal();
    }

    const std::function<int(cTestJob &)> body_;
};

int RunUntilAsked(cTestJob &job)
{
    while (!job.IsStopRequested())
        std::this_thread::yield();
    return 1;
}

// Never ends by itself, though it looks at the flag as a device's read does.
int RunUntilThrownOut(cTestJob &)
{
    // There is no way out of this loop except the exception that the check throws when the
    // patience of Stop has run out.
    for (;;)
        cJob::IsCurrentStopRequested();
}

// Ends a moment after it was asked to: a short Stop throws it out, a patient one does not need to.
int RunBeyondTheStop(cTestJob &job)
{
    RunUntilAsked(job);
    // A thousand further looks at the flag give a short Stop as many chances to throw here. If
    // none does, the body returns 2.
    for (int i = 0; i < 1000; ++i)
        job.IsStopRequested();
    return 2;
}

struct sInstalledSink : cEventSink {
    sInstalledSink() { InstallEventSink(this); }
    // Taken out before codes and texts are destroyed, so that no event can reach them afterwards.
    ~sInstalledSink() override { InstallEventSink(nullptr); }

    void AddEvent(const sEvent &event) override
    {
        codes.push_back(event.code);
        // Other events have a code but no text, so texts may be shorter than codes.
        if (const auto *caught = dynamic_cast<const sCaughtException *>(&event))
            texts.push_back(caught->what);
    }

    std::vector<int> codes;
    std::vector<std::string> texts;
};

TEST(Job, EndsWithTheResultOfItsBody)
{
    cTestJob job([](cTestJob &) { return 7; });
    EXPECT_FALSE(job.IsRunning());
    ASSERT_TRUE(job.Start());
    EXPECT_TRUE(job.finished.Wait());
    // The signal comes from inside OnFinished, which has yet to return at that moment. Stop waits
    // for the rest, and only then is IsRunning sure to be false.
    job.Stop();
    EXPECT_FALSE(job.IsRunning());
    EXPECT_EQ(job.result, 7);
    EXPECT_EQ(job.returns, 1);
}

TEST(Job, StopsWhenAskedAndNeedsNoStart)
{
    cTestJob job(RunUntilAsked);
    // Stopping a job that was not started does nothing, and it does not spoil the Start that
    // follows.
    job.Stop();
    EXPECT_EQ(job.starts, 0);

    ASSERT_TRUE(job.Start());
    EXPECT_TRUE(job.IsRunning());
    job.Stop();
    job.Stop();
    EXPECT_FALSE(job.IsRunning());
    EXPECT_EQ(job.result, 1);
    EXPECT_EQ(job.ends, 1);
}

TEST(Job, ThrowsOutABodyThatDoesNotListen)
{
    // Declared before the job, so that it is destroyed after it and hears whatever the job still
    // tells.
    sInstalledSink sink;
    cTestJob job(RunUntilThrownOut);
    ASSERT_TRUE(job.Start());
    // No patience at all: the body is thrown out at its next check. OnFinished still comes once,
    // with the result 0.
    job.Stop(milliseconds(0));
    EXPECT_FALSE(job.IsRunning());
    EXPECT_EQ(job.returns, 0);
    EXPECT_EQ(job.ends, 1);
    EXPECT_EQ(job.result, 0);
    EXPECT_TRUE(sink.codes.empty()) << "a job that was thrown out is no error";
}

// No destructor should, but a second exception while the first one unwinds would end the program.
TEST(Job, UnwindsThroughDestructorsThatReadTheDisk)
{
    struct sReadsAtItsEnd {
        ~sReadsAtItsEnd() { sawStop = cJob::IsCurrentStopRequested(); }
        bool &sawStop;
    };
    bool sawStop = false;
    cTestJob job([&](cTestJob &self) {
        // The exception from RunUntilThrownOut passes through this object, whose destructor asks
        // for the flag again. It must be told true there instead of being thrown at.
        const sReadsAtItsEnd reader{sawStop};
        return RunUntilThrownOut(self);
    });
    ASSERT_TRUE(job.Start());
    job.Stop(milliseconds(0));
    EXPECT_TRUE(sawStop);
}

TEST(Job, StopsTheRunningBodyBeforeItStartsAgain)
{
    cTestJob job(RunUntilAsked);
    ASSERT_TRUE(job.Start());
    // The second Start ends the first body, waits for its OnFinished and clears the request to
    // stop, or the new body would end at once.
    ASSERT_TRUE(job.Start());
    EXPECT_EQ(job.ends, 1);
    EXPECT_FALSE(job.IsStopRequested());
    job.Stop();
    EXPECT_EQ(job.starts, 2);
    EXPECT_EQ(job.ends, 2);
}

TEST(Job, MayStopItselfButNotStartItself)
{
    // Set to true beforehand, so that the test fails if Start is not refused.
    bool hasStarted = true;
    cTestJob job([&](cTestJob &self) {
        hasStarted = self.Start();
        // From inside the body Stop cannot wait for the body's own end. It leaves the request
        // behind and returns, so the body goes on to give 3.
        self.Stop();
        return self.IsStopRequested() ? 3 : 4;
    });
    ASSERT_TRUE(job.Start());
    EXPECT_TRUE(job.finished.Wait());
    job.Stop();
    EXPECT_FALSE(hasStarted);
    EXPECT_EQ(job.result, 3);
}

TEST(Job, TellsTheLogWhatItsBodyThrew)
{
    sInstalledSink sink;
    cTestJob job([](cTestJob &) -> int { throw cException("index 9 of 4"); });
    ASSERT_TRUE(job.Start());
    EXPECT_TRUE(job.finished.Wait());
    job.Stop();
    EXPECT_EQ(job.returns, 0);
    EXPECT_EQ(job.result, 0);
    ASSERT_EQ(sink.codes, std::vector<int>{sCaughtException::kInJob});
    // The text begins with the file where the exception was thrown and ends with its message.
    EXPECT_TRUE(sink.texts[0].starts_with("job_test.cpp:")) << sink.texts[0];
    EXPECT_TRUE(sink.texts[0].ends_with(": index 9 of 4")) << sink.texts[0];
}

TEST(JobDeathTest, SaysWhoseDestructorForgotToStop)
{
    struct sForgetful : cJob {
        int Run() override { return 0; }
    };
    // The block runs in a process of its own, which has to die with this text on its error output.
    EXPECT_DEATH(
        {
            sForgetful job;
            job.Start();
        },
        "must call Stop in its destructor");
}

TEST(GuardedCall, StopsExceptionsButLetsAThrownOutJobPass)
{
    sInstalledSink sink;
    EXPECT_TRUE(GuardedCall([] {}));
    EXPECT_FALSE(GuardedCall([] { throw std::out_of_range("far"); }));
    EXPECT_FALSE(GuardedCall([] { throw 5; }));
    EXPECT_EQ(sink.codes, (std::vector<int>{sCaughtException::kInCall, sCaughtException::kInCall}));
    // An aborted job must unwind all the way out of its body, so this exception passes through and
    // is not told to the sink.
    EXPECT_THROW(GuardedCall([] { throw cJobAborted(); }), cJobAborted);
}

TEST(Signal, ReleasesOneWaitOrAll)
{
    cSignal once;
    once.Signal();
    EXPECT_TRUE(once.WaitFor(milliseconds(0)));
    // A signal made without an argument lets one wait through and closes again, so the second wait
    // runs out.
    EXPECT_FALSE(once.WaitFor(milliseconds(1)));

    cSignal open(cSignal::eReset::Manual);
    open.Signal();
    EXPECT_TRUE(open.Wait());
    EXPECT_TRUE(open.Wait());
    open.Reset();
    EXPECT_FALSE(open.WaitFor(milliseconds(0)));
}

TEST(Signal, WaitsOfAJobEndWhenItIsAskedToStop)
{
    cSignal never;
    cTestJob polite([&](cTestJob &) { return never.Wait() ? 1 : 2; });
    ASSERT_TRUE(polite.Start());
    // A Wait that ends because of the request returns false, so the body gets its chance to finish
    // in order, with 2.
    polite.Stop();
    EXPECT_EQ(polite.result, 2);
    EXPECT_EQ(polite.returns, 1);

    cTestJob deaf([&](cTestJob &) {
        // Takes the false of a request for a timeout and waits again, so after 5 ms it is thrown
        // out of the wait, long before the minute is over.
        while (!never.WaitFor(milliseconds(60000))) {
        }
        return 1;
    });
    ASSERT_TRUE(deaf.Start());
    deaf.Stop(milliseconds(5));
    EXPECT_EQ(deaf.returns, 0);
}

TEST(EventSink, MayTellEventsItselfAndBeRemovedWhileOthersDo)
{
    struct sEchoing : cEventSink {
        void AddEvent(const sEvent &event) override
        {
            ++count;
            // Answers the 1 but not its own 2, or it would call itself without end. Each 1
            // therefore adds two to the count. Telling an event from inside AddEvent must not
            // block on a lock that the outer call holds.
            if (event.code == 1)
                DispatchGlobalEvent(sEvent(eSeverity::Notice, eEventCategory::Software, 2));
        }
        int count = 0;
    };

    cTestJob talker([](cTestJob &self) {
        while (!self.IsStopRequested())
            DispatchGlobalEvent(sEvent(eSeverity::Notice, eEventCategory::Software, 1));
        return 0;
    });
    ASSERT_TRUE(talker.Start());
    for (int i = 0; i < 100; ++i) {
        auto sink = std::make_unique<sEchoing>();
        InstallEventSink(sink.get());
        DispatchGlobalEvent(sEvent(eSeverity::Notice, eEventCategory::Software, 1));
        // Must not return while the talker is still inside AddEvent. Otherwise the count could be
        // odd below, and the sink would be destroyed in use.
        InstallEventSink(nullptr);
        EXPECT_GE(sink->count, 2);
        EXPECT_EQ(sink->count % 2, 0);
    }
}

// Several threads start, stop, throw out and replace the same few jobs, whose bodies end by themselves, when
// asked, by an exception or not at all. The thread sanitizer watches.
TEST(Threads, JobsAreStartedStoppedThrownOutAndDestroyedByEveryone)
{
#ifdef __SANITIZE_THREAD__
    constexpr int kActs = 10000;
#else
    constexpr int kActs = 1000; // starting a thread is slow, and this run sees less
#endif
    constexpr int kThreads = 4;
    constexpr int kJobs = 4;

    // Declared before jobs, whose bodies may wait on it until they are destroyed.
    cSignal request;
    const std::vector<std::function<int(cTestJob &)>> bodies = {
        [](cTestJob &) { return 1; },
        RunUntilAsked,
        RunBeyondTheStop,
        [&](cTestJob &) { return request.Wait() ? 1 : 0; },
        [](cTestJob &) -> int { throw cException("on purpose"); },
    };

    std::mutex replacing;
    std::vector<std::shared_ptr<cTestJob>> jobs(kJobs);

    const auto meddle = [&](unsigned seed) {
        // The fixed seed gives a thread the same acts in every run. How the threads interleave
        // still differs.
        std::minstd_rand random(seed);
        const auto below = [&](size_t limit) { return random() % limit; };
        for (int round = 0; round < kActs / kThreads; ++round) {
            const size_t place = below(kJobs);
            std::shared_ptr<cTestJob> job;
            {
                // The lock guards the place in the vector, not the job. The copied pointer keeps
                // the job alive if another thread replaces it meanwhile.
                const std::lock_guard lock(replacing);
                job = jobs[place];
            }
            // An empty place goes straight to case 4 and gets its first job.
            switch (job ? below(5) : 4) {
            case 0:
            case 1:
                job->Start();
                break;
            case 2:
                job->Stop(milliseconds(below(2)));
                break;
            case 3:
                job->RequestStop();
                // Frees one body that waits for the request, maybe that of another job.
                request.Signal();
                break;
            case 4:
                job = std::make_shared<cTestJob>(bodies[below(bodies.size())]);
                const std::lock_guard lock(replacing);
                // After the swap, job holds the old one. The lock ends with the switch and job
                // with the round, so a destructor that waits for its body does not keep the other
                // threads from the vector.
                jobs[place].swap(job);
            }
        }
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= kThreads; ++seed)
        threads.emplace_back(meddle, seed);
    for (std::thread &thread : threads)
        thread.join();
}

TEST(Threads, NoSignalIsLostBetweenTwoJobs)
{
    cSignal ping;
    cSignal pong;
    int turns = 0;
    cTestJob answering([&](cTestJob &) {
        while (ping.Wait()) {
            ++turns;
            pong.Signal();
        }
        return 0;
    });
    ASSERT_TRUE(answering.Start());
    for (int i = 0; i < 5000; ++i) {
        ping.Signal();
        // Ping and pong take strict turns, so a single lost signal stops both sides and shows here
        // as a timeout.
        ASSERT_TRUE(pong.WaitFor(milliseconds(20000))) << "after " << i;
    }
    answering.Stop();
    // Read after Stop, when the other thread no longer writes it.
    EXPECT_EQ(turns, 5000);
}

} // namespace
} // namespace tessaro
