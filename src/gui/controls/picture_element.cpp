#include "gui/controls/picture_element.h"

#include "gui/core/hint_master.h"

namespace tessaro {

bool cPictureElement::SetPicture(cPictureRef picture)
{
    if (!picture || picture->IsEmpty())
        return false;
    Change(picture_, std::move(picture));
    return true;
}

bool cPictureElement::SetPixelsSized(std::span<const uint32_t> pixels, sSize size)
{
    return Replace(cPicture(size, std::vector(pixels.begin(), pixels.end())));
}

bool cPictureElement::Replace(cPicture picture)
{
    Change(picture_, nullptr);
    return SetPicture(std::make_shared<const cPicture>(std::move(picture)));
}

// As the background it shows behind transparent children too.
void cPictureElement::PaintOwnBackground(cCanvas &canvas)
{
    cChildElement::PaintOwnBackground(canvas);
    if (picture_ && IsTransparent())
        canvas.DrawPictureBlended({}, *picture_);
    else if (picture_)
        canvas.DrawPicture({}, *picture_);
}

// --- Zones

void cPictureElement::SetHintZone(int id, const sRect &rect, std::u16string_view text, eHintPlace place)
{
    hintZones_[id] = {rect, _guardchar<char16_t>(text), place};
    if (id == hintZone_)
        ShowZoneHint(-1);
}

int cPictureElement::ZoneAt(const cZones &zones, sPoint at)
{
    for (const auto &[id, zone] : zones) {
        if (zone.rect.Contains(at))
            return id;
    }
    return -1;
}

void cPictureElement::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                    platform::sModifiers /*held*/)
{
    const int zone = ZoneAt(activeZones_, at);
    if (button == platform::eMouseButton::Left && !isDown && zone >= 0)
        PostAction(std::make_shared<cActiveZoneAction>(zone));
}

void cPictureElement::OnMouseMove(sPoint at)
{
    SetCursorShape(ZoneAt(activeZones_, at) >= 0 ? platform::eCursor::Hand : platform::eCursor::Arrow);
    ShowZoneHint(ZoneAt(hintZones_, at));
}

void cPictureElement::ShowZoneHint(int id)
{
    if (std::exchange(hintZone_, id) == id)
        return;
    zoneHint_.reset();
    if (id < 0)
        return;
    const auto &[rect, text, place] = hintZones_.at(id);
    const sPoint corner = GetScreenPos();
    const sPoint at{corner.x + rect.left + 2,
                    corner.y + (place == eHintPlace::Above ? rect.top : rect.bottom + 1)};
    zoneHint_ = cHintMaster::ShowHint(*this, text, {.at = at, .place = place});
}

} // namespace tessaro
