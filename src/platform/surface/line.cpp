/*
 * Turns a text into glyphs at their places and the running widths of its UTF-16 units. LayOut
 * decodes the text, RunsOf splits it wherever direction, face or script changes, Shape has
 * HarfBuzz choose and place the glyphs of each run, and PutInOrder arranges the runs as they are
 * seen. Widths are gathered in the order of the text, glyphs from left to right on the screen.
 * Shape reuses one static buffer, so two layouts must not run at the same time.
 */
#include "platform/surface/line.h"

#include <algorithm>
#include <cmath>
#include <fribidi.h>
#include <hb.h>

namespace tessaro::platform {
namespace {

constexpr char32_t kShowAsPicture = 0xFE0F;
constexpr char32_t kReplacement = 0xFFFD;

struct sCharacter {
    char32_t code;
    // Counts UTF-16 units and points to the first one of a pair. The next character's `at` is
    // therefore the end of this one.
    size_t at; // in the text
};

// A stretch of characters that are shaped together.
struct sRun {
    size_t first; // of the characters
    size_t last;  // behind them
    FriBidiLevel level;
    hb_script_t script;
    cFace *face;

    int width = 0; // in whole pixels
    std::vector<sPlacedGlyph> glyphs{};
};

std::vector<sCharacter> Characters(std::u16string_view text)
{
    // Each unit of the text ends up in exactly one character, even in malformed text, so the
    // places still cover the whole of it.
    std::vector<sCharacter> characters;
    for (size_t i = 0; i < text.size(); ++i) {
        const char16_t c = text[i];
        const bool isPair = (c & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        if (isPair) {
            // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600.
            characters.push_back({0x10000 + ((c & 0x3FFU) << 10) + (text[i + 1] & 0x3FFU), i});
            ++i;
        } else {
            // The mask matches both halves of a pair, so a half without its partner becomes the
            // replacement character.
            characters.push_back({(c & 0xF800) == 0xD800 ? kReplacement : c, i});
        }
    }
    return characters;
}

// Odd levels run from right to left.
std::vector<FriBidiLevel> LevelsOf(const std::vector<sCharacter> &characters)
{
    const auto count = FriBidiStrIndex(characters.size());
    std::vector<FriBidiChar> codes;
    for (const sCharacter &character : characters)
        codes.push_back(character.code);
    std::vector<FriBidiCharType> types(codes.size());
    std::vector<FriBidiBracketType> brackets(codes.size());
    std::vector<FriBidiLevel> levels(codes.size());
    // The order matters: the brackets are found with the help of the types, and the levels need
    // both.
    fribidi_get_bidi_types(codes.data(), count, types.data());
    fribidi_get_bracket_types(codes.data(), count, types.data(), brackets.data());
    // The line as a whole runs from left to right, even if it begins with a letter of a script
    // that does not.
    FriBidiParType direction = FRIBIDI_PAR_LTR;
    // 0 reports a failure; the text is then treated as running from left to right throughout.
    if (fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction,
                                            levels.data()) == 0)
        std::ranges::fill(levels, FriBidiLevel{0});
    return levels;
}

// Marks, joiners and the like are part of what stands before them.
bool IsAttached(hb_unicode_funcs_t *unicode, char32_t c)
{
    switch (hb_unicode_general_category(unicode, c)) {
    case HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK:
    case HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK:
    case HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK:
    case HB_UNICODE_GENERAL_CATEGORY_FORMAT:
        return true;
    default:
        return c >= 0x1F3FB && c <= 0x1F3FF; // the colours of a skin
    }
}

std::vector<sRun> RunsOf(const std::vector<sCharacter> &characters, cFaceSet &faces)
{
    hb_unicode_funcs_t *unicode = hb_unicode_funcs_get_default();
    const std::vector<FriBidiLevel> levels = LevelsOf(characters);
    std::vector<sRun> runs;
    for (size_t i = 0; i < characters.size(); ++i) {
        const char32_t c = characters[i].code;
        const bool isAttached = i > 0 && IsAttached(unicode, c);
        const bool asPicture = i + 1 < characters.size() && characters[i + 1].code == kShowAsPicture;
        // A mark takes the face of the run before it, even if another face would suit it better,
        // since glyphs of two faces cannot be shaped together. The first character is never
        // attached, so there is a run to look at.
        cFace *face = isAttached ? runs.back().face : &faces.FaceFor(c, asPicture);

        hb_script_t script = hb_unicode_script(unicode, c);
        const bool isOfAnyScript = script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED;
        if (!runs.empty()) {
            sRun &run = runs.back();
            // A run without a script takes the first real one it meets: "(" starts a common run,
            // "a" makes it Latin, a space after that changes nothing, and a Cyrillic letter starts
            // a new run.
            const bool fits = isOfAnyScript || run.script == script || run.script == HB_SCRIPT_COMMON;
            if (run.level == levels[i] && run.face == face && fits) {
                run.last = i + 1;
                if (!isOfAnyScript)
                    run.script = script;
                continue;
            }
        }
        runs.push_back({i, i + 1, levels[i], isOfAnyScript ? HB_SCRIPT_COMMON : script, face});
    }
    return runs;
}

// Letters of these scripts neither join nor change beside each other. They take whole pixels, and no kerning.
bool HasLoneLetters(hb_script_t script)
{
    switch (script) {
    case HB_SCRIPT_COMMON:
    case HB_SCRIPT_LATIN:
    case HB_SCRIPT_GREEK:
    case HB_SCRIPT_CYRILLIC:
    case HB_SCRIPT_ARMENIAN:
    case HB_SCRIPT_GEORGIAN:
    case HB_SCRIPT_HEBREW:
    case HB_SCRIPT_HAN:
    case HB_SCRIPT_HIRAGANA:
    case HB_SCRIPT_KATAKANA:
    case HB_SCRIPT_HANGUL:
    case HB_SCRIPT_BOPOMOFO:
        return true;
    default:
        return false;
    }
}

// Rounds to the nearest pixel, halves upwards: 31 gives 0, 32 gives 1 and 490 gives 8. The shift
// rounds down below zero as well, so -40 gives -1.
constexpr int ToPixels(int length) { return (length + kPixel / 2) >> 6; }

// Finds the run's glyphs and adds the width of each character to `widths`, in 64ths.
void Shape(sRun &run, std::u16string_view text, const std::vector<sCharacter> &characters,
           std::vector<int> &widths)
{
    // Made once and cleared for each run, which saves an allocation per run.
    static const std::unique_ptr<hb_buffer_t, decltype(&hb_buffer_destroy)> buffer(hb_buffer_create(),
                                                                                   &hb_buffer_destroy);
    const size_t begin = characters[run.first].at;
    const size_t end = run.last < characters.size() ? characters[run.last].at : text.size();
    hb_buffer_clear_contents(buffer.get());
    // HarfBuzz gets the whole text and the range to shape, so letters at the edge of a run can
    // still join according to their neighbours. It also makes each cluster an index into the whole
    // text, as `widths` needs.
    hb_buffer_add_utf16(buffer.get(), reinterpret_cast<const uint16_t *>(text.data()), int(text.size()),
                        unsigned(begin), int(end - begin));
    hb_buffer_set_script(buffer.get(), run.script);
    hb_buffer_set_direction(buffer.get(), run.level % 2 == 0 ? HB_DIRECTION_LTR : HB_DIRECTION_RTL);

    const bool hasLoneLetters = HasLoneLetters(run.script);
    constexpr auto off = [](hb_tag_t tag) {
        return hb_feature_t{tag, 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END};
    };
    const hb_feature_t alone[]{off(HB_TAG('k', 'e', 'r', 'n')), off(HB_TAG('l', 'i', 'g', 'a')),
                               off(HB_TAG('c', 'l', 'i', 'g')), off(HB_TAG('c', 'a', 'l', 't'))};
    // A count of 0 leaves the features at their defaults. Coloured faces keep them too, because
    // pictures made of several characters may depend on them.
    hb_shape(run.face->Shaper(), buffer.get(), alone, hasLoneLetters && !run.face->File().isColour ? 4 : 0);

    unsigned count = 0;
    const hb_glyph_info_t *glyphs = hb_buffer_get_glyph_infos(buffer.get(), &count);
    const hb_glyph_position_t *places = hb_buffer_get_glyph_positions(buffer.get(), &count);
    int x = 0;
    for (unsigned i = 0; i < count; ++i) {
        const uint32_t glyph = glyphs[i].codepoint;
        int advance = places[i].x_advance;
        // The face knows the width at which its pictures are shown. An advance of zero stays zero,
        // so that hidden and attached glyphs take no room.
        if (advance != 0 && run.face->File().isColour)
            advance = run.face->Advance(glyph);
        // The same rounding as in the table of cTextFont, so a letter does not change its width
        // when some other character forces the text to be laid out.
        if (hasLoneLetters)
            advance = ToPixels(advance) * kPixel;
        run.glyphs.push_back({run.face, glyph, x + places[i].x_offset, places[i].y_offset});
        // In a run from right to left the glyphs arrive in reverse, but the cluster still names
        // the place in the text. A ligature puts its whole width on its first unit and leaves 0
        // for the others.
        widths[glyphs[i].cluster] += advance;
        x += advance;
    }
    // Whole pixels, so that the next run starts on one.
    run.width = ToPixels(x);
}

// Turns runs around until each stands where a reader expects it: first the innermost ones.
void PutInOrder(std::vector<sRun *> &runs)
{
    FriBidiLevel highest = 0;
    for (const sRun *run : runs)
        highest = std::max(highest, run->level);
    // Runs A, B, C, D with levels 0, 1, 2, 2 become A B D C at level 2 and A C D B at level 1. C
    // and D are turned twice and keep their order, while B moves behind them.
    for (FriBidiLevel level = highest; level > 0; --level) {
        const auto isDeep = [level](const sRun *run) { return run->level >= level; };
        for (auto at = runs.begin(); at != runs.end();) {
            // When no deep run is left, both searches stop at the end, nothing is reversed and the
            // loop is over.
            const auto begin = std::find_if(at, runs.end(), isDeep);
            at = std::find_if_not(begin, runs.end(), isDeep);
            std::reverse(begin, at);
        }
    }
}

} // namespace

sLine LayOut(std::u16string_view text, cFaceSet &faces)
{
    const std::vector<sCharacter> characters = Characters(text);
    std::vector<sRun> runs = RunsOf(characters, faces);
    sLine line;
    std::vector<int> widths(text.size());
    // Points into `runs`, which must not grow from here on.
    std::vector<sRun *> visible;
    int start = 0;
    for (sRun &run : runs) {
        Shape(run, text, characters, widths);
        visible.push_back(&run);

        const size_t end = run.last < characters.size() ? characters[run.last].at : text.size();
        int x = 0;
        // One entry for each UTF-16 unit: the second half of a pair has no width of its own and
        // repeats the edge before it. These are sums in the order of the text, so inside a run
        // from right to left they are not places on the screen.
        for (size_t i = characters[run.first].at; i < end; ++i) {
            x += widths[i];
            line.ends.push_back(start + ToPixels(x));
        }
        start += run.width;
    }

    PutInOrder(visible);
    int x = 0;
    for (const sRun *run : visible) {
        for (sPlacedGlyph glyph : run->glyphs) {
            // Shape counted from the left end of the run; this moves the glyph to where the run
            // stands in the line.
            glyph.x += x;
            line.glyphs.push_back(glyph);
        }
        x += run->width * kPixel;
    }
    return line;
}

} // namespace tessaro::platform
