#include "base/text/letter_case.h"
#include "rawdetect/types/checks.h"
#include "rawdetect/types/chunk_search.h"

namespace tessaro::raw_check {
namespace {

constexpr size_t kNowhere = std::string_view::npos;
// The characters of the shortest XML declaration and a line end.
constexpr size_t kXmlDeclaration = 22;

size_t SizeOfUtf8Mark(cByteView text) { return text.StartsWith("\xEF\xBB\xBF") ? 3 : 0; }

// Takes the word, in any case, from the front of the text if it stands there.
bool Take(std::string_view &text, std::string_view word)
{
    if (CompareTextNoCase(text.substr(0, word.size()), word) != 0)
        return false;
    text.remove_prefix(word.size());
    return true;
}

bool StartsWithWide(cByteView text, std::string_view ascii)
{
    for (size_t i = 0; i < ascii.size(); ++i) {
        if (text.U16(2 * i) != ascii[i])
            return false;
    }
    return true;
}

// Whether any element that begins within the first sector, or right behind it, passes the test.
template <class Test> bool HasElement(cByteView text, const Test &test)
{
    const std::string_view front = text.Sub(0, 523).Text();
    for (size_t at = front.find('<', kXmlDeclaration); at != kNowhere; at = front.find('<', at + 1)) {
        if (test(text.Sub(at + 1).Text()))
            return true;
    }
    return false;
}

} // namespace

bool HasXmlRoot(cByteView text, std::string_view name)
{
    const size_t at = text.Sub(0, 139).Text().find('<', kXmlDeclaration);
    return at != kNowhere && text.Sub(at + 1).StartsWith(name);
}

bool HasWideXmlRoot(cByteView text, std::string_view name)
{
    for (size_t unit = kXmlDeclaration; unit < 144; ++unit) {
        if (text.U16(2 * unit) == u'<')
            return StartsWithWide(text.Sub(2 * unit + 2), name);
    }
    return false;
}

bool Svg(sRawProbe &probe)
{
    return HasElement(probe.data, [](std::string_view name) { return name.starts_with("svg"); });
}

bool Xhtml(sRawProbe &probe)
{
    return HasElement(probe.data, [](std::string_view name) { return Take(name, "html"); });
}

bool Html(sRawProbe &probe)
{
    std::string_view text = TrimStart(probe.data.Sub(0, 128).Sub(SizeOfUtf8Mark(probe.data)).Text());
    if (Take(text, "<!doctype")) {
        text = TrimStart(text);
        return Take(text, "html");
    }
    if (!Take(text, "<html"))
        return false;
    // "=3D" is quoted-printable: this page is a part of a mail, and would cut it in two.
    const cByteView rest = probe.data.Sub(static_cast<size_t>(text.data() - probe.data.Text().data()));
    const uint8_t next = rest.U8(0);
    return (next == '/' || next == '>' || IsBlank(next)) && !rest.Sub(1).StartsWith("xmlns:v=3D");
}

bool Mail(sRawProbe &probe)
{
    const size_t start = SizeOfUtf8Mark(probe.data);
    const cByteView text = probe.data.Sub(start);
    if (text.StartsWith("From: "))
        return probe.search.Find(probe.data, start + 6, "\r\nTo: ") != kNowhere;
    if (text.StartsWith("From - "))
        return probe.search.Find(probe.data, start + 7, "\r\nFrom: ") != kNowhere;
    return text.StartsWith("X-From: ") || text.StartsWith("Received: ") || text.StartsWith("Return-Path: ");
}

bool WideRegistry(sRawProbe &probe)
{
    return StartsWithWide(probe.data.Sub(2), "Windows Registry Editor Version");
}

} // namespace tessaro::raw_check
