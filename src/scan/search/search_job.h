// Looks for files below a folder, in the background. Nobody else uses the folder's file system meanwhile.

#pragma once

#include "scan/search/object_state.h"
#include "scan/search/search_view.h"

namespace tessaro {

class cAsyncSearchJob final : public cJob {
public:
    static constexpr size_t kMostResults = 10'000;

    // Called on the job's thread: at most every 300 ms while files are found, and at the end.
    explicit cAsyncSearchJob(std::function<void()> onNews) : onNews_(std::move(onNews)) {}
    ~cAsyncSearchJob() override { Stop(); }

    struct sRequest {
        cFSObject folder;
        _guardchar<char16_t> query; // see cSearchQuery
        _guardchar<char16_t> viewName;
        cDelObjInfoProvider filter = {};
    };
    // Stops a search that is going on. False for what is no folder, and when there is no thread to be had.
    bool StartSearch(sRequest request);
    bool HasEnded() const { return hasEnded_; }
    // Once it has ended: there are more files that match than it may answer.
    bool HasFoundMore() const { return hasFoundMore_; }

    // Those found since the last call, at any time.
    std::vector<cFSObject> TakeNewResults();
    // Once it has ended, also by a stop. Null when nothing was found.
    std::unique_ptr<cVSearchRFS> TakeView() { return std::move(view_); }

private:
    int Run() override;
    void OnFinished(int result) override;
    void AddResult(const cFSObject &file);

    const std::function<void()> onNews_;
    sRequest request_;
    std::unique_ptr<cVSearchRFS> view_;
    uint64_t lastNews_ = 0;
    bool hasFoundMore_ = false;
    std::atomic<bool> hasEnded_ = false;

    std::mutex mutex_; // for what follows
    std::vector<cFSObject> newResults_;
};

} // namespace tessaro
