// The elements of the explorer, and which of them are shown when.

#include "app/steps/common/placeholder_panels.h"
#include "app/steps/explorer/explorer_tab.h"
#include "app/steps/explorer/file_list.h"
#include "app/steps/explorer/folder_tree.h"
#include "app/steps/explorer/navi_bar.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/controls/panels/splitter_child.h"
#include "scan/store/virtual_rfs.h"
#include "viewers/preview/ctx_preview_window.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText {
    kRecover = 3,
    kPreviousFolder = 24,
    kSearchCue = 25,
    kSelectAll = 29,
    kDeselectAll = 30,
    kEncoding = 31,
    kClose = 37,
    kFirstViewMode = 38
};

cLinkElement &AddPictureLink(cChildElement &parent, const sPlace &place)
{
    cLinkElement &link = parent.AddAnchoredChild(std::make_unique<cLinkElement>(), place);
    link.SetColours(0, palette::kBody, palette::kBody);
    return link;
}

// Files that are known by their content have no names from the disk, and a search keeps those that it found.
bool HasEncoding(const cVFS &fileSystem)
{
    const auto *found = dynamic_cast<const cVirtualRFS *>(&fileSystem);
    return found ? found->GetScannedType() != eFsType::Unknown : fileSystem.GetTypeCode() != eFsType::Search;
}

} // namespace

void cNVWExplorerTab::OnInit()
{
    cWizardStep::OnInit();
    for (int text = kFirstViewMode; cNVWSelButton * &button : modeButtons_)
        button = &GetBody().AddChild(std::make_unique<cNVWSelButton>(LangText(text++)));
    BuildFileArea();
    noFiles_ = &GetBody().AddChild(std::make_unique<cNoFilesChild>());
    noFiles_->ShowMore(!GetWizard().IsForAllDisks());
    preview_ = &GetBody().AddAnchoredChild(std::make_unique<cCtxPreviewWindow>(), GetSidePanelPlace());
    preview_->Hide();

    deselectAll_ = &AddFooterButton(eRoundPicture::DeselectAll, LangText(kDeselectAll));
    selectAll_ = &AddFooterButton(eRoundPicture::SelectAll, LangText(kSelectAll));
    encoding_ = &AddFooterButton(eRoundPicture::Encoding, LangText(kEncoding));
    close_ = &AddFooterButton(eRoundPicture::Close, LangText(kClose));
    next_ = &AddMainButton(LangText(kRecover));
    ForgetTree();
    OnResized();
}

void cNVWExplorerTab::BuildFileArea()
{
    splitter_ = &GetBody().AddAnchoredChild(std::make_unique<cSplitterChild>(), {20, 65, -340, -110});
    splitter_->SetBarWidth(7);
    splitter_->SetColours(palette::kSeparator, palette::kBody);
    tree_ = splitter_->SetPane(1, std::make_unique<cNVWExTree>(), 270);
    cPanelChild &panel = *splitter_->SetPane(2, std::make_unique<cPanelChild>(), 575);
    tree_->SetMinSize({200, 0});
    panel.SetMinSize({200, 0});
    panel.SetColours(palette::kBody, palette::kBody);

    info_ = &panel.AddAnchoredChild(std::make_unique<cStaticElement>(), {0, 100, -1, 20});
    info_->SetColours(palette::kAccent, palette::kBody, palette::kBody);
    info_->SetFont(GetWizardSubtitleFont());
    info_->SetAlignment(eAlign::Centre);
    list_ = &panel.AddAnchoredChild(std::make_unique<cNVWFileListView>(), {0, 0, -10, -41});
    BuildSearchField(panel);

    backLink_ = &AddPictureLink(GetBody(), {25, -35, 24, 24});
    backLink_->SetHint(LangText(kPreviousFolder));
    naviBar_ = &GetBody().AddAnchoredChild(std::make_unique<cNVWNaviBar>(), {50, -35, -71, 24});
}

void cNVWExplorerTab::BuildSearchField(cChildElement &panel)
{
    searchField_ = &panel.AddAnchoredChild(std::make_unique<cEditChild>(), {10, -26, -48, 24});
    searchField_->SetFontSpec(6, 17);
    searchField_->SetCueFontSpec(6, 17);
    searchField_->SetCueText(LangText(kSearchCue));
    searchLink_ = &AddPictureLink(panel, {-38, -27, 32, 26});
}

