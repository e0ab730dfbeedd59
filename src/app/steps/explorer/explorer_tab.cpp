#include "app/steps/explorer/explorer_tab.h"

#include "app/steps/common/chosen_settings.h"
#include "app/steps/common/placeholder_panels.h"
#include "app/steps/common/save_single_file.h"
#include "app/steps/common/scanned_types.h"
#include "app/steps/explorer/encoding_form.h"
#include "app/steps/explorer/file_list.h"
#include "app/steps/explorer/folder_tree.h"
#include "app/steps/explorer/navi_bar.h"
#include "app/widgets/wizard_message.h"
#include "base/text/format.h"
#include "gui/controls/fields/edit_child.h"
#include "viewers/preview/ctx_preview_window.h"
#include "viewers/preview/hybrid_viewer_form.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText {
    kAskGoBack = 4,
    kEmptyFolder = 23,
    kNothingFound = 26,
    kSearchResults = 27,
    kSearchedFor = 28,
    kUnreadableFolder = 41,
    kFirstSearchResults = 42,
    kIncompleteFolder = 43,
    kAskForgetTicks = 44,
    kLastFilesMissing = 45,
    kReadingFolder = 46,
    kOtherProgram = 47,
    kNothingFoundHere = 48
};

// An action of the explorer to itself, also while a listing takes long. It says only that there may be
// something to do, so one that comes late does no harm.
constexpr int kWorkNews = kTick;

constexpr size_t kLongestHistory = 256;

// As long as the UI thread may do one thing without people noticing.
constexpr std::chrono::milliseconds kMoment{20};
// And as long as they look at an empty pane without wondering.
constexpr std::chrono::seconds kPatience{1};

} // namespace

cNVWExplorerTab::cNVWExplorerTab(cWizard &wizard)
    : cWizardStep(wizard, eStep::Explorer), listing_([this] { PostActionKind(kWorkNews); }),
      search_([this] { PostActionKind(kWorkNews); })
{
}

void cNVWExplorerTab::ShowResults(cScanResultList &results, sPartRecord &area)
{
    results_ = &results;
    area_ = &area;
    // Nothing on a FAT volume tells in which code page its short names are.
    cVFS *own = area.Find<cVFS>();
    if (own && (own->GetTypeCode() == eFsType::Fat || own->GetTypeCode() == eFsType::Fat32))
        own->SetCodePage(GetChosenCodePages().forDos);
    RebuildTree(true);
}

void cNVWExplorerTab::DropState()
{
    ForgetTree();
    results_ = nullptr;
    area_ = nullptr;
}

// --- What people do

bool cNVWExplorerTab::OnKeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyBackspace)
        return cWizardStep::OnKeyDown(key, held);
    if (CanAct())
        GoBack();
    return true;
}

cChildElement *cNVWExplorerTab::GetMainElement() const { return list_; }

bool cNVWExplorerTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    const bool isOwnKind = action.kind > kFocusRequested;
    if (&origin == this && action.kind == kWorkNews) {
        CarryOnWork();
    } else if (&origin == tree_ && isOwnKind) {
        HandleTreeAction(action);
    } else if (&origin == list_ && isOwnKind) {
        HandleListAction(action);
    } else if (&origin == preview_ && action.kind == cCtxPreviewWindow::kSaveRequested) {
        SaveSingleFile(*this, preview_->GetObject());
    } else if (&origin == searchField_ && action.kind == cEditChild::kEntered) {
        if (CanAct())
            StartSearchFromQueryText();
    } else if (const auto *name = dynamic_cast<const cNVWNaviBar::cButtonPressAction *>(&action)) {
        if (const std::vector<sNVWExNode *> path = GetPath(); CanAct() && name->level < path.size())
            StartListing(*path[name->level]);
    } else if (action.kind != kPressed || !HandleButton(origin)) {
        return cWizardStep::HandleAction(origin, action);
    }
    return true;
}

