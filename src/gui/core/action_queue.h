// Where actions wait for the UI thread: one queue for all elements, so they arrive in the order in which they
// were posted.

#pragma once

#include "gui/core/child_element.h"

#include <deque>
#include <mutex>
#include <thread>

namespace tessaro {

class cActionQueue {
public:
    enum class eReach { Parents, Element };

    static cActionQueue &Get();

    // From here on this thread delivers; until Close, which comes after the desktop has gone.
    void Open() { uiThread_ = std::this_thread::get_id(); }
    void Close();
    // What waits, when no window will run any more and the desktop takes no posts: nobody is to wait for an
    // answer.
    void Drop();

    bool Post(const cElementRef &element, std::shared_ptr<cChildAction> action, eReach reach);
    bool Send(const cElementRef &element, const std::shared_ptr<cSentChildAction> &action);

    // What waits, for some milliseconds; the rest is posted again, so that people's input and the painting
    // get their turn.
    void Deliver();

private:
    struct sEntry {
        cElementRef element;
        std::shared_ptr<cChildAction> action;
        eReach reach;
    };

    std::optional<sEntry> Take();
    static void Deliver(const sEntry &entry);
    static bool Hand(const sEntry &entry);

    std::mutex mutex_;
    std::deque<sEntry> entries_;
    std::atomic<std::thread::id> uiThread_{};
};

} // namespace tessaro
