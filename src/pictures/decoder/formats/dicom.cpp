// DICOM. Frames are pages. Whatever their coding, they first become samples, and then pixels.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/formats/dicom_file.h"
#include "pictures/decoder/readers.h"

namespace tessaro {
namespace {

// Group and element together, as cDicomFile keys its values. It keeps group 0x28 and the transfer
// syntax only, so a tag from another group would read as missing here until its constructor keeps
// that group too.
enum eTag : uint32_t {
    kSamplesPerPixel = 0x0028'0002,
    kPhotometric = 0x0028'0004,
    kIsPlanar = 0x0028'0006,
    kRows = 0x0028'0010,
    kColumns = 0x0028'0011,
    kBitsAllocated = 0x0028'0100,
    kBitsStored = 0x0028'0101,
    kIsSigned = 0x0028'0103,
    kWindowCentre = 0x0028'1050,
    kWindowWidth = 0x0028'1051,
    kIntercept = 0x0028'1052,
    kSlope = 0x0028'1053,
    kRedTableShape = 0x0028'1101, // entries, first value, bits
    kRedTable = 0x0028'1201,      // green and blue follow
};

// A code below 128 is followed by code + 1 plain bytes, one above by a byte that stands 257 - code times.
std::vector<uint8_t> UnpackBits(cByteView packed, size_t length)
{
    // Code 2 copies the 3 bytes behind it and code 254 repeats the next byte 3 times. Code 128
    // does neither and is passed over. The last run is not cut, so the result can be longer than
    // asked for, and it is shorter when the data ends early.
    std::vector<uint8_t> bytes;
    for (size_t at = 0; packed.Has(at, 2) && bytes.size() < length;) {
        const size_t code = packed.U8(at++);
        if (code < 128) {
            std::ranges::copy(packed.Sub(at, code + 1), std::back_inserter(bytes));
            at += code + 1;
        } else if (code > 128) {
            bytes.insert(bytes.end(), 257 - code, packed.U8(at++));
        }
    }
    return bytes;
}

// Turns one frame into pixels in two steps: a Take method or the JPEG 2000 decoder fills samples_,
// then one of the colour methods maps them. Samples are only ever added, so an object serves for
// one Read. It refers to the file and must not outlive it.
class cDicomFrame {
public:
    explicit cDicomFrame(const cDicomFile &file)
        : file_(file), size_{file.GetWord(kColumns), file.GetWord(kRows)}, pixels_(size_t(size_.Pixels())),
          channels_(file.GetWord(kSamplesPerPixel) == 3 ? 3 : 1), bits_(file.GetWord(kBitsAllocated)),
          storedBits_(std::clamp<unsigned>(file.GetWord(kBitsStored), 1, 32)),
          isSigned_(file.GetWord(kIsSigned) != 0), photometric_(file.GetText(kPhotometric))
    {
    }

    void Read(int frame, cRowSink &sink)
    {
        using enum cDicomFile::eCoding;
        const cDicomFile::eCoding coding = file_.GetCoding();
        // With these widths PlainAt has a case for each, its last return being the one for 32
        // bits.
        if (coding == Unknown || (bits_ != 1 && bits_ != 8 && bits_ != 16 && bits_ != 32) ||
            !sink.Begin({size_}))
            return;
        // The length matters for plain frames only. With shared chromas a pixel takes two numbers
        // on average: 4 x 2 pixels of 8 bits are 8 * 2 * 8 / 8 = 16 bytes.
        const std::vector<uint8_t> bytes =
            file_.ReadFrame(frame, (pixels_ * (SharesChroma() ? 2 : channels_) * bits_ + 7) / 8);
        cPictureInput coded(bytes);
        if (coding == Plain)
            TakePlain(bytes);
        else if (coding == Runs)
            TakeRuns(bytes);
        else if (coding == Jpeg)
            TakeJpeg(coded);
        else
            samples_ = DecodeJpeg2000Samples(coded, size_, int(channels_));

        // The libraries give red, green and blue.
        const bool isYcc = photometric_.starts_with("YBR_FULL") && coding != Jpeg;
        // MakeGreys takes the least and the greatest sample, which needs at least one.
        if (!samples_.empty())
            sink.PutAll(channels_ == 3                    ? MakeColours(isYcc)
                        : photometric_ == "PALETTE COLOR" ? LookUpColours()
                                                          : MakeGreys());
    }

private:
    // Two pixels are two lumas and one pair of chromas.
    bool SharesChroma() const { return channels_ == 3 && photometric_ == "YBR_FULL_422"; }

