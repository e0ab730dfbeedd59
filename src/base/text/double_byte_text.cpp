// Three families share the character sets of their countries:
//
//   932, 936, 949, 950   a byte from 0x81 on leads a second one from 0x40 on
//   EUC                  both bytes of a character have their high bit set
//   ISO 2022             no byte has; escape sequences say which set the bytes are of
//
// Each decoder below reads one character and is called until it cannot. A character set is addressed by two
// numbers from 0x21 to 0x7E. Three of the sets are parts of a code page, but for a few characters.

#include "base/text/double_byte_text.h"

#include "base/byte_view.h"
#include "base/text/tables/double_byte.h"
#include "base/text/text_builder.h"

#include <span>

namespace tessaro {
namespace {

using tables::sDoubleByteTable;

// Also a sign between the functions here: a set answers with it for a code that it lacks, and
// ReadPair then ends the text, while the code pages pass it on as a character.
constexpr char16_t kUndefined = u'?';
constexpr char16_t kFirstHalfwidthKatakana = 0xFF61;

struct sCharacter {
    char16_t value = 0; // 0: the bytes only switch to another set
    size_t length = 0;  // 0: the text ends here
};

// Gives the reader what is left of the bytes, again and again. The reader must answer length 0
// once nothing is left, or the loop does not end. It is held by value, so one that remembers a set
// does so from character to character within this one text.
template <class Read> _guardchar<char16_t> Decode(cByteView bytes, Read read)
{
    cTextBuilder<char16_t> text;
    for (;;) {
        const sCharacter character = read(bytes);
        if (character.length == 0)
            return text.Take();
        if (character.value != 0)
            text.Add(character.value);
        bytes = bytes.Sub(character.length);
    }
}

char16_t CharacterIn(const sDoubleByteTable &table, int lead, int trail)
{
    // rowOfLead counts from 1, and 0 marks a byte that leads nothing, which becomes row -1 here.
    // The rows lie one behind the other: with 190 cells a row, row 2 and cell 5 would be entry
    // 385.
    const int row = table.rowOfLead[lead] - 1;
    const int cell = trail - table.firstTrail;
    return row >= 0 && cell >= 0 && cell < table.trailCount ? table.rows[row * table.trailCount + cell]
                                                            : kUndefined;
}

// --- the code pages ---

char16_t SingleByteOf(int codePage, uint8_t byte)
{
    if (byte < 0x80)
        return byte;
    if (codePage == 932 && byte >= 0xA1 && byte <= 0xDF)
        return static_cast<char16_t>(kFirstHalfwidthKatakana + (byte - 0xA1));
    if (codePage == 936 && byte == 0x80)
        return u'€';
    return kUndefined;
}

sCharacter ReadCodePage(cByteView bytes, const sDoubleByteTable &table, int codePage)
{
    if (bytes.IsEmpty())
        return {};
    const uint8_t lead = bytes.U8(0);
    if (table.rowOfLead[lead] == 0)
        return {SingleByteOf(codePage, lead), 1};
    // A lead byte at the very end has lost its second one and is dropped.
    if (!bytes.Has(1, 1))
        return {};
    // In code page 932, 0x83 before a '/' (0x2F, below 0x40) gives '?' with length 1, and the
    // slash is read next. A second byte in range that yields no character still takes both bytes
    // along.
    const uint8_t trail = bytes.U8(1);
    // What cannot be a second byte is a character of its own: a damaged name keeps its dots and slashes.
    return trail < table.firstTrail ? sCharacter{kUndefined, 1}
                                    : sCharacter{CharacterIn(table, lead, trail), 2};
}

// --- the character sets ---

// Where a set and the code page that grew out of it differ.
struct sDifference {
    uint16_t first;
    uint16_t last;
    char16_t character; // kUndefined: only the code page has these
};

constexpr sDifference kJisX0208Differences[] = {
    {0x2141, 0x2141, 0x301C},     {0x2142, 0x2142, 0x2016},     {0x215D, 0x215D, 0x2212},
    {0x2171, 0x2171, 0x00A2},     {0x2172, 0x2172, 0x00A3},     {0x224C, 0x224C, 0x00AC},
    {0x2D21, 0x2D7E, kUndefined}, {0x7521, 0x7E7E, kUndefined},
};
constexpr sDifference kGb2312Differences[] = {
    {0x2124, 0x2124, 0x30FB},     {0x212A, 0x212A, 0x2015},     {0x2221, 0x222A, kUndefined},
    {0x2660, 0x2675, kUndefined}, {0x283B, 0x2840, kUndefined},
};
constexpr sDifference kKsC5601Differences[] = {{0x2268, 0x2268, 0x327E}};

char16_t CharacterBut(std::span<const sDifference> differences, int first, int second, char16_t inCodePage)
{
    const int code = first << 8 | second;
    for (const sDifference &difference : differences) {
        if (code >= difference.first && code <= difference.last)
            return difference.character;
    }
    return inCodePage;
}

char16_t JisX0208(int first, int second)
{
    // Code page 932 puts two rows of 94 characters behind one lead byte.
    const int row = first - 0x21;
    // Rows count from 0 here, and an odd one takes the second half: 0x30 0x21 is row 15, cell 94,
    // which gives lead 0x88 and trail 0x9F.
    const int cell = second - 0x21 + (row % 2 == 0 ? 0 : 94);
    // Row 62 jumps from 0x9F to 0xE0, since the bytes between are halfwidth katakana or unused in
    // the code page.
    const int lead = row / 2 + (row < 62 ? 0x81 : 0xC1);
    // Trail bytes leave out 0x7F: cell 62 is 0x7E, cell 63 is 0x80.
    const int trail = cell + (cell < 63 ? 0x40 : 0x41);
    return CharacterBut(kJisX0208Differences, first, second, CharacterIn(tables::kCodePage932, lead, trail));
}

char16_t JisX0212(int first, int second) { return CharacterIn(tables::kJisX0212, first, second); }

char16_t Gb2312(int first, int second)
{
    // With the high bits set, the numbers are the bytes of the code page: 0x30 0x21 becomes 0xB0
    // 0xA1.
    return CharacterBut(kGb2312Differences, first, second,
                        CharacterIn(tables::kCodePage936, first | 0x80, second | 0x80));
}

char16_t KsC5601(int first, int second)
{
    return CharacterBut(kKsC5601Differences, first, second,
                        CharacterIn(tables::kCodePage949, first | 0x80, second | 0x80));
}

char16_t Cns11643Plane1(int first, int second) { return CharacterIn(tables::kCns11643Plane1, first, second); }
char16_t Cns11643Plane2(int first, int second) { return CharacterIn(tables::kCns11643Plane2, first, second); }

using tCharacterSet = char16_t (*)(int first, int second);

// The character that the two bytes at a place stand for; `highBit` is what EUC adds to each.
sCharacter ReadPair(cByteView bytes, size_t at, tCharacterSet set, int highBit)
{
    const int first = bytes.U8(at) - highBit;
    const int second = bytes.U8(at + 1) - highBit;
    const auto isCode = [](int number) { return number >= 0x21 && number <= 0x7E; };
    // Tested before the set is asked, since the numbers address tables: an ASCII byte less 0x80
    // would be negative.
    const char16_t character = isCode(first) && isCode(second) ? set(first, second) : kUndefined;
    // The length counts what stands before the pair too: 3 for a pair behind 0x8F, 4 behind an
    // escape of two bytes.
    return character == kUndefined ? sCharacter{} : sCharacter{character, at + 2};
}

// --- EUC ---

constexpr int kEucHighBit = 0x80;

// The last ten rows of the Japanese sets are left to their users.
sCharacter ReadJapanesePair(cByteView bytes, size_t at, tCharacterSet set, int firstOwn)
{
    const uint8_t lead = bytes.U8(at);
    const uint8_t trail = bytes.U8(at + 1);
    if (lead < 0xF5)
        return ReadPair(bytes, at, set, kEucHighBit);
    if (lead > 0xFE || trail < 0xA1 || trail > 0xFE)
        return {};
    // Leads 0xF5 to 0xFE with 94 characters each go to the private use area, 940 in all: those of
    // the first set from U+E000 on, those of the second from U+E3AC, right behind. 0xF6 0xA1 gives
    // U+E05E in the first.
    return {static_cast<char16_t>(firstOwn + (lead - 0xF5) * 94 + (trail - 0xA1)), at + 2};
}

sCharacter ReadEuc(cByteView bytes, int codePage)
{
    if (bytes.IsEmpty())
        return {};
    const uint8_t lead = bytes.U8(0);
    if (lead < 0x80)
        return {lead, 1};
    if (codePage == 51936)
        return ReadPair(bytes, 0, Gb2312, kEucHighBit);
    if (codePage == 51949)
        return ReadPair(bytes, 0, KsC5601, kEucHighBit);
    // 0x8E announces a single byte of katakana, and 0x8F, below, a pair of the second set, which
    // makes three bytes in all.
    if (lead == 0x8E) {
        const uint8_t kana = bytes.U8(1);
        if (kana < 0xA1 || kana > 0xDF)
            return {};
        return {static_cast<char16_t>(kFirstHalfwidthKatakana + (kana - 0xA1)), 2};
    }
    return lead == 0x8F ? ReadJapanesePair(bytes, 1, JisX0212, 0xE3AC)
                        : ReadJapanesePair(bytes, 0, JisX0208, 0xE000);
}

// --- ISO 2022 ---

sCharacter ReadAscii(cByteView bytes)
{
    const uint8_t byte = bytes.U8(0);
    return bytes.IsEmpty() || byte >= 0x80 ? sCharacter{} : sCharacter{byte, 1};
}

// Remembers the set that the last escape sequence chose and reads the bytes after it in that set,
// starting with ASCII. Escapes are looked for first whatever the set is, as ReadAscii would
// otherwise take 0x1B for a character.
class cIso2022JpReader {
public:
    sCharacter operator()(cByteView bytes)
    {
        if (bytes.U8(0) == 0x1B)
            return ReadEscape(bytes);
        switch (set_) {
        case eSet::Ascii:
            return ReadAscii(bytes);
        case eSet::Roman:
            return ReadRoman(bytes);
        case eSet::Katakana:
            return ReadKatakana(bytes);
        case eSet::JisX0208:
            return ReadPair(bytes, 0, JisX0208, 0);
        case eSet::JisX0212:
            return ReadPair(bytes, 0, JisX0212, 0);
        }
        return {};
    }

private:
    enum class eSet { Ascii, Roman, Katakana, JisX0208, JisX0212 };

