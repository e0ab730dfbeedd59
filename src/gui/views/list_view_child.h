// A list of many columns, with a header to sort by, check boxes if wanted, and single or multiple selection.
//
//   +-----------------+------+--------+
//   | Name            | Size |        |   an item has an id that its owner chooses, and a cell in each column
//   +-----------------+------+--------+   where one was set; its position is its place on the screen, which
//   | [x] P  letter.doc  12 KB        |   sorting changes
//   | [ ] P  photo.jpg    3 MB        |
//
// Only the rows in sight are painted, and adding at the end costs the same however long the list is. Wherever
// an id is asked for or answered, kNoItem stands for none; calls on what does not exist change nothing.
//
// Ctrl+1 to Ctrl+9 sort as a click on that column does, and F8 leads to the bars between the columns.

#pragma once

#include "gui/controls/panels/scrollable_element.h"
#include "gui/views/row_layout.h"

#include <chrono>
#include <functional>
#include <map>

namespace tessaro {

class cHeaderChild;

class cListViewChild : public cScrollableElement {
public:
    static constexpr int kNoItem = -1;

    static constexpr int kItemActivated = 6;    // cListViewItemAction: a double click, or Enter
    static constexpr int kSelectionChanged = 7; // cListViewItemChangeAction
    static constexpr int kRefreshRequested = 8; // F5
    static constexpr int kBackRequested = 9;    // Backspace
    static constexpr int kItemChecked = 10;     // cListViewItemChecked
    static constexpr int kSorted = 11;          // cListViewItemAction with the column that was clicked
    static constexpr int kDeleteRequested = 12; // Delete

    class cListViewItemAction : public cChildAction {
    public:
        cListViewItemAction(int what, int which) : cChildAction(what), id(which) {}

        const int id;
    };
    // The id is that of the new current item; kNoItem when items were only deselected.
    class cListViewItemChangeAction : public cListViewItemAction {
    public:
        cListViewItemChangeAction(int item, int before, platform::sModifiers modifiers)
            : cListViewItemAction(kSelectionChanged, item), previous(before), held(modifiers)
        {
        }

        const int previous;
        const platform::sModifiers held;
    };
    class cListViewItemChecked : public cListViewItemAction {
    public:
        explicit cListViewItemChecked(int item, bool forAllRows = false)
            : cListViewItemAction(kItemChecked, item), isForAllRows(forAllRows)
        {
        }

        const bool isForAllRows; // for derived lists that change many at once
    };

    struct sCellLook {
        uint16_t indent = 0;   // left free before all of it
        uint8_t level = 0;     // a bar behind the text, which 255 makes as wide as the cell
        bool isMarked = false; // takes its picture from the marked ones
    };
    struct sCell {
        int item = kNoItem;
        int column = 0;
        uint64_t data = 0; // the owner's
        _guardchar<char16_t> text;
        std::optional<uint32_t> textColour;
        int picture = -1;
        sCellLook look;
    };

    // Puts the cells of one column in order. It is empty between two sorts.
    class cListViewSortProvider {
    public:
        virtual ~cListViewSortProvider() = default;
        // Forgets all cells. False when it cannot sort now.
        virtual bool Reset() = 0;
        // False for a cell that has no place in the order: its item comes before all others.
        virtual bool Add(const sCell &cell) = 0;
        // The cells that it took, numbered from 0 as they came, in ascending order; equal ones as they came.
        virtual std::vector<size_t> Sort() = 0;
    };
    // By the numbers of the characters: "B" comes before "a". Refuses cells without a text.
    class cListViewNameSortProvider : public cListViewSortProvider {
    public:
        bool Reset() override;
        bool Add(const sCell &cell) override;
        std::vector<size_t> Sort() override;

    private:
        std::vector<std::u16string_view> texts_;
    };
    // By a number that the owner finds for each cell.
    class cListViewU64PramSortProvider : public cListViewSortProvider {
    public:
        using cKeyFunction = std::function<uint64_t(const sCell &)>;

        explicit cListViewU64PramSortProvider(cKeyFunction key = {}) : key_(std::move(key)) {}
        void SetKeyFunction(cKeyFunction key) { key_ = std::move(key); }

        bool Reset() override;
        bool Add(const sCell &cell) override;
        std::vector<size_t> Sort() override;

    private:
        cKeyFunction key_;
        std::vector<uint64_t> keys_;
    };

    // Its text, see SetText, is shown while it has no items.
    cListViewChild();

