#include "disk_text.h"

#include "base/text/utf8.h"

#include <algorithm>

namespace tessaro::engine {

std::string DiskText(std::u16string_view text)
{
    const auto isControl = [](char16_t unit) { return unit < 0x20 || (unit >= 0x7F && unit < 0xA0); };
    std::u16string shown(text);
    std::ranges::replace_if(shown, isControl, u' ');
    return WideToHostText(shown);
}

std::string WordOf(std::u16string_view name)
{
    std::string word = DiskText(name);
    std::ranges::replace(word, ' ', '_');
    return word;
}

} // namespace tessaro::engine
