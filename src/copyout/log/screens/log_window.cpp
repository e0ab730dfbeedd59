/*
 * Shows the entries of a log as rows under a bar of commands, and lets a person read one in full,
 * save them all, change the settings or clear the log. RefreshLogWindow is where rows come and go:
 * it asks the log for what is newer than the last row and keeps shown_ and the list in step. What
 * happens in the bar and the list arrives in HandleAction, which passes it on to the private
 * commands. OpenLogWindow makes the window without rows, so RefreshLogWindow has to be called
 * before anything is listed.
 */
#include "copyout/log/screens/log_window.h"

#include "base/settings/keys.h"
#include "copyout/log/screens/log_forms.h"
#include "gui/controls/bars/app_bar_child.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/core/application.h"
#include "gui/draw/artwork.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/file_chooser.h"
#include "gui/forms/host_paths.h"
#include "gui/views/list_view_child.h"
#include "io/streams/text_file.h"

#include <algorithm>

namespace tessaro {
namespace {

struct sCommand {
    cLogWindow::eCommand id;
    int hint;
    eArt picture;
};
// OnInit makes the buttons in this order. Each id serves as the number of the button, as the key
// of its picture and as the command that RunCommand gets.
constexpr sCommand kCommands[] = {
    {cLogWindow::kView, log_text::kViewMessage, eArt::Eye},
    {cLogWindow::kSave, log_text::kSaveLog, eArt::Floppy},
    {cLogWindow::kConfigure, log_text::kConfigureLogging, eArt::Gear},
    {cLogWindow::kClear, log_text::kClearLog, eArt::Trash},
};

const cPictureMap &GetCommandPictures()
{
    // Built at the first call and kept until the program ends, because the bar is given a pointer
    // to it.
    static const cPictureMap pictures = [] {
        cPictureMap map;
        for (const sCommand &command : kCommands)
            map.Set(command.id, GetArtwork(command.picture));
        return map;
    }();
    return pictures;
}

// Rows are known by the number of their entry and not by their position, so an id stays right when
// rows above it are removed.
int RowOf(const sLogEntry &entry) { return int(entry.number); }

// The check box below the name of the file.
class cLogMsgDetilsSaveLog : public cExtraPropsProvider {
public:
    cLogMsgDetilsSaveLog(std::u16string_view caption, bool &keepsLogging)
        : keepsLogging_(keepsLogging),
          box_(AddAnchoredChild(std::make_unique<cCheckBoxChild>(caption), {80, 0, -81, -1}))
    {
        box_.SetTransparent(true);
    }

    bool Validate() override
    {
        // The answer reaches SaveLogToFile through the reference, so the variable there has to
        // outlive this box. Until Validate runs it keeps its first value, false.
        keepsLogging_ = box_.IsChecked();
        return true;
    }
    int GetPanelWidth() const override { return 80 + box_.GetPreferredSize().width; }
    int GetPanelHeight() const override { return 20; }

private:
    bool &keepsLogging_;
    cCheckBoxChild &box_;
};

} // namespace

cLogWindow::cLogWindow(cQRNLSysLog &log, cKeepFile keepFile, cPathCheck mayWrite)
    : log_(log), keepFile_(std::move(keepFile)), mayWrite_(std::move(mayWrite)),
      bar_(AddChild(std::make_unique<cAppBarChild>())), list_(AddChild(std::make_unique<cListViewChild>()))
{
    SetMinSize({300, 160});
    bar_.SetPictureSource(&GetCommandPictures());
    bar_.SetScaleForDpi(0.833);
    list_.SetRowPictures(&GetSeverityPictures());
    list_.SetRowSeparatorColour(0xF8F8F8);
    list_.SetRowSpacing(4);
    list_.SetTextPadding(3);
    list_.SetFullRowSelect(true);
}

void cLogWindow::OnInit()
{
    for (const sCommand &command : kCommands)
        bar_.SetButton(command.id, LangText(command.hint), command.id);
    const int top = bar_.GetBarHeight();
    bar_.SetPlace({0, 0, -1, top});
    list_.SetPlace({0, top, -1, -top - 1});
    list_.AddColumn(0, LangText(log_text::kTime), 140);
    list_.AddColumn(1, LangText(log_text::kMessage), 600);
    list_.RequestFocus();
    EnableCommands();
}

void cLogWindow::RefreshLogWindow()
{
    constexpr ptrdiff_t kMostToRemove = 100; // one by one; each moves all the rows below it

    cQRNLSysLog::sNews news = log_.GetEntriesAfter(shown_.empty() ? 0 : shown_.back().number);
    // The log may have dropped old entries since the last look. With rows 1 to 5 and a firstKept
    // of 3 this points to row 3, so rows 1 and 2 go. After a Clear firstKept is above the number
    // of every row, and all of them go.
    const auto firstKept = std::ranges::lower_bound(shown_, news.firstKept, {}, &sLogEntry::number);
    list_.BeginUpdate();
    if (firstKept - shown_.begin() > kMostToRemove)
        list_.ClearAll();
    for (auto dropped = shown_.begin(); dropped != firstKept; ++dropped)
        list_.RemoveItem(RowOf(*dropped));
    shown_.erase(shown_.begin(), firstKept);

    std::ranges::move(news.entries, std::back_inserter(shown_));
    // The count of the list is the index of the first entry without a row: with 3 rows kept and 2
    // new entries the loop starts at index 3. After ClearAll the count is 0, so the kept entries
    // get their rows again too.
    for (auto entry = shown_.begin() + list_.GetItemCount(); entry != shown_.end(); ++entry) {
        list_.SetItem(RowOf(*entry), 0, FormatLogTime(entry->time), int(entry->severity));
        list_.SetItem(RowOf(*entry), 1, entry->text);
    }
    list_.EndUpdate();
    EnableCommands();
}

void cLogWindow::EnableCommands()
{
    bar_.EnableButton(kView, list_.GetNextSelectedItemId() != cListViewChild::kNoItem);
    bar_.EnableButton(kSave, !shown_.empty());
    bar_.EnableButton(kClear, !shown_.empty());
}

bool cLogWindow::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEscape)
        return cPanelChild::KeyDown(key, held);
    GetWindow()->GetMaker().DestroyHolder(*GetWindow());
    return true;
}

