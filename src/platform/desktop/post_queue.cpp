/*
 * Carries pairs of code and target from other threads to the one that waits on an eventfd. The
 * mutex keeps the deque and the set in step, so a post that is still waiting is not queued twice;
 * once taken, it can be added again. WakeUp takes no lock, since a signal handler must not wait
 * for one.
 */
#include "platform/desktop/post_queue.h"

#include "platform/desktop.h"

#include <cstdint>
#include <sys/eventfd.h>
#include <unistd.h>

namespace tessaro::platform {

cPostQueue &cPostQueue::Get()
{
    static cPostQueue queue;
    return queue;
}

bool cPostQueue::Open()
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0)
        return false;
    descriptor_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return descriptor_ >= 0;
}

void cPostQueue::Close()
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0)
        close(descriptor_);
    descriptor_ = -1;
    posts_.clear();
    waiting_.clear();
}

bool cPostQueue::Add(const cPost &post)
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ < 0)
        return false;
    if (!waiting_.insert(post).second)
        return true;
    posts_.push_back(post);
    // Only a post into an empty queue signals, so the reader must call Rest first and then take
    // until nothing is left, or later posts wait unnoticed.
    if (posts_.size() == 1)
        WakeUp();
    return true;
}

std::optional<cPostQueue::cPost> cPostQueue::Take()
{
    const std::lock_guard lock(mutex_);
    if (posts_.empty())
        return std::nullopt;
    const cPost post = posts_.front();
    posts_.pop_front();
    waiting_.erase(post);
    return post;
}

size_t cPostQueue::Count()
{
    const std::lock_guard lock(mutex_);
    return posts_.size();
}

void cPostQueue::WakeUp() const
{
    // It only fails when it is readable already.
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(descriptor_, &one, sizeof one);
}

void cPostQueue::Rest() const
{
    uint64_t count = 0;
    [[maybe_unused]] const ssize_t got = read(descriptor_, &count, sizeof count);
}

bool Post(int code, void *target) { return cPostQueue::Get().Add({code, target}); }

} // namespace tessaro::platform
