#include "copyout/screens/copy_meter.h"

#include "base/interval.h"
#include "base/text/format.h"
#include "gui/controls/bars/progress_child.h"
#include "gui/controls/labels/static_element.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText { kStarted = 49, kEstimate, kRemaining, kMegabytes, kGigabytes, kTerabytes };

constexpr int kRange = 1000;
constexpr uint64_t kParts = 10'000;
constexpr int kRowHeight = 18;
constexpr int kRowStep = kRowHeight + 4;
constexpr int kTextWidth = 220;
constexpr int kTextStep = kTextWidth + 5;

bool HoldsTextsInOneRow(int width) { return width >= 2 * kTextStep + kTextWidth; }

_guardchar<char16_t> FormatTime(std::u16string_view pattern, const cDateTime &time)
{
    return FormatWideText(pattern, time.hour, time.minute, time.day, time.month, time.year);
}

} // namespace

cDateTime EstimateCompletion(uint32_t startTime, uint64_t elapsedMilliseconds, uint64_t parts)
{
    const uint64_t end =
        std::min<uint64_t>(startTime + elapsedMilliseconds * kParts / parts / 1000, INT32_MAX);
    const uint64_t second = end % 60;
    uint64_t minutes = end / 60;
    if (parts < 3000) {
        const uint64_t over = minutes % 5;
        minutes += (over > 2 || (over == 2 && second <= 20) ? 5 : 0) - over;
    } else if (second > 25) {
        ++minutes;
    }
    return UnixTimeToDateTime(uint32_t(minutes * 60));
}

cCopyMeter::cCopyMeter()
    : fileBar_(AddAnchoredChild(std::make_unique<cProgressChild>(), {0, 0, -1, kRowHeight})),
      totalBar_(AddAnchoredChild(std::make_unique<cProgressChild>(), {0, kRowStep, -1, kRowHeight})),
      started_(AddChild(std::make_unique<cStaticElement>())),
      remaining_(AddChild(std::make_unique<cStaticElement>())),
      estimate_(AddChild(std::make_unique<cStaticElement>()))
{
    SetTransparent(true);
    fileBar_.SetRange(kRange);
    totalBar_.SetRange(kRange);
    for (cStaticElement *text : {&started_, &remaining_, &estimate_}) {
        text->SetColours(0x404040, 0xFFFFFF, 0xC0C0C0);
        text->SetPadding(4);
    }
}

int cCopyMeter::GetWantedHeight(int width) const
{
    return kRowHeight + kRowStep * (!showsTotal_ ? 0 : HoldsTextsInOneRow(width) ? 2 : 3);
}

void cCopyMeter::OnResized()
{
    const int top = 2 * kRowStep;
    started_.SetPlace({0, top, kTextWidth, kRowHeight});
    if (HoldsTextsInOneRow(GetWidth())) {
        remaining_.SetPlace({kTextStep, top, kTextWidth, kRowHeight});
        estimate_.SetPlace({2 * kTextStep, top, -2 * kTextStep - 1, kRowHeight});
    } else {
        remaining_.SetPlace({kTextStep, top, -kTextStep - 1, kRowHeight});
        estimate_.SetPlace({0, top + kRowStep, -1, kRowHeight});
    }
}

void cCopyMeter::Start(bool showsTotal)
{
    const cDateTime now = GetLocalDateTimeNow();
    showsTotal_ = showsTotal;
    totalBytes_ = 1;
    bytesBefore_ = 0;
    startTime_ = DateTimeToUnixTime(now);
    startMicroseconds_ = platform::MonotonicMicroseconds();
    totalBar_.Show(showsTotal);
    if (showsTotal)
        totalBar_.SetPosition(0);
    started_.SetText(FormatTime(LangText(kStarted), now));
    remaining_.SetText(u"-");
    estimate_.SetText(u"-");
    for (cStaticElement *text : {&started_, &remaining_, &estimate_})
        text->Show(showsTotal);
}

void cCopyMeter::SetTotal(uint64_t bytes)
{
    totalBytes_ = std::max<uint64_t>(bytes, 1);
    if (bytes > 0)
        ShowRemaining(bytes);
}

void cCopyMeter::ShowProgress(double percentOfFile, uint64_t doneBytes)
{
    fileBar_.SetPosition(int(percentOfFile * kRange / 100));
    ShowTotal(bytesBefore_ + doneBytes);
}

void cCopyMeter::EndFile(uint64_t doneBytes)
{
    fileBar_.Finish(true);
    ShowTotal(bytesBefore_ + doneBytes);
}

void cCopyMeter::ShowTotal(uint64_t doneBytes)
{
    constexpr std::chrono::milliseconds kTextInterval{300};
    constexpr uint64_t kTimeToJudge = 30'000'000;
    if (!showsTotal_)
        return;
    const auto parts = uint64_t(std::min(double(doneBytes) / double(totalBytes_), 1.0) * kParts);
    totalBar_.SetPosition(int(parts * kRange / kParts));

    if (!IsTimeAgain(lastTextMicroseconds_, kTextInterval))
        return;
    if (totalBytes_ >= doneBytes)
        ShowRemaining(totalBytes_ - doneBytes);
    if (const uint64_t elapsed = lastTextMicroseconds_ - startMicroseconds_;
        elapsed > kTimeToJudge && parts > 10)
        estimate_.SetTextSafe(
            FormatTime(LangText(kEstimate), EstimateCompletion(startTime_, elapsed / 1000, parts)));
}

// In tenths of the unit, cut and not rounded.
void cCopyMeter::ShowRemaining(uint64_t bytes)
{
    const eText unit = bytes > uint64_t{1} << 40 ? kTerabytes : bytes > 1 << 30 ? kGigabytes : kMegabytes;
    const double unitBytes = double(uint64_t{1} << (20 + 10 * (unit - kMegabytes)));
    const double size = double(uint64_t(double(bytes) * 10 / unitBytes)) / 10;
    remaining_.SetTextSafe(FormatWideText(LangText(kRemaining), FormatWideText(LangText(unit), size)));
}

} // namespace tessaro
