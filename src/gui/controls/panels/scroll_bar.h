// Shows how far something is scrolled, from 0 to a range, and lets people change it. Every change posts a
// cHScrollAction.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

inline constexpr int kScrolled = 6; // cHScrollAction

class cHScrollAction : public cChildAction {
public:
    explicit cHScrollAction(uint64_t to) : cChildAction(kScrolled), position(to) {}

    const uint64_t position;
};
using cVScrollAction = cHScrollAction;

class cScrollBar : public cChildElement {
public:
    // The position stays inside it.
    void SetRange(uint64_t range);
    uint64_t GetRange() const { return range_; }
    void SetPosition(uint64_t position, bool notify = true);
    uint64_t GetPosition() const { return position_; }

    // How far an arrow leads, and a click beside the thumb. 0 changes nothing.
    void SetLineStep(uint32_t step) { lineStep_ = step > 0 ? step : lineStep_; }
    uint32_t GetLineStep() const { return lineStep_; }
    void SetPageStep(uint32_t step) { pageStep_ = step > 0 ? step : pageStep_; }
    uint32_t GetPageStep() const { return pageStep_; }

    // For owners that have the focus themselves and want the bar to obey the keys.
    bool OnKeyDown(int key, platform::sModifiers held) override;

protected:
    enum class eDirection { Horizontal, Vertical };
    explicit cScrollBar(eDirection direction);

    // Not further than there is room.
    void MoveBack(uint64_t distance);
    void MoveForward(uint64_t distance);

private:
    enum class eZone { None, BackTrack, Thumb, ForwardTrack, BackArrow, ForwardArrow };
    // The bar consists of pieces, one behind the other.
    struct sPiece {
        eZone zone;
        int picture;
        int length;
    };

    void OnPaint(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    void OnMouseLeave() override { Change(hovered_, eZone::None); }

    void Step(eZone zone);
    void DragTo(int at);

    int Along(sPoint at) const { return isHorizontal_ ? at.x : at.y; }
    int GetLength() const { return isHorizontal_ ? GetWidth() : GetHeight(); }
    int GetLength(int picture) const;
    int GetTrackLength() const;
    int GetThumbLength() const;
    std::vector<sPiece> GetPieces() const;
    eZone ZoneAt(sPoint at) const;
    int GetLook(eZone zone) const;

    const bool isHorizontal_;

    uint64_t position_ = 0;
    uint64_t range_ = 100;
    uint32_t lineStep_ = 1;
    uint32_t pageStep_ = 10;

    eZone hovered_ = eZone::None;
    eZone pressed_ = eZone::None;
    // Where the thumb was taken.
    int dragOrigin_ = 0;
    uint64_t dragStart_ = 0;
};

class cHScroll : public cScrollBar {
public:
    cHScroll() : cScrollBar(eDirection::Horizontal) {}

    void LineLeft(uint32_t count = 1) { MoveBack(uint64_t{count} * GetLineStep()); }
    void LineRight(uint32_t count = 1) { MoveForward(uint64_t{count} * GetLineStep()); }
    void PageLeft() { MoveBack(GetPageStep()); }
    void PageRight() { MoveForward(GetPageStep()); }
};

class cVScroll : public cScrollBar {
public:
    cVScroll() : cScrollBar(eDirection::Vertical) {}

    void LineUp(uint32_t count = 1) { MoveBack(uint64_t{count} * GetLineStep()); }
    void LineDown(uint32_t count = 1) { MoveForward(uint64_t{count} * GetLineStep()); }
    void PageUp() { MoveBack(GetPageStep()); }
    void PageDown() { MoveForward(GetPageStep()); }
};

} // namespace tessaro
