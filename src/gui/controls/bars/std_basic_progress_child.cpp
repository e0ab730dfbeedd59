/*
 * Joins a job to the panel that shows it. Start prepares the texts and times and then starts the
 * thread; the work calls ReportPercent and ReportStage, which move the bar and write the status
 * line. The Stop button merely requests a stop, which the work learns from the result of
 * ReportPercent. The fields that the reports use have no lock, so they are set before the job
 * starts and left to it while it runs.
 */
#include "gui/controls/bars/std_basic_progress_child.h"

#include "base/text/format.h"
#include "gui/controls/bars/progress_child.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/draw/theme.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

enum eText { kStop, kStarting, kProgress, kOperation };

constexpr int kBarHeight = 18;
// Tenths of a percent: 42.7 % is position 427.
constexpr int kRange = 1000;
constexpr std::chrono::milliseconds kPeriod{500}; // between two texts

} // namespace

cStdBasicProgressChild::cStdBasicProgressChild()
    : bar_(AddAnchoredChild(std::make_unique<cProgressChild>(), {0, 0, -1, kBarHeight})),
      stop_(bar_.AddChild(std::make_unique<cToolBarChild>())),
      status_(AddAnchoredChild(std::make_unique<cStaticElement>(), {0, kBarHeight, -1, -(kBarHeight + 1)}))
{
    SetBackColour(GetUiTheme().GetColour(kFormFill));
    bar_.SetRange(kRange);
    stop_.SetTransparent(true);
    stop_.SetStatePictureList(cButtonChild::eState::Normal, &GetUiTheme().GetPictures());
    status_.SetTransparent(true);
}

void cStdBasicProgressChild::OnInit()
{
    stop_.SetButton(1, LangText(kStop), kCancelPicture);
    // The width is the sum of the buttons, so the button must exist before it is measured.
    const int width = stop_.GetTotalWidth();
    stop_.SetPlace({-(width + 1), 0, width, kBarHeight});
    status_.SetText(LangText(kStarting));
}

bool cStdBasicProgressChild::Start(std::u16string_view name)
{
    Stop(); // a run that still goes on uses what follows
    Show();
    status_.SetText(LangText(kStarting));
    usualName_ = LangText(kOperation);
    pattern_ = LangText(kProgress);
    // An empty name keeps the last one, which ReportStage may have set; only when there is none
    // does the usual name step in.
    if (!name.empty() || name_.empty())
        name_ = name.empty() ? usualName_ : name;
    started_ = cClock::now();
    // Lets the first report through without waiting for kPeriod.
    lastShown_.reset();
    return cJob::Start();
}

bool cStdBasicProgressChild::ReportPercent(double percent)
{
    const cClock::time_point now = cClock::now();
    // Zero would divide the estimate by zero, so it changes nothing and only asks about the stop.
    if (percent > 0 && (!lastShown_ || now - *lastShown_ > kPeriod)) {
        lastShown_ = now;
        percent = std::min(percent, 100.0);
        bar_.SetPosition(int(percent * kRange / 100));

        constexpr double kLongest = 999 * 3600; // the first estimates may be absurd
        const double seconds = std::chrono::duration<double>(now - started_).count();
        const int gone = int(seconds);
        // 30 seconds for 25 % leave 30 / 25 * 75 = 90 seconds, shown as 0, 1 and 30. The cap also
        // keeps the conversion to int within range.
        const int left = int(std::min(seconds / percent * (100 - percent), kLongest));
        status_.SetTextSafe(FormatWideText(pattern_, name_, std::floor(percent * 10) / 10, gone / 3600,
                                           gone / 60 % 60, gone % 60, left / 3600, left / 60 % 60,
                                           left % 60));
    }
    return !IsStopRequested();
}

void cStdBasicProgressChild::ReportStage(int stage)
{
    const auto found = stageNames_.find(stage);
    name_ = found == stageNames_.end() || found->second.empty() ? usualName_ : found->second;
    // Fills the bar and fades it out; the next percentage brings it back from nothing.
    bar_.Finish();
    // The estimate counts the time of this stage alone.
    started_ = cClock::now();
}

void cStdBasicProgressChild::OnFinished(int result)
{
    bar_.Finish();
    PostAction(std::make_shared<cProgressAction>(result));
}

bool cStdBasicProgressChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    // Kinds are unique only per sender, as kFinished and the bar's own progress action are both 6,
    // so the origin is compared as well.
    if (&origin != &stop_ || action.kind < cToolBarChild::kButtonPressed)
        return cChildElement::HandleAction(origin, action);
    if (action.kind == cToolBarChild::kButtonPressed && IsRunning() && MayStop())
        RequestStop();
    return true;
}

} // namespace tessaro
