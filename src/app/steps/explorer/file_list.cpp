#include "app/steps/explorer/file_list.h"

#include "app/steps/explorer/explorer_look.h"
#include "copyout/source_facts.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"
#include "gui/look/file_kinds.h"
#include "gui/look/wizard_look.h"
#include "gui/views/header_child.h"

namespace tessaro {
namespace {

enum eText { kNameTitle = 32, kDateTitle, kTypeTitle, kSizeTitle };

constexpr int kForecastsCame = -1; // an action of the list to itself

// In the order of eFileKind, which numbers the pictures: the picture, and the text of the type.
constexpr std::pair<eArt, int> kKinds[] = {
    {eArt::RowFolder, 15}, {eArt::RowFile, 16},     {eArt::RowArchive, 17},
    {eArt::RowAudio, 18},  {eArt::RowDocument, 19}, {eArt::RowExecutable, 20},
    {eArt::RowImage, 21},  {eArt::RowVideo, 22},    {eArt::RowFile, 16},
};

// In the order of eForecast.
constexpr int kFirstForecastPicture = 10;
constexpr eArt kForecasts[] = {eArt::ForecastUnknown, eArt::ForecastGood, eArt::ForecastBad,
                               eArt::ForecastEmpty};

bool Flipped(bool isChecked) { return !isChecked; }

} // namespace

cNVWFileListView::cNVWFileListView()
    : forecasts_([this] { PostDirectAction(std::make_shared<cChildAction>(kForecastsCame)); })
{
    for (int i = 0; i < std::ssize(kKinds); ++i)
        pictures_.Set(i, GetArtwork(kKinds[i].first));
    for (int i = 0; i < std::ssize(kForecasts); ++i)
        pictures_.Set(kFirstForecastPicture + i, GetArtwork(kForecasts[i]));
    SetRowPictures(&pictures_);
    ShowCheckBoxes(true);
    SetCheckBoxMargin(8);
    SetCheckBoxPictures(GetArtwork(eArt::RowTick), GetArtwork(eArt::RowTickEmpty));

    SetBackColour(palette::kBody);
    SetFrameColour(palette::kBody);
    SetTextColour(palette::kSoftText);
    SetFullRowSelect(true);
    SetFullRowColours(palette::kSelectedRow, palette::kSelectedRow);
    SetFocusedSelectionColours(palette::kSoftText, palette::kSelectedRow, 0xE4CDC3);
    SetUnfocusedSelectionColours(palette::kSoftText, palette::kSelectedRow, palette::kSelectedRow);
}

// --- The columns

void cNVWFileListView::OnInit()
{
    AddColumns();
    cHeaderChild &header = GetHeader();
    header.SetBarWidth(7);
    header.SetColours(GetUiTheme().GetColour(kSplitterLine), palette::kBody);
    header.GetFiller().SetBackColour(palette::kBody);
    for (int column = kNameColumn; column <= kSizeColumn; ++column) {
        cButtonChild &button = *header.GetColumnButton(column);
        button.SetBackColour(palette::kBody);
        for (const auto &[state, colour] :
             {std::pair(cButtonChild::eState::Hovered, palette::kHoveredRow),
              std::pair(cButtonChild::eState::Pressed, palette::kSelectedRow)}) {
            button.SetStatePictureRef(state, sPopupLook::Solid(colour).face);
            button.SetStateColourPair(state, colour, colour);
        }
        SetColumnFont(column, column == kNameColumn ? GetFont(7, 17) : GetWizardSubtitleFont());
    }
    SetColumnTextColour(kNameColumn, palette::kName);
    FitColumns();
}

void cNVWFileListView::AddColumns()
{
    const auto title = [this](int text) { return OptionalText(LangText(text)); };
    const auto widthOf = [](std::u16string_view text) {
        return GetWizardSubtitleFont()->Measure(text).width + 6;
    };
    int typeWidth = 0;
    for (const auto &[picture, text] : kKinds)
        typeWidth = std::max(typeWidth, widthOf(LangText(text)));
    AddColumn(kNameColumn, title(kNameTitle), 206);
    AddColumn(kForecastColumn, u"", 14);
    AddColumn(kDateColumn, title(kDateTitle), widthOf(u"00.00.0000 00:00:00"), eAlign::Centre);
    AddColumn(kTypeColumn, title(kTypeTitle), typeWidth);
    AddColumn(kSizeColumn, title(kSizeTitle), widthOf(FormatExplorerSize(999ull << 30)), eAlign::Right);

    const auto by = [this](auto cFSObject::*field) {
        return std::make_unique<cListViewU64PramSortProvider>(
            [this, field](const sCell &cell) -> uint64_t { return FindObject(cell.item)->*field; });
    };
    SetColumnSortProvider(kNameColumn, std::make_unique<cListViewNameSortProvider>());
    SetColumnSortProvider(kDateColumn, by(&cFSObject::modified));
    SetColumnSortProvider(kTypeColumn, std::make_unique<cListViewNameSortProvider>());
    SetColumnSortProvider(kSizeColumn, by(&cFSObject::size));
}

void cNVWFileListView::OnResized()
{
    cListViewChild::OnResized();
    FitColumns();
}

// The names get what is left. Where that is too little the type gives way, which the picture tells too.
void cNVWFileListView::FitColumns()
{
    constexpr int kNarrowestNames = 200;
    cHeaderChild &header = GetHeader();
    if (!header.GetColumnButton(kSizeColumn) || std::exchange(fittedWidth_, GetWidth()) == GetWidth())
        return;
    const auto taken = [&](int column) { return header.GetPaneSize(column) + header.GetBarWidth(); };
    int left = GetWidth() - GetUiTheme().GetMetric(kScrollBarThickness) - 2 * GetBorderWidth() -
               header.GetBarWidth() - taken(kForecastColumn) - taken(kDateColumn) - taken(kSizeColumn);
    const bool showsType = left - taken(kTypeColumn) >= kNarrowestNames;
    left -= showsType ? taken(kTypeColumn) : 0;
    header.SetPaneSize(kNameColumn, std::max(left, kNarrowestNames));
    if (showsType != header.GetColumnButton(kTypeColumn)->IsVisible())
        ShowColumn(kTypeColumn, showsType);
}

void cNVWFileListView::ShowSortMark(int sorted)
{
    const eArt mark = GetColumnSortAscending(sorted) == true ? eArt::SortUp : eArt::SortDown;
    for (int column = kNameColumn; column <= kSizeColumn; ++column) {
        if (cButtonChild *button = GetHeader().GetColumnButton(column))
            button->SetPicture(column == sorted ? GetArtwork(mark) : nullptr);
    }
}

// --- The rows

void cNVWFileListView::AddRow(sFileRow row, bool isChecked)
{
    const int item = static_cast<int>(rows_.size());
    const cFSObject &object = rows_.emplace_back(std::move(row)).object;
    const int kind = int(object.IsFolder() ? eFileKind::Folder : GetFileKindByExtension(object.name));
    SetItem(item, kNameColumn, object.name, kind);
    ShowForecast(item);
    if (object.modified != kNoTime)
        SetItem(item, kDateColumn, FormatUnixTimeText(UnixTimeUtcToLocal(object.modified)));
    else
        SetItem(item, kDateColumn, u"");
    SetItem(item, kTypeColumn, LangText(kKinds[kind].second));
    // Only a scan adds up what a folder holds. A mounted volume tells the size of its list of entries.
    const bool hasSize =
        !object.IsFolder() || (object.size > 0 && object.fileSystem->GetTypeCode() == eFsType::Recovered);
    SetItem(item, kSizeColumn, hasSize ? FormatExplorerSize(object.size) : u"");
    if (rows_.back().isLost)
        SetCellTextColour(item, kNameColumn, palette::kLostName);
    if (isChecked)
        SetItemChecked(item, true);
}

void cNVWFileListView::RemoveRows()
{
    StopForecasts();
    ClearAll();
    rows_.clear();
    ShowSortMark(kNoItem);
}

const cFSObject *cNVWFileListView::FindObject(int item) const
{
    return item >= 0 && item < std::ssize(rows_) ? &rows_[size_t(item)].object : nullptr;
}

void cNVWFileListView::ShowForecast(int item)
{
    if (const eForecast state = rows_[size_t(item)].forecast.state; state != eForecast::None)
        SetItem(item, kForecastColumn, u"", kFirstForecastPicture + int(state));
}

void cNVWFileListView::DrawRows(cCanvas &canvas)
{
    cListViewChild::DrawRows(canvas);
    std::deque<cForecastJob::sRequest> requests;
    for (const int item : GetItemsInSight()) {
        if (const sFileRow &row = rows_[size_t(item)]; row.forecast.unreadSector)
            requests.push_back({item, *row.forecast.unreadSector, row.object.name, WasDeleted(row.object)});
    }
    if (!requests.empty()) {
        const cVFS &fileSystem = *FindObject(requests.front().row)->fileSystem;
        forecasts_.Request(fileSystem, std::move(requests));
    }
}

bool cNVWFileListView::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || (action.kind != kSorted && action.kind != kForecastsCame))
        return cListViewChild::HandleAction(origin, action);
    if (action.kind == kSorted)
        ShowSortMark(static_cast<const cListViewItemAction &>(action).id);
    for (const auto &[item, state] : forecasts_.TakeAnswers()) {
        rows_[size_t(item)].forecast = {state};
        ShowForecast(item);
    }
    return true;
}

