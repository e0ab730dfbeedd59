// Work of which only the newest piece is wanted: the picture of the file that is selected now. Whoever asks
// never waits, not even for an older task that hangs on a slow disk.

#pragma once

#include "base/job.h"

#include <functional>

namespace tessaro {

class cLatestTaskJob : private cJob {
public:
    using cTask = std::function<void()>;

    ~cLatestTaskJob() override { Finish(); }

    // Asks the running task to stop, as a job is asked, and runs this one when that has ended, unless a newer
    // one has come by then. An empty one only stops the other.
    void Request(cTask task);
    // Drops what waits, and waits for what runs: see cJob::Stop.
    void Finish(std::chrono::milliseconds timeout = kPatience);

private:
    class cRunner : public cJob {
    public:
        ~cRunner() override { Stop(); }
        cTask task;

    private:
        int Run() override;
    };

    int Run() override;
    void SetNext(cTask task);

    std::mutex mutex_;
    cTask next_;
    cSignal requested_;
    cRunner runner_;
};

} // namespace tessaro
