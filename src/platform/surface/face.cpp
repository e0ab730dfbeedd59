#include "platform/surface/face.h"

#include <algorithm>
#include <cmath>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H
#include <hb-ft.h>

namespace tessaro::platform {
namespace {

// Letters snap to whole pixels from top to bottom and keep their shape from left to right.
constexpr FT_Int32 kLoadFlags = FT_LOAD_TARGET_LIGHT;
constexpr FT_Fixed kSlant = 0x3000; // 0.19 to the right for each pixel upwards

std::shared_ptr<FT_LibraryRec_> Library()
{
    static const std::shared_ptr<FT_LibraryRec_> library = [] {
        FT_Library made = nullptr;
        FT_Init_FreeType(&made);
        return std::shared_ptr<FT_LibraryRec_>(made, [](FT_Library old) { FT_Done_FreeType(old); });
    }();
    return library;
}

std::shared_ptr<FT_FaceRec_> OpenFile(const sFontFile &file)
{
    FT_Face face = nullptr;
    if (!Library() || FT_New_Face(Library().get(), file.path.c_str(), file.index, &face) != 0)
        return nullptr;
    return {face, [](FT_Face old) { FT_Done_Face(old); }};
}

// Shrinks a picture of premultiplied pixels; each target pixel is the mean of what it covers.
std::vector<uint32_t> Shrunk(const FT_Bitmap &bitmap, sSize size)
{
    std::vector<uint32_t> pixels;
    pixels.reserve(size_t(size.width) * size_t(size.height));
    const auto source = [&](int x, int y) { return &bitmap.buffer[y * bitmap.pitch + 4 * x]; };
    const int width = int(bitmap.width);
    const int height = int(bitmap.rows);
    for (int y = 0; y < size.height; ++y) {
        const int top = y * height / size.height;
        const int bottom = std::max(top + 1, (y + 1) * height / size.height);
        for (int x = 0; x < size.width; ++x) {
            const int left = x * width / size.width;
            const int right = std::max(left + 1, (x + 1) * width / size.width);
            uint32_t sum[4] = {};
            for (int sy = top; sy < bottom; ++sy) {
                for (int sx = left; sx < right; ++sx) {
                    for (int channel = 0; channel < 4; ++channel)
                        sum[channel] += source(sx, sy)[channel];
                }
            }
            const uint32_t alpha = sum[3];
            const auto colour = [&](int channel) {
                return alpha ? std::min(sum[channel] * 255 / alpha, 255U) : 0;
            };
            const uint32_t count = uint32_t((bottom - top) * (right - left));
            pixels.push_back(colour(0) | colour(1) << 8 | colour(2) << 16 | (alpha / count) << 24);
        }
    }
    return pixels;
}

} // namespace

std::unique_ptr<cFace> cFace::Open(const sFontFile &file, double size, double stretch)
{
    auto face = std::make_unique<cFace>(file);
    face->library_ = Library();
    face->face_ = OpenFile(file);
    if (!face->face_)
        return nullptr;
    FT_Face opened = face->face_.get();
    if (FT_IS_SCALABLE(opened)) {
        const auto height = FT_F26Dot6(std::lround(size * kPixel));
        const auto width = FT_F26Dot6(std::lround(size * stretch * kPixel));
        if (FT_Set_Char_Size(opened, width, height, 72, 72) != 0)
            return nullptr;
    } else {
        if (opened->num_fixed_sizes == 0 || FT_Select_Size(opened, opened->num_fixed_sizes - 1) != 0)
            return nullptr;
        face->shrink_ = size * kPixel / double(opened->available_sizes[opened->num_fixed_sizes - 1].y_ppem);
    }
    face->shaper_ = {hb_ft_font_create_referenced(opened), hb_font_destroy};
    hb_ft_font_set_load_flags(face->shaper_.get(), kLoadFlags);
    return face;
}

std::optional<cFace::sProportions> cFace::ProportionsOf(const sFontFile &file)
{
    const std::shared_ptr<FT_FaceRec_> face = OpenFile(file);
    if (!face || !FT_IS_SCALABLE(face.get()) || face->ascender <= face->descender)
        return std::nullopt;
    const double unit = face->units_per_EM;
    const auto *os2 = static_cast<const TT_OS2 *>(FT_Get_Sfnt_Table(face.get(), FT_SFNT_OS2));
    return sProportions{face->ascender / unit, -face->descender / unit, os2 ? os2->xAvgCharWidth / unit : 0.5,
                        (-face->underline_position - face->underline_thickness / 2) / unit,
                        face->underline_thickness / unit};
}

uint32_t cFace::GlyphOf(char32_t character) const { return FT_Get_Char_Index(face_.get(), character); }

int cFace::Advance(uint32_t glyph) const
{
    FT_Fixed advance = 0;
    if (FT_Get_Advance(face_.get(), glyph, kLoadFlags | (file_.isColour ? FT_LOAD_COLOR : 0), &advance) != 0)
        return 0;
    return int(std::lround(double(advance) / 1024 * shrink_));
}

const sGlyph &cFace::Picture(uint32_t glyph, int quarters)
{
    const uint32_t key = glyph * 4 + uint32_t(quarters);
    const auto known = pictures_.find(key);
    if (known != pictures_.end())
        return known->second;
    return pictures_.emplace(key, Draw(glyph, quarters)).first->second;
}

sGlyph cFace::Draw(uint32_t glyph, int quarters) const
{
    FT_GlyphSlot slot = face_->glyph;
    const FT_Int32 flags = kLoadFlags | (file_.isColour ? FT_LOAD_COLOR : FT_LOAD_NO_BITMAP);
    if (FT_Load_Glyph(face_.get(), glyph, flags) != 0)
        return {};
    if (slot->format == FT_GLYPH_FORMAT_OUTLINE) {
        if (file_.needsBold)
            FT_Outline_EmboldenXY(&slot->outline, face_->size->metrics.x_ppem * kPixel / 20, 0);
        if (file_.needsSlant) {
            const FT_Matrix slanted{0x10000, kSlant, 0, 0x10000};
            FT_Outline_Transform(&slot->outline, &slanted);
        }
        FT_Outline_Translate(&slot->outline, quarters * kPixel / 4, 0);
    }
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) != 0)
        return {};

    const FT_Bitmap &bitmap = slot->bitmap;
    sGlyph picture;
    picture.left = slot->bitmap_left;
    picture.top = slot->bitmap_top;
    picture.size = {int(bitmap.width), int(bitmap.rows)};
    if (bitmap.pixel_mode == FT_PIXEL_MODE_BGRA) {
        const auto shrunk = [this](double length) { return int(std::lround(length * shrink_)); };
        picture.left = shrunk(slot->bitmap_left);
        picture.top = shrunk(slot->bitmap_top);
        picture.size = {std::max(1, shrunk(bitmap.width)), std::max(1, shrunk(bitmap.rows))};
        picture.colours = Shrunk(bitmap, picture.size);
    } else if (bitmap.pixel_mode == FT_PIXEL_MODE_GRAY) {
        for (int y = 0; y < picture.size.height; ++y) {
            const uint8_t *row = bitmap.buffer + y * bitmap.pitch;
            picture.coverage.insert(picture.coverage.end(), row, row + bitmap.width);
        }
    } else {
        picture.size = {};
    }
    return picture;
}

} // namespace tessaro::platform
