/*
 * Asks fontconfig for the file that serves a requested face, and for a ranked list of fonts to
 * fall back on. FindFace replaces names it knows by a family of the table, has fontconfig match a
 * pattern, and turns the result into an sFontFile; FontsByPreference sends a sorted set through
 * the same two helpers. Its lists are static, filled at first use and not guarded here, so callers
 * must not run it at the same time on several threads.
 */
#include "platform/surface/installed_fonts.h"

#include "base/text/utf8.h"

#include <algorithm>
#include <array>
#include <fontconfig/fontconfig.h>
#include <memory>

namespace tessaro::platform {
namespace {

// The faces that the program asks for by name, and what stands in for them. The ones for a language keep the
// shape of their characters and the proportions that their users expect.
struct sKnownFace {
    std::u16string_view face;
    const char *family;
    // Null when any language will do; otherwise FindFace refuses a font that does not cover it.
    const char *language;
    double lineHeight;
};
constexpr std::array kKnownFaces{
    sKnownFace{u"Tahoma", "DejaVu Sans Condensed", nullptr, 0},
    sKnownFace{u"Courier New", "DejaVu Sans Mono", nullptr, 0},
    sKnownFace{u"Meiryo", "Noto Sans CJK JP", "ja", 1.5},
    sKnownFace{u"Malgun Gothic", "Noto Sans CJK KR", "ko", 1.17},
    sKnownFace{u"Microsoft YaHei", "Noto Sans CJK SC", "zh-cn", 1.4},
    sKnownFace{u"SimSun", "Noto Sans CJK SC", "zh-cn", 1.17},
    sKnownFace{u"Microsoft JhengHei", "Noto Sans CJK TC", "zh-tw", 1.4},
    sKnownFace{u"PMingLiU", "Noto Sans CJK TC", "zh-tw", 1.17},
};

using cPattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

const FcChar8 *Bytes(const char *text) { return reinterpret_cast<const FcChar8 *>(text); }

int Number(const FcPattern *pattern, const char *object, int fallback)
{
    // The value is only written when the property is there, so a missing one leaves the fallback.
    int value = fallback;
    FcPatternGetInteger(pattern, object, 0, &value);
    return value;
}

bool Flag(const FcPattern *pattern, const char *object)
{
    FcBool value = FcFalse;
    FcPatternGetBool(pattern, object, 0, &value);
    return value == FcTrue;
}

cPattern MakePattern(const std::string &family, const char *language, bool isBold, bool isItalic)
{
    cPattern pattern(FcPatternCreate(), &FcPatternDestroy);
    FcPatternAddString(pattern.get(), FC_FAMILY, Bytes(family.c_str()));
    if (language)
        FcPatternAddString(pattern.get(), FC_LANG, Bytes(language));
    FcPatternAddInteger(pattern.get(), FC_WEIGHT, isBold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(pattern.get(), FC_SLANT, isItalic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddBool(pattern.get(), FC_VARIABLE, FcFalse);
    // The rules of the configuration come first, then the defaults for what is still open.
    // Matching and sorting both expect a pattern that has been through these two steps.
    FcConfigSubstitute(nullptr, pattern.get(), FcMatchPattern);
    FcDefaultSubstitute(pattern.get());
    return pattern;
}

// Nothing for a font of fixed bitmaps, which cannot be had in any size; coloured ones are shrunk.
std::optional<sFontFile> FileOf(const FcPattern *font, bool isBold, bool isItalic)
{
    // Both pointers belong to the pattern and must not be freed here; the path is copied into the
    // string below.
    FcChar8 *path = nullptr;
    FcCharSet *characters = nullptr;
    const bool isColour = Flag(font, FC_COLOR);
    if (FcPatternGetString(font, FC_FILE, 0, &path) != FcResultMatch ||
        FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) != FcResultMatch ||
        !(isColour || Flag(font, FC_SCALABLE)))
        return std::nullopt;

    sFontFile file;
    file.path = reinterpret_cast<const char *>(path);
    file.index = Number(font, FC_INDEX, 0);
    if (file.index >> 16 == 0x8000) // all instances of a variable font: take its first
        file.index &= 0xFFFF;
    file.isColour = isColour;
    // Demibold passes for bold, anything lighter is to be thickened, and a font that states no
    // weight counts as regular. Coloured pictures are left as they are.
    file.needsBold = isBold && !isColour && Number(font, FC_WEIGHT, FC_WEIGHT_REGULAR) < FC_WEIGHT_DEMIBOLD;
    // An oblique font counts as slanted too, so only an upright one needs the slant added.
    file.needsSlant = isItalic && !isColour && Number(font, FC_SLANT, FC_SLANT_ROMAN) == FC_SLANT_ROMAN;
    // Takes a reference of its own, since the callers destroy the pattern or the font set that the
    // characters came from.
    file.characters = FcCharSetCopy(characters);
    return file;
}

bool Covers(const FcPattern *font, const char *language)
{
    FcLangSet *languages = nullptr;
    // Only a different language is refused: a font for the same language in another territory
    // still counts.
    return FcPatternGetLangSet(font, FC_LANG, 0, &languages) == FcResultMatch &&
           FcLangSetHasLang(languages, Bytes(language)) != FcLangDifferentLang;
}

} // namespace

bool sFontFile::Has(char32_t character) const { return FcCharSetHasChar(characters, character); }

std::optional<sFaceChoice> FindFace(const sFontRequest &request)
{
    // The name must match exactly, including case. Any other name goes to fontconfig as it was
    // given.
    const auto known = std::ranges::find(kKnownFaces, request.face, &sKnownFace::face);
    const bool isKnown = known != kKnownFaces.end();
    const char *language = isKnown ? known->language : nullptr;
    const cPattern pattern = MakePattern(isKnown ? known->family : WideToHostText(request.face), language,
                                         request.isBold, request.isItalic);
    FcResult result = FcResultMatch;
    const cPattern font(FcFontMatch(nullptr, pattern.get(), &result), &FcPatternDestroy);
    // Fontconfig answers an unknown family with the nearest font it has, so a misspelt name still
    // gives a face. The check of the language is what turns such a substitute down.
    if (!font || (language && !Covers(font.get(), language)))
        return std::nullopt;
    const std::optional<sFontFile> file = FileOf(font.get(), request.isBold, request.isItalic);
    if (!file)
        return std::nullopt;
    return sFaceChoice{*file, isKnown ? known->lineHeight : 0};
}

const std::vector<sFontFile> &FontsByPreference(bool isBold, bool isItalic)
{
    static std::array<std::vector<sFontFile>, 4> lists;
    // Bold counts 1 and italic 2, so bold italic is list 3. A filled list is not changed again,
    // which keeps references to it and places in it valid.
    std::vector<sFontFile> &list = lists[size_t(isBold) + 2 * size_t(isItalic)];
    // Emptiness means not made yet, so a search that found nothing is repeated at the next call.
    if (!list.empty())
        return list;
    const cPattern pattern = MakePattern("DejaVu Sans", nullptr, isBold, isItalic);
    FcResult result = FcResultMatch;
    // FcTrue drops fonts whose characters are all covered by those sorted before them.
    const std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(
        FcFontSort(nullptr, pattern.get(), FcTrue, nullptr, &result), &FcFontSetDestroy);
    if (fonts) {
        for (const FcPattern *font : std::span(fonts->fonts, size_t(fonts->nfont))) {
            if (std::optional<sFontFile> file = FileOf(font, isBold, isItalic))
                list.push_back(std::move(*file));
        }
    }
    return list;
}

} // namespace tessaro::platform
