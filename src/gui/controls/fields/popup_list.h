// A list of choices that opens at a place on the screen: a menu, or what a combo box drops down.

#pragma once

#include "gui/controls/panels/scrollable_element.h"

#include <map>

namespace tessaro {

struct sPopupItem {
    _guardchar<char16_t> text{};
    _guardchar<char16_t> hint{};
    cPictureRef picture{};
    int height = 0;            // as much as it needs
    bool hasSeparator = false; // above it
    intptr_t userValue = 0;    // for the owner
};
// By numbers that the owner chooses; they stand in this order. Those without text and picture are left out.
using cPopupItems = std::map<int, sPopupItem>;

// Of an item in one of its states. What is missing is that of any button.
struct sPopupLook {
    cPictureRef face{};
    std::optional<uint32_t> frame{};

    static sPopupLook Solid(uint32_t colour);
};

struct sPopupStyle {
    int minimumWidth = 0;
    int maximumHeight = 0; // 0 for as much as there is room; what is longer scrolls
    int selected = -1;
    const cFont *font = nullptr; // the common one
    // Those of the theme.
    std::optional<uint32_t> back{};
    std::optional<uint32_t> text{};
    std::optional<uint32_t> frame{};
    sPopupLook normal{};
    sPopupLook hovered{}; // also where the keys have led
    sPopupLook pressed{}; // as when it is hovered
};

// The buttons, one below the other. Its run ends with the number of the item that is chosen, or -1.
class cPopupMaster : public cScrollableElement {
public:
    // The width with the frame, the height without. 0 x 0 when there is nothing to show.
    static sSize Measure(const cPopupItems &items, const cFont *font = nullptr);

    cPopupMaster(const cPopupItems &items, const sPopupStyle &style);

    bool KeyDown(int key, platform::sModifiers held) override;

private:
    bool FocusItemForKey(int key);
    void OnResized() override;
    void OnHostFocus() override { StartMouseCapture(true); }
    void OnHostKillFocus() override { EndModal(-1); }
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    std::map<const cChildElement *, int> buttons_;
};

// Opens it below a point of the screen, or above it where there is more room. Answers the number of what the
// person chose; -1 when they went somewhere else.
int ShowPopupMenuAt(cChildElement &owner, const cPopupItems &items, sPoint at, const sPopupStyle &style = {});
// The same in black on white unless a style is given.
int ShowPopupMenuList(cChildElement &owner, const cPopupItems &items, sPoint at,
                      const sPopupStyle &style = {.back = 0xFFFFFF, .text = 0});
// The same in a size that the caller has chosen, in the terms of cPopupMaster::Measure.
int ShowPopupMenu(cChildElement &owner, const cPopupItems &items, const sRect &place,
                  const sPopupStyle &style = {});

} // namespace tessaro
