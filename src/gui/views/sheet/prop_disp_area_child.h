// A framed explanation: a title in bold and a text below it, both wrapped to the width. It finds out how high
// they are when it paints them, and asks its owner for that much content height; what does not fit then
// scrolls.

#pragma once

#include "gui/controls/panels/reading_pane.h"

namespace tessaro {

class cPropDispAreaChild : public cReadingPane {
public:
    static constexpr int kResizeRequested = 6; // cPropDispResizeAction

    // To be answered with SetContentHeight.
    class cPropDispResizeAction : public cChildAction {
    public:
        explicit cPropDispResizeAction(int needed) : cChildAction(kResizeRequested), height(needed) {}

        const int height;
    };

    cPropDispAreaChild();

    // The body is its text.
    void SetTexts(std::u16string_view title, std::u16string_view body);
    void SetColours(uint32_t frame, uint32_t back, uint32_t text);
    // Null for the bold and the common font.
    void SetFonts(const cFont *title, const cFont *body);
    // Between the title and the body.
    void SetGap(int gap) { Change(gap_, gap); }

protected:
    void OnPaint(cCanvas &canvas) override;
    void DrawContent(cCanvas &canvas) override;

private:
    _guardchar<char16_t> title_;
    const cFont *titleFont_ = nullptr;
    const cFont *bodyFont_ = nullptr;
    uint32_t frame_;
    uint32_t textColour_;
    int gap_ = 0;
};

} // namespace tessaro
