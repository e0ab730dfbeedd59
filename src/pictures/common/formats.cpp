#include "pictures/common/formats.h"

#include <algorithm>

namespace tessaro {
namespace {

using enum ePictureFormat;

struct sSignature {
    template <size_t Size>
    constexpr sSignature(ePictureFormat of, const char (&text)[Size], size_t where = 0)
        : format(of), bytes(text, Size - 1), at(where)
    {
    }

    ePictureFormat format;
    std::string_view bytes;
    size_t at;
};

constexpr sSignature kSignatures[] = {
    {Dicom, "DICM", 128}, // first, because what stands before it may be the head of a TIFF
    {Jpeg, "\xFF\xD8\xFF"},
    {Png, "\x89PNG\r\n\x1A\n"},
    {Gif, "GIF87a"},
    {Gif, "GIF89a"},
    {Tiff, "II*\0"},
    {Tiff, "MM\0*"},
    {Tiff, "II+\0"},
    {Tiff, "MM\0+"},
    {Jpeg2000, "\0\0\0\x0CjP  \r\n\x87\n"},
    {Jpeg2000, "\xFF\x4F\xFF\x51"},
    {Jbig2, "\x97JB2\r\n\x1A\n"},
    {Xpm, "/* XPM */"},
    {CameraRaw, "ftypcrx ", 4},  // CR3
    {CameraRaw, "HEAPCCDR", 6},  // CRW
    {CameraRaw, "FUJIFILMCCD-"}, // RAF
    {CameraRaw, "IIRO\x08\0"},   // ORF
    {CameraRaw, "IIRS\x08\0"},   // ORF
    {CameraRaw, "MMOR\0\0"},     // ORF
    {CameraRaw, "IIU\0"},        // RWL, RW2
    {CameraRaw, "\0MRM"},        // MRW
    {CameraRaw, "FOVb"},         // X3F
    {CameraRaw, "IIIICwaR"},     // IIQ without a TIFF around it
};

bool IsOneOf(uint32_t value, std::initializer_list<uint32_t> values)
{
    return std::ranges::find(values, value) != values.end();
}

bool IsDib(cByteView head)
{
    const auto isSide = [](int64_t side) { return side > 0 && side <= 65535; };
    if (head.U32(0) == 12)
        return head.U16(4) > 0 && head.U16(6) > 0 && head.U16(8) == 1 && IsOneOf(head.U16(10), {1, 4, 8, 24});
    return IsOneOf(head.U32(0), {40, 52, 56, 64, 108, 124}) && isSide(int32_t(head.U32(4))) &&
           isSide(std::abs(int64_t{int32_t(head.U32(8))})) && head.U16(12) == 1 &&
           IsOneOf(head.U16(14), {1, 2, 4, 8, 16, 24, 32}) && IsOneOf(head.U32(16), {0, 1, 2, 3, 6});
}

bool IsBmp(cByteView head)
{
    return head.StartsWith("BM") && IsOneOf(head.U32(14), {12, 40, 52, 56, 64, 108, 124});
}

// Also cursors. The first picture lies behind the directory.
bool IsIco(cByteView head)
{
    return head.U16(0) == 0 && IsOneOf(head.U16(2), {1, 2}) && head.U16(4) > 0 && head.U16(4) < 256 &&
           head.U32(14) >= 40 && head.U32(14) < (1u << 26) && head.U32(18) >= 6u + 16 * head.U16(4) &&
           head.U32(18) < (1u << 26);
}

// A text may begin with the same word, but has no zero behind it.
bool IsIcns(cByteView head) { return head.StartsWith("icns") && head.U8(4) < 8 && head.U32Be(4) > 16; }

bool IsPcx(cByteView head)
{
    return head.Has(0, 128) && head.U8(0) == 10 && IsOneOf(head.U8(1), {0, 2, 3, 4, 5}) && head.U8(2) <= 1 &&
           IsOneOf(head.U8(3), {1, 2, 4, 8}) && head.U16(4) <= head.U16(8) && head.U16(6) <= head.U16(10) &&
           IsOneOf(head.U8(65), {1, 2, 3, 4}) && head.U16(66) > 0;
}

// "P6", then a comment or the width.
bool IsPnm(cByteView head)
{
    const size_t next = head.Text().find_first_not_of(" \t\r\n", 2);
    const uint8_t first = head.U8(next);
    return head.U8(0) == 'P' && head.U8(1) >= '1' && head.U8(1) <= '6' && next > 2 &&
           (first == '#' || (first >= '0' && first <= '9'));
}

bool IsTga(cByteView head)
{
    const uint32_t type = head.U8(2) & ~8u;
    const uint32_t bits = head.U8(16);
    const bool hasPalette = head.U8(1) == 1 && head.U16(5) > 0 && IsOneOf(head.U8(7), {15, 16, 24, 32});
    const bool suitsType = (type == 1 && hasPalette && IsOneOf(bits, {8, 16})) ||
                           (type == 2 && IsOneOf(bits, {15, 16, 24, 32})) ||
                           (type == 3 && IsOneOf(bits, {8, 16}));
    return head.Size() > 18 && suitsType && (hasPalette || (head.U8(1) == 0 && head.U32(3) == 0)) &&
           head.U16(12) > 0 && head.U16(14) > 0 && head.U8(17) < 0x40 && IsOneOf(head.U8(17) & 15, {0, 1, 8});
}

// Formats with a short signature or none: every field of the header has to be plausible.
constexpr std::pair<ePictureFormat, bool (*)(cByteView)> kProbes[] = {
    {Bmp, IsBmp}, {Icns, IsIcns}, {Pnm, IsPnm}, {Ico, IsIco}, {Pcx, IsPcx}, {Dib, IsDib}, {Tga, IsTga}};

} // namespace

std::optional<ePictureFormat> RecognisePicture(cByteView head)
{
    for (const sSignature &signature : kSignatures) {
        if (head.Sub(signature.at).StartsWith(signature.bytes))
            return signature.format;
    }
    for (const auto &[format, fits] : kProbes) {
        if (fits(head))
            return format;
    }
    return std::nullopt;
}

} // namespace tessaro
