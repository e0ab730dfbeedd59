#include "app/steps/common/placeholder_panels.h"

#include "gui/draw/fonts.h"
#include "gui/look/wizard_look.h"

namespace tessaro {

cPlaceholderChild::cPlaceholderChild(eArt picture, std::string_view section, int gap)
    : picture_(picture), section_(section), gap_(gap)
{
    SetBackColour(palette::kBody);
    SetRedrawsOnResize(true);
}

void cPlaceholderChild::OnPaint(cCanvas &canvas)
{
    constexpr int kNarrowestText = 280; // the picture gives way to it
    PaintOwnBackground(canvas);
    const cPictureRef picture = GetArtwork(picture_);
    int right = GetWidth();
    int gap = 0;
    if (right - picture->GetWidth() - gap_ >= kNarrowestText) {
        right -= picture->GetWidth();
        gap = gap_;
        canvas.DrawPictureBlended({right, 0}, *picture);
    }
    canvas.SelectFont(GetWizardHeadingFont());
    canvas.SetTextColours(palette::kSelectionMark);
    canvas.DrawTextInBox({0, 15, right, 15 + GetWizardHeadingFont()->Height()}, LangText(0));
    canvas.SelectFont(GetWizardSmallFont());
    canvas.SetTextColours(0x70503A);
    _guardchar<char16_t> explanation(LangText(1));
    if (showsMore_)
        explanation += LangText(2);
    canvas.DrawWrappedText({10, 67, right - gap, GetHeight()}, explanation, GetUiParagraphAlignment());
}

} // namespace tessaro
