// A long bar, a short one, and a tiny one:
//
//   | cap | track | thumb |       track       | < | > |        | < | > |        | | |
//
// The pictures of the theme come in the same order for both directions. Most of them are three: as it is,
// with the mouse over it, and pressed.

#include "gui/controls/panels/scroll_bar.h"

#include "gui/draw/theme.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace tessaro {
namespace {

enum ePicture : int {
    kCap = 0,
    kTrack = 1,
    kThumbBody = 4,
    kThumbStart = 7,
    kThumbEnd = 10,
    kBackArrow = 13,
    kForwardArrow = 16,
    kArrowSide = 19,
    kArrowSeparator = 22,
    kTinyBack = 23,
    kTinyForward = 26,
};

constexpr int kArrowSideLength = 5;

int Thickness() { return GetUiTheme().GetMetric(kScrollBarThickness); }

} // namespace

cScrollBar::cScrollBar(eDirection direction) : isHorizontal_(direction == eDirection::Horizontal)
{
    const int shortest = GetUiTheme().GetMetric(kShortestThumb);
    SetMinSize(isHorizontal_ ? sSize{shortest, Thickness()} : sSize{Thickness(), shortest});
    SetMaxSize(isHorizontal_ ? sSize{0, Thickness()} : sSize{Thickness(), 0});
    SetRedrawsOnResize(true);
    SetConsumesArrowKeys(true);
}

// --- The position

void cScrollBar::SetRange(uint64_t range)
{
    if (range_ == range)
        return;
    range_ = range;
    SetPosition(position_);
    Invalidate();
}

void cScrollBar::SetPosition(uint64_t position, bool notify)
{
    position = std::min(position, range_);
    if (position_ == position)
        return;
    position_ = position;
    Invalidate();
    if (notify)
        PostAction(std::make_shared<cHScrollAction>(position));
}

void cScrollBar::MoveBack(uint64_t distance) { SetPosition(position_ - std::min(distance, position_)); }

void cScrollBar::MoveForward(uint64_t distance)
{
    SetPosition(position_ + std::min(distance, range_ - position_));
}

// --- The pieces

int cScrollBar::GetLength(int picture) const
{
    const cPictureRef shown =
        GetUiTheme().GetPicture((isHorizontal_ ? kHorizontalScroll : kVerticalScroll) + picture);
    return !shown ? 0 : isHorizontal_ ? shown->GetWidth() : shown->GetHeight();
}

int cScrollBar::GetTrackLength() const
{
    const int others = GetLength(kCap) + GetLength(kBackArrow) + GetLength(kArrowSeparator) +
                       GetLength(kForwardArrow) + 2 * kArrowSideLength;
    return std::max(GetLength() - others, 1);
}

int cScrollBar::GetThumbLength() const
{
    const uint64_t track = uint64_t(GetTrackLength());
    const int share = int(track * track / (track + std::min(range_, uint64_t{INT32_MAX})));
    return std::max(share, GetUiTheme().GetMetric(kShortestThumb));
}

std::vector<cScrollBar::sPiece> cScrollBar::GetPieces() const
{
    const int length = GetLength();
    if (length <= GetUiTheme().GetMetric(kCompactScrollBar)) {
        const bool isTiny = length <= GetUiTheme().GetMetric(kTinyScrollBar);
        const int back = isTiny ? kTinyBack : kBackArrow;
        const int forward = isTiny ? kTinyForward : kForwardArrow;
        const int between = length - GetLength(back) - GetLength(forward);
        return {{eZone::BackArrow, back, GetLength(back)},
                {eZone::BackArrow, kArrowSide, between / 2},
                {eZone::ForwardArrow, kArrowSide, between - between / 2},
                {eZone::ForwardArrow, forward, GetLength(forward)}};
    }

    const int track = GetTrackLength();
    const int thumb = GetThumbLength();
    const int before =
        range_ > 0 ? int(std::lround(double(position_) / double(range_) * (track - thumb))) : 0;
    return {{eZone::None, kCap, GetLength(kCap)},
            {eZone::BackTrack, kTrack, before},
            {eZone::Thumb, kThumbStart, GetLength(kThumbStart)},
            {eZone::Thumb, kThumbBody, thumb - GetLength(kThumbStart) - GetLength(kThumbEnd)},
            {eZone::Thumb, kThumbEnd, GetLength(kThumbEnd)},
            {eZone::ForwardTrack, kTrack, track - thumb - before},
            {eZone::BackArrow, kBackArrow, GetLength(kBackArrow)},
            {eZone::BackArrow, kArrowSide, kArrowSideLength},
            {eZone::None, kArrowSeparator, GetLength(kArrowSeparator)},
            {eZone::ForwardArrow, kArrowSide, kArrowSideLength},
            {eZone::ForwardArrow, kForwardArrow, GetLength(kForwardArrow)}};
}

