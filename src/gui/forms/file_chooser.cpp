//   | Home  Places  New folder                 |
//   | # > / > home > anna                      |
//   | Name          | Date     | Type  | Size  |     an item of the list has the index of its entry as its id
//   |                                          |
//   | File name: [             ] [ filter  v ] |
//   | the caller's options                     |
//   |                          Open    Cancel  |

#include "gui/forms/file_chooser.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/fields/combo_box_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/navigation_child.h"
#include "gui/views/list_view_child.h"
#include "platform/machine.h"

namespace tessaro {
namespace {

enum eText {
    kCancel = 2,
    kHome = 4,
    kPlaces,
    kNewFolder,
    kName,
    kDate,
    kType,
    kSize,
    kFileName,
    kAllFiles,
    kSave,
    kOpen,
    kSaveHere,
    kFolderType,
    kFileType,
    kFileSystemType,
    kFileExists,
    kCannotCreate = 21,
    kOtherExists,
    kFilter,
    kCustom,
};
enum eColumn { kNameColumn = 1, kDateColumn, kTypeColumn, kSizeColumn };
enum eTopButton { kHomeButton = 1, kPlacesButton, kNewFolderButton };
enum class eMode { Open, Save };

constexpr uint32_t kHiddenColour = 0x808080;
constexpr int kFillingGoesOn = -1; // an action of the chooser to itself

// The numbers of the pictures rise from drives over folders to files, so they are the order of the types too.
struct sKindLook {
    int picture;
    std::optional<eText> type;
};
sKindLook LookOf(ePathKind kind)
{
    switch (kind) {
    case ePathKind::File:
        return {kFilePicture, kFileType};
    case ePathKind::Folder:
    case ePathKind::HomeFolder:
        return {kFolderPicture, kFolderType};
    case ePathKind::Drive:
        return {kDrivePicture, kFileSystemType};
    case ePathKind::OfflineDrive:
        return {kOfflinePicture, kFileSystemType};
    default:
        return {kOtherPicture, std::nullopt};
    }
}

uint64_t KeyOf(const cDateTime &time)
{
    uint64_t key = time.year;
    for (const uint8_t part : {time.month, time.day, time.hour, time.minute, time.second})
        key = key << 8 | part;
    return key;
}

// The job also finds the order of the names: sorting a hundred thousand would stall the window.
class cRankedFolder : public cFolderListing {
public:
    cRankedFolder() = default;
    explicit cRankedFolder(const cFolderListing &listing);

    uint64_t GetRank(int item) const { return ranks_[size_t(item)]; }

private:
    std::vector<uint64_t> ranks_; // of the entries
};

cRankedFolder::cRankedFolder(const cFolderListing &listing)
    : cFolderListing(listing), ranks_(GetEntries().size())
{
    std::vector<cListViewChild::sCell> names;
    for (const sFolderEntry &entry : GetEntries())
        names.emplace_back().text = GetShownName(entry);
    cListViewChild::cListViewNameSortProvider sorter;
    for (const cListViewChild::sCell &name : names)
        sorter.Add(name);
    uint64_t rank = 0;
    for (const size_t item : sorter.Sort())
        ranks_[item] = rank++;
}

class cRankedFolderJob : public cFileChooseListFolder {
public:
    ~cRankedFolderJob() override { Stop(); }

private:
    std::shared_ptr<const cFolderListing> ListFolder(const _guardchar<char16_t> &path) override
    {
        const auto listing = cFileChooseListFolder::ListFolder(path);
        return listing ? std::make_shared<const cRankedFolder>(*listing) : nullptr;
    }
};

_guardchar<char16_t> HomeFolder() { return HostToWideText(platform::HomeFolder()); }

class cFileChooseDialog : public cCustomForm {
public:
    cFileChooseDialog(eMode mode, sFileChooseRequest &request);
    ~cFileChooseDialog() override;

private:
    void OnInit() override;
    bool Accept() override;
    bool Cancel() override;
    bool KeyDown(int key, platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "wyom::filechoose"; }

