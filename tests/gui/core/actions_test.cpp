/*
 * Follows actions from the element that posts or sends them to the handler that takes them. Posted
 * actions wait in a queue and climb from parent to parent until a handler returns true; sent ones
 * hold their sender until there is an answer or no hope of one. The tests let elements die, jobs
 * stop, handlers throw and the session end while actions are under way. Handlers run on the thread
 * of the elements, which a Call keeps busy, and several tests use that to hold the queue still.
 */
#include "gui/core/child_action.h"

#include "gui/core/action_queue.h"
#include "gui/stage.h"
#include "support/temporary_folder.h"

#include <algorithm>
#include <array>
#include <csignal>
#include <unistd.h>

namespace tessaro {
namespace {

using cHandler = std::function<bool(cChildElement &, cChildAction &)>;

class cAnswering : public cChildElement {
public:
    explicit cAnswering(cHandler handler) : handler_(std::move(handler)) {}

private:
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        return handler_(origin, action);
    }

    const cHandler handler_;
};

// Sender and handler share the same object, so the sender can read the answer as soon as the call
// returns.
struct cQuestion : cSentChildAction {
    int answer = 0;
};

// Runs a function on a thread of its own.
class cFunctionJob : public cJob {
public:
    // The thread starts in the body, when function_ already exists for Run to call.
    explicit cFunctionJob(std::function<void()> function) : function_(std::move(function)) { Start(); }
    // Stopping has to happen here: in the destructor of the base class function_ would be gone
    // while Run might still use it.
    ~cFunctionJob() override { Stop(); }

private:
    int Run() override
    {
        function_();
        return 0;
    }

