// A row of push buttons that the owner knows by their numbers; they stand in that order. Those for which
// there is no room may go into a menu:
//
//   eOverflow::End      | 0 | 1 | 2 |:|          : opens the menu, here with 3 and 4
//   eOverflow::Middle   | 0 |:| 3 | 4 |          with a leading count of 1

#pragma once

#include "gui/controls/buttons/button_child.h"

#include <map>

namespace tessaro {

class cToolBarChild : public cChildElement {
public:
    // What it posts.
    static constexpr int kButtonPressed = 6; // cTbButtonAction
    static constexpr int kBarPressed = 7;    // where there is no button

    class cTbButtonAction : public cChildAction {
    public:
        explicit cTbButtonAction(int button) : cChildAction(kButtonPressed), id(button) {}

        const int id;
    };

    enum class eOverflow { None, Middle, End };

    cToolBarChild();

    // Adds or changes it; without caption and picture it is removed. All of these answer false for a button
    // that is not there.
    bool SetButton(int id, std::u16string_view caption, int pictureId = -1);
    bool RemoveButton(int id);
    void RemoveAllButtons();
    bool ShowButton(int id, bool isShown);
    bool EnableButton(int id, bool isEnabled);
    bool SetButtonHint(int id, std::u16string_view text);
    // Null when there is none.
    cButtonChild *GetButton(int id) const;

    // Where the picture numbers are looked up. Borrowed. See cButtonChild for states without a list.
    void SetStatePictureList(cButtonChild::eState state, const cPictureMap *pictures);
    void SetButtonTextColour(uint32_t colour);
    // In place of the bar's, while a button is at rest.
    void SetNormalColours(std::optional<uint32_t> text, std::optional<uint32_t> back);
    // Null for the common font.
    void SetButtonFont(const cFont *font);
    // Hidden at first: flat until the mouse comes. With any other style the bar is framed too, unless it is
    // transparent or has no colour for that.
    void SetButtonFrameStyle(cButtonChild::eFrame frame);
    void SetFrameColour(std::optional<uint32_t> colour) { Change(frameColour_, colour); }
    void SetPictureLayout(cButtonChild::ePictureLayout layout);
    void SetButtonsTakeFocus(bool on);
    void SetBackColour(uint32_t colour);
    void SetTransparent(bool isTransparent) override;

    // 0 makes each as wide as it needs, and at least as wide as the minimum.
    void SetFixedButtonWidth(int width);
    void SetMinimumButtonWidth(int width);
    // Of all buttons that the owner has not hidden.
    int GetTotalWidth() const;

    void SetOverflowMode(eOverflow mode);
    // Buttons with a lower number never go into the menu of eOverflow::Middle.
    void SetLeadingCount(int count);

protected:
    // Null for none.
    virtual std::unique_ptr<cButtonChild> CreateButton() { return std::make_unique<cButtonChild>(); }
    // False drops it again.
    virtual bool OnButtonCreated(int /*id*/, cButtonChild & /*button*/) { return true; }

    void OnPaint(cCanvas &canvas) override;
    void OnResized() override { Layout(); }
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    struct sButton {
        cButtonChild *element;
        int pictureId;
        bool isHidden = false; // by the owner
    };
    // The numbers from `first` to `last`.
    struct sIds {
        int first;
        int last;
    };

    void Dress(const sButton &button) const;
    void DressAll();
    int WidthOf(const sButton &button) const;
    std::optional<sIds> FindOverflow() const;
    void Layout();
    void ShowOverflowMenu();

    std::map<int, sButton> buttons_;
    cButtonChild &overflowButton_;
    eOverflow overflow_ = eOverflow::None;
    int leadingCount_ = 0;
    int fixedWidth_ = 0;
    int minimumWidth_ = 0;

    std::map<cButtonChild::eState, const cPictureMap *> pictures_;
    const cFont *font_ = nullptr;
    uint32_t textColour_;
    std::optional<uint32_t> frameColour_;
    std::optional<uint32_t> normalText_;
    std::optional<uint32_t> normalBack_;
    cButtonChild::eFrame frame_ = cButtonChild::eFrame::Hidden;
    cButtonChild::ePictureLayout pictureLayout_ = cButtonChild::ePictureLayout::Left;
    bool buttonsTakeFocus_ = true;
};

} // namespace tessaro