bool cLogWindow::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &bar_ && action.kind == cAppBarChild::kCommand)
        RunCommand(static_cast<cAppBarChild::cAppBarAction &>(action).button);
    else if (&origin == &list_ && action.kind == cListViewChild::kItemActivated)
        ShowSelected();
    else if (&origin == &list_ && action.kind == cListViewChild::kSelectionChanged)
        EnableCommands();
    else
        return cPanelChild::HandleAction(origin, action);
    return true;
}

void cLogWindow::RunCommand(int command)
{
    // The last branch takes whatever id is left, so a new command needs a branch of its own above
    // it, or its button would offer to clear the log.
    if (command == kView)
        ShowSelected();
    else if (command == kSave)
        SaveLogToFile();
    else if (command == kConfigure)
        ShowLogConfig(*this, log_);
    else
        ClearLog();
}

void cLogWindow::ShowSelected()
{
    const auto entry = std::ranges::find(shown_, list_.GetNextSelectedItemId(), RowOf);
    if (entry != shown_.end())
        ShowMessageDetails(*this, entry->severity, FormatLogTime(entry->time), entry->text);
}

void cLogWindow::SaveLogToFile()
{
    cApplicationConfig &config = GetApplication()->GetConfig();
    bool keepsLogging = false;
    sFileChooseRequest request{
        .path = u"events.log",
        .initialFolder = config.GetString(settings::kLogFolder).value_or(u""),
        .filters = {{_guardchar<char16_t>(LangText(log_text::kLogFiles)), u"*.log", u"log"}},
        .mayWrite = mayWrite_,
        .extraOptions =
            std::make_unique<cLogMsgDetilsSaveLog>(LangText(log_text::kKeepLogging), keepsLogging)};
    if (!ChooseFileToSave(*this, LangText(log_text::kSaveLogAs), request) ||
        (mayWrite_ && !mayWrite_(*this, request.path)))
        return;
    config.SetString(settings::kLogFolder, GetFolderOfPath(request.path));
    config.Save();
    if (GetPathKind(request.path) == ePathKind::File &&
        !cCustomForm::AskConfirm(*this, LangText(log_text::kOverwrite)))
        return;

    // Events may have come while the dialogs were open; this takes them into shown_, from which
    // the file is written.
    RefreshLogWindow();
    _guardchar<char16_t> text;
    for (const sLogEntry &entry : shown_)
        text += FormatLogLine(entry);
    auto file = std::make_unique<cTextFile>();
    // The steps stop at the first that fails. A file that is not kept is closed here, so that a
    // failure to close is reported too; one that is kept stays open and is handed to keepFile_.
    if (!file->CreateTextFile(request.path) || !file->WriteText(text) || (!keepsLogging && !file->Close()))
        cCustomForm::ShowError(*this, LangText(log_text::kNotCreated));
    else if (keepsLogging)
        keepFile_(std::move(file));
}

void cLogWindow::ClearLog()
{
    if (!cCustomForm::AskConfirm(*this, LangText(log_text::kReallyClear)))
        return;
    log_.Clear();
    RefreshLogWindow();
}

void OpenLogWindow(cChildElement &owner, cElementRef &slot, cQRNLSysLog &log, cLogWindow::cKeepFile keepFile,
                   cPathCheck mayWrite)
{
    if (slot)
        return slot->GetWindow()->GetHost().Raise();
    auto window = std::make_unique<cLogWindow>(log, std::move(keepFile), std::move(mayWrite));
    slot = window.get();
    // Read before the window is moved into its holder, because the pointer is empty after that.
    const std::u16string_view title = window->LangTextOf(owner, log_text::kTitle);
    GetApplication()->GetWindowMaker().CreateHolder(title, {800, 220}, std::move(window));
}

} // namespace tessaro
