// Elements, their texts and the mouse are measured in units of a 96th of an inch. A screen of 192 dots per
// inch has two pixels for each, one of 120 dots five for four.
//
// Only edges are converted, and they are counted from the corner of the window: what touches in units touches
// on the screen. A unit is never without a pixel, so each pixel belongs to one unit.

#pragma once

#include "gui/draw/pixels.h"

#include <algorithm>

namespace tessaro {

class cScale {
public:
    static constexpr int kUnitsPerInch = 96;

    // Fewer dots than units would leave nothing of thin lines.
    constexpr explicit cScale(int dpi = kUnitsPerInch) : dpi_(std::max(dpi, kUnitsPerInch)) {}

    constexpr int GetDpi() const { return dpi_; }
    constexpr double GetFactor() const { return double(dpi_) / kUnitsPerInch; }

    // Where a unit begins.
    constexpr int ToPixels(int units) const
    {
        return Floor(2 * int64_t{units} * dpi_ + kUnitsPerInch, 2 * kUnitsPerInch);
    }
    constexpr sPoint ToPixels(sPoint at) const { return {ToPixels(at.x), ToPixels(at.y)}; }
    constexpr sSize ToPixels(sSize size) const { return {ToPixels(size.width), ToPixels(size.height)}; }
    constexpr sRect ToPixels(const sRect &rect) const
    {
        return {ToPixels(rect.left), ToPixels(rect.top), ToPixels(rect.right), ToPixels(rect.bottom)};
    }

    // The unit that has the pixel: as many fit into so many pixels.
    constexpr int ToUnits(int pixels) const
    {
        return Floor(kUnitsPerInch * int64_t{pixels} + kUnitsPerInch / 2 - 1, dpi_);
    }
    constexpr sPoint ToUnits(sPoint at) const { return {ToUnits(at.x), ToUnits(at.y)}; }
    constexpr sSize ToUnits(sSize size) const { return {ToUnits(size.width), ToUnits(size.height)}; }
    // As many as cover so many pixels.
    constexpr int ToCoveringUnits(int pixels) const { return ToUnits(pixels - 1) + 1; }
    constexpr sSize ToCoveringUnits(sSize size) const
    {
        return {ToCoveringUnits(size.width), ToCoveringUnits(size.height)};
    }

    // Of what has the same size wherever it stands: frames and letters. It fits into its units everywhere.
    constexpr int ToThickness(int units) const { return units * dpi_ / kUnitsPerInch; }

    friend constexpr bool operator==(const cScale &, const cScale &) = default;

private:
    static constexpr int Floor(int64_t dividend, int64_t divisor)
    {
        return int(dividend / divisor - (dividend % divisor < 0 ? 1 : 0));
    }

    int dpi_;
};

} // namespace tessaro
