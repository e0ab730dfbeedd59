// Lists one folder in the background. Nobody else uses its file system meanwhile.

#pragma once

#include "app/steps/explorer/forecast.h"
#include "copyout/selection/check_marks.h"

namespace tessaro {

struct sFileRow {
    cFSObject object;
    bool isLost = false;
    sForecast forecast = {};
};

class cAsyncLSJob final : public cJob {
public:
    // Called on the job's thread when it has ended.
    explicit cAsyncLSJob(std::function<void()> onEnded) : onEnded_(std::move(onEnded)) {}
    ~cAsyncLSJob() override { Stop(); }

    // False when there is no thread to be had.
    bool StartListing(const sNVWExNode &node, const cDelObjInfoProvider &view);
    // Whether it has ended; waits for that no longer than this.
    bool HasEnded(std::chrono::milliseconds patience = {}) { return ended_.WaitFor(patience); }
    // Once it has ended: the folders and then the files that are in view, each by name.
    std::vector<sFileRow> TakeRows() { return std::move(rows_); }
    // And whether the folder could be read to its end.
    bool IsComplete() const { return isComplete_; }

private:
    int Run() override;
    void OnFinished(int result) override;
    bool IsListed(const cFSObject &object) const;

    const std::function<void()> onEnded_;
    cSignal ended_{cSignal::eReset::Manual};
    cFSObject folder_;
    std::set<uint64_t> path_; // the ids of the folder and of those above it
    cDelObjInfoProvider view_;
    std::vector<sFileRow> rows_;
    bool isComplete_ = false;
};

} // namespace tessaro
