// Pictures of the interface: icons, the faces of buttons, pieces of frames.

#pragma once

#include "base/byte_view.h"
#include "gui/draw/scale.h"

#include <map>
#include <memory>
#include <span>
#include <vector>

namespace tessaro {

enum class eFilter {
    Smooth,      // see ResampleTo
    AreaAverage, // also when it grows, so its pixels stay sharp
    Fitted,      // a single pixel too many is left out, and one too few repeated
};

// Pixels have the bytes blue, green, red, alpha (255 covers), and the bottom row comes first. A picture
// without pixels is 0 x 0; so is whatever could not be made.
//
// Where it is painted a picture is as large as its units, and each of these has as many pixels as its scale
// says: one, unless it was made for a denser screen.
class cPicture {
public:
    static constexpr int64_t kMostPixels = int64_t{64} << 20;

    cPicture() = default;
    cPicture(sSize size, uint32_t pixel);
    // As many pixels as the size asks for.
    cPicture(sSize pixelSize, std::vector<uint32_t> pixels, const cScale &scale = cScale());

    // i32 width, i32 height, then in zlib's wrapping the pixels, and those of the same picture for denser
    // screens: u32 dots per inch, pixels. Answers the first that is fine enough for the screen.
    static cPicture LoadPacked(cByteView data);

    bool IsEmpty() const { return pixels_.empty(); }
    sSize GetSize() const { return scale_.ToCoveringUnits(size_); }
    int GetWidth() const { return GetSize().width; }
    int GetHeight() const { return GetSize().height; }
    const cScale &GetScale() const { return scale_; }
    void SetScale(const cScale &scale) { scale_ = scale; } // the pixels stay
    sSize GetPixelSize() const { return size_; }
    std::span<uint32_t> GetPixels() { return pixels_; }
    std::span<const uint32_t> GetPixels() const { return pixels_; }
    operator platform::sPicture() const { return {pixels_, size_}; }

    // With so many pixels, one for each unit. Smaller by averaging, larger by blending neighbours.
    cPicture ResampleTo(sSize pixelSize) const { return ResampleWithFilter(eFilter::Smooth, pixelSize); }
    cPicture ResampleWithFilter(eFilter filter, sSize pixelSize) const;
    // With the pixels that so many units have on the screen.
    cPicture MakeForScreen(sSize size) const;
    cPicture MakeForScreen() const { return MakeForScreen(GetSize()); }
    // As much of a part as lies inside; counted from the top, as on a canvas.
    cPicture Cut(const sRect &part) const;
    // To the right, by 0, 90, 180 or 270 degrees; false for any other angle.
    bool Rotate(int angle);
    void FlipVertical();

    friend bool operator==(const cPicture &, const cPicture &) = default;

private:
    std::vector<uint32_t> pixels_;
    sSize size_; // in pixels
    cScale scale_;
};

// Pictures are shared by all who show them, and stay as they are meanwhile.
using cPictureRef = std::shared_ptr<const cPicture>;

class cPictureMap {
public:
    // Null when there is none.
    cPictureRef Find(int id) const
    {
        const auto found = pictures_.find(id);
        return found == pictures_.end() ? nullptr : found->second;
    }
    void Set(int id, cPictureRef picture) { pictures_[id] = std::move(picture); }

private:
    std::map<int, cPictureRef> pictures_;
};

} // namespace tessaro
