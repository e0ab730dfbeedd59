#include "io/disk_wait.h"

#include "platform/in_time.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <utility>

namespace tessaro {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds kPause = 200ms;

// A read that takes no longer is not a slow one: an old card gives a megabyte a second.
std::chrono::milliseconds UsualTimeFor(size_t bytes) { return 150ms + bytes / 1000 * 1ms; }

// A disk that sleeps answers its first read when it has spun up: large ones after 15 to 30 seconds.
constexpr std::chrono::milliseconds kTimeToSpinUp = 30s;

thread_local int t_doesWithout = 0;

} // namespace

struct cDiskWait::sShared {
    // What the operation has seen of a disk.
    struct sDisk {
        bool isAwake = false;
        std::chrono::milliseconds timeUsed{}; // by slow reads, since it was hurried
        std::map<int64_t, int64_t> givenUp;   // the end of each run of blocks, by its start
    };

    struct sPatience {
        bool isAwake;
        std::chrono::milliseconds left;
    };
    sPatience PatienceWith(const void *disk)
    {
        const std::lock_guard lock(mutex);
        const sDisk &known = disks[disk];
        return {known.isAwake, timeOfEachDisk.load() - known.timeUsed};
    }
    void Note(const void *disk, bool hasAnswered, std::chrono::milliseconds timeUsed = {})
    {
        const std::lock_guard lock(mutex);
        sDisk &known = disks[disk];
        known.isAwake |= hasAnswered;
        known.timeUsed += timeUsed;
    }

    // One thread more waits, or one less.
    void CountWaiting(int change)
    {
        const std::lock_guard lock(mutex);
        const bool wasWaiting = std::exchange(waiting, waiting + change) > 0;
        if (progress && wasWaiting != (waiting > 0))
            progress->ReportWaiting(waiting > 0);
    }

    std::atomic<bool> isHurried = false;
    std::atomic<std::chrono::milliseconds> timeOfEachDisk{};
    std::atomic<bool> passesOverBadAreas = false;

    std::mutex mutex; // guards what follows
    cProgressNotifyTarget *progress = nullptr;
    int waiting = 0; // threads
    std::map<const void *, sDisk> disks;
};

thread_local cDiskWait::cShare cDiskWait::current_;

cDiskWait::cDiskWait(cProgressNotifyTarget *progress) : shared_(std::make_shared<sShared>())
{
    shared_->progress = progress;
}

cDiskWait::~cDiskWait()
{
    const std::lock_guard lock(shared_->mutex);
    shared_->progress = nullptr;
}

void cDiskWait::Hurry(std::chrono::milliseconds timeOfEachDisk)
{
    shared_->timeOfEachDisk = timeOfEachDisk;
    shared_->isHurried = true;
}

void cDiskWait::PassOverBadAreas() { shared_->passesOverBadAreas = true; }

cDiskWait::cScope::cScope(cShare share) : before_(std::exchange(current_, std::move(share))) {}

cDiskWait::cScope::~cScope() { current_ = std::move(before_); }

cDiskWait::cShare cDiskWait::Current() { return current_; }

cDiskWait::cDoWithout::cDoWithout() { ++t_doesWithout; }

cDiskWait::cDoWithout::~cDoWithout() { --t_doesWithout; }

void cDiskWait::Until(const std::function<bool()> &isBack)
{
    const cShare &wait = current_;
    const auto isOver = [&] { return cJob::IsCurrentStopRequested() || wait->isHurried; };
    if (!wait || t_doesWithout > 0 || isOver())
        return;

    struct cWaiting { // it also ends when the job is thrown out
        explicit cWaiting(sShared &who) : wait(who) { wait.CountWaiting(1); }
        ~cWaiting() { wait.CountWaiting(-1); }
        sShared &wait;
    } const waiting(*wait);

    cSignal never;
    do
        never.WaitFor(kPause);
    while (!isOver() && !isBack());
}

platform::sTransfer cDiskWait::Read(const void *disk, std::span<uint8_t> buffer, const cRead &read)
{
    const cShare &wait = current_;
    if (!wait)
        return read(buffer);
    if (!wait->isHurried) {
        const platform::sTransfer answer = read(buffer);
        wait->Note(disk, true);
        return answer;
    }

    const auto late = std::make_error_code(std::errc::timed_out);
    const auto [isAwake, left] = wait->PatienceWith(disk);
    if (left <= 0ms)
        return {0, late};
    const auto began = std::chrono::steady_clock::now();
    const std::shared_ptr<sPage[]> pages =
        std::make_shared_for_overwrite<sPage[]>(buffer.size() / sizeof(sPage) + 1);
    const std::span<uint8_t> bytes(pages[0].bytes, buffer.size());
    const std::optional<platform::sTransfer> answer = platform::AskInTime(
        isAwake ? left : std::max(left, kTimeToSpinUp), [pages, bytes, read] { return read(bytes); });
    const auto took = std::chrono::ceil<std::chrono::milliseconds>(std::chrono::steady_clock::now() - began);
    std::chrono::milliseconds used = answer && took < UsualTimeFor(buffer.size()) ? 0ms : took;
    if (answer && !isAwake) // nobody knows how much of that a bad sector took after it had spun up
        used = answer->error ? std::min(used, wait->timeOfEachDisk.load() / 3) : 0ms;
    wait->Note(disk, answer.has_value(), used);
    if (!answer)
        return {0, late};
    std::ranges::copy(bytes.first(answer->bytes), buffer.begin());
    return *answer;
}

bool cDiskWait::IsInHurry() { return current_ && current_->isHurried; }

bool cDiskWait::HasGivenUp(const void *disk)
{
    return IsInHurry() && current_->PatienceWith(disk).left <= 0ms;
}

bool cDiskWait::HasBeenSlow(const void *disk)
{
    return IsInHurry() && current_->PatienceWith(disk).left < current_->timeOfEachDisk.load();
}

bool cDiskWait::GiveUpBlocks(const void *disk, int64_t first, int64_t end)
{
    if (!current_ || !(current_->passesOverBadAreas || HasBeenSlow(disk)))
        return false;
    const std::lock_guard lock(current_->mutex);
    std::map<int64_t, int64_t> &runs = current_->disks[disk].givenUp;
    auto run = runs.upper_bound(first);
    if (run == runs.begin() || (--run)->second < first)
        run = runs.emplace(first, end).first;
    run->second = std::max(run->second, end);
    for (auto next = std::next(run); next != runs.end() && next->first <= run->second;) {
        run->second = std::max(run->second, next->second);
        next = runs.erase(next);
    }
    return true;
}

uint32_t cDiskWait::CountBlocksLeft(const void *disk, int64_t first, uint32_t count)
{
    if (!current_)
        return count;
    const std::lock_guard lock(current_->mutex);
    const std::map<int64_t, int64_t> &runs = current_->disks[disk].givenUp;
    const auto next = runs.upper_bound(first);
    if (next != runs.begin() && std::prev(next)->second > first)
        return 0;
    return next == runs.end() ? count : static_cast<uint32_t>(std::min<int64_t>(count, next->first - first));
}

} // namespace tessaro