// False for a button that the step's frame handles.
bool cNVWExplorerTab::HandleButton(const cChildElement &button)
{
    const auto mode = size_t(std::ranges::find(modeButtons_, &button) - modeButtons_.begin());
    if (&button == close_) {
        CloseWizard();
    } else if (&button == searchLink_ && work_ == eWork::Searching) {
        search_.RequestStop();
    } else if (!CanAct() || !listed_) {
        return false;
    } else if (mode < modeButtons_.size()) {
        if (!modeButtons_[mode]->IsToggled() && MayForgetTicks() && CanAct()) {
            marks_.view.SetViewMode(eViewMode(mode));
            RebuildTree(false);
        }
    } else if (&button == next_) {
        ShowInPreview(nullptr);
        list_->StopForecasts();
        GetWizard().GoToCopyDefinition();
    } else if (&button == searchLink_) {
        StartSearchFromQueryText();
    } else if (&button == backLink_) {
        GoBack();
    } else if (&button == selectAll_ || &button == deselectAll_) {
        SetAllChecks(&button == selectAll_);
    } else if (&button == encoding_) {
        ChooseFileNameEncoding();
    } else {
        return false;
    }
    return true;
}

void cNVWExplorerTab::HandleTreeAction(const cChildAction &action)
{
    const auto *onItem = dynamic_cast<const cNVWExTree::cTreeItemAction *>(&action);
    if (!onItem || !IsVisible())
        return;
    sNVWExNode &node = cNVWExTree::NodeOf(onItem->item);
    if (action.kind == cNVWExTree::kItemChecked) { // no job looks at the ticks
        marks_.SetTreeCheck(node, node.GetState() != eCheckState::Checked);
        ShowChecks(work_ != eWork::Searching);
    } else if (action.kind == cNVWExTree::kItemSelected || action.kind == cNVWExTree::kItemActivated) {
        const bool isShown = &node == listed_ && list_->GetItemCount() > 0; // not after a search in vain
        if (!IsBusy() && !isShown)
            StartListing(node);
    }
}

void cNVWExplorerTab::HandleListAction(const cChildAction &action)
{
    if (action.kind == cListViewChild::kBackRequested && CanAct())
        return GoBack();
    const auto *onItem = dynamic_cast<const cListViewChild::cListViewItemAction *>(&action);
    if (!onItem || !CanAct() || !listed_)
        return;
    const cFSObject *object = list_->FindObject(onItem->id);
    if (const auto *checked = dynamic_cast<const cListViewChild::cListViewItemChecked *>(&action)) {
        for (int item = 0; checked->isForAllRows && item < list_->GetItemCount(); ++item)
            OnListRowChecked(item);
        OnListRowChecked(checked->id);
        ShowChecks(false);
    } else if (action.kind == cListViewChild::kSelectionChanged) {
        ShowInPreview(object && !object->IsFolder() ? object : nullptr);
    } else if (action.kind == cListViewChild::kItemActivated && object) {
        if (sNVWExNode *folder = listed_->FindChild(sEntryKey(*object)))
            StartListing(*folder);
        else
            OpenHybridViewer(*this, object);
    }
}

void cNVWExplorerTab::OnBack()
{
    if (IsBusy())
        return;
    const bool losesResults = GetWizard().HasScanResults() && !noFiles_->IsVisible();
    if (losesResults ? AskWizardQuestion(*this, LangText(kAskGoBack)) : MayForgetTicks())
        GetWizard().ReturnToSelection();
}

// They may be the work of an hour.
bool cNVWExplorerTab::MayForgetTicks()
{
    return !marks_.IsAnythingChecked() || AskWizardQuestion(*this, LangText(kAskForgetTicks));
}

bool cNVWExplorerTab::CanCloseSelf()
{
    if (IsVisible() && !AskToClose())
        return false;
    listing_.RequestStop();
    search_.RequestStop();
    return true;
}

// --- The preview

