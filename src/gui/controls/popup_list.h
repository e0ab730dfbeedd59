// A list of choices that opens at a place on the screen: a menu, or what a combo box drops down.

#pragma once

#include "gui/core/child_element.h"

#include <map>

namespace tessaro {

struct sPopupItem {
    _guardchar<char16_t> text{};
    _guardchar<char16_t> hint{};
    cPictureRef picture{};
    int height = 0;            // as much as it needs
    bool hasSeparator = false; // above it
};
// By numbers that the owner chooses; they stand in this order. Those without text and picture are left out.
using cPopupItems = std::map<int, sPopupItem>;

struct sPopupStyle {
    int minimumWidth = 0;
    int maximumHeight = 0; // 0 for as much as there is room; what is longer scrolls
    int selected = -1;
    const cFont *font = nullptr; // the common one
    // Those of the theme.
    std::optional<uint32_t> back{};
    std::optional<uint32_t> text{};
    std::optional<uint32_t> frame{};
    std::optional<uint32_t> highlight{}; // behind the item that is about to be chosen
};

// Opens it below a point of the screen, or above it where there is more room. Answers the number of what the
// person chose; -1 when they went somewhere else.
int ShowPopupMenuAt(cChildElement &owner, const cPopupItems &items, sPoint at, const sPopupStyle &style = {});

} // namespace tessaro
