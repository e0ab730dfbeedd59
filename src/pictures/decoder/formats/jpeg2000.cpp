// JPEG 2000, by OpenJPEG: files and bare code streams. A cut tile is all there, less sharp.
//
// The library makes lost tiles black, and gives up at foreign bytes and at most cuts; so we follow the chain
// of tile parts first. A code stream is a row of segments, each a marker and its u16 length. Numbers are
// big-endian.
//
//   FF4F FF51   8 width, height   16 left, top   24 of a tile: width, height   32 of the first: left, top
//   FF90        4 u16 tile        6 u32 length of this part of it, with its data; 0 for all the rest
//   FF93        ends the segments of a tile part; has no length, and the data follows
//   FFD9        the end

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <map>
#include <memory>
#include <set>

#include <openjpeg.h>

namespace tessaro {
namespace {

cPictureInput &InputOf(void *data) { return *static_cast<cPictureInput *>(data); }

constexpr uint16_t kTilePart = 0xFF90, kTileData = 0xFF93, kEndOfStream = 0xFFD9;

// Which tiles a file has, and where its chain of tile parts breaks off.
class cTileMap {
public:
    explicit cTileMap(cPictureInput &input) : input_(input), end_(input.GetSize())
    {
        uint64_t at = FindCodeStream(input);
        head_ = input.Copy(at, 40);
        for (at = SkipSegments(at + 2, kTilePart); IsTilePartWithData(at);) {
            const cByteView part = input.Get(at, 10);
            tiles_.insert(part.U16Be(4));
            if (part.U32Be(6) == 0)
                return;
            if (at + part.U32Be(6) > end_)
                Patch(at + 6, end_ - at, 4);
            at = std::min(at + part.U32Be(6), end_);
        }
        if (!tiles_.empty()) {
            Patch(at, kEndOfStream, 2);
            end_ = at + 2;
        }
    }

    // Of the file as the library is to see it: its last tile part is as long as what is left of it, and the
    // end marker follows.
    uint64_t GetMendedSize() const { return end_; }
    size_t ReadMended(uint64_t at, std::span<uint8_t> buffer) const
    {
        input_.Seek(at);
        size_t count = input_.Read(buffer.data(), buffer.size());
        for (const auto &[place, byte] : patches_) {
            if (place >= at && place - at < buffer.size() && place - at <= count) {
                buffer[place - at] = byte;
                count += place - at == count;
            }
        }
        return count;
    }

    // Of a row of the picture at that size.
    void MarkLost(std::span<uint32_t> row, int y, sPageSize size) const
    {
        const uint64_t across = CountTiles(0);
        if (tiles_.empty() || tiles_.size() >= across * CountTiles(4))
            return;
        const uint64_t first = TileAt(4, y, size.height) * across;
        for (int x = 0; x < size.width; ++x) {
            if (!tiles_.contains(first + TileAt(0, x, size.width)))
                row[size_t(x)] = kMissingPixel;
        }
    }

private:
    // A file is a row of boxes: u32 length, type.
    static uint64_t FindCodeStream(cPictureInput &input)
    {
        uint64_t at = 0;
        for (cByteView box; (box = input.Get(at, 8)).U8(0) != 0xFF; at += box.U32Be(0)) {
            if (box.Sub(4).StartsWith("jp2c") || box.U32Be(0) < 8)
                return at + (box.U32Be(0) == 1 ? 16 : 8);
        }
        return at;
    }

    // Answers where the marker stands, or else the first bytes that are no segment.
    uint64_t SkipSegments(uint64_t at, uint16_t marker) const
    {
        for (cByteView segment; (segment = input_.Get(at, 4)).U8(0) == 0xFF && segment.U16Be(0) != marker;)
            at += 2 + segment.U16Be(2);
        return at;
    }

    // False also for one that is cut off within its header.
    bool IsTilePartWithData(uint64_t at) const
    {
        return input_.Get(at, 2).U16Be(0) == kTilePart && SkipSegments(at, kTileData) + 2 < end_;
    }

    void Patch(uint64_t at, uint64_t number, int bytes)
    {
        while (bytes-- > 0)
            patches_[at++] = uint8_t(number >> 8 * bytes);
    }

    // The axis is 0 for columns and 4 for rows.
    uint64_t Field(size_t at, size_t axis) const { return cByteView(head_).U32Be(at + axis); }
    uint64_t CountTiles(size_t axis) const { return TileOf(axis, Field(8, axis) - 1) + 1; }
    uint64_t TileAt(size_t axis, int pixel, int pixels) const
    {
        return TileOf(axis, Field(16, axis) +
                                (Field(8, axis) - Field(16, axis)) * uint64_t(pixel) / uint64_t(pixels));
    }
    uint64_t TileOf(size_t axis, uint64_t place) const
    {
        return (place - Field(32, axis)) / std::max<uint64_t>(Field(24, axis), 1);
    }

