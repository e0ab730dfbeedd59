// Songs, films and pictures that say how long they or their parts are.
//
//   ID3 tag      0  "ID3"     5  u8  flags: 10 for a footer as long as this header     6  4 x 7 bits: length
//   AVI          "RIFF", u32 length, "AVI "; then, for each gigabyte more, "RIFF", length, "AVIX"
//   Matroska     the header and the segment; each an id, a length, and that many bytes
//   PNG          from 8 on chunks: u32 length, a name of four letters, that many bytes, u32 sum; IEND is last
//   GIF          10  u8 flags: 80 for colours at 13, 3 bytes each, 2 to the power of (flags & 7) + 1; then
//                parts: "!" and a kind, or "," with a place of 8 bytes, flags, colours and a code size; each
//                followed by blocks, u8 length and that many bytes, of which the last is empty; then ";"
//   Photoshop    12  u16 channels, u32 height, u32 width, u16 depth; from 26 on three sections, each with its
//                length before it: colours, resources (a thumbnail, too), layers; u16 compression, the pixels

#include "rawdetect/metadata/file_length.h"

#include "base/rounding.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

// The number of leading zeros tells how many bytes follow the first one. All bits set stand for an unknown
// length.
struct sEbmlNumber {
    uint64_t value = 0;
    uint64_t bytes = 0; // 0 when it is none
};
sEbmlNumber EbmlNumber(cByteView at)
{
    const auto count = static_cast<uint64_t>(std::countl_zero(at.U8(0))) + 1;
    if (count > 8 || !at.Has(0, count))
        return {};
    uint64_t value = 0;
    for (const uint8_t byte : at.Sub(0, count))
        value = value << 8 | byte;
    const uint64_t mask = (uint64_t{1} << (7 * count)) - 1;
    return (value & mask) == mask ? sEbmlNumber() : sEbmlNumber{value & mask, count};
}

} // namespace

sFileLength SongLength(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 10);
    const cByteView tag(bytes);
    if (!tag.StartsWith("ID3"))
        return {};
    uint64_t size = 0;
    for (const uint8_t sevenBits : tag.Sub(6))
        size = size << 7 | sevenBits;
    const uint64_t end = tag.Size() + size + ((tag.U8(5) & 0x10) != 0 ? tag.Size() : 0);
    const std::vector<uint8_t> frame = ReadAllOf(stream, end, 2);
    const uint16_t sync = cByteView(frame).U16Be(0);
    return {0, sync >= 0xFFE0 && sync != 0xFFFF ? end : 0};
}

sFileLength AviLength(cFileIOTarget &stream)
{
    sFileLength length;
    for (;;) {
        const std::vector<uint8_t> bytes = ReadAllOf(stream, length.size, 12);
        const cByteView chunk(bytes);
        if (length.size == stream.GetSize())
            return {0, length.seen}; // nobody knows what comes behind
        const bool isOwn =
            chunk.StartsWith("RIFF") && chunk.Sub(8).StartsWith(length.size == 0 ? "AVI " : "AVIX");
        // A recording that was interrupted has all bits of the length set, or none.
        const uint32_t size = chunk.U32(4) + 8;
        if (!isOwn || size < 16)
            return length;
        length.seen = length.size;
        length.size += size;
    }
}

sFileLength MatroskaLength(cFileIOTarget &stream)
{
    constexpr uint32_t kSegment = 0x18538067;

    const std::vector<uint8_t> bytes = ReadUpTo(stream, 0, 512);
    const cByteView head(bytes);
    const sEbmlNumber header = EbmlNumber(head.Sub(4));
    const uint64_t at = 4 + header.bytes + header.value;
    const sEbmlNumber segment = EbmlNumber(head.Sub(at).Sub(4));
    if (header.bytes == 0 || head.Sub(at).U32Be(0) != kSegment || segment.bytes == 0)
        return {};
    return {at + 4 + segment.bytes + segment.value, at};
}

