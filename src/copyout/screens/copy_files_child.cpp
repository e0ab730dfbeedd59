/*
 * Runs a copy job in a panel with a status line, a list of messages, a meter and buttons, and
 * offers the same panel in a modal window. StartCopy turns the settings into a task and StartTask
 * hands it to the job, which reports through the On... methods and asks through the Ask...
 * methods. What these change in the list and the buttons is posted as a cJobAction and carried out
 * by HandleAction if it belongs to the current run. The tally is shared with the job under
 * tallyMutex_. ShowEnd closes a run, and StopCopying has to come before any new one.
 */
#include "copyout/screens/copy_files_child.h"

#include "base/settings/keys.h"
#include "base/text/format.h"
#include "copyout/events.h"
#include "copyout/screens/copy_meter.h"
#include "fs/core/vfs.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/core/application.h"
#include "gui/draw/artwork.h"
#include "gui/draw/theme.h"
#include "gui/forms/custom_form.h"
#include "gui/forms/file_chooser.h"
#include "gui/forms/host_paths.h"
#include "gui/views/simple_list_view_element.h"
#include "io/streams/text_file.h"

namespace tessaro {
namespace {

using eState = sActivityEvent::eState;
using eLine = cBaseCopyFilesChild::eLine;

// The hint of a button follows its caption, but for Abort.
enum eText {
    // These are numbers of texts in the language section, so a value can't change without the
    // texts. ShowButtons adds 1 to a caption to get its hint, as in 36 and 37 for the pause
    // button.
    kDialogTitle = 3,
    kSaveReportText = 4,
    kAbortText = 5,
    kCloseText = 6,
    kProcessing = 7,
    kNotWritten = 11,
    kAborted = 12,
    kNotCreated = 14,
    kFailedToProcess = 16,
    kFinishedText = 17,
    kReportObjects = 20,
    kReportFile = 21,
    kReportFolder = 22,
    kReportTarget = 23,
    kReportErrors = 24,
    kSkippedExisting = 30,
    kReplacedExisting = 31,
    kSavedUnderName = 32,
    kSummingUp = 34,
    kAbortHint = 35,
    kPauseText = 36,
    kHoldText = 38,
    kResumeText = 40,
    kChooseDestination = 42,
    kNoErrors = 44,
    kWithErrors = 45,
    kSkipFileText = 46,
    kOverwriteReport = 55,
    kKeptExisting = 58,
    kSourceLost = 59,
    kTargetLost = 60,
    kStopping = 61,
    kWaitingForSource = 62,
    kProcessed = 64,
    kNotSaved = 65,
    kOverwritten = 66,
    kBrokenFolders = 67,
    kBlank = 70,
};

// Why something was not copied, or not well.
int TextOfReason(eCopyResult result)
{
    switch (result) {
    case eCopyResult::SourceNotOpened:
        return 9;
    case eCopyResult::SourceNotRead:
        return 10;
    case eCopyResult::TargetNotWritten:
        return kNotWritten;
    case eCopyResult::FileNotMade:
        return kNotCreated;
    case eCopyResult::FolderNotMade:
        return 15;
    case eCopyResult::EncryptionNotKnown:
        return 28;
    case eCopyResult::DoneWithReadErrors:
        return 43;
    case eCopyResult::Skipped:
        return 48;
    case eCopyResult::DoneWithoutStreams:
        return 56;
    case eCopyResult::DoneStillEncrypted:
        return 57;
    case eCopyResult::DoneOverwritten:
        return 63;
    case eCopyResult::CompressedByMac:
        return 68;
    case eCopyResult::DoneBlank:
        return 69;
    // OnObjectResult returns before it asks for a reason for these three; they fall through to the
    // text for an aborted copy.
    case eCopyResult::Done:
    case eCopyResult::KeptExisting:
    case eCopyResult::Aborted:
        break;
    }
    return kAborted;
}

eText TextOfEnd(eCopyEnd end)
{
    switch (end) {
    case eCopyEnd::Complete:
        return kFinishedText;
    case eCopyEnd::SourceLost:
        return kSourceLost;
    case eCopyEnd::TargetLost:
        return kTargetLost;
    case eCopyEnd::Stopped:
    case eCopyEnd::Aborted:
        break;
    }
    return kAborted;
}

constexpr int kFromJob = 6; // cJobAction
// Carries a function from the job to HandleAction, with the number of the run that sent it.
// Without that number a message still waiting from an earlier run would show up in the next one.
struct cJobAction : cSentChildAction {
    cJobAction(unsigned ofRun, std::function<void()> toRun)
        : cSentChildAction(kFromJob), run(ofRun), function(std::move(toRun))
    {
    }
    const unsigned run;
    const std::function<void()> function;
};

const cPictureMap &GetLinePictures()
{
    static const cPictureMap pictures = [] {
        cPictureMap map;
        map.Set(int(eLine::Success), GetUiTheme().GetPicture(kNoticeMark));
        map.Set(int(eLine::Failure), GetUiTheme().GetPicture(kErrorMark));
        map.Set(int(eLine::Conflict), GetUiTheme().GetPicture(kWarningMark));
        return map;
    }();
    return pictures;
}

constexpr int kSkipFilePicture = kThemePictures;
const cPictureMap &GetButtonPictures()
{
    static const cPictureMap pictures = [] {
        // A copy of the theme's pictures with one more added, so the theme's own map stays
        // unchanged. The map is static because the tool bar is given a pointer to it.
        cPictureMap map = GetUiTheme().GetPictures();
        map.Set(kSkipFilePicture, GetArtwork(eArt::SkipFile));
        return map;
    }();
    return pictures;
}

} // namespace

cBaseCopyFilesChild::cBaseCopyFilesChild()
    : status_(AddChild(std::make_unique<cStaticElement>())),
      list_(AddChild(std::make_unique<cSimpleListViewElement>())),
      meter_(AddChild(std::make_unique<cCopyMeter>())), toolBar_(AddChild(std::make_unique<cToolBarChild>()))
{
    status_.SetTransparent(true);
    list_.SetPictureList(&GetLinePictures());
    list_.SetWantsDoubleClicks(true);
    meter_.Hide();
    toolBar_.SetTransparent(true);
    toolBar_.SetStatePictureList(cButtonChild::eState::Normal, &GetButtonPictures());
    toolBar_.SetOverflowMode(cToolBarChild::eOverflow::End);
}

// The job calls back into this panel, so it has to be stopped while the members still exist.
cBaseCopyFilesChild::~cBaseCopyFilesChild() { StopCopying(); }

cBaseCopyFilesChild::sTally &cBaseCopyFilesChild::sTallies::Of(eCopyResult result)
{
    // The order of the cases counts: overwritten and blank files are sorted out by name before
    // HasArrived decides between flawed and missing for the rest.
    return result == eCopyResult::Done              ? whole
           : result == eCopyResult::DoneOverwritten ? overwritten
           : result == eCopyResult::DoneBlank       ? blank
           : result == eCopyResult::KeptExisting    ? kept
           : HasArrived(result)                     ? flawed
                                                    : missing;
}

uint64_t cBaseCopyFilesChild::GetFilesThere() const
{
    const std::lock_guard lock(tallyMutex_);
    // A file that was kept in place of the new one is there as well, so it counts although nothing
    // was copied over it.
    return tally_.GetProcessed().count - tally_.missing.count + tally_.kept.count;
}

bool cBaseCopyFilesChild::IsAllWell() const
{
    const std::lock_guard lock(tallyMutex_);
    return tally_.GetProcessed().count == tally_.whole.count && tally_.brokenFolders == 0;
}

// --- The looks

void cBaseCopyFilesChild::OnInit()
{
    ShowButtons(false);
    Layout();
}

void cBaseCopyFilesChild::Layout()
{
    constexpr int kStatusHeight = 20;
    constexpr int kBarHeight = 24;
    constexpr int kGap = 4;
    const int meter = meter_.GetWantedHeight(GetWidth());
    // Sizes are reckoned from the bottom edge. With a meter 30 high below is 4 + 24 + 4 + 30 = 62:
    // the list ends 62 above the edge, the meter fills 58 to 28 and the tool bar the last 24.
    // Without the meter below is 28, so Layout has to run again after the meter is shown or
    // hidden.
    const int below = kGap + kBarHeight + (meter_.IsVisible() ? kGap + meter : 0);
    status_.SetPlace({0, 0, -1, kStatusHeight});
    list_.SetPlace({0, kStatusHeight, -1, -kStatusHeight - below - 1});
    meter_.SetPlace({0, -below + kGap - 1, -1, meter});
    toolBar_.SetPlace({0, -kBarHeight - 1, -1, kBarHeight});
}

void cBaseCopyFilesChild::ShowButtons(bool isPaused)
{
    const auto show = [&](eButton button, int text, int hint, int picture, bool isEnabled) {
        toolBar_.SetButton(button, LangText(text), picture);
        toolBar_.SetButtonHint(button, LangText(hint));
        toolBar_.EnableButton(button, isEnabled);
    };
    const int pause = isPaused ? kResumeText : kPauseText;
    // A report can be saved when there are lines and the job is paused or over, not while new
    // lines may still come in.
    show(kSaveReport, kSaveReportText, -1, kSavePicture, lineCount_ > 0 && (isPaused || !isCopying_));
    show(kAbort, isCopying_ ? kAbortText : kCloseText, isCopying_ ? kAbortHint : -1, kCancelPicture, true);
    show(kPause, pause, pause + 1, isPaused ? kResumePicture : kPausePicture, isCopying_);
    show(kHold, kHoldText, kHoldText + 1, kHoldPicture, isCopying_ && !isPaused);
    show(kSkipFile, kSkipFileText, kSkipFileText + 1, kSkipFilePicture, isCopying_);
}

int cBaseCopyFilesChild::AddLine(eLine kind, std::u16string_view text)
{
    const int key = list_.AddItem(text, lineCount_++, nullptr, int(kind));
    list_.EnsureItemVisible(key);
    return key;
}

void cBaseCopyFilesChild::ClearLines()
{
    list_.Clear();
    lineCount_ = 0;
}

// --- A run

bool cBaseCopyFilesChild::StartCopy(std::vector<cFSObject> sources, std::u16string_view target,
                                    cFileCopyFilter *checkFilter, bool quietReplace, uint32_t flags,
                                    const sCopyFilterOptions *options)
{
    // Has to come first, since sources[0] is read below.
    if (sources.empty())
        return false;
    cApplicationConfig &config = GetApplication()->GetConfig();
    // Options switch the quiet way off: conflicts are then answered and reported as the settings
    // say, even if quietReplace is true.
    const bool isQuiet = quietReplace && !options;
    // Found out before the sources are moved into the task, as is isRebuilt, which goes by the
    // file system of the first source alone.
    const bool isSingleFile = sources.size() == 1 && sources[0].kind == eFsObject::File;
    const bool isRebuilt = sources[0].fileSystem->GetTypeCode() == eFsType::Recovered;
    const int64_t totalProgress = config.GetNumber(settings::kCopyTotalProgress);

    // The setting 2 shows the total for every copy, 1 just for recovered file systems, any other
    // value for none. A total needs the sizes beforehand, so the same flag makes the job sum them
    // up first.
    const bool showsTotal = totalProgress == 2 || (totalProgress == 1 && isRebuilt);

    // The old run ends before the lines are cleared, so that none of its messages can land in the
    // new list.
    StopCopying();
    ClearLines();
    meter_.Start(showsTotal);
    return StartTask(
        {.sources = std::move(sources),
         .target = _guardchar<char16_t>(target),
         .flags = flags,
         .options = options ? *options : sCopyFilterOptions(),
         .selection = checkFilter,
         .sumsUpFirst = showsTotal,
         .conflictAnswer = isQuiet ? eConflictAnswer::Replace
                                   : eConflictAnswer(config.GetNumber(settings::kCopyConflictAction)),
         .tellsConflicts = !isQuiet && config.GetNumber(settings::kCopyConflictsToLog) != 0},
        !isSingleFile && config.GetFlag(settings::kCopySummaryLog));
}

bool cBaseCopyFilesChild::StartTask(sCopyTask task, bool addsSummary)
{
    // Needed for callers that come here directly. After StartCopy it does no harm: run_ goes up
    // once more, and it is just compared for being equal.
    StopCopying();
    addsSummary_ = addsSummary;
    sources_ = task.sources;
    target_ = task.target;
    currentSize_ = 0;
    tally_ = {};
    hasWholeData_ = true;
    status_.SetText({});

    // The job may call back as soon as it is configured, so all that its callbacks use is reset
    // above. The sources and the target are copied before the task is moved away.
    isCopying_ = job_.Configure(*this, std::move(task));
    if (isCopying_) {
        KeepSystemAwake();
        LogCopying(eState::Started);
        PostActionKind(kStarted);
    }
    meter_.Show(isCopying_);
    ShowButtons(false);
    Layout();
    return isCopying_;
}

void cBaseCopyFilesChild::Abort()
{
    if (!isCopying_)
        return;
    LogCopying(eState::Interrupted);
    // The stop is requested before the status is set, because ShowStatus keeps silent from then on
    // and can't replace the text about stopping. The run goes on until the job reports its end and
    // ShowEnd follows.
    job_.RequestStop();
    status_.SetText(LangText(kStopping));
}

void cBaseCopyFilesChild::StopCopying()
{
    job_.Stop();
    // Messages of the run that are still waiting now carry an old number, and HandleAction drops
    // them.
    ++run_;
    // The exchange lets AllowSystemSleep answer each KeepSystemAwake of StartTask once, however
    // often this method is called.
    if (std::exchange(isCopying_, false))
        AllowSystemSleep();
    meter_.Hide();
}

bool cBaseCopyFilesChild::CanCloseSelf()
{
    // Closing during a copy just asks the job to stop and answers false, so the person has to
    // close again once it has ended. The abort button takes this way too.
    if (isCopying_)
        Abort();
    else
        PostActionKind(kCloseRequested);
    return !isCopying_;
}

void cBaseCopyFilesChild::ShowEnd(eCopyEnd end)
{
    // Comes first, so that the tally is read below with the job at rest and the buttons are set
    // for a panel that no longer copies.
    StopCopying();
    end_ = end;
    if (end != eCopyEnd::Complete)
        AddLine(eLine::Failure, LangText(TextOfEnd(end)));
    if (tally_.kept.count > 0)
        AddLine(eLine::Conflict,
                FormatWideText(LangText(kKeptExisting), tally_.kept.count, tally_.kept.bytes));
    // Marks where the summary begins, for FormatReport. If no summary follows it stays equal to
    // lineCount_, which tells the report to make its own.
    summaryLine_ = lineCount_;
    if (addsSummary_ || !IsAllWell() || tally_.kept.count > 0) {
        for (const auto &[kind, text] : FormatSummary())
            AddLine(kind, text);
    }
    LogCopying(eState::Finished);
    status_.SetText(LangText(TextOfEnd(end)));
    ShowButtons(false);
    Layout();

    // A run that left no line has nothing to show, so the panel asks to be closed at once. The
    // path of completionPath_ is announced in that case alone.
    PostActionKind(lineCount_ > 0 ? kFinished : kCloseRequested);
    if (lineCount_ == 0 && !completionPath_.empty())
        PostAction(std::make_shared<cFileUserPathCompleteAction>(completionPath_));
}

// --- What the job tells and asks

void cBaseCopyFilesChild::Post(std::function<void()> function)
{
    PostDirectAction(std::make_shared<cJobAction>(run_, std::move(function)));
}

bool cBaseCopyFilesChild::Send(std::function<void()> function)
{
    return SendDirectAction(std::make_shared<cJobAction>(run_, std::move(function)));
}

void cBaseCopyFilesChild::PostLine(eLine kind, _guardchar<char16_t> text)
{
    // The line owns its text, because the function runs after the caller has gone on.
    Post([this, kind, line = std::move(text)] { AddLine(kind, line); });
}

void cBaseCopyFilesChild::ShowStatus(std::u16string_view text)
{
    if (!job_.IsStopRequested()) // which has a status of its own
        status_.SetTextSafe(text);
}

void cBaseCopyFilesChild::OnSizePassStarted()
{
    // Remembered so that OnWaitingForSource can put it back when the wait is over.
    processing_ = LangText(kSummingUp);
    ShowStatus(processing_);
}

void cBaseCopyFilesChild::OnTotalSize(uint64_t bytes) { meter_.SetTotal(bytes); }

void cBaseCopyFilesChild::OnProgress(double percent)
{
    // The percentage is that of the current object: with 1000 bytes done before, a size of 500 and
    // 40 percent, the meter is given 1200.
    meter_.ShowProgress(percent, tally_.GetBytes() + uint64_t(double(currentSize_) * percent / 100));
}

void cBaseCopyFilesChild::OnObjectStarted(std::u16string_view path, uint64_t size)
{
    // The limit keeps the product in OnProgress within a uint64_t. A size of all ones would round
    // up to 2^64 as a double, which no longer fits; INT64_MAX becomes 2^63 at 100 percent.
    currentSize_ = std::min<uint64_t>(size, INT64_MAX);
    processing_ = FormatWideText(LangText(kProcessing), path);
    ShowStatus(processing_);
}

void cBaseCopyFilesChild::OnObjectResult(eCopyResult result, std::u16string_view path, uint64_t size,
                                         bool isFile)
{
    const bool isAborted = result == eCopyResult::Aborted; // which the end will say
    const bool isKept = result == eCopyResult::KeptExisting;
    const bool isFailure = result != eCopyResult::Done && !isKept;
    {
        const std::lock_guard lock(tallyMutex_);
        // Files are counted by their result, good or bad. Folders are counted just when they
        // failed, and not when the copy was aborted.
        if (isFile)
            tally_.Of(result).Add(size);
        else if (isFailure && !isAborted)
            ++tally_.brokenFolders;
    }
    if (!isAborted && !IsDataWhole(result))
        hasWholeData_ = false;
    meter_.EndFile(tally_.GetBytes());
    if (!isFailure || isAborted)
        return;
    const std::u16string_view reason = LangText(TextOfReason(result));
    if (result == eCopyResult::DoneOverwritten || result == eCopyResult::DoneBlank) // no failures of the copy
        PostLine(eLine::Conflict, _guardchar<char16_t>(path).append(u": ").append(reason));
    else
        PostLine(eLine::Failure, FormatWideText(LangText(kFailedToProcess), path, reason));
}

void cBaseCopyFilesChild::OnObjectLost(eCopyResult result, uint64_t size)
{
    const std::lock_guard lock(tallyMutex_);
    // Takes back what OnObjectResult added. The result and the size have to be the same as then,
    // or the totals no longer match the files.
    tally_.Of(result).TakeBack(size);
}

void cBaseCopyFilesChild::OnConflictResolved(std::u16string_view path, eResolved how)
{
    const eText text = how == eResolved::Skipped    ? kSkippedExisting
                       : how == eResolved::Replaced ? kReplacedExisting
                                                    : kSavedUnderName;
    PostLine(eLine::Conflict, FormatWideText(LangText(text), path));
}

void cBaseCopyFilesChild::OnPaused()
{
    LogCopying(eState::Paused);
    job_.Control().TakeHold();
    // The buttons change here and not at the click, since the job may take a while to come to a
    // halt.
    Post([this] { ShowButtons(true); });
}

void cBaseCopyFilesChild::OnResumed()
{
    // A stop can end a pause too. Abort has logged that as an interruption, so it is not logged as
    // a resumption.
    if (!job_.IsStopRequested())
        LogCopying(eState::Resumed);
    Post([this] { ShowButtons(false); });
}

void cBaseCopyFilesChild::OnWaitingForSource(bool isWaiting)
{
    ShowStatus(isWaiting ? LangText(kWaitingForSource) : std::u16string_view(processing_));
}

void cBaseCopyFilesChild::OnCopyFinished(eCopyEnd end)
{
    Post([this, end] { ShowEnd(end); });
}

sOverwriteAnswer cBaseCopyFilesChild::AskOverwrite(std::u16string_view path, uint64_t newSize, uint32_t)
{
    constexpr sOverwriteAnswer kWithoutAnswer{eConflictAnswer::KeepExisting}; // a stop overrides it
    PostActionKind(kQuestionFollows);
    LogCopying(eState::AsksAboutConflict);
    // The path is copied into the function, so that the dialog does not depend on the caller's
    // view of it. If no answer comes back the existing file is kept.
    const auto ask = [this, inTheWay = _guardchar<char16_t>(path), newSize](sOverwriteAnswer &answer) {
        answer = ShowOverwriteDialog(*this, inTheWay, newSize);
    };
    return Ask(kWithoutAnswer, ask).value_or(kWithoutAnswer);
}

eSaveFailedAnswer cBaseCopyFilesChild::AskSaveFailed(_guardchar<char16_t> &, _guardchar<char16_t> &,
                                                     std::u16string_view, eCopyResult)
{
    // This panel does not ask: it skips the object and leaves the target and the name as they were
    // given.
    return eSaveFailedAnswer::Skip;
}

eHoldAnswer cBaseCopyFilesChild::AskOnHold(_guardchar<char16_t> &target)
{
    struct sHold {
        _guardchar<char16_t> target;
        eHoldAnswer answer = eHoldAnswer::Abort;
    };
    // The dialogs work on a copy of the target, which is taken over once there is an answer.
    // Without one the copy is aborted and the target stays the same.
    const auto hold =
        Ask(sHold{target}, [this](sHold &asked) { asked.answer = RunHoldDialogs(asked.target); });
    if (!hold)
        return eHoldAnswer::Abort;
    target = hold->target;
    return hold->answer;
}

// --- What the person does

bool cBaseCopyFilesChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == this && action.kind == kFromJob) {
        // An action of an earlier run is dropped here, yet still counts as handled.
        if (const auto &fromJob = static_cast<cJobAction &>(action); fromJob.run == run_)
            fromJob.function();
    } else if (&origin == &toolBar_ && action.kind == cToolBarChild::kButtonPressed) {
        OnButton(static_cast<cToolBarChild::cTbButtonAction &>(action).id);
    } else if (&origin == &list_ && action.kind == kDoubleClicked) {
        // A double click below the last line finds no item. The text is copied so that the message
        // does not depend on the row while it is open.
        if (const auto *line = list_.GetItemAt(static_cast<cDoubleClickAction &>(action).at))
            cCustomForm::ShowInformation(*this, _guardchar<char16_t>(line->text));
    } else {
        return cPanelChild::HandleAction(origin, action);
    }
    return true;
}

