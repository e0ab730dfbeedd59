// Thin lines around a place.

#pragma once

#include "gui/draw/canvas.h"
#include "gui/draw/theme.h"

namespace tessaro {

// `corner` units are left out where they would meet.
inline void DrawOutline(cCanvas &canvas, const sRect &rect, uint32_t colour, int corner = 0)
{
    std::optional<cCanvas> outline = canvas.CreateSubCanvas(rect);
    if (!outline)
        return;
    for (const int y : {0, rect.Height() - 1})
        outline->DrawLine({corner, y}, {rect.Width() - corner, y}, colour);
    for (const int x : {0, rect.Width() - 1})
        outline->DrawLine({x, corner}, {x, rect.Height() - corner}, colour);
}

// Shows where the keys are in an element that has no other mark for that.
inline void DrawFocusOutline(cCanvas &canvas, const sRect &rect)
{
    DrawOutline(canvas, rect, GetUiTheme().GetColour(kSelectedFrame));
}

} // namespace tessaro
