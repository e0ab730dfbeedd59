/*
 * Carries actions from the threads that post them to the UI thread, which hands them to their
 * elements. A post joins the queue under the mutex; the UI thread takes entries out one at a time
 * and runs their handlers with the mutex free, so that a handler may post again. A question sent
 * from the UI thread itself is delivered on the spot; another sender sleeps until End signals.
 */
#include "gui/core/action_queue.h"

#include <chrono>

namespace tessaro {
namespace {

using cClock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kTurn{5};

} // namespace

cActionQueue &cActionQueue::Get()
{
    static cActionQueue queue;
    return queue;
}

void cActionQueue::Close()
{
    Drop();
    uiThread_ = std::thread::id();
}

void cActionQueue::Drop()
{
    // Ended after the lock is released: End is virtual, and the mutex would not bear being locked
    // twice by one thread.
    std::deque<sEntry> dropped;
    {
        const std::lock_guard lock(mutex_);
        dropped.swap(entries_);
    }
    for (const sEntry &entry : dropped)
        entry.action->End(false);
}

bool cActionQueue::Post(const cElementRef &element, std::shared_ptr<cChildAction> action, eReach reach)
{
    // Held across the wake-up, so a UI thread that answers at once waits in Take until the entry
    // is there. A failed wake-up leaves nothing queued.
    const std::lock_guard lock(mutex_);
    if (!platform::WakeDesktop())
        return false;
    entries_.push_back({element, std::move(action), reach});
    return true;
}

bool cActionQueue::Send(const cElementRef &element, const std::shared_ptr<cSentChildAction> &action)
{
    using eState = cSentChildAction::eState;
    // Waiting here would block the one thread that could give the answer.
    if (std::this_thread::get_id() == uiThread_) {
        Deliver({element, action, eReach::Element});
        return action->state_ == eState::Handled;
    }

    if (!Post(element, action, eReach::Element))
        return false;
    // However the wait ends, a question that is still queued is withdrawn: its sender no longer listens.
    struct sWithdrawal {
        std::atomic<eState> &state;
        ~sWithdrawal()
        {
            eState waiting = eState::Waiting;
            state.compare_exchange_strong(waiting, eState::Dropped);
        }
    } withdrawal{action->state_};
    action->ended_.Wait();
    return action->state_ == eState::Handled;
}

void cActionQueue::Deliver()
{
    const cClock::time_point end = cClock::now() + kTurn;
    do {
        const std::optional<sEntry> entry = Take();
        if (!entry)
            return;
        Deliver(*entry);
    } while (cClock::now() < end);
}

std::optional<cActionQueue::sEntry> cActionQueue::Take()
{
    const std::lock_guard lock(mutex_);
    if (entries_.empty())
        return std::nullopt;
    sEntry entry = std::move(entries_.front());
    entries_.pop_front();
    if (!entries_.empty()) // this one may run a window of its own, or throw
        platform::WakeDesktop();
    return entry;
}

void cActionQueue::Deliver(const sEntry &entry)
{
    if (!entry.action->Begin())
        return;
    // Ends the action even when the handler throws, then as not handled, so that a waiting sender
    // wakes.
    struct sEnd {
        cChildAction &action;
        bool isHandled = false;
        ~sEnd() { action.End(isHandled); }
    } end{*entry.action};
    end.isHandled = Hand(entry);
}

// A handler may destroy the element that the action comes from, and any of its parents.
bool cActionQueue::Hand(const sEntry &entry)
{
    cElementRef at = entry.element;
    while (at && entry.element) {
        if (at->HandleAction(*entry.element.Get(), *entry.action))
            return true;
        if (entry.reach == eReach::Element || !at)
            return false;
        at = at->GetParent();
    }
    return false;
}

bool cSentChildAction::Begin()
{
    // Either this or the withdrawal in Send takes the state out of Waiting; the one that comes
    // second fails, and a withdrawn question reaches no handler.
    eState waiting = eState::Waiting;
    return state_.compare_exchange_strong(waiting, eState::Begun);
}

void cSentChildAction::End(bool isHandled)
{
    state_ = isHandled ? eState::Handled : eState::Dropped;
    ended_.Signal();
}

} // namespace tessaro
