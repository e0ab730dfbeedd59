// TGA.
//
//    0  length of the name      3  u16 first colour, u16 colours, bits of a colour      16  bits of a pixel
//    1  1 with a palette       12  u16 width, u16 height                                17  bits of alpha,
//    2  1 palette, 2 colours, 3 grey; 8 more with runs           plus 0x10 from the right, 0x20 from the top
//
// Name, palette and pixels follow from 18 on. A packet begins with its number of pixels less 1, and with the
// highest bit set when they are all the same and only the first is stored.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

namespace tessaro {
namespace {

uint32_t ColourOf(cByteView bytes, bool hasAlpha)
{
    if (bytes.Size() == 2) {
        const uint32_t value = bytes.U16(0);
        return PixelOf((value >> 10 & 31) * 255 / 31, (value >> 5 & 31) * 255 / 31, (value & 31) * 255 / 31);
    }
    return bytes.Size() == 4 && hasAlpha ? bytes.U32(0) : BgrAt(bytes, 0);
}

class cTgaPixels {
public:
    cTgaPixels(cPictureInput &input, cByteView head)
        : input_(input), type_(head.U8(2) & 7), hasRuns_((head.U8(2) & 8) != 0),
          hasAlpha_((head.U8(17) & 15) != 0), pixelBytes_((head.U8(16) + 7u) / 8)
    {
        input.Seek(18u + head.U8(0));
        if (head.U8(1) == 0)
            return;
        palette_.resize(head.U16(3), kBlackPixel);
        for (int i = 0; i < head.U16(5); ++i)
            palette_.push_back(ColourOf(input.Take((head.U8(7) + 7u) / 8), hasAlpha_));
    }

    // False at the end of the file. Packets may reach over the ends of rows.
    bool Next(uint32_t &pixel)
    {
        const bool beginsPacket = left_ == 0;
        if (beginsPacket) {
            const int code = hasRuns_ ? input_.NextByte() : 0;
            left_ = (code & 0x7F) + 1;
            isRun_ = code >= 0x80;
        }
        --left_;
        if (beginsPacket || !isRun_) {
            const cByteView bytes = input_.Take(pixelBytes_);
            if (bytes.IsEmpty() || bytes.Size() < pixelBytes_)
                return false;
            last_ = Convert(bytes);
        }
        pixel = last_;
        return true;
    }

private:
    uint32_t Convert(cByteView bytes) const
    {
        if (type_ == 1)
            return LookUp(palette_, bytes.Size() == 1 ? bytes.U8(0) : bytes.U16(0));
        if (type_ == 3)
            return GreyPixel(bytes.U8(0), bytes.Size() == 2 ? bytes.U8(1) : 255);
        return ColourOf(bytes, hasAlpha_);
    }

    cPictureInput &input_;
    const int type_;
    const bool hasRuns_;
    const bool hasAlpha_;
    const size_t pixelBytes_;
    std::vector<uint32_t> palette_;
    int left_ = 0; // of the packet
    bool isRun_ = false;
    uint32_t last_ = 0;
};

} // namespace

void ReadTga(cPictureInput &input, cRowSink &sink)
{
    const std::vector<uint8_t> header = input.Copy(0, 18);
    const cByteView head = header;
    constexpr int kOrientations[] = {4, 3, 1, 2};
    const sPageSize size{head.U16(12), head.U16(14)};
    if (!sink.Begin({size, kOrientations[head.U8(17) >> 4 & 3]}))
        return;
    cTgaPixels pixels(input, head);
    std::vector<uint32_t> row(size_t(size.width));
    for (int y = 0; y < size.height; ++y) {
        if (!std::ranges::all_of(row, [&](uint32_t &pixel) { return pixels.Next(pixel); }))
            return;
        sink.Put(y, row);
    }
}

} // namespace tessaro
