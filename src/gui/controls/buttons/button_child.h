// The push button: a text, which is its caption, and a picture if wanted, on a face in a frame.

#pragma once

#include "gui/controls/buttons/gen_button_child.h"

#include <array>

namespace tessaro {

class cButtonChild : public cGenButtonChild {
public:
    using cGenButtonChild::eState;

    enum class eFrame {
        Raised, // with a second frame inside
        None,   // the face alone
        Even,   // of one colour all round
        Simple,
        Plain,   // Simple, but at rest without a face
        Hidden,  // Simple, but at rest without frame and face
        Picture, // never any of them, nor a caption
    };
    enum class ePictureLayout {
        Left,
        Above,
        Free, // the caption stands at the top, and the picture is for a derived class to paint
    };

    explicit cButtonChild(std::u16string_view caption = {});

    void SetFrameStyle(eFrame frame) { Change(frame_, frame); }
    // Left, Centre or Right, for the picture too.
    void SetCaptionAlignment(eAlign align) { Change(align_, align); }
    // Null for the common font.
    void SetFont(const cFont *font);
    // Inside a Plain button that is disabled. Without one it is the back colour, half-way to grey.
    void SetDisabledBackColour(std::optional<uint32_t> colour) { Change(disabledBack_, colour); }
    // In all states but Disabled.
    void SetTextColours(uint32_t colour);
    void SetStateTextColour(eState state, uint32_t colour) { Change(Look(state).text, colour); }
    // At the upper left and at the lower right.
    void SetStateColourPair(eState state, uint32_t light, uint32_t dark);
    // Stretched over the inside.
    void SetStatePictureRef(eState state, cPictureRef face) { Change(Look(state).face, std::move(face)); }

    // In all states that have none of their own.
    void SetPicture(cPictureRef picture) { SetStatePicture(eState::Normal, std::move(picture)); }
    // That of Hovered is for Focused and Pressed too.
    void SetStatePicture(eState state, cPictureRef picture)
    {
        Change(Look(state).picture, std::move(picture));
    }
    void SetPictureLayout(ePictureLayout side) { Change(pictureLayout_, side); }

    // For its owner, to tell what it stands for.
    void SetUserData(intptr_t data) { userData_ = data; }
    intptr_t GetUserData() const { return userData_; }

    // With room for all of the caption.
    int GetPreferredWidth() const;

protected:
    void OnPaint(cCanvas &canvas) override;
    // Its own, or the one that stands in for that.
    cPictureRef GetPicture(eState state) const;

private:
    struct sLook {
        uint32_t text;
        uint32_t lightFrame;
        uint32_t darkFrame;
        cPictureRef face;
        cPictureRef picture;
    };
    sLook &Look(eState state) { return looks_[size_t(state)]; }
    const sLook &Look(eState state) const { return looks_[size_t(state)]; }

    void PaintFace(cCanvas &canvas, eState state) const;
    void PaintFrame(cCanvas &canvas, uint32_t light, uint32_t dark) const;
    void PaintCaption(cCanvas &canvas, eState state) const;

    std::array<sLook, kStates> looks_;
    eFrame frame_ = eFrame::Raised;
    eAlign align_ = eAlign::Left;
    ePictureLayout pictureLayout_ = ePictureLayout::Left;
    const cFont *font_;
    std::optional<uint32_t> disabledBack_;
    intptr_t userData_ = 0;
};

} // namespace tessaro