    void AddColumns();
    void FillFilters();
    void GoToFirstFolder();

    // Empty while the places are shown.
    const _guardchar<char16_t> &GetFolder() const { return listing_->GetFolder(); }
    const sFolderEntry *GetEntry(int item) const;
    const sFileChooseFilter *GetFilter() const;
    void OnListed(const sListingResult &result);
    void FillList(std::u16string_view nameToSelect = {});
    void GoOnFilling();
    bool IsShown(const sFolderEntry &entry) const;
    void AddRow(int item, const sFolderEntry &entry);

    bool HandleListAction(const cChildAction &action);
    void OnTopButton(int id);
    void OnFilterChosen();
    void ShowMenu(sPoint at);
    void NewFolder();

    void Activate(int item);
    void ApplyTypedPattern(const _guardchar<char16_t> &pattern);
    void AcceptPath(const _guardchar<char16_t> &path);
    int FindSelectedFile(int after = cListViewChild::kNoItem) const;
    void Finish(_guardchar<char16_t> path, std::vector<_guardchar<char16_t>> morePaths = {});

    const eMode mode_;
    sFileChooseRequest &request_;
    cNavigationChild &navigation_;
    cListViewChild &list_;
    cStaticElement &label_;
    cEditChild &name_;
    cComboBoxChild &filters_;
    cExtraPropsProvider *options_ = nullptr;
    cToolBarChild *topBar_ = nullptr;

    std::shared_ptr<const cRankedFolder> listing_ = std::make_shared<cRankedFolder>();
    _guardchar<char16_t> pattern_;
    _guardchar<char16_t> nameFromList_; // while the field has this one, the selection counts
    bool isListingTypedPath_ = false;
    bool isAccepted_ = false; // before the folder was listed

