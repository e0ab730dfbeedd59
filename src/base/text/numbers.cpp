/*
 * Reads numbers out of narrow and wide text with one set of templates, which the public functions
 * only instantiate. The Take helpers work on a view passed by reference and remove what they have
 * read from its front, so a caller continues where they stopped. The lenient parsers ignore what
 * follows the number, while ParseWholeNumber demands that nothing is left over.
 */
#include "base/text/numbers.h"

#include <algorithm>
#include <charconv>

namespace tessaro {
namespace {

// Takes the digits off the beginning of the text.
template <class Char> std::optional<uint64_t> TakeDigits(std::basic_string_view<Char> &text, unsigned base)
{
    // Stays empty until a digit is read, which tells "no digits" from the number 0. Overflow also
    // returns nothing.
    std::optional<uint64_t> number;
    for (; !text.empty(); text.remove_prefix(1)) {
        const int digit = HexDigitValue(text.front());
        if (digit < 0 || digit >= static_cast<int>(base))
            break;
        uint64_t next = 0;
        if (__builtin_mul_overflow(number.value_or(0), base, &next) ||
            __builtin_add_overflow(next, static_cast<uint64_t>(digit), &next))
            return {};
        number = next;
    }
    return number;
}

template <class Char> bool TakeCharacter(std::basic_string_view<Char> &text, char character)
{
    const bool isThere = !text.empty() && text.front() == Char(character);
    if (isThere)
        text.remove_prefix(1);
    return isThere;
}

// Takes a decimal number with its sign.
template <class Char> std::optional<uint64_t> TakeDecimal(std::basic_string_view<Char> &text)
{
    const bool isNegative = TakeCharacter(text, '-');
    if (!isNegative)
        TakeCharacter(text, '+');
    const std::optional<uint64_t> number = TakeDigits(text, 10);
    // Wraps on purpose: "-1" becomes 2^64 - 1, which Scan turns back into -1 by a cast.
    return number && isNegative ? 0 - *number : number;
}

template <class Char> std::optional<uint64_t> Unsigned(std::basic_string_view<Char> text)
{
    text = TrimStart(text);
    // Only blank text counts as 0; "abc", or "0x" without digits, gives nothing.
    if (text.empty())
        return 0;
    if (text.size() >= 2 && text[0] == Char('0') && (text[1] | 0x20) == Char('x')) {
        text.remove_prefix(2);
        return TakeDigits(text, 16);
    }
    return TakeDecimal(text);
}

template <class Char> std::optional<int64_t> Signed(std::basic_string_view<Char> text)
{
    text = TrimStart(text);
    // The sign is taken here because Unsigned knows "0x" only at the very beginning; so "-0x10"
    // gives -16.
    const bool isNegative = TakeCharacter(text, '-');
    const std::optional<uint64_t> magnitude = Unsigned(text);
    // Keeps the negation below from overflowing, and rejects "--5", whose second sign makes
    // Unsigned return 2^64 - 5.
    if (!magnitude || *magnitude > INT64_MAX)
        return {};
    const auto number = static_cast<int64_t>(*magnitude);
    return isNegative ? -number : number;
}

// Returns the numbers found before the first mismatch, so the caller has to check how many there
// are.
template <class Char>
std::vector<int> Scan(std::basic_string_view<Char> text, std::basic_string_view<Char> pattern)
{
    std::vector<int> numbers;
    while (!pattern.empty()) {
        // A blank in the pattern stands for any run of blanks in the text, even none. The loop
        // advances only if TrimStart removes what IsBlank accepts.
        if (IsBlank(pattern.front())) {
            pattern = TrimStart(pattern);
            text = TrimStart(text);
            continue;
        }
        if (!TakeCharacter(pattern, '%')) {
            if (text.empty() || text.front() != pattern.front())
                break;
            text.remove_prefix(1);
            pattern.remove_prefix(1);
            continue;
        }
        const size_t width = TakeDigits(pattern, 10).value_or(text.npos);
        TakeCharacter(pattern, 'd');
        text = TrimStart(text);
        // The field limits how far a number may reach: "%4d%2d" on "20150312" reads 2015 from
        // "2015", then 3 from "03". A sign counts towards the width.
        auto field = text.substr(0, width);
        const size_t length = field.size();
        const std::optional<uint64_t> number = TakeDecimal(field);
        // Stops at numbers that do not fit an int, such as 3000000000.
        if (!number || static_cast<int64_t>(*number) != static_cast<int>(*number))
            break;
        numbers.push_back(static_cast<int>(*number));
        // The field has shrunk by the characters read, and the text moves on by just as many, not
        // by the full width.
        text.remove_prefix(length - field.size());
    }
    return numbers;
}

template <class Char> std::optional<uint8_t> HexByte(std::basic_string_view<Char> text)
{
    if (text.size() < 2)
        return {};
    const int high = HexDigitValue(text[0]);
    const int low = HexDigitValue(text[1]);
    return high < 0 || low < 0 ? std::nullopt : std::optional(static_cast<uint8_t>(high << 4 | low));
}

} // namespace

int HexDigitValue(char16_t character)
{
    if (character >= u'0' && character <= u'9')
        return character - u'0';
    // Setting bit 0x20 makes capitals small: 'F' (0x46) becomes 'f' (0x66), 5 after 'a', so 15.
    const int letter = (character | 0x20) - u'a';
    return letter >= 0 && letter < 6 ? letter + 10 : -1;
}

std::optional<uint64_t> ParseUnsigned(std::string_view text) { return Unsigned(text); }
std::optional<uint64_t> ParseWideUnsigned(std::u16string_view text) { return Unsigned(text); }

std::optional<int64_t> ParseInt64(std::string_view text) { return Signed(text); }
std::optional<int64_t> ParseWideInt64(std::u16string_view text) { return Signed(text); }

std::optional<int64_t> ParseWholeNumber(std::u16string_view text)
{
    std::string digits;
    for (const char16_t character : text) {
        // Checked before the cast to char, which would turn U+0131 into '1'. The '-' is refused
        // here because from_chars would accept it.
        if (character > 0x7F || character == u'-')
            return std::nullopt;
        if (!IsBlank(character))
            digits += char(character);
    }
    const bool isHex = digits.starts_with("0x") || digits.starts_with("0X");
    const char *end = digits.data() + digits.size();
    int64_t value = 0;
    // from_chars does not know the "0x", so it is stepped over. With no digits after it, or a
    // value of 2^63 or more, an error is reported.
    const auto [stop, error] = std::from_chars(digits.data() + (isHex ? 2 : 0), end, value, isHex ? 16 : 10);
    return error == std::errc{} && stop == end ? std::optional(value) : std::nullopt;
}

std::optional<uint8_t> ParseHexByte(std::string_view text) { return HexByte(text); }
std::optional<uint8_t> ParseWideHexByte(std::u16string_view text) { return HexByte(text); }

std::optional<std::array<uint8_t, 16>> ParseGuidText(std::string_view text)
{
    // Where the two digits of each byte begin; a step of 3 instead of 2 passes over a hyphen.
    static constexpr std::array<size_t, 16> kPlaces = {0,  2,  4,  6,  9,  11, 14, 16,
                                                       19, 21, 24, 26, 28, 30, 32, 34};
    if (text.size() < 36 || text[13] != '-' || text[18] != '-' || text[23] != '-')
        return {};
    std::array<uint8_t, 16> guid;
    for (size_t i = 0; i < guid.size(); ++i) {
        const std::optional<uint8_t> byte = ParseHexByte(text.substr(kPlaces[i]));
        if (!byte)
            return {};
        guid[i] = *byte;
    }
    return guid;
}

std::vector<int> ScanText(std::string_view text, std::string_view pattern) { return Scan(text, pattern); }
std::vector<int> ScanWideText(std::u16string_view text, std::u16string_view pattern)
{
    return Scan(text, pattern);
}

} // namespace tessaro
