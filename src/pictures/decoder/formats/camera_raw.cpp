// What the sensor of a camera saw, developed by LibRaw. Cameras put a JPEG of it into the file too: that
// serves for thumbnails, and for the files that LibRaw cannot read.
//
// LibRaw refuses a cut file, so it is given filler behind the end, and makes pixels of that too. Which ones
// depends on the camera's coding (rows, tiles, slices, planes): they are found by unpacking once more with
// another filler.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/formats/tiff_directory.h"
#include "pictures/decoder/readers.h"

#include <memory>
#include <numeric>
#include <utility>

#include <libraw/libraw.h>

namespace tessaro {
namespace {

// Debian 12 has LibRaw 0.20, later systems 0.21.
#if LIBRAW_MINOR_VERSION < 21
constexpr unsigned kTellsNoErrors = LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK;
const libraw_raw_inset_crop_t &CropOf(const libraw_image_sizes_t &sizes) { return sizes.raw_inset_crop; }
#else
constexpr unsigned kTellsNoErrors = LIBRAW_OPTIONS_NO_DATAERR_CALLBACK;
const libraw_raw_inset_crop_t &CropOf(const libraw_image_sizes_t &sizes) { return sizes.raw_inset_crops[0]; }
#endif

constexpr int kStripWidth = 16;

class cRawStream : public LibRaw_abstract_datastream {
public:
    explicit cRawStream(cPictureInput &input) : input_(input) { input.Seek(0); }

    void PadWith(uint8_t filler)
    {
        padding_ = uint64_t{512} << 20;
        filler_ = filler;
    }
    bool HasGivenFiller() const { return hasGivenFiller_; }

    int valid() override { return 1; }
    int read(void *buffer, size_t size, size_t count) override
    {
        const size_t came = input_.Read(buffer, size * count);
        const size_t filled = std::min(size * count - came, GetRest());
        std::fill_n(static_cast<uint8_t *>(buffer) + came, filled, filler_);
        input_.Skip(filled);
        hasGivenFiller_ |= filled > 0;
        return size > 0 ? int((came + filled) / size) : 0;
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
    virtual void *make_jas_stream() { return nullptr; } // only LibRaw before 0.21 knows it

private:
    size_t GetRest() const
    {
        const uint64_t end = input_.GetSize() + padding_;
        return end - std::min(input_.Tell(), end);
    }

    cPictureInput &input_;
    uint64_t padding_ = 0;
    uint8_t filler_ = 0;
    bool hasGivenFiller_ = false;
};

class cCameraFile {
public:
    explicit cCameraFile(cPictureInput &input)
        : input_(input), stream_(input), isOpen_(raw_->open_datastream(&stream_) == LIBRAW_SUCCESS),
          flip_(raw_->imgdata.sizes.flip & 7), cameraSize_(FindCameraSize())
    {
        raw_->imgdata.params.user_flip = 0;
        raw_->imgdata.params.use_camera_wb = 1;
    }

    // Nothing when LibRaw does not know the file.
    std::optional<int> GetOrientation() const
    {
        constexpr int kOfFlip[] = {1, 2, 4, 3, 5, 8, 6, 7};
        return isOpen_ ? std::optional(kOfFlip[flip_]) : std::nullopt;
    }

    // One of these, once. Each leaves the sink alone when it has nothing for it.
    void TellSize(cRowSink &sink);
    void ReadThumbnail(cRowSink &sink);
    void Develop(cRowSink &sink);

private:
    sPageSize FindCameraSize() const;
    sPageSize Trimmed(sPageSize developed) const;
    bool Begin(cRowSink &sink, sPageSize size) const
    {
        return sink.Begin({.size = size, .orientation = GetOrientation().value_or(1), .isStandard = 0});
    }
    bool Unpack(uint8_t filler);
    cByteView GetSensorPixels(int x, int y, int count) const;
    std::vector<int> CountRealRows();
    void PutRows(const libraw_processed_image_t &image, std::span<const int> realRows, cRowSink &sink) const;