    std::optional<int> nextToFill_; // while the list is being filled
    _guardchar<char16_t> nameToSelect_;
    int itemToSelect_ = cListViewChild::kNoItem;
    cRankedFolderJob provider_;
};

// --- Setting up

cFileChooseDialog::cFileChooseDialog(eMode mode, sFileChooseRequest &request)
    : mode_(mode), request_(request), navigation_(GetBody().AddChild(std::make_unique<cNavigationChild>())),
      list_(GetBody().AddChild(std::make_unique<cListViewChild>())),
      label_(GetBody().AddChild(std::make_unique<cStaticElement>())),
      name_(GetBody().AddChild(std::make_unique<cEditChild>())),
      filters_(GetBody().AddChild(std::make_unique<cComboBoxChild>()))
{
    const int below = request.extraOptions ? request.extraOptions->GetPanelHeight() : 0;
    SetMinSize({350, 300 + below});
    navigation_.SetPlace({0, 0, -1, cNavigationChild::kHeight});
    list_.SetPlace({0, 24, -1, -(below + 80)});
    label_.SetPlace({0, -(below + 50), 80, 22});
    name_.SetPlace({80, -(below + 50), -280, 22});
    filters_.SetPlace({-191, -(below + 50), 190, 22});
    if (request.extraOptions)
        options_ =
            &GetBody().AddAnchoredChild(std::move(request.extraOptions), {0, -(below + 18), -1, below});

    navigation_.SetProvider(&provider_);
    navigation_.SetProgressColour(GetUiTheme().GetColour(kEditFill));
    list_.OfferFirstRow(false); // Enter accepts the proposed name
    list_.SetRowPictures(&GetUiTheme().GetPictures());
    list_.SetMultipleSelection(mode == eMode::Open && request.allowsSeveralFiles);
    label_.SetTransparent(true);
    name_.ReserveText(kLongestTypedPath);
    filters_.SetEditable(false);
    request.morePaths.clear();
}

cFileChooseDialog::~cFileChooseDialog()
{
    if (options_)
        request_.extraOptions.reset(
            static_cast<cExtraPropsProvider *>(GetBody().RemoveChild(*options_).release()));
}

void cFileChooseDialog::OnInit()
{
    cCustomForm::OnInit();
    label_.SetText(LangText(kFileName));
    AddColumns();
    FillFilters();
    const sButton accept = mode_ == eMode::Save ? sButton{LangText(kSave), kSavePicture}
                                                : sButton{LangText(kOpen), kOpenPicture};
    AddButtonBar({accept, {LangText(kCancel), kCancelPicture}});
    const sButton top[] = {{LangText(kHome), kHomePicture},
                           {LangText(kPlaces), kPlacesPicture},
                           {LangText(kNewFolder), kNewFolderPicture}};
    topBar_ = &AddTopBar(std::span(top).first(mode_ == eMode::Save ? 3 : 2));
    GoToFirstFolder();
    if (mode_ == eMode::Save) // people type the name at once, in place of the proposed one
        name_.RequestFocus();
}

void cFileChooseDialog::AddColumns()
{
    const auto sortBy = [this](eColumn column, std::function<uint64_t(int item)> key) {
        list_.SetColumnSortProvider(
            column, std::make_unique<cListViewChild::cListViewU64PramSortProvider>(
                        [of = std::move(key)](const cListViewChild::sCell &cell) { return of(cell.item); }));
    };
    list_.AddColumn(kNameColumn, LangText(kName), 190);
    list_.AddColumn(kDateColumn, LangText(kDate), 120);
    list_.AddColumn(kTypeColumn, LangText(kType), 70);
    list_.AddColumn(kSizeColumn, LangText(kSize), 80, eAlign::Right);
    sortBy(kNameColumn, [this](int item) { return listing_->GetRank(item); });
    sortBy(kDateColumn, [this](int item) { return KeyOf(GetEntry(item)->modified); });
    sortBy(kTypeColumn, [this](int item) { return uint64_t(LookOf(GetEntry(item)->kind).picture); });
    sortBy(kSizeColumn, [this](int item) {
        const sFolderEntry &entry = *GetEntry(item);
        return entry.kind == ePathKind::File ? entry.size : 0;
    });
}

// An item of the box has the index of its filter as its id; "All files" has one that no filter has.
void cFileChooseDialog::FillFilters()
{
    std::optional<int> first;
    for (int i = 0; i < std::ssize(request_.filters); ++i) {
        const sFileChooseFilter &filter = request_.filters[size_t(i)];
        if (filter.name.empty() || filter.patterns.empty())
            continue;
        filters_.AddItem(i, filter.name);
        first = first.value_or(i);
    }
    if (!first) {
        first = int(request_.filters.size());
        filters_.AddItem(*first, LangText(kAllFiles));
    }
    if (request_.selectedFilter >= request_.filters.size() ||
        !filters_.SelectItem(int(request_.selectedFilter))) {
        request_.selectedFilter = 0;
        filters_.SelectItem(*first);
    }
    OnFilterChosen();
}

void cFileChooseDialog::GoToFirstFolder()
{
    const auto tryFolder = [this](const _guardchar<char16_t> &folder) {
        return !folder.empty() && navigation_.NavigateTo(folder);
    };
    const _guardchar<char16_t> proposed = ResolveTypedPath(request_.path);
    const _guardchar<char16_t> folder = GetFolderOfPath(proposed);
    const bool hasFolder = !folder.empty() && ProbePath(folder) == ePathKind::Folder;
    name_.SetText(hasFolder ? SplitPath(proposed).back().name : request_.path);
    if (!tryFolder(ResolveTypedPath(request_.initialFolder)) && !(hasFolder && tryFolder(folder)) &&
        !tryFolder(HomeFolder()))
        navigation_.NavigateTo({});
}

// --- The list

const sFolderEntry *cFileChooseDialog::GetEntry(int item) const
{
    const std::vector<sFolderEntry> &entries = listing_->GetEntries();
    return item >= 0 && item < std::ssize(entries) ? &entries[size_t(item)] : nullptr;
}

const sFileChooseFilter *cFileChooseDialog::GetFilter() const
{
    const auto index = size_t(filters_.GetSelectedId());
    return index < request_.filters.size() ? &request_.filters[index] : nullptr;
}

// After a failure the list stays as it is.
void cFileChooseDialog::OnListed(const sListingResult &result)
{
    navigation_.EndBusy();
    const bool wasTyped = std::exchange(isListingTypedPath_, false);
    const bool wasAccepted = std::exchange(isAccepted_, false);
    if (result.listing) {
        if (wasTyped)
            name_.ClearText();
        listing_ = std::static_pointer_cast<const cRankedFolder>(result.listing);
        FillList(result.nameToSelect);
    } else if (wasTyped && !result.wasStopped && ProbePath(result.path) != ePathKind::Folder) {
        return AcceptPath(result.path); // its disk was slow to tell that it is a file
    } else if (GetFolder().empty() && listing_->GetEntries().empty() && !result.path.empty()) {
        navigation_.NavigateTo({}); // it was the first, so nothing is shown
    }
    topBar_->EnableButton(kNewFolderButton, !GetFolder().empty());
    if (!name_.IsOnFocusPath() && !filters_.IsOnFocusPath()) // where the person may be typing
        list_.RequestFocus();
    if (wasAccepted && result.listing)
        Accept();
}

void cFileChooseDialog::FillList(std::u16string_view nameToSelect)
{
    list_.ClearAll();
    list_.BeginUpdate();
    nextToFill_ = 0;
    nameToSelect_ = nameToSelect;
    itemToSelect_ = cListViewChild::kNoItem;
    GoOnFilling();
}

// Some thousand entries at a time, so that the window stays alive.
void cFileChooseDialog::GoOnFilling()
{
    constexpr int kAtATime = 4000;
    if (!nextToFill_)
        return;
    const int end = *nextToFill_ + kAtATime;
    for (int &item = *nextToFill_; const sFolderEntry *entry = GetEntry(item); ++item) {
        if (item == end) {
            PostDirectAction(std::make_shared<cChildAction>(kFillingGoesOn));
            return;
        }
        if (!IsShown(*entry))
            continue;
        AddRow(item, *entry);
        if (GetShownName(*entry) == nameToSelect_)
            itemToSelect_ = item;
    }
    nextToFill_.reset();
    if (!GetFolder().empty()) {
        list_.SortByColumn(kNameColumn);
        list_.SortByColumn(kTypeColumn);
    }
    list_.EndUpdate();
    list_.SelectItemById(itemToSelect_);
}

bool cFileChooseDialog::IsShown(const sFolderEntry &entry) const
{
    return (!entry.isHidden || request_.showsHidden) &&
           (entry.kind != ePathKind::File || MatchesAnyPattern(entry.name, pattern_));
}

void cFileChooseDialog::AddRow(int item, const sFolderEntry &entry)
{
    const auto [picture, type] = LookOf(entry.kind);
    list_.SetItem(item, kNameColumn, GetShownName(entry), picture);
    list_.SetItem(item, kDateColumn, entry.modified.year == 0 ? u"" : FormatDateTimeText(entry.modified));
    list_.SetItem(item, kTypeColumn, type ? LangText(*type) : u"");
    list_.SetItem(item, kSizeColumn,
                  entry.kind == ePathKind::File ? FormatWideText(u"%lld KB", entry.size / 1024) : u"");
    for (int column = kNameColumn; entry.isHidden && column <= kSizeColumn; ++column)
        list_.SetCellTextColour(item, column, kHiddenColour);
}

// --- What people do

bool cFileChooseDialog::KeyDown(int key, platform::sModifiers held)
{
    // As long as no entry is current, Enter is for the form.
    list_.SetConsumesEnterKey(list_.GetCurrentItemId() != cListViewChild::kNoItem);
    return cCustomForm::KeyDown(key, held);
}

bool cFileChooseDialog::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == this && action.kind == kFillingGoesOn)
        GoOnFilling();
    else if (&origin == &navigation_ && action.kind == cNavigationChild::kPathSet)
        OnListed(static_cast<cNavigationChild::cNaviSetPathAction &>(action).result);
    else if (&origin == &filters_ && action.kind == cComboBoxChild::kChanged)
        OnFilterChosen();
    else if (&origin == topBar_ && action.kind == cToolBarChild::kButtonPressed)
        OnTopButton(static_cast<cToolBarChild::cTbButtonAction &>(action).id);
    else
        return (&origin == &list_ && HandleListAction(action)) || cCustomForm::HandleAction(origin, action);
    return true;
}

