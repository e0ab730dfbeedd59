/*
 * Checks that new requests ask the running task to stop, that the newest replaces the one still
 * waiting, and that it starts without a request to stop.
 */
#include "base/latest_task_job.h"

#include <future>
#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(LatestTaskJob, RunsOnlyTheNewestBehindOneThatHangs)
{
    std::promise<void> begun, released, ended;
    std::string ran;
    cLatestTaskJob job;
    job.Request([&] {
        begun.set_value();
        cSignal().Wait(); // until it is asked to stop
        released.get_future().wait();
        ran += 'a';
    });
    begun.get_future().wait();
    job.Request([&] { ran += 'b'; });
    job.Request([&] {
        ran += cJob::IsCurrentStopRequested() ? '!' : 'c';
        ended.set_value();
    });
    // Let go after both requests are in, so b is still waiting when c takes its place.
    released.set_value();
    ended.get_future().wait();
    EXPECT_EQ(ran, "ac");
}

} // namespace
} // namespace tessaro