    cPictureInput &input_;
    cRawStream stream_;
    const std::unique_ptr<LibRaw> raw_ = std::make_unique<LibRaw>(kTellsNoErrors);
    const bool isOpen_;
    const int flip_;
    const sPageSize cameraSize_; // of the photo as the camera would make it; 0 x 0 when it does not say
};

sPageSize cCameraFile::FindCameraSize() const
{
    if (const cByteView head = input_.Get(0, 32);
        head.Sub(1).StartsWith("MRM") && head.Sub(9).StartsWith("PRD"))
        return {head.U16Be(30), head.U16Be(28)};
    const libraw_raw_inset_crop_t &crop = CropOf(raw_->imgdata.sizes);
    return {crop.cwidth, crop.cheight};
}

// Cameras leave off the rim of the sensor. What they cut beyond that, for other proportions, is shown.
sPageSize cCameraFile::Trimmed(sPageSize developed) const
{
    const auto isRim = [](int whole, int kept) { return kept <= whole && whole - kept <= whole / 32; };
    return isRim(developed.width, cameraSize_.width) && isRim(developed.height, cameraSize_.height)
               ? cameraSize_
               : developed;
}

void cCameraFile::TellSize(cRowSink &sink)
{
    const libraw_image_sizes_t &sizes = raw_->imgdata.sizes;
    const bool isKnown = isOpen_ && raw_->adjust_sizes_info_only() == LIBRAW_SUCCESS;
    Begin(sink, isKnown ? Trimmed({sizes.iwidth, sizes.iheight}) : cameraSize_);
}

void cCameraFile::ReadThumbnail(cRowSink &sink)
{
    const libraw_thumbnail_t &thumbnail = raw_->imgdata.thumbnail;
    if (isOpen_ && raw_->unpack_thumb() == LIBRAW_SUCCESS && thumbnail.tformat == LIBRAW_THUMBNAIL_JPEG) {
        cPictureInput jpeg(std::string_view(thumbnail.thumb, thumbnail.tlength));
        ReadEmbeddedJpeg(jpeg, sink, {GetOrientation()});
    }
    raw_->imgdata.params.half_size = 1;
    if (!sink.HasBegun())
        Develop(sink);
}

bool cCameraFile::Unpack(uint8_t filler)
{
    stream_.PadWith(filler);
    return isOpen_ && raw_->unpack() == LIBRAW_SUCCESS && raw_->imgdata.rawdata.raw_alloc;
}

// Of the sensor's visible area, as they were unpacked.
cByteView cCameraFile::GetSensorPixels(int x, int y, int count) const
{
    const libraw_rawdata_t &data = raw_->imgdata.rawdata;
    const size_t pitch = data.sizes.raw_pitch, pixel = pitch / data.sizes.raw_width;
    return cByteView(static_cast<const uint8_t *>(data.raw_alloc), pitch * data.sizes.raw_height)
        .Sub(size_t(data.sizes.top_margin + y) * pitch + size_t(data.sizes.left_margin + x) * pixel,
             size_t(count) * pixel);
}

// For each strip of columns, how many rows from the top owe nothing to the filler.
std::vector<int> cCameraFile::CountRealRows()
{
    const libraw_image_sizes_t &sizes = raw_->imgdata.rawdata.sizes;
    std::vector<int> rows(size_t((sizes.width + kStripWidth - 1) / kStripWidth));
    if (!stream_.HasGivenFiller()) {
        std::ranges::fill(rows, sizes.height);
        return rows;
    }
    cCameraFile other(input_);
    if (raw_->is_fuji_rotated() || !other.Unpack(0x5A)) // rows of a diagonal sensor are not the photo's
        return rows;
    for (int left = 0; int &y : rows) {
        const int count = std::min(kStripWidth, sizes.width - left);
        while (y < sizes.height && GetSensorPixels(left, y, count) == other.GetSensorPixels(left, y, count))
            ++y;
        left += kStripWidth;
    }
    return rows;
}

// With less than a tenth of the sensor's data, the camera's JPEG says more.
void cCameraFile::Develop(cRowSink &sink)
{
    constexpr int kLeastShare = 10;
    const int64_t pixels = int64_t{raw_->imgdata.sizes.width} * raw_->imgdata.sizes.height;
    const bool isTooShort = input_.GetSize() < uint64_t(pixels / 8 / kLeastShare); // even at a bit for each
    if (isTooShort || !Unpack(0))
        return;
    const std::vector<int> realRows = CountRealRows();
    const int64_t realPixels = std::reduce(realRows.begin(), realRows.end(), int64_t{0}) * kStripWidth;
    if (realPixels < pixels / kLeastShare || raw_->dcraw_process() != LIBRAW_SUCCESS)
        return;
    const std::unique_ptr<libraw_processed_image_t, void (*)(libraw_processed_image_t *)> image(
        raw_->dcraw_make_mem_image(), LibRaw::dcraw_clear_mem);
    if (image)
        PutRows(*image, realRows, sink);
}

void cCameraFile::PutRows(const libraw_processed_image_t &image, std::span<const int> realRows,
                          cRowSink &sink) const
{
    const sPageSize size = Trimmed({image.width, image.height});
    if (!Begin(sink, size))
        return;
    const libraw_image_sizes_t &sensor = raw_->imgdata.rawdata.sizes;
    const auto left = size_t(image.width - size.width) / 2, top = size_t(image.height - size.height) / 2;
    const cByteView bytes(image.data, image.data_size);
    const auto pixelAt = [&](size_t x, size_t y) {
        if (std::cmp_greater_equal(y * sensor.height / image.height,
                                   realRows[x * sensor.width / image.width / kStripWidth]))
            return kMissingPixel;
        const size_t at = (y * image.width + x) * image.colors;
        return image.colors < 3 ? GreyPixel(bytes.U8(at)) : RgbAt(bytes, at);
    };
    std::vector<uint32_t> row(size_t(size.width));
    for (int y = sink.GetFirstRow(); y < sink.GetEndRow(); ++y) {
        for (size_t x = 0; x < row.size(); ++x)
            row[x] = pixelAt(left + x, top + size_t(y));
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
    cCameraFile file(input);
    if (sink.WantsOnlySize())
        file.TellSize(sink);
    else if (sink.IsThumbnail())
        file.ReadThumbnail(sink);
    else
        file.Develop(sink);
    if (!sink.HasBegun())
        ReadLargestJpeg(input, sink, file.GetOrientation());
    if (!sink.HasBegun())
        ReadTiff(input, 0, sink);
}

} // namespace tessaro
