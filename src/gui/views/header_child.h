// The row of buttons above the columns of a list. The bars between them set the widths of the columns.

#pragma once

#include "gui/controls/buttons/button_child.h"
#include "gui/controls/panels/splitter_child.h"

namespace tessaro {

class cHeaderChild : public cSplitterChild {
public:
    static constexpr int kColumnClicked = 8; // cColumnClickAction

    class cColumnClickAction : public cChildAction {
    public:
        explicit cColumnClickAction(int id) : cChildAction(kColumnClicked), column(id) {}

        const int column;
    };

    cHeaderChild();

    // Adds it or changes it; without a title it keeps the one that it has. False for a negative id.
    bool SetColumn(int id, std::optional<std::u16string_view> title, int width, eAlign align = eAlign::Left);
    // 0 for an unknown column.
    int GetColumnWidth(int id) const;
    // For its looks. Null for an unknown column.
    cButtonChild *GetColumnButton(int id) const;
    // Stands right of the last column, up to the minimum total width.
    cButtonChild &GetFiller() const { return *filler_; }

protected:
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    std::map<int, cButtonChild *> buttons_;
    cButtonChild *filler_;
};

} // namespace tessaro
