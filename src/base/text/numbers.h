// Numbers in texts that people typed or other programs wrote. Nothing means that there is no number.

#pragma once

#include "base/text/text.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

// Blanks, then hexadecimal digits after "0x" or decimal ones. What follows them is not looked at, and blanks
// alone are 0. A decimal number may have a sign: -1 is the greatest number.
std::optional<uint64_t> ParseUnsigned(std::string_view text);
std::optional<uint64_t> ParseWideUnsigned(std::u16string_view text);

// The same with a "-" before it, also before "0x".
std::optional<int64_t> ParseInt64(std::string_view text);
std::optional<int64_t> ParseWideInt64(std::u16string_view text);

// For fields in which a wrong number does harm: all of the text is one number without a sign, decimal or
// after "0x", below 2^63. Blanks may stand anywhere between its digits.
std::optional<int64_t> ParseWholeNumber(std::u16string_view text);

// -1 for a character that is no digit.
int HexDigitValue(char16_t character);
// The value of the first two characters.
std::optional<uint8_t> ParseHexByte(std::string_view text);
std::optional<uint8_t> ParseWideHexByte(std::u16string_view text);

// The digits of "00112233-4455-6677-8899-aabbccddeeff" in the order of the text.
std::optional<std::array<uint8_t, 16>> ParseGuidText(std::string_view text);

// The numbers of a text that looks like the pattern, in the manner of scanf: "%04d-%02d-%02d" finds three in
// "2015-03-12". Ends at the first place that differs. Patterns hold "%d", with a width or without.
std::vector<int> ScanText(std::string_view text, std::string_view pattern);
std::vector<int> ScanWideText(std::u16string_view text, std::u16string_view pattern);

} // namespace tessaro
