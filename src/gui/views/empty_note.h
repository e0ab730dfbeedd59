// What a list without rows says in their place: "This folder is empty".

#pragma once

#include "gui/draw/canvas.h"
#include "gui/draw/theme.h"

namespace tessaro {

// In grey, at the top of the area where the rows would be.
inline void DrawEmptyNote(cCanvas &canvas, const sRect &area, std::u16string_view text)
{
    canvas.SetTextColours(GetUiTheme().GetColour(kDisabledText));
    canvas.DrawTextInBox({area.left + 5, area.top + 10, area.right - 5, area.top + 30}, text, eAlign::Centre);
}

} // namespace tessaro
