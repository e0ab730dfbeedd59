#include "base/text/unicode_composition.h"

#include "base/text/tables/compositions.h"
#include "base/text/text_builder.h"

#include <algorithm>
#include <bitset>
#include <tuple>
#include <unordered_map>
#include <utility>

namespace tessaro {
namespace {

constexpr char16_t kFirstMark = 0x0300; // nothing below it is ever the second part

// The character made of two, or 0.
char16_t CompositeOf(char16_t first, char16_t second)
{
    if (second < kFirstMark)
        return 0;
    const auto parts = [](const tables::sComposition &each) { return std::tuple(each.first, each.second); };
    const auto *const found =
        std::ranges::lower_bound(tables::kCompositions, std::tuple(first, second), {}, parts);
    return found != std::end(tables::kCompositions) && parts(*found) == std::tuple(first, second)
               ? found->composite
               : u'\0';
}

// Unicode's combining class, or 0.
uint8_t PlaceOfMark(char16_t character)
{
    const auto *const found = std::ranges::lower_bound(tables::kMarks, character, {}, &tables::sMark::mark);
    return found != std::end(tables::kMarks) && found->mark == character ? found->place : uint8_t{0};
}

using cParts = std::unordered_map<char16_t, std::pair<char16_t, char16_t>>;

cParts ListParts()
{
    cParts parts;
    const auto add = [&](const tables::sComposition &each) {
        parts.emplace(each.composite, std::pair(each.first, each.second));
    };
    std::ranges::for_each(tables::kCompositions, add);
    std::ranges::for_each(tables::kExcludedCompositions, add);
    return parts;
}

void AddParts(char16_t character, const cParts &known, _guardchar<char16_t> &apart)
{
    if (const auto parts = known.find(character); parts != known.end()) {
        AddParts(parts->second.first, known, apart);
        AddParts(parts->second.second, known, apart);
    } else {
        apart.push_back(character);
    }
}

// All that a text in its composed form has none of, and marks that no letter has taken in.
std::bitset<0x10000> ListLooseParts()
{
    std::bitset<0x10000> loose;
    for (const tables::sComposition &each : tables::kCompositions)
        loose.set(each.second);
    for (const tables::sComposition &each : tables::kExcludedCompositions)
        loose.set(each.composite).set(each.second);
    for (char16_t jamo = 0x1100; jamo < 0x1200; ++jamo)
        loose.set(jamo);
    return loose;
}

// Which of a row of characters this one is, or -1.
int IndexIn(char16_t first, char16_t last, char16_t character)
{
    return character >= first && character <= last ? character - first : -1;
}

} // namespace

_guardchar<char16_t> ComposeUnicodeText(std::u16string_view text)
{
    const auto unitAt = [&](size_t at) { return at < text.size() ? text[at] : u'\0'; };
    cTextBuilder<char16_t> composed;
    for (size_t at = 0; at < text.size(); ++at) {
        char16_t character = text[at] < 0x20 ? u'.' : text[at];
        // A letter may have several marks.
        while (const char16_t composite = CompositeOf(character, unitAt(at + 1))) {
            character = composite;
            ++at;
        }
        const int consonant = IndexIn(0x1100, 0x1112, character);
        const int vowel = IndexIn(0x1161, 0x1175, unitAt(at + 1));
        if (consonant < 0 || vowel < 0) {
            composed.Add(character);
            continue;
        }
        const int ending = IndexIn(0x11A8, 0x11C2, unitAt(at + 2)) + 1; // 0 for none
        composed.Add(static_cast<char16_t>(0xAC00 + (consonant * 21 + vowel) * 28 + ending));
        at += ending ? 2 : 1;
    }
    return composed.Take();
}

void UnifyUnicodeText(_guardchar<char16_t> &text)
{
    static const std::bitset<0x10000> looseParts = ListLooseParts();
    static const cParts parts = ListParts();
    if (std::ranges::none_of(text, [&](char16_t character) { return looseParts[character]; }))
        return;

    _guardchar<char16_t> apart;
    for (const char16_t character : text)
        AddParts(character, parts, apart);
    for (auto at = apart.begin(); at != apart.end();) {
        const auto marks = std::find_if(at, apart.end(), PlaceOfMark);
        at = std::find_if_not(marks, apart.end(), PlaceOfMark);
        std::ranges::stable_sort(marks, at, {}, PlaceOfMark);
    }
    text = ComposeUnicodeText(apart);
}

} // namespace tessaro
