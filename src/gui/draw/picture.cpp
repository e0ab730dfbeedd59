/*
 * Builds, resamples, cuts and turns pictures held as one block of 32-bit pixels. Resampling works
 * on one axis at a time: cShares works out once which old pixels make up each new one, and
 * WithWidth and WithHeight apply that to all rows or columns. LoadPacked unpacks a picture and
 * picks the variant that suits the density of the screen. The constructors reject unusable sizes,
 * so a picture either has as many pixels as its size says or is empty, and the other methods build
 * on that.
 */
#include "gui/draw/picture.h"

#include "base/codecs/decompress.h"
#include "gui/draw/canvas.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <utility>

namespace tessaro {
namespace {

int64_t PixelsOf(sSize size) { return int64_t{size.width} * size.height; }

bool IsUsable(sSize size)
{
    return size.width > 0 && size.height > 0 && PixelsOf(size) <= cPicture::kMostPixels;
}

// Shrinking averages with any filter; the filter makes a difference when a picture grows, and for
// Fitted also when the sizes differ by one.
bool IsAveraged(int from, int to, eFilter filter) { return to < from || filter == eFilter::AreaAverage; }

// How the pixels of a resampled row come from those of the row before. Shares are counted in whole numbers,
// so an even colour stays what it is.
class cShares {
public:
    cShares(int from, int to, eFilter filter);

    // Pixels of the row before are `step` apart.
    uint32_t Mix(const uint32_t *row, size_t step, size_t pixel) const;

private:
    struct sPixel {
        size_t from;
        size_t firstWeight;
        size_t weights;
    };

    // Starts a new pixel whose weights lie at the end of the common list. The averaging branch
    // passes none and appends them afterwards, which works because the newest pixel's weights are
    // the last ones.
    void Add(int from, std::initializer_list<uint32_t> weights)
    {
        pixels_.push_back({size_t(from), weights_.size(), weights.size()});
        weights_.insert(weights_.end(), weights);
    }

