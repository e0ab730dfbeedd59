// A row of large round buttons along the top of a window, painted in two colours. A button may have several
// variants; then an arrow beside it opens their menu, and the button itself stands for the one chosen last.
//
//     ( 10 )  ( 20 ) v  ( 30 )        in the order of the numbers that the owner gives them
//
// Icons are 48 x 48: their black takes the colour of the icons, their white that of the bar. Buttons for
// which there is no room are left out. Left and Right lead along the bar as the mouse does.

#pragma once

#include "gui/core/window_holder.h"
#include "gui/draw/artwork.h"

#include <array>
#include <map>

namespace tessaro {

class cAppBarChild : public cChildElement {
public:
    static constexpr int kCommand = 6; // cAppBarAction

    class cAppBarAction : public cChildAction {
    public:
        cAppBarAction(int ofButton, int ofVariant)
            : cChildAction(kCommand), button(ofButton), variant(ofVariant)
        {
        }

        const int button;
        const int variant;
    };

    cAppBarChild();

    // Of the pictures, in units; or relative to the usual one, but never above 1. 0 is ignored.
    void SetScale(double scale);
    void SetScaleForDpi(double factor);
    int GetBarHeight() const;
    int GetContentWidth() const;

    // Where the picture numbers are looked up. Borrowed.
    void SetPictureSource(const cPictureMap *pictures);
    void SetColours(uint32_t icon, uint32_t back);
    // Without them hints take their colours from the bar's.
    void SetHintColours(std::optional<uint32_t> frame, std::optional<uint32_t> back);

    // Makes it anew, with variant 0 alone. The text is its hint.
    void SetButton(int button, std::u16string_view text, int pictureId);
    // Adds or changes one of a button that exists, and enables it. An empty text and a negative picture
    // number keep what it has. One that is not selectable is a command of the menu that the button never
    // stands for.
    void SetVariant(int button, int variant, std::u16string_view text, int pictureId, bool isSelectable);
    void SetButtonText(int button, std::u16string_view text);
    void SetVariantPicture(int button, int variant, int pictureId);
    void SetButtonPicture(int button, int pictureId) { SetVariantPicture(button, 0, pictureId); }
    // With variant 0 goes the button as a whole.
    void SetVariantEnabled(int button, int variant, bool isEnabled);
    void EnableButton(int button, bool isEnabled) { SetVariantEnabled(button, 0, isEnabled); }

protected:
    void OnPaint(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override { SetHovered(PartAt(at)); }
    void OnMouseLeave() override { SetHovered(std::nullopt); }
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLost() override;
    void OnEnabledChanged() override { SetHovered(std::nullopt); }

private:
    enum eLook { Normal, Disabled, Hovered, Pressed };
    using cLooks = std::array<cPicture, 4>;

    struct sVariant {
        _guardchar<char16_t> text{};
        int pictureId = -1;
        bool isSelectable = true;
        bool isEnabled = true;
        cLooks looks{};
    };
    struct sButton {
        std::map<int, sVariant> variants;
        int current = 0;

        const sVariant &Current() const { return variants.at(current); }
        bool IsEnabled() const { return variants.at(0).isEnabled; }
    };
    // A button, or its arrow.
    struct sPart {
        int button;
        bool isArrow;
        sRect rect;

        friend bool operator==(const sPart &, const sPart &) = default;
    };

    int Scaled(double length) const;
    sVariant *FindVariant(int button, int variant);
    cLooks MakeLooks(const cPictureRef &source) const;
    void Recolour(sVariant &variant);
    void Recolour();

    // Those that begin and end within the width.
    std::vector<sPart> LayOut(int width) const;
    std::optional<sPart> PartAt(sPoint at) const;
    eLook LookOf(const sPart &part) const;
    void SetHovered(const std::optional<sPart> &part);
    void HoverByKeys(int step);
    void Press(sPart part);
    void ShowVariants(int button, int left);

    std::map<int, sButton> buttons_;
    const cPictureMap *pictures_ = nullptr;
    cLooks face_;
    cLooks arrow_;
    cLooks focus_;
    double scale_ = kUsualButtonScale;
    uint32_t iconColour_;
    std::optional<uint32_t> hintFrame_;
    std::optional<uint32_t> hintBack_;

    std::optional<sPart> hovered_;
    std::unique_ptr<cWindowHolder> partHint_;
    bool isPressed_ = false;
    int keyedPart_ = 0;        // where the keys have led
    bool isFocusShown_ = true; // not after a click
};

} // namespace tessaro
