#pragma once

#include "base/text/text.h"

namespace tessaro {

// A letter and the mark after it become one character, as do the parts of a Hangul syllable: some systems
// store names taken apart, and people type and expect them whole. Control characters become dots.
_guardchar<char16_t> ComposeUnicodeText(std::u16string_view text);

// Two texts that read the same become the same, to be compared: keyboards and systems differ in which letters
// they write as one character, and in the order of their marks.
void UnifyUnicodeText(_guardchar<char16_t> &text);

} // namespace tessaro