    // Columns stand in the order of their ids. Adding one again changes it.
    bool AddColumn(int id, std::optional<std::u16string_view> title, int width, eAlign align = eAlign::Left);
    bool ShowColumn(int id, bool isShown);
    bool SetColumnFont(int id, const cFont *font);
    bool SetColumnTextColour(int id, std::optional<uint32_t> colour);
    bool SetColumnSortProvider(int id, std::unique_ptr<cListViewSortProvider> provider);
    std::optional<bool> GetColumnSortAscending(int id) const;
    // In the direction that the column had last. Items that are added later stand at the end.
    bool SortByColumn(int id);
    cHeaderChild &GetHeader() const { return *header_; }
    void ShowHeader(bool isShown);

    // Makes the item and the cell where they are missing. No text, and data of 0, leave what the cell has.
    bool SetItem(int item, int column, std::optional<std::u16string_view> text, int picture = -1,
                 uint64_t data = 0);
    // Answers its id, which is GetNextItemId.
    int AddItem(int column, std::optional<std::u16string_view> text, int picture = -1, uint64_t data = 0);
    bool RemoveItem(int item);
    // The columns stay.
    void ClearAll();
    bool SetCellTextColour(int item, int column, std::optional<uint32_t> colour);
    bool SetCellLook(int item, int column, const sCellLook &look);
    // Between the two nothing is laid out. They do not nest. True when there was something to lay out;
    // forced, that is all rows.
    void BeginUpdate() { isUpdating_ = true; }
    bool EndUpdate(bool force = false);

    std::u16string_view GetCellText(int item, int column) const;
    int GetCellPictureIndex(int item, int column) const;
    uint64_t GetCellData(int item, int column) const;

    // By id.
    int GetFirstItemId() const { return items_.empty() ? kNoItem : items_.begin()->first; }
    int GetLastItemId() const { return items_.empty() ? kNoItem : items_.rbegin()->first; }
    int GetNextItemId() const { return GetLastItemId() + 1; }
    int GetNextItemIdAfter(int item) const;
    int GetNextSelectedItemId(int after = kNoItem) const;
    // By position, which counts from 0; -1 for an unknown item.
    int GetItemCount() const { return int(order_.size()); }
    int GetItemAt(int position) const;
    int GetItemPosition(int item) const;

    bool SetItemChecked(int item, bool isChecked, bool notify = false);
    bool IsItemChecked(int item) const;
    bool IsItemSelected(int item) const;
    // The one that the keys start from.
    int GetCurrentItemId() const { return current_; }
    // Makes it the current one and scrolls to it. With multiple selection Shift selects all from the anchor
    // to it as well, and Control leaves the others as they are.
    void SelectItem(int item, int anchor, platform::sModifiers held = {}, bool select = true);
    bool SelectItemById(int item);
    bool SelectItemByData(int column, uint64_t data);
    // True when any other was selected.
    bool ClearSelection(int keep = kNoItem);
    void SetMultipleSelection(bool isOn);

    void SetTextColour(uint32_t colour) { Change(textColour_, colour); }
    void SetFocusedSelectionColours(uint32_t text, uint32_t back, uint32_t frame);
    void SetUnfocusedSelectionColours(uint32_t text, uint32_t back, uint32_t frame);
    // A selected row is filled from edge to edge, with colours of its own; otherwise its first cell is.
    void SetFullRowSelect(bool isOn) { Change(isFullRowSelect_, isOn); }
    void SetFullRowColours(uint32_t focused, uint32_t unfocused);
    void ShowCheckBoxes(bool isOn) { Change(hasCheckBoxes_, isOn); }
    // Half of it on each side.
    void SetCheckBoxMargin(int margin) { Change(checkBoxMargin_, margin); }
    // Null for those of the theme.
    void SetCheckBoxPictures(cPictureRef checked, cPictureRef unchecked);
    // Letters that are typed with shorter pauses belong to one name.
    void SetTypingPause(std::chrono::milliseconds pause) { typingPause_ = pause; }
    void SetTextPadding(int padding) { Change(textPadding_, padding); }
    void SetRowSpacing(int spacing);
    // A line below each row; none at first.
    void SetRowSeparatorColour(std::optional<uint32_t> colour) { Change(separatorColour_, colour); }
    // Whether Enter and Space take the first row while none is current; it has the frame of the focus then.
    // On at first.
    void OfferFirstRow(bool on) { Change(offersFirstRow_, on); }
    // What the picture numbers of the cells mean. The maps have to outlive the list.
    void SetRowPictures(const cPictureMap *normal, const cPictureMap *marked = nullptr,
                        const cPictureMap *selected = nullptr);

protected:
    // A press on a row, beside its check box.
    virtual void OnItemClick(int item, platform::sModifiers held, platform::eMouseButton button);
    // On the canvas of DrawContent.
    virtual void DrawRows(cCanvas &canvas);
    // From the top down.
    std::vector<int> GetItemsInSight() const;
    // Where Page Down, or Page Up, leads.
    int FindItemOnePageAway(bool isDown) const;

