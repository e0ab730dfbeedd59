// BMP, and DIB, which is the same without the first 14 bytes ("BM", and at 10 where the rows begin).
//
//    0  u32 size of this header      12  u16 planes      16  u32 coding       32  u32 colours in the palette
//    4  i32 width                    14  u16 bits        40  masks of red, green, blue and alpha
//    8  i32 height: rows go up unless it is negative
//
// The header of 12 bytes has sides of 16 bits, and 3 bytes for a colour instead of 4. Rows are padded to 4
// bytes.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <array>

namespace tessaro {
namespace {

enum eCoding : uint32_t { kPlain, kRuns8, kRuns4, kMasks, kMasksWithAlpha = 6 };

struct sBitmap {
    sPageSize size;
    bool isTopDown = false;
    unsigned bits = 0;
    uint32_t coding = kPlain;
    std::array<uint32_t, 4> masks{};
    std::vector<uint32_t> palette;

    int RowAt(int index) const { return isTopDown ? index : size.height - 1 - index; }
    size_t RowBytes(unsigned bitsOfPixel) const { return (size_t(size.width) * bitsOfPixel + 31) / 32 * 4; }
};

// Leaves the input behind the palette.
std::optional<sBitmap> ReadHeader(cPictureInput &input)
{
    const uint64_t start = input.Tell();
    const cByteView head = input.Get(start, 56);
    const bool isOld = head.U32(0) == 12;
    const int64_t height = isOld ? head.U16(6) : int32_t(head.U32(8));
    sBitmap bitmap;
    bitmap.size = PageSizeOf(isOld ? head.U16(4) : head.U32(4), uint64_t(std::abs(height)));
    bitmap.isTopDown = height < 0;
    bitmap.bits = head.U16(isOld ? 10 : 14);
    bitmap.coding = isOld ? kPlain : head.U32(16);

    uint64_t headerSize = head.U32(0);
    if (bitmap.coding == kMasks || bitmap.coding == kMasksWithAlpha) {
        headerSize = std::max<uint64_t>(headerSize, bitmap.coding == kMasks ? 52 : 56);
        bitmap.masks = {head.U32(40), head.U32(44), head.U32(48), headerSize >= 56 ? head.U32(52) : 0};
    } else if (bitmap.coding > kMasks) {
        return std::nullopt;
    } else {
        bitmap.masks = bitmap.bits == 16 ? std::array{0x7C00u, 0x3E0u, 0x1Fu, 0u}
                                         : std::array{0xFF0000u, 0xFF00u, 0xFFu, 0u};
    }
    if (bitmap.bits > 32 || (!std::has_single_bit(bitmap.bits) && bitmap.bits != 24))
        return std::nullopt;

    const uint32_t stated = isOld ? 0 : std::min(head.U32(32), 256u);
    const size_t colours = stated == 0 && bitmap.bits <= 8 ? 1u << bitmap.bits : stated;
    const size_t entry = isOld ? 3 : 4;
    input.Seek(start + headerSize);
    const cByteView table = input.Take(colours * entry);
    for (size_t i = 0; i < colours; ++i)
        bitmap.palette.push_back(BgrAt(table, i * entry));
    return bitmap;
}

uint32_t Masked(uint32_t value, uint32_t mask, uint32_t without)
{
    if (mask == 0)
        return without;
    const int shift = std::countr_zero(mask);
    return mask >> shift == 0xFF ? value >> shift & 0xFF : ToByte((value & mask) >> shift, mask >> shift);
}

uint32_t PixelAt(const sBitmap &bitmap, cByteView row, size_t x)
{
    if (bitmap.bits <= 8)
        return LookUp(bitmap.palette, PackedAt(row, x, bitmap.bits));
    if (bitmap.bits == 24)
        return BgrAt(row, 3 * x);
    const uint32_t value = bitmap.bits == 16 ? row.U16(2 * x) : row.U32(4 * x);
    const auto &[red, green, blue, alpha] = bitmap.masks;
    return PixelOf(Masked(value, red, 0), Masked(value, green, 0), Masked(value, blue, 0),
                   Masked(value, alpha, 255));
}

// A pixel whose bit is set in the mask is transparent.
void PutPlainRows(cPictureInput &input, const sBitmap &bitmap, cByteView mask, cRowSink &sink)
{
    std::vector<uint32_t> row(size_t(bitmap.size.width));
    for (int index = 0; index < bitmap.size.height; ++index) {
        const cByteView bytes = input.Take(bitmap.RowBytes(bitmap.bits));
        if (bytes.Size() * 8 < row.size() * bitmap.bits)
            return;
        const cByteView hidden = mask.Sub(size_t(index) * bitmap.RowBytes(1));
        for (size_t x = 0; x < row.size(); ++x)
            row[x] = PackedAt(hidden, x, 1) ? 0 : PixelAt(bitmap, bytes, x);
        sink.Put(bitmap.RowAt(index), row);
    }
}

// Pairs of a count and a colour. With a count of 0 the second byte is: 0 end of the row, 1 end of the
// picture, 2 a jump, or else the number of plain pixels that follow. What is jumped over has the first
// colour.
void PutRunRows(cPictureInput &input, const sBitmap &bitmap, cRowSink &sink)
{
    const unsigned bits = bitmap.coding == kRuns8 ? 8 : 4;
    const uint32_t blank = LookUp(bitmap.palette, 0);
    std::vector<uint32_t> row(size_t(bitmap.size.width), blank);
    size_t x = 0;
    int index = 0;
    const auto endRows = [&](int count) {
        for (; count > 0 && index < bitmap.size.height; --count) {
            sink.Put(bitmap.RowAt(index++), row);
            std::ranges::fill(row, blank);
        }
    };
    const auto put = [&](cByteView bytes, size_t count, size_t period) {
        for (size_t i = 0; i < count && x < row.size(); ++i)
            row[x++] = LookUp(bitmap.palette, PackedAt(bytes, i % period, bits));
    };

    for (cByteView pair; index < bitmap.size.height && (pair = input.Take(2)).Size() == 2;) {
        const uint8_t second = pair.U8(1);
        if (pair.U8(0) > 0) {
            put(pair.Sub(1), pair.U8(0), 8 / bits);
        } else if (second == 0) {
            endRows(1);
            x = 0;
        } else if (second == 1) {
            endRows(bitmap.size.height);
        } else if (second == 2) {
            const cByteView jump = input.Take(2);
            x += jump.U8(0);
            endRows(jump.U8(1));
        } else {
            put(input.Take((second * bits + 15) / 16 * 2), second, second);
        }
    }
}

void PutRows(cPictureInput &input, const std::optional<sBitmap> &bitmap, cRowSink &sink)
{
    if (!bitmap || !sink.Begin({bitmap->size}))
        return;
    if (bitmap->coding == kRuns8 || bitmap->coding == kRuns4)
        PutRunRows(input, *bitmap, sink);
    else
        PutPlainRows(input, *bitmap, {}, sink);
}

bool HasAlpha(cByteView pixels)
{
    for (size_t at = 3; at < pixels.Size(); at += 4) {
        if (pixels.U8(at) != 0)
            return true;
    }
    return false;
}

} // namespace

void ReadBmp(cPictureInput &input, cRowSink &sink)
{
    const uint32_t rowsAt = input.Take(14).U32(10);
    const std::optional<sBitmap> bitmap = ReadHeader(input);
    if (rowsAt != 0)
        input.Seek(rowsAt);
    PutRows(input, bitmap, sink);
}

void ReadDib(cPictureInput &input, cRowSink &sink) { PutRows(input, ReadHeader(input), sink); }

void ReadIconBitmap(cPictureInput &input, cRowSink &sink)
{
    std::optional<sBitmap> bitmap = ReadHeader(input);
    if (!bitmap)
        return;
    bitmap->size.height /= 2;
    if (!sink.Begin({bitmap->size}))
        return;
    const uint64_t length = bitmap->RowBytes(bitmap->bits) * size_t(bitmap->size.height);
    std::vector<uint8_t> mask;
    if (bitmap->bits == 32 && HasAlpha(input.Get(input.Tell(), length)))
        bitmap->masks[3] = 0xFF000000;
    else
        mask = input.Copy(input.Tell() + length, bitmap->RowBytes(1) * size_t(bitmap->size.height));
    PutPlainRows(input, *bitmap, mask, sink);
}

} // namespace tessaro
