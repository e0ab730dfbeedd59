#include "base/codecs/decompress.h"
#include "io/streams/buf_wrapper_io.h"
#include "rawdetect/types/checks.h"
#include "rawdetect/types/chunk_search.h"
#include "rawdetect/types/type_table.h"

namespace tessaro::raw_check {
namespace {

// The digit of a version; the six characters behind '9' pass too.
bool IsVersionDigit(uint8_t byte) { return byte >> 4 == 3; }

bool HandOn(sRawProbe &probe, cByteView bytes)
{
    probe.nested.assign(bytes.begin(), bytes.end());
    return true;
}

} // namespace

// Office writes the content types first. Two other writers are known by the entry that they begin with.
bool OfficeOpenXml(sRawProbe &probe)
{
    constexpr uint16_t kDeflated = 8;
    constexpr std::string_view kDocument =
        "/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml";
    constexpr std::string_view kSheet = "/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml";

    const cByteView entry = probe.data;
    const cByteView name = entry.Sub(30);
    if (name.StartsWith("word/numbering.xml"))
        return HandOn(probe, kDocument);
    if (name.StartsWith("xl/worksheets/"))
        return HandOn(probe, kSheet);

    const uint64_t start = uint64_t{30} + entry.U16(26) + entry.U16(28);
    if (!name.StartsWith(kContentTypesEntry) || entry.U16(8) != kDeflated ||
        !entry.Has(start, entry.U32(18)) || entry.U32(22) > kMostContentTypes)
        return false;
    probe.nested.resize(entry.U32(22));
    return !probe.nested.empty() &&
           InflateAll(entry.Sub(start, entry.U32(18)), probe.nested, eDeflate::Raw) > 0;
}

bool CompoundFile(sRawProbe &probe)
{
    cBufWrapperIO stream(probe.data);
    const eOleKind kind = ClassifyCompoundFile(stream);
    probe.nested = {static_cast<uint8_t>(kind)};
    return kind != eOleKind::None;
}

// The second line names the creator; the first one ends in one character or in two.
bool IllustratorPostScript(sRawProbe &probe)
{
    return probe.data.Sub(probe.data.U8(19) == 'C' ? 19 : 18).StartsWith("Creator: Adobe Il");
}

bool BinaryEps(sRawProbe &probe)
{
    const cByteView data = probe.data;
    if (data.U8(32) == '%')
        return data.Sub(48).StartsWith("PSF-3.") && IsVersionDigit(data.U8(54));
    return data.Sub(40).StartsWith("-2.0 EPS");
}

bool Pdf(sRawProbe &probe)
{
    const cByteView version = probe.data.Sub(5);
    return (version.StartsWith("1.") || version.StartsWith("2.")) && IsVersionDigit(version.U8(2));
}

// Many programs keep data of their own in a PieceInfo, under their name. The mark has to stand before the
// next document; this errs when another kind of file with the creator's name follows in the same chunk.
bool IllustratorPdf(sRawProbe &probe)
{
    constexpr size_t kHeaderSize = 9;
    const auto has = [&probe](std::string_view mark) {
        const size_t at = probe.search.Find(probe.data, kHeaderSize, mark);
        return at != std::string_view::npos && at < probe.search.Find(probe.data, kHeaderSize, "%PDF-");
    };
    return has("PieceInfo<</Illustrator") || has("xmp:CreatorTool>Adobe Ill");
}

// Four lines: the group codes 0 and 2, padded with spaces, each followed by its value.
bool Dxf(sRawProbe &probe)
{
    std::string_view text = probe.data.Sub(0, 63).Text();
    const auto skip = [&text](std::string_view any) {
        text.remove_prefix(std::min(text.find_first_not_of(any), text.size()));
    };
    const auto takeLine = [&](std::string_view word) {
        if (!text.starts_with(word))
            return false;
        text.remove_prefix(word.size());
        skip("\r\n");
        return true;
    };
    skip(" ");
    if (!takeLine("0") || !takeLine("SECTION"))
        return false;
    skip(" ");
    return takeLine("2") && takeLine("HEADER");
}

bool Chm(sRawProbe &probe) { return probe.data.U32(4) <= 10; }

} // namespace tessaro::raw_check
