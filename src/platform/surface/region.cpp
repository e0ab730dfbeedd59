/*
 * Keeps sets of pixels as rectangles that do not overlap, with pixman doing the arithmetic. The
 * pixman region is only created when there is something to store, so a null `boxes_` means empty.
 * A region can also become empty by subtraction and keep its object, which is why the operations
 * ask IsEmpty and not just the pointer.
 */
#include "platform/surface.h"

#include <algorithm>
#include <pixman.h>

namespace tessaro::platform {

// Rectangles that lie apart give one turned inside out: 0 to 10 and 20 to 30 make left 20 and
// right 10. Callers must check before they use its size.
sRect sRect::Intersected(const sRect &other) const
{
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
}

struct cRegion::sBoxes {
    // Initialised and released exactly once; copying the struct itself would make two owners of
    // the same memory.
    sBoxes() { pixman_region32_init(&region); }
    ~sBoxes() { pixman_region32_fini(&region); }

    pixman_region32_t region;
};

cRegion::sBoxes &cRegion::Boxes()
{
    if (!boxes_)
        boxes_ = std::make_unique<sBoxes>();
    return *boxes_;
}

// Defined here because the unique_ptr can only destroy sBoxes where that type is complete.
cRegion::cRegion() = default;
cRegion::cRegion(cRegion &&other) noexcept = default;
cRegion &cRegion::operator=(cRegion &&other) noexcept = default;
cRegion::~cRegion() = default;

cRegion::cRegion(const sRect &rect)
{
    if (rect.IsEmpty())
        return;
    const pixman_box32_t box{rect.left, rect.top, rect.right, rect.bottom};
    pixman_region32_reset(&Boxes().region, &box);
}

cRegion::cRegion(const cRegion &other) { *this = other; }

cRegion &cRegion::operator=(const cRegion &other)
{
    if (other.boxes_)
        pixman_region32_copy(&Boxes().region, &other.boxes_->region);
    else
        boxes_.reset();
    return *this;
}

bool cRegion::IsEmpty() const { return !boxes_ || !pixman_region32_not_empty(&boxes_->region); }

bool cRegion::Touches(const sRect &rect) const
{
    if (!boxes_ || rect.IsEmpty())
        return false;
    const pixman_box32_t box{rect.left, rect.top, rect.right, rect.bottom};
    // A partial overlap is enough.
    return pixman_region32_contains_rectangle(&boxes_->region, &box) != PIXMAN_REGION_OUT;
}

sRect cRegion::Bounds() const
{
    if (!boxes_)
        return {};
    const pixman_box32_t &box = *pixman_region32_extents(&boxes_->region);
    return {box.x1, box.y1, box.x2, box.y2};
}

std::vector<sRect> cRegion::Rects() const
{
    std::vector<sRect> rects;
    if (boxes_) {
        int count = 0;
        const pixman_box32_t *boxes = pixman_region32_rectangles(&boxes_->region, &count);
        // The array belongs to the region and may change with it, so the boxes are copied out.
        for (const pixman_box32_t &box : std::span(boxes, size_t(count)))
            rects.push_back({box.x1, box.y1, box.x2, box.y2});
    }
    return rects;
}

void cRegion::Unite(const cRegion &other)
{
    // Past this line `other` has boxes, so it can be dereferenced below.
    if (other.IsEmpty())
        return;
    pixman_region32_t *own = &Boxes().region;
    // Pixman allows the result to be one of its operands.
    pixman_region32_union(own, own, &other.boxes_->region);
}

void cRegion::Subtract(const cRegion &other)
{
    if (!IsEmpty() && !other.IsEmpty())
        pixman_region32_subtract(&boxes_->region, &boxes_->region, &other.boxes_->region);
}

void cRegion::Intersect(const cRegion &other)
{
    if (IsEmpty() || other.IsEmpty())
        boxes_.reset();
    else
        pixman_region32_intersect(&boxes_->region, &boxes_->region, &other.boxes_->region);
}

void cRegion::Move(int dx, int dy)
{
    if (boxes_)
        pixman_region32_translate(&boxes_->region, dx, dy);
}

bool operator==(const cRegion &a, const cRegion &b)
{
    // A region without boxes equals one whose boxes were all subtracted.
    if (a.IsEmpty() || b.IsEmpty())
        return a.IsEmpty() && b.IsEmpty();
    return pixman_region32_equal(&a.boxes_->region, &b.boxes_->region);
}

} // namespace tessaro::platform
