// JPEG, by libjpeg. Behind the end of a cut file it finds an end marker, and makes the rest grey by itself.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/formats/long_jump.h"
#include "pictures/decoder/formats/tiff_directory.h"
#include "pictures/decoder/readers.h"

#include <cstdio>

#include <jpeglib.h>

namespace tessaro {
namespace {

// Decodes one JPEG from a cPictureInput into a cRowSink, with the object itself serving libjpeg as
// error handler and data source. Read takes the header, asks the sink whether it wants the
// picture, starts the decoder, gathers all scans if there are several, and then puts the rows.
// Library steps that can fail run inside RunsThrough, because error_exit leaves by longjmp to
// failure_, which needs a frame that is still active. A failure among the scans is not final: the
// input is ended early and what was decoded is still put out.
class cJpegReader {
public:
    cJpegReader(cPictureInput &input, const sJpegHints &hints) : input_(input), hints_(hints)
    {
        jpeg_.err = jpeg_std_error(&errors_);
        // The callbacks capture nothing and find their object through this pointer.
        // jpeg_create_decompress clears the struct but keeps err and client_data; src would be
        // lost, so ReadHeader sets it afterwards.
        jpeg_.client_data = this;
        errors_.error_exit = [](j_common_ptr jpeg) { std::longjmp(Of(jpeg).failure_, 1); };
        errors_.output_message = [](j_common_ptr) {};
        source_.init_source = source_.term_source = [](j_decompress_ptr) {};
        source_.fill_input_buffer = [](j_decompress_ptr jpeg) { return Of(jpeg).Refill(); };
        source_.skip_input_data = [](j_decompress_ptr jpeg, long count) { Of(jpeg).Skip(count); };
        source_.resync_to_restart = jpeg_resync_to_restart;
    }
    cJpegReader(const cJpegReader &) = delete;
    cJpegReader &operator=(const cJpegReader &) = delete;
    // jpeg_ starts out zeroed, so this also works when jpeg_create_decompress has never run.
    ~cJpegReader() { jpeg_destroy_decompress(&jpeg_); }

    void Read(cRowSink &sink)
    {
        if (!RunsThrough(failure_, [&] { ReadHeader(); }) ||
            !sink.Begin({PageSizeOf(jpeg_.image_width, jpeg_.image_height),
                         hints_.orientation.value_or(FindOrientation())}) ||
            !RunsThrough(failure_, [&] { Start(sink); }))
            return;
        if (jpeg_.buffered_image && !RunsThrough(failure_, [&] { ReadAllScans(); }))
            EndBeforeDamage();
        RunsThrough(failure_, [&] { PutRows(sink); });
    }

private:
    static constexpr int kExifMarker = JPEG_APP0 + 1;

    template <class Jpeg> static cJpegReader &Of(Jpeg *jpeg)
    {
        return *static_cast<cJpegReader *>(jpeg->client_data);
    }

    boolean Refill()
    {
        // Static, because the library goes on reading from it after Refill has returned.
        static constexpr uint8_t kEndMarker[] = {0xFF, JPEG_EOI};
        cByteView bytes = isAtEnd_ ? cByteView() : input_.Take(64 << 10);
        if (bytes.IsEmpty())
            bytes = kEndMarker;
        source_.next_input_byte = bytes.Data();
        source_.bytes_in_buffer = bytes.Size();
        // FALSE would make the library suspend, and ReadAllScans would then loop without end.
        return TRUE;
    }

    void Skip(long count)
    {
        // A negative count skips nothing. With 100 bytes in the buffer and a count of 300, 100 are
        // dropped here and 200 from the input.
        const auto length = size_t(std::max(count, 0L));
        const size_t inBuffer = std::min(length, source_.bytes_in_buffer);
        source_.next_input_byte += inBuffer;
        source_.bytes_in_buffer -= inBuffer;
        input_.Skip(length - inBuffer);
    }

