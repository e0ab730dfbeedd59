#include "viewers/templates/value_types.h"

#include "base/byte_pattern.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "base/text/letter_case.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kShownCodePage = 1250;

enum class eShown {
    Nothing,
    Hex,
    Signed,
    Char,
    WideChar,
    UnixTime,
    LongUnixTime,
    WindowsTime,
    DosDate,    // 7 bits years since 1980, 4 month, 5 day
    DosTime,    // 5 bits hour, 6 minute, 5 pairs of seconds
    Chs,        // head; the two upper bits of the cylinder and 6 of the sector; the rest of the cylinder
    PackedTime, // a bit unused, 5 bits years since 2000, 4 month, 5 day, 5 hour, 6 minute, 6 second
};
enum class eOrder { Little, Big };

struct sType {
    std::string_view keyword;
    std::u16string_view name;
    size_t width = 0;
    eShown shown = eShown::Nothing;
    eOrder order = eOrder::Little;
};

// In the order of eStructType.
constexpr sType kTypes[] = {
    {"", u"-"},
    {"", u"[array]"},
    {"", u"[structure]"},
    {"byte", u"Byte", 1, eShown::Hex},
    {"word", u"Word", 2, eShown::Hex},
    {"dword", u"DWord", 4, eShown::Hex},
    {"qword", u"QWord", 8, eShown::Hex},
    {"sword", u"Signed int16", 2, eShown::Signed},
    {"dsword", u"Signed int32", 4, eShown::Signed},
    {"qsword", u"Signed int64", 8, eShown::Signed},
    {"wordb", u"Big endian word", 2, eShown::Hex, eOrder::Big},
    {"dwordb", u"Big endian dword", 4, eShown::Hex, eOrder::Big},
    {"qwordb", u"Big endian qword", 8, eShown::Hex, eOrder::Big},
    {"swordb", u"Big endian int16", 2, eShown::Signed, eOrder::Big},
    {"dswordb", u"Big endian int32", 4, eShown::Signed, eOrder::Big},
    {"qswordb", u"Big endian int64", 8, eShown::Signed, eOrder::Big},
    {"char", u"ASCII", 1, eShown::Char},
    {"wchar", u"UTF-16", 2, eShown::WideChar},
    {"wcharb", u"Big endian UTF-16", 2, eShown::WideChar, eOrder::Big},
    {"unixtime", u"Unix time", 4, eShown::UnixTime},
    {"wunixtime", u"Long unix time", 8, eShown::LongUnixTime},
    {"unixtimeb", u"Big endian unix time", 4, eShown::UnixTime, eOrder::Big},
    {"wunixtimeb", u"Big endian long unix time", 8, eShown::LongUnixTime, eOrder::Big},
    {"wintime", u"Windows file time", 8, eShown::WindowsTime},
    {"dosdate", u"DOS file date", 2, eShown::DosDate},
    {"dostime", u"DOS file time", 2, eShown::DosTime},
    {"chs", u"Cylinder/Head/Sector", 3, eShown::Chs},
    {"", u"Packed time (66554)", 4, eShown::PackedTime},
};
static_assert(std::size(kTypes) == static_cast<size_t>(eStructType::PackedTime) + 1);

const sType &Describe(eStructType type)
{
    const auto index = static_cast<size_t>(type);
    return kTypes[index < std::size(kTypes) ? index : 0];
}

// Where byte `index` of a value stands in its number.
size_t ShiftOf(const sType &type, size_t index)
{
    return 8 * (type.order == eOrder::Big ? type.width - 1 - index : index);
}

uint64_t NumberOf(const sType &type, cByteView bytes)
{
    uint64_t number = 0;
    for (size_t i = 0; i < type.width; ++i)
        number |= uint64_t{bytes.U8(i)} << ShiftOf(type, i);
    return number;
}

void AppendNumber(const sType &type, uint64_t number, std::vector<uint8_t> &bytes)
{
    for (size_t i = 0; i < type.width; ++i)
        bytes.push_back(static_cast<uint8_t>(number >> ShiftOf(type, i)));
}

int64_t ExtendSign(const sType &type, uint64_t bits)
{
    const size_t unused = 64 - 8 * type.width;
    return static_cast<int64_t>(bits << unused) >> unused;
}

// --- Showing

_guardchar<char16_t> ShowCharacter(char16_t character)
{
    return _guardchar<char16_t>(character < 0x20 ? 0 : 1, character);
}

_guardchar<char16_t> ShowUnixTime(uint64_t seconds)
{
    return FormatDateTimeText(UnixTimeToDateTime(static_cast<uint32_t>(seconds)));
}

