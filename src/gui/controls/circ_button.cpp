#include "gui/controls/circ_button.h"

#include "gui/draw/artwork.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

constexpr double kFullDpi = 144;

cPicture Scaled(const cPicture &picture, double scale)
{
    return picture.ResampleTo(
        {int(std::lround(picture.GetWidth() * scale)), int(std::lround(picture.GetHeight() * scale))});
}

constexpr uint32_t RedOf(uint32_t pixel) { return pixel >> 16 & 0xFF; }
constexpr uint32_t AlphaOf(uint32_t pixel) { return pixel >> 24; }

} // namespace

bool cWYCircButton::SetPicture(cPictureRef sign, uint32_t ink, uint32_t paper, double size,
                               bool isRelativeToDpi)
{
    if (!sign || sign->GetSize() != GetArtwork(eArt::Ring)->GetSize())
        return false;
    if (sign == sign_ && ink == ink_ && paper == GetBackColour() && size == size_ &&
        isRelativeToDpi == isRelativeToDpi_)
        return true;
    SetBackColour(paper);
    sign_ = std::move(sign);
    ink_ = ink;
    size_ = size;
    isRelativeToDpi_ = isRelativeToDpi;
    Tint();
    Invalidate();
    return true;
}

void cWYCircButton::Tint()
{
    if (!sign_)
        return;
    const double scale = std::min(isRelativeToDpi_ ? size_ * GetScreenDpi() / kFullDpi : size_, 1.0);
    const cPicture ring = Scaled(*GetArtwork(eArt::Ring), scale);
    const cPicture sign = Scaled(*sign_, scale);
    pictures_.fill(ring);

    const uint32_t ink = WithRedAndBlueSwapped(ink_);
    const uint32_t paper = WithRedAndBlueSwapped(GetBackColour());
    for (size_t i = 0; i < ring.GetPixels().size(); ++i) {
        const uint32_t disc = AlphaOf(ring.GetPixels()[i]);
        const uint32_t rim = 255 - RedOf(ring.GetPixels()[i]);
        const uint32_t mark = (255 - RedOf(sign.GetPixels()[i])) * AlphaOf(sign.GetPixels()[i]) / 255;
        const auto set = [&, this](eState state, uint32_t cover) {
            pictures_[size_t(state)].GetPixels()[i] =
                platform::Blended(paper, ink, cover * disc / 255) | 0xFF000000;
        };
        const bool isInside = disc > 128;
        const uint32_t line = std::max(rim, mark);
        set(eState::Normal, line);
        set(eState::Hovered, isInside && line < 128 ? line + 40 : line);
        set(eState::Pressed, std::max(255 - mark, rim));
        set(eState::Disabled, line);
        if (uint32_t &pixel = pictures_[size_t(eState::Disabled)].GetPixels()[i]; isInside)
            pixel = (pixel >> 1 & 0x7F7F7F) + 0xFF707070;
    }
    pictures_[size_t(eState::Focused)] = pictures_[size_t(eState::Hovered)];
}

void cWYSimpleCircButton::OnPaint(cCanvas &canvas)
{
    cWYCircButton::OnPaint(canvas);
    canvas.DrawPicture({}, GetStatePicture());
}

} // namespace tessaro