    // Without the bits above those that are stored.
    int64_t SampleOf(uint32_t value) const
    {
        // Shifting up drops the foreign bits, and shifting down again brings in the sign. With 12
        // stored bits, 0xFFF becomes -1 when signed and 4095 when not. The constructor holds
        // storedBits_ to 1 to 32, so the shift stays below 32.
        const unsigned spare = 32 - storedBits_;
        return isSigned_ ? int64_t{int32_t(value << spare) >> spare} : int64_t{value << spare >> spare};
    }

    uint32_t PlainAt(cByteView bytes, size_t index) const
    {
        // Single bits count from the lowest of each byte, unlike in PackedAt: number 10 is bit 2
        // of byte 1.
        if (bits_ == 1)
            return bytes.U8(index / 8) >> index % 8 & 1u;
        if (bits_ == 8)
            return bytes.U8(index);
        if (bits_ == 16)
            return file_.IsBigEndian() ? bytes.U16Be(2 * index) : bytes.U16(2 * index);
        return file_.IsBigEndian() ? bytes.U32Be(4 * index) : bytes.U32(4 * index);
    }

    void TakePlain(cByteView bytes)
    {
        // Planar frames hold all of one channel before the next.
        const bool isPlanar = file_.GetWord(kIsPlanar) == 1;
        const bool sharesChroma = SharesChroma();
        for (size_t i = 0; i < pixels_ * channels_; ++i) {
            const size_t pixel = i / channels_;
            const size_t channel = i % channels_;
            // Shared chromas lie as luma, luma, blueness, redness. Pixel 5 is the second of its
            // pair, so its luma is at 5 / 2 * 4 + 1 = 9 and its chromas are at 10 and 11, the same
            // as for pixel 4.
            const size_t index = sharesChroma ? pixel / 2 * 4 + (channel == 0 ? pixel % 2 : channel + 1)
                                 : isPlanar   ? channel * pixels_ + pixel
                                              : i;
            // A short frame ends here. A planar one may stop in the midst of a pixel, which
            // MakeColours then leaves out.
            if ((index + 1) * bits_ > bytes.Size() * 8)
                return;
            samples_.push_back(SampleOf(PlainAt(bytes, index)));
        }
    }

    // u32 count and 15 offsets, of one segment for each byte of each channel, the highest byte first.
    void TakeRuns(cByteView bytes)
    {
        // Frames of single bits have a width of 0 here, hence no segments and no samples.
        const size_t width = bits_ / 8;
        std::vector<std::vector<uint8_t>> segments;
        // Becomes the length of the shortest segment, but at most the number of pixels, so that
        // the loop below finds each of its bytes in all segments.
        size_t whole = width > 0 ? pixels_ : 0;
        for (size_t i = 0; i < channels_ * width; ++i) {
            // A segment is passed with all that follows it, since UnpackBits stops by itself once
            // it has enough pixels.
            segments.push_back(UnpackBits(bytes.Sub(bytes.U32(4 + 4 * i)), pixels_));
            whole = std::min(whole, segments.back().size());
        }
        for (size_t i = 0; i < whole * channels_; ++i) {
            uint32_t value = 0;
            // With 3 channels of 16 bits, number 4 is channel 1 of pixel 1: byte 1 of segment 2,
            // then byte 1 of segment 3.
            for (size_t byte = 0; byte < width; ++byte)
                value = value << 8 | segments[i % channels_ * width + byte][i / channels_];
            samples_.push_back(SampleOf(value));
        }
    }

    void TakeJpeg(cPictureInput &coded)
    {
        // There is a cut only for a JPEG that is just as large as the rows and columns of the file
        // say.
        const auto whole = [&](const sStoredPage &page) {
            return page.size == size_ ? std::optional(sPageCut{0, 0, size_, size_}) : std::nullopt;
        };
        cRowSink collecting(whole, [&](int, std::span<const uint32_t> row) {
            // Channel 0 is the red byte, 1 the green and 2 the blue. A grey frame takes the red
            // one alone.
            for (const uint32_t pixel : row) {
                for (size_t channel = 0; channel < channels_; ++channel)
                    samples_.push_back(pixel >> (16 - 8 * channel) & 0xFF);
            }
        });
        ReadEmbeddedJpeg(coded, collecting, {.isRgb = photometric_ == "RGB"});
    }

