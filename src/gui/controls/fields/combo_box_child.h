// An edit field with a list of choices that drops down from it. The owner numbers the items; they stand in
// the order of their numbers.

#pragma once

#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/fields/popup_list.h"

namespace tessaro {

class cComboBoxChild : public cChildElement {
public:
    // What it posts.
    static constexpr int kChanged = 6; // an item was chosen, also the same again, or Enter was pressed
    static constexpr int kEscaped = 7;

    cComboBoxChild();

    // Whether people may type a text of their own; they may at first.
    void SetEditable(bool isEditable);
    cEditChild &GetEdit() const { return edit_; }
    // Leaves the selection as it is.
    void SetText(std::u16string_view text) override { edit_.SetEditText(text); }
    _guardchar<char16_t> GetText() const override { return edit_.GetText(); }

    // Borrowed; for the items that are added from now on.
    void SetPictureMap(const cPictureMap *pictures) { pictures_ = pictures; }
    // Or replaces it. False for a negative number.
    bool AddItem(int id, std::u16string_view text, intptr_t userValue = 0, int pictureId = -1);
    // The user value of an item.
    std::optional<intptr_t> FindItem(int id) const;
    // A negative number selects none and empties the field. False for an item that does not exist.
    bool SelectItem(int id, bool notify = false);
    int GetSelectedId() const { return selected_; }
    void Clear();

    // A list that is longer scrolls.
    void SetMaximumListHeight(int height) { listHeight_ = height; }
    void ShowList();

    void FocusSelfOrParent() override { edit_.FocusSelfOrParent(); }
    void MouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                     platform::sModifiers held) override;
    bool KeyDown(int key, platform::sModifiers held) override;

protected:
    void PaintOwnBackground(cCanvas &canvas) override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusEntered() override { Invalidate(); }
    void OnFocusLeft() override { Invalidate(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    void Step(bool isDown);

    cEditChild &edit_;
    cButtonChild &button_;
    cPopupItems items_;
    const cPictureMap *pictures_ = nullptr;
    int selected_ = -1;
    int listHeight_ = 100;
    cClick click_; // anywhere on one that is not editable
};

} // namespace tessaro
