// The bytes of a data source, twice: two panes that keep the same rows, cursor and selection.
//
//    [HEX]   | 00 01 02 03 |  < 4 >        a click on [HEX] changes the notation, one on the number or
//   ---------+-------------+-------+-+     its arrows the bytes in a line
//   00000000 | 4D 5A 90 00 | MZ..  | |
//   00000004 | 03 00 00 00 | ....  | |
//
// It scrolls across as any element does. The rows are counted in 64 bits and have a bar of their own.

#pragma once

#include "gui/controls/panels/scrollable_element.h"
#include "gui/views/grid/grid_child.h"
#include "viewers/hex/grid/hex_cells.h"
#include "viewers/hex/grid/position_ring.h"

namespace tessaro {

class cHexViewChild : public cScrollableElement {
public:
    static constexpr int kCursorMoved = 6;      // cHXVAction with the position and 1
    static constexpr int kByteTyped = 7;        // the same
    static constexpr int kSelectionChanged = 8; // cHXVAction with its start and its length
    static constexpr int kUndoRequested = 9;
    static constexpr int kNotationToggled = 10;
    static constexpr int kMostBytesPerLine = 512;

    class cHXVAction : public cChildAction {
    public:
        cHXVAction(int what, int64_t from, int64_t count) : cChildAction(what), start(from), length(count) {}

        const int64_t start;
        const int64_t length;
    };

    cHexViewChild();

    // Cursor and selection stay as far as the new one reaches. Null for none.
    void SetDataProvider(std::unique_ptr<cRawGridDataProvider> source);
    cRawGridDataProvider *GetSource() const { return source_.get(); }
    int64_t GetDataSize() const { return hexCell_.GetSize(); }
    // They colour the digits only.
    cHexViewLayers &GetLayers() { return hexCell_.GetLayers(); }

    // Nothing happens outside 1 to 512.
    void SetBytesPerLine(int64_t count);
    int GetBytesPerLine() const { return bytesPerLine_; }
    // An empty row follows each block. Relative addresses count from the start of their block.
    void SetBlockSize(int64_t size, bool isRelative);
    void ClearBlockSize() { SetBlockSize(-1, false); }
    bool HasBlocks() const { return hex_.GetBlockSize() > 0; }
    bool HasRelativeAddresses() const { return isRelative_; }
    void SetHexAddresses(bool isHex);
    bool HasHexAddresses() const { return isHex_; }
    bool SetCodePage(int codePage);
    int GetCodePage() const { return charCell_.GetCodePage(); }

    int64_t GetCursor() const { return hex_.GetCursor(); }
    const cGridCell::sSelection &GetSelection() const { return hexCell_.GetSelection(); }
    // To the middle of the page, with nothing selected. False for a position where there is no byte.
    bool MoveToPosition(int64_t position);
    // The same, and it takes the focus.
    bool GoToPosition(int64_t position);
    void SelectRange(int64_t start, int64_t length) { hex_.SelectRange(start, length, true); }
    // Back with -1 and forward with 1. Posts nothing.
    bool HasRingPosition(int step) const { return ring_.Peek(step).has_value(); }
    void GoToRingPosition(int step);
    // What stands before the nth visible row; nothing before an empty one.
    _guardchar<char16_t> GetAddressText(int row) const;

    void FocusAtPoint(sPoint at, platform::sModifiers held) override;
    // To the other pane.
    bool FocusNextTabStop(bool isForward) override;

protected:
    void DrawContent(cCanvas &canvas) override;
    void OnResized() override;
    sRect GetClientRect() const override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    void OnDoubleClick(sPoint at) override;
    bool OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason reason, platform::sModifiers held) override;
    void OnFocusLeft() override { ShowActivePane(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    enum class eZone { None, Toggle, Number, Fewer, More, Addresses, ColumnNumbers };

    int GetRowHeight() const { return hexCell_.Measure().height; }
    int GetPageRows() const { return hex_.GetHeight() / GetRowHeight(); }
    _guardchar<char16_t> FormatAddress(int64_t address) const;
    sRect GetZoneRect(eZone zone) const;
    eZone ZoneAt(sPoint at) const;
    void DrawHeader(cCanvas &canvas) const;
    void DrawAddresses(cCanvas &canvas) const;

    void Relayout();
    void RefreshPanes();
    void UpdateRowBar();
    void SetTopRow(int64_t row);
    void CentreOn(int64_t position);
    void ScrollCursorIntoView(const cGridChild &pane);
    void ToggleNotation();
    void AskBytesPerLine(sPoint at);
    void ShowActivePane();
    bool FollowPane(cGridChild &pane, const cChildAction &action);

    std::unique_ptr<cRawGridDataProvider> source_;
    cHexViewHexCell hexCell_;
    cHexViewCharCell charCell_;
    cGridChild &hex_;
    cGridChild &characters_;
    cVScroll &rowBar_;
    cPositionRing ring_;
    int bytesPerLine_ = 16;
    bool isHex_ = true;
    bool isRelative_ = false;
};

} // namespace tessaro
