#include "rawdetect/metadata/office.h"

#include "base/codecs/decompress.h"
#include "base/text/code_pages.h"
#include "base/text/numbers.h"

namespace tessaro {
namespace {

_guardchar<char> InflateBeginning(cByteView packed)
{
    std::vector<uint8_t> text(8191);
    text.resize(InflateAll(packed, text, eDeflate::Raw));
    return _guardchar<char>(UpToZero(cByteView(text).Text()));
}

// The text of the first element whose tag begins so.
std::optional<std::string_view> TextOfElement(std::string_view xml, std::string_view tag)
{
    const std::optional<std::string_view> rest = TextAfter(xml, tag);
    return rest ? TextAfter(*rest, ">", "<") : std::nullopt;
}

} // namespace

_guardchar<char16_t> ReadDocxFirstText(cByteView packed)
{
    const _guardchar<char> xml = InflateBeginning(packed);
    for (auto rest = TextAfter(xml, "<w:t"); rest; rest = TextAfter(*rest, "<w:t")) {
        if (!rest->starts_with('>') && !IsBlank(cByteView(*rest).U8(0))) // a tab, a table
            continue;
        const std::string_view run = TrimStart(TextAfter(*rest, ">", "<").value_or(""));
        return DecodeName(run.substr(0, run.find_last_not_of("\t\n\r :") + 1), kUtf8CodePage);
    }
    return {};
}

uint32_t ReadOoxmlModifiedTime(cByteView packed)
{
    const _guardchar<char> xml = InflateBeginning(packed);
    const std::string_view date = TextOfElement(xml, "<dcterms:modified").value_or("");
    return TimeFromFields(ScanText(date, "%04d-%02d-%02dT%02d:%02d"), 5);
}

sContentName ReadOdfMeta(cByteView packed)
{
    const _guardchar<char> xml =
        packed.StartsWith("<?xm") ? _guardchar<char>(packed.Text()) : InflateBeginning(packed);
    std::optional<std::string_view> date = TextOfElement(xml, "<dc:date");
    if (!date)
        date = TextOfElement(xml, "<meta:creation-date");
    const std::vector<int> fields = ScanText(date.value_or(""), "%04d-%02d-%02dT%02d:%02d:%02d");
    if (date && fields.size() < 5)
        return {};
    return {DecodeName(TextOfElement(xml, "<dc:title").value_or(""), kUtf8CodePage),
            TimeFromFields(fields, 5)};
}

} // namespace tessaro
