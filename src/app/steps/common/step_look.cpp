#include "app/steps/common/step_look.h"

#include "gui/language/language.h"
#include "gui/look/wizard_look.h"

namespace tessaro {

_guardchar<char16_t> FormatCopySize(uint64_t bytes, std::string_view section, int firstText)
{
    constexpr uint64_t kTenthOfGigabyte = (1 << 30) / 10;
    const cLangStringTable &texts = *FindLangSection(section);
    if (bytes < 1 << 20)
        return FormatWideText(texts.GetString(firstText), bytes >> 10);
    if (bytes < 1 << 30)
        return FormatWideText(texts.GetString(firstText + 1), bytes >> 20);
    return FormatWideText(texts.GetString(firstText + 2), double(bytes / kTenthOfGigabyte) / 10);
}

cPicture Tinted(eArt art, uint32_t colour)
{
    cPicture picture = *GetArtwork(art);
    for (uint32_t &pixel : picture.GetPixels())
        pixel = (pixel & 0xFF000000) | palette::Mixed(0, WithRedAndBlueSwapped(colour), pixel & 0xFF);
    return picture;
}

} // namespace tessaro
