#include "gui/controls/buttons/circ_button.h"

#include "gui/draw/artwork.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

cPicture Scaled(const cPicture &picture, double scale)
{
    return picture.MakeForScreen(
        {int(std::lround(picture.GetWidth() * scale)), int(std::lround(picture.GetHeight() * scale))});
}

constexpr uint32_t RedOf(uint32_t pixel) { return pixel >> 16 & 0xFF; }
constexpr uint32_t AlphaOf(uint32_t pixel) { return pixel >> 24; }
constexpr uint32_t InkOf(uint32_t pixel) { return (255 - RedOf(pixel)) * AlphaOf(pixel) / 255; }

} // namespace

bool cWYCircButton::SetPicture(cPictureRef sign, uint32_t ink, uint32_t paper, double size,
                               bool isRelativeToDpi)
{
    if (!sign || sign->GetSize() != GetArtwork(eArt::Ring)->GetSize())
        return false;
    const double scale = std::min(isRelativeToDpi ? size * kUsualButtonScale : size, 1.0);
    if (sign == sign_ && ink == ink_ && paper == GetBackColour() && scale == scale_)
        return true;
    SetBackColour(paper);
    sign_ = std::move(sign);
    ink_ = ink;
    scale_ = scale;
    Tint();
    Invalidate();
    return true;
}

void cWYCircButton::Tint()
{
    const cPicture ring = Scaled(*GetArtwork(eArt::Ring), scale_);
    const cPicture sign = Scaled(*sign_, scale_);
    const cPicture focus = Scaled(*GetArtwork(eArt::FocusRing), scale_);
    for (auto &pictures : pictures_)
        pictures.fill(ring);

    const uint32_t ink = WithRedAndBlueSwapped(ink_);
    const uint32_t paper = WithRedAndBlueSwapped(GetBackColour());
    const auto tint = [&](size_t i, uint32_t mark, std::array<cPicture, kStates> &pictures) {
        const uint32_t disc = AlphaOf(ring.GetPixels()[i]);
        const uint32_t rim = 255 - RedOf(ring.GetPixels()[i]);
        const uint32_t line = std::max(rim, mark);
        const bool isInside = disc > 128;
        const auto inked = [&](uint32_t part) {
            return platform::Blended(paper, ink, part * disc / 255) | 0xFF000000;
        };
        const auto pixel = [&](eState state) -> uint32_t & { return pictures[size_t(state)].GetPixels()[i]; };
        pixel(eState::Normal) = inked(line);
        pixel(eState::Focused) = inked(line);
        pixel(eState::Hovered) = inked(isInside && line < 128 ? line + 40 : line);
        pixel(eState::Pressed) = inked(std::max(255 - mark, rim));
        pixel(eState::Disabled) =
            isInside ? platform::Blended(inked(line), 0xE0E0E0, 128) | 0xFF000000 : inked(line);
    };
    for (size_t i = 0; i < ring.GetPixels().size(); ++i) {
        const uint32_t mark = InkOf(sign.GetPixels()[i]);
        tint(i, mark, pictures_[false]);
        tint(i, std::max(mark, InkOf(focus.GetPixels()[i])), pictures_[true]);
    }
}

void cWYSimpleCircButton::OnPaint(cCanvas &canvas)
{
    cWYCircButton::OnPaint(canvas);
    canvas.DrawPicture({}, GetStatePicture());
}

} // namespace tessaro
