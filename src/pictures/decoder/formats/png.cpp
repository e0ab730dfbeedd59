// PNG, by libpng. Its reader for data that trickles in gives every row that a cut file holds.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/formats/long_jump.h"
#include "pictures/decoder/readers.h"

#include <png.h>

namespace tessaro {
namespace {

// Feeds a PNG piece by piece to libpng's progressive reader, which calls back with the header
// first and then with rows. Rows of a plain file go to the sink at once; those of an interlaced
// one are merged in pixels_ and put together after the feeding has stopped. Errors, a refusal by
// the sink and the regular end all leave by longjmp to failure_, so Read reaches its last step in
// each case and keeps what came before.
class cPngReader {
public:
    explicit cPngReader(cRowSink &sink)
        : sink_(sink), png_(png_create_read_struct(
                           PNG_LIBPNG_VER_STRING, this,
                           [](png_structp png, png_const_charp) { std::longjmp(Of(png).failure_, 1); },
                           [](png_structp, png_const_charp) {})),
          info_(png_create_info_struct(png_))
    {
    }
    cPngReader(const cPngReader &) = delete;
    cPngReader &operator=(const cPngReader &) = delete;
    ~cPngReader() { png_destroy_read_struct(&png_, &info_, nullptr); }

    void Read(cPictureInput &input)
    {
        // Without a png_ there is no info_ either, so one test covers both.
        if (!info_)
            return;
        // Data with a wrong checksum is used all the same, instead of ending the picture.
        png_set_crc_action(png_, PNG_CRC_QUIET_USE, PNG_CRC_QUIET_USE);
        // The last callback raises an error only to leave the feeding loop at the picture's end,
        // so whatever follows is not read.
        png_set_progressive_read_fn(
            png_, this, [](png_structp png, png_infop) { Of(png).OnHeader(); },
            [](png_structp png, png_bytep row, png_uint_32 y, int) { Of(png).OnRow(row, y); },
            [](png_structp png, png_infop) { png_error(png, "the end"); });
        RunsThrough(failure_, [&] {
            while (const size_t count = input.Read(piece_.data(), piece_.size()))
                png_process_data(png_, info_, piece_.data(), count);
        });
        if (isInterlaced_ && hasRows_)
            sink_.PutAll(pixels_);
    }

private:
    static cPngReader &Of(png_structp png) { return *static_cast<cPngReader *>(png_get_error_ptr(png)); }

    void OnHeader()
    {
        size_ = PageSizeOf(png_get_image_width(png_, info_), png_get_image_height(png_, info_));
        if (!sink_.Begin({size_}))
            png_error(png_, "not wanted");
        // These settings bring every kind of PNG to 4 bytes a pixel: blue, green, red, alpha. They
        // must precede png_read_update_info, which puts them into effect.
        png_set_expand(png_);
        png_set_scale_16(png_);
        png_set_gray_to_rgb(png_);
        png_set_add_alpha(png_, 0xFF, PNG_FILLER_AFTER);
        png_set_bgr(png_);
        isInterlaced_ = png_set_interlace_handling(png_) > 1;
        png_read_update_info(png_, info_);
        pixels_.assign(size_t(isInterlaced_ ? size_.Pixels() : size_.width), kMissingPixel);
    }

    // Each pass of an interlaced file sharpens the whole picture.
    void OnRow(png_bytep row, size_t y)
    {
        // The library passes a null row where an interlace pass changes nothing.
        if (!row || y >= size_t(size_.height))
            return;
        uint32_t *place = &pixels_[isInterlaced_ ? y * size_t(size_.width) : 0];
        // Overwrites only the pixels that this pass brings, so place must still hold the earlier
        // passes.
        png_progressive_combine_row(png_, reinterpret_cast<png_bytep>(place), row);
        hasRows_ = true;
        if (!isInterlaced_)
            sink_.Put(int(y), pixels_);
    }

    cRowSink &sink_;
    std::jmp_buf failure_{};
    // Must stay declared before info_, which is created from it.
    png_structp png_;
    png_infop info_;
    std::vector<uint8_t> piece_ = std::vector<uint8_t>(64 << 10);
    sPageSize size_;
    std::vector<uint32_t> pixels_; // one row, or all of an interlaced file
    bool isInterlaced_ = false;
    bool hasRows_ = false;
};

} // namespace

void ReadPng(cPictureInput &input, cRowSink &sink) { cPngReader(sink).Read(input); }

} // namespace tessaro