    std::vector<uint32_t> MakeColours(bool isYcc) const
    {
        // The scale ends at the greatest number the stored bits can hold: of 12 bits, 4095 becomes
        // 255 and 2048 becomes 128. Negative samples become 0.
        const auto at = [&](size_t i) { return ToByte(samples_[i], (int64_t{1} << storedBits_) - 1); };
        std::vector<uint32_t> pixels;
        for (size_t i = 0; i + 2 < samples_.size(); i += 3)
            pixels.push_back(isYcc ? PixelOfYcc(at(i), at(i + 1), at(i + 2))
                                   : PixelOf(at(i), at(i + 1), at(i + 2)));
        return pixels;
    }

    std::vector<uint32_t> LookUpColours() const
    {
        // The count has 16 bits, so 65536 entries are written as 0: less 1 that wraps to 65535,
        // and 1 is added again.
        const size_t entries = size_t(uint16_t(file_.GetWord(kRedTableShape) - 1)) + 1;
        // A table with less than two bytes for each entry has them packed two to a word, the even
        // one in the low byte. Entry 5 is then the high byte of word 2.
        const bool isOfBytes = file_.GetLength(kRedTable) < 2 * entries;
        const bool isDeep = file_.GetWord(kRedTableShape, 2) > 8;
        std::vector<uint32_t> palette;
        for (size_t i = 0; i < entries; ++i) {
            const auto at = [&](uint32_t table) {
                const uint32_t word = file_.GetWord(kRedTable + table, isOfBytes ? i / 2 : i);
                return ((isOfBytes ? i % 2 == 1 : isDeep) ? word >> 8 : word) & 0xFF;
            };
            palette.push_back(PixelOf(at(0), at(1), at(2)));
        }
        // The sample with this value takes entry 0. Lower ones take it too, and those beyond the
        // table take the last entry: with a first value of 16, sample 18 takes entry 2.
        const int64_t first = file_.GetWord(kRedTableShape, 1);
        std::vector<uint32_t> pixels;
        for (const int64_t sample : samples_)
            pixels.push_back(
                palette[size_t(std::clamp<int64_t>(sample - first, 0, std::ssize(palette) - 1))]);
        return pixels;
    }

    // By the file's window, or else from the least value to the greatest.
    std::vector<uint32_t> MakeGreys() const
    {
        const double slope = file_.GetDecimal(kSlope).value_or(1);
        const double intercept = file_.GetDecimal(kIntercept).value_or(0);
        const auto [least, greatest] = std::ranges::minmax(samples_);
        // A negative slope swaps the ends, so the lower one is found after scaling.
        double low = std::min(double(least) * slope, double(greatest) * slope) + intercept;
        double span = std::abs(double(greatest - least) * slope);
        const std::optional<double> centre = file_.GetDecimal(kWindowCentre);
        // Centre 40 and width 400 give a low end of -160 and a span of 399, so a level of 40
        // becomes grey 128. A window without a centre, or not wider than 1, is passed over, which
        // also keeps the span above 0.
        if (const double width = file_.GetDecimal(kWindowWidth).value_or(0); centre && width > 1) {
            low = *centre - width / 2;
            span = width - 1;
        }
        // Here the lowest level is white.
        const bool isNegative = photometric_ == "MONOCHROME1";
        std::vector<uint32_t> pixels;
        for (const int64_t sample : samples_) {
            const double level =
                span > 0 ? std::clamp((double(sample) * slope + intercept - low) / span, 0.0, 1.0) : 0;
            pixels.push_back(GreyPixel(uint32_t((isNegative ? 1 - level : level) * 255 + 0.5)));
        }
        return pixels;
    }

    const cDicomFile &file_;
    // Must stay above pixels_, which is computed from it: members are initialised in the order of
    // their declaration.
    const sPageSize size_;
    const size_t pixels_;
    const size_t channels_;
    const unsigned bits_;
    const unsigned storedBits_;
    const bool isSigned_;
    // A view of the text that the file holds.
    const std::string_view photometric_;
    std::vector<int64_t> samples_; // pixel by pixel, as far as the frame has them
};

} // namespace

int CountDicomPages(cPictureInput &input) { return cDicomFile(input).GetFrameCount(); }

void ReadDicom(cPictureInput &input, int page, cRowSink &sink)
{
    const cDicomFile file(input);
    // A file without pixel data has no frames, so the sink is left untouched.
    if (page < file.GetFrameCount())
        cDicomFrame(file).Read(page, sink);
}

} // namespace tessaro
