// The fonts of the interface. Each is made once and stays until the program ends. Any thread may ask for
// them.

#pragma once

#include "base/text/text.h"
#include "gui/draw/pixels.h"

namespace tessaro {

// The face for all that has no reason for another one: "Tahoma" until the language wants its own.
_guardchar<char16_t> GetUiFontFace();
// From one line of a paragraph to the next, in heights of a line.
double GetUiLineSpacing();

// Sets the two above for the language of the interface. Answers how to align long paragraphs in it.
eAlign ChooseUiFontForLanguage();

// Null when the machine has no font for the face, which only happens to the Chinese, Japanese and Korean
// ones.
const cFont *GetCachedFont(const sFontRequest &request);

struct sFontStyle {
    bool isBold = false;
    bool isItalic = false;
    bool isUnderlined = false;
};
// In the face of the interface. A letter is about `width` wide.
const cFont *GetUiFont(int width, int height, sFontStyle style = {});

// For labels and all that has no reason for another one; for headings; and for links.
inline const cFont *GetNormalFont() { return GetUiFont(5, 13); }
inline const cFont *GetBoldFont() { return GetUiFont(6, 13, {.isBold = true}); }
inline const cFont *GetLinkFont() { return GetUiFont(5, 13, {.isUnderlined = true}); }

} // namespace tessaro
