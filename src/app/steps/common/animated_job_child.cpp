#include "app/steps/common/animated_job_child.h"

#include "gui/controls/focus_outline.h"
#include "gui/look/wizard_look.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kOldestTile = 14; // in ticks; older ones have faded away
constexpr int kLongWork = 100;  // the same

// The age is at least 1, which leaves the picture as it is.
cPicture Faded(cPicture tile, int age)
{
    const auto white = static_cast<uint32_t>((age - 1) * 255 / kOldestTile);
    for (uint32_t &pixel : tile.GetPixels())
        pixel = (pixel & 0xFF000000) | palette::Mixed(pixel, 0xFFFFFF, white);
    return tile;
}

} // namespace

cAnimatedJobChild::cAnimatedJobChild(eArt scene) : scene_(scene)
{
    SetBackColour(palette::kBody);
    SetRedrawsOnResize(true);
    SetFocusable(true);
    SetConsumesArrowKeys(true);
}

bool cAnimatedJobChild::StartWork(std::chrono::milliseconds leastTime)
{
    if (isBusy_)
        return false;
    leastTime_ = leastTime;
    hasEnded_ = false;
    frame_ = -1;
    ticksLeft_ = 0;
    isBusy_ = Start();
    if (isBusy_) {
        ticker_.StartTicking(*this);
        Show();
    }
    return isBusy_;
}

void cAnimatedJobChild::Cancel()
{
    isBusy_ = false;
    ticker_.Stop();
    Stop(std::chrono::milliseconds::zero());
}

void cAnimatedJobChild::WatchTime() { ticksLeft_ = kLongWork; }

int cAnimatedJobChild::Run()
{
    const auto end = std::chrono::steady_clock::now() + leastTime_;
    Work();
    cSignal().WaitFor(std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()));
    return 0;
}

void cAnimatedJobChild::OnFinished(int /*result*/)
{
    hasEnded_ = true;
    PostActionKind(kEnded);
}

bool cAnimatedJobChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind == kTick) {
        Change(frame_, frame_ + 1);
        if (--ticksLeft_ == 0)
            PostActionKind(kTakesLong);
        return true;
    }
    if (action.kind != kEnded)
        return cChildElement::HandleAction(origin, action);
    if (!isBusy_ || !hasEnded_) // of a run that was cancelled
        return true;
    Cancel();
    return false;
}

void cAnimatedJobChild::OnPaint(cCanvas &canvas)
{
    constexpr int kTiles = kColumns * kRows;
    PaintOwnBackground(canvas);
    const int side = std::min(kTile, GetHeight() / kRows);
    for (int k = 0; k < kTiles && k <= frame_; ++k) {
        const auto tile = [k](int size) {
            return sRect::At({k % kColumns * size, k / kColumns * size}, {size, size});
        };
        const int age = (frame_ - k) % kTiles;
        if (age == 0)
            canvas.DrawRect(tile(side), 0xBBECB5, 0x357C2D);
        else if (age <= kOldestTile)
            canvas.DrawPictureBlended(tile(side).Corner(), Faded(GetArtwork(scene_)->Cut(tile(kTile)), age),
                                      {side, side});
    }
    if (HasFocus())
        DrawFocusOutline(canvas, sRect::At({}, GetSize()));
}

} // namespace tessaro
