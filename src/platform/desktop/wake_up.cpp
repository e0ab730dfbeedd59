/*
 * Wakes a thread that waits on an eventfd, with a flag that tells a request by Ask from a bare
 * Signal. Signal takes no lock, since it runs in signal handlers too.
 */
#include "platform/desktop/wake_up.h"

#include "platform/desktop.h"

#include <cstdint>
#include <sys/eventfd.h>
#include <unistd.h>

namespace tessaro::platform {

cWakeUp &cWakeUp::Get()
{
    static cWakeUp wakeUp;
    return wakeUp;
}

bool cWakeUp::Open()
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0)
        return false;
    descriptor_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return descriptor_ >= 0;
}

void cWakeUp::Close()
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ >= 0)
        close(descriptor_);
    descriptor_ = -1;
    isAsked_ = false;
}

bool cWakeUp::Ask()
{
    const std::lock_guard lock(mutex_);
    if (descriptor_ < 0)
        return false;
    // Until Take clears the flag, further requests write nothing. The reader must call Rest before
    // Take, or a request between the two loses its signal.
    if (!isAsked_.exchange(true))
        Signal();
    return true;
}

void cWakeUp::Signal() const
{
    // It only fails when it is readable already.
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(descriptor_, &one, sizeof one);
}

void cWakeUp::Rest() const
{
    uint64_t count = 0;
    [[maybe_unused]] const ssize_t got = read(descriptor_, &count, sizeof count);
}

bool WakeDesktop() { return cWakeUp::Get().Ask(); }

} // namespace tessaro::platform