    void ReadHeader()
    {
        jpeg_create_decompress(&jpeg_);
        jpeg_.src = &source_;
        // Must come before jpeg_read_header, which otherwise drops these markers. A segment's
        // length is a u16, so this limit keeps it whole.
        jpeg_save_markers(&jpeg_, kExifMarker, 0xFFFF);
        jpeg_read_header(&jpeg_, TRUE);
        if (hints_.isRgb && jpeg_.num_components == 3 && !jpeg_.saw_JFIF_marker && !jpeg_.saw_Adobe_marker)
            jpeg_.jpeg_color_space = JCS_RGB;
    }

    int FindOrientation() const
    {
        for (jpeg_saved_marker_ptr marker = jpeg_.marker_list; marker; marker = marker->next) {
            const cByteView data(marker->data, marker->data_length);
            if (data.StartsWith("Exif")) {
                // The TIFF structure begins behind "Exif" and two zero bytes.
                cPictureInput exif(data.Sub(6));
                return ReadFirstTiffDirectory(exif)[kTagOrientation];
            }
        }
        return 1;
    }

    void Start(cRowSink &sink)
    {
        // The library does not turn CMYK into RGB, so ConvertInks does that later. Both formats
        // take 4 bytes a pixel and fit row_.
        jpeg_.out_color_space = jpeg_.num_components == 4 ? JCS_CMYK : JCS_EXT_BGRA;
        jpeg_.scale_num = 1;
        // Two halvings give 1/4; more than three stay at 1/8.
        jpeg_.scale_denom = 1u << std::min(sink.GetHalvings(), 3);
        jpeg_.buffered_image = jpeg_has_multiple_scans(&jpeg_);
        jpeg_start_decompress(&jpeg_);
        sink.SetReducedSize(PageSizeOf(jpeg_.output_width, jpeg_.output_height));
        row_.resize(jpeg_.output_width);
    }

    void ReadAllScans()
    {
        for (int status = 0; (status = jpeg_consume_input(&jpeg_)) != JPEG_REACHED_EOI;) {
            if (status == JPEG_SCAN_COMPLETED)
                lastWholeScan_ = jpeg_.input_scan_number;
        }
    }

    // Foreign data behind a progressive file's beginning: what the scans before it gave can still be shown.
    void EndBeforeDamage()
    {
        // From here on Refill gives only end markers. The buffered bytes and the pending marker
        // must go too, or the library would meet the damage again.
        isAtEnd_ = true;
        source_.bytes_in_buffer = 0;
        jpeg_.unread_marker = 0;
        RunsThrough(failure_, [&] { ReadAllScans(); });
    }

    void PutRows(cRowSink &sink)
    {
        if (jpeg_.buffered_image)
            jpeg_start_output(&jpeg_, lastWholeScan_);
        // Scanlines come only in order, so this begins at 0 even if the sink wants later ones.
        for (int y = 0; y < sink.GetEndRow(); ++y) {
            auto *bytes = reinterpret_cast<JSAMPROW>(row_.data());
            if (jpeg_read_scanlines(&jpeg_, &bytes, 1) != 1)
                return;
            if (jpeg_.out_color_space == JCS_CMYK)
                ConvertInks();
            sink.Put(y, row_);
        }
    }

    void ConvertInks()
    {
        for (uint32_t &pixel : row_) {
            // Files with an Adobe marker store inks inverted: 255 there means no ink and becomes
            // 0.
            const uint32_t inks = jpeg_.saw_Adobe_marker ? ~pixel : pixel;
            pixel = PixelOfCmyk(inks & 0xFF, inks >> 8 & 0xFF, inks >> 16 & 0xFF, inks >> 24);
        }
    }

    cPictureInput &input_;
    const sJpegHints hints_;
    jpeg_decompress_struct jpeg_{};
    jpeg_error_mgr errors_{};
    jpeg_source_mgr source_{};
    std::jmp_buf failure_{};
    std::vector<uint32_t> row_;
    // Scans count from 1, so this holds even if none was completed.
    int lastWholeScan_ = 1;
    bool isAtEnd_ = false;
};

} // namespace

void ReadEmbeddedJpeg(cPictureInput &input, cRowSink &sink, const sJpegHints &hints)
{
    cJpegReader(input, hints).Read(sink);
}

void ReadJpeg(cPictureInput &input, cRowSink &sink) { ReadEmbeddedJpeg(input, sink, {}); }

} // namespace tessaro
