#include "rawdetect/sector_text.h"

#include "base/text/text.h"
#include "base/zeros.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kStride = 16;

// Without a branch, so that the compiler looks at a whole stride at once.
constexpr bool IsControl(uint8_t byte) { return (byte < 32) & (byte != 9) & (byte != 10) & (byte != 13); }

size_t FindControl(cByteView bytes)
{
    size_t at = 0;
    for (; bytes.Has(at, kStride); at += kStride) {
        uint8_t controls = 0;
#pragma GCC unroll 1 // unrolled, the loop is no longer made into vector instructions
        for (size_t i = 0; i < kStride; ++i)
            controls |= IsControl(bytes.Data()[at + i]);
        if (controls != 0)
            break;
    }
    return static_cast<size_t>(std::find_if(bytes.begin() + at, bytes.end(), IsControl) - bytes.begin());
}

// 0 when something else than zeros follows the text.
size_t FindTextEnd(cByteView sector)
{
    const size_t length = FindControl(sector);
    return IsZeroFilled(sector.Sub(length)) ? length : 0;
}

} // namespace

size_t MeasureText(cByteView sector)
{
    const size_t length = FindTextEnd(sector);
    const std::string_view text = sector.Sub(0, length).Text();
    const auto isThere = [text](char blank) { return text.find(blank) != std::string_view::npos; };
    return std::ranges::any_of(std::string_view(" \n\r\t"), isThere) ? length : 0;
}

size_t MeasureNextText(cByteView sector)
{
    const bool isOneCharacter = sector.Sub(1) == sector.Sub(0, sector.Size() - 1);
    return isOneCharacter ? 0 : FindTextEnd(sector);
}

size_t MeasureLastText(cByteView sector)
{
    const size_t last = sector.Sub(0, FindControl(sector)).Text().find_last_of("\n>}");
    return last == std::string_view::npos ? 0 : last + 1;
}

size_t MeasureWideText(cByteView sector)
{
    bool hasBlank = false;
    size_t length = 0;
    for (; sector.U16(length) != 0; length += 2) {
        const char16_t unit = sector.U16(length);
        if (unit >= 0xFFFE || (unit == 0xFEFF && length > 0))
            return 0;
        hasBlank |= IsBlank(unit);
    }
    return hasBlank && length >= 4 && IsZeroFilled(sector.Sub(length)) ? length : 0;
}

} // namespace tessaro
