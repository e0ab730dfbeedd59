/*
 * Animates a progress bar from a thread of its own. Callers leave their wishes in commands_ under
 * the mutex and signal; Run takes them as one set and turns them into timed steps, which it posts
 * to the bar as actions. The bar's HandleAction stores what they carry in position_ and fade_, and
 * PaintOwnBackground draws from these. A newer wish replaces one not yet begun and cuts short the
 * pause in progress, so the bar does not lag behind the work.
 */
#include "gui/controls/bars/progress_child.h"

#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

using namespace std::chrono_literals;

constexpr int kSteps = 10; // of a move, and of a fade
constexpr auto kStepTime = 30ms;
constexpr auto kHoldTime = 200ms;

// The colours of its rows, from the bottom up.
const std::vector<uint32_t> kFilled{0xA9EF9E, 0x9AE587, 0x97E383, 0x8FE078, 0x87DE6D, 0x84DD69, 0x84DD69,
                                    0x84DD69, 0x84DD69, 0x84DD69, 0x84DD69, 0x84DD69, 0x84DD69, 0x84DD69,
                                    0xC6EBB7, 0xC8EBBA, 0xCCEDBF, 0xD5EFCC, 0xD6F2CF, 0xE2FCE0};
const std::vector<uint32_t> kEmpty{0xF3F1F0, 0xE6E1DD, 0xE4DFDB, 0xE2DDD9, 0xE1DDD9, 0xE0DCD8, 0xE0DCD8,
                                   0xE0DCD8, 0xE0DCD8, 0xE0DCD9, 0xE0DCD9, 0xE0DCD9, 0xE0DDD9, 0xE1DDDA,
                                   0xE9E6E3, 0xEBE8E4, 0xF0ECE9, 0xF4F0ED, 0xFAF7F3, 0xF8F8F7};

struct cSetProgressRequestAction : cChildAction {
    explicit cSetProgressRequestAction(int to) : cChildAction(6), value(to) {}
    const int value;
};

struct cSetOpacityRequestAction : cChildAction {
    // Carries how far the bar is faded, not how visible it is: level 3 of 10 gives 0.3.
    explicit cSetOpacityRequestAction(int level) : cChildAction(7), fade(double(level) / kSteps) {}
    const double fade;
};

} // namespace

// --- The animation

void cProgressViewUpdateJob::Show()
{
    const std::lock_guard lock(mutex_);
    if (std::exchange(isActive_, true))
        return;
    // Replaces a Finish not yet begun, so a restart right after the end does not hide the bar.
    commands_ = {.show = true};
    Wake();
}

void cProgressViewUpdateJob::SetTarget(int value)
{
    const std::lock_guard lock(mutex_);
    const bool isNew = !std::exchange(isActive_, true);
    // Only the newest value counts, and a pending hide is dropped. A show not yet begun has to
    // survive, or the bar would slide on from the last run's value.
    commands_ = {.show = isNew || commands_.show, .move = value};
    Wake();
}

void cProgressViewUpdateJob::Finish(std::optional<int> last)
{
    const std::lock_guard lock(mutex_);
    if (!std::exchange(isActive_, false))
        return;
    // Without a last value a pending show is dropped too, and a bar not yet shown stays unseen.
    commands_ = {.show = last && commands_.show, .move = last, .hold = last.has_value(), .hide = true};
    Wake();
}

// A bar that is never started has no thread.
void cProgressViewUpdateJob::Wake()
{
    // The callers hold the mutex, so two of them cannot both find the job idle and start it.
    woken_.Signal();
    if (!IsRunning())
        Start();
}

int cProgressViewUpdateJob::Run()
{
    while (!IsStopRequested() && woken_.Wait()) {
        std::unique_lock lock(mutex_);
        const sCommands commands = std::exchange(commands_, {});
        // Reset under the lock that guards the taking: a later command signals after this and is
        // not slept through.
        woken_.Reset();
        lock.unlock();

        if (commands.show) {
            shown_ = 0;
            bar_.PostDirectAction(std::make_shared<cSetProgressRequestAction>(0));
        }
        // A move brings the bar to full strength at once, so only a show without one fades in.
        if (commands.move)
            MoveTo(*commands.move);
        else if (commands.show)
            FadeTo(0);
        if (commands.hold)
            Pause(kHoldTime);
        if (commands.hide)
            FadeTo(kSteps);
    }
    return 0;
}

