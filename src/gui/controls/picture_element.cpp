#include "gui/controls/picture_element.h"

#include "gui/controls/focus_outline.h"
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

void cPictureElement::OnPaint(cCanvas &canvas)
{
    cChildElement::OnPaint(canvas);
    if (keyedZone_ >= 0)
        DrawFocusOutline(canvas, activeZones_.at(keyedZone_).rect);
}

// --- Zones

void cPictureElement::SetActiveZone(int id, const sRect &rect)
{
    activeZones_[id] = {rect};
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetConsumesEnterKey(true);
    Invalidate();
}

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

void cPictureElement::OnFocusChanged(eFocusReason reason, platform::sModifiers /*held*/)
{
    if (reason != eFocusReason::Mouse && !activeZones_.empty())
        SetKeyedZone(activeZones_.begin()->first);
}

bool cPictureElement::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (key == platform::kKeyRight || key == platform::kKeyDown) {
        if (const auto next = activeZones_.upper_bound(keyedZone_); next != activeZones_.end())
            SetKeyedZone(next->first);
    } else if (key == platform::kKeyLeft || key == platform::kKeyUp) {
        if (const auto keyed = activeZones_.lower_bound(keyedZone_); keyed != activeZones_.begin())
            SetKeyedZone(std::prev(keyed)->first);
    } else if ((key == platform::kKeyEnter || key == platform::kKeySpace) && keyedZone_ >= 0) {
        PostAction(std::make_shared<cActiveZoneAction>(keyedZone_));
    } else {
        return false;
    }
    return true;
}

// It shows the hint that the mouse would find in its middle.
void cPictureElement::SetKeyedZone(int id)
{
    Change(keyedZone_, id);
    const sRect rect = id < 0 ? sRect{} : activeZones_.at(id).rect;
    const sPoint middle{rect.left + rect.Width() / 2, rect.top + rect.Height() / 2};
    ShowZoneHint(id < 0 ? -1 : ZoneAt(hintZones_, middle));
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