// The list may have been filled again since the action was posted, so its current entry is asked for.
bool cFileChooseDialog::HandleListAction(const cChildAction &action)
{
    const sFolderEntry *current = GetEntry(list_.GetCurrentItemId());
    switch (action.kind) {
    case cListViewChild::kItemActivated:
        Activate(list_.GetCurrentItemId());
        return true;
    case cListViewChild::kSelectionChanged:
        if (current && current->kind == ePathKind::File) {
            nameFromList_ = current->name;
            name_.SetText(nameFromList_);
        }
        return true;
    case cListViewChild::kRefreshRequested:
        navigation_.NavigateTo(GetFolder());
        return true;
    case kContextRequested:
        ShowMenu(static_cast<const cCtxRequestAction &>(action).at);
        return true;
    default:
        return false;
    }
}

void cFileChooseDialog::OnTopButton(int id)
{
    if (id == kNewFolderButton)
        NewFolder();
    else
        navigation_.NavigateTo(id == kHomeButton ? HomeFolder() : u"");
}

void cFileChooseDialog::OnFilterChosen()
{
    const sFileChooseFilter *filter = GetFilter();
    pattern_ = filter ? filter->patterns : u"*";
    if (filter)
        request_.selectedFilter = size_t(filters_.GetSelectedId());
    FillList();
}