    sCharacter ReadEscape(cByteView bytes)
    {
        static constexpr struct {
            std::string_view sequence;
            eSet set;
        } kEscapes[] = {
            {"\x1B(B", eSet::Ascii},    {"\x1B(J", eSet::Roman},    {"\x1B(I", eSet::Katakana},
            {"\x1B$@", eSet::JisX0208}, {"\x1B$B", eSet::JisX0208}, {"\x1B$(D", eSet::JisX0212},
        };
        for (const auto &escape : kEscapes) {
            if (bytes.StartsWith(escape.sequence)) {
                set_ = escape.set;
                // Value 0 with a length makes Decode pass over the sequence without adding a
                // character. A sequence that is not in the list ends the text, since nothing tells
                // how to read what follows.
                return {0, escape.sequence.size()};
            }
        }
        return {};
    }

    static sCharacter ReadRoman(cByteView bytes)
    {
        sCharacter character = ReadAscii(bytes);
        if (character.value == u'\\')
            character.value = u'¥';
        else if (character.value == u'~')
            character.value = u'‾';
        return character;
    }

    static sCharacter ReadKatakana(cByteView bytes)
    {
        const uint8_t byte = bytes.U8(0);
        if (byte < 0x21 || byte > 0x5F)
            return {};
        return {static_cast<char16_t>(kFirstHalfwidthKatakana + (byte - 0x21)), 1};
    }

