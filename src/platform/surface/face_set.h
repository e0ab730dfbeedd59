// The face that was asked for, and those that help out with the characters it lacks, all at one size.

#pragma once

#include "platform/surface/face.h"

#include <map>

namespace tessaro::platform {

class cFaceSet {
public:
    // Null when there is no such face.
    static std::unique_ptr<cFaceSet> Make(const sFontRequest &request);

    // `asPicture` prefers a coloured picture to a letter.
    cFace &FaceFor(char32_t character, bool asPicture);
    int Baseline() const { return baseline_; }     // below the top of the line
    sRect Underline() const { return underline_; } // top and bottom, below the top of the line

    explicit cFaceSet(const sFontRequest &request) : request_(request) {} // for Make

private:
    cFace &Find(char32_t character, bool wantsColour);
    cFace *Helper(size_t preference);

    sFontRequest request_;
    double size_ = 0;
    double stretch_ = 1;
    int baseline_ = 0;
    sRect underline_;
    std::unique_ptr<cFace> main_;
    std::map<size_t, std::unique_ptr<cFace>> helpers_; // by their place in FontsByPreference
    std::unordered_map<char32_t, cFace *> letters_;    // what was found before
    std::unordered_map<char32_t, cFace *> pictures_;
};

} // namespace tessaro::platform
