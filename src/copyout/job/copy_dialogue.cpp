#include "copyout/job/copy_dialogue.h"

#include "base/interval.h"
#include "platform/machine.h"

namespace tessaro {

cCopyDialogue::cCopyDialogue(const sCopyTask &task, cCopyFilesJobOwner &owner, cCopyControl &control)
    : owner_(owner), control_(control), own_{.conflictAnswer = task.conflictAnswer},
      series_(task.series ? *task.series : own_), tellsConflicts_(task.tellsConflicts),
      startTime_(platform::UnixTimeNow())
{
}

eCopyEnd cCopyDialogue::GetEnd() const
{
    return end_ == eCopyEnd::Complete && cJob::IsCurrentStopRequested() ? eCopyEnd::Stopped : end_;
}

std::optional<_guardchar<char16_t>> cCopyDialogue::Begin(std::u16string_view path, uint64_t size,
                                                         const _guardchar<char16_t> &target)
{
    owner_.OnObjectStarted(path, size);
    control_.TakeSkip(); // it was meant for the one before
    lastReport_ = 0;
    WaitWhilePaused();
    if (IsStopped() || !control_.TakeHold())
        return std::nullopt;

    _guardchar<char16_t> chosen = target;
    if (owner_.AskOnHold(chosen) == eHoldAnswer::Abort)
        End(eCopyEnd::Aborted);
    return chosen == target ? std::nullopt : std::optional(std::move(chosen));
}

bool cCopyDialogue::ReportPercent(double percent)
{
    constexpr std::chrono::milliseconds kInterval{50}; // nobody sees more
    if (!IsStopped() && IsTimeAgain(lastReport_, kInterval))
        owner_.OnProgress(percent);
    WaitWhilePaused();
    return !control_.TakeSkip() && !IsStopped();
}

void cCopyDialogue::WaitWhilePaused()
{
    if (!control_.IsPaused() || IsStopped())
        return;
    owner_.OnPaused();
    control_.WaitForResume();
    owner_.OnResumed();
}

eConflictAnswer cCopyDialogue::ResolveConflict(const platform::sFileInfo &existing, const cFSObject &object,
                                               std::u16string_view path)
{
    eConflictAnswer answer = series_.conflictAnswer;
    const bool isKnown = answer > eConflictAnswer::Ask && answer <= eConflictAnswer::ReplaceOlder;
    if (!isKnown) { // the settings may hold any number
        const sOverwriteAnswer given = owner_.AskOverwrite(path, object.size, object.modified);
        answer = IsStopped() ? eConflictAnswer::Abort : given.answer;
        if (given.isForAll)
            series_.conflictAnswer = answer;
    }

    const auto replaceIf = [](bool isBetter) {
        return isBetter ? eConflictAnswer::Replace : eConflictAnswer::KeepExisting;
    };
    switch (answer) {
    case eConflictAnswer::KeepExisting:
    case eConflictAnswer::Replace:
    case eConflictAnswer::KeepBoth:
        return answer;
    case eConflictAnswer::ReplaceSmaller:
        return replaceIf(existing.size < object.size);
    case eConflictAnswer::ReplaceOfOtherSize:
        return replaceIf(existing.size != object.size);
    case eConflictAnswer::ReplaceOlder:
        return replaceIf(object.modified != kNoTime &&
                         (existing.modified < object.modified || existing.modified >= startTime_));
    case eConflictAnswer::Ask:
    case eConflictAnswer::Abort:
        break;
    }
    End(eCopyEnd::Aborted);
    return eConflictAnswer::Abort;
}

void cCopyDialogue::TellConflict(std::u16string_view path, eResolved how)
{
    // Who wants files replaced has to hear of one that got another name.
    const bool isUnexpected =
        how == eResolved::GotNewName && series_.conflictAnswer == eConflictAnswer::Replace;
    if (tellsConflicts_ || isUnexpected)
        owner_.OnConflictResolved(path, how);
}

eSaveFailedAnswer cCopyDialogue::AskAboutFailure(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                                 std::u16string_view relativePath, eCopyResult result,
                                                 bool isTargetLost)
{
    if (series_.skipsAllFailures && !isTargetLost)
        return eSaveFailedAnswer::Skip;
    const eSaveFailedAnswer answer = owner_.AskSaveFailed(target, name, relativePath, result);
    if (answer == eSaveFailedAnswer::Abort)
        End(isTargetLost ? eCopyEnd::TargetLost : eCopyEnd::Aborted);
    series_.skipsAllFailures = series_.skipsAllFailures || answer == eSaveFailedAnswer::SkipAll;
    return IsStopped() ? eSaveFailedAnswer::Abort : answer;
}

} // namespace tessaro
