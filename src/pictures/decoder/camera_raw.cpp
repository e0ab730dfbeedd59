// What the sensor of a camera saw, developed by LibRaw. Cameras put a JPEG of it into the file too: that
// serves for thumbnails, and for the files that LibRaw cannot read.

#include "pictures/decoder/colours.h"
#include "pictures/decoder/readers.h"
#include "pictures/decoder/tiff_directory.h"

#include <memory>

#include <libraw/libraw.h>

namespace tessaro {
namespace {

class cRawStream : public LibRaw_abstract_datastream {
public:
    explicit cRawStream(cPictureInput &input) : input_(input) { input.Seek(0); }

    // A cut file is refused; with zeros behind its end it develops as far as it goes.
    void PadWithZeros()
    {
        padding_ = uint64_t{512} << 20;
        realBytes_ = 0;
    }
    // Of what was read since.
    double GetRealShare() const { return zeros_ == 0 ? 1 : double(realBytes_) / double(realBytes_ + zeros_); }

    int valid() override { return 1; }
    int read(void *buffer, size_t size, size_t count) override
    {
        const size_t came = input_.Read(buffer, size * count);
        const size_t zeros = std::min(size * count - came, GetRest());
        std::fill_n(static_cast<uint8_t *>(buffer) + came, zeros, 0);
        input_.Skip(zeros);
        realBytes_ += came;
        zeros_ += zeros;
        return size > 0 ? int((came + zeros) / size) : 0;
    }
    int seek(INT64 distance, int origin) override
    {
        input_.Seek(distance, origin);
        return 0;
    }
    INT64 tell() override { return INT64(input_.Tell()); }
    INT64 size() override { return INT64(input_.GetSize() + padding_); }
    int get_char() override
    {
        uint8_t byte = 0;
        return read(&byte, 1, 1) == 1 ? byte : EOF;
    }
    char *gets(char *line, int room) override
    {
        if (room < 1 || eof())
            return nullptr;
        const std::string_view text = input_.Get(input_.Tell(), size_t(room - 1)).Text();
        const size_t end = text.find('\n');
        line[input_.Read(line, end == text.npos ? text.size() : end + 1)] = '\0';
        return line;
    }
    int scanf_one(const char *format, void *value) override
    {
        const std::string text(input_.Get(input_.Tell(), 32).Text());
        int used = 0;
        const int found = std::sscanf(text.c_str(), (std::string(format) + "%n").c_str(), value, &used);
        input_.Skip(uint64_t(used));
        return found;
    }
    int eof() override { return GetRest() == 0; }
    void *make_jas_stream() override { return nullptr; }

private:
    size_t GetRest() const
    {
        const uint64_t end = input_.GetSize() + padding_;
        return end - std::min(input_.Tell(), end);
    }