// The file that is selected, which stays where it is until the next call. Null for none: also before any job
// starts, before the later steps begin, and before a file system goes.
void cNVWExplorerTab::ShowInPreview(const cFSObject *file)
{
    preview_->SetObject(file);
    if (file)
        ShowSidePanel(*preview_);
    else
        ShowHelp();
}

// --- The tree

// Each thing is dropped before what it points to: jobs, rows, tree items, ticks, search results.
void cNVWExplorerTab::ForgetTree()
{
    listing_.Stop();
    ticker_.Stop();
    search_.Stop();
    search_.TakeView();
    ShowInPreview(nullptr);
    comingRows_ = std::vector<sFileRow>();
    list_->RemoveRows();
    naviBar_->ClearPath();
    history_.clear();
    listed_ = nullptr;
    tree_->RemoveAll();
    marks_.Clear();
    searchViews_.clear();

    ShowModeButtons(false, false);
    ShowFileArea(false);
    ShowChecks(false);
    SetWork(eWork::None);
}

// For new results it also chooses the view; otherwise that stays as it is.
void cNVWExplorerTab::RebuildTree(bool areNew)
{
    ForgetTree();
    if (areNew)
        marks_.view = {};
    const sResultRoots chosen = ChooseRoots(*results_, *area_, areNew, marks_.view, *this);
    if (chosen.roots.empty())
        return;
    for (const sResultRoot &root : chosen.roots)
        tree_->AddRoot(marks_.AddRoot(*root.fileSystem, root.label), root.picture);
    ShowModeButtons(chosen.hasLostFiles,
                    chosen.hasAvailableFiles || chosen.offersOwnFiles || !chosen.hasLostFiles);
    ShowFileArea(true);
    StartListing(*marks_.GetRoots().front());
}

void cNVWExplorerTab::ChooseFileNameEncoding()
{
    cVFS *asked = listed_->GetFolder().fileSystem;
    const auto isStillListed = [&] {
        return CanAct() && listed_ && GetPath().front()->GetFolder().fileSystem == asked;
    };
    const std::optional<int> codePage = AskForCodePage(*this, asked->GetCodePage());
    if (!codePage || !isStillListed() || *codePage == asked->GetCodePage())
        return;
    // Files are known by their names, so only a tick of the whole can stay.
    if (GetPath().front()->GetState() == eCheckState::Partly && !(MayForgetTicks() && isStillListed()))
        return;

    sNVWExNode &root = *GetPath().front();
    std::erase_if(history_, [&](const sNVWExNode *node) { return node->GetFolder().fileSystem == asked; });
    listed_ = &root;
    naviBar_->ClearPath();
    tree_->RemoveBelow(root);
    marks_.ForgetBelowRoot(root);
    ShowChecks(false);
    ShowInPreview(nullptr);
    asked->SetCodePage(*codePage);
    StartListing(root);
}

// --- Listing

void cNVWExplorerTab::SetWork(eWork work)
{
    work_ = work;
    ShowWork();
}

void cNVWExplorerTab::CarryOnWork()
{
    if (work_ == eWork::Listing && listing_.HasEnded())
        OnListingFinished();
    else if (work_ == eWork::Listing)
        SayWhenListingTakesLong();
    else if (work_ == eWork::Filling)
        FillList();
    else if (work_ == eWork::Searching && search_.HasEnded())
        OnSearchFinished();
    else if (work_ == eWork::Searching)
        OnSearchProgress();
}

void cNVWExplorerTab::StartListing(sNVWExNode &node)
{
    ShowInPreview(nullptr);
    if (!listing_.StartListing(node, marks_.view))
        return;
    listed_ = &node;
    list_->RemoveRows();
    tree_->SelectItem(&tree_->ItemOf(node), false);
    work_ = eWork::Listing;
    listingSince_ = std::chrono::steady_clock::now();
    // Most folders take no time. Waiting for them spares people a flicker, and loses none of their keys.
    if (listing_.HasEnded(kMoment)) {
        OnListingFinished();
    } else {
        ShowWork();
        ticker_.StartTicking(*this);
    }
}

