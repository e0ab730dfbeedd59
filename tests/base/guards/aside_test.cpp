/*
 * Checks that CallAside hands back a call's result, gives up on a call that outlasts its limit,
 * and lets a job waiting in such a call be stopped.
 */
#include "base/guards/aside.h"

#include <functional>
#include <gtest/gtest.h>

namespace tessaro {
namespace {

using namespace std::chrono_literals;

TEST(ThreadsAside, LeavesBehindACallThatDoesNotReturn)
{
    EXPECT_EQ(CallAside([] { return 5; }), 5);

    // Shared, because the call that was given up on still waits on the signal after its CallAside
    // has returned.
    const auto server = std::make_shared<cSignal>(cSignal::eReset::Manual);
    const auto stuck = [server] { return server->Wait(); };
    EXPECT_EQ(CallAside(stuck, 1ms), std::nullopt);

    struct cAsking : cJob {
        ~cAsking() override { Stop(); }
        int Run() override { return CallAside(call).has_value(); }
        std::function<bool()> call;
    } job;
    job.call = stuck;
    job.Start();
    job.Stop(24h);
    server->Signal();
}

} // namespace
} // namespace tessaro