    std::vector<sPixel> pixels_;
    std::vector<uint32_t> weights_; // of one pixel they sum up to total_
    uint32_t total_;
    double unit_; // 1 / total_
};

// In units of 1 / to of an old pixel each new one is `from` wide.
cShares::cShares(int from, int to, eFilter filter)
    : total_(uint32_t(IsAveraged(from, to, filter) ? from : 2 * to)), unit_(1.0 / total_)
{
    pixels_.reserve(size_t(to));
    for (int64_t i = 0; i < to; ++i) {
        const int64_t start = i * from;
        const int pixel = int(start / to);
        // Takes the old pixel under the middle of the new one. From 3 to 2 pixels these are 0 and
        // 2, so the middle one is dropped; from 2 to 3 they are 0, 1 and 1.
        if (filter == eFilter::Fitted && std::abs(from - to) == 1) {
            Add(int((2 * start + from) / (2 * to)), {total_});
            continue;
        }
        if (IsAveraged(from, to, filter)) {
            Add(pixel, {});
            // Walks over the old pixels that the new one covers, from border to border; the weight
            // is the length of each overlap. From 3 to 2 pixels the weights are 2 and 1 for the
            // first, 1 and 2 for the second, and both sum up to 3.
            for (int64_t at = start; at < start + from; at = (at / to + 1) * to) {
                weights_.push_back(uint32_t(std::min((at / to + 1) * to, start + from) - at));
                ++pixels_.back().weights;
            }
            continue;
        }
        // The middle of an old pixel has its own colour, its edges have half of the neighbour's.
        const uint32_t own = uint32_t(2 * (start - int64_t{pixel} * to) + to);
        // At the ends of the row there is no neighbour to blend with, so the last branch takes the
        // pixel alone. Growing from two pixels A and B to four gives A, A, half of each, B.
        if (own < total_ && pixel > 0)
            Add(pixel - 1, {total_ - own, own});
        else if (own > total_ && pixel < from - 1)
            Add(pixel, {2 * total_ - own, own - total_});
        else
            Add(pixel, {total_});
    }
}

uint32_t cShares::Mix(const uint32_t *row, size_t step, size_t pixel) const
{
    const sPixel &shares = pixels_[pixel];
    row += shares.from * step;
    // A single weight equals total_, so the pixel can be copied as it is.
    if (shares.weights == 1)
        return *row;
    int64_t blue = 0;
    int64_t green = 0;
    int64_t red = 0;
    int64_t alpha = 0;
    for (size_t i = 0; i < shares.weights; ++i, row += step) {
        const int64_t weight = weights_[shares.firstWeight + i];
        blue += weight * (*row & 0xFF);
        green += weight * (*row >> 8 & 0xFF);
        red += weight * (*row >> 16 & 0xFF);
        alpha += weight * (*row >> 24);
    }
    // Quicker than dividing; half a unit more keeps whole results whole.
    const auto share = [this](int64_t sum) { return uint32_t(int32_t((double(sum) + 0.5) * unit_)); };
    return share(blue) | share(green) << 8 | share(red) << 16 | share(alpha) << 24;
}

cPicture WithWidth(const cPicture &picture, int width, eFilter filter)
{
    const sSize size = picture.GetPixelSize();
    if (width == size.width)
        return picture;
    // ResampleWithFilter has made sure that this size is usable; otherwise the result would be
    // empty and the loop would write outside it.
    cPicture result({width, size.height}, 0);
    const cShares shares(size.width, width, filter);
    const uint32_t *from = picture.GetPixels().data();
    uint32_t *to = result.GetPixels().data();
    for (int y = 0; y < size.height; ++y, from += size.width) {
        for (size_t x = 0; x < size_t(width); ++x)
            *to++ = shares.Mix(from, 1, x);
    }
    return result;
}

cPicture WithHeight(const cPicture &picture, int height, eFilter filter)
{
    const sSize size = picture.GetPixelSize();
    if (height == size.height)
        return picture;
    cPicture result({size.width, height}, 0);
    const cShares shares(size.height, height, filter);
    const size_t width = size_t(size.width);
    uint32_t *to = result.GetPixels().data();
    for (size_t y = 0; y < size_t(height); ++y) {
        // Passes the top of a column in memory and a step of one row, so Mix walks along the
        // column.
        for (size_t x = 0; x < width; ++x)
            *to++ = shares.Mix(&picture.GetPixels()[x], width, y);
    }
    return result;
}

} // namespace

cPicture::cPicture(sSize size, uint32_t pixel)
{
    if (IsUsable(size)) {
        pixels_.assign(size_t(size.width) * size_t(size.height), pixel);
        size_ = size;
    }
}

cPicture::cPicture(sSize pixelSize, std::vector<uint32_t> pixels, const cScale &scale)
{
    // A wrong number of pixels gives an empty picture in the default scale, not a partly filled
    // one.
    if (IsUsable(pixelSize) && pixels.size() == size_t(pixelSize.width) * size_t(pixelSize.height)) {
        pixels_ = std::move(pixels);
        size_ = pixelSize;
        scale_ = scale;
    }
}

cPicture cPicture::LoadPacked(cByteView data)
{
    constexpr int kMostSide = 0x10000;
    constexpr uint32_t kMostDpi = 960;
    const sSize size{int32_t(data.U32(0)), int32_t(data.U32(4))};
    if (size.width > kMostSide || size.height > kMostSide || !IsUsable(size))
        return {};
    // Behind the usual pixels nothing is unpacked unless it is of use.
    const cScale &screen = cCanvas::GetScale();
    std::vector<uint8_t> bytes;
    cZDecompress().Decompress(data.Sub(8), bytes,
                              4 * size_t(screen == cScale() ? PixelsOf(size) : kMostPixels));
    cByteView rest(bytes);
    cScale scale;
    // Goes from one variant to the next denser one until the screen is satisfied or the data ends.
    // For 16 x 16 units on a screen of 144 dots per inch, the first pixels take 1024 bytes and the
    // next density stands behind them. If it is 120, its 20 x 20 pixels start at 1028, and the
    // search goes on behind their 1600 bytes. A density that is not higher than the current one
    // ends it.
    while (scale.GetDpi() < screen.GetDpi()) {
        const uint64_t end = 4 * uint64_t(PixelsOf(scale.ToPixels(size)));
        const cScale denser(int(std::min(rest.U32(end), kMostDpi)));
        if (denser.GetDpi() <= scale.GetDpi() || !rest.Has(end + 4, 1))
            break;
        rest = rest.Sub(end + 4);
        scale = denser;
    }
    cPicture picture(scale.ToPixels(size), 0);
    picture.scale_ = scale;
    // Data that is too short leaves the remaining pixels 0, and what is too long is ignored.
    std::copy_n(rest.Data(), std::min(rest.Size(), 4 * picture.pixels_.size()),
                reinterpret_cast<uint8_t *>(picture.pixels_.data()));
    return picture;
}

cPicture cPicture::ResampleWithFilter(eFilter filter, sSize pixelSize) const
{
    if (IsEmpty() || !IsUsable(pixelSize))
        return {};
    // At least one of the two orders stays within kMostPixels: the old and the new picture both
    // do, and the two possible intermediate sizes multiply to the same product as theirs.
    const auto [width, height] = pixelSize;
    // A very long picture would be enormous between its two steps, in one order of them.
    cPicture result = int64_t{width} * size_.height <= kMostPixels
                          ? WithHeight(WithWidth(*this, width, filter), height, filter)
                          : WithWidth(WithHeight(*this, height, filter), width, filter);
    // When neither side changes, the steps return copies that still carry this picture's scale.
    result.scale_ = cScale();
    return result;
}

cPicture cPicture::MakeForScreen(sSize size) const
{
    cPicture result = ResampleTo(cCanvas::GetScale().ToPixels(size));
    result.SetScale(cCanvas::GetScale());
    return result;
}

cPicture cPicture::Cut(const sRect &part) const
{
    const sRect inside = scale_.ToPixels(part).Intersected(sRect::At({}, size_));
    std::vector<uint32_t> pixels;
    // Rows are stored from the bottom, but the part is counted from the top. In a picture 10
    // pixels high, a part from 2 to 5 is in the stored rows 5 to 7. An empty overlap copies
    // nothing.
    for (int y = size_.height - inside.bottom; y < size_.height - inside.top && !inside.IsEmpty(); ++y) {
        const auto row = pixels_.begin() + int64_t{y} * size_.width;
        pixels.insert(pixels.end(), row + inside.left, row + inside.right);
    }
    return {inside.Size(), std::move(pixels), scale_};
}

bool cPicture::Rotate(int angle)
{
    // Reversing the whole block turns both axes at once. Angles that are not supported leave the
    // picture as it was.
    if (angle == 180)
        std::ranges::reverse(pixels_);
    if (angle != 90 && angle != 270)
        return angle == 0 || angle == 180;

    const size_t width = size_t(size_.width);
    const size_t height = size_t(size_.height);
    std::vector<uint32_t> turned(pixels_.size());
    for (size_t y = 0; y < height; ++y) {
        for (size_t x = 0; x < width; ++x) {
            // The new rows are as long as the old height, and both count from the bottom. In a
            // picture 3 wide and 2 high, turning by 90 moves the bottom left pixel to index 4,
            // which is the top left of the new one, 2 wide and 3 high.
            const size_t to = angle == 90 ? (width - 1 - x) * height + y : x * height + (height - 1 - y);
            turned[to] = pixels_[y * width + x];
        }
    }
    pixels_ = std::move(turned);
    std::swap(size_.width, size_.height);
    return true;
}

void cPicture::FlipVertical()
{
    const size_t width = size_t(size_.width);
    // Swaps rows from both ends towards the middle; an odd middle row stays. Comparing low + 1
    // keeps an empty picture from counting below zero.
    for (size_t low = 0, high = size_t(size_.height); low + 1 < high; ++low) {
        --high;
        std::swap_ranges(&pixels_[low * width], &pixels_[low * width] + width, &pixels_[high * width]);
    }
}

} // namespace tessaro
