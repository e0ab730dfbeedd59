/*
 * Drives a property sheet of three sections through its methods, the mouse and the keyboard. The
 * fixture notes each action as kind, section and row, and the tests compare these notes in the
 * order in which they come. Heights matter as much: clicks are aimed by the nominal heights of
 * headers and rows, and a closed section or a wrapped label moves what lies below.
 */
#include "gui/views/sheet/prop_sheet_child.h"

#include "gui/controls/fields/edit_child.h"
#include "gui/popup_stage.h"

namespace tessaro {
namespace {

// "6@1.2" is kind 6 from row 2 of section 1.
class PropertySheets : public ControlStage<cPropSheetChild, cPropSheetChild::cPropSheetAction> {
protected:
    PropertySheets()
        : ControlStage({300, 250}, [](const auto &action) {
              return std::to_string(action.kind) + "@" + std::to_string(action.section) + "." +
                     std::to_string(action.row);
          })
    {
        // Sections and rows are added out of order on purpose: they are shown by number, on which
        // MiddleOfRow and the keys rely. Section 2 stays empty.
        for (const int section : {3, 1, 2})
            control.SetSectionTitle(section, u"Section");
        control.AddRow(1, 3, u"Edit", {}, u"12", eRowType::Edit);
        control.AddRow(1, 1, u"Static", {}, u"34", eRowType::StaticWithButton);
        control.AddRow(1, 2, u"Link", {}, u"Open", eRowType::Link);
        control.AddRow(3, 1, u"Combo", {}, {}, eRowType::Combo);
        control.AddComboRowItem(3, 1, 0, 0, u"First", true);
        control.AddComboRowItem(3, 1, 1, 0, u"Second");
    }

