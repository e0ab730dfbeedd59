#include "viewers/picture/sheet_geometry.h"

#include "viewers/picture/decoded.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

constexpr double kZoomStep = 1.1;

int Round(double value) { return int(value + 0.5); }

} // namespace

sDecodePlan PlanDecode(sSize page, bool isStandardFormat, sSize workArea)
{
    const sPageSize box{2 * workArea.width, 2 * workArea.height};
    const sSize reduced = SizeOf(FitInto(PageSizeOf(page), box));
    if (reduced == page || (!isStandardFormat && PageSizeOf(page).Pixels() <= cPicture::kMostPixels))
        return {page, {}};
    const int most = std::max(box.width, box.height);
    if (page.width <= most)
        return {reduced, {page.width, most / 2}};
    return {reduced, {most / 2, page.height <= most ? page.height : most / 2}};
}

void cSheetGeometry::SetPage(sSize page, sSize decoded)
{
    page_ = page;
    decodedScale_ = decoded == page
                        ? 1
                        : std::min(double(decoded.width) / page.width, double(decoded.height) / page.height);
    rotation_ = 0;
    FitToWindow();
}

void cSheetGeometry::Resize(sSize window)
{
    window_ = window;
    if (zoom_ < 1 && GetExcess() == sSize{})
        isFitted_ = true;
    Settle();
}

void cSheetGeometry::FitToWindow()
{
    isFitted_ = true;
    Settle();
}

void cSheetGeometry::ActualSize()
{
    isFitted_ = false;
    zoom_ = 1;
    Settle();
}

void cSheetGeometry::Rotate(int degrees)
{
    rotation_ = ((rotation_ + degrees) % 360 + 360) % 360;
    Settle();
}

void cSheetGeometry::ZoomIn(int steps, sPoint anchor)
{
    if (ComputeFitZoom() == 1)
        return;
    const sSize before = Turned(GetZoomedSize());
    zoom_ *= std::pow(kZoomStep, steps);
    if (zoom_ > decodedScale_)
        zoom_ = 1;
    isFitted_ = false;
    const sSize after = Turned(GetZoomedSize());
    const auto share = [](int growth, int at, int length) {
        return Round(double(growth) * at / std::max(length, 1));
    };
    ScrollTo({scroll_.x + share(after.width - before.width, anchor.x, window_.width),
              scroll_.y + share(after.height - before.height, window_.height - anchor.y, window_.height)});
}

void cSheetGeometry::ZoomOut(int steps)
{
    if (ComputeFitZoom() == 1) {
        zoom_ = 1;
        return;
    }
    const sSize before = GetExcess();
    zoom_ = zoom_ > decodedScale_ ? decodedScale_ : zoom_ / std::pow(kZoomStep, steps);
    isFitted_ = zoom_ <= ComputeFitZoom();
    const sSize after = GetExcess();
    const auto scaled = [](int offset, int now, int then) {
        return Round(double(offset) * now / std::max(then, 1));
    };
    ScrollTo({scaled(scroll_.x, after.width, before.width), scaled(scroll_.y, after.height, before.height)});
}

void cSheetGeometry::ScrollTo(sPoint offsets)
{
    scroll_ = offsets;
    Settle();
}

sSize cSheetGeometry::GetZoomedSize() const
{
    return {std::max(1, Round(page_.width * zoom_)), std::max(1, Round(page_.height * zoom_))};
}

sRect cSheetGeometry::GetShownPart() const
{
    const sSize excess = GetExcess();
    const sSize zoomed = GetZoomedSize();
    const sSize hidden = Turned(excess);
    // How much is hidden on each side of the window, to the right around it. The page's left side comes to
    // lie on the first of them when it is not turned, and its top on the next.
    const int sides[] = {scroll_.x, excess.height - scroll_.y, excess.width - scroll_.x, scroll_.y};
    const int turns = rotation_ / 90;
    return sRect::At({sides[turns], sides[(turns + 1) % 4]},
                     {zoomed.width - hidden.width, zoomed.height - hidden.height});
}

sSize cSheetGeometry::Turned(sSize size) const
{
    return rotation_ % 180 == 0 ? size : sSize{size.height, size.width};
}

sSize cSheetGeometry::GetExcess() const
{
    const sSize shown = Turned(GetZoomedSize());
    return {std::max(shown.width - window_.width, 0), std::max(shown.height - window_.height, 0)};
}

double cSheetGeometry::ComputeFitZoom() const
{
    const sSize shown = Turned(page_);
    const auto ratio = [](int room, int length) { return length > room ? double(room) / length : 1; };
    return std::min(ratio(window_.width, shown.width), ratio(window_.height, shown.height));
}

void cSheetGeometry::Settle()
{
    if (isFitted_)
        zoom_ = ComputeFitZoom();
    const sSize excess = GetExcess();
    scroll_ = {std::clamp(scroll_.x, 0, excess.width), std::clamp(scroll_.y, 0, excess.height)};
}

} // namespace tessaro