    void DrawContent(cCanvas &canvas) override { DrawRows(canvas); }
    void OnResized() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnDoubleClick(sPoint at) override;
    void OnChar(char16_t character, platform::sModifiers held) override;
    bool KeyDown(int key, platform::sModifiers held) override;
    bool OnKeyDown(int key, platform::sModifiers held) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    // Below the header.
    sRect GetClientRect() const override;

private:
    static constexpr int kCheckBoxWidth = 14;

    struct sItem {
        int id = kNoItem;
        int position = 0;
        bool isSelected = false;
        bool isChecked = false;
        std::vector<sCell> cells; // in the order of their columns; never empty

        const sCell *FindCell(int column) const;
    };
    struct sColumn {
        std::unique_ptr<cListViewSortProvider> sorter;
        bool isAscending = true;
        bool isShown = true;
        eAlign align = eAlign::Left;
        const cFont *font = nullptr;
        std::optional<uint32_t> textColour;
    };
    struct sColours {
        uint32_t text;
        uint32_t back;
        uint32_t frame;

        friend bool operator==(const sColours &, const sColours &) = default;
    };
    struct sHit {
        int item;
        bool isOnCheckBox;
    };

    const sItem *FindItem(int item) const;
    sItem *FindItem(int item) { return const_cast<sItem *>(std::as_const(*this).FindItem(item)); }
    const sCell *FindCell(int item, int column) const;
    sCell *FindCell(int item, int column)
    {
        return const_cast<sCell *>(std::as_const(*this).FindCell(item, column));
    }
    sColumn *FindColumn(int id);

    void RelayoutFrom(int position);
    void FitContent();
    int MeasureRow(const sItem &item) const;
    int GetHeaderHeight() const;
    void Renumber(int from);
    void SortByClick(int column);
    void SortByKey(int place);

    std::optional<sHit> HitTest(sPoint at) const;
    int FindItemForKey(int key) const;
    void TakeFramedItem();
    int GetOfferedRow() const;
    bool IsNameBeingTyped() const;
    void DropSelection(platform::sModifiers held);
    void PostSelectionChanged(int item, int previous, platform::sModifiers held);

    void DrawFocus(cCanvas &canvas) const;
    void DrawRow(cCanvas &canvas, const sItem &item, const sRect &row) const;
    void DrawCell(cCanvas &canvas, const sItem &item, const sCell &cell, const sColumn &column) const;
    cPictureRef FindPicture(const sItem &item, const sCell &cell) const;

    cHeaderChild *header_ = nullptr; // until it is added, which asks for the client area
    std::map<int, sColumn> columns_;
    std::optional<int> sortColumn_;

    std::map<int, sItem> items_;
    std::vector<sItem *> order_;
    cRowLayout rows_;              // by position; lags behind order_ during an update
    std::optional<int> staleFrom_; // the first position that it lags at
    bool isUpdating_ = false;

    int current_ = kNoItem;
    int left_ = kNoItem; // was current until the selection was dropped; the keys go on from there
    bool isMultipleSelection_ = false;
    _guardchar<char16_t> typed_;
    std::chrono::milliseconds typingPause_{400};
    std::chrono::steady_clock::time_point lastTyped_;

    bool hasCheckBoxes_ = false;
    bool isFullRowSelect_ = false;
    int rowSpacing_ = 0;
    int checkBoxMargin_ = 0;
    int textPadding_ = 0;
    uint32_t textColour_;
    sColours focusedSelection_{};
    sColours unfocusedSelection_{};
    uint32_t focusedRow_ = 0;
    uint32_t unfocusedRow_ = 0;
    std::optional<uint32_t> separatorColour_;
    bool offersFirstRow_ = true;
    cPictureRef checkedPicture_;
    cPictureRef uncheckedPicture_;
    const cPictureMap *normalPictures_ = nullptr;
    const cPictureMap *markedPictures_ = nullptr;
    const cPictureMap *selectedPictures_ = nullptr;
};

} // namespace tessaro
