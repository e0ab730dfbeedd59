// Lengths are counted so that all are whole: along a side of `from` pixels that becomes `to` pixels, an old
// pixel is `to` long and a new one `from`.

#include "pictures/decoder/row_sink.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessaro {
namespace {

// Mixes each channel by alpha, rounded to the nearest, and makes the result opaque: black with
// alpha 128 on white gives (255 * 127 + 127) / 255 = 127.
uint32_t Flattened(uint32_t pixel, uint32_t background)
{
    const uint32_t alpha = pixel >> 24;
    uint32_t flat = 0xFF000000;
    for (const int shift : {0, 8, 16})
        flat |= ((pixel >> shift & 0xFF) * alpha + (background >> shift & 0xFF) * (255 - alpha) + 127) / 255
                << shift;
    return flat;
}

// Calls `take(pixel, overlap)` for each pixel of that length that the range touches.
template <class Take> void ForOverlaps(int64_t start, int64_t length, int64_t pixelLength, Take take)
{
    const int64_t end = start + length;
    for (int64_t pixel = start / pixelLength; start < end; ++pixel) {
        const int64_t next = std::min((pixel + 1) * pixelLength, end);
        take(int(pixel), next - start);
        start = next;
    }
}

} // namespace

bool cRowSink::Begin(const sStoredPage &page)
{
    if (hasBegun_ || !page.size.IsValid())
        return false;
    // Set before asking, so that a refused page counts as begun too and the question is not put
    // twice. An invalid size leaves it unset.
    hasBegun_ = true;
    const std::optional<sPageCut> cut = ask_(page);
    if (!cut)
        return false;
    size_ = page.size;
    cut_ = *cut;
    return true;
}

int cRowSink::GetHalvings() const
{
    // The side that shrinks less decides: 4000 x 3000 for an output of 240 x 180 gives a factor of
    // 16, so 4 halvings.
    const int factor = std::min(cut_.size.width / cut_.output.width, cut_.size.height / cut_.output.height);
    return int(std::bit_width(unsigned(factor))) - 1;
}

// Call it before the first row, since Put measures rows by the new size and cut. The start is
// rounded down and the end up, so the cut loses no edge: 101 to 151 of 1000, reduced to 125,
// becomes 12 to 19. The output keeps its size.
void cRowSink::SetReducedSize(sPageSize size)
{
    const auto reduce = [](int &start, int &length, int64_t from, int64_t to) {
        const int64_t end = ((start + length) * to + from - 1) / from;
        start = int(start * to / from);
        length = int(end - start);
    };
    reduce(cut_.left, cut_.size.width, size_.width, size.width);
    reduce(cut_.top, cut_.size.height, size_.height, size.height);
    size_ = size;
}

void cRowSink::Put(int y, std::span<const uint32_t> row)
{
    if (y < GetFirstRow() || y >= GetEndRow() || std::ssize(row) < size_.width)
        return;
    row = row.subspan(size_t(cut_.left), size_t(cut_.size.width));
    flat_.assign(row.begin(), row.end());
    if (cut_.background != kNoBackground) {
        for (uint32_t &pixel : flat_) {
            // Below this number alpha is less than 255; opaque pixels need no mixing.
            if (pixel < 0xFF000000)
                pixel = Flattened(pixel, cut_.background);
        }
    }
    if (cut_.size == cut_.output)
        return emit_(y - cut_.top, flat_);
    // With 3 rows of the cut for 2 of the output, row 1 covers 2 to 4 and output rows are 3 long,
    // so it adds weight 1 to each of them.
    ForOverlaps(int64_t{y - cut_.top} * cut_.output.height, cut_.output.height, cut_.size.height,
                [this](int outputY, int64_t weight) { Add(outputY, weight); });
}

void cRowSink::PutAll(std::span<const uint32_t> pixels)
{
    const auto width = size_t(size_.width);
    for (size_t y = 0; (y + 1) * width <= pixels.size(); ++y)
        Put(int(y), pixels.subspan(y * width, width));
}

// Emit divides by the weight that did come, so an unfinished row is an average of its part and not
// darker.
void cRowSink::Finish()
{
    for (const auto &[y, sums] : pending_)
        Emit(y, sums);
    pending_.clear();
}

void cRowSink::Add(int outputY, int64_t weight)
{
    sSums &sums = pending_[outputY];
    const size_t count = 4 * flat_.size();
    // Fills a new entry with zeros and changes nothing on later calls.
    sums.channels.resize(count);
    const auto *from = reinterpret_cast<const uint8_t *>(flat_.data());
    float *to = sums.channels.data();
    for (size_t i = 0; i < count; ++i)
        to[i] += float(weight) * from[i];
    sums.weight += weight;
    // An output row is as long as the cut is high, so at this weight nothing more can come for it.
    // This holds for rows from the bottom too.
    if (sums.weight >= cut_.size.height) {
        Emit(outputY, sums);
        pending_.erase(outputY);
    }
}

void cRowSink::Emit(int outputY, const sSums &sums)
{
    // The weights of an output pixel add up to the row's weight times the width of the cut; this
    // turns its sums back into channel values.
    const float unit = 1 / (float(sums.weight) * float(cut_.size.width));
    output_.resize(size_t(cut_.output.width));
    int64_t start = 0;
    for (uint32_t &pixel : output_) {
        std::array<float, 4> sum{};
        ForOverlaps(start, cut_.size.width, cut_.output.width, [&](int x, int64_t weight) {
            const float *column = &sums.channels[4 * size_t(x)];
            for (size_t i = 0; i < 4; ++i)
                sum[i] += float(weight) * column[i];
        });
        pixel = 0;
        for (size_t i = 0; i < 4; ++i)
            pixel |= uint32_t(std::min(int(sum[i] * unit + 0.5f), 255)) << 8 * i;
        start += cut_.size.width;
    }
    emit_(outputY, output_);
}

} // namespace tessaro
