// Characters by which a text that comes from a disk can look like another one.

#pragma once

namespace tessaro {

// Shows nothing itself, but breaks the line, commands a terminal or turns the direction of what follows. By
// it a name on a disk can look like another: "x<U+202E>gpj.exe" shows as "xexe.jpg". The marks that Persian,
// Arabic and Hebrew names need are none of them.
constexpr bool IsMisleading(char16_t character)
{
    return character < u' ' || (character >= 0x7F && character < 0xA0) ||
           (character >= 0x2028 && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

} // namespace tessaro
