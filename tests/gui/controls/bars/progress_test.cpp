/*
 * Checks two progress controls on a form: a bar that moves to its position bit by bit, and a
 * control that runs work in the background and shows how far it is. The first is judged by the
 * colour of single pixels and by the threads it leaves behind, the second by its text and by how
 * it answers requests to stop.
 */
#include "gui/controls/bars/progress_child.h"

#include "gui/controls/bars/std_basic_progress_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/forms/form_stage.h"

#include <filesystem>
#include <set>

namespace tessaro {
namespace {

class ThreadsProgress : public FormStage {
protected:
    bool IsGreenAt(int x)
    {
        const uint32_t colour = ColourAt({x, 12});
        // Green must exceed blue by more than 40, so white and grey do not count.
        return (colour >> 8 & 0xFF) > (colour & 0xFF) + 40;
    }
};

// On Linux this folder has one entry for each thread of the process, named by its id.
std::set<pid_t> Threads()
{
    std::set<pid_t> threads;
    for (const auto &entry : std::filesystem::directory_iterator("/proc/self/task"))
        threads.insert(std::stoi(entry.path().filename()));
    return threads;
}

TEST_F(ThreadsProgress, SlidesFillsFadesAndSleeps)
{
    auto &bar = stage.AddAnchoredChild(std::make_unique<cProgressChild>(), {0, 0, 200, 18});
    bar.SetRange(100);
    Run([&] {
        const auto before = Threads();
        bar.SetPosition(75);
        // 75 of 100 on a width of 200 fills the pixels 0 to 149.
        EXPECT_TRUE(Eventually([&] { return IsGreenAt(149); }));
        EXPECT_FALSE(IsGreenAt(150));
        bar.SetPosition(25);
        EXPECT_TRUE(Eventually([&] { return !IsGreenAt(50) && IsGreenAt(49); }));

        // Threads that were not there before the bar first moved must not stay busy.
        for (const pid_t thread : Threads())
            EXPECT_TRUE(before.contains(thread) || FallsAsleep(thread));
        Call([&] { bar.Finish(); });
        EXPECT_TRUE(Eventually([&] { return ColourAt({10, 12}) == 0xFFFFFF; }));
        // Far beyond the range of 100, which just fills the bar.
        bar.SetPosition(1000);
        EXPECT_TRUE(Eventually([&] { return IsGreenAt(198); }));
    });
}

TEST_F(ThreadsProgress, TellsOfItsWorkUntilThatIsStopped)
{
    struct cWork : cStdBasicProgressChild {
        // Stopped here already, because Run and MayStop use members that are gone when the base
        // destructor runs.
        ~cWork() override { Stop(); }
        int Run() override
        {
            ReportPercent(0);
            // Holds the work back until the test has seen "Starting...".
            goOn.Wait();
            ReportStage(2);
            while (ReportPercent(42.19))
                goOn.WaitFor(std::chrono::milliseconds(10));
            return 5;
        }
        // Refuses the first request and grants the second, which ends the loop in Run.
        bool MayStop() override { return ++asked > 1; }
        using cStdBasicProgressChild::CanCloseSelf;
        int asked = 0;
        cSignal goOn;
    };
    auto &work = stage.AddAnchoredChild(std::make_unique<cWork>(), {0, 0, 400, 40});
    work.SetStageName(2, u"Sorting");
    work.Hide();
    Run([&] {
        Call([&] { EXPECT_TRUE(work.Start(u"Reading") && !work.CanCloseSelf() && Find(u"Starting...")); });
        work.goOn.Signal();
        Until([&] {
            // 42.19 is cut off and not rounded, and the seconds are left out as they vary.
            return Find<cStaticElement>()->GetText().starts_with(
                u"Sorting progress: 42.1%. Time consumed: 00:00:");
        });
        ClickOn(u"Stop");
        Until([&] { return work.asked == 1; });
        Call([&] { EXPECT_FALSE(work.IsStopRequested()); });
        ClickOn(u"Stop");
        Until([&] { return work.CanCloseSelf(); });
        EXPECT_TRUE(TakeActions().ends_with("6"));
    });
}

} // namespace
} // namespace tessaro
