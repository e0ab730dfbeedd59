#include "scan/search/search_job.h"

#include "base/interval.h"
#include "fs/core/walk.h"
#include "scan/search/search_query.h"

#include <utility>

namespace tessaro {

bool cAsyncSearchJob::StartSearch(sRequest request)
{
    if (!request.folder.IsFolder())
        return false;
    Stop();
    request_ = std::move(request);
    view_.reset();
    newResults_.clear();
    hasEnded_ = hasFoundMore_ = false;
    return Start();
}

std::vector<cFSObject> cAsyncSearchJob::TakeNewResults()
{
    const std::lock_guard lock(mutex_);
    return std::exchange(newResults_, {});
}

int cAsyncSearchJob::Run()
{
    cSearchQuery query(request_.query);
    if (query.IsEmpty())
        return 0;
    lastNews_ = 0; // the first result is told at once
    size_t count = 0;
    WalkFolders(*request_.folder.fileSystem, request_.folder, [&](const sWalkStep &step) {
        const cFSObject &object = step.object;
        if (object.kind == eFsObject::File && query.Matches(object) && request_.filter.IsInView(object)) {
            hasFoundMore_ = count == kMostResults;
            if (!hasFoundMore_)
                AddResult(object);
            ++count;
        }
        return hasFoundMore_ || IsStopRequested() ? eWalk::Stop : eWalk::Continue;
    });
    return 0;
}

void cAsyncSearchJob::AddResult(const cFSObject &file)
{
    if (!view_)
        view_ = std::make_unique<cVSearchRFS>(*request_.folder.fileSystem, request_.viewName);
    view_->AddResult(file);
    {
        const std::lock_guard lock(mutex_);
        newResults_.push_back(file);
    }
    constexpr std::chrono::milliseconds kInterval{300};
    if (IsTimeAgain(lastNews_, kInterval))
        onNews_();
}

void cAsyncSearchJob::OnFinished(int /*result*/)
{
    hasEnded_ = true;
    onNews_();
}

} // namespace tessaro