// False when it was cut short: the next command is there, or the job is to stop.
bool cProgressViewUpdateJob::Pause(std::chrono::milliseconds time)
{
    if (!woken_.WaitFor(time))
        return !IsStopRequested();
    woken_.Signal(); // for Run
    return false;
}

void cProgressViewUpdateJob::FadeTo(int level)
{
    while (level_ != level) {
        // A whole fade is ten steps of 30 ms; one cut short jumps to its end.
        level_ = Pause(kStepTime) ? level_ + (level > level_ ? 1 : -1) : level;
        bar_.PostDirectAction(std::make_shared<cSetOpacityRequestAction>(level_));
    }
}

void cProgressViewUpdateJob::MoveTo(int target)
{
    if (std::exchange(level_, 0) != 0)
        bar_.PostDirectAction(std::make_shared<cSetOpacityRequestAction>(0));
    // From 200 to 500 it posts 200, 230, 260 and so on up to 470, and the target itself after the
    // loop.
    const int start = target < shown_ ? 0 : shown_;
    for (int step = 0; step < kSteps && start != target; ++step) {
        bar_.PostDirectAction(std::make_shared<cSetProgressRequestAction>(
            start + int(int64_t{target - start} * step / kSteps)));
        if (!Pause(kStepTime))
            break;
    }
    // Done after a cut as well, so the next move starts from what the bar shows.
    shown_ = target;
    bar_.PostDirectAction(std::make_shared<cSetProgressRequestAction>(target));
}

// --- The bar

cProgressChild::cProgressChild() { SetRedrawsOnResize(true); }

void cProgressChild::SetRange(int range)
{
    if (range < 1)
        return;
    range_ = range;
    Invalidate();
}

// Until SetRange has been called the range is 0, and every value becomes 0.
void cProgressChild::SetPosition(int value) { job_.SetTarget(std::clamp(value, 0, range_.load())); }

void cProgressChild::Finish(bool isImmediate)
{
    job_.Finish(isImmediate ? std::nullopt : std::optional(range_.load()));
}

bool cProgressChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (const auto *progress = dynamic_cast<cSetProgressRequestAction *>(&action))
        Change(position_, progress->value);
    else if (const auto *opacity = dynamic_cast<cSetOpacityRequestAction *>(&action))
        Change(fade_, opacity->fade);
    else
        return cChildElement::HandleAction(origin, action);
    return true;
}

void cProgressChild::PaintOwnBackground(cCanvas &canvas)
{
    canvas.DrawRect(sRect::At({}, GetSize()), GetBackColour(), GetUiTheme().GetColour(kFrame));
    if (fade_ >= 1 || GetWidth() <= 2)
        return;
    const int range = range_;
    // A width of 200 at 250 of 1000 gives 50. The position is capped because the range may have
    // shrunk since it was posted.
    const int filled = range > 0 ? int(int64_t{GetWidth()} * std::min(position_, range) / range) : 0;
    const auto paint = [&](const std::vector<uint32_t> &colours, int left, int right) {
        const cPicture strip = cPicture({1, int(colours.size())}, colours)
                                   .ResampleWithFilter(eFilter::AreaAverage, {1, GetHeight() - 2});
        int y = GetHeight() - 1;
        for (const uint32_t colour : strip.GetPixels()) {
            canvas.Fill({left, y - 1, right, y},
                        platform::Blended(colour, GetBackColour(), uint32_t(fade_ * 255)));
            --y;
        }
    };
    // Kept inside the frame; at 1 the filled part has no width, at the upper end the empty one has
    // none.
    const int border = std::clamp(filled, 1, GetWidth() - 1);
    paint(kFilled, 1, border);
    paint(kEmpty, border, GetWidth() - 1);
}

} // namespace tessaro
