// A PDF ends with the place of its table, and may then go on with changes that end so themselves:
//
//   startxref
//   173                  where "xref" stands, or an object that holds the table
//   %%EOF
//
// One that was made for the web has such a mark also behind its first page, with a 0.

#include "rawdetect/metadata/file_length.h"

#include <algorithm>
#include <charconv>

namespace tessaro {
namespace {

constexpr std::string_view kMark = "startxref", kEnd = "%%EOF";

void SkipSpace(std::string_view &text)
{
    constexpr std::string_view kSpace(" \t\r\n\0", 5);
    text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
}

std::optional<uint64_t> TakeNumber(std::string_view &text)
{
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc())
        return std::nullopt;
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return number;
}

// "xref", the trailer of a document that has no table, or the head of an object: "12 0 obj".
bool IsPart(std::string_view text)
{
    SkipSpace(text);
    if (text.starts_with("xref") || text.starts_with("trailer"))
        return true;
    for (int i = 0; i < 2; ++i) {
        if (!TakeNumber(text))
            return false;
        SkipSpace(text);
    }
    return text.starts_with("obj");
}

// Changes may begin with remarks, such as a second "%PDF-1.5".
bool HasChangesAt(cFileIOTarget &stream, uint64_t at)
{
    const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 1024);
    std::string_view text = cByteView(bytes).Text();
    for (SkipSpace(text); text.starts_with('%'); SkipSpace(text))
        text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
    return IsPart(text);
}

// Behind the "%%EOF" and its line end; nothing unless the place of the table before it is one of this
// document.
std::optional<uint64_t> EndBehindMark(cFileIOTarget &stream, uint64_t mark)
{
    const std::vector<uint8_t> bytes = ReadUpTo(stream, mark, 64);
    const std::string_view all = cByteView(bytes).Text();
    std::string_view text = all.substr(std::min(kMark.size(), all.size()));
    SkipSpace(text);
    const std::optional<uint64_t> table = TakeNumber(text);
    SkipSpace(text);
    if (!table || *table == 0 || *table >= mark || !text.starts_with(kEnd) ||
        !IsPart(cByteView(ReadUpTo(stream, *table, 64)).Text()))
        return std::nullopt;
    text.remove_prefix(kEnd.size());
    for (const char lineEnd : {'\r', '\n'}) {
        if (text.starts_with(lineEnd))
            text.remove_prefix(1);
    }
    return mark + (all.size() - text.size());
}

} // namespace

bool EndsWithPdfStreamHead(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, stream.GetSize() - 8, 8);
    const std::string_view text = cByteView(bytes).Text();
    return text.ends_with("stream\n") || text.ends_with("stream\r\n");
}

std::optional<uint64_t> PdfSize(cFileIOTarget &stream)
{
    constexpr size_t kPiece = 1 << 16, kOverlap = 16;
    constexpr uint64_t kLongestObject =
        32 << 20; // or a damaged document would be searched up to the end of the disk

    for (uint64_t from = 0, lastObject = 0; from <= lastObject + kLongestObject; from += kPiece - kOverlap) {
        const std::vector<uint8_t> piece = ReadUpTo(stream, from, kPiece);
        const std::string_view text = cByteView(piece).Text();
        for (size_t mark = text.find(kMark); mark != text.npos; mark = text.find(kMark, mark + 1)) {
            const std::optional<uint64_t> end = EndBehindMark(stream, from + mark);
            if (end && !HasChangesAt(stream, *end))
                return end;
        }
        const bool hasObject = text.find(" obj") != text.npos;
        if (piece.size() < kPiece || (from == 0 && !hasObject))
            break;
        if (hasObject)
            lastObject = from;
    }
    return std::nullopt;
}

} // namespace tessaro