sFileLength PngLength(cFileIOTarget &stream)
{
    constexpr uint32_t kLongestChunk = INT32_MAX;
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };

    for (uint64_t at = 8, last = 0;;) {
        const std::vector<uint8_t> bytes = ReadAllOf(stream, at, 8);
        const cByteView chunk(bytes);
        if (bytes.empty())
            return {sFileLength::kEndIsMissing, last};
        const std::string_view name = chunk.Sub(4).Text();
        if (chunk.U32Be(0) > kLongestChunk || !std::ranges::all_of(name, isLetter))
            return {at, last, true};
        last = at;
        at += 12 + uint64_t{chunk.U32Be(0)};
        if (name == "IEND")
            return {at, last};
    }
}

sFileLength GifLength(cFileIOTarget &stream)
{
    constexpr int kExtension = '!', kPicture = ',', kEnd = ';', kMissing = -1;
    const auto byteAt = [&](uint64_t at) {
        uint8_t byte = 0;
        return stream.Seek(at) && stream.ReadExact({&byte, 1}) ? int{byte} : kMissing;
    };
    const auto bytesOfColours = [&](uint64_t flagsAt) {
        const int flags = std::max(byteAt(flagsAt), 0);
        return (flags & 0x80) != 0 ? uint64_t{3} << ((flags & 7) + 1) : 0;
    };

    bool hasPicture = false;
    for (uint64_t at = 13 + bytesOfColours(10), last = 0;;) {
        const int part = byteAt(at);
        if (part == kMissing)
            return {sFileLength::kEndIsMissing, last};
        if (part == kEnd)
            return {at + 1, at};
        if (part == 0 && hasPicture) // some programs write no end, and blank space follows
            return {at, last};
        if (part != kExtension && part != kPicture)
            return {at, last, true};
        last = at;
        hasPicture |= part == kPicture;
        at += part == kExtension ? 2 : 11 + bytesOfColours(at + 9);
        for (int length = byteAt(at++); length > 0; length = byteAt(at++))
            at += static_cast<uint64_t>(length);
    }
}

sFileLength PhotoshopLength(cFileIOTarget &stream)
{
    enum eCompression { kNone, kRunLengths, kDeflated, kDeflatedDifferences };
    constexpr uint32_t kLongestSide = 30000, kMostChannels = 56, kMostBits = 32;

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 26);
    const cByteView header(bytes);
    const uint32_t channels = header.U16Be(12), height = header.U32Be(14), width = header.U32Be(18),
                   bits = header.U16Be(22);
    if (height > kLongestSide || width > kLongestSide || channels > kMostChannels || bits > kMostBits)
        return {};
    uint64_t at = header.Size();
    uint32_t sectionSize = 0;
    for (int section = 0; section < 3; ++section) {
        const std::vector<uint8_t> length = ReadAllOf(stream, at, 4);
        if (length.empty())
            return {sFileLength::kEndIsMissing};
        sectionSize = cByteView(length).U32Be(0);
        at += 4 + uint64_t{sectionSize};
    }
    const std::vector<uint8_t> compression = ReadAllOf(stream, at, 2);
    if (compression.empty() || cByteView(compression).U16Be(0) > kDeflatedDifferences)
        return {sFileLength::kEndIsMissing};

    const uint64_t rows = uint64_t{channels} * height;
    switch (cByteView(compression).U16Be(0)) {
    case kNone: // without layers nothing but zeros stands here, which free space has, too
        return {at + 2 + rows * DivideUp(width * bits, 8), sectionSize == 0 ? 0 : at};
    case kRunLengths: {
        const std::vector<uint8_t> lengths = ReadAllOf(stream, at + 2, 2 * rows);
        uint64_t end = at + 2 + 2 * rows;
        for (cByteView row(lengths); !row.IsEmpty(); row = row.Sub(2))
            end += row.U16Be(0);
        return {lengths.empty() ? sFileLength::kEndIsMissing : end, at};
    }
    default:
        return {0, at};
    }
}

} // namespace tessaro