_guardchar<char16_t> ShowPackedTime(uint64_t bits)
{
    return FormatWideText(u"%02d.%02d.%04d %02d:%02d:%02d", bits >> 17 & 31, bits >> 22 & 15,
                          (bits >> 26 & 31) + 2000, bits >> 12 & 31, bits >> 6 & 63, bits & 63);
}

// The number is that of the sector on a disk of 255 heads and 63 sectors.
sStructValue ShowChs(cByteView bytes)
{
    const int head = bytes.U8(0);
    const int sector = bytes.U8(1) & 63;
    const int cylinder = bytes.U8(2) + (bytes.U8(1) & 0xC0) * 4;
    return {(cylinder * 255 + head) * 63 + sector - 1, FormatWideText(u"%d/%d/%d", cylinder, head, sector)};
}

int CodePageToShow(int codePage) { return codePage == kDefaultStructCodePage ? kShownCodePage : codePage; }

// --- Entering

struct sLimits {
    int least;
    int most;
};

// Empty unless there is a number for each pair of limits, and within it.
std::vector<int> ScanWithin(std::u16string_view text, std::u16string_view pattern,
                            std::initializer_list<sLimits> limits)
{
    const std::vector<int> numbers = ScanWideText(text, pattern);
    const auto isWithin = [](int number, sLimits limit) {
        return number >= limit.least && number <= limit.most;
    };
    return std::ranges::equal(numbers, limits, isWithin) ? numbers : std::vector<int>();
}

std::optional<uint64_t> EnterInteger(const sType &type, std::u16string_view text)
{
    if (type.shown == eShown::Hex && type.width == 8)
        return ParseWideUnsigned(text);
    const std::optional<int64_t> number = ParseWideInt64(text);
    if (!number)
        return {};
    const auto bits = static_cast<uint64_t>(*number);
    const bool fits =
        type.shown == eShown::Hex ? bits >> (8 * type.width) == 0 : ExtendSign(type, bits) == *number;
    return fits ? std::optional(bits) : std::nullopt;
}

std::optional<uint64_t> EnterMoment(eShown shown, std::u16string_view text)
{
    const std::optional<cDateTime> moment = ParseStructDateTime(text);
    if (!moment)
        return {};
    if (shown == eShown::PackedTime) {
        if (moment->year < 2000 || moment->year > 2031)
            return {};
        return (moment->year - 2000) << 26 | moment->month << 22 | moment->day << 17 | moment->hour << 12 |
               moment->minute << 6 | moment->second;
    }
    const uint32_t seconds = DateTimeToUnixTime(*moment);
    if (shown == eShown::WindowsTime)
        return FileTimeFromSeconds(seconds);
    return shown == eShown::LongUnixTime ? uint64_t{seconds} << 32 : seconds;
}

std::optional<uint64_t> EnterNumber(const sType &type, std::u16string_view text, int codePage)
{
    switch (type.shown) {
    case eShown::Nothing:
        break;
    case eShown::Hex:
    case eShown::Signed:
        return EnterInteger(type, text);
    case eShown::Char:
        if (const std::string bytes = WideToMultiByteText(text.substr(0, 1), codePage); !bytes.empty())
            return static_cast<uint8_t>(bytes[0]);
        break;
    case eShown::WideChar:
        return text[0];
    case eShown::UnixTime:
    case eShown::LongUnixTime:
    case eShown::WindowsTime:
    case eShown::PackedTime:
        return EnterMoment(type.shown, text);
    case eShown::DosDate:
        if (const auto n = ScanWithin(text, u"%02d.%02d.%04d", {{1, 31}, {1, 12}, {1980, 2107}}); !n.empty())
            return (n[2] - 1980) << 9 | n[1] << 5 | n[0];
        break;
    case eShown::DosTime:
        if (const auto n = ScanWithin(text, u"%02d:%02d:%02d", {{0, 23}, {0, 59}, {0, 59}}); !n.empty())
            return n[0] << 11 | n[1] << 5 | n[2] / 2;
        break;
    case eShown::Chs:
        if (const auto n = ScanWithin(text, u"%d/%d/%d", {{0, 1023}, {0, 254}, {1, 63}}); !n.empty())
            return (n[0] & 0xFF) << 16 | ((n[0] >> 2 & 0xC0) + n[2]) << 8 | n[1];
        break;
    }
    return {};
}

} // namespace

size_t StructTypeWidth(eStructType type) { return Describe(type).width; }

std::u16string_view StructTypeName(eStructType type) { return Describe(type).name; }

