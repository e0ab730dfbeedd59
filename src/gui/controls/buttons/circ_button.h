// A round button: a sign in a ring, in two colours.

#pragma once

#include "gui/controls/buttons/gen_button_child.h"

#include <array>

namespace tessaro {

// Makes the pictures; where they stand is up to the button.
class cWYCircButton : public cGenButtonChild {
public:
    // See GetArtwork for signs. The paper is also what stands behind the button, whose pictures are square.
    // With a size of 1 it is 48 pixels wide on a screen with 144 dots per inch or more, and smaller on
    // others; it is that large everywhere when it is not relative to that. False for a sign that does not fit
    // into the ring, which changes nothing.
    bool SetPicture(cPictureRef sign, uint32_t ink, uint32_t paper, double size = 1,
                    bool isRelativeToDpi = true);
    sSize GetPictureSize() const { return pictures_.front().front().GetSize(); }

protected:
    void OnInit() override { Tint(); }
    const cPicture &GetStatePicture() const { return pictures_[HasFocus()][size_t(GetState())]; }

private:
    void Tint();

    cPictureRef sign_;
    uint32_t ink_ = 0;
    double size_ = 1;
    bool isRelativeToDpi_ = true;
    std::array<std::array<cPicture, kStates>, 2> pictures_; // without and with the focus
};

// Nothing but the picture.
class cWYSimpleCircButton : public cWYCircButton {
protected:
    void OnPaint(cCanvas &canvas) override;
};

} // namespace tessaro
