// Shows where the keys are in an element that has no other mark for that.

#pragma once

#include "gui/draw/canvas.h"
#include "gui/draw/theme.h"

namespace tessaro {

inline void DrawFocusOutline(cCanvas &canvas, const sRect &rect)
{
    if (std::optional<cCanvas> outline = canvas.CreateSubCanvas(rect)) {
        outline->ExcludeClipRect({1, 1, rect.Width() - 1, rect.Height() - 1});
        outline->Fill(sRect::At({}, rect.Size()), GetUiTheme().GetColour(kSelectedFrame));
    }
}

} // namespace tessaro
