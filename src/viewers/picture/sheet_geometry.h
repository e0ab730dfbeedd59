// Which part of a page a window shows, how large, and which way up.
//
// The page is zoomed, and then turned. The scroll offsets count from the lower left corner of the result to
// that of the window, and always stay where there is page to be seen.

#pragma once

#include "gui/draw/pixels.h"

namespace tessaro {

// A page that is much larger than the screen is kept reduced; at its actual size it is shown from tiles.
struct sDecodePlan {
    sSize size;
    sSize tile; // 0 x 0 when the page is kept at its full size
};
sDecodePlan PlanDecode(sSize page, bool isStandardFormat, sSize workArea);

class cSheetGeometry {
public:
    // Upright, and fitted to the window.
    void SetPage(sSize page, sSize decoded);
    void Resize(sSize window);

    void FitToWindow();
    void ActualSize();
    // To the right, by a multiple of 90 degrees.
    void Rotate(int degrees);
    // By a tenth for each step, between the size that fits and the actual one. The point of the window stays
    // roughly where it is.
    void ZoomIn(int steps, sPoint anchor);
    void ZoomOut(int steps);
    void ScrollTo(sPoint offsets);

    bool IsFitted() const { return isFitted_; }
    double GetZoom() const { return zoom_; }
    int GetRotation() const { return rotation_; }
    sPoint GetScroll() const { return scroll_; }
    sSize GetPageSize() const { return page_; }
    // Not yet turned, both; the part counts from the upper left corner.
    sSize GetZoomedSize() const;
    sRect GetShownPart() const;

    friend bool operator==(const cSheetGeometry &, const cSheetGeometry &) = default;

private:
    sSize Turned(sSize size) const;
    sSize GetExcess() const; // of the zoomed and turned page over the window
    double ComputeFitZoom() const;
    void Settle();

    sSize page_;
    double decodedScale_ = 1; // no zoom lies between this and 1
    sSize window_;
    bool isFitted_ = true;
    double zoom_ = 1;
    int rotation_ = 0;
    sPoint scroll_;
};

} // namespace tessaro
