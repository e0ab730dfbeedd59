#include "base/text/text_decoders.h"

#include "base/byte_view.h"
#include "base/date_time.h"
#include "base/text/code_pages.h"
#include "base/text/numbers.h"
#include "base/text/tables/entities.h"
#include "base/text/text_builder.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

// --- references ---

// Takes "&#233;" off the beginning of the text.
std::optional<char32_t> TakeNumericReference(std::u16string_view &text)
{
    if (!text.starts_with(u"&#"))
        return {};
    const size_t end = text.find_first_not_of(u"0123456789", 2);
    if (end == text.npos || text[end] != u';')
        return {};
    const std::optional<uint64_t> number = ParseWideUnsigned(text.substr(2, end - 2));
    if (!number || *number > kLastCharacter)
        return {};
    text.remove_prefix(end + 1);
    return static_cast<char32_t>(*number);
}

// Takes "&eacute;" off the beginning of the text.
std::optional<char32_t> TakeNamedReference(std::u16string_view &text)
{
    const size_t end = text.find(u';');
    if (end == text.npos)
        return {};
    const std::u16string_view name = text.substr(1, end - 1);
    const auto *const entity = std::ranges::find_if(tables::kEntities, [&](const tables::sEntity &each) {
        return std::ranges::equal(std::string_view(each.name), name);
    });
    if (entity == std::end(tables::kEntities))
        return {};
    text.remove_prefix(end + 1);
    return entity->character;
}

// --- escapes ---

// Resolves every mark with its two hexadecimal digits. False when a mark has none, which ends the text there.
bool AddUnescaped(_guardchar<char> &target, std::string_view text, char mark)
{
    for (size_t at = 0; at < text.size(); ++at) {
        if (text[at] != mark) {
            target += text[at];
            continue;
        }
        const std::optional<uint8_t> byte = ParseHexByte(text.substr(at + 1));
        if (!byte)
            return false;
        target += static_cast<char>(*byte);
        at += 2;
    }
    return true;
}

// --- mails ---

// The bytes of an encoded word; nothing when it is damaged or its encoding unknown.
_guardchar<char> DecodeWord(std::string_view word, char encoding)
{
    if (encoding == 'B' || encoding == 'b')
        return _guardchar<char>(cByteView(DecodeBase64(word)).Text());
    _guardchar<char> withBlanks(word);
    std::ranges::replace(withBlanks, '_', ' ');
    _guardchar<char> bytes;
    const bool isQuoted = encoding == 'Q' || encoding == 'q';
    return isQuoted && AddUnescaped(bytes, withBlanks, '=') ? bytes : _guardchar<char>();
}

// Takes "=?charset?B?encoded?=" off the beginning of the text. Nothing when it decodes to nothing.
_guardchar<char16_t> TakeEncodedWord(std::string_view &text)
{
    const size_t charsetEnd = text.find('?', 2);
    if (charsetEnd == text.npos || text.substr(charsetEnd).size() < 3 || text[charsetEnd + 2] != '?')
        return {};
    const std::optional<int> codePage = CodePageFromCharsetName(text.substr(2, charsetEnd - 2));
    const char encoding = text[charsetEnd + 1];
    std::string_view rest = text.substr(charsetEnd + 3);
    const std::string_view word = rest.substr(0, rest.find('?'));

    if (!codePage)
        return {};
    const _guardchar<char16_t> decoded = MultiByteToWideText(DecodeWord(word, encoding), *codePage);
    if (!decoded.empty()) {
        rest.remove_prefix(word.size());
        for (const char mark : {'?', '='}) {
            if (rest.starts_with(mark))
                rest.remove_prefix(1);
        }
        text = rest;
    }
    return decoded;
}

void AddWithNumericReferences(cTextBuilder<char16_t> &target, std::u16string_view text)
{
    while (!text.empty()) {
        if (const std::optional<char32_t> character = TakeNumericReference(text)) {
            target.AddCharacter(*character);
        } else {
            target.Add(text.front());
            text.remove_prefix(1);
        }
    }
}

// Which of the three-letter names the text begins with, counted from 1; 0 for none.
unsigned NumberOfName(std::string_view text, std::string_view names)
{
    const size_t at = text.size() < 3 ? names.npos : names.find(text.substr(0, 3));
    return at == names.npos || at % 3 != 0 ? 0 : static_cast<unsigned>(at / 3 + 1);
}

// Year, hour, minute and, when it is there, second.
bool IsTime(const std::vector<int> &time)
{
    static constexpr int kMost[] = {9999, 23, 59, 60};
    for (size_t i = 0; i < time.size(); ++i) {
        if (time[i] < 0 || time[i] > kMost[i])
            return false;
    }
    return time.size() >= 3 && time[0] >= 1970;
}

// --- base64 ---