std::optional<eStructType> FindStructType(std::string_view keyword)
{
    for (size_t i = 0; i < std::size(kTypes) && !keyword.empty(); ++i)
        if (CompareTextNoCase(kTypes[i].keyword, keyword) == 0)
            return static_cast<eStructType>(i);
    return {};
}

std::optional<sStructValue> DecodeStructValue(eStructType type, cByteView bytes, int codePage)
{
    const sType &known = Describe(type);
    if (bytes.Size() < known.width)
        return {};
    const uint64_t bits = NumberOf(known, bytes);
    const auto with = [bits](_guardchar<char16_t> text) {
        return sStructValue{static_cast<int64_t>(bits), std::move(text)};
    };
    switch (known.shown) {
    case eShown::Nothing:
        break;
    case eShown::Hex:
        return with(FormatWideText(u"0x%0*llX", 2 * known.width, bits));
    case eShown::Signed:
        return sStructValue{ExtendSign(known, bits), FormatWideText(u"%lld", ExtendSign(known, bits))};
    case eShown::Char:
        return with(
            ShowCharacter(bits < 0x20 ? u'\0' : SingleByteCodePageTable(CodePageToShow(codePage))[bits]));
    case eShown::WideChar:
        return with(ShowCharacter(static_cast<char16_t>(bits)));
    case eShown::UnixTime:
        return with(ShowUnixTime(bits));
    case eShown::LongUnixTime:
        return with(ShowUnixTime(bits >> 32));
    case eShown::WindowsTime:
        return with(FormatDateTimeText(FileTimeToDateTime(bits)));
    case eShown::DosDate:
        return with(FormatWideText(u"%02d.%02d.%04d", bits & 31, bits >> 5 & 15, (bits >> 9) + 1980));
    case eShown::DosTime:
        return with(FormatWideText(u"%02d:%02d:%02d", bits >> 11, bits >> 5 & 63, (bits & 31) * 2));
    case eShown::Chs:
        return ShowChs(bytes);
    case eShown::PackedTime:
        return sStructValue{.text = ShowPackedTime(bits)};
    }
    return sStructValue();
}

std::optional<std::vector<uint8_t>> ParseStructValue(eStructType type, std::u16string_view text, int codePage)
{
    if (text.empty())
        return {};
    const std::optional<uint64_t> number =
        EnterNumber(Describe(type), text, codePage == kDefaultStructCodePage ? kUserCodePage : codePage);
    if (!number)
        return {};
    std::vector<uint8_t> bytes;
    AppendNumber(Describe(type), *number, bytes);
    return bytes;
}

bool IsShownAsOneText(eStructType element)
{
    return element == eStructType::Byte || element == eStructType::Char ||
           Describe(element).shown == eShown::WideChar;
}

_guardchar<char16_t> DecodeStructArray(eStructType element, cByteView bytes, int codePage)
{
    if (element == eStructType::Char)
        return MultiByteToWideText(bytes.Text(), CodePageToShow(codePage));

    _guardchar<char16_t> text;
    if (element == eStructType::Byte) {
        constexpr std::u16string_view kDigits = u"0123456789ABCDEF";
        for (const uint8_t byte : bytes)
            text += {kDigits[byte >> 4], kDigits[byte & 15]};
    } else if (Describe(element).shown == eShown::WideChar) {
        for (size_t at = 0; bytes.Has(at, 2) && bytes.U16(at) != 0; at += 2)
            text += static_cast<char16_t>(NumberOf(Describe(element), bytes.Sub(at)));
    }
    return text;
}

std::optional<std::vector<uint8_t>> ParseStructArray(eStructType element, std::u16string_view text)
{
    if (text.empty() || !IsShownAsOneText(element))
        return {};
    if (element == eStructType::Byte)
        return ParseHexString(text);
    if (element == eStructType::Char) {
        const std::string encoded = WideToHostText(text);
        return std::vector<uint8_t>(encoded.begin(), encoded.end());
    }
    std::vector<uint8_t> bytes;
    for (const char16_t unit : text)
        AppendNumber(Describe(element), unit, bytes);
    return bytes;
}

std::optional<cDateTime> ParseStructDateTime(std::u16string_view text)
{
    const std::vector<int> n = ScanWithin(text, u"%02d.%02d.%04d %02d:%02d:%02d",
                                          {{1, 31}, {1, 12}, {1600, 9999}, {0, 23}, {0, 59}, {0, 59}});
    if (n.empty())
        return {};
    return cDateTime{uint16_t(n[2]), uint8_t(n[1]), uint8_t(n[0]),
                     uint8_t(n[3]),  uint8_t(n[4]), uint8_t(n[5])};
}

} // namespace tessaro
