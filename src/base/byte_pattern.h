// What is searched for in raw bytes: a row of items, each the set of the values that one byte may have. Texts
// in either case, unknown digits and masks all come down to that, so there is one way to match.
//
// The syntax that people write:
//
//   4D 5A   4d5a   a     bytes; a digit alone is a byte too
//   4?   ??              any digit
//   *16*                 so many bytes of any value, 1 to 16383
//   !00!                 any byte but that
//   {0D,2?,!2F!}         any of these, without that
//   [20 01/F0 01]        bytes that give these values under those masks
//   'a'   "a"   `a`      a text in 8 bits, in UTF-16, in UTF-8; a backslash takes its quote into it
//   +   -                the case of the texts that follow matters, as at first, or does not

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"

#include <array>
#include <bitset>
#include <optional>
#include <vector>

namespace tessaro {

// "4D 5a", "4d5a". Nothing for any other character, and for a text without digits.
std::optional<std::vector<uint8_t>> ParseHexString(std::u16string_view text);

class cBytePattern {
public:
    using cItem = std::bitset<256>;

    static constexpr size_t kMostItems = 0x100000;
    // Of ParseText; the encodings that follow it are those of CodePageTable.
    static constexpr int kUtf16 = 0;

    // False leaves it empty: for a wrong text, and for one that gives no items or too many.
    bool Parse(std::u16string_view text);
    bool ParseHex(std::u16string_view text);
    // Also false when the encoding lacks one of the characters.
    bool ParseText(std::u16string_view text, int encoding, bool isCaseSensitive);

    bool IsEmpty() const { return items_.empty(); }
    size_t GetLength() const { return items_.size(); }
    // Throws cException for one that is not there.
    const cItem &ItemAt(size_t index) const;

    // Whether the bytes begin with it. An empty pattern matches nothing.
    bool Matches(cByteView bytes) const;
    // Where it lies whole in the bytes for the first time, and for the last.
    std::optional<size_t> FindFirst(cByteView bytes) const;
    std::optional<size_t> FindLast(cByteView bytes) const;

private:
    // An item that candidates are looked for by: one that few bytes of a disk satisfy.
    struct sAnchor {
        size_t index = 0;
        uint8_t mask = 0; // the bits in which all its values agree
        uint8_t bits = 0;
    };
    class cSieve;

    sAnchor MakeAnchor(size_t index) const;
    bool MatchesAt(const uint8_t *first) const;
    bool Take(std::optional<std::vector<cItem>> items);

    std::vector<cItem> items_;
    std::array<sAnchor, 2> anchors_; // the same one twice for a single item
};

} // namespace tessaro
