/*
 * Keeps the marks in a map from position to comment and rebuilds the whole list from it after a
 * change. Each row carries its position as data, by which the menu, the buttons and the deletion
 * find the mark again. Going to a mark is posted to the owner of the panel. Saving and loading go
 * through the functions of marks_file.h, and loading can add to the present marks or replace them.
 */
#include "viewers/hex/panels/marks_panel.h"

#include "base/settings/keys.h"
#include "base/text/format.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/forms/custom_form.h"
#include "io/streams/file_io.h"
#include "viewers/hex/forms/forms.h"
#include "viewers/hex/panels/marks_file.h"

namespace tessaro {
namespace {

// Numbers of texts in the panel's section, where 0 to 3 are the hints of the buttons. The three
// menu texts serve as the ids of the menu items too.
enum eText {
    kOffsetColumn = 4,
    kCommentColumn,
    kMenuGoTo,
    kMenuDelete,
    kMenuComment,
    kAppend = 13,
    kDestroy,
    kFileKind,
    kSaveTitle,
    kOpenTitle,
    kCannotCreate,
    kCannotOpen,
    kCannotSave,
    kCannotLoad,
};
enum eButton { kLoad = 10, kSave = 20, kGoToSelected = 30, kClear = 40 };

} // namespace

cPosManagerPanel::cPosManagerPanel()
    : cHexListPanel("wyhex::hvposm", {{kLoad, 0, eArt::Folder},
                                      {kSave, 1, eArt::Floppy},
                                      {kGoToSelected, 2, eArt::GoTo},
                                      {kClear, 3, eArt::Trash}})
{
    GetList().AddColumn(0, LangText(kOffsetColumn), 90);
    GetList().AddColumn(1, LangText(kCommentColumn), 200);
    GetList().SetMultipleSelection(true);
    UpdateButtons();
}

// --- The marks

void cPosManagerPanel::EditMark(uint64_t position)
{
    const auto found = marks_.find(position);
    // The map is touched only once the form has returned a comment, so leaving the form without
    // one creates no mark.
    if (const auto comment = RunMarkPosForm(*this, found == marks_.end() ? u"" : found->second)) {
        marks_[position] = *comment;
        FillList();
    }
}

void cPosManagerPanel::AddMarks(std::span<const int64_t> positions, std::u16string_view comment)
{
    for (const int64_t position : positions)
        marks_[uint64_t(position)] = comment;
    FillList();
}

void cPosManagerPanel::SelectMarkAt(uint64_t position)
{
    // Counts the marks at or before the position; the row is one less, since the rows stand in the
    // order of the map. With marks at 16, 32 and 48, position 40 counts 2 and selects row 1, the
    // mark at 32. Position 5 counts 0, and max turns the -1 into row 0.
    const auto upToThere = std::distance(marks_.begin(), marks_.upper_bound(position));
    GetList().SelectItemById(GetList().GetItemAt(std::max(int(upToThere) - 1, 0)));
    UpdateButtons();
}

void cPosManagerPanel::DeleteSelected()
{
    const cListViewChild &list = GetList();
    // Only the map shrinks during the walk. The rows have to stay until FillList, because the
    // search for the next selected row starts from the current one.
    for (int item = list.GetNextSelectedItemId(); item != list.kNoItem;
         item = list.GetNextSelectedItemId(item))
        marks_.erase(list.GetCellData(item, 0));
    FillList();
}

void cPosManagerPanel::FillList()
{
    cListViewChild &list = GetList();
    list.BeginUpdate();
    list.ClearAll();
    // The position goes in twice, as text to be read and as the data that GetSelectedData and
    // DeleteSelected get back.
    for (const auto &[position, comment] : marks_)
        list.SetItem(list.AddItem(0, FormatWideText(u"0x%08llX", position), -1, position), 1, comment);
    list.EndUpdate();
    UpdateButtons();
}

// Depends on both the marks and the selection, so it has to run after either has changed.
void cPosManagerPanel::UpdateButtons()
{
    GetBar().EnableButton(kSave, !marks_.empty());
    GetBar().EnableButton(kGoToSelected, GetSelectedData().has_value());
    GetBar().EnableButton(kClear, GetSelectedData().has_value());
}

// --- Their file

std::optional<_guardchar<char16_t>> cPosManagerPanel::ChooseFile(cChooser choose, int title)
{
    sFileChooseRequest request{.filters = {{_guardchar<char16_t>(LangText(kFileKind)), u"*.hplst", u"hplst"}},
                               .mayWrite = MakePathCheck(source_)};
    // The request is filled in by the dialog, so its path counts only after success.
    if (!ChooseInStoredFolder(choose, *this, LangText(title), request, settings::kHexBookmarksFolder))
        return std::nullopt;
    return request.path;
}

void cPosManagerPanel::SaveList()
{
    const auto path = ChooseFile(ChooseFileToSave, kSaveTitle);
    if (!path || !ConfirmTargets(*this, {&*path, 1}, source_))
        return;
    cFileIO file;
    if (!file.Create(*path))
        cCustomForm::ShowError(*this, LangText(kCannotCreate));
    else if (!WriteMarks(file, marks_) || !file.Close())
        cCustomForm::ShowError(*this, LangText(kCannotSave));
}

void cPosManagerPanel::LoadList()
{
    const auto path = ChooseFile(ChooseFileToOpen, kOpenTitle);
    if (!path)
        return;
    cFileIO file;
    if (GetPathKind(*path) != ePathKind::File || !file.Open(*path, cFileIO::eAccess::Read))
        return cCustomForm::ShowError(*this, LangText(kCannotOpen)); // a named pipe would block for ever
    // Checked before the question and before any change, so a file of another kind leaves the
    // present marks as they were.
    if (!ReadMarksSignature(file))
        return cCustomForm::ShowError(*this, LangText(kCannotLoad));
    // After a yes the two lists are merged, and where both have a position the comment from the
    // file wins. Otherwise the present marks go first.
    if (!marks_.empty() && !cCustomForm::AskConfirmWarning(*this, LangText(kAppend)))
        marks_.clear();
    const bool isWhole = ReadMarks(file, marks_);
    // Comes before the error message because the records ahead of a damaged one are already in the
    // map and have to show.
    FillList();
    if (!isWhole)
        cCustomForm::ShowError(*this, LangText(kCannotLoad));
}

// --- What people do

void cPosManagerPanel::OnButton(int id)
{
    if (id == kLoad) {
        LoadList();
    } else if (id == kSave) {
        // The position is read within the condition. Without a selected row kGoToSelected matches
        // no branch and nothing happens.
        SaveList();
    } else if (const std::optional<uint64_t> position = GetSelectedData(); id == kGoToSelected && position) {
        OnActivated(*position);
    } else if (id == kClear && cCustomForm::AskConfirmWarning(*this, LangText(kDestroy))) {
        marks_.clear();
        FillList();
    }
}

void cPosManagerPanel::ShowMenu(sPoint at)
{
    // Taken before the menu opens. Going there and editing the comment use this first selected
    // row, while deleting takes the whole selection.
    const std::optional<uint64_t> position = GetSelectedData();
    if (!position)
        return;
    cPopupItems items;
    for (const int text : {kMenuGoTo, kMenuDelete, kMenuComment})
        items[text].text = LangText(text);
    const sPoint corner = GetList().GetScreenPos();
    const sSize size = cPopupMaster::Measure(items);
    // The point is relative to the list, so the list's place on the screen is added. The menu is
    // made a tenth wider than measured.
    const int chosen = ShowPopupMenu(
        *this, items, sRect::At({corner.x + at.x, corner.y + at.y}, {size.width * 11 / 10, size.height}));
    GetList().RequestFocus();
    if (chosen == kMenuGoTo)
        OnActivated(*position);
    else if (chosen == kMenuDelete)
        DeleteSelected();
    else if (chosen == kMenuComment)
        EditMark(*position);
}

// Takes the two requests that only this panel knows. The rest goes to the base, which calls
// OnButton, OnActivated and OnSelectionChanged.
bool cPosManagerPanel::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &GetList() && action.kind == kContextRequested)
        ShowMenu(static_cast<cCtxRequestAction &>(action).at);
    else if (&origin == &GetList() && action.kind == cListViewChild::kDeleteRequested)
        DeleteSelected();
    else
        return cHexListPanel::HandleAction(origin, action);
    return true;
}

} // namespace tessaro
