// Which font files the machine has, and which of them to use for a face or for a character.

#pragma once

#include "platform/surface.h"

#include <optional>
#include <string>
#include <vector>

struct _FcCharSet;

namespace tessaro::platform {

struct sFontFile {
    std::string path;
    int index = 0; // of the face in the file
    bool isColour = false;
    // What the file lacks of the style that was asked for, and the letters' outlines must be given.
    bool needsBold = false;
    bool needsSlant = false;
    // Lives as long as the program.
    const _FcCharSet *characters = nullptr;

    bool Has(char32_t character) const;
};

struct sFaceChoice {
    sFontFile file;
    // Height of a line divided by the size of the letters, for faces whose own proportions the requests rely
    // on; 0 to take those of the file.
    double lineHeight = 0;
};

// Nothing when a face made for one language is asked for and no font covers that, or when there are no fonts
// at all.
std::optional<sFaceChoice> FindFace(const sFontRequest &request);

// All fonts of the machine that add characters, the most suitable first.
const std::vector<sFontFile> &FontsByPreference(bool isBold, bool isItalic);

} // namespace tessaro::platform
