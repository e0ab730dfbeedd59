/*
 * Runs one listing at a time on the job's thread. StartListing fills in the request and starts the
 * job, Run adds the listing to it, and OnFinished moves the whole result into an action for the
 * target. isListing_ guards the request: while it is set, StartListing turns others away.
 */
#include "gui/forms/navigation_provider.h"

#include "base/guards/aside.h"
#include "gui/forms/host_paths.h"

namespace tessaro {

bool cNavigationProvider::StartListing(cChildElement &target, std::u16string_view path,
                                       std::u16string_view nameToSelect)
{
    if (isListing_.exchange(true))
        return false;
    target_ = &target;
    result_ = {_guardchar<char16_t>(path), _guardchar<char16_t>(nameToSelect)};
    if (Start())
        return true;
    isListing_ = false;
    return false;
}

int cNavigationProvider::Run()
{
    result_.listing = ListFolder(result_.path);
    // A listing that was completed in spite of a stop counts as a success.
    result_.wasStopped = !result_.listing && IsStopRequested();
    return result_.listing ? 0 : 1;
}

// Whoever gets the action may start the next listing at once.
void cNavigationProvider::OnFinished(int result)
{
    // Target and result are taken out before the flag falls, because the next StartListing may
    // overwrite both from then on.
    cChildElement &target = *target_;
    auto done = std::make_shared<cNaviDoneAction>(std::move(result_));
    isListing_ = false;
    target.PostDirectAction(std::move(done));
    OnListed(result);
}

// What is slow to answer may be a folder too, and its listing can be stopped.
bool cFileChooseListFolder::IsNavigable(std::u16string_view path) const
{
    return path.empty() || ProbePath(path).value_or(ePathKind::Folder) == ePathKind::Folder;
}

std::shared_ptr<const cFolderListing> cFileChooseListFolder::ListFolder(const _guardchar<char16_t> &path)
{
    // The path is copied because the call may go on after a stop has made this function return.
    const auto list = [path]() -> std::shared_ptr<const cFolderListing> {
        if (path.empty())
            return std::make_shared<cFolderListing>(ListPlaces());
        const auto listing = std::make_shared<cFolderListing>();
        return listing->List(path) ? listing : nullptr;
    };
    return CallAside(list).value_or(nullptr);
}

} // namespace tessaro
