// Named values in sections that open and close. The owner numbers sections and rows; they stand in the order
// of their numbers.
//
//   [-] Section                 Tab leads to a section's mark, to its first label and to its editors;
//   label    | value            Up and Down lead from label to label.
//   label    | value    [...]   <- the change button
//   [+] Section
//
// Whatever names a section or a row that is not there does nothing, and answers false, -1 or nothing.

#pragma once

#include "gui/controls/panels/scrollable_element.h"

#include <map>

namespace tessaro {

class cEditChild;
class cSectionChild;
struct sSheetRow;

enum class eRowType {
    Static,
    StaticWithButton,
    Link,
    Edit,
    ReadOnlyEditWithButton,
    ReadOnlyEdit,
    Combo, // not editable
};

class cPropSheetChild : public cScrollableElement {
public:
    // What it posts, each as a cPropSheetAction.
    static constexpr int kRowSelected = 6;
    static constexpr int kChangePressed = 7;
    static constexpr int kLinkPressed = 8;
    static constexpr int kRowActivated = 9;
    static constexpr int kComboChanged = 10;
    static constexpr int kEditEntered = 11;
    static constexpr int kEditLeft = 13;

    class cPropSheetAction : public cChildAction {
    public:
        cPropSheetAction(int what, int inSection, int inRow)
            : cChildAction(what), section(inSection), row(inRow)
        {
        }

        const int section;
        const int row;
    };

    cPropSheetChild();

    // Between the two nothing is laid out.
    void BeginUpdate() { isUpdating_ = true; }
    void EndUpdate();

    // Adds or renames it. False without a title.
    bool SetSectionTitle(int section, std::u16string_view title);
    // How much of its width the labels get whenever that changes; 50 at first.
    bool SetLabelPercent(int section, int percent);
    bool RemoveSection(int section);
    void RemoveAllSections();
    bool HasSection(int section) const { return sections_.contains(section); }

    // False also for a row that is there already.
    bool AddRow(int section, int row, std::u16string_view label, std::u16string_view hint,
                std::u16string_view value, eRowType type);
    bool RemoveRow(int section, int row);
    bool HasRow(int section, int row) const { return FindRow(section, row) != nullptr; }

    bool SetRowValueText(int section, int row, std::u16string_view text);
    // See NumberText.
    bool SetRowValueNumber(int section, int row, int64_t value, bool isHex = false, char16_t separator = 0);
    _guardchar<char16_t> GetRowText(int section, int row) const;
    // See cEditChild::GetNumber; 0 for a row without an edit field.
    int64_t GetRowNumber(int section, int row) const;
    // Also that of a combo box.
    cEditChild *GetRowEdit(int section, int row) const;

    // False and -1 also for a row of another type. These post nothing.
    bool AddComboRowItem(int section, int row, int item, intptr_t userValue, std::u16string_view text,
                         bool isSelected = false);
    bool SelectComboRowItem(int section, int row, int item);
    int GetComboRowSelection(int section, int row) const;

    bool SetRowUserData(int section, int row, intptr_t data);
    intptr_t GetRowUserData(int section, int row) const;
    // Its label. See cSelectableElement::Select.
    bool SelectRow(int section, int row, bool notify);
    // True also for a row without an edit field, where the focus stays as it is.
    bool FocusRowEditor(int section, int row);

    // Borrowed.
    void SetPictureMap(const cPictureMap *pictures) { pictures_ = pictures; }
    // Before the text of a static value or a link.
    bool SetRowPicture(int section, int row, int pictureId);

    void SetHeaderBackColour(uint32_t colour) { Restyle(style_.headerBack, colour); }
    void SetHeaderFrameColour(uint32_t colour) { Restyle(style_.headerFrame, colour); }
    void SetHeaderTextColour(uint32_t colour) { Restyle(style_.headerText, colour); }
    // Whether labels that are too long for their column get further lines, as rows are added; off at first.
    void WrapLabels(bool on) { Restyle(style_.wrapsLabels, on); }
    // On at first.
    void ShowHeaders(bool on) { Restyle(style_.hasHeaders, on); }
    // Whether the labels show the hints of their rows; off at first.
    void ShowRowHints(bool on) { Restyle(style_.hasRowHints, on); }

    bool KeyDown(int key, platform::sModifiers held) override;

    // What all sections have in common.
    struct sStyle {
        uint32_t headerBack;
        uint32_t headerFrame;
        uint32_t headerText;
        bool wrapsLabels = false;
        bool hasHeaders = true;
        bool hasRowHints = false;
    };

protected:
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "wyom::propsheet"; }

private:
    sSheetRow *FindRow(int section, int row) const;
    // The editor of a row, if it is of that class.
    template <class Editor> Editor *FindEditor(int section, int row) const;
    void Relayout();
    template <class Value> void Restyle(Value &member, Value value)
    {
        member = value;
        Relayout();
    }

    std::map<int, cSectionChild *> sections_;
    sStyle style_;
    const cPictureMap *pictures_ = nullptr;
    bool isUpdating_ = false;
    bool needsLayout_ = false;
};

} // namespace tessaro
