// Texts. Everything that a person reads or that names a file is UTF-16 inside the program; bytes and 8-bit
// texts are char. Both are the standard strings under the program's own name, and functions take views of
// them.

#pragma once

#include <compare>
#include <string>
#include <string_view>

namespace tessaro {

template <class Char> using _guardchar = std::basic_string<Char>;

// Tab, line end or space.
constexpr bool IsBlank(char16_t character)
{
    return character == u' ' || character == u'\t' || character == u'\n' || character == u'\r';
}

// Fields of a fixed size hold their text up to the first zero.
std::string_view UpToZero(std::string_view text);
std::u16string_view UpToZero(std::u16string_view text);

// Without the blanks before it, and after it.
std::string_view TrimStart(std::string_view text);
std::u16string_view TrimStart(std::u16string_view text);
std::string_view TrimEnd(std::string_view text);
std::u16string_view TrimEnd(std::u16string_view text);

} // namespace tessaro