void cBaseCopyFilesChild::OnButton(int button)
{
    cCopyControl &control = job_.Control();
    switch (button) {
    case kSaveReport:
        return SaveCopyReport();
    case kPause: // the buttons change when the job stands still
        return control.IsPaused() ? control.Resume() : control.Pause();
    case kHold:
        // Disabled at once, so that a second click can't ask again. RunHoldDialogs enables it
        // through ShowButtons when the question has been answered.
        toolBar_.EnableButton(kHold, false);
        return control.HoldBeforeNext();
    case kSkipFile:
        return SkipCurrentFile();
    default:
        CanCloseSelf();
    }
}

eHoldAnswer cBaseCopyFilesChild::RunHoldDialogs(_guardchar<char16_t> &target)
{
    LogCopying(eState::Paused);
    eHoldChoice choice = RunHoldActionForm(*this);
    // Giving up the choice of a folder leads back to the first question, not to an abort. The loop
    // ends with a new target or with another choice.
    while (choice == eHoldChoice::ChangeDestination &&
           !ChooseNewTarget(*this, LangText(kChooseDestination), target, targetCheck_))
        choice = RunHoldActionForm(*this);
    ShowButtons(false);

    const bool goesOn = choice == eHoldChoice::Continue || choice == eHoldChoice::ChangeDestination;
    LogCopying(goesOn ? eState::Resumed : eState::Interrupted);
    return goesOn ? eHoldAnswer::GoOn : eHoldAnswer::Abort;
}

