// The fonts of the interface. Each is made once and stays until the program ends. Any thread may ask for
// them.

#pragma once

#include "base/text/text.h"
#include "gui/draw/scale.h"

#include <memory>
#include <utility>
#include <vector>

namespace tessaro {

// Its letters are made for the pixels of the screen, and measured in units: a text may be a part of a unit
// narrower than its measure, but never wider.
class cFont {
public:
    cFont(std::shared_ptr<const platform::cFont> letters, int height, const cScale &scale)
        : letters_(std::move(letters)), height_(height), scale_(scale)
    {
    }

    int Height() const { return height_; }
    // 0 x 0 for an empty text. Control characters take no room.
    sSize Measure(std::u16string_view text) const;
    // See platform::cFont.
    std::vector<int> GetCharExtents(std::u16string_view text) const;

    // In pixels.
    const platform::cFont &GetLetters() const { return *letters_; }

private:
    std::shared_ptr<const platform::cFont> letters_;
    int height_;
    cScale scale_;
};

// The face for all that has no reason for another one: "Tahoma" until the language wants its own.
_guardchar<char16_t> GetUiFontFace();
// From one line of a paragraph to the next, in heights of a line.
double GetUiLineSpacing();
// For long paragraphs: justified, but not in languages without blanks between their words.
eAlign GetUiParagraphAlignment();

// Sets the three above for the language of the interface.
void ChooseUiFontForLanguage();

// Null when the machine has no font for the face, which only happens to the Chinese, Japanese and Korean
// ones.
const cFont *GetCachedFont(const sFontRequest &request);

struct sFontStyle {
    bool isBold = false;
    bool isItalic = false;
    bool isUnderlined = false;
};
// In the face of the interface. A letter is about `width` wide.
const cFont *GetFont(int width, int height, sFontStyle style = {});

// For labels and all that has no reason for another one; for headings; and for links.
inline const cFont *CreateNormalFont() { return GetFont(5, 13); }
inline const cFont *CreateBoldFont() { return GetFont(6, 13, {.isBold = true}); }
inline const cFont *CreateLinkFont() { return GetFont(5, 13, {.isUnderlined = true}); }

} // namespace tessaro
