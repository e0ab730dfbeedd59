// Equal cells in rows, as many in each as there is room for: disks to choose from, the pages of a document.
// One of them is the cursor. A derived class says how many there are and paints them.

#pragma once

#include "gui/controls/panels/scrollable_element.h"

namespace tessaro {

class cSimpleGridChild : public cScrollableElement {
public:
    static constexpr int kNoCell = -1;

    static constexpr int kCursorChanged = 6; // cCellAction, with kNoCell too
    static constexpr int kCellActivated = 7; // cCellAction: a double click, Enter or Space

    class cCellAction : public cChildAction {
    public:
        cCellAction(int what, int cell) : cChildAction(what), index(cell) {}

        const int index;
    };

    // After the count has changed, which takes the cursor away.
    void Relayout();
    // Scrolls to it. Nothing happens for a cell that does not exist.
    void SetCursor(int index, bool notify);
    void ClearCursor() { Change(cursor_, kNoCell); }
    int GetCursor() const { return cursor_; }

    // In the content.
    std::optional<sRect> GetCellRect(int index) const;
    // Under a point of the element.
    int CellAt(sPoint at) const;

    // Also for owners that hand it keys while the focus is elsewhere.
    bool OnKeyDown(int key, platform::sModifiers held) override;

protected:
    cSimpleGridChild();

    // On a canvas of the cell's size, filled with the background.
    virtual void DrawCell(cCanvas &canvas, int index, bool isCursor) = 0;
    virtual int GetCellWidth() const = 0;
    virtual int GetCellHeight() const = 0;
    virtual int GetCellCount() const = 0;
    // Between rows, and at least between columns.
    virtual int GetSpacing() const { return 10; }
    // What is to spare of the width goes between the columns, up to this.
    virtual int GetMaxGap() const { return 30; }
    // Left and Right lead from one row to the next.
    virtual bool WrapsRows() const { return false; }

    void DrawContent(cCanvas &canvas) override;
    void OnInit() override { Relayout(); }
    void OnResized() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnDoubleClick(sPoint at) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

private:
    void Arrange();
    int GetRowPitch() const { return std::max(GetCellHeight() + GetSpacing(), 1); }
    int FindCellForKey(int key) const;

    int count_ = 0;
    int columns_ = 1;
    int gap_ = 0;
    int left_ = 0; // of the first column
    int cursor_ = kNoCell;
};

} // namespace tessaro
