#include "io/disk_wait.h"

#include "platform/in_time.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds kPause = 200ms;

// Of a hurried operation. A disk may have to spin up first.
constexpr std::chrono::milliseconds kTimeOfEachDisk = 12s;
constexpr std::chrono::milliseconds kSlow = 150ms;

thread_local cDiskWait *t_wait = nullptr;
thread_local int t_doesWithout = 0;

// Reads past the system's cache want memory that begins with a page.
struct alignas(4096) sPage {
    uint8_t bytes[4096];
};

} // namespace

cDiskWait::cScope::cScope(cDiskWait *wait) : before_(std::exchange(t_wait, wait)) {}

cDiskWait::cScope::~cScope() { t_wait = before_; }

cDiskWait *cDiskWait::Current() { return t_wait; }

cDiskWait::cDoWithout::cDoWithout() { ++t_doesWithout; }

cDiskWait::cDoWithout::~cDoWithout() { --t_doesWithout; }

void cDiskWait::Until(const std::function<bool()> &isBack)
{
    cDiskWait *const wait = t_wait;
    const auto isOver = [wait] { return wait->isHurried_ || cJob::IsCurrentStopRequested(); };
    if (!wait || t_doesWithout > 0 || isOver())
        return;

    struct cWaiting { // it also ends when the job is thrown out
        explicit cWaiting(cDiskWait &who) : wait(who)
        {
            if (wait.waiting_++ == 0 && wait.progress_)
                wait.progress_->ReportWaiting(true);
        }
        ~cWaiting()
        {
            if (--wait.waiting_ == 0 && wait.progress_)
                wait.progress_->ReportWaiting(false);
        }
        cDiskWait &wait;
    } const waiting(*wait);

    cSignal never;
    do
        never.WaitFor(kPause);
    while (!isOver() && !isBack());
}

platform::sTransfer cDiskWait::Read(const void *disk, std::span<uint8_t> buffer, const cRead &read)
{
    cDiskWait *const wait = t_wait;
    if (!wait || !wait->isHurried_)
        return read(buffer);

    const auto late = std::make_error_code(std::errc::timed_out);
    const std::chrono::milliseconds patience = wait->TimeFor(disk);
    if (patience <= 0ms)
        return {0, late};
    const auto began = std::chrono::steady_clock::now();
    const std::shared_ptr<sPage[]> pages =
        std::make_shared_for_overwrite<sPage[]>(buffer.size() / sizeof(sPage) + 1);
    const std::span<uint8_t> bytes(pages[0].bytes, buffer.size());
    const std::optional<platform::sTransfer> answer =
        platform::AskInTime(patience, [pages, bytes, read] { return read(bytes); });
    const auto took = std::chrono::ceil<std::chrono::milliseconds>(std::chrono::steady_clock::now() - began);
    if (took >= kSlow) {
        const std::lock_guard lock(wait->mutex_);
        wait->timeLeft_[disk] -= took;
    }
    if (!answer)
        return {0, late};
    std::ranges::copy(bytes.first(answer->bytes), buffer.begin());
    return *answer;
}

bool cDiskWait::HasGivenUp(const void *disk)
{
    return t_wait && t_wait->isHurried_ && t_wait->TimeFor(disk) <= 0ms;
}

std::chrono::milliseconds cDiskWait::TimeFor(const void *disk)
{
    const std::lock_guard lock(mutex_);
    return timeLeft_.try_emplace(disk, kTimeOfEachDisk).first->second;
}

} // namespace tessaro
