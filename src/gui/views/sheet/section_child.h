// One section of a property sheet: its header, and below that the labels and the editors of its rows, with a
// splitter between them.

#pragma once

#include "gui/views/sheet/prop_sheet_child.h"

namespace tessaro {

class cButtonChild;
class cSelectableElement;
class cSplitterChild;
class cStaticElement;

// The elements belong to the section.
struct sSheetRow {
    eRowType type;
    cSelectableElement *label;
    cChildElement *editor;
    cButtonChild *changeButton; // or null
    _guardchar<char16_t> hint;
    intptr_t userData = 0;

    // What an action of one of these elements means to the owner of the sheet.
    std::optional<int> Translate(const cChildElement &origin, int kind) const;
};

class cSectionChild : public cChildElement {
public:
    static constexpr int kNeedsLayout = 6; // its height may have to change

    cSectionChild();

    void SetTitle(std::u16string_view title);
    void SetLabelPercent(int percent);
    // False for a row that is there already, or a type that does not exist.
    bool AddRow(int id, std::u16string_view label, std::u16string_view hint, std::u16string_view value,
                eRowType type);
    bool RemoveRow(int id);
    std::map<int, sSheetRow> &GetRows() { return rows_; }

    // Answers the height that it needs.
    int LayOut(const cPropSheetChild::sStyle &style);

private:
    bool FocusNextTabStop(bool isForward) override;
    void OnResized() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    void DivideColumns();
    void DressHeader(const cPropSheetChild::sStyle &style);
    int LayOutRows(const cPropSheetChild::sStyle &style);

    cStaticElement &header_;
    cButtonChild &toggle_;
    cStaticElement &title_;
    cSplitterChild &splitter_;
    cChildElement &labels_;
    cChildElement &values_;
    std::map<int, sSheetRow> rows_;
    int labelPercent_ = 50;
    int dividedWidth_ = 0; // in which the columns got their shares
    bool isCollapsed_ = false;
};

} // namespace tessaro
