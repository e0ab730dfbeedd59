// Holds other elements together on one colour. Alone it may say something in its middle.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cPanelChild : public cChildElement {
public:
    explicit cPanelChild(std::u16string_view text = {});

    // A thin frame; none for the colour of the panel.
    void SetBorderColour(std::optional<uint32_t> colour) { Change(borderColour_, colour); }
    void SetColours(uint32_t fill, std::optional<uint32_t> border);

    enum class eEdge { Near, Far, Centre };
    // Where the text stands: the offsets lead away from the edges, or from the middle to the right and down.
    void SetTextAlignment(eEdge across, eEdge down, sPoint offsets = {});

protected:
    void OnPaint(cCanvas &canvas) override;

private:
    std::optional<uint32_t> borderColour_;
    eEdge across_ = eEdge::Centre;
    eEdge down_ = eEdge::Centre;
    sPoint offsets_;
};

} // namespace tessaro
