/*
 * Supplies the wizard's fonts and pictures. Each font function is a fixed request to GetFont for a
 * width, a height and a style. The picture functions turn a number into artwork and check its
 * range before they use it.
 */
#include "gui/look/wizard_look.h"

#include "gui/draw/fonts.h"

namespace tessaro {

const cFont *GetWizardSmallFont() { return GetFont(6, 15); }
const cFont *GetWizardSmallBoldFont() { return GetFont(6, 15, {.isBold = true}); }
const cFont *GetWizardButtonFont() { return GetFont(8, 18, {.isBold = true}); }
const cFont *GetWizardHeaderFont(bool isBold) { return GetFont(isBold ? 12 : 11, 28, {.isBold = isBold}); }
const cFont *GetWizardTextFont(bool isUnderlined) { return GetFont(6, 16, {.isUnderlined = isUnderlined}); }
const cFont *GetWizardHeadingFont() { return GetFont(9, 22, {.isBold = true}); }
// Returns a font like its neighbours, whatever its name says; so does the next one.
const cFont *SetWizardLabelFont(bool isBold) { return GetFont(8, 19, {.isBold = isBold}); }

const cFont *SetWizardTextFont(bool isUnderlined)
{
    return GetFont(6, 16, {.isBold = true, .isUnderlined = isUnderlined});
}

const cFont *GetWizardSubtitleFont(bool isUnderlined)
{
    return GetFont(6, 17, {.isUnderlined = isUnderlined});
}

cPicture Mirrored(cPicture picture)
{
    // Half a turn swaps both left with right and top with bottom; the flip then undoes the second.
    picture.Rotate(180);
    picture.FlipVertical();
    return picture;
}

cPictureRef GetStoragePicture(int number)
{
    // Relies on the storage pictures standing in eArt without a gap, in the order of their
    // numbers.
    constexpr int kFirst = int(eArt::DiskUnknown);
    return number >= 0 && number <= int(eArt::ArrayOther) - kFirst ? GetArtwork(eArt(kFirst + number))
                                                                   : nullptr;
}

cPictureRef GetRoundButtonPicture(eRoundPicture picture)
{
    using enum eArt;
    // In the order of eRoundPicture, which starts at 1: Close is 7 and finds Cross at index 6.
    static constexpr eArt kSigns[] = {ArrowLeft, Person, Gear,        SidePanel,     Question,
                                      Refresh,   Cross,  FolderStack, FolderChecked, Folder,
                                      Floppy,    Eye,    Encoding,    Wand};
    // For 0 the subtraction wraps to the largest size_t, so the one comparison below refuses it
    // too.
    const size_t index = size_t(picture) - 1;
    return index < std::size(kSigns) ? GetArtwork(kSigns[index]) : nullptr;
}

} // namespace tessaro
