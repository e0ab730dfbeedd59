// Shows where a chooser is, and leads elsewhere:
//
//   idle      [ # > / > home > anna          ]    a button for each folder; # or the free space begin editing
//   editing   [ /home/anna                 v ]    a field, with the paths that were visited below it
//   busy      [ # > / > home > anna     Stop ]    while a folder is listed; a progress bar after a second

#pragma once

#include "gui/forms/host_paths.h"
#include "gui/forms/navigation_provider.h"

namespace tessaro {

class cComboBoxChild;
class cProgressChild;
class cToolBarChild;

// Nobody knows how long a listing takes, so its progress only ever comes nearer to the end.
class cFakeNavigationProgressJob : public cJob {
public:
    explicit cFakeNavigationProgressJob(cChildElement &target) : target_(target) {}
    ~cFakeNavigationProgressJob() override { Stop(); }

    void Finish();

private:
    int Run() override;

    cChildElement &target_;
};

class cNavigationChild : public cChildElement {
public:
    static constexpr int kHeight = 22;

    static constexpr int kPathSet = 6;        // cNaviSetPathAction
    static constexpr int kEndBusy = 9;        // for the owner to post to it, in place of calling EndBusy
    static constexpr int kStopRequested = 10; // without a provider

    // With a provider it tells that a listing has ended. Without one it has nothing but the path, for the
    // owner to list. Either way the bar is busy until the owner ends that.
    struct cNaviSetPathAction : cChildAction {
        explicit cNaviSetPathAction(sListingResult listed) : cChildAction(kPathSet), result(std::move(listed))
        {
        }
        const sListingResult result;
    };

    enum class eState { Idle, Editing, Busy };

    cNavigationChild();

    // Borrowed.
    void SetProvider(cNavigationProvider *provider) { provider_ = provider; }
    void SetProgressColour(uint32_t colour);
    eState GetState() const { return state_; }

    // An empty path is that of the places. False, and nothing changes, while it is busy and for what the
    // provider cannot list. When the listing fails the bar goes back to the path that it showed before.
    bool NavigateTo(std::u16string_view path, std::u16string_view nameToSelect = {});
    // Only shows it.
    void SetPath(std::u16string_view path);
    const _guardchar<char16_t> &GetPath() const { return path_; }
    // Ends editing too.
    void EndBusy();

private:
    void OnInit() override;
    void OnFocusLeft() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "wyom::progress"; }

    void SetState(eState state);
    void BeginBusy();
    void BeginEdit();
    void OnPathButton(int id);
    bool HandleOwnAction(const cChildAction &action);

    cProgressChild &progress_;
    cToolBarChild &pathBar_;
    cToolBarChild &stopBar_;
    cComboBoxChild &pathBox_;
    cPictureMap pictures_;
    cPictureMap hoverPictures_;

    cNavigationProvider *provider_ = nullptr;
    eState state_ = eState::Idle;
    bool isTyped_ = false; // the path that is being listed
    _guardchar<char16_t> path_;
    _guardchar<char16_t> pathBefore_;           // while it is busy
    std::vector<_guardchar<char16_t>> history_; // the latest first
    cFakeNavigationProgressJob fakeProgress_{*this};
};

} // namespace tessaro