// --- The report

cBaseCopyFilesChild::cSummary cBaseCopyFilesChild::FormatSummary() const
{
    // Asked before the lock is taken, because IsAllWell takes the same lock itself.
    const bool isAllWell = IsAllWell();
    const std::lock_guard lock(tallyMutex_);
    const sTally all = tally_.GetProcessed();
    // Bound by position, so these names have to follow the order of the members in the tally.
    const auto &[whole, flawed, overwritten, blank, missing, kept, brokenFolders] = tally_;

    cSummary lines;
    const auto add = [&](eLine kind, int text, auto... numbers) {
        lines.emplace_back(kind, FormatWideText(LangText(text), numbers...));
    };
    if (flawed.count > 0)
        add(eLine::Success, kWithErrors, all.count, all.bytes, flawed.count, flawed.bytes);
    else
        add(eLine::Success, isAllWell ? kNoErrors : kProcessed, all.count, all.bytes);
    if (overwritten.count > 0)
        add(eLine::Conflict, kOverwritten, overwritten.count, overwritten.bytes);
    if (blank.count > 0)
        add(eLine::Conflict, kBlank, blank.count, blank.bytes);
    if (missing.count > 0)
        add(eLine::Failure, kNotSaved, missing.count, missing.bytes);
    if (brokenFolders > 0)
        add(eLine::Failure, kBrokenFolders, brokenFolders);
    return lines;
}