constexpr uint8_t kNoDigit = 64;

consteval std::array<uint8_t, 256> Base64Values()
{
    constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::array<uint8_t, 256> values;
    values.fill(kNoDigit);
    for (uint8_t i = 0; i < kAlphabet.size(); ++i)
        values[static_cast<uint8_t>(kAlphabet[i])] = i;
    return values;
}

} // namespace

_guardchar<char16_t> DecodeHtmlText(std::string_view bytes, int codePage)
{
    const _guardchar<char16_t> decoded = MultiByteToWideText(bytes, codePage);
    std::u16string_view rest = decoded;
    cTextBuilder<char16_t> text;
    for (;;) {
        const size_t plain = std::min(rest.find(u'&'), rest.size());
        text.Add(rest.substr(0, plain));
        rest.remove_prefix(plain);
        if (rest.empty())
            return text.Take();
        const auto character =
            rest.starts_with(u"&#") ? TakeNumericReference(rest) : TakeNamedReference(rest);
        if (!character) {
            text.Add(rest.front());
            rest.remove_prefix(1);
        } else if (*character != 0) {
            text.AddCharacter(*character);
        }
    }
}

_guardchar<char> DecodePercentText(std::string_view text)
{
    _guardchar<char> decoded;
    AddUnescaped(decoded, text, '%');
    return decoded;
}

std::vector<uint8_t> DecodeBase64(std::string_view text)
{
    static constexpr std::array<uint8_t, 256> kValues = Base64Values();
    std::vector<uint8_t> bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    uint32_t bits = 0;
    int count = 0;
    for (const char character : text) {
        const uint8_t value = kValues[static_cast<uint8_t>(character)];
        if (value == kNoDigit)
            break;
        bits = bits << 6 | value;
        count += 6;
        if (count >= 8) {
            count -= 8;
            bytes.push_back(static_cast<uint8_t>(bits >> count));
        }
    }
    return bytes;
}

_guardchar<char16_t> DecodeMailHeaderText(std::string_view bytes, int codePage)
{
    std::string_view rest = TrimStart(UpToZero(bytes));
    cTextBuilder<char16_t> text;
    for (size_t at = rest.find("=?"); at != rest.npos; at = rest.find("=?", at)) {
        std::string_view word = rest.substr(at);
        const _guardchar<char16_t> decoded = TakeEncodedWord(word);
        if (decoded.empty()) {
            ++at;
            continue;
        }
        AddWithNumericReferences(text, MultiByteToWideText(rest.substr(0, at), codePage));
        text.Add(decoded);
        rest = word;
        at = 0;
    }
    AddWithNumericReferences(text, MultiByteToWideText(rest, codePage));
    return _guardchar<char16_t>(UpToZero(text.Take()));
}

uint32_t ParseMailDate(std::string_view text)
{
    text = TrimStart(text);
    if (NumberOfName(text, "MonTueWedThuFriSatSun"))
        text = TrimStart(text.substr(std::min<size_t>(text.size(), 4)));

    const size_t monthAt = std::min(text.find_first_not_of("0123456789 \t"), text.size());
    const std::vector<int> day = ScanText(text.substr(0, monthAt), "%2d");
    const unsigned month = NumberOfName(text.substr(monthAt), "JanFebMarAprMayJunJulAugSepOctNovDec");
    if (day.empty() || month == 0)
        return 0;

    const std::string_view rest = text.substr(std::min(text.size(), monthAt + 4));
    const std::vector<int> time = ScanText(rest, "%4d %2d:%2d:%2d");
    const size_t zoneAt = std::min({rest.find(" +"), rest.find(" -"), rest.find(" GMT"), rest.find(" UT")});
    if (!IsTime(time) || zoneAt == rest.npos)
        return 0;
    const bool isNumber = rest[zoneAt + 1] == '+' || rest[zoneAt + 1] == '-';
    const std::vector<int> zone = isNumber ? ScanText(rest.substr(zoneAt + 2), "%2d%2d") : std::vector{0};
    if (zone.empty())
        return 0;

    const cDateTime written{
        .year = static_cast<uint16_t>(time[0]),
        .month = static_cast<uint8_t>(month),
        .day = static_cast<uint8_t>(day[0]),
        .hour = static_cast<uint8_t>(time[1]),
        .minute = static_cast<uint8_t>(time[2]),
        .second = static_cast<uint8_t>(time.size() > 3 ? time[3] : 0),
    };
    const int ahead = zone[0] * 3600 + (zone.size() > 1 ? zone[1] * 60 : 0);
    const int64_t utc = int64_t{DateTimeToUnixTime(written)} - (rest[zoneAt + 1] == '+' ? ahead : -ahead);
    return UnixTimeUtcToLocal(UnixTimeFromSeconds(utc));
}

} // namespace tessaro
