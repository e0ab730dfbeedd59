// Texts that a disk holds, as the tool may print them: names, labels and targets of links.

#pragma once

#include <string>
#include <string_view>

namespace tessaro::engine {

// Each control character becomes a blank. A name could else clear the terminal, or look like a row of its
// own.
std::string DiskText(std::u16string_view text);
// Without blanks, so that it is one word of a line.
std::string WordOf(std::u16string_view name);

} // namespace tessaro::engine