    const std::function<void()> function_;
};

class Actions : public Stage {
protected:
    cAnswering &Add(cChildElement &parent, cHandler handler)
    {
        return parent.AddAnchoredChild(std::make_unique<cAnswering>(std::move(handler)), {0, 0, 10, 10});
    }
};

TEST_F(Actions, ClimbToTheFirstParentThatWantsThem)
{
    std::string told;
    // The handlers compare addresses with it. It is filled in before Run, which is when the queued
    // actions are handled.
    const cChildElement *leaf = nullptr;
    const auto note = [&](const char *who, const cChildElement &origin, int kind) {
        told += who + std::string(&origin == leaf ? "<leaf" : "<itself") + std::to_string(kind) + " ";
    };
    cAnswering &outer = Add(stage, [&](cChildElement &origin, cChildAction &action) {
        note("outer", origin, action.kind);
        return action.kind == 11;
    });
    cAnswering &inner = Add(outer, [&](cChildElement &origin, cChildAction &action) {
        note("inner", origin, action.kind);
        return action.kind == 10;
    });
    cChildElement &element = inner.AddChild(std::make_unique<cChildElement>());
    leaf = &element;
    for (const int kind : {10, 11, 12})
        EXPECT_TRUE(element.PostActionKind(kind));
    // A direct action asks this one element: inner refuses 13, and yet outer hears nothing of it.
    // The three kinds before it end at inner, at outer and, refused by both, at the stage.
    EXPECT_TRUE(inner.PostDirectAction(std::make_shared<cChildAction>(13)));
    Run([&] {
        EXPECT_EQ(TakeActions(), "12 1");
        EXPECT_EQ(told, "inner<leaf10 inner<leaf11 outer<leaf11 inner<leaf12 outer<leaf12 inner<itself13 ");
    });
}

TEST_F(Actions, NeverReachAnElementThatIsGone)
{
    int told = 0;
    cAnswering &parent = Add(stage, [&](cChildElement &, cChildAction &) { return ++told, true; });
    cAnswering *child = nullptr;
    child = &Add(parent, [&](cChildElement &origin, cChildAction &) {
        // Counted before the removal, because the captured references live in the handler that
        // goes with the element.
        ++told;
        parent.RemoveChild(origin); // which ends the handler, too
        return false;
    });
    Run([&] {
        // One Call posts all three, so the first cannot be handled before the others are queued.
        // The first removes the element and the other two are dropped. The parent counts too, so a
        // total of 1 also shows that the refused action did not climb on from a removed element.
        Call([&] {
            for (int i = 0; i < 3; ++i)
                child->PostActionKind(10);
        });
        Settle();
        EXPECT_EQ(told, 1);
        // Another element in the same place of the memory is another element.
        Call([&] {
            for (int i = 0; i < 100; ++i) {
                // Each of these dies at the end of its round with its action still queued. The
                // element added afterwards may get the memory of one of them, and would count an
                // action that was matched by address alone.
                auto element = std::make_unique<cAnswering>(
                    [&](cChildElement &, cChildAction &) { return ++told, true; });
                element->PostActionKind(10);
            }
            parent.AddChild(
                std::make_unique<cAnswering>([&](cChildElement &, cChildAction &) { return ++told, true; }));
        });
        Settle();
        EXPECT_EQ(told, 1);
    });
}

TEST_F(Actions, BringAJobItsAnswer)
{
    cAnswering *asked = &Add(stage, [](cChildElement &, cChildAction &action) {
        auto *question = dynamic_cast<cQuestion *>(&action);
        if (question)
            question->answer = 42;
        return question != nullptr;
    });
    cChildElement &silent = stage.AddChild(std::make_unique<cChildElement>());
    Run([&] {
        const auto question = std::make_shared<cQuestion>();
        EXPECT_TRUE(asked->SendDirectAction(question));
        EXPECT_EQ(question->answer, 42);
        // Nobody takes this question, so the sender is released with false instead of waiting for
        // an answer.
        EXPECT_FALSE(silent.SendDirectAction(std::make_shared<cQuestion>()));
        // Sent on the thread that handles actions, the question has to be handled within the call;
        // waiting for the queue would block the thread that empties it.
        Call([&] { EXPECT_TRUE(asked->SendDirectAction(std::make_shared<cQuestion>())); });
    });
    EXPECT_EQ(maker->RunMainWindow(u"", {0, 0}, std::make_unique<cChildElement>()), -1);
}

TEST_F(Actions, LetTheirSenderGoWhenTheSessionEnds)
{
    std::thread person([&] {
        kill(getpid(), SIGTERM);
        // The loop ends when a send fails, which the end of the session has to bring about. A
        // sender left waiting would make the join below hang.
        while (stage.SendDirectAction(std::make_shared<cQuestion>())) {
        }
    });
    EXPECT_EQ(maker->RunMainWindow(u"Main", {100, 100}, std::make_unique<cChildElement>()), 0);
    person.join();
}

TEST_F(Actions, LetAJobGoThatIsStoppedWhileItWaits)
{
    int asked = 0;
    cAnswering &element = Add(stage, [&](cChildElement &, cChildAction &) { return ++asked, true; });
    Run([&] {
        Call([&] {
            // Starts as true, so that false can come from nothing but the send. Both flags are
            // declared before the job, which uses them until it is stopped.
            std::atomic<bool> isAnswered = true;
            std::atomic<bool> isWaiting = false;
            cFunctionJob job([&] {
                isWaiting = true;
                isAnswered = element.SendDirectAction(std::make_shared<cQuestion>());
            });
            EXPECT_TRUE(Eventually([&] { return isWaiting.load(); }));
            // This Call occupies the thread that would answer, so Stop can return only if it
            // releases the waiting sender. The count of 0 after Settle shows that the abandoned
            // question is not handled later either.
            job.Stop(); // on the thread that would have to answer
            EXPECT_FALSE(isAnswered);
        });
        Settle();
        EXPECT_EQ(asked, 0);
    });
}

TEST_F(Actions, LetAJobGoWhoseElementDiesWithTheQuestionQueued)
{
    cAnswering &element = Add(stage, [](cChildElement &, cChildAction &) { return true; });
    // Made while the element lives. After the removal the element must not be touched any more,
    // but the reference can still be asked and leads to nothing.
    const cElementRef asked(&element);
    Run([&] {
        Call([&] { stage.RemoveChild(element); });
        EXPECT_FALSE(cActionQueue::Get().Send(asked, std::make_shared<cQuestion>()));
    });
}

TEST_F(Actions, GoOnAfterAHandlerThrewAndLeaveARecord)
{
    const cTemporaryFolder folder;
    // Leads the record into the temporary folder, so the test finds exactly one entry and leaves
    // the settings of the user alone.
    setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
    int told = 0;
    cAnswering &element = Add(stage, [&](cChildElement &, cChildAction &action) {
        ++told;
        if (action.kind == 10)
            throw std::runtime_error("naïve");
        return true;
    });
    for (const int kind : {10, 11, 12})
        element.PostActionKind(kind);
    Run([&] {
        Settle();
        // The throw at kind 10 costs neither of the two actions behind it.
        EXPECT_EQ(told, 3);
    });
    unsetenv("XDG_CONFIG_HOME");
    std::string record = OutputOf("iconv -f UTF-16LE -t UTF-8 " + (folder / "Kestrune/vym/_cwlerr.log"));
    // The digits of the time differ from run to run, so each becomes 0 and the form alone is
    // compared. The ï checks that more than ASCII gets through the UTF-16 of the record.
    std::ranges::replace_if(
        record, [](char c) { return c >= '0' && c <= '9'; }, '0');
    EXPECT_EQ(record, "00000000_000000: naïve\r\n");
}

TEST_F(Actions, TickUntilTheyAreStopped)
{
    std::atomic<int> ticks = 0;
    cAnswering &element = Add(stage, [&](cChildElement &, cChildAction &action) {
        ticks += action.kind == kTick;
        return true;
    });
    Run([&] {
        // Lives inside the function, so it ends before the element and the counter that it feeds.
        // The second start is refused because the first is still running.
        cChildUpdaterJob ticker;
        EXPECT_TRUE(ticker.StartTicking(element));
        EXPECT_FALSE(ticker.StartTicking(element));
        EXPECT_TRUE(Eventually([&] { return ticks >= 2; }));
    });
}

using ThreadsActions = Actions;

// Jobs tell what they do while windows open, close and throw their elements away.
TEST_F(ThreadsActions, AllArriveInOrderAndNoneAtADeadElement)
{
    constexpr size_t kThreads = 8;
    constexpr int kActions = 5'000; // of each
    // The kind serves as a running number within the thread that posts it.
    struct cCount : cChildAction {
        cCount(size_t from, int what) : cChildAction(what), thread(from) {}
        const size_t thread;
    };
    std::array<std::atomic<int>, kThreads> arrived{};
    std::atomic<int> outOfOrder = 0;
    cAnswering &lasting = Add(stage, [&](cChildElement &, cChildAction &action) {
        const auto &count = dynamic_cast<cCount &>(action);
        // The count before the increment is the number that has to come next from this thread. If
        // number 3 were missing, number 4 would meet a count of 3 and be noted.
        outOfOrder += arrived[count.thread]++ != count.kind;
        return true;
    });

    // Its jobs are stopped before it goes; what they have posted is still on its way then.
    class cBusy : public cChildElement {
    public:
        cBusy()
        {
            for (auto &job : jobs_) {
                job = std::make_unique<cFunctionJob>([this] {
                    while (!cJob::IsCurrentStopRequested())
                        PostActionKind(20);
                });
            }
        }

    private:
        // Reads the state of the element, so an action brought to a dead one would touch memory
        // that is gone.
        bool HandleAction(cChildElement &, cChildAction &) override { return IsVisibleInTree(); }

        // Members go before the base class, so both jobs are stopped while the element they post
        // to still exists.
        std::array<std::unique_ptr<cFunctionJob>, 2> jobs_;
    };

    Run([&] {
        std::vector<std::thread> threads;
        for (size_t i = 0; i < kThreads; ++i) {
            threads.emplace_back([&, i] {
                for (int n = 0; n < kActions; ++n)
                    EXPECT_TRUE(lasting.PostAction(std::make_shared<cCount>(i, n)));
            });
        }
        const auto isDone = [&] {
            return std::ranges::all_of(arrived, [&](const auto &count) { return count == kActions; });
        };
        // Every round ends elements in three ways: as a child, with a whole window and as the
        // newest child of the stage. The rounds go on until each thread has brought all its
        // actions, so the two overlap, and a lost action would keep the loop from ending.
        do {
            Call([&] {
                cWindowHolder *window = maker->CreateHolder(u"Busy", {100, 100}, std::make_unique<cBusy>());
                auto &inner = window->GetRoot().AddChild(std::make_unique<cBusy>());
                stage.AddChild(std::make_unique<cBusy>());
                window->GetRoot().RemoveChild(inner);
                maker->DestroyHolder(*window);
                stage.RemoveChild(*stage.GetChildren().back());
            });
        } while (!isDone());
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_TRUE(isDone());
    });
    EXPECT_EQ(outOfOrder, 0);
}

} // namespace
} // namespace tessaro