    eSet set_ = eSet::Ascii;
};

// Keeps apart which set is chosen and whether it is in use: an escape sequence names the set, 0x0E
// switches from ASCII to it and 0x0F back. A set can thus be exchanged while the text stays
// shifted.
class cIso2022CnReader {
public:
    sCharacter operator()(cByteView bytes)
    {
        if (bytes.StartsWith("\x1B$)A")) {
            shifted_ = Gb2312;
            return {0, 4};
        }
        if (bytes.StartsWith("\x1B$)G")) {
            shifted_ = Cns11643Plane1;
            return {0, 4};
        }
        if (bytes.StartsWith("\x1B$*H")) {
            hasSingleShifts_ = true;
            return {0, 4};
        }
        // Holds for this one character, 4 bytes long with its escape, and leaves the shift as it
        // was.
        if (bytes.StartsWith("\x1BN") && hasSingleShifts_)
            return ReadPair(bytes, 2, Cns11643Plane2, 0);
        // Without a chosen set the byte falls through to the test below and ends the text; so
        // shifted_ is not null whenever isShifted_ is true.
        if (bytes.StartsWith("\x0E") && shifted_) {
            isShifted_ = true;
            return {0, 1};
        }
        if (bytes.StartsWith("\x0F")) {
            isShifted_ = false;
            return {0, 1};
        }
        if (bytes.StartsWith("\x1B") || bytes.StartsWith("\x0E"))
            return {};
        return isShifted_ ? ReadPair(bytes, 0, shifted_, 0) : ReadAscii(bytes);
    }

private:
    tCharacterSet shifted_ = nullptr;
    bool isShifted_ = false;
    bool hasSingleShifts_ = false;
};

} // namespace

_guardchar<char16_t> DoubleByteToWideText(std::string_view bytes, int codePage)
{
    const auto decodePage = [&](const sDoubleByteTable &table) {
        return Decode(bytes, [&](cByteView rest) { return ReadCodePage(rest, table, codePage); });
    };
    switch (codePage) {
    case 932:
        return decodePage(tables::kCodePage932);
    case 936:
        return decodePage(tables::kCodePage936);
    case 949:
        return decodePage(tables::kCodePage949);
    case 950:
        return decodePage(tables::kCodePage950);
    case 50221:
        return Decode(bytes, cIso2022JpReader());
    case 50227:
        return Decode(bytes, cIso2022CnReader());
    case 51932:
    case 51936:
    case 51949:
        return Decode(bytes, [&](cByteView rest) { return ReadEuc(rest, codePage); });
    default:
        return {};
    }
}

} // namespace tessaro
