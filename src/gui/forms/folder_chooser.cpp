// The tree begins with the places, and a folder is listed when it is first selected. Listings come from a
// job, one at a time; so the way to a typed path is gone a step further whenever one has arrived.

#include "gui/forms/folder_chooser.h"

#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/host_paths.h"
#include "gui/forms/navigation_provider.h"
#include "gui/views/tree/tree_view_child.h"

namespace tessaro {
namespace {

enum eText {
    kComputer,
    kFileExists,
    kFolderExists,
    kCannotCreate,
    kOtherExists,
    kNewFolder,
    kSelect,
    kCancel
};

struct cTreeFoldersContentItem : cTreeViewChild::cTreeViewItem {
    cTreeFoldersContentItem(std::u16string_view name, int picture, std::u16string_view leadsTo)
        : cTreeViewItem(name, picture), path(leadsTo)
    {
    }

    _guardchar<char16_t> path; // empty for the root
    bool isListed = false;
    bool isTyped = false; // stands for a folder that its parent does not show
};
using cNode = cTreeFoldersContentItem;

bool LiesWithin(const _guardchar<char16_t> &path, const _guardchar<char16_t> &folder)
{
    return path == folder || path.starts_with(folder.ends_with(u'/') ? folder : folder + u'/');
}

// Of several places that hold the path, the innermost. Null when none does.
cNode *FindChildTowards(const cNode &node, const _guardchar<char16_t> &path)
{
    cNode *found = nullptr;
    for (const auto &item : node.GetChildren()) {
        auto &child = static_cast<cNode &>(*item);
        if (LiesWithin(path, child.path) && (!found || child.path.size() > found->path.size()))
            found = &child;
    }
    return found;
}

class cFolderChooseDialog : public cCustomForm {
public:
    cFolderChooseDialog(_guardchar<char16_t> &result, cPathCheck mayWrite);

private:
    void OnInit() override;
    bool Accept() override;
    bool Cancel() override { return End(0); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "wyom::folderchoose"; }

    void SetChosen(const _guardchar<char16_t> &path);
    bool SelectPath(const _guardchar<char16_t> &path);
    void WalkToChosen(cNode *node, bool isJustListed);
    cNode &AddTypedNode(cNode &parent);
    void ExpandItem(cNode &node);
    void OnListed(const sListingResult &result);

    void OnSelected(cNode &node);
    void ShowMenu(cNode &node, sPoint at);
    void NewFolder();

    _guardchar<char16_t> &result_;
    const cPathCheck mayWrite_;
    cTreeViewChild &tree_;
    cEditChild &field_;
    cToolBarChild *topBar_ = nullptr;
    cNode *root_ = nullptr;