_guardchar<char16_t> cBaseCopyFilesChild::FormatReport() const
{
    _guardchar<char16_t> report;
    const auto write = [&](std::u16string_view text = {}, std::u16string_view more = {}) {
        report.append(text).append(more).append(u"\r\n");
    };
    write();
    write(LangText(kReportObjects));
    for (const cFSObject &source : sources_)
        if (source.IsFolder() || source.kind == eFsObject::File)
            write(LangText(source.IsFolder() ? kReportFolder : kReportFile), source.name);
    write();
    write(LangText(kReportTarget), target_);
    write();
    write(LangText(kReportErrors));

    const bool endsWithSummary = !isCopying_ && summaryLine_ < lineCount_;
    for (int line = 0; line < lineCount_; ++line) {
        if (endsWithSummary && line == summaryLine_)
            write();
        write(list_.GetItem(line)->text);
    }
    write();
    if (!endsWithSummary) {
        for (const auto &[kind, text] : FormatSummary())
            write(text);
    }
    return report;
}

void cBaseCopyFilesChild::SaveCopyReport()
{
    cApplicationConfig &config = GetApplication()->GetConfig();
    sFileChooseRequest request{.path = u"copying_report.txt",
                               .initialFolder = config.GetString(settings::kCopyReportFolder).value_or(u""),
                               .mayWrite = targetCheck_};
    if (!ChooseFileToSave(*this, LangText(kSaveReportText), request))
        return;
    // The folder is remembered as soon as it is chosen, even if the check or the person then turns
    // the file down.
    config.SetString(settings::kCopyReportFolder, GetFolderOfPath(request.path));
    config.Save();
    if (targetCheck_ && !targetCheck_(*this, request.path))
        return;
    if (GetPathKind(request.path) == ePathKind::File &&
        !cCustomForm::AskConfirm(*this, LangText(kOverwriteReport)))
        return;

    const eTextSaved saved = SaveTextFile(request.path, FormatReport());
    if (saved != eTextSaved::Whole)
        cCustomForm::ShowError(*this, LangText(saved == eTextSaved::NotCreated ? kNotCreated : kNotWritten));
}