// --- The ticks

void cNVWFileListView::ShowChecks(const sNVWExNode &folder)
{
    for (int item = 0; item < std::ssize(rows_); ++item)
        SetItemChecked(item, folder.IsChecked(sEntryKey(*FindObject(item))));
}

void cNVWFileListView::ToggleRowCheck(int item) { SetItemChecked(item, !IsItemChecked(item), true); }

// Of the rows between two positions, both included.
void cNVWFileListView::ChangeChecks(int first, int last, const std::function<bool(bool)> &change)
{
    for (int position = std::min(first, last); position <= std::max(first, last); ++position) {
        const int item = GetItemAt(position);
        SetItemChecked(item, change(IsItemChecked(item)));
    }
    PostAction(std::make_shared<cListViewItemChecked>(kNoItem, true));
}

void cNVWFileListView::OnItemClick(int item, platform::sModifiers held, platform::eMouseButton button)
{
    const int current = GetCurrentItemId();
    if (held.control && button == platform::eMouseButton::Left) {
        ToggleRowCheck(item);
    } else if (!held.control && held.shift && item != current) {
        const int to = GetItemPosition(item);
        const int from = current == kNoItem ? to : GetItemPosition(current);
        bool isAnyLeftOut = false;
        for (int position = std::min(from, to); position <= std::max(from, to); ++position)
            isAnyLeftOut = isAnyLeftOut || !IsItemChecked(GetItemAt(position));
        ChangeChecks(from, to, [isAnyLeftOut](bool) { return isAnyLeftOut; });
    }
    cListViewChild::OnItemClick(item, held, button);
}

