#include "gui/controls/number_text.h"

#include "base/text/format.h"
#include "base/text/numbers.h"

namespace tessaro {

_guardchar<char16_t> NumberText(int64_t value, bool isHex, char16_t separator)
{
    _guardchar<char16_t> text = FormatWideText(isHex ? u"0x%llX" : u"%lld", value);
    if (separator == 0)
        return text;
    const size_t firstDigit = isHex ? 2 : value < 0 ? 1 : 0;
    for (size_t at = text.size(); at > firstDigit + 3;) {
        at -= 3;
        text.insert(at, 1, separator);
    }
    return text;
}

int64_t NumberOfText(std::u16string_view text)
{
    return TrimStart(text).empty() ? -1 : int64_t(ParseWideUnsigned(text).value_or(UINT64_MAX));
}

} // namespace tessaro