void cFileChooseDialog::ShowMenu(sPoint at)
{
    if (navigation_.GetState() == cNavigationChild::eState::Busy)
        return;
    const int item = list_.GetCurrentItemId();
    const sFolderEntry *entry = GetEntry(item);
    std::optional<eText> command;
    if (entry && (mode_ == eMode::Open || LeadsToFolder(*entry)))
        command = kOpen;
    else if (entry && entry->kind == ePathKind::File)
        command = kSaveHere;
    else if (!entry && mode_ == eMode::Save && !GetFolder().empty())
        command = kNewFolder;
    if (!command)
        return;

    const sPoint corner = list_.GetScreenPos();
    if (ShowPopupMenuAt(*this, {{0, {.text = _guardchar<char16_t>(LangText(*command))}}},
                        {corner.x + at.x, corner.y + at.y}) < 0)
        return;
    if (command == kNewFolder)
        NewFolder();
    else
        Activate(item);
}

void cFileChooseDialog::NewFolder()
{
    using enum sNewFolder::eOutcome;
    if (GetFolder().empty() || navigation_.GetState() == cNavigationChild::eState::Busy)
        return;
    const auto [outcome, path] = AskAndCreateFolder(*this, GetFolder(), request_.mayWrite);
    if (outcome == Created || outcome == IsFolder)
        navigation_.NavigateTo(path);
    else if (outcome != Cancelled)
        ShowError(*this, LangText(outcome == Failed   ? kCannotCreate
                                  : outcome == IsFile ? kFileExists
                                                      : kOtherExists));
}

// --- Choosing

// Opens a folder, or chooses a file and the others that are selected.
void cFileChooseDialog::Activate(int item)
{
    const sFolderEntry *entry = GetEntry(item);
    if (entry && LeadsToFolder(*entry))
        navigation_.NavigateTo(listing_->GetEntryPath(*entry));
    if (!entry || entry->kind != ePathKind::File)
        return;
    std::vector<_guardchar<char16_t>> more;
    for (int other = FindSelectedFile(); other != cListViewChild::kNoItem; other = FindSelectedFile(other)) {
        if (other != item)
            more.push_back(listing_->GetEntryPath(*GetEntry(other)));
    }
    Finish(listing_->GetEntryPath(*entry), std::move(more));
}

