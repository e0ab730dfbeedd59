// PBM, PGM and PPM: "P1" to "P3" in digits, "P4" to "P6" the same in bytes. Width, height and, but for PBM,
// the greatest value follow in digits; "#" begins a comment.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

namespace tessaro {
namespace {

// Takes one character behind the number too, unless that has all its digits.
std::optional<uint32_t> ReadNumber(cPictureInput &input, int mostDigits = 9)
{
    int next = input.NextByte();
    // The end is tested inside the loop, since a comment without a line end would otherwise never
    // finish.
    for (bool isComment = false; isComment || next == '#' || next <= ' '; next = input.NextByte()) {
        if (next == cPictureInput::kEnd)
            return std::nullopt;
        isComment = next == '#' || (isComment && next != '\n' && next != '\r');
    }
    std::optional<uint32_t> number;
    // The character taken behind the last digit is also the single space between header and bytes
    // in "P4" to "P6". Nine digits at most keep the number within 32 bits.
    for (; next >= '0' && next <= '9'; next = input.NextByte()) {
        number = number.value_or(0) * 10 + uint32_t(next - '0');
        if (--mostDigits == 0)
            break;
    }
    return number;
}

bool ReadDigits(cPictureInput &input, bool isBitmap, std::span<uint32_t> samples)
{
    return std::ranges::all_of(samples, [&](uint32_t &sample) {
        // Bitmap digits may stand without spaces: "101" is three samples.
        const std::optional<uint32_t> number = isBitmap ? ReadNumber(input, 1) : ReadNumber(input);
        sample = number.value_or(0);
        return number.has_value();
    });
}

bool ReadBytes(cPictureInput &input, unsigned bits, std::span<uint32_t> samples)
{
    // Each row fills whole bytes: 10 samples of 1 bit take 2.
    const size_t length = (samples.size() * bits + 7) / 8;
    const cByteView bytes = input.Take(length);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = bits == 16 ? bytes.U16Be(2 * i) : PackedAt(bytes, i, bits);
    return bytes.Size() == length;
}

} // namespace

void ReadPnm(cPictureInput &input, cRowSink &sink)
{
    // "P6" gives 5: 5 % 3 is 2, so three channels, and 5 is not below 3, so bytes. "P1" gives 0, a
    // bitmap in digits.
    const int kind = input.Take(2).U8(1) - '1';
    const bool isBitmap = kind % 3 == 0;
    const size_t channels = kind % 3 == 2 ? 3 : 1;
    // Read in a statement of its own, because the order in which arguments are evaluated is not
    // fixed and could swap width and height.
    const uint32_t width = ReadNumber(input).value_or(0);
    const sPageSize size = PageSizeOf(width, ReadNumber(input).value_or(0));
    const uint32_t most = isBitmap ? 1 : ReadNumber(input).value_or(0);
    // A missing greatest value counts as 0 and ends here; one above 0xFFFF would not fit the two
    // bytes of a sample.
    if (most == 0 || most > 0xFFFF || !sink.Begin({size}))
        return;

    const unsigned bits = isBitmap ? 1 : most > 0xFF ? 16 : 8;
    std::vector<uint32_t> samples(width * channels);
    std::vector<uint32_t> row(width);
    // In a bitmap 1 is black, so it is turned round.
    const auto at = [&](size_t i) { return isBitmap ? (samples[i] ? 0 : 255) : ToByte(samples[i], most); };
    for (int y = 0; y < size.height; ++y) {
        // An incomplete row is not put; the rows before it stay.
        if (!(kind < 3 ? ReadDigits(input, isBitmap, samples) : ReadBytes(input, bits, samples)))
            return;
        for (size_t x = 0; x < width; ++x)
            row[x] = channels == 1 ? GreyPixel(at(x)) : PixelOf(at(3 * x), at(3 * x + 1), at(3 * x + 2));
        sink.Put(y, row);
    }
}

} // namespace tessaro
