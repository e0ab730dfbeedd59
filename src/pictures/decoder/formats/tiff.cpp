// TIFF, by libtiff. Each strip or tile is decoded by itself, so a damaged one costs no other.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <memory>

#include <tiffio.h>

namespace tessaro {
namespace {

// The library reports through one function for all files; a decoder process has only one.
bool hasFailed = false;

using cTiff = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

cPictureInput &InputOf(thandle_t handle) { return *static_cast<cPictureInput *>(handle); }

// Reads no directory yet, because a bad first one must not hide the others.
cTiff OpenTiff(cPictureInput &input)
{
    TIFFSetWarningHandler(nullptr);
    TIFFSetErrorHandler([](const char *, const char *, va_list) { hasFailed = true; });
    input.Seek(0);
    return {TIFFClientOpen(
                "", "rhm", &input,
                [](thandle_t file, void *buffer, tmsize_t length) {
                    return tmsize_t(InputOf(file).Read(buffer, size_t(length)));
                },
                [](thandle_t, void *, tmsize_t) { return tmsize_t{0}; },
                [](thandle_t file, toff_t to, int origin) { return InputOf(file).Seek(int64_t(to), origin); },
                [](thandle_t) { return 0; }, [](thandle_t file) { return InputOf(file).GetSize(); }, nullptr,
                nullptr),
            TIFFClose};
}

// The library gives red in the lowest byte, and colours multiplied by their alpha.
uint32_t PixelOfRaster(uint32_t raster)
{
    const uint32_t alpha = TIFFGetA(raster);
    if (alpha == 255)
        return PixelOf(TIFFGetR(raster), TIFFGetG(raster), TIFFGetB(raster));
    return PixelOf(ToByte(TIFFGetR(raster), alpha), ToByte(TIFFGetG(raster), alpha),
                   ToByte(TIFFGetB(raster), alpha), alpha);
}

// Of a strip or a tile; a huge one is taken in several bands.
sPageSize GetBlockSize(TIFF *tiff, sPageSize page)
{
    constexpr int kMostBandPixels = 64 << 20;
    auto width = uint32_t(page.width);
    auto height = uint32_t(page.height);
    if (TIFFIsTiled(tiff)) {
        TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_TILELENGTH, &height);
    } else {
        TIFFGetField(tiff, TIFFTAG_ROWSPERSTRIP, &height);
    }
    return {int(std::clamp(width, 1u, uint32_t(page.width))),
            int(std::clamp(height, 1u, uint32_t(std::min(page.height, kMostBandPixels / page.width))))};
}

// The rows of the block that could be decoded. Behind a failure the library leaves one colour.
std::vector<uint32_t> ReadBlock(TIFFRGBAImage &image, int left, int top, sPageSize size)
{
    std::vector<uint32_t> block(size_t(size.Pixels()));
    image.col_offset = left;
    image.row_offset = top;
    hasFailed = false;
    if (!TIFFRGBAImageGet(&image, block.data(), uint32_t(size.width), uint32_t(size.height)) || hasFailed) {
        const auto filler = std::find_if(block.rbegin(), block.rend(),
                                         [last = block.back()](uint32_t pixel) { return pixel != last; });
        block.resize(size_t((block.rend() - filler) / size.width * size.width));
    }
    return block;
}

void PutRows(TIFFRGBAImage &image, sPageSize page, cRowSink &sink)
{
    const sPageSize block = GetBlockSize(image.tif, page);
    const auto pageWidth = size_t(page.width);
    std::vector<uint32_t> band;
    for (int top = sink.GetFirstRow() / block.height * block.height; top < sink.GetEndRow();
         top += block.height) {
        band.clear();
        for (int left = 0; left < page.width; left += block.width) {
            const sPageSize size{std::min(block.width, page.width - left),
                                 std::min(block.height, page.height - top)};
            const std::vector<uint32_t> raster = ReadBlock(image, left, top, size);
            const auto width = size_t(size.width);
            band.resize(std::max(band.size(), raster.size() / width * pageWidth), kMissingPixel);
            for (size_t y = 0; y < raster.size() / width; ++y)
                std::ranges::transform(std::span(raster).subspan(y * width, width),
                                       &band[y * pageWidth + size_t(left)], PixelOfRaster);
        }
        for (size_t y = 0; y < band.size() / pageWidth; ++y)
            sink.Put(top + int(y), std::span(band).subspan(y * pageWidth, pageWidth));
    }
}

} // namespace

int CountTiffPages(cPictureInput &input)
{
    const cTiff tiff = OpenTiff(input);
    return tiff ? int(TIFFNumberOfDirectories(tiff.get())) : 0;
}

void ReadTiff(cPictureInput &input, int page, cRowSink &sink)
{
    const cTiff tiff = OpenTiff(input);
    TIFFRGBAImage image{};
    char complaint[1024];
    if (!tiff || !TIFFSetDirectory(tiff.get(), tdir_t(page)) ||
        !TIFFRGBAImageBegin(&image, tiff.get(), 0, complaint))
        return;
    const std::unique_ptr<TIFFRGBAImage, decltype(&TIFFRGBAImageEnd)> ending(&image, TIFFRGBAImageEnd);
    image.req_orientation = image.orientation; // rows as they are stored
    const sPageSize size = PageSizeOf(image.width, image.height);
    if (sink.Begin({size, image.orientation}))
        PutRows(image, size, sink);
}

} // namespace tessaro
