/*
 * Turns 8-bit text into UTF-16 and back by code page number, and finds code pages by language, by
 * declared name and by place in a list. Both directions cut the text at its first zero and replace
 * the user's code page by a real number before anything else. UTF-8 then goes to its own
 * functions, and a page with a table of 256 characters is looked up here; what remains is left to
 * the double-byte decoder when reading and gives no text when writing.
 */
#include "base/text/code_pages.h"

#include "base/text/double_byte_text.h"
#include "base/text/letter_case.h"
#include "base/text/tables/single_byte.h"
#include "base/text/utf8.h"
#include "platform/machine.h"

#include <algorithm>
#include <charconv>

namespace tessaro {
namespace {

// SingleByteCodePageTable falls back to this page, so its table must stay in kSingleByteTables: a
// null there has no further fallback.
constexpr int kLatin1CodePage = 28591;

int CodePageOfLanguage(std::string_view language)
{
    static constexpr struct {
        std::string_view language;
        int codePage;
    } kPages[] = {
        {"ar", 1256},  {"az", 1254},   {"be", 1251},   {"bg", 1251},   {"bs", 1250}, {"cs", 1250},
        {"el", 28597}, {"fa", 1256},   {"he", 1255},   {"hr", 1250},   {"hu", 1250}, {"ja", 932},
        {"kk", 1251},  {"ko", 949},    {"mk", 1251},   {"pl", 1250},   {"ro", 1250}, {"ru", 1251},
        {"sk", 1250},  {"sl", 1250},   {"sq", 1250},   {"sr", 1251},   {"tr", 1254}, {"uk", 1251},
        {"zh", 936},   {"zh_HK", 950}, {"zh_MO", 950}, {"zh_TW", 950},
    };
    const auto find = [&](std::string_view wanted) {
        return std::find_if(std::begin(kPages), std::end(kPages),
                            [&](const auto &page) { return page.language == wanted; });
    };
    auto found = find(language);
    // The country counts only where the table names it: "zh_TW" gives 950 at once, while "zh_CN"
    // is looked up again as "zh" and gives 936. "de_DE" is found neither way and gives 1252.
    if (found == std::end(kPages))
        found = find(language.substr(0, language.find('_')));
    return found == std::end(kPages) ? 1252 : found->codePage;
}

int Resolved(int codePage)
{
    // Asked for once, at the first call; a language changed later has no effect until the program
    // starts again.
    static const int userCodePage = CodePageOfLanguage(platform::Language());
    return codePage == kUserCodePage ? userCodePage : codePage;
}

// The characters of the 256 bytes, or null.
const char16_t *FindTable(int codePage)
{
    for (const tables::sSingleByteTable &table : tables::kSingleByteTables) {
        if (table.codePage == codePage)
            return table.characters;
    }
    return nullptr;
}

// The lowest byte that stands for the character; 0 for none.
uint8_t ByteOf(char16_t character, const char16_t *table)
{
    // 0 could also mean the character zero, but the caller has cut the text before the first of
    // these.
    const char16_t *const found = std::find(table, table + 256, character);
    return found == table + 256 ? uint8_t{0} : static_cast<uint8_t>(found - table);
}

} // namespace

_guardchar<char16_t> MultiByteToWideText(std::string_view bytes, int codePage)
{
    bytes = UpToZero(bytes);
    codePage = Resolved(codePage);
    if (codePage == kUtf8CodePage)
        return Utf8ToWideText(bytes);
    // The user's page may be a double-byte one, such as 932 for "ja", so the choice is made from
    // the resolved number.
    const char16_t *const table = FindTable(codePage);
    if (!table)
        return DoubleByteToWideText(bytes, codePage);

    // One character for each byte, so the size is known beforehand. The cast matters where char is
    // signed: 0xE0 would be -32 and lie before the table.
    _guardchar<char16_t> text(bytes.size(), u'\0');
    std::transform(bytes.begin(), bytes.end(), text.begin(),
                   [&](char byte) { return table[static_cast<uint8_t>(byte)]; });
    return text;
}

_guardchar<char> WideToMultiByteText(std::u16string_view text, int codePage)
{
    text = UpToZero(text);
    codePage = Resolved(codePage);
    if (codePage == kUtf8CodePage)
        return WideToUtf8Text(text);
    const char16_t *const table = FindTable(codePage);
    if (!table)
        return {};

    // One byte for each UTF-16 unit, found by a search through the 256 characters.
    _guardchar<char> bytes(text.size(), '\0');
    std::transform(text.begin(), text.end(), bytes.begin(), [&](char16_t character) {
        const uint8_t byte = ByteOf(character, table);
        return byte ? static_cast<char>(byte) : '?';
    });
    return bytes;
}

bool IsSingleByteCodePage(int codePage) { return codePage == kUserCodePage || FindTable(codePage); }

std::span<const char16_t, 256> SingleByteCodePageTable(int codePage)
{
    const char16_t *const table = FindTable(Resolved(codePage));
    return std::span<const char16_t, 256>(table ? table : FindTable(kLatin1CodePage), 256);
}

std::optional<int> CodePageFromCharsetName(std::string_view name)
{
    // Only the beginning counts: what follows a known name may be anything.
    static constexpr struct {
        std::string_view beginning;
        int codePage;
    } kNames[] = {
        {"big5", 950},
        {"euc-cn", 51936},
        {"euc-jp", 51932},
        {"euc-kr", 51949},
        {"gbk", 51936},
        {"gb2312", 51936},
        {"iso-2022-jp", 50221},
        {"koi8-r", 20866},
        {"koi8-u", 21866},
        {"ks_c_5601", 949},
        {"shift_jis", 932},
        {"us-ascii", kUserCodePage},
        {"utf-8", kUtf8CodePage},
        {"x-sjis", 932},
    };
    // These go on with a number.
    static constexpr struct {
        std::string_view beginning;
        int base;
    } kFamilies[] = {{"cp", 0}, {"iso-8859-", 28590}, {"windows-", 0}};

    // A name shorter than the beginning does not match, as substr gives just what there is.
    const auto beginsWith = [&](std::string_view beginning) {
        return CompareTextNoCase(name.substr(0, beginning.size()), beginning) == 0;
    };
    for (const auto &known : kNames) {
        if (beginsWith(known.beginning))
            return known.codePage;
    }
    for (const auto &family : kFamilies) {
        if (!beginsWith(family.beginning))
            continue;
        // Stays 0 when no digits follow or the number exceeds 65535, and parsing stops at the
        // first other character: "iso-8859-8-i" reads 8 and gives 28598, "cp" alone gives 0, the
        // user's code page.
        uint16_t number = 0;
        std::from_chars(name.data() + family.beginning.size(), name.data() + name.size(), number);
        const int codePage = family.base + number;
        return IsSingleByteCodePage(codePage) ? std::optional(codePage) : std::nullopt;
    }
    // Names beginning with "cp" have been answered above, so this gets the others with a "c".
    return beginsWith("c") ? std::optional(kUserCodePage) : std::nullopt;
}

std::span<const sCodePageName> CodePageTable()
{
    // The place of a row is its number in the lists, so a row put between others shifts all those
    // behind it.
    static constexpr sCodePageName kNames[] = {
        {65001, u"UTF-8 Unicode"},
        {1250, u"ANSI - Central European / CP-1250"},
        {1251, u"ANSI - Cyrillic / CP-1251"},
        {1252, u"ANSI - Latin I / CP-1252"},
        {1254, u"ANSI - Turkish / CP-1254"},
        {1255, u"ANSI - Hebrew / CP-1255"},
        {1256, u"ANSI - Arabic / CP-1256"},
        {850, u"OEM - Multilingual Latin I / cp850"},
        {858, u"OEM - Multilingual Latin I / cp858"},
        {852, u"OEM - Latin II / cp852"},
        {855, u"OEM - Cyrillic / cp855"},
        {866, u"OEM - Russian / cp866"},
        {437, u"OEM - United States"},
        {862, u"OEM - Hebrew / cp862"},
        {737, u"OEM - Greek / 437G"},
        {857, u"OEM - Turkish / cp857"},
        {20866, u"Russian - KOI8-R"},
        {21866, u"Ukrainian - KOI8-U"},
        {28591, u"ISO 8859-1 Latin I"},
        {28592, u"ISO 8859-2 Central Europe"},
        {28593, u"ISO 8859-3 Latin 3"},
        {28595, u"ISO 8859-5 Cyrillic"},
        {28596, u"ISO 8859-6 Arabic"},
        {28597, u"ISO 8859-7 Greek"},
        {28598, u"ISO 8859-8 Hebrew"},
        {28599, u"ISO 8859-9 Latin 5"},
        {28605, u"ISO 8859-15 Latin 9"},
        {10007, u"MAC - Cyrillic"},
        {10029, u"MAC - Latin II"},
        {37, u"IBM EBCDIC - U.S./Canada (037)"},
        {500, u"IBM EBCDIC - International (500)"},
        {870, u"Multilingual/ROECE (Latin-2) (870)"},
        {932, u"ANSI/OEM - Japanese, Shift-JIS"},
        {936, u"ANSI/OEM - Simplified Chinese (PRC, Singapore) "},
        {949, u"ANSI/OEM - Korean (Unified Hangeul Code) "},
        {950, u"ANSI/OEM - Traditional Chinese (Taiwan; Hong Kong SAR, PRC)  "},
        {50221, u"ISO 2022 - Japanese"},
        {50227, u"ISO 2022 - Chinese"},
        {51932, u"EUC - Japanese"},
        {51936, u"EUC - Chinese"},
        {51949, u"EUC - Korean"},
    };
    return kNames;
}

int FindCodePageIndex(int codePage)
{
    const auto table = CodePageTable();
    const auto found = std::ranges::find(table, codePage, &sCodePageName::codePage);
    return found == table.end() ? -1 : int(found - table.begin());
}

std::optional<int> CodePageAtIndex(int index)
{
    const auto table = CodePageTable();
    // The cast turns a negative index into a very large one, so a single comparison refuses both
    // ends; -1 from FindCodePageIndex gives nothing here.
    return size_t(index) < table.size() ? std::optional(table[size_t(index)].codePage) : std::nullopt;
}

} // namespace tessaro
