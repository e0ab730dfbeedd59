// Texts that a disk holds, as the tool may print them: names, labels and targets of links.

#pragma once

#include "base/text/misleading.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace tessaro::engine {

// A name could else clear the terminal, or look like a row of its own.
inline std::string DiskText(std::u16string_view text)
{
    std::u16string shown(text);
    std::ranges::replace_if(shown, IsMisleading, u' ');
    return WideToHostText(shown);
}

// Without blanks, so that it is one word of a line.
inline std::string WordOf(std::u16string_view name)
{
    std::string word = DiskText(name);
    std::ranges::replace(word, ' ', '_');
    return word;
}

} // namespace tessaro::engine
