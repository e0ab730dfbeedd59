// Lists folders in the background. Each listing is the job's own until it hands it over, whole, with an
// action; nothing else is shared with the window.

#pragma once

#include "base/host_files.h"
#include "gui/core/child_element.h"

namespace tessaro {

struct sListingResult {
    _guardchar<char16_t> path{};                     // that was asked for; empty for the places
    _guardchar<char16_t> nameToSelect{};             // as it was given
    std::shared_ptr<const cFolderListing> listing{}; // null when it failed, or was stopped
    bool wasStopped = false;
};

class cNavigationProvider : public cJob {
public:
    static constexpr int kListed = 7; // cNaviDoneAction, for the target alone
    struct cNaviDoneAction : cChildAction {
        explicit cNaviDoneAction(sListingResult done) : cChildAction(kListed), result(std::move(done)) {}
        const sListingResult result;
    };

    // False while another listing runs. The job is stopped before the target goes.
    bool StartListing(cChildElement &target, std::u16string_view path, std::u16string_view nameToSelect = {});
    // On the UI thread: whether it is worth trying.
    virtual bool IsNavigable(std::u16string_view path) const = 0;

protected:
    // On the job's thread. Null for a failure.
    virtual std::shared_ptr<const cFolderListing> ListFolder(const _guardchar<char16_t> &path) = 0;
    // There too, once the listing has been handed over: 0 for success, 1 for a failure.
    virtual void OnListed(int /*result*/) {}

private:
    int Run() override;
    void OnFinished(int result) override;

    std::atomic<bool> isListing_ = false; // the next two are the job's meanwhile
    cChildElement *target_ = nullptr;
    sListingResult result_;
};

// The folders and the places of this machine. It stops at once, also when the file system does not answer.
class cFileChooseListFolder : public cNavigationProvider {
public:
    ~cFileChooseListFolder() override { Stop(); }

    bool IsNavigable(std::u16string_view path) const override;

protected:
    std::shared_ptr<const cFolderListing> ListFolder(const _guardchar<char16_t> &path) override;
};

} // namespace tessaro
