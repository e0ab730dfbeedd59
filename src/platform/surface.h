// Pixels and text. Everything that a window shows is drawn on a surface first; this works without a display
// too.
//
// Rectangles do not contain their right and bottom edge. Colours are 0x00BBGGRR, red in the lowest byte.
// Every drawing takes the region that it may touch; what lies outside it, or outside the surface, stays as it
// is.
//
// Fonts may be used from any thread. A surface belongs to one thread at a time.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tessaro::platform {

struct sPoint {
    int x = 0;
    int y = 0;

    friend bool operator==(const sPoint &, const sPoint &) = default;
};

struct sSize {
    int width = 0;
    int height = 0;

    friend bool operator==(const sSize &, const sSize &) = default;
};

struct sRect {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    static sRect At(sPoint corner, sSize size)
    {
        return {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
    }

    int Width() const { return right - left; }
    int Height() const { return bottom - top; }
    sPoint Corner() const { return {left, top}; }
    sSize Size() const { return {Width(), Height()}; }
    bool IsEmpty() const { return left >= right || top >= bottom; }
    bool Contains(sPoint point) const
    {
        return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
    }
    // The part that both have; empty when there is none.
    sRect Intersected(const sRect &other) const;

    friend bool operator==(const sRect &, const sRect &) = default;
};

// Any set of pixels, kept as few rectangles.
class cRegion {
public:
    cRegion();
    cRegion(const sRect &rect); // nothing for an empty one
    cRegion(const cRegion &other);
    cRegion(cRegion &&other) noexcept;
    cRegion &operator=(const cRegion &other);
    cRegion &operator=(cRegion &&other) noexcept;
    ~cRegion();

    bool IsEmpty() const;
    bool Touches(const sRect &rect) const;
    // The smallest rectangle around all of it.
    sRect Bounds() const;
    // From top to bottom, then from left to right; none overlaps another.
    std::vector<sRect> Rects() const;

    void Unite(const cRegion &other);
    void Subtract(const cRegion &other);
    void Intersect(const cRegion &other);
    void Move(int dx, int dy);

    friend bool operator==(const cRegion &a, const cRegion &b);

private:
    struct sBoxes;
    sBoxes &Boxes();

    std::unique_ptr<sBoxes> boxes_; // none while there are no pixels
};

// The pixels of a picture: bytes blue, green, red, alpha (255 covers); the bottom row comes first.
struct sPicture {
    std::span<const uint32_t> pixels;
    sSize size;

    // It has as many pixels as its size asks for. Others are not drawn.
    bool IsWhole() const;
};

// A rectangle of opaque pixels.
class cSurface {
public:
    // Black. Null when a side is not positive or there is no room for so many pixels.
    static std::unique_ptr<cSurface> Make(sSize size);

    // Over pixels that belong to someone else: the top row first, `size.width` in a row.
    cSurface(uint32_t *pixels, sSize size) : pixels_(pixels), size_(size) {}
    cSurface(const cSurface &) = delete;
    cSurface &operator=(const cSurface &) = delete;

    sSize Size() const { return size_; }
    sRect Bounds() const { return {0, 0, size_.width, size_.height}; }
    std::span<uint32_t> Row(int y)
    {
        return {&pixels_[size_t(y) * size_t(size_.width)], size_t(size_.width)};
    }
    std::span<const uint32_t> Row(int y) const
    {
        return {&pixels_[size_t(y) * size_t(size_.width)], size_t(size_.width)};
    }

    void Fill(const cRegion &clip, const sRect &rect, uint32_t colour);
    // A filled rectangle whose outermost pixels, `frameWidth` of them, have the frame's colour.
    void DrawRect(const cRegion &clip, const sRect &rect, uint32_t fill, uint32_t frame, int frameWidth = 1);
    // Without its end point.
    void DrawLine(const cRegion &clip, sPoint from, sPoint to, uint32_t colour, int width = 1);

    // Alpha is ignored.
    void DrawPicture(const cRegion &clip, sPoint at, const sPicture &picture);
    // Over what is there, as far as alpha covers it.
    void BlendPicture(const cRegion &clip, sPoint at, const sPicture &picture);
    // A part of another surface, or of this one.
    void Copy(const cRegion &clip, sPoint at, const cSurface &source, const sRect &part);

    // The pixels of a part that lies inside, opaque, as a picture keeps them; nothing when it does not.
    std::vector<uint32_t> Pixels(const sRect &part) const;

private:
    std::vector<uint32_t> own_;
    uint32_t *pixels_;
    sSize size_;
};

struct sFontRequest {
    std::u16string face{};
    int height = 13;  // of a line: from the top of the highest letter to the bottom of the lowest
    double width = 0; // of an average letter, to which all are stretched; 0 leaves them as they are
    bool isBold = false;
    bool isItalic = false;
    bool isUnderlined = false;

    friend bool operator==(const sFontRequest &, const sFontRequest &) = default;
};

// Letters of one face, size and style. Characters that the face lacks come from the other fonts of the
// machine, so a name in any script can be read; Arabic and Indic scripts are joined, and right-to-left runs
// stand in their order within a line that goes from left to right.
//
// Each letter is a whole number of pixels wide and there is no kerning: the width of a text is the sum of the
// widths of its parts, except where a cut divides letters that are joined.
class cFont {
public:
    // A face that the machine lacks is replaced by a similar one. Null for a face made for Chinese, Japanese
    // or Korean when there is no font for that language, and for any when there are no fonts at all.
    static std::shared_ptr<const cFont> Make(const sFontRequest &request);

    cFont(const cFont &) = delete;
    cFont &operator=(const cFont &) = delete;
    virtual ~cFont() = default;

    virtual int Height() const = 0;
    // 0 x 0 for an empty text. Control characters take no room.
    virtual sSize Measure(std::u16string_view text) const = 0;
    // For each character the width of the text up to its end, in the order of the text and never falling. Of
    // a character that takes two char16_t, or is joined to the one before, the first part has the whole
    // width.
    virtual std::vector<int> GetCharExtents(std::u16string_view text) const = 0;

    // One line, its upper left corner at `at`. With a background the whole cell of the text is filled first;
    // without one the letters stand on what is there.
    virtual void Draw(cSurface &surface, const cRegion &clip, sPoint at, std::u16string_view text,
                      uint32_t colour, std::optional<uint32_t> background = std::nullopt) const = 0;

protected:
    cFont() = default;
};

} // namespace tessaro::platform
