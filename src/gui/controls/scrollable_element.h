// An element with more in it than it has room for. Scroll bars appear when they are needed:
//
//   +------------+-+
//   |  a part of | |
//   |the content | |
//   +------------+-+
//   |            | |
//   +------------+-+

#pragma once

#include "gui/controls/scroll_bar.h"

namespace tessaro {

class cScrollableElement : public cChildElement {
public:
    cScrollableElement();

    void SetContentSize(sSize size);
    sSize GetContentSize() const { return content_; }
    // How far the mouse wheel leads, and the arrows of the bars.
    void SetLineSteps(int horizontal, int vertical);
    // One pixel wide, around all.
    void SetFrameColour(uint32_t colour);

    // The point of the content that is shown at the upper left.
    sPoint GetScrollPosition() const { return position_; }
    // As far as the content goes.
    void ScrollTo(sPoint position);
    // Only as far as needed to show a part of the content, or the upper left of it where there is no room for
    // all. Whether that moved anything.
    bool ScrollIntoView(const sRect &part);

protected:
    // On a canvas that begins where the content does. The background is there already.
    virtual void DrawContent(cCanvas & /*canvas*/) {}

    void OnPaint(cCanvas &canvas) override;
    void OnResized() override { UpdateBars(); }
    // The wheel never gets past it.
    bool OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    // Shows the element inside it that gets the focus.
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    sSize GetClientSize() const override;
    sPoint GetScrollOffset() const override { return {-position_.x, -position_.y}; }
    sRect GetClientRect() const override;

    sRect GetShownContent() const;
    cScrollBar &GetHorizontalBar() const { return horizontal_; }
    cScrollBar &GetVerticalBar() const { return vertical_; }

private:
    void UpdateBars();
    void ShowDescendant(const cChildElement &element);

    sSize content_;
    sPoint position_;
    sSize bars_; // what the bars take of the width and the height
    std::optional<uint32_t> frameColour_;
    cScrollBar &horizontal_;
    cScrollBar &vertical_;
    cChildElement &corner_; // where they meet
};

} // namespace tessaro
