// 8-bit texts of other systems. An encoding is named by its Windows code page number.
//
// The program has its own tables: names that were once recovered under a character must come out the same on
// every machine, also where a code page leaves a byte undefined.

#pragma once

#include "base/text/text.h"

#include <cstdint>
#include <optional>
#include <span>

namespace tessaro {

constexpr int kUserCodePage = 0; // the one that Windows would use in the language of the person
constexpr int kUtf8CodePage = 65001;

// The text up to its first zero byte. An unknown code page gives no text, and bytes that cannot stand where
// they do give a question mark or, in the ISO 2022 and EUC encodings, end the text.
_guardchar<char16_t> MultiByteToWideText(std::string_view bytes, int codePage);

// The text up to its first zero character, with a question mark for each character that the code page lacks.
// Only UTF-8 and the single-byte code pages can be written; others give no text.
_guardchar<char> WideToMultiByteText(std::u16string_view text, int codePage);

// Whether each byte is one character: true for the user's code page and those with a table here.
bool IsSingleByteCodePage(int codePage);

// The characters of the 256 bytes; Latin-1 when the code page has no such table.
std::span<const char16_t, 256> SingleByteCodePageTable(int codePage);

// The code page of a name as mail and web pages declare it ("iso-8859-15", "Shift_JIS"); kUserCodePage for
// plain ASCII and some old names, nothing for an unknown one.
std::optional<int> CodePageFromCharsetName(std::string_view name);

// The encodings that a person can choose, in the order in which they are shown and numbered.
struct sCodePageName {
    int codePage;
    std::u16string_view name;
};
std::span<const sCodePageName> CodePageTable();

// For lists that number their items as the table does. -1 for a code page that it lacks; nothing for a number
// that is no item, which leaves a choice as it was.
int FindCodePageIndex(int codePage);
std::optional<int> CodePageAtIndex(int index);

} // namespace tessaro
