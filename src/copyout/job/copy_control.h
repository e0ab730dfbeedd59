// How a person steers a copy that runs: any thread may call the first part, the copy itself the second.

#pragma once

#include "base/job.h"

#include <atomic>

namespace tessaro {

class cCopyControl {
public:
    // The copy stands still at the next piece of a file or the next object, until Resume.
    void Pause();
    void Resume();
    // Before the next object the owner is asked how to go on.
    void HoldBeforeNext() { holds_ = true; }
    // Ends the file that is being copied, also in a pause, which is over then.
    void SkipCurrentFile();

    bool IsPaused() const { return isPaused_; }
    bool TakeHold() { return holds_.exchange(false); }
    bool TakeSkip() { return skips_.exchange(false); }
    // Ends also when the copy is asked to stop.
    void WaitForResume() { goesOn_.Wait(); }
    // Before a run.
    void Reset();

private:
    std::atomic<bool> isPaused_ = false;
    std::atomic<bool> holds_ = false;
    std::atomic<bool> skips_ = false;
    cSignal goesOn_{cSignal::eReset::Manual};
};

} // namespace tessaro