    cPictureInput &input_;
    uint64_t end_;
    std::map<uint64_t, uint8_t> patches_;
    std::vector<uint8_t> head_;
    std::set<uint64_t> tiles_;
};

class cJpeg2000Reader {
public:
    explicit cJpeg2000Reader(cPictureInput &input)
        : stream_(opj_stream_create(64 << 10, OPJ_TRUE), opj_stream_destroy),
          codec_(opj_create_decompress(input.Get(0, 1).U8(0) == 0xFF ? OPJ_CODEC_J2K : OPJ_CODEC_JP2),
                 opj_destroy_codec)
    {
        if (!stream_ || !codec_)
            return;
        Connect(input);
        opj_dparameters_t parameters;
        opj_set_default_decoder_parameters(&parameters);
        opj_setup_decoder(codec_.get(), &parameters);
        opj_decoder_set_strict_mode(codec_.get(), OPJ_FALSE);
        opj_image_t *image = nullptr;
        const bool isGood = opj_read_header(stream_.get(), codec_.get(), &image);
        image_.reset(image);
        if (!isGood)
            image_.reset();
    }

    // Smaller after a decode with halvings.
    sPageSize GetSize() const
    {
        return image_ && image_->numcomps > 0 ? PageSizeOf(image_->comps[0].w, image_->comps[0].h)
                                              : sPageSize{};
    }
    std::span<const opj_image_comp_t> GetComponents() const { return {image_->comps, image_->numcomps}; }

    bool Decode(int halvings)
    {
        while (halvings >= 0 && !opj_set_decoded_resolution_factor(codec_.get(), OPJ_UINT32(halvings)))
            --halvings;
        opj_decode(codec_.get(), stream_.get(), image_.get());
        return GetSize().IsValid() &&
               std::ranges::all_of(GetComponents(), [](const opj_image_comp_t &component) {
                   return component.data && component.w > 0 && component.h > 0 && component.prec < 32;
               });
    }

    // Components may have fewer samples than the first.
    int32_t SampleAt(size_t index, size_t x, size_t y) const
    {
        const opj_image_comp_t &first = image_->comps[0];
        const opj_image_comp_t &component = image_->comps[index];
        x = std::min<size_t>(x * first.dx / component.dx, component.w - 1);
        y = std::min<size_t>(y * first.dy / component.dy, component.h - 1);
        return component.data[y * component.w + x];
    }

    uint32_t PixelAt(size_t x, size_t y) const
    {
        const std::span<const opj_image_comp_t> components = GetComponents();
        const auto at = [&](size_t index) {
            if (index >= components.size())
                return 255u;
            const int64_t range = int64_t{1} << components[index].prec;
            const int64_t value = SampleAt(index, x, y) + (components[index].sgnd ? range / 2 : 0);
            return range == 256 ? uint32_t(value & 0xFF) : ToByte(value, range - 1);
        };
        if (components.size() < 3)
            return GreyPixel(at(0), at(1));
        if (image_->color_space == OPJ_CLRSPC_CMYK && components.size() > 3)
            return PixelOfCmyk(at(0), at(1), at(2), at(3));
        // A code stream does not name its colours, but only luma and chroma are ever sampled differently.
        if (image_->color_space == OPJ_CLRSPC_SYCC || components[1].dx != components[0].dx)
            return PixelOfYcc(at(0), at(1), at(2), at(3));
        return PixelOf(at(0), at(1), at(2), at(3));
    }

private:
    void Connect(cPictureInput &input)
    {
        opj_stream_set_user_data(stream_.get(), &input, nullptr);
        opj_stream_set_user_data_length(stream_.get(), input.GetSize());
        opj_stream_set_read_function(stream_.get(), [](void *buffer, OPJ_SIZE_T length, void *data) {
            const size_t count = InputOf(data).Read(buffer, length);
            return count > 0 ? count : OPJ_SIZE_T(-1);
        });
        opj_stream_set_skip_function(stream_.get(), [](OPJ_OFF_T count, void *data) {
            InputOf(data).Skip(uint64_t(count));
            return count;
        });
        opj_stream_set_seek_function(stream_.get(), [](OPJ_OFF_T to, void *data) -> OPJ_BOOL {
            InputOf(data).Seek(uint64_t(to));
            return OPJ_TRUE;
        });
    }

    std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)> stream_;
    std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)> codec_;
    std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)> image_{nullptr, opj_image_destroy};
};

} // namespace

void ReadJpeg2000(cPictureInput &input, cRowSink &sink)
{
    const cTileMap tiles(input);
    cPictureInput mended(tiles.GetMendedSize(), std::bind_front(&cTileMap::ReadMended, &tiles));
    cJpeg2000Reader reader(mended);
    if (!sink.Begin({.size = reader.GetSize(), .isStandard = 0}) || !reader.Decode(sink.GetHalvings()))
        return;
    sink.SetReducedSize(reader.GetSize());
    std::vector<uint32_t> row(size_t(reader.GetSize().width));
    for (int y = sink.GetFirstRow(); y < sink.GetEndRow(); ++y) {
        for (size_t x = 0; x < row.size(); ++x)
            row[x] = reader.PixelAt(x, size_t(y));
        tiles.MarkLost(row, y, reader.GetSize());
        sink.Put(y, row);
    }
}

std::vector<int64_t> DecodeJpeg2000Samples(cPictureInput &input, sPageSize size, int components)
{
    cJpeg2000Reader reader(input);
    std::vector<int64_t> samples;
    if (reader.GetSize() != size || !reader.Decode(0) || std::ssize(reader.GetComponents()) < components)
        return samples;
    for (size_t y = 0; y < size_t(size.height); ++y) {
        for (size_t x = 0; x < size_t(size.width); ++x) {
            for (size_t index = 0; index < size_t(components); ++index)
                samples.push_back(reader.SampleAt(index, x, y));
        }
    }
    return samples;
}

} // namespace tessaro
