// Upper and lower case, one letter for one letter: what file systems mean by "ignoring case". A sharp s is no
// double s here, and a letter without a mutual partner is left alone.

#pragma once

#include "base/text/text.h"

#include <array>
#include <cstdint>

namespace tessaro {

// Where the letters of one case find their partners. Most pages of 256 characters have none and share page 0.
struct sCaseTable {
    std::array<uint8_t, 256> page;
    std::array<std::array<char16_t, 256>, 17> distance;

    char16_t PartnerOf(char16_t letter) const
    {
        return static_cast<char16_t>(letter + distance[page[letter >> 8]][letter & 0xFF]);
    }
};
extern const sCaseTable kLowering;
extern const sCaseTable kUppering;

inline char16_t FoldCharLower(char16_t character) { return kLowering.PartnerOf(character); }
inline char16_t FoldCharUpper(char16_t character) { return kUppering.PartnerOf(character); }

// The text in lower case; keys that ignore case are made of it.
_guardchar<char16_t> FoldWideText(std::u16string_view text);
// What follows the last full stop of a name, in lower case; empty without one.
_guardchar<char16_t> GetFoldedExtension(std::u16string_view name);

// The order of the texts in lower case.
std::strong_ordering CompareWideTextNoCase(std::u16string_view a, std::u16string_view b);
// The same for 8-bit texts, where only the letters of ASCII have two cases.
std::strong_ordering CompareTextNoCase(std::string_view a, std::string_view b);

} // namespace tessaro
