// What the program and its decoder both know of a page. Pixels are 0xAARRGGBB.

#pragma once

#include <cstdint>

namespace tessaro {

constexpr int kMostPictureSide = 1'000'000;
constexpr int kMostPages = 10'000;

// What could not be decoded, so that a damaged file never looks whole.
constexpr uint32_t kMissingPixel = 0xFF808080;
constexpr uint32_t kWhitePixel = 0xFFFFFFFF;
// In place of a background: pixels keep their alpha.
constexpr uint32_t kNoBackground = 0;

struct sPageSize {
    int width = 0;
    int height = 0;

    bool IsValid() const
    {
        return width > 0 && height > 0 && width <= kMostPictureSide && height <= kMostPictureSide;
    }
    int64_t Pixels() const { return int64_t{width} * height; }
    friend bool operator==(const sPageSize &, const sPageSize &) = default;
};

// As large as the box allows, in the same proportions; never enlarged, and no side is less than 1.
sPageSize FitInto(sPageSize size, sPageSize box);

// A rectangle of a page, counted from its upper left corner, and what is to be made of it.
struct sPageCut {
    int left = 0;
    int top = 0;
    sPageSize size;
    sPageSize output; // no larger than the rectangle
    uint32_t background = kWhitePixel;
};

// A page as its file holds it.
struct sStoredPage {
    sPageSize size;
    int orientation = 1; // as TIFF numbers them: 1 is upright, 6 wants a turn to the right
    int isStandard = 1;  // 0 when a part of it takes as long to decode as all of it
};

} // namespace tessaro
