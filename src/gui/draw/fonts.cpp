/*
 * Finds the font for a face, size and style, making it on the first request and sharing it
 * afterwards, and keeps the interface's face, line spacing and paragraph alignment. GetFont adds
 * the interface's face to a request and hands it to GetCachedFont, which corrects the size for
 * some Asian faces, converts it to pixels and stores the result. One mutex guards the store and
 * the three settings. It is not recursive, so a function here must not call another that locks
 * while it holds the lock itself.
 */
#include "gui/draw/fonts.h"

#include "gui/draw/canvas.h"
#include "gui/language/language.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>

namespace tessaro {
namespace {

constexpr std::u16string_view kCommonFace = u"Tahoma";
constexpr double kCommonLineSpacing = 1.2;

struct sFonts {
    std::mutex mutex;
    std::map<std::tuple<std::u16string, int, double, bool, bool, bool, int>, std::unique_ptr<const cFont>>
        made;
    std::u16string uiFace{kCommonFace};
    double uiLineSpacing = kCommonLineSpacing;
    eAlign paragraphAlignment = eAlign::Justified;
};

// Never destroyed: jobs may still draw while the program ends.
sFonts &Fonts()
{
    static sFonts &fonts = *std::make_unique<sFonts>().release();
    return fonts;
}

// Takes the size after its correction for the face. The font keeps that height in units for its
// callers, while the letters are made in pixels: at 120 dots per inch a height of 13 gives letters
// 16 high (16.25 cut off) in a font that still answers 13.
std::unique_ptr<const cFont> MakeFont(sFontRequest request, const cScale &scale)
{
    const int height = request.height;
    request.height = scale.ToThickness(height);
    request.width *= scale.GetFactor();
    std::shared_ptr<const platform::cFont> letters = platform::cFont::Make(request);
    return letters ? std::make_unique<cFont>(std::move(letters), height, scale) : nullptr;
}

sSize Scaled(const sFontRequest &request, double height, double width)
{
    return {int(std::lround(request.width * width)), int(std::lround(request.height * height))};
}

// Chinese and Japanese faces keep more room around their signs. They are made larger, so that a text looks as
// large as in the common face at the same size.
sSize SizeForFace(const sFontRequest &request)
{
    const int height = request.height;
    const bool isBold = request.isBold;
    if (request.face == u"Meiryo") {
        if (height == 15)
            return {int(2 * request.width), 19};
        if (height == 16)
            return {Scaled(request, 1, 1.85).width, 20};
        // A request of 6 x 13 becomes 13 x 18 here: 12.6 and 17.55, rounded.
        return height < 15 ? Scaled(request, 1.35, 2.1) : Scaled(request, 1.1, 1.75);
    }
    // Up to a height of 15 the size is fixed, whatever was asked for; above that it grows in
    // proportion.
    if (request.face == u"Microsoft YaHei")
        return height > 15 ? Scaled(request, 1.1, 1.1) : isBold ? sSize{8, 19} : sSize{7, 18};
    if (request.face == u"Microsoft JhengHei")
        return height > 15 ? Scaled(request, 1.15, 1.15) : isBold ? sSize{7, 18} : sSize{6, 17};
    if (request.face == u"PMingLiU")
        return Scaled(request, 1, 1.2);
    if (request.face == u"SimSun")
        return Scaled(request, 1, 1.25);
    return {int(request.width), height};
}

} // namespace

sSize cFont::Measure(std::u16string_view text) const
{
    // The width is rounded up to whole units: 7 pixels at 120 dots per inch are 5.6 units and
    // count as 6.
    return text.empty() ? sSize{} : sSize{scale_.ToCoveringUnits(letters_->Measure(text).width), height_};
}

std::vector<int> cFont::GetCharExtents(std::u16string_view text) const
{
    std::vector<int> ends = letters_->GetCharExtents(text);
    for (int &end : ends)
        end = scale_.ToCoveringUnits(end);
    return ends;
}

_guardchar<char16_t> GetUiFontFace()
{
    const std::lock_guard lock(Fonts().mutex);
    return Fonts().uiFace;
}

double GetUiLineSpacing()
{
    const std::lock_guard lock(Fonts().mutex);
    return Fonts().uiLineSpacing;
}

eAlign GetUiParagraphAlignment()
{
    const std::lock_guard lock(Fonts().mutex);
    return Fonts().paragraphAlignment;
}

void ChooseUiFontForLanguage()
{
    struct sChoice {
        int language;
        std::u16string_view face;
        double lineSpacing;
    };
    static constexpr sChoice kCommon{kNoLanguage, kCommonFace, kCommonLineSpacing};
    static constexpr sChoice kOwn[] = {
        {kJapanese, u"Meiryo", 0.9},
        {kKorean, u"Malgun Gothic", 1.2},
        {kSimplifiedChinese, u"Microsoft YaHei", 1.2},
        {kTraditionalChinese, u"Microsoft JhengHei", 1.2},
    };
    const auto own = std::ranges::find(kOwn, GetUiLanguage(), &sChoice::language);
    const bool hasOwn = own != std::end(kOwn);
    // Tries the face with a small font before choosing it. This has to happen before the lock
    // below, because GetCachedFont takes the same mutex.
    const bool isThere =
        hasOwn && GetCachedFont({.face = std::u16string(own->face), .height = 13, .width = 5}) != nullptr;
    const sChoice &choice = isThere ? *own : kCommon;

    const std::lock_guard lock(Fonts().mutex);
    Fonts().uiFace = choice.face;
    Fonts().uiLineSpacing = choice.lineSpacing;
    // Depends on the language, not on the font: Japanese stays left-aligned even when its face is
    // missing and the common one is used.
    Fonts().paragraphAlignment = hasOwn ? eAlign::Left : eAlign::Justified;
}

const cFont *GetCachedFont(const sFontRequest &request)
{
    const std::lock_guard lock(Fonts().mutex);
    const cScale &scale = cCanvas::GetScale();
    // The key holds the size as requested, before any correction, and the density of the screen,
    // so a change of density leads to new fonts while pointers to the old ones stay valid.
    std::unique_ptr<const cFont> &font =
        Fonts().made[{request.face, request.height, request.width, request.isBold, request.isItalic,
                      request.isUnderlined, scale.GetDpi()}];
    // A font that could not be made leaves a null entry, so the next request for it tries again.
    if (!font) {
        sFontRequest corrected = request;
        const sSize size = SizeForFace(request);
        corrected.width = size.width;
        corrected.height = size.height;
        font = MakeFont(corrected, scale);
    }
    return font.get();
}

const cFont *GetFont(int width, int height, sFontStyle style)
{
    return GetCachedFont(
        {GetUiFontFace(), height, double(width), style.isBold, style.isItalic, style.isUnderlined});
}

} // namespace tessaro
