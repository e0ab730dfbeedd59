// The small window that explains an element while the mouse is over it.

#pragma once

#include "gui/core/window_holder.h"

namespace tessaro {

struct sHintStyle {
    // On the screen: its upper left corner, or with Above where it ends. Without one it stands at the
    // element.
    std::optional<sPoint> at{};
    // Those of the theme.
    std::optional<uint32_t> back{};
    std::optional<uint32_t> text{};
    std::optional<uint32_t> frame{};
    eHintPlace place = eHintPlace::Below;
};

class cHintMaster : public cChildElement {
public:
    // Shown for as long as the answer is kept. Null for an empty text, or an element that is in no window.
    static std::unique_ptr<cWindowHolder> ShowHint(const cChildElement &element, std::u16string_view text,
                                                   const sHintStyle &style = {});

    cHintMaster(std::u16string_view text, const sHintStyle &style);

    // 0 x 0 without a text.
    sSize GetPreferredSize() const;

private:
    void OnPaint(cCanvas &canvas) override;

    const uint32_t textColour_;
    const uint32_t frameColour_;
    std::vector<_guardchar<char16_t>> lines_;
    sSize line_; // as wide as the longest and as high as the highest
};

} // namespace tessaro
