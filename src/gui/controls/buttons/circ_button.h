// A round button: a sign in a ring, in two colours.

#pragma once

#include "gui/controls/buttons/gen_button_child.h"

#include <array>

namespace tessaro {

// Makes the pictures; where they stand is up to the button.
class cWYCircButton : public cGenButtonChild {
public:
    // See GetArtwork for signs. The paper is also what stands behind the button, whose pictures are square.
    // With a size of 1 it is 32 units wide, or 48 when it is not relative to that; never more. False for a
    // sign that does not fit into the ring, which changes nothing.
    bool SetPicture(cPictureRef sign, uint32_t ink, uint32_t paper, double size = 1,
                    bool isRelativeToDpi = true);
    sSize GetPictureSize() const { return pictures_.front().front().GetSize(); }

protected:
    const cPicture &GetStatePicture() const { return pictures_[HasFocus()][size_t(GetState())]; }

private:
    void Tint();

    cPictureRef sign_;
    uint32_t ink_ = 0;
    double scale_ = 1;                                      // of the artwork
    std::array<std::array<cPicture, kStates>, 2> pictures_; // without and with the focus
};

// Nothing but the picture.
class cWYSimpleCircButton : public cWYCircButton {
protected:
    void OnPaint(cCanvas &canvas) override;
};

} // namespace tessaro
