// An element with more in it than it has room for. Scroll bars appear when they are needed:
//
//   +------------+-+
//   |  a part of | |
//   |the content | |
//   +------------+-+
//   |            | |
//   +------------+-+

#pragma once

#include "gui/controls/panels/scroll_bar.h"

namespace tessaro {

// The directions in which nothing is to be scrolled.
struct sScrollLocks {
    bool horizontal = false;
    bool vertical = false;
};

class cScrollableElement : public cChildElement {
public:
    cScrollableElement();

    // The content begins at the corner of the element. A frame covers its first and its last unit.
    void SetContentWidth(int width);
    void SetContentHeight(int height);
    int GetContentWidth() const { return content_.width; }
    int GetContentHeight() const { return content_.height; }
    // How far the mouse wheel leads, and the arrows of the bars.
    void SetLineSteps(int horizontal, int vertical);
    // How far a click beside the thumb leads; 0 for as much as shows.
    void SetPageSteps(int horizontal, int vertical);
    // One unit wide, around all.
    void SetFrameColour(uint32_t colour);
    int GetVScrollWidth() const { return bars_.width; } // 0 while there is no such bar

    // The point of the content that stands at the element's corner.
    int GetScrollX() const { return position_.x; }
    int GetScrollY() const { return position_.y; }
    // As far as the content goes.
    void ScrollTo(sPoint position);
    // Only as far as needed to show a part of the content, or the upper left of it where there is no room for
    // all. Whether that moved anything.
    bool ScrollRectIntoView(const sRect &part, sScrollLocks locks = {});
    // The same for an element anywhere inside this one.
    void EnsureChildVisible(const cChildElement &element, sScrollLocks locks = {});

    void FocusAtPoint(sPoint at, platform::sModifiers held) override;

protected:
    // On a canvas that begins where the content does. The background is there already.
    virtual void DrawContent(cCanvas & /*canvas*/) {}
    // Another part of the content shows now.
    virtual void OnScrolled() {}

    void OnPaint(cCanvas &canvas) override;
    void OnResized() override { UpdateScrollBars(); }
    // The wheel never gets past it.
    bool OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    // What nothing inside it knows scrolls it.
    bool OnKeyDown(int key, platform::sModifiers held) override;
    // Shows the element inside it that gets the focus.
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    sSize GetClientSize() const override;
    sPoint GetScrollOffset() const override { return {-position_.x, -position_.y}; }
    sRect GetClientRect() const override;

    sRect GetShownContent() const;
    cHScroll &GetHorizontalBar() const { return horizontal_; }
    cVScroll &GetVerticalBar() const { return vertical_; }
    void UpdateScrollBars();

private:
    void FollowBars();

    sSize content_;
    sPoint position_;
    sSize pageSteps_;
    sSize bars_; // what the bars take of the width and the height
    std::optional<uint32_t> frameColour_;
    cHScroll &horizontal_;
    cVScroll &vertical_;
    cChildElement &corner_; // where they meet
};

} // namespace tessaro