// Beyond its ends the bar goes on as it ends.
cScrollBar::eZone cScrollBar::ZoneAt(sPoint at) const
{
    const int across = isHorizontal_ ? at.y : at.x;
    if (across < 0 || across >= Thickness())
        return eZone::None;
    const std::vector<sPiece> pieces = GetPieces();
    int end = 0;
    const auto found = std::ranges::find_if(pieces, [&](const sPiece &piece) {
        end += piece.length;
        return Along(at) < end;
    });
    return found == pieces.end() ? pieces.back().zone : found->zone;
}

int cScrollBar::GetLook(eZone zone) const
{
    enum { Normal, Hovered, Pressed };
    const bool isDragged = zone == eZone::Thumb && pressed_ == zone;
    if (zone == eZone::None || (zone != hovered_ && !isDragged))
        return Normal;
    return zone == pressed_ ? Pressed : pressed_ == eZone::None ? Hovered : Normal;
}

void cScrollBar::OnPaint(cCanvas &canvas)
{
    const int first = isHorizontal_ ? kHorizontalScroll : kVerticalScroll;
    int start = 0;
    for (const auto &[zone, picture, length] : GetPieces()) {
        const sRect box = isHorizontal_ ? sRect::At({start, 0}, {length, Thickness()})
                                        : sRect::At({0, start}, {Thickness(), length});
        if (const cPictureRef shown = GetUiTheme().GetPicture(first + picture + GetLook(zone)))
            canvas.DrawPictureBlended(box.Corner(), *shown, box.Size());
        start += length;
    }
}

// --- The mouse and the keys

void cScrollBar::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                               platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left)
        return;
    if (isDown) {
        StartMouseCapture();
        pressed_ = ZoneAt(at);
        dragOrigin_ = Along(at);
        dragStart_ = position_;
    } else {
        ReleaseMouseCapture();
        const eZone pressed = std::exchange(pressed_, eZone::None);
        if (pressed == ZoneAt(at))
            Step(pressed);
    }
    hovered_ = ZoneAt(at);
    Invalidate();
}

void cScrollBar::Step(eZone zone)
{
    if (zone == eZone::BackTrack)
        MoveBack(pageStep_);
    else if (zone == eZone::ForwardTrack)
        MoveForward(pageStep_);
    else if (zone == eZone::BackArrow)
        MoveBack(lineStep_);
    else if (zone == eZone::ForwardArrow)
        MoveForward(lineStep_);
}

void cScrollBar::OnMouseMove(sPoint at)
{
    if (pressed_ == eZone::Thumb)
        DragTo(Along(at));
    else
        Change(hovered_, ZoneAt(at));
}

void cScrollBar::DragTo(int at)
{
    const int room = GetTrackLength() - GetThumbLength();
    if (room <= 0)
        return;
    const double distance = double(range_) / room * std::abs(at - dragOrigin_);
    const uint64_t whole = distance < double(range_) ? uint64_t(distance + 0.5) : range_;
    const uint64_t start = std::min(dragStart_, range_);
    SetPosition(at < dragOrigin_ ? start - std::min(whole, start) : start + std::min(whole, range_ - start));
}

bool cScrollBar::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    switch (key) {
    case platform::kKeyHome:
        SetPosition(0);
        break;
    case platform::kKeyEnd:
        SetPosition(range_);
        break;
    case platform::kKeyPageUp:
        MoveBack(pageStep_);
        break;
    case platform::kKeyPageDown:
        MoveForward(pageStep_);
        break;
    case platform::kKeyLeft:
    case platform::kKeyUp:
        MoveBack(lineStep_);
        break;
    case platform::kKeyRight:
    case platform::kKeyDown:
        MoveForward(lineStep_);
        break;
    default:
        return false;
    }
    return true;
}

} // namespace tessaro