    _guardchar<char16_t> chosen_;
    bool isWalking_ = false;   // to the chosen folder
    cNode *awaited_ = nullptr; // whose listing is on its way; only its own children go when that arrives
    int underway_ = 0;         // listings whose results have not come yet
    cFileChooseListFolder provider_;
};

cFolderChooseDialog::cFolderChooseDialog(_guardchar<char16_t> &result, cPathCheck mayWrite)
    : result_(result), mayWrite_(std::move(mayWrite)),
      tree_(GetBody().AddAnchoredChild(std::make_unique<cTreeViewChild>(), {0, 0, -1, -30})),
      field_(GetBody().AddAnchoredChild(std::make_unique<cEditChild>(), {0, -26, -1, 18}))
{
    SetMinSize({300, 350});
    tree_.SetPictureList(&GetUiTheme().GetPictures());
    field_.ReserveText(kLongestTypedPath);
}

void cFolderChooseDialog::OnInit()
{
    cCustomForm::OnInit();
    AddButtonBar({{LangText(kSelect), kOpenPicture}, {LangText(kCancel), kCancelPicture}});
    const sButton top[] = {{LangText(kNewFolder), kNewFolderPicture}};
    topBar_ = &AddTopBar(top);
    root_ = &static_cast<cNode &>(
        tree_.InsertItem(nullptr, std::make_unique<cNode>(LangText(kComputer), kComputerPicture, u"")));

    const _guardchar<char16_t> path = ResolveTypedPath(result_);
    if (!SelectPath(ProbePath(path) == ePathKind::File ? GetFolderOfPath(path) : path)) {
        SetChosen({});
        ExpandItem(*root_);
    }
    field_.RequestFocus();
}

void cFolderChooseDialog::SetChosen(const _guardchar<char16_t> &path)
{
    chosen_ = path;
    if (field_.GetTextView() != path) // or its caret would jump
        field_.SetText(path);
    topBar_->EnableButton(1, !path.empty());
}

// --- The tree

// False for what is no folder. Where a disk is slow to answer, that shows when it is listed.
bool cFolderChooseDialog::SelectPath(const _guardchar<char16_t> &path)
{
    if (path.empty() || !provider_.IsNavigable(path))
        return false;
    SetChosen(path);
    isWalking_ = true;
    WalkToChosen(root_, false);
    return true;
}

// Goes down as far as the tree is known, and has that folder listed; the chosen one too, however well known.
void cFolderChooseDialog::WalkToChosen(cNode *node, bool isJustListed)
{
    while (cNode *child = FindChildTowards(*node, chosen_)) {
        node = child;
        isJustListed = false;
    }
    if (!isJustListed) {
        ExpandItem(*node);
    } else if (node->path != chosen_) {
        ExpandItem(AddTypedNode(*node));
    } else {
        isWalking_ = false;
        if (!node->GetChildren().empty()) // scrolls as many of them into sight as fit below it
            tree_.SelectItem(node->GetChildren().back().get(), false);
        tree_.SelectItem(node, false);
    }
}

// For the next folder on the way, which is hidden or lies in one that cannot be listed. Several of them in a
// row are one node.
cNode &cFolderChooseDialog::AddTypedNode(cNode &parent)
{
    const _guardchar<char16_t> next = SplitPath(chosen_)[SplitPath(parent.path).size()].path;
    auto &node = parent.isTyped ? parent
                                : static_cast<cNode &>(tree_.InsertItem(
                                      &parent, std::make_unique<cNode>(next, kFolderPicture, next)));
    node.isTyped = true;
    node.text = node.path = next;
    return node;
}

// A listing that still runs is given up.
void cFolderChooseDialog::ExpandItem(cNode &node)
{
    provider_.Stop();
    awaited_ = &node;
    underway_ += provider_.StartListing(*this, node.path);
}

void cFolderChooseDialog::OnListed(const sListingResult &result)
{
    if (--underway_ > 0) // a later one may list the same folder, with what was made there since
        return;
    if (!awaited_ || result.path != awaited_->path || result.wasStopped)
        return;
    cNode &node = *std::exchange(awaited_, nullptr);
    node.isListed = result.listing != nullptr;
    node.isCollapsed = false;
    tree_.BeginUpdate();
    tree_.DeleteChildItems(&node);
    if (const auto &listing = result.listing) {
        for (const sFolderEntry &entry : listing->GetEntries()) {
            const bool isFolder = entry.kind == ePathKind::Folder || entry.kind == ePathKind::HomeFolder;
            if (LeadsToFolder(entry) && !entry.isHidden)
                tree_.InsertItem(&node, std::make_unique<cNode>(GetShownName(entry),
                                                                isFolder ? kFolderPicture : kDrivePicture,
                                                                listing->GetEntryPath(entry)));
        }
    }
    tree_.EndUpdate();
    if (isWalking_ && !node.isListed && !provider_.IsNavigable(node.path)) {
        isWalking_ = false;
        chosen_.clear(); // the field keeps what was typed
        topBar_->EnableButton(1, false);
        if (node.isTyped)
            ExpandItem(static_cast<cNode &>(*node.GetParent())); // takes it out of the tree
        ShowError(*this, GetFolderNotFoundText());
    } else if (isWalking_) {
        WalkToChosen(&node, true);
    }
}

// --- What people do

bool cFolderChooseDialog::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == this && action.kind == cNavigationProvider::kListed) {
        OnListed(static_cast<cNavigationProvider::cNaviDoneAction &>(action).result);
    } else if (&origin == topBar_ && action.kind == cToolBarChild::kButtonPressed) {
        NewFolder();
    } else if (&origin == &tree_ && action.kind == cTreeViewChild::kItemSelected) {
        OnSelected(static_cast<cNode &>(static_cast<cTreeViewChild::cTreeItemAction &>(action).item));
    } else if (&origin == &tree_ && action.kind == cTreeViewChild::kItemContext) {
        const auto &request = static_cast<cTreeViewChild::cTreeItemCtxAction &>(action);
        ShowMenu(static_cast<cNode &>(request.item), request.at);
    } else {
        return cCustomForm::HandleAction(origin, action);
    }
    return true;
}

void cFolderChooseDialog::OnSelected(cNode &node)
{
    isWalking_ = false;
    SetChosen(node.path);
    if (!node.isListed && &node != awaited_)
        ExpandItem(node);
}

void cFolderChooseDialog::ShowMenu(cNode &node, sPoint at)
{
    const _guardchar<char16_t> path = node.path; // a listing that arrives meanwhile may take the node away
    const sPoint corner = tree_.GetScreenPos();
    const cPopupItems items{{0, {.text = _guardchar<char16_t>(LangText(kNewFolder))}}};
    if (!path.empty() && ShowPopupMenuAt(*this, items, {corner.x + at.x, corner.y + at.y}) >= 0 &&
        SelectPath(path))
        NewFolder();
}

void cFolderChooseDialog::NewFolder()
{
    using enum sNewFolder::eOutcome;
    const sNewFolder::eOutcome outcome = AskAndCreateFolder(*this, chosen_, mayWrite_).outcome;
    if (outcome == Created)
        SelectPath(chosen_);
    else if (outcome == IsFolder)
        ShowWarning(*this, LangText(kFolderExists));
    else if (outcome != Cancelled)
        ShowError(*this, LangText(outcome == Failed   ? kCannotCreate
                                  : outcome == IsFile ? kFileExists
                                                      : kOtherExists));
}

// A typed folder takes it twice: once to be shown, and once to be selected.
bool cFolderChooseDialog::Accept()
{
    const std::u16string_view text = field_.GetTextView();
    if (chosen_.empty() || text != chosen_) {
        if (text.empty())
            field_.RequestFocus();
        else if (!SelectPath(ResolveTypedPath(text)))
            ShowError(*this, GetFolderNotFoundText());
        return true;
    }
    result_ = chosen_;
    return End(1);
}

} // namespace

bool ChooseFolder(cChildElement &owner, std::u16string_view title, _guardchar<char16_t> &path,
                  cPathCheck mayWrite)
{
    auto dialog = std::make_unique<cFolderChooseDialog>(path, std::move(mayWrite));
    return owner.RunModalForm(title, {350, 450}, std::move(dialog), true) == 1;
}

} // namespace tessaro
