// A picture in the upper left corner of an element. Parts of it may be clicked, and parts may have hints.
// Where such zones overlap, the one with the lowest number counts. Tab leads to a picture with active zones,
// the arrows from one to the next, and Enter or Space click it.
//
// Pictures with soft edges want a transparent element: an opaque one ignores alpha.

#pragma once

#include "gui/core/window_holder.h"

#include <map>

namespace tessaro {

class cPictureElement : public cChildElement {
public:
    // What it posts.
    static constexpr int kZoneClicked = 6;          // cActiveZoneAction
    static constexpr int kPictureDoubleClicked = 7; // cDoubleClickAction

    class cActiveZoneAction : public cChildAction {
    public:
        explicit cActiveZoneAction(int zone) : cChildAction(kZoneClicked), id(zone) {}

        const int id;
    };
    class cDoubleClickAction : public cChildAction {
    public:
        explicit cDoubleClickAction(sPoint where) : cChildAction(kPictureDoubleClicked), at(where) {}

        const sPoint at;
    };

    explicit cPictureElement(cPictureRef picture = nullptr) { SetPicture(std::move(picture)); }

    // False for a picture without pixels; the one before stays then.
    bool SetPicture(cPictureRef picture);
    // False for what is no picture; none is shown then. See cPicture for the layouts.
    bool SetPackedPicture(cByteView data) { return Replace(cPicture::LoadPacked(data)); }
    bool SetPixelsSized(std::span<const uint32_t> pixels, sSize size);
    const cPictureRef &GetPicture() const { return picture_; }

    // Add or replace a zone. Numbers are not negative.
    void SetActiveZone(int id, const sRect &rect);
    void SetHintZone(int id, const sRect &rect, std::u16string_view text,
                     eHintPlace place = eHintPlace::Below);

protected:
    void OnPaint(cCanvas &canvas) override;
    void PaintOwnBackground(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLost() override { SetKeyedZone(-1); }
    void OnMouseLeave() override { ShowZoneHint(-1); }
    void OnDoubleClick(sPoint at) override { PostAction(std::make_shared<cDoubleClickAction>(at)); }

private:
    struct sZone {
        sRect rect;
        _guardchar<char16_t> hint{};
        eHintPlace place = eHintPlace::Below;
    };
    using cZones = std::map<int, sZone>;

    // -1 for none.
    static int ZoneAt(const cZones &zones, sPoint at);
    bool Replace(cPicture picture);
    void ShowZoneHint(int id);
    void SetKeyedZone(int id);

    cPictureRef picture_;
    cZones activeZones_;
    cZones hintZones_;
    int keyedZone_ = -1; // the active one that the keys have led to
    int hintZone_ = -1;  // under the mouse
    std::unique_ptr<cWindowHolder> zoneHint_;
};

} // namespace tessaro
