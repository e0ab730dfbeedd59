/*
 * Lays out and paints the notice: the picture at the right edge, and to the left of it the heading
 * and the wrapped advice, both from the language section given.
 */
#include "app/widgets/notice_panel.h"

#include "app/widgets/wizard_look.h"
#include "gui/draw/fonts.h"

#include <algorithm>

namespace tessaro {

// Only a view of the section's name is kept, so its characters must outlive the panel.
cNoticePanel::cNoticePanel(std::string_view section, eArt picture) : section_(section), picture_(picture)
{
    SetBackColour(palette::kBody);
    SetRedrawsOnResize(true);
}

void cNoticePanel::PlaceInBody(int bodyWidth, int top)
{
    // A body 800 wide gives a width of 400 at 45; one 1200 wide gives 650 at 120.
    const int width = std::clamp(bodyWidth - 550, 400, 700);
    SetPlace({(bodyWidth - 310 - width) / 2, top, width, -top - 10});
}

void cNoticePanel::OnPaint(cCanvas &canvas)
{
    PaintOwnBackground(canvas);
    const cPictureRef picture = GetArtwork(picture_);
    const int pictureLeft = GetWidth() - picture->GetWidth();
    canvas.DrawPictureBlended({pictureLeft, 0}, *picture);

    canvas.SelectFont(GetWizardHeadingFont());
    canvas.SetTextColours(palette::kSelectionMark);
    canvas.DrawTextInBox({10, 15, pictureLeft, 45}, LangText(0));
    canvas.SelectFont(GetWizardSubtitleFont());
    canvas.SetTextColours(0x70503A);
    canvas.DrawWrappedText({10, 67, pictureLeft - 55, GetHeight()}, LangText(1), GetUiParagraphAlignment());
}

} // namespace tessaro