void cNVWExplorerTab::OnResized()
{
    cWizardStep::OnResized();
    if (!noFiles_)
        return;
    // In a low window the text needs all the room that the help leaves.
    const bool isLow = GetHeight() < 650;
    const int width = isLow ? std::min(GetWidth() - 360, 700) : std::clamp(GetWidth() - 550, 400, 700);
    noFiles_->SetPlace({(GetWidth() - 310 - width) / 2, isLow ? 5 : 70, width, isLow ? -10 : -80});
}

// When the file area is hidden, the notice that there are no files takes its place.
void cNVWExplorerTab::ShowFileArea(bool isShown)
{
    for (cChildElement *element :
         std::initializer_list<cChildElement *>{splitter_, naviBar_, backLink_, selectAll_, encoding_, next_})
        element->Show(isShown);
    deselectAll_->Hide();
    noFiles_->Show(!isShown);
    LayOutFooter();
}

// Where there is nothing to choose from, one button tells what kind the files are.
void cNVWExplorerTab::ShowModeButtons(bool hasLostFiles, bool hasAvailableFiles)
{
    const bool isShown[] = {hasLostFiles, hasAvailableFiles, hasLostFiles && hasAvailableFiles};
    int x = 23;
    for (size_t mode = 0; mode < modeButtons_.size(); ++mode) {
        cNVWSelButton &button = *modeButtons_[mode];
        button.Show(isShown[mode]);
        button.SetToggle(hasLostFiles ? eViewMode(mode) == marks_.view.GetViewMode() : isShown[mode]);
        button.SetPlace({x, 20, button.GetPreferredWidth(), cNVWSelButton::kHeight});
        x += isShown[mode] ? button.GetPreferredWidth() : 0;
    }
}

// "Select all" and "Clear the selection" share one place, and hand the focus to each other.
void cNVWExplorerTab::ShowSelectAllButton(bool selects)
{
    const bool hasFocus = selectAll_->HasFocus() || deselectAll_->HasFocus();
    selectAll_->Show(selects);
    deselectAll_->Show(!selects);
    if (hasFocus)
        (selects ? selectAll_ : deselectAll_)->RequestFocus();
    LayOutFooter();
}

void cNVWExplorerTab::ShowWork()
{
    const bool isSearching = work_ == eWork::Searching;
    const bool hasRows = list_->GetItemCount() > 0;
    tree_->Enable(!IsBusy());
    naviBar_->Enable(!IsBusy());
    list_->Enable(!IsBusy());
    list_->Show(hasRows && work_ != eWork::Filling);
    const bool hasNote = hasRows && !IsBusy() && FindNote();
    info_->Show((!hasRows || hasNote) && !IsBusy());
    info_->SetPlace(hasNote ? sPlace{0, -58, -1, 20} : sPlace{0, 100, -1, 20});
    list_->SetPlace({0, 0, -10, hasNote ? -63 : -41});

    // After a search in vain the text stays, to be corrected.
    if (!IsBusy()) {
        const bool canSearch = hasRows || !searchField_->GetTextView().empty();
        searchField_->Show(canSearch);
        searchLink_->Show(canSearch);
    }
    searchField_->Enable(!IsBusy());
    searchLink_->Enable(!IsBusy() || isSearching);
    searchLink_->SetPicture(GetArtwork(isSearching ? eArt::SearchStop : eArt::SearchLink));

    const bool canGoBack = !IsBusy() && history_.size() > 1;
    backLink_->Enable(canGoBack);
    backLink_->SetPicture(GetArtwork(canGoBack ? eArt::BackLink : eArt::BackLinkDisabled));
    // One file system that shows nothing has nothing to select, nor has a search in vain.
    selectAll_->Enable(
        hasRows || IsBusy() || !listed_ ||
        (searchField_->GetTextView().empty() && (listed_->GetParent() || marks_.GetRoots().size() > 1)));
    encoding_->Enable(listed_ && HasEncoding(*listed_->GetFolder().fileSystem));
}

} // namespace tessaro
