#include "io/disk_wait.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>
#include <thread>
#include <vector>

using namespace tessaro;

TEST(ThreadsDiskWait, TellsNobodyWhenAReadComesBackAfterTheOperation)
{
    struct cPerson : cProgressNotifyTarget {
        bool ReportPercent(double) override { return true; }
        void ReportWaiting(bool isWaiting) override { heard.push_back(isWaiting); }
        std::vector<bool> heard;
    } person;
    std::optional<cDiskWait> wait(&person);
    std::promise<void> asked, answer;
    std::thread reader([&, share = wait->Share()] {
        const cDiskWait::cScope waits(share);
        cDiskWait::Until([&] {
            asked.set_value();
            answer.get_future().wait();
            return true;
        });
    });
    asked.get_future().wait();
    wait.reset();
    answer.set_value();
    reader.join();
    EXPECT_EQ(person.heard, std::vector{true});
}
