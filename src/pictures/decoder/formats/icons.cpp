// Files of icons in several sizes, of which the largest is the page.
//
//   ICO    4  u16 count
//          6  16 bytes for each icon: 0 width (0 is 256), 6 u16 bits, 8 u32 length, 12 u32 offset
//
//   ICNS   8  the icons: 4 letters of a type, big-endian u32 length with these 8 bytes, data

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

namespace tessaro {
namespace {

// False when it is neither a PNG nor a JPEG 2000.
bool ReadEmbedded(cByteView bytes, cRowSink &sink)
{
    const std::optional<ePictureFormat> format = RecognisePicture(bytes);
    if (format != ePictureFormat::Png && format != ePictureFormat::Jpeg2000)
        return false;
    cPictureInput input(bytes);
    ReadPage(*format, input, 0, sink);
    return true;
}

struct sIcnsType {
    std::string_view type;
    int side;
    std::string_view mask{}; // the type that holds its alpha
};

// The largest first.
constexpr sIcnsType kIcnsTypes[] = {{"ic10", 1024},        {"ic09", 512},        {"ic14", 512},
                                    {"ic08", 256},         {"ic13", 256},        {"ic07", 128},
                                    {"it32", 128, "t8mk"}, {"ic12", 64},         {"icp6", 64},
                                    {"ih32", 48, "h8mk"},  {"ic11", 32},         {"ic05", 32},
                                    {"icp5", 32, "l8mk"},  {"il32", 32, "l8mk"}, {"ic04", 16},
                                    {"icp4", 16, "s8mk"},  {"is32", 16, "s8mk"}};

std::vector<uint8_t> FindIcnsEntry(cPictureInput &input, std::string_view type)
{
    for (uint64_t at = 8;;) {
        const cByteView head = input.Get(at, 8);
        const uint32_t length = head.U32Be(4);
        if (length < 8)
            return {};
        if (head.Sub(0, 4).Text() == type)
            return input.Copy(at + 8, length - 8);
        at += length;
    }
}

// A code below 128 is followed by code + 1 plain bytes, any other by one byte that stands code - 125 times.
std::vector<uint8_t> UnpackIcnsRuns(cByteView packed, size_t length)
{
    std::vector<uint8_t> bytes;
    for (size_t at = 0; packed.Has(at, 2) && bytes.size() < length;) {
        const size_t code = packed.U8(at++);
        const cByteView data = packed.Sub(at, code < 128 ? code + 1 : 1);
        if (code < 128)
            bytes.insert(bytes.end(), data.begin(), data.end());
        else
            bytes.insert(bytes.end(), code - 125, data.U8(0));
        at += data.Size();
    }
    return bytes;
}

// All of one channel, then the next; or plain pixels, when they are just that many bytes.
void ReadIcnsBitmap(cByteView data, cByteView mask, int side, cRowSink &sink)
{
    const auto count = size_t(side * side);
    const bool hasAlpha = data.StartsWith("ARGB");
    if (hasAlpha || side == 128)
        data = data.Sub(4);
    const bool isPlain = !hasAlpha && data.Size() == 4 * count;
    const std::vector<uint8_t> unpacked = UnpackIcnsRuns(data, 4 * count);
    const cByteView planes = cByteView(unpacked).Sub(hasAlpha ? count : 0);
    if (hasAlpha)
        mask = unpacked;

    std::vector<uint32_t> pixels;
    for (size_t i = 0; i < count && (isPlain || planes.Has(2 * count + i, 1)); ++i) {
        const uint32_t colour = isPlain
                                    ? RgbAt(data, 4 * i + 1)
                                    : PixelOf(planes.U8(i), planes.U8(count + i), planes.U8(2 * count + i));
        pixels.push_back(mask.Has(i, 1) ? (colour & 0xFFFFFF) | uint32_t{mask.U8(i)} << 24 : colour);
    }
    if (!pixels.empty() && sink.Begin({{side, side}}))
        sink.PutAll(pixels);
}

} // namespace

void ReadIco(cPictureInput &input, cRowSink &sink)
{
    const std::vector<uint8_t> directory = input.Copy(6, 16u * input.Get(4, 2).U16(0));
    const auto rank = [&](cByteView entry) {
        const bool isWhole = uint64_t{entry.U32(12)} + entry.U32(8) <= input.GetSize();
        return std::tuple(isWhole, uint8_t(entry.U8(0) - 1), entry.U16(6));
    };
    cByteView best = directory;
    for (cByteView entry = directory; entry.Has(0, 16); entry = entry.Sub(16)) {
        if (rank(entry) > rank(best))
            best = entry;
    }
    if (!ReadEmbedded(input.Get(best.U32(12), best.U32(8)), sink)) {
        input.Seek(best.U32(12));
        ReadIconBitmap(input, sink);
    }
}

void ReadIcns(cPictureInput &input, cRowSink &sink)
{
    for (const auto &[type, side, mask] : kIcnsTypes) {
        const std::vector<uint8_t> data = FindIcnsEntry(input, type);
        if (!ReadEmbedded(data, sink) && (!mask.empty() || cByteView(data).StartsWith("ARGB")))
            ReadIcnsBitmap(data, FindIcnsEntry(input, mask), side, sink);
        if (sink.HasBegun())
            return;
    }
}

} // namespace tessaro
