// The hex viewer on a stage, larger than the usual one.

#pragma once

#include "base/text/utf8.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/forms/form_stage.h"
#include "support/temporary_folder.h"
#include "viewers/hex/hex_view_control.h"
#include "viewers/hex/panels/hex_property_sheet.h"
#include "viewers/hex/panels/marks_panel.h"
#include "viewers/hex/sources.h"

namespace tessaro {

// Base of the viewer's tests. A test hands its steps to Show, which runs them once the viewer is
// ready. Steps that touch elements go through Call, while keys, clicks and waits stand outside it.
class HexStage : public FormStage {
protected:
    using cSheet = cHexPropertySheet;
    using cRange = cGridCell::sSelection;
    using cHere = std::source_location;

    // Loads the settings from a temporary folder, so that a test neither depends on the settings
    // of the person who runs it nor changes them.
    HexStage() { GetHexSettings().Load(HostToWideText(settingsFolder.Path())); }

    // The stage owns the viewer; the four pointers set here only borrow from it. They are null
    // before this call, so helpers that use them belong inside person.
    void Show(std::unique_ptr<cRawGridDataProvider> source, const std::function<void()> &person,
              const sHexViewOptions &options = {})
    {
        viewer = &stage.AddAnchoredChild(std::make_unique<cHexViewROCtl>(options), {0, 0, -1, -1});
        viewer->SetDataSource(std::move(source));
        grid = &viewer->GetGrid();
        sheet = All<cSheet>(*viewer).at(0);
        marks = All<cPosManagerPanel>(*viewer).at(0);
        Run([&] {
            Call([&] { stage.SetRect({100, 100, 1200, 900}); });
            // The numbers of the rectangle are edges, so 1200 - 100 gives the width of 1100.
            // Without the wait for the focus, the first keys could miss the grid.
            Until([&] { return stage.GetWidth() == 1100 && grid->IsOnFocusPath(); });
            person();
        });
    }

    // In the order of Tab, hidden ones too.
    template <class Element> static std::vector<Element *> All(cChildElement &root)
    {
        // A match is returned without a look at its children, so elements nested in one of the
        // same type are left out. The root itself can be the match.
        if (auto *found = dynamic_cast<Element *>(&root))
            return {found};
        std::vector<Element *> all;
        for (const auto &child : root.GetChildren())
            std::ranges::copy(All<Element>(*child), std::back_inserter(all));
        return all;
    }
    // Of the form in front. A combo box has an edit field too.
    cEditChild &Edit(size_t n) const { return *All<cEditChild>(*Front()).at(n); }
    void Choose(size_t n, int item) const { All<cComboBoxChild>(*Front()).at(n)->SelectItem(item, true); }
    void Tick(size_t n, bool isOn) const { All<cCheckBoxChild>(*Front()).at(n)->SetChecked(isOn, true); }

    void AwaitForm(cHere here = cHere::current())
    {
        // Being in front is not enough: the focus has to have left the form itself before keys are
        // sent to its fields.
        Until([&] { return Front() && Front() != &stage && Front()->GetWindow()->GetFocused() != Front(); },
              here);
    }
    void AwaitStage(cHere here = cHere::current())
    {
        // A job can still run after its form has closed, hence the question whether the viewer is
        // busy.
        Until([&] { return Front() == &stage && !viewer->IsBusy(); }, here);
        Settle();
    }
    // Opens a form, lets each step work on it and presses Enter.
    void Fill(const std::string &keys, std::initializer_list<std::function<void()>> steps,
              cHere here = cHere::current())
    {
        // An empty string means that a click, a row or a button has already asked for the form.
        if (!keys.empty())
            screen.Press(keys);
        AwaitForm(here);
        // Each step gets a Call of its own, so a later one can work on fields as an earlier choice
        // left them.
        for (const auto &step : steps)
            Call(step);
        screen.Press("RTRN");
    }
    // Waits for the message with that heading, and presses one of its buttons.
    void Answer(std::u16string_view heading, std::u16string_view button, cHere here = cHere::current())
    {
        Until([&] { return Find(heading) != nullptr; }, here);
        ClickOn(button, 1, here);
        // Waits only until the message is gone. What is in front then may be a form or the stage,
        // so a test that goes on with the grid calls AwaitStage.
        Until([&] { return Front() && !Find(heading); }, here);
    }
    // A length of 0 sets the cursor and leaves nothing selected.
    void Select(int64_t start, int64_t length)
    {
        Call([&] {
            grid->GoToPosition(start);
            grid->SelectRange(start, length);
        });
        Settle();
    }
    // The point counts from the element's corner and may lie outside it, as with a negative y for
    // a heading above. A second screen.Click makes it a double click.
    void ClickIn(const cChildElement &element, sPoint at, int button = 1)
    {
        sPoint corner;
        Call([&] { corner = element.GetScreenPos(); });
        screen.MoveMouse(corner.x + at.x, corner.y + at.y);
        screen.Click(button);
    }
    // As a person does it in the list of the row.
    void Configure(int row, int item)
    {
        Call([&] {
            // The cast relies on each row of this section having its edit field directly inside a
            // combo box.
            static_cast<cComboBoxChild *>(sheet->GetRowEdit(cSheet::kConfiguration, row)->GetParent())
                ->SelectItem(item, true);
        });
    }

    void ExpectCursor(int64_t position, cHere here = cHere::current())
    {
        // Also waits for the form to close and the job to end, so a cursor that is already there
        // does not let the test run ahead.
        Until([&] { return Front() == &stage && !viewer->IsBusy() && grid->GetCursor() == position; }, here);
        Settle();
    }
    void ExpectRow(int section, int row, std::u16string_view text, cHere here = cHere::current())
    {
        Until([&] { return sheet->GetRowText(section, row) == text; }, here);
    }
    void ExpectCopied(const std::string &keys, std::u16string_view text, cHere here = cHere::current())
    {
        screen.Press(keys);
        Until([&] { return stage.PasteClipboardText() == text; }, here);
    }

    // Kept apart from the folder below, where tests put their own files.
    const cTemporaryFolder settingsFolder;
    const cTemporaryFolder folder;
    cHexViewROCtl *viewer = nullptr;
    cHexViewChild *grid = nullptr;
    cSheet *sheet = nullptr;
    cPosManagerPanel *marks = nullptr;
};

// The keys of the commands.
namespace keys {
// These name places on the keyboard, not letters: the row, then the number of the key in it. AC05
// is G on a US layout, AC04 is F and AB10 is the slash.
constexpr const char *kGoTo = "LCTL+AC05";
constexpr const char *kFind = "LCTL+AC04";
constexpr const char *kMark = "LCTL+AC03";
constexpr const char *kRange = "LCTL+AD04";
constexpr const char *kInspector = "LCTL+AD08";
constexpr const char *kSaveAs = "LCTL+LFSH+AC02";
constexpr const char *kSplit = "LCTL+AB10";
constexpr const char *kImage = "LCTL+AB08";
} // namespace keys

} // namespace tessaro