// --- The panel in a window of its own

namespace {

class cCopyFilesForm : public cCustomForm {
public:
    cCopyFilesForm(std::vector<cFSObject> sources, std::u16string_view target, cPathCheck check,
                   std::function<bool(cChildElement &)> givesUp)
        : sources_(std::move(sources)), target_(target), givesUp_(std::move(givesUp)),
          panel_(GetBody().AddAnchoredChild(std::make_unique<cBaseCopyFilesChild>(), {0, 0, -1, -1}))
    {
        panel_.SetTargetCheck(std::move(check));
    }

private:
    std::string_view GetLangSectionName() const override { return "qrnl::copyfiles"; }

    void OnInit() override
    {
        cCustomForm::OnInit();
        bar_ = &AddButtonBar({{LangText(kAbortText), kCancelPicture}});
    }

    bool OnFormReady() override
    {
        panel_.GetToolBar().ShowButton(cBaseCopyFilesChild::kAbort, false); // the form has its own
        // The sources are moved out, so this can run once for each form. A copy that does not
        // start ends the form with 0.
        return panel_.StartCopy(std::move(sources_), target_, nullptr, true, copy_flag::kTolerant, nullptr) ||
               End(0);
    }

    void OnButton(int /*number*/) override { Cancel(); }
    bool Cancel() override
    {
        if (!panel_.IsCopying())
            return End(0);
        const auto now = std::chrono::steady_clock::now();
        // The first call asks the job to stop, and the form stays open until the panel reports
        // back. If that takes more than a second, a further call may ask givesUp_ whether to leave
        // without waiting; without that function, or if it says no, the form goes on waiting.
        if (!abortedAt_) {
            abortedAt_ = now;
            panel_.Abort();
        } else if (now - *abortedAt_ > std::chrono::seconds(1) && givesUp_ && givesUp_(*this)) {
            End(0);
        }
        return true;
    }
    bool CanCloseSelf() override
    {
        if (!panel_.IsCopying())
            return true;
        // A close during the copy is treated as Cancel and refused; if Cancel ends the form, it
        // does so through End.
        Cancel();
        return false;
    }

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        // 1 means that the run left no line at all. When a person closes the panel after reading
        // messages the result is 0, even if those were just a summary.
        if (&origin == &panel_ && action.kind == cBaseCopyFilesChild::kCloseRequested)
            return End(panel_.GetLineCount() == 0 ? 1 : 0);
        if (&origin == &panel_ && action.kind == cBaseCopyFilesChild::kFinished)
            return bar_->SetButton(1, LangText(kCloseText), kCancelPicture);
        return cCustomForm::HandleAction(origin, action);
    }

    std::vector<cFSObject> sources_;
    const _guardchar<char16_t> target_;
    const std::function<bool(cChildElement &)> givesUp_;
    // A double click is not to be taken for a second Abort.
    std::optional<std::chrono::steady_clock::time_point> abortedAt_;
    cBaseCopyFilesChild &panel_;
    cToolBarChild *bar_ = nullptr;
};

} // namespace

bool ShowCopyFilesDialog(cChildElement &parent, std::vector<cFSObject> sources, std::u16string_view target,
                         cPathCheck check, std::function<bool(cChildElement &asker)> givesUp)
{
    auto form =
        std::make_unique<cCopyFilesForm>(std::move(sources), target, std::move(check), std::move(givesUp));
    const std::u16string_view title = form->LangTextOf(parent, kDialogTitle);
    // An empty target or a missing title gives false without opening a window. Otherwise the
    // answer is true just for the result 1 of HandleAction.
    return !target.empty() && !title.empty() && parent.RunModalForm(title, {500, 350}, std::move(form)) == 1;
}

} // namespace tessaro