void cNVWExplorerTab::SayWhenListingTakesLong()
{
    if (std::chrono::steady_clock::now() - listingSince_ < kPatience)
        return;
    info_->SetText(LangText(kReadingFolder));
    info_->Show();
}

void cNVWExplorerTab::OnListingFinished()
{
    ticker_.Stop();
    if (history_.empty() || history_.back() != listed_)
        history_.push_back(listed_);
    if (history_.size() > kLongestHistory)
        history_.pop_front();
    std::vector<std::u16string_view> names;
    for (const sNVWExNode *node : GetPath())
        names.push_back(node->GetFolder().name);
    naviBar_->SetPath(names);
    searchField_->ClearText();

    comingRows_ = listing_.TakeRows();
    FillList();
}

// The text that says what may be missing from the listed folder; nothing when that is whole.
std::optional<int> cNVWExplorerTab::FindNote() const
{
    const bool isComplete = listing_.IsComplete();
    if ((!isComplete || LacksLastFiles() || IsFoundByContent()) && IsForOtherProgram())
        return kOtherProgram;
    if (!isComplete)
        return list_->GetItemCount() > 0 ? kIncompleteFolder : kUnreadableFolder;
    return LacksLastFiles() ? std::optional<int>(kLastFilesMissing) : std::nullopt;
}

// After a scan they are among what it has found.
bool cNVWExplorerTab::LacksLastFiles() const
{
    return results_->empty() && listed_->GetFolder().fileSystem->LacksLastChanges();
}

// Only the other program scans for file systems of that kind. One that is unknown may be of those, too.
bool cNVWExplorerTab::IsForOtherProgram() const
{
    const cVFS *shown = listed_->GetFolder().fileSystem;
    if (IsFoundByContent()) // on a file system that this scan did not find
        shown = area_->Find<cVFS>();
    const eFsType type = shown ? shown->GetTypeCode() : eFsType::Unknown;
    return !GetWizard().IsForAllDisks() && (type == eFsType::Unknown || IsScannedOnlyForAllDisks(type));
}

// That is, nothing else was found.
bool cNVWExplorerTab::IsFoundByContent() const
{
    bool isListed = false;
    for (const sFoundFileSystem &result : *results_) {
        if (result.type != eFsType::Unknown && result.hasFileWithData)
            return false;
        isListed |= result.record.Find<cVFS>() == listed_->GetFolder().fileSystem;
    }
    return isListed;
}

// A moment at a time, so that the window goes on answering.
void cNVWExplorerTab::FillList()
{
    const auto end = std::chrono::steady_clock::now() + kMoment;
    auto next = comingRows_.begin() + list_->GetItemCount();
    tree_->BeginUpdate();
    list_->BeginUpdate();
    for (; next != comingRows_.end() && std::chrono::steady_clock::now() < end; ++next) {
        const sEntryKey key(next->object);
        if (next->object.IsFolder() && !listed_->FindChild(key))
            tree_->AddFolder(marks_.AddFolder(*listed_, next->object), next->isLost);
        list_->AddRow(std::move(*next), listed_->IsChecked(key));
    }
    list_->EndUpdate();
    tree_->EndUpdate();
    if (next != comingRows_.end()) {
        SetWork(eWork::Filling);
        SayWhenListingTakesLong();
        PostActionKind(kWorkNews);
        return;
    }
    comingRows_ = std::vector<sFileRow>();
    info_->SetText(LangText(FindNote().value_or(kEmptyFolder)));
    SetWork(eWork::None);
    tree_->SelectItem(&tree_->ItemOf(*listed_), false);
    if (!tree_->IsOnFocusPath() && list_->IsVisible())
        list_->RequestFocus();
}

// From the root to the listed folder.
std::vector<sNVWExNode *> cNVWExplorerTab::GetPath() const
{
    std::vector<sNVWExNode *> path;
    for (sNVWExNode *node = listed_; node; node = node->GetParent())
        path.push_back(node);
    std::ranges::reverse(path);
    return path;
}