    cPictureInput &input_;
    uint64_t padding_ = 0;
    uint64_t realBytes_ = 0;
    uint64_t zeros_ = 0;
};

int OrientationOf(const LibRaw &raw)
{
    constexpr int kOfFlip[] = {1, 2, 4, 3, 5, 8, 6, 7};
    return kOfFlip[raw.imgdata.sizes.flip & 7];
}

void ReadOwnThumbnail(LibRaw &raw, cRowSink &sink)
{
    const libraw_thumbnail_t &thumbnail = raw.imgdata.thumbnail;
    if (raw.unpack_thumb() != LIBRAW_SUCCESS || thumbnail.tformat != LIBRAW_THUMBNAIL_JPEG)
        return;
    cPictureInput jpeg(std::string_view(thumbnail.thumb, thumbnail.tlength));
    ReadEmbeddedJpeg(jpeg, sink, {OrientationOf(raw)});
}

// The size is known for sure only afterwards, so this comes before the sink is told.
void Develop(LibRaw &raw, cRawStream &stream, cRowSink &sink)
{
    constexpr double kLeastShare = 0.1; // with less of the data, the camera's JPEG says more
    const int orientation = OrientationOf(raw);
    raw.imgdata.params.user_flip = 0;
    raw.imgdata.params.use_camera_wb = 1;
    raw.imgdata.params.half_size = sink.IsThumbnail();
    stream.PadWithZeros();
    if (raw.unpack() != LIBRAW_SUCCESS || stream.GetRealShare() < kLeastShare ||
        raw.dcraw_process() != LIBRAW_SUCCESS)
        return;
    const std::unique_ptr<libraw_processed_image_t, void (*)(libraw_processed_image_t *)> image(
        raw.dcraw_make_mem_image(), LibRaw::dcraw_clear_mem);
    if (!image ||
        !sink.Begin({.size = {image->width, image->height}, .orientation = orientation, .isStandard = 0}))
        return;
    const cByteView bytes(image->data, image->data_size);
    std::vector<uint32_t> row(image->width);
    const int endRow = std::min(sink.GetEndRow(), int(image->height * stream.GetRealShare()));
    for (int y = sink.GetFirstRow(); y < endRow; ++y) {
        for (size_t x = 0; x < row.size(); ++x) {
            const size_t at = (size_t(y) * row.size() + x) * image->colors;
            row[x] = image->colors < 3 ? GreyPixel(bytes.U8(at)) : RgbAt(bytes, at);
        }
        sink.Put(y, row);
    }
}

// Sensor data in lossless JPEG is not found, because the reader refuses it.
void ReadLargestJpeg(cPictureInput &input, cRowSink &sink, std::optional<int> orientation)
{
    constexpr std::string_view kStart = "\xFF\xD8\xFF";
    constexpr uint64_t kStep = 1 << 20;
    std::optional<uint64_t> best;
    int64_t mostPixels = 0;
    for (uint64_t base = 0; base < input.GetSize(); base += kStep) {
        const std::string piece(input.Get(base, kStep + kStart.size() - 1).Text());
        for (size_t at = piece.find(kStart); at != piece.npos; at = piece.find(kStart, at + 1)) {
            const auto measure = [&](const sStoredPage &page) {
                if (page.size.Pixels() > mostPixels) {
                    mostPixels = page.size.Pixels();
                    best = base + at;
                }
                return std::nullopt;
            };
            cRowSink measuring(measure, nullptr);
            input.Seek(base + at);
            ReadJpeg(input, measuring);
        }
    }
    if (best) {
        input.Seek(*best);
        ReadEmbeddedJpeg(input, sink, {orientation});
    }
}

} // namespace

bool IsCameraTiff(cPictureInput &input)
{
    constexpr int kColourFilterArray = 32803;
    constexpr int kPentaxCompression = 65535;
    const cByteView behindHead = input.Get(8, 8);
    if (behindHead.StartsWith("CR\x02") || behindHead.StartsWith("IIII") || behindHead.StartsWith("MMMM"))
        return true;
    if (const cByteView head = input.Get(0, 4); head.U8(2) == '+' || head.U8(3) == '+') // 64-bit offsets
        return false;
    std::map<uint16_t, uint16_t> tags = ReadFirstTiffDirectory(input);
    return tags.contains(kTagDngVersion) || tags.contains(kTagLeafData) ||
           (tags.contains(kTagMake) && tags.contains(kTagSubDirectories)) ||
           tags[kTagPhotometric] == kColourFilterArray || tags[kTagCompression] == kPentaxCompression;
}

void ReadCameraRaw(cPictureInput &input, cRowSink &sink)
{
    cRawStream stream(input);
    const auto raw =
        std::make_unique<LibRaw>(LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK);
    std::optional<int> orientation;
    if (raw->open_datastream(&stream) == LIBRAW_SUCCESS) {
        orientation = OrientationOf(*raw);
        if (sink.IsThumbnail())
            ReadOwnThumbnail(*raw, sink);
        if (!sink.HasBegun())
            Develop(*raw, stream, sink);
    }
    if (!sink.HasBegun())
        ReadLargestJpeg(input, sink, orientation);
    if (!sink.HasBegun())
        ReadTiff(input, 0, sink);
}

} // namespace tessaro
