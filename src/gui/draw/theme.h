// The sizes, colours and small pictures that all controls take their looks from. The toolkit has a theme of
// its own; the application may install another one at its start. tools/resources/draw_theme.py makes both.
//
// For the UI thread.

#pragma once

#include "gui/draw/picture.h"

#include <array>

namespace tessaro {

enum eThemeMetric : int {
    kFormHeaderHeight = 0,
    kFormSideMargin = 1,
    kFormFooterHeight = 2,
    kTopBarTop = 3, // of the tool bar at the top of a form
    kTopBarLeft = 4,
    kTopBarHeight = 5,
    kButtonBarHeight = 7, // at the bottom of a form
    kButtonBarBelow = 8,  // what is left free there
    kButtonBarRight = 9,
    kScrollBarThickness = 19,
    kTinyScrollBar = 20,    // up to this length it is two buttons without arrows
    kCompactScrollBar = 21, // and up to this one two arrows
    kShortestThumb = 22,
    kListHeaderHeight = 23,
    kSheetHeaderHeight = 24,
    kThemeMetrics = 25,
};

enum eThemeColour : int {
    kFormFill = 0,
    kFormHeaderFill = 1,
    kFormFooterFill = 2,
    kFormSideFill = 3,
    kText = 4,
    kDisabledText = 5,
    kLinkText = 7,
    kCueText = 8,
    kSelectedRowText = 9,
    kSelectedEditText = 10,
    kHintFill = 11,
    kHintFrame = 12,
    kHintText = 13,
    kFill = 14, // behind most things
    kHoveredFill = 15,
    kSelectedFill = 16,
    kSelectedEditFill = 17,
    kUnfocusedSelectionFill = 18,
    kLabelFrame = 20,
    kFrame = 21, // around lists and popups
    kHoveredFrame = 22,
    kSelectedFrame = 25,
    kUnfocusedSelectionFrame = 26,
    kEditFill = 27,  // then focused, hovered, disabled, and a spare one
    kEditFrame = 32, // then hovered, focused, disabled, and a spare one
    kSplitterFill = 42,
    kSplitterLine = 43,
    kPropertyAreaFrame = 44,
    kPropertyAreaFill = 45,
    kSheetHeaderFrame = 46,
    kSheetHeaderFill = 47,
    kSheetFill = 48,
    kSheetHeaderText = 49,
    kSheetText = 50,
    kSheetRowFill = 51,
    kButtonInnerFrame = 52,
    kButtonLightFrame = 53, // the dark one follows; then both when focused, hovered and pressed, disabled
    kMessageHeading = 61,
    kThemeColours = 62,
};

enum eThemePicture : int {
    kFormFrame = 0,   // corner, top, corner, left, right, corner, bottom, corner
    kButtonFace = 23, // then focused, hovered, pressed, disabled
    kDropArrow = 28,
    kChangeMark = 29,
    kUncheckedBox = 30, // and checked; then both focused, disabled
    kCheckedBox = 31,
    kRadioMark = 36, // and checked; then both focused, disabled
    kComputerPicture = 42,
    kDrivePicture = 43,
    kOfflinePicture = 44,
    kFolderPicture = 48,
    kFilePicture = 60,
    kOtherPicture = 63,
    kSectionClosed = 66,
    kSectionOpen = 67,
    kBranchOpen = 68,
    kBranchClosed = 69,
    kLeaf = 70,
    kLastLeaf = 71,
    kOverflowMark = 72,
    kInformationPicture = 73,
    kQuestionPicture = 74,
    kWarningPicture = 75,
    kErrorPicture = 76,
    kOkPicture = 77,
    kCancelPicture = 78,
    kChoicePicture = 79,
    kOpenPicture = 80,
    kSavePicture = 81,
    kHomePicture = 82,
    kPlacesPicture = 83,
    kNewFolderPicture = 84,
    kDefaultsPicture = 85,
    kScrollCorner = 86,
    kHorizontalScroll = 87, // the parts of the bar
    kVerticalScroll = 116,
    kPathArrow = 145,
    kPathArrowOpen = 146,
    kNoticeMark = 147,
    kWarningMark = 149,
    kErrorMark = 150,
    kPausePicture = 157,
    kResumePicture = 158,
    kHoldPicture = 159,
    kThemePictures = 160,
};

struct sThemeTables {
    struct sMetric {
        int value;
        int minimum;
        int maximum;
    };
    struct sSlot {
        sSize size;
        cByteView packed;    // empty for none
        uint32_t colour = 0; // of one that is 1 x 1 and has no pixels
    };

    std::array<sMetric, kThemeMetrics> metrics;
    std::array<uint32_t, kThemeColours> colours; // 0x00BBGGRR
    std::array<sSlot, kThemePictures> pictures;
};

class cWYTheme {
public:
    explicit cWYTheme(const sThemeTables &tables);

    // All of them answer 0, or null, for a number that does not exist.
    int GetMetric(int n) const { return Metric(n).value; }
    int GetMinimum(int n) const { return Metric(n).minimum; }
    int GetMaximum(int n) const { return Metric(n).maximum; }
    uint32_t GetColour(int n) const;
    // To be blended: their edges are soft.
    cPictureRef GetPicture(int n) const { return pictures_.Find(n); }
    // All of them, for controls that take pictures by number.
    const cPictureMap &GetPictures() const { return pictures_; }
    struct sPictureInfo {
        sSize size;
        std::span<const uint32_t> pixels; // the colour alone for one that is solid
    };
    sPictureInfo GetPictureInfo(int n) const;

private:
    sThemeTables::sMetric Metric(int n) const;

    std::array<sThemeTables::sMetric, kThemeMetrics> metrics_;
    std::array<uint32_t, kThemeColours> colours_;
    cPictureMap pictures_;
    std::array<sThemeTables::sSlot, kThemePictures> slots_;
};

// Valid until another theme is installed; its pictures longer.
const cWYTheme &GetUiTheme();
void SetUiTheme(const sThemeTables &tables); // they have to stay

// The theme of the wizard.
const sThemeTables &GetWizardTheme();

} // namespace tessaro
