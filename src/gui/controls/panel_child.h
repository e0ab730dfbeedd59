// Holds other elements together on one colour. Alone it may say something in its middle.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cPanelChild : public cChildElement {
public:
    explicit cPanelChild(std::u16string_view text = {});

    // A frame one pixel wide; none for the colour of the panel.
    void SetFrameColour(std::optional<uint32_t> colour) { Change(frameColour_, colour); }

protected:
    void OnPaint(cCanvas &canvas) override;

private:
    std::optional<uint32_t> frameColour_;
};

} // namespace tessaro
