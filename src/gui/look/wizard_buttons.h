// The wizard's own buttons. Their caption is their text.

#pragma once

#include "gui/controls/buttons/circ_button.h"
#include "gui/look/wizard_look.h"

namespace tessaro {

// A sign in a ring. Its size follows the screen, so ask for it once the button is in a window.
class cCircButton : public cWYCircButton {
public:
    // False for a picture that does not exist, which changes nothing.
    bool SetPicture(eRoundPicture picture, uint32_t foreground, uint32_t background, double size = 1);
    int PictureWidth() const { return GetStateSize().width; }
    int PictureHeight() const { return GetStateSize().height; }

protected:
    uint32_t GetForeground() const { return foreground_; }

private:
    sSize GetStateSize() const;

    uint32_t foreground_ = 0;
};

class cSimpleCircButton : public cCircButton {
    void OnPaint(cCanvas &canvas) override;
};

// With its caption at the right, as far as there is room for it.
class cBottomCircButton : public cCircButton {
public:
    explicit cBottomCircButton(std::u16string_view caption = {}, const cFont *font = GetWizardButtonFont());

    const cFont &GetCaptionFont() const { return *font_; }

private:
    void OnPaint(cCanvas &canvas) override;
    void OnMouseMove(sPoint at) override;

    const cFont *font_;
};

int CircButtonPreferredWidth(const cBottomCircButton &button);

// What the two buttons of text alone have in common.
class cNVWTextButton : public cGenButtonChild {
public:
    // With room for all of the caption; 0 without one.
    int GetPreferredWidth() const;

protected:
    static constexpr int kMargin = 19; // on either side of the caption

    cNVWTextButton(std::u16string_view caption, const cFont *font);

    // In the middle of the width, and of the height below `top`. Answers where it stands.
    sRect PaintCaption(cCanvas &canvas, int top, uint32_t colour) const;

private:
    const cFont *font_;
};

// One of a row of tabs. The toggled one has a red stripe.
class cNVWSelButton : public cNVWTextButton {
public:
    static constexpr int kHeight = 30;

    explicit cNVWSelButton(std::u16string_view caption = {});

private:
    void OnPaint(cCanvas &canvas) override;
    void OnMouseMove(sPoint at) override;
};

// Stands on the accent colour: in a footer, or without its frame on the band of a dialog.
class cNVWBtButton : public cNVWTextButton {
public:
    static constexpr int kHeight = 43;

    explicit cNVWBtButton(std::u16string_view caption = {});

    void SetFramed(bool isFramed) { Change(isFramed_, isFramed); }

private:
    void OnPaint(cCanvas &canvas) override;

    bool isFramed_ = true;
};

} // namespace tessaro
