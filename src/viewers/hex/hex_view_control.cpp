// The parts of the hex viewer, and how they learn of each other's changes.

#include "viewers/hex/hex_view_control.h"

#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "gui/controls/panels/splitter_child.h"
#include "viewers/hex/panels/hex_property_sheet.h"
#include "viewers/hex/panels/marks_panel.h"
#include "viewers/hex/panels/status_strip.h"

#include <cmath>

namespace tessaro {
namespace {

enum ePane { kGridPane = 1, kSidePane };

// A negative number in a place counts back from the far edge, with -1 as the edge itself. This is
// why 1 is added to the heights below: -(36 + 1) leaves 36 free.
constexpr sPlace kWhole{0, 0, -1, -1};
constexpr int kProgressHeight = 36;
constexpr uint32_t kBandColour = 0x9A6F24;
constexpr int kSegmentLayer = -10;
constexpr sByteColours kSegmentColours{0xF0D2D0, 0};

int GetStatusHeight(const sHexViewOptions &options)
{
    // A scale of 1 gives 42. From 0.5 down it stays at 21. The constructor and OnInit both ask
    // here, so that the strip and the space left for it agree.
    return std::max(21, int(std::lround(42 * options.statusScale)));
}

} // namespace

// The order counts. The binder needs the grid's layers, the property sheet needs the grid and the
// binder, and UpdateAll at the end uses the toolbar, sheet, status strip and binder, so all of
// them must exist by then.
cHexViewROCtl::cHexViewROCtl(const sHexViewOptions &options) : options_(options)
{
    SetBackColour(kHexPaper);
    toolbar_ = &AddChild(std::make_unique<cAppBarChild>());
    DressHexBar(*toolbar_, options.toolbarScale);
    AddButtons();

    splitter_ = &AddChild(std::make_unique<cSplitterChild>());
    cPanelChild &gridPane = *splitter_->SetPane(kGridPane, std::make_unique<cPanelChild>(), 1);
    grid_ = &gridPane.AddAnchoredChild(std::make_unique<cHexViewChild>(), kWhole);
    grid_->SetCodePage(int(GetHexSettings().GetNumber(settings::kHexCodePage)));
    binder_.emplace(grid_->GetLayers());
    constexpr sPlace kBelowGrid{0, -(kProgressHeight + 1), -1, kProgressHeight};
    // Finder and saver share one strip at the foot of the grid's pane and begin hidden.
    // ShowProgress shortens the grid to make room for the one that runs.
    finder_ = &gridPane.AddAnchoredChild(std::make_unique<cFindPatternChild>(), kBelowGrid);
    saver_ = &gridPane.AddAnchoredChild(std::make_unique<cBoundDataSaver>(), kBelowGrid);
    finder_->Hide();
    saver_->Hide();

    cPanelChild &sidePane = *splitter_->SetPane(kSidePane, std::make_unique<cPanelChild>(), 1);
    sidePane.SetBackColour(kHexPaper);
    sheet_ =
        &sidePane.AddAnchoredChild(std::make_unique<cHexPropertySheet>(*grid_, *binder_), {0, 18, -1, -19});
    // The three views of the side pane lie on top of each other; ShowInSidePane leaves one of them
    // visible.
    marks_ = &sidePane.AddAnchoredChild(std::make_unique<cPosManagerPanel>(), kWhole);
    segments_ = &sidePane.AddAnchoredChild(std::make_unique<cRangeManagerPanel>(), kWhole);
    marks_->Hide();
    segments_->Hide();
    OpenSidePane(options.showSidePane);

    const int band = options.bottomBandHeight;
    const int strip = GetStatusHeight(options);
    status_ =
        &AddAnchoredChild(std::make_unique<cPanStatusChild>(strip), {0, -(strip + band + 1), -1, strip});
    if (band > 0)
        AddAnchoredChild(std::make_unique<cPanelChild>(), {0, -(band + 1), -1, band})
            .SetBackColour(kBandColour);
    UpdateAll();
}

void cHexViewROCtl::OnInit()
{
    const int top = toolbar_->GetBarHeight();
    toolbar_->SetPlace({0, 0, -1, top});
    // With a bar of 40, a status strip of 21 and no band, the number is -62: the splitter gets the
    // whole height less 61.
    splitter_->SetPlace({0, top, -1, -(top + GetStatusHeight(options_) + options_.bottomBandHeight + 1)});
}

// A null source is refused and the old one stays. The grid becomes the owner, while the binder
// gets a bare pointer, so filter and binder are set up before the source is moved away.
bool cHexViewROCtl::SetDataSource(std::unique_ptr<cRawGridDataProvider> source, int64_t blockSize)
{
    if (!source)
        return false;
    const bool isFirst = !grid_->GetSource();
    source->SetCacheFilter(this);
    binder_->SetDataSource(source.get());
    grid_->SetDataProvider(std::move(source));
    // The setting says decimal and the grid asks for hexadecimal, hence the negation.
    grid_->SetHexAddresses(!GetHexSettings().GetFlag(settings::kHexDecimalPositions));
    grid_->GetLayers().ClearLayersBelow500();
    sheet_->ShowSource(blockSize);
    // Only the first source brings the focus to the grid; a later one leaves it where the user has
    // it.
    if (isFirst)
        FocusGrid();
    UpdateAll();
    return true;
}

void cHexViewROCtl::SetSourcePartition(const sPartRecord *source)
{
    sourcePartition_ = source;
    marks_->SetSourcePartition(source);
}

// --- Keeping all up to date

void cHexViewROCtl::UpdateStatus()
{
    status_->ShowStatus(*grid_);
    sheet_->ShowStatus();
}

void cHexViewROCtl::UpdateAll()
{
    grid_->Invalidate();
    // The sheet must forget its values before UpdateStatus has it show them, or they could be the
    // old ones.
    sheet_->ForgetValues();
    UpdateStatus();
    UpdateCommands();
}

void cHexViewROCtl::OnBlockLoaded(int64_t start, cByteView bytes)
{
    // The action goes to this control itself, and HandleAction updates the view on its arrival
    // rather than in the middle of loading a block.
    if (sheet_->AssignsAutomatically() && binder_->AutoAssignStructures(start, bytes))
        PostDirectAction(std::make_shared<cChildAction>(kStructuresAssigned));
}

void cHexViewROCtl::OnBytesLate()
{
    // Only the first late read schedules the job; the flag holds back the others until kStatusDue
    // arrives. HandleAction then clears it and redraws everything, not just the status.
    if (!std::exchange(areBytesLate_, true))
        statusJob_.Schedule();
}

void cHexViewROCtl::ChooseCodePage(int index)
{
    // An unknown index, or a code page that the grid refuses, leaves the setting alone.
    if (const std::optional<int> codePage = CodePageAtIndex(index);
        codePage && grid_->SetCodePage(*codePage)) {
        GetHexSettings().SetUInt32(settings::kHexCodePage, uint32_t(*codePage));
        GetHexSettings().Save();
    }
    UpdateStatus();
}

// --- The side pane

// A quarter of the width; in a small window up to half, so that the labels and a date with its time fit.
void cHexViewROCtl::OpenSidePane(bool isOpen)
{
    constexpr int kLeastWidth = 300;
    // The share is in thousandths: a width of 2000 gives 150, raised to 250, one of 800 gives 375,
    // and one of 500 gives 600, cut to 500. A width of 0, before there is a layout, must not
    // become a divisor.
    const int share = GetWidth() > 0 ? std::clamp(1000 * kLeastWidth / GetWidth(), 250, 500) : 250;
    splitter_->SetPaneSize(kGridPane, isOpen ? 1000 - share : 1000);
    splitter_->SetPaneSize(kSidePane, isOpen ? share : 0);
}

// Asking for the view that is shown already closes the side pane. One that was dragged very narrow or very
// wide gets its usual width again instead.
void cHexViewROCtl::ShowInSidePane(cChildElement &view, bool keepsOpen)
{
    const int side = splitter_->GetPaneSize(kSidePane);
    const int percent = 100 * side / std::max(side + splitter_->GetPaneSize(kGridPane), 1);
    // This has to be known before the loop below changes which view is visible.
    const bool isOpen = view.IsVisible() && percent >= 15 && percent <= 65;
    for (const std::unique_ptr<cChildElement> &other : view.GetParent()->GetChildren())
        other->Show(other.get() == &view);
    // An open view stays as it is if it is to be kept, and closes otherwise. One that was not
    // open, or had an odd width, is opened at the usual width.
    if (!isOpen || !keepsOpen)
        OpenSidePane(!isOpen);
    FocusGrid();
}

void cHexViewROCtl::ToggleInspector() { ShowInSidePane(*sheet_, false); }

void cHexViewROCtl::ShowPositions(bool keepsOpen)
{
    ShowInSidePane(*marks_, keepsOpen);
    marks_->SelectMarkAt(uint64_t(grid_->GetCursor()));
}

void cHexViewROCtl::ShowSegments(cHexSegments segments, std::shared_ptr<cSegmentListObject> list)
{
    segments_->SetSegments(std::move(segments), std::move(list));
    ShowInSidePane(*segments_, true);
}

void cHexViewROCtl::ShowSegment(sHexSegment segment)
{
    cHexViewCellColorProvider &layer = grid_->GetLayers().GetLayer(kSegmentLayer);
    // The old segment loses its colours even if the new one has no position, in which case the
    // cursor stays too.
    layer.RemoveDef(0);
    if (segment.physical >= 0) {
        layer.SetRepeatedDef(kSegmentColours, segment.size);
        layer.Place(segment.physical, 0);
        grid_->GoToPosition(segment.physical);
    }
    grid_->Invalidate();
}

// --- Jobs

void cHexViewROCtl::ShowProgress(cChildElement &progress)
{
    grid_->SetPlace({0, 0, -1, -(kProgressHeight + 1)});
    grid_->Disable();
    toolbar_->Disable();
    progress.RequestFocus(); // or Escape might not come here
}

void cHexViewROCtl::HideProgress(cChildElement &progress)
{
    progress.Hide();
    grid_->SetPlace(kWhole);
    // FocusGrid passes over a disabled grid, so enabling it comes first.
    grid_->Enable();
    toolbar_->Enable();
    FocusGrid();
}

// --- Actions

bool cHexViewROCtl::HandleGridAction(const cChildAction &action)
{
    switch (action.kind) {
    case cHexViewChild::kByteTyped:
        // A typed byte changes the values in the sheet, whereas a move or a selection needs only
        // the status. That is left to the job, but the buttons are updated at once.
        sheet_->ForgetValues();
        [[fallthrough]];
    case cHexViewChild::kCursorMoved:
    case cHexViewChild::kSelectionChanged:
        statusJob_.Schedule();
        UpdateCommands();
        return true;
    case cHexViewChild::kNotationToggled:
        StoreHexFlag(settings::kHexDecimalPositions, !grid_->HasHexAddresses());
        UpdateAll();
        return true;
    default:
        // A wish to undo is taken without effect; other kinds go on to the base class.
        return action.kind == cHexViewChild::kUndoRequested;
    }
}

bool cHexViewROCtl::HandlePanelAction(const cChildElement &origin, const cChildAction &action)
{
    // Actions with a type of their own are told apart by it. The saver and the toolbar are
    // recognised by origin and kind together, which is also what permits the static cast for a
    // pressed button.
    if (const auto *goTo = dynamic_cast<const cHexListPanel::cGoToAction *>(&action))
        grid_->GoToPosition(goTo->position);
    else if (const auto *selected = dynamic_cast<const cRangeManagerPanel::cSelRangeAction *>(&action))
        ShowSegment(selected->segment);
    else if (const auto *save = dynamic_cast<const cRangeManagerPanel::cSaveRequest *>(&action))
        PostAction(std::make_shared<cSaveFragsRequest>(kSaveSegmentsWanted, save->list));
    else if (const auto *codePage = dynamic_cast<const cCodePageAction *>(&action))
        ChooseCodePage(codePage->index);
    else if (const auto *found = dynamic_cast<const cFindPatternChild::cFoundPatAction *>(&action))
        OnSearchEnded(*found);
    else if (&origin == saver_ && action.kind == cBoundDataSaver::kFinished)
        OnSaveEnded();
    else if (&origin == toolbar_ && action.kind == cAppBarChild::kCommand)
        RunButton(static_cast<const cAppBarChild::cAppBarAction &>(action));
    else if (action.kind == kGoToWanted || action.kind == kRangeWanted)
        RunRequest(action.kind);
    else
        return false;
    return true;
}

bool cHexViewROCtl::HandleAction(cChildElement &origin, cChildAction &action)
{
    // Of its own actions the control handles these two. Others that it posts, such as kSearchEnded
    // or kParentWanted, go to the base class and are not mistaken for those of a panel.
    if (&origin == this && action.kind == kStatusDue)
        std::exchange(areBytesLate_, false) ? UpdateAll() : UpdateStatus();
    else if (&origin == this && action.kind == kStructuresAssigned)
        UpdateAll();
    else if (&origin == this ||
             !(&origin == grid_ ? HandleGridAction(action) : HandlePanelAction(origin, action)))
        return cChildElement::HandleAction(origin, action);
    return true;
}

} // namespace tessaro
