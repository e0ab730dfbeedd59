// What other threads want done on the desktop's thread. There is one queue for the whole process, so that a
// thread may post whether or not a desktop is open.

#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

namespace tessaro::platform {

class cPostQueue {
public:
    using cPost = std::pair<int, void *>; // code, target

    static cPostQueue &Get();

    // False when it is open already, or the machine has no descriptor left.
    bool Open();
    void Close();

    bool Add(const cPost &post);
    std::optional<cPost> Take();
    size_t Count();

    // Readable after WakeUp, and after Add when the queue was empty; until Rest.
    int Descriptor() const { return descriptor_; }
    void WakeUp() const; // for signal handlers too
    void Rest() const;

private:
    std::mutex mutex_;
    std::atomic<int> descriptor_ = -1;
    std::deque<cPost> posts_;
    std::set<cPost> waiting_; // the same once more, to find them
};

} // namespace tessaro::platform