void cNVWExplorerTab::GoBack()
{
    if (history_.size() < 2)
        return;
    history_.pop_back();
    StartListing(*history_.back());
}

// --- Searching

void cNVWExplorerTab::StartSearchFromQueryText()
{
    const std::u16string_view query = TrimStart(searchField_->GetTextView());
    if (query.empty() || !listed_) {
        searchField_->RequestFocus();
        if (listed_ && list_->GetItemCount() == 0) // after a search in vain
            StartListing(*listed_);
        return;
    }
    ShowInPreview(nullptr);
    if (!search_.StartSearch({listed_->GetFolder(), _guardchar<char16_t>(query),
                              FormatWideText(LangText(kSearchedFor), query), marks_.view}))
        return;
    list_->RemoveRows();
    // What is missing may be in another folder, or in another result of the scan.
    const bool isEverything = listed_ == marks_.GetRoots().front().get() && results_->empty();
    info_->SetText(isEverything ? _guardchar<char16_t>(LangText(kNothingFound))
                                : FormatWideText(LangText(kNothingFoundHere), listed_->GetFolder().name));
    SetWork(eWork::Searching);
    searchLink_->RequestFocus(); // Enter stops it
}

void cNVWExplorerTab::OnSearchProgress()
{
    list_->BeginUpdate();
    for (cFSObject &file : search_.TakeNewResults())
        list_->AddRow({std::move(file)}, false);
    list_->EndUpdate();
    ShowWork();
}

void cNVWExplorerTab::OnSearchFinished()
{
    std::unique_ptr<cVSearchRFS> found = search_.TakeView();
    list_->RemoveRows();
    SetWork(eWork::None);
    if (!found) {
        searchField_->RequestFocus();
        return;
    }
    cVSearchRFS &view = *searchViews_.emplace_back(std::move(found));
    const _guardchar<char16_t> label =
        search_.HasFoundMore() ? FormatWideText(LangText(kFirstSearchResults), cAsyncSearchJob::kMostResults)
                               : _guardchar<char16_t>(LangText(kSearchResults));
    if (GetPath().front()->GetState() != eCheckState::Checked) // or these files are ticked already
        ShowSelectAllButton(true);
    sNVWExNode &root = marks_.AddRoot(view, label);
    sNVWExNode &results = marks_.AddFolder(root, *view.GetObjectById(cVSearchRFS::kResultsId));
    tree_->AddRoot(root, eRootPicture::Search);
    tree_->AddFolder(results, false);
    StartListing(results);
}

// --- The ticks

void cNVWExplorerTab::OnListRowChecked(int item)
{
    if (const cFSObject *object = list_->FindObject(item))
        marks_.SetEntryCheck(*listed_, sEntryKey(*object), list_->IsItemChecked(item));
}

// Ticks the results of the search that is shown, or else all file systems. What was found on these would then
// be copied twice, so it is unticked.
void cNVWExplorerTab::SetAllChecks(bool isChecked)
{
    const auto isSearch = [](const sNVWExNode &root) {
        return root.GetFolder().fileSystem->GetTypeCode() == eFsType::Search;
    };
    sNVWExNode &shown = *GetPath().front();
    if (isChecked && isSearch(shown)) {
        marks_.SetTreeCheck(shown, true);
    } else {
        marks_.SetAllChecks(isChecked);
        for (const auto &root : marks_.GetRoots())
            if (isSearch(*root))
                marks_.SetTreeCheck(*root, false);
    }
    ShowChecks(true);
    ShowSelectAllButton(!isChecked);
}

// Ticks that come from the list are shown there already, and later ones may be on their way.
void cNVWExplorerTab::ShowChecks(bool alsoInList)
{
    if (alsoInList && listed_)
        list_->ShowChecks(*listed_);
    tree_->Invalidate();
    next_->Enable(marks_.IsAnythingChecked());
}

} // namespace tessaro
