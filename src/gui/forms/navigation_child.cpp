/*
 * Drives a path bar through three states: idle, editing and busy. A pressed folder or a typed path
 * goes to NavigateTo, which has the provider list it, or leaves that to the owner, and turns the
 * bar busy. The provider's answer comes back as an action, is handled by HandleOwnAction and goes
 * on to the owner, who has to end the busy state. Meanwhile a second job posts made-up progress,
 * so that the bar itself is changed only where actions are handled.
 */
#include "gui/forms/navigation_child.h"

#include "gui/controls/bars/progress_child.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/host_paths.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace tessaro {
namespace {

constexpr int kRange = 1000;
constexpr int kEditButton = 0; // the segments of the path follow

enum ePicture { kPlaces, kSeparator };

struct cNaviFakeProgressRecvAction : cChildAction {
    explicit cNaviFakeProgressRecvAction(double part) : cChildAction(8), fraction(part) {}
    const double fraction; // 0 starts the bar, and 1 finishes it
};

} // namespace

// Nothing is posted for the first four ticks. The fifth, after a second, gives atan(0) = 0, which
// starts the bar; tick 25 gives 2/pi * atan(1) = 0.5. The curve stays below 1, so that only Finish
// can complete the bar.
int cFakeNavigationProgressJob::Run()
{
    constexpr std::chrono::milliseconds kTickTime{200};
    constexpr int kSilentTicks = 5;
    constexpr double kPhaseStep = 0.05;
    // Nobody sets this signal; waiting for it just passes the time of a tick.
    cSignal never;
    for (int tick = 1; !never.WaitFor(kTickTime) && !IsStopRequested(); ++tick) {
        if (tick >= kSilentTicks)
            target_.PostDirectAction(std::make_shared<cNaviFakeProgressRecvAction>(
                2 / std::numbers::pi * std::atan(kPhaseStep * (tick - kSilentTicks))));
    }
    return 0;
}

void cFakeNavigationProgressJob::Finish()
{
    // The order matters: a fraction that is posted after the 1 would set the position of a bar
    // that has already finished.
    Stop();
    target_.PostDirectAction(std::make_shared<cNaviFakeProgressRecvAction>(1));
}

// --- The bar

cNavigationChild::cNavigationChild()
    : progress_(AddAnchoredChild(std::make_unique<cProgressChild>(), {0, 0, -1, -1})),
      pathBar_(progress_.AddChild(std::make_unique<cToolBarChild>())),
      stopBar_(progress_.AddChild(std::make_unique<cToolBarChild>())),
      pathBox_(AddAnchoredChild(std::make_unique<cComboBoxChild>(), {0, 0, -1, -1}))
{
    SetMinSize({0, kHeight});
    SetMaxSize({0, kHeight});
    progress_.SetRange(kRange);
    pathBox_.GetEdit().ReserveText(kLongestTypedPath);
    pathBox_.SetConsumesEnterKey(true);

    const cWYTheme &theme = GetUiTheme();
    pictures_.Set(kPlaces, theme.GetPicture(kFolderPicture));
    pictures_.Set(kSeparator, theme.GetPicture(kPathArrow));
    // Copied once both pictures are in, so that hovering changes the arrow alone.
    hoverPictures_ = pictures_;
    hoverPictures_.Set(kSeparator, theme.GetPicture(kPathArrowOpen));
    pathBar_.SetTransparent(true);
    pathBar_.SetStatePictureList(cButtonChild::eState::Normal, &pictures_);
    pathBar_.SetStatePictureList(cButtonChild::eState::Hovered, &hoverPictures_);
    pathBar_.SetOverflowMode(cToolBarChild::eOverflow::Middle);
    pathBar_.SetLeadingCount(1);
    stopBar_.SetTransparent(true);
    stopBar_.SetStatePictureList(cButtonChild::eState::Normal, &theme.GetPictures());
    SetPath({});
    SetState(eState::Idle);
}

// The width of the stop button depends on its caption. The state is set once more because the room
// of pathBar_ is reckoned from that width: for a width of 60 the stop bar begins at -61, which is
// where the path bar ends while busy.
void cNavigationChild::OnInit()
{
    stopBar_.SetButton(1, LangText(0), kCancelPicture);
    const int width = stopBar_.GetTotalWidth();
    stopBar_.SetPlace({-(width + 1), 0, width, kHeight});
    SetState(state_);
}

void cNavigationChild::SetProgressColour(uint32_t colour) { progress_.SetBackColour(colour); }

void cNavigationChild::SetPath(std::u16string_view path)
{
    path_ = path;
    // A path that was visited before moves to the front instead of standing there twice: with b, a
    // in the history, going to a makes it a, b. The places have an empty path and are not
    // recorded.
    if (!path_.empty()) {
        std::erase(history_, path_);
        history_.insert(history_.begin(), path_);
    }
    pathBar_.RemoveAllButtons();
    // Segments get the ids from 1 on, and OnPathButton relies on that to find them again.
    int id = kEditButton;
    pathBar_.SetButton(id, {}, kPlaces);
    for (const sPathSegment &segment : SplitPath(path_)) {
        pathBar_.SetButton(++id, segment.name, kSeparator);
        // Grey could not be read on the progress bar.
        pathBar_.GetButton(id)->SetStateTextColour(cButtonChild::eState::Disabled,
                                                   GetUiTheme().GetColour(kText));
    }
}

