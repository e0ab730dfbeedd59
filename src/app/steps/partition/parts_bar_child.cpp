#include "app/steps/partition/parts_bar_child.h"

#include "app/steps/common/step_look.h"
#include "app/steps/disk/storage_facts.h"
#include "app/steps/partition/partition_list.h"
#include "gui/controls/focus_outline.h"
#include "gui/draw/text_layout.h"
#include "gui/look/wizard_look.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

enum eText { kMegabytes = 0, kUnknownFormat = 3 };

constexpr int kLeastWidth = 100;
constexpr int kLeastAverageWidth = 150; // or the bar scrolls
constexpr int kMargin = 3;              // around a segment's body

uint32_t GetFamilyColour(std::optional<eFsFamily> family)
{
    constexpr uint32_t kColours[] = {0xE8D485, 0xB46A96, 0x7CDE90, 0xC49FA6};
    return family ? kColours[size_t(*family)] : 0xB0B0B0;
}

sRect FrameOf(const cPartsBarChild::sSegment &segment)
{
    return sRect::At({segment.x, 0},
                     {segment.width, GetArtwork(eArt::PartitionCap)->GetHeight() + 2 * kMargin});
}

void DrawBody(cCanvas &canvas, const sRect &body, const cPartsBarChild::sSegment &segment)
{
    const cPicture left = Tinted(eArt::PartitionCap, segment.colour);
    const cPicture right = segment.isPastEnd ? Tinted(eArt::PartitionTorn, segment.colour) : Mirrored(left);
    canvas.DrawPictureBlended(body.Corner(), left, left.GetSize());
    canvas.DrawPicture({body.left + left.GetWidth(), body.top}, Tinted(eArt::PartitionShade, segment.colour),
                       {body.Width() - left.GetWidth() - right.GetWidth(), body.Height()});
    canvas.DrawPictureBlended({body.right - right.GetWidth(), body.top}, right, right.GetSize());
}

// A label that is too long for one line gets two.
void DrawTexts(cCanvas &canvas, const sRect &body, const cPartsBarChild::sSegment &segment)
{
    const cFont *bold = GetWizardSmallBoldFont();
    const auto write = [&](int y, std::u16string_view text) {
        canvas.DrawTextInBox({body.left + 2, y, body.right - 2, y + bold->Height()}, text, eAlign::Centre);
    };
    canvas.SetTextColours(palette::kLight);
    canvas.SelectFont(bold);
    const std::u16string_view label = segment.label;
    const size_t blank = label.rfind(u' ');
    const bool hasTwoLines = blank != label.npos && canvas.MeasureText(label).width > body.Width() - 4;
    if (hasTwoLines) {
        write(10, label.substr(0, blank));
        write(24, label.substr(blank + 1));
    } else {
        write(20, label);
    }
    canvas.SelectFont(GetWizardSmallFont());
    write(hasTwoLines ? 40 : 36, segment.sizeText);
}

} // namespace

cPartsBarChild::cPartsBarChild()
{
    SetBackColour(palette::kBody);
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetConsumesEnterKey(true);
    SetRedrawsOnResize(true);
    SetLineSteps(kLeastWidth / 2, 1);
}

void cPartsBarChild::SetPartitions(std::span<sPartRecord *const> records)
{
    segments_.clear();
    selected_ = kNoSegment;
    for (const sPartRecord *record : records) {
        const std::optional<eFsFamily> family = GetFsFamily(*record);
        const std::u16string_view encryption = GetEncryption(*record);
        const uint64_t sectors = CountBlocksOnDevice(*record);
        segments_.push_back({
            .label = !encryption.empty() ? _guardchar<char16_t>(encryption)
                     : family            ? DescribeFileSystem(*record)
                                         : _guardchar<char16_t>(LangText(kUnknownFormat)),
            .sizeText = FormatSize(sectors, *this, kMegabytes),
            .startText = FormatSize(record->GetFirstBlock(), *this, kMegabytes),
            .sectors = sectors,
            .colour = GetFamilyColour(encryption.empty() ? family : std::nullopt),
            .isPastEnd = EndsBeyondDevice(*record),
        });
    }
    OnResized();
    ScrollTo({});
    Invalidate();
    Tell(kSelected, kNoSegment);
}

void cPartsBarChild::OnResized()
{
    const int count = static_cast<int>(segments_.size());
    const int least = count == 1 ? kLeastWidth : count * kLeastAverageWidth;
    const int whole = std::max(GetWidth(), least);
    double total = 0; // a sum of integers from a damaged table could wrap around
    for (const sSegment &segment : segments_)
        total += static_cast<double>(segment.sectors);

    int x = 0;
    for (sSegment &segment : segments_) {
        const double share = total > 0 ? static_cast<double>(segment.sectors) / total : 1.0 / count;
        segment.x = x;
        segment.width = kLeastWidth + static_cast<int>(std::lround(share * (whole - count * kLeastWidth)));
        x += segment.width;
    }
    if (x > whole) // by rounding
        segments_.back().width = std::max(kLeastWidth, whole - segments_.back().x);
    SetContentWidth(least);
    cScrollableElement::OnResized();
}

void cPartsBarChild::DrawContent(cCanvas &canvas)
{
    for (int index = 0; const sSegment &segment : segments_) {
        const bool isFramed = index == (HasFocus() ? std::max(selected_, 0) : selected_);
        ++index;
        const sRect frame = FrameOf(segment);
        if (!canvas.IsRectVisible(frame))
            continue;
        if (isFramed)
            canvas.DrawRect(frame, palette::kBody, 0xE4CDC3);
        const sRect body{frame.left + kMargin, kMargin, frame.right - kMargin, frame.bottom - kMargin};
        DrawBody(canvas, body, segment);
        DrawTexts(canvas, body, segment);
        if (isFramed && HasFocus())
            DrawFocusOutline(canvas, frame);
    }
}

// --- What people do

int cPartsBarChild::SegmentAt(sPoint at) const
{
    const auto found = std::ranges::find_if(segments_, [&](const sSegment &segment) {
        return FrameOf(segment).Contains({at.x + GetScrollX(), at.y});
    });
    return found == segments_.end() ? kNoSegment : static_cast<int>(found - segments_.begin());
}

void cPartsBarChild::Select(int index)
{
    if (index < 0 || index >= std::ssize(segments_))
        return;
    Change(selected_, index);
    Tell(kSelected, index);
    ScrollRectIntoView(FrameOf(segments_[size_t(index)]), {.vertical = true});
}

void cPartsBarChild::Tell(int kind, int index)
{
    PostAction(std::make_shared<cPartSelectAction>(kind, index));
}

void cPartsBarChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                   platform::sModifiers /*held*/)
{
    if (button == platform::eMouseButton::Left && isDown)
        Select(SegmentAt(at));
}

void cPartsBarChild::OnDoubleClick(sPoint at)
{
    if (const int index = SegmentAt(at); index != kNoSegment)
        Tell(kActivated, index);
}

bool cPartsBarChild::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    switch (key) {
    case platform::kKeyEnter:
    case platform::kKeySpace:
        if (selected_ != kNoSegment)
            Tell(kActivated, selected_);
        else
            Select(0);
        return true;
    case platform::kKeyHome:
        Select(0);
        return true;
    case platform::kKeyEnd:
        Select(static_cast<int>(segments_.size()) - 1);
        return true;
    case platform::kKeyLeft:
        Select(selected_ - 1);
        return true;
    case platform::kKeyRight:
        Select(selected_ + 1);
        return true;
    default:
        return false;
    }
}

} // namespace tessaro
