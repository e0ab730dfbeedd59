/*
 * Paints the two text panels of the partition step, one for the storage and one for the selected
 * partition. Their setters copy the texts and ask for a redraw, and OnPaint works from these
 * copies alone. Both panels draw single lines from the top and leave the space below to a wrapped
 * warning.
 */
#include "app/steps/partition/info_panels.h"

#include "app/steps/disk/storage_facts.h"
#include "app/steps/partition/partition_list.h"
#include "base/text/format.h"
#include "fs/core/partition/diagnostics.h"
#include "gui/draw/fonts.h"
#include "gui/look/wizard_look.h"

#include <algorithm>

namespace tessaro {
namespace {

// The states take the numbers from kFirstState, which is 4, up to 9. A seventh state would run
// into kEndsBeyond.
enum eText {
    kUnknownVolume,
    kUnnamedVolume,
    kSize,
    kStart,
    kFirstState, // in the order of eFsState
    kEndsBeyond = 10,
    kStartsBeyond,
    kComponent,
    kEncryptedVolume,
    kNotOpened,
};

constexpr uint32_t kWarningColour = 0x7070DE;

void WriteLine(cCanvas &canvas, sPoint at, std::u16string_view text, const cFont *font, uint32_t colour)
{
    canvas.SelectFont(font);
    canvas.SetTextColours(colour);
    // The box is as high as one line of the font and ends 5 short of the canvas edge, so the font
    // must not be null.
    canvas.DrawTextInBox({at.x, at.y, canvas.GetWidth() - 5, at.y + font->Height()}, text);
}

} // namespace

// --- The storage

cBasicDiskInfoChild::cBasicDiskInfoChild()
{
    SetBackColour(palette::kBody);
    // The text boxes and the wrapping depend on the width, so a resize has to repaint the whole
    // panel.
    SetRedrawsOnResize(true);
}

void cBasicDiskInfoChild::SetRow(const sDiskRow &row)
{
    row_ = row;
    Invalidate();
}

_guardchar<char16_t> cBasicDiskInfoChild::GetText() const
{
    return FormatWideText(u"%s\n%s\n%s\n%s\n%s", row_.title, row_.secondLine, row_.sizeText, row_.fourthLine,
                          row_.sizeWarning);
}

void cBasicDiskInfoChild::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    sPoint title{20, 5};
    int warningTop = 90;
    if (const cPictureRef picture = GetStoragePicture(row_.picture)) {
        const sRect place = sRect::At({10, 1}, picture->GetSize());
        canvas.DrawPictureBlended(place.Corner(), *picture);
        // The badge is drawn only with a warning and overhangs the picture's lower right corner.
        // On a 64 by 64 picture at {10, 1}, a badge of 24 by 24 lands at {53, 45}.
        if (const cPictureRef badge = GetArtwork(eArt::WarningBadge); HasWarning())
            canvas.DrawPictureBlended(
                {place.right + 3 - badge->GetWidth(), place.bottom + 4 - badge->GetHeight()}, *badge);
        title = {place.Width() + 45, 1};
        // A picture 64 high leaves the warning at 90, one of 90 pushes it down to 102.
        warningTop = std::max(warningTop, place.Height() + 12);
    }
    WriteLine(canvas, title, row_.title, GetWizardHeadingFont(), palette::kSoftText);
    // The exchange moves y on, which puts the lines at 36, 54 and 72. An empty line keeps its
    // place.
    for (int y = 36; const auto *line : {&row_.secondLine, &row_.sizeText, &row_.fourthLine})
        WriteLine(canvas, {title.x, std::exchange(y, y + 18)}, *line, GetWizardSubtitleFont(),
                  palette::kText);
    canvas.SetTextColours(kWarningColour);
    canvas.DrawWrappedText({10, warningTop, GetWidth() - 10, GetHeight()}, row_.sizeWarning,
                           GetUiParagraphAlignment());
}

// --- The partition

cPartPropsVisTab::cPartPropsVisTab()
{
    SetBackColour(palette::kBody);
    SetRedrawsOnResize(true);
}

void cPartPropsVisTab::Clear()
{
    texts_ = {};
    Invalidate();
}

void cPartPropsVisTab::SetSegment(const cPartsBarChild::sSegment &segment, const sPartRecord &record)
{
    // Empties every text first, since the start, the state and the range warning are set only in
    // some cases. It also asks for the redraw.
    Clear();
    // Encryption is asked about first, so an encrypted volume gets its own title whatever is known
    // of its file system.
    if (const std::u16string_view encryption = GetEncryption(record); !encryption.empty())
        texts_.title = FormatWideText(LangText(kEncryptedVolume), encryption);
    else if (!GetFsFamily(record))
        texts_.title = LangText(kUnknownVolume);
    else if (HasVolumeName(record))
        texts_.title = segment.label;
    else
        texts_.title = FormatWideText(LangText(kUnnamedVolume), segment.label);
    texts_.size = FormatWideText(LangText(kSize), segment.sizeText);
    if (record.GetFirstBlock() > kLargestPadding)
        texts_.start = FormatWideText(LangText(kStart), segment.startText);
    DescribeState(record);
    // Tested first, so that a partition that starts beyond the end gets this warning and not the
    // one for its end.
    if (record.GetFirstBlock() >= static_cast<uint64_t>(record.GetIO()->GetBlockCount()))
        texts_.rangeWarning = LangText(kStartsBeyond);
    else if (segment.isPastEnd)
        texts_.rangeWarning = LangText(kEndsBeyond);
}

void cPartPropsVisTab::DescribeState(const sPartRecord &record)
{
    if (!GetEncryption(record).empty()) { // the state would be that of BitLocker To Go's outer volume
        texts_.state = LangText(kNotOpened);
        texts_.isStateBad = true;
    } else if (const auto *known = record.Find<cFsDiagnosticsInfo>();
               known && known->state != eFsState::UsedBackup) {
        // Relies on the texts having the order of eFsState. UsedBackup does not get here, so the
        // panel says nothing of it.
        texts_.state = LangText(kFirstState + int(known->state));
        texts_.isStateBad = known->state != eFsState::Intact;
    }
    // Added behind a slash if there is a state already. It turns the line into a warning even
    // where the file system is intact.
    if (IsArrayComponent(record)) {
        if (!texts_.state.empty())
            texts_.state += u'/';
        texts_.state += LangText(kComponent);
        texts_.isStateBad = true;
    }
}

_guardchar<char16_t> cPartPropsVisTab::GetText() const
{
    return FormatWideText(u"%s\n%s\n%s\n%s\n%s", texts_.title, texts_.size, texts_.start, texts_.state,
                          texts_.rangeWarning);
}

void cPartPropsVisTab::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    const cFont *font = GetWizardSubtitleFont();
    WriteLine(canvas, {}, texts_.title, GetFont(7, 17, {.isBold = true}), palette::kSoftText);
    WriteLine(canvas, {0, 25}, texts_.size, font, palette::kText);
    WriteLine(canvas, {0, 43}, texts_.start, font, palette::kText);
    // The state moves up when there is no start line. If it is drawn, the range warning follows 22
    // lower, at 79 or 97; otherwise it takes the state's place.
    int y = texts_.start.empty() ? 57 : 75;
    if (!texts_.state.empty())
        WriteLine(canvas, {0, std::exchange(y, y + 22)}, texts_.state, font,
                  texts_.isStateBad ? kWarningColour : palette::kText);
    canvas.SetTextColours(kWarningColour);
    canvas.DrawWrappedText({0, y, GetWidth(), GetHeight()}, texts_.rangeWarning);
}

} // namespace tessaro
