#include "rawdetect/metadata/jpeg.h"

namespace tessaro {
namespace {

constexpr uint8_t kStartOfImage = 0xD8, kEndOfImage = 0xD9, kStartOfScan = 0xDA, kExif = 0xE1;
constexpr uint64_t kMostFillBytes = 65536;
constexpr size_t kPiece = 65536;

// FF 00 is a coded FF, FF D0 to D7 are restarts, and FF may stand before any marker to fill.
bool EndsScan(uint8_t code) { return code != 0 && code != 0xFF && (code & 0xF8) != 0xD0; }

std::optional<uint64_t> FindMarkerBehindScan(cFileIOTarget &stream, uint64_t from)
{
    for (;;) {
        const std::vector<uint8_t> piece = ReadUpTo(stream, from, kPiece);
        if (piece.size() < 2)
            return std::nullopt;
        const std::string_view text = cByteView(piece).Sub(0, piece.size() - 1).Text();
        for (size_t at = text.find('\xFF'); at != text.npos; at = text.find('\xFF', at + 1)) {
            if (EndsScan(piece[at + 1]))
                return from + at;
        }
        from += text.size();
    }
}

} // namespace

sJpegSegments ReadJpegSegments(cFileIOTarget &stream)
{
    sJpegSegments found;
    const auto endWith = [&found](eJpegWalk result) {
        found.result = result;
        return found;
    };
    if (!cByteView(ReadUpTo(stream, 0, 2)).StartsWith("\xFF\xD8"))
        return endWith(eJpegWalk::NoJpeg);

    constexpr int kMostSegments = 1024;
    int segments = 0;
    for (uint64_t at = 2, fillBytes = 0;;) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 8);
        const cByteView marker(bytes);
        const uint8_t code = marker.U8(1);
        if (marker.Size() < 2)
            return endWith(eJpegWalk::EndsEarly);
        fillBytes = code == 0xFF ? fillBytes + 1 : 0;
        if (marker.U8(0) != 0xFF || code == kEndOfImage || fillBytes > kMostFillBytes ||
            (fillBytes == 0 && ++segments > kMostSegments))
            return endWith(eJpegWalk::Broken);
        if (code == kStartOfScan) {
            found.scanStart = at;
            return endWith(eJpegWalk::ScanFound);
        }
        const uint16_t length = marker.U16Be(2);
        if (code == kExif && length > 8 && marker.Sub(4).StartsWith("Exif")) {
            found.exifStart = at + 10;
            found.exifLength = length - 8u;
        }
        at += fillBytes > 0 ? 1 : 2 + uint64_t{length};
    }
}

std::optional<uint64_t> FindJpegEnd(cFileIOTarget &stream, uint64_t scanStart)
{
    uint64_t scanEnd = scanStart;
    for (uint64_t at = scanStart;;) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 4);
        const cByteView marker(bytes);
        const uint8_t code = marker.U8(1);
        // Foreign data has taken the place of the rest, and only looked like a segment.
        if (marker.U8(0) != 0xFF || code == 0)
            return scanEnd + 2;
        if (code == kEndOfImage)
            return at + 2;
        if (code == kStartOfImage)
            return at;
        at += code == 0xFF ? 1 : 2 + uint64_t{marker.U16Be(2)};
        if (code == kStartOfScan) {
            const std::optional<uint64_t> next = FindMarkerBehindScan(stream, at);
            if (!next)
                return std::nullopt;
            at = scanEnd = *next;
        }
    }
}

} // namespace tessaro