// False for a key that does not move.
bool cNVWFileListView::ToggleAndMove(int key)
{
    const int from = GetItemPosition(GetCurrentItemId());
    const int last = GetItemCount() - 1;
    int to = 0;
    if (key == platform::kKeyUp || key == platform::kKeyDown)
        to = key == platform::kKeyUp ? std::max(from - 1, 0) : std::min(from + 1, last);
    else if (key == platform::kKeyPageUp || key == platform::kKeyPageDown)
        to = GetItemPosition(FindItemOnePageAway(key == platform::kKeyPageDown));
    else if (key == platform::kKeyEnd)
        to = last;
    else if (key != platform::kKeyHome)
        return false;
    if (from < 0)
        return true;

    // The row that is reached stays as it is, unless it is the end that was asked for.
    const bool takesEnd = key == platform::kKeyHome || key == platform::kKeyEnd || to == from;
    const int end = takesEnd ? to : to + (to < from ? 1 : -1);
    if (end == from)
        ToggleRowCheck(GetCurrentItemId());
    else
        ChangeChecks(from, end, Flipped);
    SelectItemById(GetItemAt(to));
    return true;
}

bool cNVWFileListView::OnKeyDown(int key, platform::sModifiers held)
{
    if (held.shift && ToggleAndMove(key))
        return true;
    const int last = GetItemCount() - 1;
    if (key == platform::kKeyInsert)
        ToggleAndMove(platform::kKeyDown);
    else if (key == platform::kKeyPadAdd || (key == 'A' && held.control))
        ChangeChecks(0, last, [](bool) { return true; });
    else if (key == platform::kKeyPadSubtract)
        ChangeChecks(0, last, [](bool) { return false; });
    else if (key == platform::kKeyPadMultiply)
        ChangeChecks(0, last, Flipped);
    return cListViewChild::OnKeyDown(key, held);
}

} // namespace tessaro
