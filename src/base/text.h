// Texts. Everything that a person reads or that names a file is UTF-16 inside the program; bytes and 8-bit
// texts are char. Both are the standard strings under the program's own name, and functions take views of
// them.

#pragma once

#include <compare>
#include <string>
#include <string_view>

namespace tessaro {

template <class Char> using _guardchar = std::basic_string<Char>;

} // namespace tessaro
