// What the forms of the hex viewer have in common. Texts 0, 1 and 2 of a form's section are its title and its
// two buttons. A wrong entry brings no message: the form stays, with the focus on the field at fault.

#pragma once

#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/forms/custom_form.h"

namespace tessaro {

// Nothing unless all of its text is a number.
std::optional<int64_t> NumberIn(const cChildElement &field);
cStaticElement &AddLabel(cChildElement &parent, std::u16string_view text, const sPlace &place);

class cHexForm : public cCustomForm {
public:
    // True when it was accepted.
    static bool Run(cChildElement &owner, sSize size, std::unique_ptr<cHexForm> form);

protected:
    static constexpr int kRowHeight = 20;

    explicit cHexForm(std::string_view section) : section_(section) {}

    template <class Field> Field &Add(const sPlace &place)
    {
        return GetBody().AddAnchoredChild(std::make_unique<Field>(), place);
    }
    cStaticElement &AddLabel(int text, const sPlace &place);
    // Not editable. Its items are the texts from the first to the last, numbered from 1.
    cComboBoxChild &AddChoice(int firstText, int lastText, const sPlace &place);
    // Of the widest of them as a label: the languages differ.
    int MeasureTexts(std::initializer_list<int> texts) const;

    // For Accept: `return Refuse(field);`
    static bool Refuse(cChildElement &field);
    // A combo box or a check box was changed.
    virtual void OnChanged(cChildElement & /*field*/) {}

    void OnInit() override;
    bool OnFormReady() override;
    bool Cancel() override { return End(0); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const final { return section_; }

private:
    const std::string_view section_;
};

} // namespace tessaro