    // Headers are 18 high, and rows about 20.
    static int MiddleOfRow(int row) { return 18 + 20 * row - 10; }
};

TEST_F(PropertySheets, KeepTheValuesOfTheirRows)
{
    // Without a title no section is made, so the row after it has nowhere to go. A number in use
    // and an unknown type are refused as well.
    EXPECT_FALSE(control.SetSectionTitle(4, {}));
    EXPECT_FALSE(control.AddRow(4, 1, u"No section", {}, {}, eRowType::Static));
    EXPECT_FALSE(control.AddRow(1, 1, u"Twice", {}, {}, eRowType::Static));
    EXPECT_FALSE(control.AddRow(1, 9, u"No type", {}, {}, eRowType{7}));
    EXPECT_EQ(control.GetRowText(1, 1), u"34");
    // The number of a static row is not read from its text "34". A row that does not exist gives
    // -1.
    EXPECT_EQ(control.GetRowNumber(1, 1), 0);
    EXPECT_EQ(control.GetRowNumber(1, 9), -1);
    control.SetRowValueNumber(1, 3, 255, true);
    EXPECT_EQ(control.GetRowText(1, 3), u"0xFF");
    EXPECT_EQ(control.GetRowNumber(1, 3), 255);

    EXPECT_FALSE(control.AddComboRowItem(1, 3, 0, 0, u"No combo"));
    EXPECT_TRUE(control.SelectComboRowItem(3, 1, 1));
    EXPECT_EQ(control.GetRowEdit(3, 1)->GetText(), u"Second");
    EXPECT_EQ(control.GetComboRowSelection(1, 3), -1);
    control.SetRowUserData(1, 2, 77);
    EXPECT_EQ(control.GetRowUserData(1, 2), 77);
}

TEST_F(PropertySheets, AreAsHighAsTheirRowsOnceAnUpdateEnds)
{
    control.RemoveAllSections();
    control.BeginUpdate();
    control.SetSectionTitle(1, u"Many");
    for (int row = 0; row < 100; ++row)
        control.AddRow(1, row, u"Edit", {}, {}, eRowType::ReadOnlyEdit);
    EXPECT_EQ(control.GetContentHeight(), 0);
    control.EndUpdate();
    // One header of 18 and rows of 19. Nothing is measured before EndUpdate.
    EXPECT_EQ(control.GetContentHeight(), 18 + 100 * 19);
    control.RemoveRow(1, 50);
    control.ShowHeaders(false);
    EXPECT_EQ(control.GetContentHeight(), 99 * 19);
    EXPECT_TRUE(control.RemoveSection(1));
    EXPECT_FALSE(control.HasRow(1, 0));
}

TEST_F(PropertySheets, WrapLabelsAnewInAnotherWidthAndFillTheirRows)
{
    control.WrapLabels(true);
    // The long word and the short ones after it need more lines at a width of 150 than at 300.
    control.AddRow(3, 2, std::u16string(60, u'w') + u" two three four", {}, {}, eRowType::Combo);
    Run([&] {
        const auto height = [&] {
            int answer = 0;
            Call([&] { answer = control.GetContentHeight(); });
            return answer;
        };
        const int wide = height();
        Call([&] { control.SetRect({0, 0, 150, 250}); });
        EXPECT_TRUE(Eventually([&] { return height() > wide; }));
        Call([&] {
            const cChildElement &combo = *control.GetRowEdit(3, 2)->GetParent();
            EXPECT_GT(combo.GetHeight(), 38);
            // The combo box reaches down to one pixel above the end of its row, however high the
            // label makes it.
            EXPECT_EQ(combo.GetHeight(), combo.GetParent()->GetHeight() - combo.GetRect().top - 1);
            control.SetRect({0, 0, 300, 250});
        });
        EXPECT_TRUE(Eventually([&] { return height() == wide; }));
    });
}

TEST_F(PropertySheets, MakeRoomForThePictureOfARow)
{
    cPictureMap pictures;
    pictures.Set(5, std::make_shared<const cPicture>(sSize{40, 40}, 0xFF000000));
    control.SetPictureMap(&pictures);
    const int height = control.GetContentHeight();
    // A row with an edit field takes no picture, but a static one does and grows with it.
    EXPECT_FALSE(control.SetRowPicture(1, 3, 5));
    EXPECT_TRUE(control.SetRowPicture(1, 1, 5));
    EXPECT_GT(control.GetContentHeight(), height + 20);
}

TEST_F(PropertySheets, NameTheRowThatWasClicked)
{
    Run([&] {
        ClickAt({50, MiddleOfRow(2)});
        ClickAt({290, MiddleOfRow(1)});
        ClickAt({165, MiddleOfRow(2)});
        ClickAt({200, MiddleOfRow(3)});
        screen.Type("AE07 RTRN");
        ClickAt({50, MiddleOfRow(1)});
        // 7 is the button and 8 the link. 11 comes with Return in the edit field and 13 when the
        // field is left, here before the click selects row 1.1. The click on the button does not
        // select its row.
        EXPECT_EQ(Heard(), "6@1.2 7@1.1 8@1.2 11@1.3 13@1.3 6@1.1");
        Call([&] { EXPECT_EQ(control.GetRowNumber(1, 3), 7); });

        ClickAt({9, 9}); // closes the first section
        Settle();
        // The closed section leaves only its header, so the three headers are followed at once by
        // row 3.1.
        ClickAt({50, 3 * 18 + 10});
        EXPECT_EQ(Heard(), "6@3.1");
    });
}

TEST_F(PropertySheets, WorkWithKeysAlone)
{
    Run([&] {
        // Up finds nothing above the first row and is not reported. Return on a row gives 9, and
        // Down goes from 1.3 to 3.1 past the empty section.
        screen.Type("TAB TAB UP DOWN RTRN DOWN DOWN DOWN UP");
        EXPECT_EQ(Heard(), "6@1.2 9@1.2 6@1.3 6@3.1 6@1.3");
        // Tab now goes through the controls in the rows. The edit field reports 13 on being left
        // although nothing was typed, and Down in the combo box gives 10.
        screen.Type("UP TAB RTRN LFSH+TAB SPCE TAB TAB TAB TAB TAB TAB DOWN");
        EXPECT_EQ(Heard(), "6@1.2 8@1.2 7@1.1 13@1.3 10@3.1");

        // Round to the mark of the first section. Its rows are out of reach while it is closed.
        screen.Type("TAB SPCE TAB TAB TAB UP RTRN");
        EXPECT_EQ(Heard(), "9@3.1");
        Call([&] { EXPECT_EQ(control.GetContentHeight(), 3 * 18 + 20); });
    });
}

TEST_F(PropertySheets, ScrollToTheEditorThatIsFocused)
{
    for (int row = 2; row < 50; ++row)
        control.AddRow(3, row, u"Edit", {}, {}, eRowType::Edit);
    Run([&] {
        Call([&] { control.FocusRowEditor(3, 49); });
        screen.Type("RTRN");
        EXPECT_EQ(Heard(), "11@3.49");
        // The view stops one pixel short of its end, because the editor ends one pixel above the
        // bottom of its row.
        Call([&] { EXPECT_EQ(control.GetScrollY(), control.GetContentHeight() - 1 - 250); });
        Call([&] { control.SelectRow(1, 1, true); });
        // Selecting from code reports the row before the editor that loses the focus, the other
        // way round from a click.
        EXPECT_EQ(Heard(), "6@1.1 13@3.49");
        // Row 1.1 comes to the top edge, with the header of 18 above it out of sight.
        Call([&] { EXPECT_EQ(control.GetScrollY(), 18); });
    });
}

} // namespace
} // namespace tessaro
