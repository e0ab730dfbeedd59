// The path of the folder that is listed, as names to click. Those for which there is no room go into a menu:
//
//   [..]  2019 > Holidays > Sea

#pragma once

#include "gui/controls/labels/link_element.h"

namespace tessaro {

class cNVWNaviBar : public cChildElement {
public:
    static constexpr int kNamePressed = 6; // cButtonPressAction

    class cButtonPressAction : public cChildAction {
    public:
        explicit cButtonPressAction(size_t which) : cChildAction(kNamePressed), level(which) {}

        const size_t level; // 0 for the root
    };

    cNVWNaviBar();

    // From the root down.
    void SetPath(const std::vector<std::u16string_view> &names);
    void ClearPath() { SetPath({}); }

private:
    void LayOut();
    void ShowOverflowMenu();

    void OnResized() override { LayOut(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    struct sEntry {
        cLinkElement *link;
        int width;
    };
    cLinkElement &overflow_;
    std::vector<sEntry> entries_;
};

} // namespace tessaro
