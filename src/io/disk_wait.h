// How patient an operation is with the disks that it reads.
//
// A scan or a copy does not end because its disk was unplugged: it waits, and reads on from the same block
// when the disk is back.
//
//   cDiskWait wait(progress);
//   const cDiskWait::cScope waits(wait.Share());
//
// While the scope lives, no read of its thread ends at a disk that has gone, through whatever views it is
// made. When the job that the thread runs in is asked to stop, the waiting is over, and such reads end at
// once.
//
// When a person waits for the end, the operation can be hurried instead. A dying disk takes many seconds for
// each sector that it cannot read, and some never answer. From then on each disk has a few seconds for all
// its slow reads together; when they are used up, it counts as gone. A healthy disk may be read for as long
// as it takes, and one that sleeps may spin up first: that takes large ones half a minute.
//
// A scan passes over large bad areas, so that they do not hold up what lies behind them. It asks for no bad
// block twice, whichever of its views and arrays wants it, and neither does who is in a hurry ask a slow
// disk. cCarefulReader says how.

#pragma once

#include "base/job.h"
#include "platform/files.h"

#include <functional>
#include <memory>
#include <span>

namespace tessaro {

// Reads past the system's cache want memory that begins with a page.
struct alignas(4096) sPage {
    uint8_t bytes[4096];
};

class cDiskWait {
    struct sShared;

public:
    // The target hears ReportWaiting, on the thread that reads. It may be null.
    explicit cDiskWait(cProgressNotifyTarget *progress = nullptr);
    cDiskWait(const cDiskWait &) = delete;
    cDiskWait &operator=(const cDiskWait &) = delete;
    // The target hears nothing after this, even if a read of the operation still hangs.
    ~cDiskWait();

    // From any thread.
    static constexpr std::chrono::milliseconds kUsualTime{12'000};
    void Hurry(std::chrono::milliseconds timeOfEachDisk = kUsualTime);
    // Before it reads anything.
    void PassOverBadAreas();

    // What the threads of an operation have in common. Null for a thread that reads for none.
    using cShare = std::shared_ptr<sShared>;
    cShare Share() const { return shared_; }
    static cShare Current(); // of this thread, for the scope of another one

    // Each thread that reads for the operation has one of its own.
    class cScope {
    public:
        explicit cScope(cShare share);
        cScope(const cScope &) = delete;
        cScope &operator=(const cScope &) = delete;
        ~cScope();

    private:
        cShare before_;
    };

    // For a caller who can read elsewhere instead: while it lives, the reads of this thread do not wait.
    class cDoWithout {
    public:
        cDoWithout();
        cDoWithout(const cDoWithout &) = delete;
        cDoWithout &operator=(const cDoWithout &) = delete;
        ~cDoWithout();
    };

    // For devices.

    // When this thread waits for a disk that has gone: tries again every now and then, until the answer is
    // true.
    static void Until(const std::function<bool()> &isBack);
    // Reads the disk as long as there is time for it. A read that does not come in time is left behind on a
    // thread of its own, so it owns all that it uses but the buffer that it is given.
    using cRead = std::function<platform::sTransfer(std::span<uint8_t>)>;
    static platform::sTransfer Read(const void *disk, std::span<uint8_t> buffer, const cRead &read);
    // Whether this thread reads for an operation that was hurried; and if so, whether the disk has used up
    // some of its time, or all.
    static bool IsInHurry();
    static bool HasBeenSlow(const void *disk);
    static bool HasGivenUp(const void *disk);
    // For an operation that passes over bad areas, or has lost time with this disk: these blocks are not to
    // be asked for again. False for others.
    static bool GiveUpBlocks(const void *disk, int64_t first, int64_t end);
    // How many of the blocks come before the first that was given up.
    static uint32_t CountBlocksLeft(const void *disk, int64_t first, uint32_t count);

private:
    static thread_local cShare current_;
    const cShare shared_;
};

} // namespace tessaro
