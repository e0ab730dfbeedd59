#include "rawdetect/metadata/text_names.h"

#include "base/text/code_pages.h"
#include "base/text/numbers.h"
#include "base/text/text_decoders.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kNowhere = std::string_view::npos;

_guardchar<char> ReadHead(cFileIOTarget &stream, uint64_t length)
{
    return _guardchar<char>(UpToZero(cByteView(ReadUpTo(stream, 0, length)).Text()));
}

std::string_view ValueAfter(std::string_view text, std::string_view mark, std::string_view ends = {})
{
    return TextAfter(text, mark, ends).value_or("");
}

int CodePageOf(std::string_view charset)
{
    return charset.empty() ? kUtf8CodePage : CodePageFromCharsetName(charset).value_or(kUtf8CodePage);
}

// "=C3" is that byte.
_guardchar<char> DecodeQuotedPrintable(std::string_view text)
{
    _guardchar<char> bytes;
    for (size_t at = 0; at < text.size(); at += text[at] == '=' ? 3 : 1)
        bytes +=
            text[at] == '=' ? static_cast<char>(ParseHexByte(text.substr(at + 1)).value_or('?')) : text[at];
    return bytes;
}

// A line "NAME;parameters:value", where the value is the family name, the given one and more, between ';'.
_guardchar<char16_t> ReadVCardProperty(std::string_view card, std::string_view lineStart)
{
    std::optional<std::string_view> rest = TextAfter(card, lineStart);
    while (rest && !rest->starts_with(';') && !rest->starts_with(':'))
        rest = TextAfter(*rest, lineStart);
    if (!rest)
        return {};

    const std::string_view parameters = rest->substr(0, rest->find(':'));
    _guardchar<char> value(ValueAfter(*rest, ":", "\r\n"));
    if (value.starts_with(';'))
        value.erase(0, 1);
    else if (const size_t between = value.find(';'); between != kNowhere)
        value[between] = ' ';
    value.resize(std::min({value.find(';'), value.size(), kLongestContentName}));
    if (parameters.find("ENCODING=QUOTED-PRINTABLE") != kNowhere)
        value = DecodeQuotedPrintable(value);
    return DecodeName(TrimEnd(value), CodePageOf(ValueAfter(parameters, "CHARSET=", ";")));
}

} // namespace

sContentName ReadMailName(cFileIOTarget &stream)
{
    const _guardchar<char> head = ReadHead(stream, 4096);
    const _guardchar<char16_t> subject =
        DecodeMailHeaderText(ValueAfter(head, "\nSubject: ", "\r\n").substr(0, kLongestContentName),
                             CodePageOf(ValueAfter(head, "charset=\"", "\"")));
    return {_guardchar<char16_t>(TrimEnd(TrimStart(subject))),
            ParseMailDate(ValueAfter(head, "\nDate: ", "\r\n"))};
}

sContentName ReadContactName(cFileIOTarget &stream)
{
    const _guardchar<char> head = ReadHead(stream, 2048);
    return {DecodeName(ValueAfter(head, "<c:FormattedName>", "<"), kUtf8CodePage),
            TimeFromFields(ScanText(ValueAfter(head, "<c:CreationDate>"), "%04d-%02d-%02dT%02d:%02d:%02d"))};
}

sContentName ReadVCardName(cFileIOTarget &stream)
{
    const _guardchar<char> head = ReadHead(stream, 2048);
    const _guardchar<char16_t> name = ReadVCardProperty(head, "\nN");
    return {name.empty() ? ReadVCardProperty(head, "\nFN") : name,
            TimeFromFields(ScanText(ValueAfter(head, "\nREV:"), "%04d%02d%02dT%02d%02d%02d"))};
}

sContentName ReadFictionBookName(cFileIOTarget &stream)
{
    constexpr int kNoon = 12;

    const _guardchar<char> head = ReadHead(stream, 2048);
    std::vector<int> date = ScanText(ValueAfter(head, "<date value=\""), "%04d-%02d-%02d");
    date.push_back(kNoon);
    return {
        DecodeName(ValueAfter(head, "<book-title>", "<"), CodePageOf(ValueAfter(head, "encoding=\"", "\""))),
        TimeFromFields(date, 4)};
}

sContentName ReadHtmlName(cFileIOTarget &stream)
{
    const _guardchar<char> head = ReadHead(stream, 1024);
    _guardchar<char> lowered = head;
    for (char &letter : lowered)
        letter = letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter - 'A' + 'a') : letter;

    const size_t titleAt = lowered.find("<title");
    if (titleAt == kNowhere)
        return {};
    const std::string_view title = TrimStart(ValueAfter(std::string_view(head).substr(titleAt), ">", "<"));
    std::string_view charset = ValueAfter(lowered, "charset=");
    charset.remove_prefix(std::min(charset.find_first_not_of("\t\n\r \"'"), charset.size()));
    charset = charset.substr(0, charset.find_first_of("\t\n\r \"';/>"));
    return {DecodeHtmlText(TrimEnd(title.substr(0, kLongestContentName)), CodePageOf(charset))};
}

} // namespace tessaro
