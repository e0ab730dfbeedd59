// A long sequence of units, the bytes of a disk for one, as rows of equal cells with a cursor and a
// selection. It may be divided into blocks, each of which begins a row and is followed by an empty one:
//
//   row 0    0 1 2 3       4 units in a row, 6 in a block
//   row 1    4 5
//   row 2
//   row 3    6 7 8 9
//
// It has no scroll bars: it reports its top row, and the owner keeps a bar in step. Indexes and rows are
// answered as -1 where there is none.

#pragma once

#include "gui/core/child_element.h"
#include "gui/views/grid/grid_cell.h"

namespace tessaro {

class cGridChild : public cChildElement {
public:
    static constexpr int kSelectionChanged = 7;    // cNotifySelectedAction
    static constexpr int kCursorMoved = 8;         // cNotifyCursorAction with the cursor
    static constexpr int kCharacterEntered = 9;    // the same with where that was
    static constexpr int kTopRowChanged = 10;      // the same with the first index of that row, if it has one
    static constexpr int kVisibleRowsChanged = 11; // the same with their count
    static constexpr int kUndoRequested = 12;      // Ctrl+Z
    static constexpr int kEnterPressed = 13;

    class cNotifyCursorAction : public cChildAction {
    public:
        cNotifyCursorAction(int what, int64_t number) : cChildAction(what), value(number) {}

        const int64_t value;
    };
    class cNotifySelectedAction : public cChildAction {
    public:
        explicit cNotifySelectedAction(cGridCell::sSelection range)
            : cChildAction(kSelectionChanged), start(range.start), length(range.length)
        {
        }

        const int64_t start; // -1 when nothing is selected any more
        const int64_t length;
    };

    cGridChild();

    // Begins at the top, with nothing selected. The model has to outlive its use here. False without a model,
    // without units, and for cells without a size.
    bool SetCellModel(cGridCell *model, int unitsPerRow);
    bool SetUnitsPerRow(int units) { return SetCellModel(model_, units); }
    // Less than 1 for no blocks, which is answered as -1.
    void SetBlockSize(int64_t units);
    int64_t GetBlockSize() const { return blockSize_; }
    // After the size of the data has changed.
    void DataChanged(bool notify);
    // A row at the bottom of which only a part shows counts as visible.
    void SetPartialRow(bool counts);
    // For the wheel and for dragging.
    void EnableMouseScrolling(bool isOn) { scrollsByMouse_ = isOn; }

    int64_t GetRowCount() const;
    int64_t RowOfIndex(int64_t index) const;
    int ColumnOfIndex(int64_t index) const;
    int64_t RowStartIndex(int64_t row) const;

    void SetTopRow(int64_t row, bool notify);
    int64_t GetTopRow() const { return topRow_; }
    // No more than the data has from the top row on.
    int GetVisibleRows() const;
    // The first index of the nth visible row, and the same counted from the start of its block.
    int64_t RowStartOfTopPlus(int n) const { return RowStartIndex(topRow_ + n); }
    int64_t IndexOfTopPlus(int n) const;

    // Scrolls to it and tells the owner. The place behind the last unit is allowed.
    bool SetCursorIndex(int64_t index);
    // Without scrolling it only moves there, silently, and has to be a unit.
    bool SetCursor(int64_t index, bool scroll);
    int64_t GetCursor() const { return cursor_; }
    // A start of -1 clears it.
    void SelectRange(int64_t start, int64_t length, bool notify);
    void ClearSelection(bool notify);
    void InvalidateIndex(int64_t index);

    // Also for owners that hand on what they get themselves.
    bool OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    void OnChar(char16_t character, platform::sModifiers held) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;

protected:
    void OnPaint(cCanvas &canvas) override;
    void OnResized() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    void OnDoubleClick(sPoint at) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    static constexpr int kScrollStep = 6; // to itself

    // Runs while a selection is dragged above or below the rows, and asks the grid to scroll on.
    class cOffControlScrollJob : public cJob {
    public:
        explicit cOffControlScrollJob(cGridChild &grid) : grid_(grid) {}
        ~cOffControlScrollJob() override { Stop(); }

    private:
        int Run() override;

        cGridChild &grid_;
    };
    // The anchor is where it began; the end may lie on either side of that.
    struct sEnds {
        int64_t anchor;
        int64_t end;
    };

    int64_t GetUnitCount() const;
    int64_t GetRowsPerBlock() const;
    int GetRowLength(int64_t row) const;
    int64_t GetLastTopRow() const { return std::max<int64_t>(GetRowCount() - 2, 0); }
    int64_t IndexNear(int64_t row, int column, bool isDown) const;
    void ScrollBy(int64_t rows);
    void MoveCursor(int64_t index);
    void SetEnds(std::optional<sEnds> ends, bool notify);
    void ExtendTo(int64_t index);
    void Notify(int kind, int64_t value);

    int64_t FindIndexForKey(int key, bool isControlHeld) const;
    void GoTo(int64_t index, bool isSelecting);
    int64_t IndexAt(sPoint at) const;
    int64_t IndexNearestTo(sPoint at) const;
    int RowsBeyond(int y) const;

    cGridCell *model_ = nullptr;
    sSize cell_;
    int unitsPerRow_ = 1;
    int64_t blockSize_ = -1;
    int visibleRows_ = 0;
    bool countsPartialRow_ = false;

    int64_t topRow_ = 0;
    int64_t cursor_ = 0;
    std::optional<sEnds> selection_;

    bool scrollsByMouse_ = true;
    std::chrono::steady_clock::time_point lastWheel_;
    bool wasWheelUp_ = true;
    std::optional<sPoint> drag_; // where the mouse is while it selects
    cOffControlScrollJob scrollJob_{*this};
};

} // namespace tessaro