bool cNavigationChild::NavigateTo(std::u16string_view path, std::u16string_view nameToSelect)
{
    if (state_ == eState::Busy)
        return false;
    if (!provider_)
        PostAction(std::make_shared<cNaviSetPathAction>(sListingResult{_guardchar<char16_t>(path)}));
    else if (!provider_->IsNavigable(path) || !provider_->StartListing(*this, path, nameToSelect))
        return false;
    // Kept before SetPath overwrites it, since HandleOwnAction returns to it when the listing
    // fails. All refusals come before this point, and so leave the bar as it was.
    pathBefore_ = path_;
    SetPath(path);
    BeginBusy();
    return true;
}

// --- Its states

void cNavigationChild::SetState(eState state)
{
    state_ = state;
    const bool isBusy = state == eState::Busy;
    // The path bar and the stop bar are children of progress_ and vanish with it while editing.
    progress_.Show(state != eState::Editing);
    pathBox_.Show(state == eState::Editing);
    stopBar_.Show(isBusy);
    pathBar_.Enable(!isBusy);
    pathBar_.SetPlace({0, 0, -1 - (isBusy ? stopBar_.GetWidth() : 0), -1});
}

void cNavigationChild::BeginBusy()
{
    SetState(eState::Busy);
    fakeProgress_.Start();
}

void cNavigationChild::EndBusy()
{
    fakeProgress_.Finish();
    SetState(eState::Idle);
}

void cNavigationChild::BeginEdit()
{
    if (state_ != eState::Idle)
        return;
    // The box has to be shown before it can take the focus.
    SetState(eState::Editing);
    pathBox_.Clear();
    for (size_t i = 0; i < history_.size(); ++i)
        pathBox_.AddItem(int(i), history_[i]);
    // SetPath puts a path that is not empty at the front of the history, so item 0 is the current
    // one. For the places it would be some earlier path, and nothing is selected.
    if (!path_.empty())
        pathBox_.SelectItem(0);
    pathBox_.FocusSelfOrParent();
}

// For another element, that is, and not for the list of the box or for another program.
void cNavigationChild::OnFocusLeft()
{
    if (state_ == eState::Editing && GetWindow()->IsActive())
        EndBusy();
}

// --- What people and jobs do

void cNavigationChild::OnPathButton(int id)
{
    // For /home/anna the segments are /, home and anna, with the ids 1 to 3. Pressing 2 lists
    // segments[1], home, and selects segments[2], anna. The last one is listed again with nothing
    // selected.
    const std::vector<sPathSegment> segments = SplitPath(path_);
    const auto next = size_t(id);
    if (id == kEditButton)
        BeginEdit();
    else if (next <= segments.size()) // the folder that one comes from is selected there
        NavigateTo(segments[next - 1].path, next < segments.size() ? segments[next].name : u"");
}

bool cNavigationChild::HandleOwnAction(const cChildAction &action)
{
    if (const auto *done = dynamic_cast<const cNavigationProvider::cNaviDoneAction *>(&action)) {
        if (!done->result.listing)
            SetPath(pathBefore_);
        // The provider's action reached this bar alone, so the result is passed on in one that the
        // owner gets. The bar stays busy until the owner answers with EndBusy or kEndBusy.
        PostAction(std::make_shared<cNaviSetPathAction>(done->result));
        // The flag is cleared with each result, so that it cannot speak for a later listing. Only
        // typed paths bring a message, and not when the listing was stopped.
        if (std::exchange(isTyped_, false) && !done->result.listing && !done->result.wasStopped)
            cCustomForm::ShowError(*this, GetFolderNotFoundText());
    } else if (const auto *progress = dynamic_cast<const cNaviFakeProgressRecvAction *>(&action)) {
        if (progress->fraction <= 0)
            progress_.Start();
        else if (progress->fraction >= 1)
            progress_.Finish();
        else
            progress_.SetPosition(int(progress->fraction * kRange));
    } else if (action.kind == kEndBusy) {
        EndBusy();
    } else {
        return false;
    }
    return true;
}

bool cNavigationChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &stopBar_ && action.kind == cToolBarChild::kButtonPressed) {
        // This only asks. With a provider the bar stays busy until its result arrives, marked as
        // stopped if no listing came of it.
        if (provider_)
            provider_->RequestStop();
        else
            PostActionKind(kStopRequested);
    } else if (&origin == &pathBar_ && action.kind == cToolBarChild::kButtonPressed) {
        OnPathButton(static_cast<cToolBarChild::cTbButtonAction &>(action).id);
    } else if (&origin == &pathBar_ && action.kind == cToolBarChild::kBarPressed) {
        BeginEdit();
    } else if (&origin == &pathBox_ && action.kind == cComboBoxChild::kChanged) {
        const _guardchar<char16_t> text = pathBox_.GetText();
        // An empty text leads to the places and must not be resolved against the current path.
        // When NavigateTo refuses, the state is still editing.
        isTyped_ = NavigateTo(text.empty() ? text : ResolveTypedPath(text, path_));
        if (!isTyped_)
            cCustomForm::ShowError(*this, GetFolderNotFoundText());
    } else if (&origin == &pathBox_ && action.kind == cComboBoxChild::kEscaped) {
        EndBusy();
    } else {
        // Kinds are small numbers that other elements may use as well, so they are taken for the
        // bar's own only when it is the origin.
        return (&origin == this && HandleOwnAction(action)) || cChildElement::HandleAction(origin, action);
    }
    return true;
}

} // namespace tessaro
