// What the hex viewer can be told to do: one table of keys and buttons, and the commands themselves.

#include "base/text/format.h"
#include "gui/forms/custom_form.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/hex_view_control.h"
#include "viewers/hex/panels/data_inspector.h"
#include "viewers/hex/panels/hex_property_sheet.h"
#include "viewers/hex/panels/marks_panel.h"
#include "viewers/hex/panels/status_strip.h"
#include "viewers/templates/manager_form.h"

namespace tessaro {
namespace {

using platform::sModifiers;

enum eText {
    kSearching = 21,
    kNotFound,
    kUnreadable = 24,
    kSaving = 30,
    kFollowDerivations = 73,
};
// Save errors take this text from the section "wyhex::hvposm", not from the viewer's own.
constexpr int kCannotSave = 20; // among the texts of the marks

constexpr sModifiers kCtrl{.control = true};
constexpr sModifiers kCtrlShift{.shift = true, .control = true};
constexpr sModifiers kCtrlShiftAlt{.shift = true, .control = true, .alt = true};

// A key of 0 stands for a command without a shortcut.
struct sKey {
    int key = 0;
    sModifiers held{};
    bool needsGrid = false; // the key means something else in an edit field
};

// Buttons stand in the order of their groups; the other items of a group are in the menu of item 0.
struct sButton {
    int group = 0;
    int item = 0;
    int hint = 0;
    eArt art{};
};

} // namespace

// The state that a command depends on. Has tests it, once to enable the buttons and once more
// before the command runs.
enum class cHexViewROCtl::eNeed {
    Nothing,
    Source,
    Data,
    TwoBytes,
    Storage,
    MappedData,
    Selection,
    SelectedNumber,
    EarlierLocation,
    LaterLocation,
    StepBack,
    StepOn,
    CurrentStructure,
    BoundStructure,
};

// One row ties a shortcut, a button and a condition to a function. A row may lack the shortcut or
// the button, and two rows may do the same thing: Ctrl+C copies only while the grid has the focus,
// Ctrl+Insert without that condition.
struct cHexViewROCtl::sCommand {
    sKey key;
    sButton button;
    eNeed need;
    void (*run)(cHexViewROCtl &);
    bool sHexViewOptions::*option = nullptr; // without which it is not there
};

// The lambdas capture nothing, so they can be plain function pointers in a constexpr table. Some
// count on their condition: the two steps dereference FindStepTarget without a test, because Run
// has asked Has just before. Each group with a button begins with its item 0, so AddButtons makes
// the button before the variants in its menu.
std::span<const cHexViewROCtl::sCommand> cHexViewROCtl::GetCommands()
{
    using enum eNeed;
    using enum platform::eKey;
    using cSelf = cHexViewROCtl &;
    using sOptions = sHexViewOptions;
    // clang-format off
    static constexpr sCommand kCommands[] = {
        {{kKeyBackspace, {}, true}, {10, 0, 0, eArt::ArrowLeft}, EarlierLocation,
         [](cSelf c) { c.GoToLocation(-1); }},
        {{kKeyBackspace, kCtrl, true}, {20, 0, 1, eArt::ArrowRight}, LaterLocation,
         [](cSelf c) { c.GoToLocation(1); }},
        {{'G', kCtrl}, {30, 0, 2, eArt::GoTo}, Data, [](cSelf c) { c.GoTo(); }},
        {{'L', kCtrl}, {30, 10, 3, eArt::Link}, SelectedNumber, [](cSelf c) { c.FollowLink(false); }},
        {{'L', kCtrlShift}, {30, 20, 4, eArt::LinkBigEndian}, SelectedNumber,
         [](cSelf c) { c.FollowLink(true); }},
        {{kKeyDown, kCtrl}, {35, 0, 5, eArt::GoToParent}, MappedData,
         [](cSelf c) { c.PostActionKind(kParentWanted); }, &sOptions::showGoToParent},
        {{kKeyUp, kCtrl}, {36, 0, 6, eArt::GoToResult}, Data,
         [](cSelf c) { c.PostActionKind(kResultWanted); }, &sOptions::showGoToResult},

        {{'D', kCtrl}, {40, 0, 7, eArt::Mark}, Data,
         [](cSelf c) { c.marks_->EditMark(uint64_t(c.grid_->GetCursor())); }},
        {{'P', kCtrlShift}, {40, 10, 8, eArt::Marks}, Nothing, [](cSelf c) { c.ShowPositions(false); }},
        {{'T', kCtrlShift}, {41, 0, 9, eArt::MarkPrevious}, StepBack,
         [](cSelf c) { c.grid_->GoToPosition(*c.FindStepTarget(-1)); }},
        {{'T', kCtrl}, {42, 0, 10, eArt::MarkNext}, StepOn,
         [](cSelf c) { c.grid_->GoToPosition(*c.FindStepTarget(1)); }},

        {{kKeyEquals, kCtrlShift}, {45, 0, 62, eArt::Structure}, Nothing, [](cSelf c) { c.ChooseStructure(); }},
        {{}, {45, 10, 63, eArt::StructureBound}, CurrentStructure, [](cSelf c) { c.BindCurrentStructure(); }},
        {{kKeyEquals, kCtrl}, {}, Nothing,
         [](cSelf c) { c.currentStructure_ ? c.BindCurrentStructure() : c.ChooseStructure(); }},
        {{kKeyMinus, kCtrl}, {45, 20, 64, eArt::StructureUnbound}, BoundStructure,
         [](cSelf c) { c.UnbindStructureAtCursor(); }},

        {{'F', kCtrl}, {50, 0, 11, eArt::Find}, Data, [](cSelf c) { c.Find(); }},
        {{kKeyF1 + 2}, {}, Data, [](cSelf c) { c.search_.pattern.IsEmpty() ? c.Find() : c.FindNext(); }},
        {{'R', kCtrl}, {60, 0, 12, eArt::SelectRange}, Data, [](cSelf c) { c.SelectRange(); }},

        {{'C', kCtrl, true}, {70, 0, 13, eArt::Copy}, Selection,
         [](cSelf c) { CopySelection(*c.grid_, eCopyAs::Raw); }},
        {{kKeyInsert, kCtrl}, {}, Selection, [](cSelf c) { CopySelection(*c.grid_, eCopyAs::Raw); }},
        {{'C', kCtrlShift, true}, {70, 10, 14, eArt::CopyText}, Selection,
         [](cSelf c) { CopySelection(*c.grid_, eCopyAs::Text); }},
        {{'U', kCtrl}, {70, 20, 15, eArt::CopyUnicode}, Selection,
         [](cSelf c) { CopySelection(*c.grid_, eCopyAs::Unicode); }},
        {{'U', kCtrlShift}, {70, 30, 16, eArt::CopyUtf8}, Selection,
         [](cSelf c) { CopySelection(*c.grid_, eCopyAs::Utf8); }},
        {{'H', kCtrl}, {70, 40, 17, eArt::CopyHex}, Selection,
         [](cSelf c) { CopySelection(*c.grid_, eCopyAs::HexText); }},
        {{'C', kCtrlShiftAlt, true}, {}, Selection, [](cSelf c) { CopySelection(*c.grid_, eCopyAs::HexList); }},
        {{'P', kCtrl}, {70, 50, 18, eArt::CopyPosition}, Data,
         [](cSelf c) { c.CopyTextToClipboard(FormatWideText(u"0x%llX", c.grid_->GetCursor())); }},

        {{kKeyF1 + 4}, {80, 0, 19, eArt::Refresh}, Data, [](cSelf c) { c.Refresh(); }},
        {{kKeyF1 + 5}, {}, Nothing, [](cSelf c) { c.FocusGrid(); }},
        {{'I', kCtrl}, {81, 0, 20, eArt::Inspector}, Nothing, [](cSelf c) { c.ToggleInspector(); }},
        {{'M', kCtrl}, {89, 0, 33, eArt::Pencil}, Source,
         [](cSelf c) { c.PostActionKind(kModifyWanted); }, &sOptions::showModifyCommand},

        {{'S', kCtrlShift}, {90, 0, 34, eArt::Floppy}, Data,
         [](cSelf c) { c.Save(AskSaveAsFile); }, &sOptions::showSaveCommands},
        {{kKeySlash, kCtrl}, {90, 10, 35, eArt::Split}, TwoBytes,
         [](cSelf c) { c.Save(AskSaveAsFragments); }, &sOptions::showSaveCommands},
        {{kKeyComma, kCtrl}, {90, 20, 36, eArt::Sparse}, Storage,
         [](cSelf c) { c.Save(AskSaveAsImage); }, &sOptions::showSaveCommands},
    };
    // clang-format on
    return kCommands;
}

bool cHexViewROCtl::IsPresent(const sCommand &command) const
{
    return !command.option || options_.*command.option;
}

// The size is tested before the source is used, so the pointer is not touched while there is no
// data.
bool cHexViewROCtl::Has(eNeed need) const
{
    const cRawGridDataProvider *source = grid_->GetSource();
    const int64_t size = grid_->GetDataSize();
    const int64_t selected = grid_->GetSelection().length;
    switch (need) {
        using enum eNeed;
    case Nothing:
        return true;
    case Source:
        return source != nullptr;
    case Data:
        return size > 0;
    case TwoBytes:
        return size > 1;
    case Storage:
        return size > 0 && source->GetProviderKind() == cRawGridDataProvider::eKind::Storage;
    case MappedData:
        return size > 0 && source->IsDirectlyMapped();
    case Selection:
        return selected > 0;
    case SelectedNumber:
        // FollowLink packs the selected bytes into 64 bits, which hold no more than eight.
        return selected > 0 && selected <= 8;
    case EarlierLocation:
    case LaterLocation:
        return grid_->HasRingPosition(need == LaterLocation ? 1 : -1);
    case StepBack:
    case StepOn:
        return FindStepTarget(need == StepOn ? 1 : -1).has_value();
    case CurrentStructure:
        return currentStructure_ != nullptr;
    case BoundStructure:
        return binder_->FindStructureAt(grid_->GetCursor()).has_value();
    }
    return false;
}

void cHexViewROCtl::AddButtons()
{
    for (const sCommand &command : GetCommands()) {
        const auto [group, item, hint, art] = command.button;
        // Group 0 marks a row that has a shortcut only.
        if (group == 0 || !IsPresent(command))
            continue;
        if (item == 0)
            toolbar_->SetButton(group, LangText(hint), int(art));
        else
            toolbar_->SetVariant(group, item, LangText(hint), int(art), true);
    }
}

void cHexViewROCtl::UpdateCommands()
{
    for (const sCommand &command : GetCommands()) {
        if (command.button.group != 0 && IsPresent(command))
            toolbar_->SetVariantEnabled(command.button.group, command.button.item, Has(command.need));
    }
}

// The last gate for shortcuts and buttons alike. A shortcut does not look at the button's state,
// so the condition has to be tested here again.
void cHexViewROCtl::Run(const sCommand &command)
{
    if (!IsBusy() && Has(command.need))
        command.run(*this);
}

// The focus goes back to the grid before the command runs, not after it, so that a command which
// moves the focus itself has the last word.
void cHexViewROCtl::RunButton(const cAppBarChild::cAppBarAction &pressed)
{
    FocusGrid();
    for (const sCommand &command : GetCommands()) {
        if (command.button.group == pressed.button && command.button.item == pressed.variant)
            return Run(command);
    }
}

// Whatever is not kGoToWanted opens the range form, so a caller must pass one of the two kinds, as
// HandlePanelAction does.
void cHexViewROCtl::RunRequest(int request)
{
    if (!IsBusy() && Has(eNeed::Data))
        request == kGoToWanted ? GoTo() : SelectRange();
}

bool cHexViewROCtl::KeyDown(int key, sModifiers held)
{
    // Both jobs are told to stop, whichever is running. No row of the table has Escape, so the key
    // then goes on to the base class.
    if (key == platform::kKeyEscape) {
        finder_->RequestStop();
        saver_->RequestStop();
    }
    // Ctrl+Down works with Shift and Alt held as well.
    const sModifiers counted = key == platform::kKeyDown ? sModifiers{.control = held.control} : held;
    for (const sCommand &command : GetCommands()) {
        // During a job no shortcut matches, and the key goes to the base class. Otherwise a
        // matching key is used up even if its condition fails: Ctrl+H with nothing selected copies
        // nothing, but does not travel on either.
        if (!IsBusy() && command.key.key == key && command.key.held == counted && IsPresent(command) &&
            (!command.key.needsGrid || grid_->IsOnFocusPath())) {
            Run(command);
            return true;
        }
    }
    return cChildElement::KeyDown(key, held);
}

// --- Moving

void cHexViewROCtl::FocusGrid()
{
    // ShowProgress disables the grid, so during a job this leaves the focus where it is.
    if (!grid_->IsOnFocusPath() && grid_->IsEnabled())
        grid_->RequestFocus();
}

void cHexViewROCtl::Refresh()
{
    // The cache has to go first, or the redraw could be served with the old bytes. There must be a
    // source: both ways here ask for data beforehand.
    grid_->GetSource()->DropCache();
    UpdateAll();
}

// A move along the ring posts nothing, so HandleGridAction does not hear of it and the status and
// buttons are updated here.
void cHexViewROCtl::GoToLocation(int step)
{
    grid_->GoToRingPosition(step);
    UpdateStatus();
    UpdateCommands();
}

void cHexViewROCtl::GoTo(std::optional<uint64_t> preset)
{
    if (const std::optional<sGoTo> target =
            RunGotoForm(*this, grid_->GetCursor(), grid_->GetDataSize(), preset)) {
        // The step is kept for FindStepTarget. It decides whether the two step buttons are
        // enabled, so they are updated even if the cursor stays in place. A cancelled form leaves
        // the old step.
        step_ = target->step;
        grid_->GoToPosition(target->position);
        UpdateCommands();
    }
}

// Reads the selected bytes as a number and offers it in the form instead of jumping at once. The
// bytes 10 20 00 00 are turned round to 00 00 20 10 and give 0x2010; as big endian they stay in
// order and give 0x10200000.
void cHexViewROCtl::FollowLink(bool isBigEndian)
{
    const cGridCell::sSelection &selection = grid_->GetSelection();
    std::vector<uint8_t> bytes = ReadInspectedBytes(*grid_->GetSource(), selection, grid_->GetCursor());
    // Fewer bytes would make a different number, so the link is given up.
    if (std::ssize(bytes) < selection.length)
        return cCustomForm::ShowError(*this, LangText(kUnreadable));
    if (!isBigEndian)
        std::ranges::reverse(bytes);
    uint64_t link = 0;
    for (const uint8_t byte : bytes)
        link = link << 8 | byte;
    GoTo(link);
}

// With 256 bytes, the cursor at 200 and a step of 100, back gives 100; forward would be 300, past
// the end, and gives nothing. A step of 0 has no target in either direction.
std::optional<int64_t> cHexViewROCtl::FindStepTarget(int direction) const
{
    const int64_t target = grid_->GetCursor() + direction * step_;
    return step_ != 0 && target >= 0 && target < grid_->GetDataSize() ? std::optional(target) : std::nullopt;
}

void cHexViewROCtl::SelectRange()
{
    if (const auto range = RunSelectionRangeForm(*this, grid_->GetCursor(), grid_->GetDataSize())) {
        // The move clears the selection, so it has to come before the range is selected.
        grid_->GoToPosition(range->start);
        grid_->SelectRange(range->start, range->length);
    }
}

// --- Structures

void cHexViewROCtl::ChooseStructure()
{
    const sStructChoice choice = RunStructManager(*this);
    if (choice.applied) {
        currentStructure_ = choice.applied;
        BindCurrentStructure();
    }
    // New structures may fit blocks that are in the cache already. Dropping it makes these load
    // again and pass through OnBlockLoaded, which assigns structures.
    if (choice.hasImported && sheet_->AssignsAutomatically() && Has(eNeed::Data))
        Refresh();
}

void cHexViewROCtl::BindCurrentStructure()
{
    // The callers make sure that there is a current structure. The question comes only if it has
    // derivations and there is data to follow them in; without a Yes the structure is bound alone.
    const bool follows = Has(eNeed::Data) && !currentStructure_->derivations.empty() &&
                         cCustomForm::AskConfirm(*this, LangText(kFollowDerivations));
    if (follows)
        binder_->BindWithDerivedAt(currentStructure_, grid_->GetCursor());
    else
        binder_->BindStructureAt(currentStructure_, grid_->GetCursor());
    UpdateAll();
}

void cHexViewROCtl::UnbindStructureAtCursor()
{
    binder_->UnbindStructureAt(grid_->GetCursor());
    UpdateAll();
}

// --- Searching

void cHexViewROCtl::Find()
{
    // The selection is copied before the form opens.
    const auto [start, length] = grid_->GetSelection();
    std::optional<sFindRequest> request = RunFindForm(*this, length > 0);
    if (!request)
        return;
    search_ = std::move(request->search);
    // The selection wins over the cursor. Otherwise, with 1000 bytes and the cursor at 300, a
    // forward search covers 300 up to 1000 and a backward one 0 up to 300.
    if (request->isInSelection)
        StartSearch(start, start + length);
    else if (search_.isForward)
        StartSearch(grid_->GetCursor(), grid_->GetDataSize());
    else
        StartSearch(0, grid_->GetCursor());
}

void cHexViewROCtl::FindNext()
{
    const int64_t cursor = grid_->GetCursor();
    const cGridCell::sSelection &selection = grid_->GetSelection();
    // The search keeps to the selection while the cursor is inside it, and takes in all the data
    // otherwise.
    const auto [start, length] =
        selection.Contains(cursor) ? selection : cGridCell::sSelection{0, grid_->GetDataSize()};
    // With 0 OnSearchEnded sets no marks. The value stays in search_ until Find replaces the
    // request.
    search_.mostHits = 0;
    // The cursor may stand on the last hit. Starting at the cursor itself would find that one
    // again, so after a hit at 300 the search goes on at 301.
    if (search_.isForward)
        StartSearch(cursor + 1, start + length);
    else
        StartSearch(start, cursor);
}

void cHexViewROCtl::StartSearch(int64_t first, int64_t end)
{
    if (finder_->Start(LangText(kSearching), search_, grid_->GetSource()->Clone(), first, end))
        return ShowProgress(*finder_);
    // ShowProgress has not run yet, so the grid and toolbar are still enabled and there is only
    // the finder to hide.
    finder_->Hide();
    cCustomForm::ShowError(*this, LangText(kUnreadable));
}

void cHexViewROCtl::OnSearchEnded(const cFindPatternChild::cFoundPatAction &found)
{
    // This comes first so that the grid is enabled and has its full height again before the cursor
    // moves and the page is centred on it.
    HideProgress(*finder_);
    PostActionKind(kSearchEnded);
    if (found.hits.empty()) {
        // A search that was stopped ends without a message, since it cannot say that there is
        // nothing.
        if (!found.wasStopped)
            cCustomForm::ShowInformation(*this, LangText(kNotFound));
        return;
    }
    // The last hit gets the cursor. ShowPositions below selects the mark at the cursor, so both
    // the move and the new marks must precede it.
    grid_->GoToPosition(found.hits.back());
    if (search_.mostHits != 0)
        marks_->AddMarks(found.hits, search_.label);
    if (found.hits.size() > 1)
        ShowPositions(true);
}

// --- Saving

void cHexViewROCtl::Save(std::optional<sSaveOrder> (*ask)(cChildElement &, const sSavedData &))
{
    // Before a target is made, which may replace a file.
    std::unique_ptr<cRawGridDataProvider> source = grid_->GetSource()->Clone();
    if (!source)
        return cCustomForm::ShowError(*this, LangText(kUnreadable));
    std::optional<sSaveOrder> order =
        ask(*this, {grid_->GetDataSize(), grid_->GetSelection(), sourcePartition_});
    if (!order)
        return;
    // A failed start takes the same way out as a finished job: OnSaveEnded reads the result and
    // shows what went wrong.
    if (saver_->Start(LangText(kSaving), std::move(source), std::move(*order)))
        ShowProgress(*saver_);
    else
        OnSaveEnded();
}

void cHexViewROCtl::OnSaveEnded()
{
    HideProgress(*saver_);
    // Results other than these three end without a message.
    const eSaved result = saver_->GetResult();
    if (result == eSaved::ReadFailed)
        cCustomForm::ShowError(*this, LangText(kUnreadable));
    else if (result == eSaved::WriteFailed || result == eSaved::NoTarget)
        cCustomForm::ShowError(*this, HexText(kCannotSave, "wyhex::hvposm"));
}

} // namespace tessaro
