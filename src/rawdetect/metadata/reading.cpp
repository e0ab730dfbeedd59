#include "rawdetect/metadata/reading.h"

#include "base/date_time.h"
#include "base/text/code_pages.h"

#include <algorithm>
#include <array>

namespace tessaro {

std::vector<uint8_t> ReadUpTo(cFileIOTarget &stream, uint64_t offset, uint64_t length)
{
    const uint64_t size = stream.GetSize();
    if (offset >= size || !stream.Seek(offset))
        return {};
    length = std::min(length, size - offset);
    // A header may claim more than can be read, so the memory grows with what arrives.
    constexpr size_t kFirstPiece = 1 << 16;
    std::vector<uint8_t> bytes;
    size_t known = 0;
    while (known < length && known == bytes.size()) {
        bytes.resize(std::min<uint64_t>(length, std::max(kFirstPiece, 2 * known)));
        known += stream.Read(std::span(bytes).subspan(known));
    }
    bytes.resize(known);
    return bytes;
}

std::vector<uint8_t> ReadAllOf(cFileIOTarget &stream, uint64_t offset, uint64_t length)
{
    std::vector<uint8_t> bytes = ReadUpTo(stream, offset, length);
    if (bytes.size() != length)
        bytes.clear();
    return bytes;
}

_guardchar<char16_t> DecodeName(std::string_view bytes, int codePage)
{
    size_t length = std::min(bytes.size(), kLongestContentName);
    while (codePage == kUtf8CodePage && length > 0 && (cByteView(bytes).U8(length) & 0xC0) == 0x80)
        --length; // not in the middle of a character
    return MultiByteToWideText(bytes.substr(0, length), codePage);
}

std::optional<std::string_view> TextAfter(std::string_view text, std::string_view mark, std::string_view ends)
{
    const size_t at = text.find(mark);
    if (at == std::string_view::npos)
        return std::nullopt;
    text.remove_prefix(at + mark.size());
    return text.substr(0, text.find_first_of(ends));
}

uint32_t TimeFromFields(std::vector<int> fields, size_t least)
{
    constexpr std::array<std::pair<int, int>, 6> kRanges = {
        {{1970, 2105}, {1, 12}, {1, 31}, {0, 23}, {0, 59}, {0, 60}}};

    if (fields.size() < least)
        return 0;
    fields.resize(kRanges.size());
    for (size_t i = 0; i < kRanges.size(); ++i) {
        if (fields[i] < kRanges[i].first || fields[i] > kRanges[i].second)
            return 0;
    }
    const auto small = [&fields](size_t i) { return static_cast<uint8_t>(fields[i]); };
    return DateTimeToUnixTime(
        {static_cast<uint16_t>(fields[0]), small(1), small(2), small(3), small(4), small(5)});
}

} // namespace tessaro
