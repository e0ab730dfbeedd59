// A panel of radio buttons, of which at most one is checked. The owner knows them by keys of its own.

#pragma once

#include "gui/controls/panels/panel_child.h"

#include <map>

namespace tessaro {

class cRadioPanel : public cPanelChild {
public:
    static constexpr int kChosen = 6; // cRadioChildAction

    class cRadioChildAction : public cChildAction {
    public:
        explicit cRadioChildAction(int chosen) : cChildAction(kChosen), key(chosen) {}

        const int key;
    };

    // For the buttons that are added from now on, like the panel's own colour.
    void SetButtonTextColour(uint32_t colour) { buttonTextColour_ = colour; }
    // A new button needs a place and a text, or the answer is false. Of one that exists it changes what is
    // given.
    bool AddButton(int key, const std::optional<sPlace> &place, std::u16string_view text,
                   intptr_t userValue = 0);
    // 0 for a key that does not exist.
    intptr_t GetUserValue(int key) const;

    // A key that does not exist leaves none checked.
    void Select(int key, bool notify = false);
    // -1 for none.
    int GetSelected() const { return selected_.value_or(-1); }

private:
    class cRadioButton;
    struct sRadioBtnItm {
        cRadioButton *button;
        intptr_t userValue;
    };

    std::map<int, sRadioBtnItm> buttons_;
    std::optional<int> selected_;
    uint32_t buttonTextColour_ = 0;
};

} // namespace tessaro