int cFileChooseDialog::FindSelectedFile(int after) const
{
    int item = list_.GetNextSelectedItemId(after);
    while (item != cListViewChild::kNoItem && GetEntry(item)->kind != ePathKind::File)
        item = list_.GetNextSelectedItemId(item);
    return item;
}

bool cFileChooseDialog::Accept()
{
    if (navigation_.GetState() != cNavigationChild::eState::Idle) {
        isAccepted_ = mode_ == eMode::Save && navigation_.GetState() == cNavigationChild::eState::Busy;
        return isAccepted_;
    }
    const _guardchar<char16_t> text = name_.GetText();
    const int firstSelected = FindSelectedFile();
    if (text.empty())
        name_.RequestFocus();
    else if (text == nameFromList_ && firstSelected != cListViewChild::kNoItem)
        Activate(firstSelected); // as it stands in the list, where '*' and '\' mean nothing
    else if (text == request_.path && text.find(u'/') == text.npos)
        AcceptPath(listing_->GetEntryPath({.name = text})); // the proposed name, likewise
    else if (text.find_first_of(u"*?") != text.npos)
        ApplyTypedPattern(NormalizeEnvPath(text));
    else
        AcceptPath(ResolveTypedPath(text, GetFolder()));
    return true;
}

void cFileChooseDialog::ApplyTypedPattern(const _guardchar<char16_t> &pattern)
{
    const sFileChooseFilter *filter = request_.qualifiesCustomPatterns ? GetFilter() : nullptr;
    filters_.SetText(filter ? FormatWideText(u"%s (%s: %s)", filter->name, LangText(kFilter), pattern)
                            : FormatWideText(u"%s (%s)", LangText(kCustom), pattern));
    pattern_ = pattern;
    FillList();
}

void cFileChooseDialog::AcceptPath(const _guardchar<char16_t> &path)
{
    isListingTypedPath_ = !path.empty() && navigation_.NavigateTo(path);
    if (isListingTypedPath_)
        return;
    const std::optional<ePathKind> kind = ProbePath(path);
    if (kind == ePathKind::File || (kind == ePathKind::Missing && mode_ == eMode::Save &&
                                    ProbePath(GetFolderOfPath(path)) == ePathKind::Folder))
        Finish(path);
    else if (mode_ == eMode::Save)
        ShowError(*this, kind.value_or(ePathKind::Missing) == ePathKind::Missing ? GetFolderNotFoundText()
                                                                                 : LangText(kOtherExists));
}

void cFileChooseDialog::Finish(_guardchar<char16_t> path, std::vector<_guardchar<char16_t>> morePaths)
{
    const sFileChooseFilter *filter = mode_ == eMode::Save ? GetFilter() : nullptr;
    if (filter && !filter->extension.empty() && !WildcardMatch(path, u"*." + filter->extension))
        path += u'.' + filter->extension;
    if (options_ && !options_->Validate())
        return;
    request_.path = std::move(path);
    request_.morePaths = std::move(morePaths);
    End(1);
}

// Escape closes the field of the navigation bar first.
bool cFileChooseDialog::Cancel()
{
    if (navigation_.GetState() != cNavigationChild::eState::Editing)
        return End(0);
    navigation_.EndBusy();
    list_.RequestFocus();
    return true;
}

bool ChooseFile(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request, eMode mode)
{
    sSize size{500, 350};
    if (const auto &options = request.extraOptions)
        size = {std::max(size.width, options->GetPanelWidth()), size.height + options->GetPanelHeight()};
    return owner.RunModalForm(title, size, std::make_unique<cFileChooseDialog>(mode, request), true) == 1;
}

} // namespace

bool ChooseFileToOpen(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request)
{
    return ChooseFile(owner, title, request, eMode::Open);
}

bool ChooseFileToSave(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request)
{
    return ChooseFile(owner, title, request, eMode::Save);
}

} // namespace tessaro
