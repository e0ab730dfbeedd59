// PCX.
//
//    2  1 for runs        4  u16 left, top, right, bottom      65  planes
//    3  bits in a plane  16  16 colours of 3 bytes             66  u16 bytes of one plane of a row
//
// Rows begin at 128. A byte from C0 on says how often the next one stands. 256 colours stand at the end of
// the file, behind the byte 12.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

namespace tessaro {
namespace {

std::vector<uint32_t> ReadPalette(cPictureInput &input, cByteView head, unsigned bits)
{
    if (bits == 1)
        return {kBlackPixel, kWhitePixel};
    const cByteView tail = input.Get(input.GetSize() - 769, 769);
    std::vector<uint32_t> palette;
    for (uint32_t i = 0; i < 256; ++i) {
        // A cut file has lost its colours, but grey may show what it was.
        palette.push_back(bits < 8           ? RgbAt(head, 16 + 3 * i)
                          : tail.U8(0) == 12 ? RgbAt(tail, 1 + 3 * i)
                                             : GreyPixel(i));
    }
    return palette;
}

// What a run has beyond this row stays in `bytes`, for the next.
bool UnpackRow(cPictureInput &input, bool hasRuns, size_t length, std::vector<uint8_t> &bytes)
{
    while (bytes.size() < length) {
        const int first = input.NextByte();
        const bool isRun = hasRuns && first >= 0xC0;
        const int value = isRun ? input.NextByte() : first;
        if (value == cPictureInput::kEnd)
            return false;
        bytes.insert(bytes.end(), isRun ? size_t(first & 0x3F) : 1, uint8_t(value));
    }
    return true;
}

} // namespace

void ReadPcx(cPictureInput &input, cRowSink &sink)
{
    const std::vector<uint8_t> header = input.Copy(0, 128);
    const cByteView head = header;
    const sPageSize size{head.U16(8) - head.U16(4) + 1, head.U16(10) - head.U16(6) + 1};
    const unsigned bits = head.U8(3);
    const unsigned planes = head.U8(65);
    const size_t planeBytes = head.U16(66);
    const bool isDirect = bits == 8 && planes >= 3;
    if (!std::has_single_bit(bits) || planes == 0 || (!isDirect && bits * planes > 8) || !sink.Begin({size}))
        return;

    const std::vector<uint32_t> palette = ReadPalette(input, head, bits * planes);
    std::vector<uint8_t> bytes;
    std::vector<uint32_t> row(size_t(size.width));
    input.Seek(128);
    for (int y = 0; y < size.height && UnpackRow(input, head.U8(2) == 1, planes * planeBytes, bytes); ++y) {
        for (size_t x = 0; x < row.size(); ++x) {
            const auto at = [&](size_t plane) {
                return PackedAt(cByteView(bytes).Sub(plane * planeBytes), x, bits);
            };
            uint32_t index = 0;
            for (unsigned plane = 0; !isDirect && plane < planes; ++plane)
                index |= at(plane) << plane * bits;
            row[x] = isDirect ? PixelOf(at(0), at(1), at(2), planes > 3 ? at(3) : 255) : palette[index];
        }
        sink.Put(y, row);
        bytes.erase(bytes.begin(), bytes.begin() + ptrdiff_t(planes * planeBytes));
    }
}

} // namespace tessaro
