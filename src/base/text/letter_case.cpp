/*
 * Changes and compares case by table lookup. Two tables are computed at compile time from the same
 * pair of letter lists, one for each direction; folding adds a letter's distance to it, and the
 * comparisons fold only characters that differ.
 */
#include "base/text/letter_case.h"

#include "base/text/tables/case_pairs.h"

#include <algorithm>

namespace tessaro {
namespace {

// Both lists run in parallel. Page 0 stays all zeros, so letters without a partner map to
// themselves; pages in use are numbered from 1.
consteval sCaseTable Table(std::u16string_view letters, std::u16string_view partners)
{
    sCaseTable table{};
    uint8_t pages = 0;
    for (size_t i = 0; i < letters.size(); ++i) {
        uint8_t &page = table.page[letters[i] >> 8];
        if (page == 0)
            page = ++pages;
        // Distances wrap modulo 65536: 'a' to 'A' is stored as 65504, and adding it to 97 gives
        // 65.
        table.distance[page][letters[i] & 0xFF] = static_cast<char16_t>(partners[i] - letters[i]);
    }
    return table;
}

template <class Char, class Fold>
std::strong_ordering Compare(std::basic_string_view<Char> a, std::basic_string_view<Char> b, Fold fold)
{
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        if (a[i] == b[i])
            continue;
        if (const auto order = fold(a[i]) <=> fold(b[i]); order != 0)
            return order;
    }
    // When one text begins the other, the shorter comes first.
    return a.size() <=> b.size();
}

} // namespace

constexpr sCaseTable kLowering = Table(tables::kUpperCaseLetters, tables::kLowerCaseLetters);
constexpr sCaseTable kUppering = Table(tables::kLowerCaseLetters, tables::kUpperCaseLetters);

_guardchar<char16_t> FoldWideText(std::u16string_view text)
{
    _guardchar<char16_t> folded(text);
    for (char16_t &character : folded)
        character = FoldCharLower(character);
    return folded;
}

_guardchar<char16_t> GetFoldedExtension(std::u16string_view name)
{
    const size_t stop = name.rfind(u'.');
    return stop == name.npos ? u"" : FoldWideText(name.substr(stop + 1));
}

std::strong_ordering CompareWideTextNoCase(std::u16string_view a, std::u16string_view b)
{
    return Compare(a, b, FoldCharLower);
}

std::strong_ordering CompareTextNoCase(std::string_view a, std::string_view b)
{
    return Compare(a, b, [](char character) {
        // Unsigned, so that bytes above 0x7F sort after ASCII.
        const auto byte = static_cast<uint8_t>(character);
        return byte >= 'A' && byte <= 'Z' ? byte + ('a' - 'A') : byte;
    });
}

} // namespace tessaro
