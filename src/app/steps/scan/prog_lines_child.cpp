#include "app/steps/scan/prog_lines_child.h"

#include "base/text/format.h"
#include "gui/look/wizard_look.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

enum eText { kUnnamedStage, kElapsed, kElapsedAndLeft };

constexpr int kLine = 43;
constexpr int kBarHeight = 19;
constexpr int kCap = 9; // each round end of the bar
constexpr uint32_t kTrackColour = 0xD5CDCC;

} // namespace

cProgLinesChild::cProgLinesChild()
{
    SetBackColour(palette::kBody);
    SetMinSize({53, 100});
    SetRedrawsOnResize(true);
}

std::u16string_view cProgLinesChild::GetStageName(int stage) const
{
    const auto named = names_.find(stage);
    return named == names_.end() ? LangText(kUnnamedStage) : named->second;
}

void cProgLinesChild::Reset()
{
    stages_.clear();
    percent_ = 0;
    status_.clear();
    notice_.clear();
    Invalidate();
}

void cProgLinesChild::SetNotice(std::u16string_view notice)
{
    notice_ = notice;
    Invalidate();
}

void cProgLinesChild::SetStage(int stage, uint64_t now)
{
    if (stages_.empty() || stages_.back() != stage)
        stages_.push_back(stage);
    else if (percent_ == 0)
        return;
    percent_ = 0;
    stageStart_ = now;
    status_.clear();
    Invalidate();
}

void cProgLinesChild::SetPercent(double percent, uint64_t now)
{
    percent_ = percent > 0 ? std::min(percent, 100.0) : 0;
    _guardchar<char16_t> status = FormatStatus(now - stageStart_);
    if (status == status_)
        return;
    status_ = std::move(status);
    Invalidate({0, GetBarRect().top, GetWidth(), GetHeight()});
}

// An estimate from the first seconds, or from the first percent, would only frighten.
_guardchar<char16_t> cProgLinesChild::FormatStatus(uint64_t elapsed) const
{
    const double shown = std::floor(percent_ * 10) / 10;
    const uint64_t taken = elapsed / 1'000'000;
    if (taken < 30 || percent_ < 1 || percent_ > 99.9)
        return FormatWideText(LangText(kElapsed), shown, taken / 3600, taken / 60 % 60, taken % 60);
    const auto left = static_cast<uint64_t>(static_cast<double>(elapsed) * (100 / percent_ - 1) / 1e6);
    return FormatWideText(LangText(kElapsedAndLeft), shown, taken / 3600, taken / 60 % 60, taken % 60,
                          left / 3600, left / 60 % 60, left % 60);
}

// --- Painting

sRect cProgLinesChild::GetBarRect() const
{
    return sRect::At({30, kLine * static_cast<int>(stages_.size())}, {GetWidth() - 53, kBarHeight});
}

void cProgLinesChild::DrawBar(cCanvas &canvas) const
{
    const sRect bar = GetBarRect();
    const sRect straight{bar.left + kCap, bar.top, bar.right - kCap, bar.bottom};
    if (straight.Width() <= 0)
        return;
    const cPicture &trackEnd = *GetArtwork(eArt::ProgressTrackEnd);
    canvas.Fill(straight, kTrackColour);
    constexpr sSize kEnd{kCap, kBarHeight};
    canvas.DrawPicture({straight.right, bar.top}, trackEnd, kEnd);
    if (percent_ == 0)
        return canvas.DrawPicture(bar.Corner(), Mirrored(trackEnd), kEnd);

    const cPicture &end = *GetArtwork(eArt::ProgressEnd);
    const auto filled = static_cast<int>(std::lround(straight.Width() * percent_ / 100));
    canvas.DrawPictureBlended(bar.Corner(), Mirrored(end), kEnd);
    canvas.DrawPicture(straight.Corner(), *GetArtwork(eArt::ProgressFill), {filled, kBarHeight});
    canvas.DrawPictureBlended({straight.left + filled, bar.top}, end, kEnd);
}

void cProgLinesChild::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    if (stages_.empty())
        return;
    canvas.SelectFont(SetWizardLabelFont(true));
    canvas.SetTextColours(palette::kText);
    for (int y = 0; const int &stage : stages_) {
        if (&stage != &stages_.back())
            canvas.DrawPictureBlended({0, y}, *GetArtwork(eArt::ProgressDone));
        canvas.DrawWrappedText({35, y, GetWidth(), y + kLine}, GetStageName(stage));
        y += kLine;
    }
    DrawBar(canvas);
    const sRect bar = GetBarRect();
    if (!notice_.empty()) {
        canvas.DrawWrappedText({36, bar.bottom + 10, GetWidth(), GetHeight()}, notice_);
        return;
    }
    canvas.SelectFont(GetWizardSmallFont());
    canvas.SetTextColours(palette::kSoftText);
    canvas.DrawWrappedText({36, bar.bottom + 2, GetWidth(), bar.top + 2 * kLine}, status_);
}

} // namespace tessaro
