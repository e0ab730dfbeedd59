// A label: a text, with a picture before it if wanted.

#pragma once

#include "gui/core/child_element.h"

#include <mutex>

namespace tessaro {

class cStaticElement : public cChildElement {
public:
    enum class eMode {
        Cut,     // one line, with "..." when it is too long
        Clipped, // one line that ends where the element does
        Wrapped,
    };

    explicit cStaticElement(std::u16string_view text = {});

    void SetText(std::u16string_view text) override;
    _guardchar<char16_t> GetText() const override;
    // Any thread.
    void SetTextSafe(std::u16string_view text);
    // See NumberText.
    void SetNumberText(int64_t value, bool isHex = false, char16_t separator = 0);

    void SetTextMode(eMode mode) { Change(mode_, mode); }
    void SetAlignment(eAlign align) { Change(align_, align); }
    // Left free before the text.
    void SetPadding(int padding) { Change(padding_, padding); }
    // Null for the common font.
    void SetFont(const cFont *font);
    void SetPicture(cPictureRef picture) { Change(picture_, std::move(picture)); }

    void SetTextColourValue(uint32_t colour) { Change(textColour_, colour); }
    void SetFrameColour(uint32_t colour) { Change(frameColour_, colour); }
    void SetColours(uint32_t text, uint32_t back, uint32_t frame);

    // With room for all of the text in one line.
    sSize GetPreferredSize() const;

protected:
    void OnPaint(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    // Answers where the text stands.
    sRect PaintLabel(cCanvas &canvas) const;
    virtual cPictureRef GetPicture() const { return picture_; }

private:
    sRect PaintText(cCanvas &canvas, const sRect &box) const;

    mutable std::mutex mutex_;
    _guardchar<char16_t> text_;
    bool isRepaintPosted_ = false; // of a text that another thread has set

    eMode mode_ = eMode::Cut;
    eAlign align_ = eAlign::Left;
    int padding_ = 0;
    const cFont *font_;
    cPictureRef picture_;
    uint32_t textColour_;
    uint32_t frameColour_;
};

} // namespace tessaro
