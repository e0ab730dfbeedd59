#include "platform/surface/face_set.h"

#include <algorithm>
#include <cmath>

namespace tessaro::platform {
namespace {

// Where the emoji have their home. Some of them are in common fonts too, in black and white.
constexpr bool IsPicture(char32_t character) { return character >= 0x1F000 && character <= 0x1FAFF; }

// How much a font has of the script that a character belongs to. Some have a few letters of another script,
// without the marks that go with them.
int ShareOfScript(const sFontFile &font, char32_t character)
{
    constexpr char32_t kBlock = 0x80;
    int share = 0;
    for (char32_t c = character / kBlock * kBlock, end = c + kBlock; c < end; ++c)
        share += font.Has(c) ? 1 : 0;
    return share;
}

} // namespace

std::unique_ptr<cFaceSet> cFaceSet::Make(const sFontRequest &request)
{
    const std::optional<sFaceChoice> choice = request.height > 0 ? FindFace(request) : std::nullopt;
    const auto proportions = choice ? cFace::ProportionsOf(choice->file) : std::nullopt;
    if (!proportions)
        return nullptr;

    auto set = std::make_unique<cFaceSet>(request);
    const double height = request.height;
    if (choice->lineHeight > 0) {
        // The square of a Chinese character stands 0.88 above the base line and is in the middle of the line.
        set->size_ = height / choice->lineHeight;
        set->baseline_ = int(std::lround((height - set->size_) / 2 + 0.88 * set->size_));
    } else {
        set->size_ = height / (proportions->ascent + proportions->descent);
        set->baseline_ = int(std::lround(proportions->ascent * set->size_));
        if (request.width > 0 && proportions->averageWidth > 0)
            set->stretch_ = request.width / (proportions->averageWidth * set->size_);
    }
    const int top = set->baseline_ + std::max(1, int(std::lround(proportions->underlineTop * set->size_)));
    const int thickness = std::max(1, int(std::lround(proportions->underlineHeight * set->size_)));
    set->underline_ = {0, std::min(top, request.height - thickness), 0,
                       std::min(top + thickness, request.height)};
    set->main_ = cFace::Open(choice->file, set->size_, set->stretch_);
    return set->main_ ? std::move(set) : nullptr;
}

cFace &cFaceSet::FaceFor(char32_t character, bool asPicture)
{
    const bool wantsColour = asPicture || IsPicture(character);
    cFace *&face = (wantsColour ? pictures_ : letters_)[character];
    if (!face)
        face = &Find(character, wantsColour);
    return *face;
}

cFace &cFaceSet::Find(char32_t character, bool wantsColour)
{
    if (!wantsColour && main_->File().Has(character))
        return *main_;
    const std::vector<sFontFile> &fonts = FontsByPreference(request_.isBold, request_.isItalic);
    for (const bool isColour : {wantsColour, !wantsColour}) {
        std::vector<std::pair<int, size_t>> able; // the most able first, then the most suitable
        for (size_t i = 0; i < fonts.size(); ++i) {
            if (fonts[i].isColour == isColour && fonts[i].Has(character))
                able.emplace_back(-ShareOfScript(fonts[i], character), i);
        }
        std::ranges::sort(able);
        for (const auto &[share, place] : able) {
            if (cFace *helper = Helper(place))
                return *helper;
        }
    }
    return *main_;
}

cFace *cFaceSet::Helper(size_t preference)
{
    auto [place, isNew] = helpers_.try_emplace(preference);
    if (isNew) {
        const sFontFile &file = FontsByPreference(request_.isBold, request_.isItalic)[preference];
        place->second = cFace::Open(file, size_, stretch_);
    }
    return place->second.get();
}

} // namespace tessaro::platform
