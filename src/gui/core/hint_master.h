// The small window that explains an element while the mouse is over it.

#pragma once

#include "gui/core/window_holder.h"

namespace tessaro {

class cHintMaster : public cChildElement {
public:
    // Shows the hint of an element that is in a window. Null when it would be empty.
    static std::unique_ptr<cWindowHolder> Open(const cChildElement &element);

    explicit cHintMaster(std::u16string_view text);

    // 0 x 0 without a text.
    sSize GetPreferredSize() const;

private:
    void OnPaint(cCanvas &canvas) override;

    std::vector<_guardchar<char16_t>> lines_;
    sSize line_; // as wide as the longest and as high as the highest
};

} // namespace tessaro
