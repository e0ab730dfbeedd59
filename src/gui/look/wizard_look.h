// The colours, fonts and pictures that the wizard's screens have in common.

#pragma once

#include "gui/draw/artwork.h"

namespace tessaro {

namespace palette { // 0x00BBGGRR

constexpr uint32_t kHeader = 0xE7DAD8;
constexpr uint32_t kHeaderText = 0x665755;
constexpr uint32_t kHeaderLine = 0xC0C0C0;
constexpr uint32_t kAccent = 0x8A6131; // the footer, and the face of buttons
constexpr uint32_t kLight = 0xFFFFFF;  // what is written on it
constexpr uint32_t kFooterFrame = 0x99754B;
constexpr uint32_t kBody = 0xFFFFFF;
constexpr uint32_t kText = 0x5A514A;     // on the body
constexpr uint32_t kSoftText = 0x817369; // headings and details there
constexpr uint32_t kCheckBoxText = 0x655654;
constexpr uint32_t kSelectionMark = 0x5C5CDA;
constexpr uint32_t kReachedStage = 0xAB9592;
constexpr uint32_t kLaterStage = 0xD1C1BE;
constexpr uint32_t kSeparator = 0xEBEBEB;

// `part` of 255 from the second colour, the rest from the first.
constexpr uint32_t Mixed(uint32_t first, uint32_t second, uint32_t part)
{
    uint32_t mixed = 0;
    for (const int shift : {0, 8, 16})
        mixed |= ((first >> shift & 0xFF) * (255 - part) / 255 + (second >> shift & 0xFF) * part / 255)
                 << shift;
    return mixed;
}

} // namespace palette

// In the face of the interface, which follows its language; GetFont gives other sizes.
const cFont *GetWizardSmallFont();                             // 6 x 15
const cFont *GetWizardSmallBoldFont();                         // 6 x 15
const cFont *GetWizardButtonFont();                            // 8 x 18, bold
const cFont *GetWizardHeaderFont(bool isBold);                 // 11 x 28
const cFont *GetWizardTextFont(bool isUnderlined = false);     // 6 x 16
const cFont *SetWizardTextFont(bool isUnderlined = false);     // the same in bold
const cFont *GetWizardHeadingFont();                           // 9 x 22, bold
const cFont *GetWizardSubtitleFont(bool isUnderlined = false); // 6 x 17
const cFont *SetWizardLabelFont(bool isBold);                  // 8 x 19

// Left becomes right: the other end of a bar.
cPicture Mirrored(cPicture picture);

// By their number from 0 to 24: eArt::DiskUnknown to eArt::ArrayOther. Null for any other.
cPictureRef GetStoragePicture(int number);

enum class eRoundPicture {
    Back = 1,
    Person,
    Settings,
    SidePanel,
    Help,
    Refresh,
    Close,
    DeselectAll,
    SelectAll,
    Folder,
    Save,
    View,
    Encoding,
    Wand,
};
// Null for a number that is none of them.
cPictureRef GetRoundButtonPicture(eRoundPicture picture);

} // namespace tessaro
