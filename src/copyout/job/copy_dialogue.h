// What a copy tells the person, asks them and hears from them. All of it can take long; a stop ends every
// wait.

#pragma once

#include "copyout/job/copy_control.h"
#include "copyout/job/copy_task.h"
#include "platform/files.h"

#include <optional>

namespace tessaro {

class cCopyDialogue : public cProgressNotifyTarget {
public:
    cCopyDialogue(const sCopyTask &task, cCopyFilesJobOwner &owner, cCopyControl &control);

    cCopyFilesJobOwner &Owner() { return owner_; }

    // Of the whole copy, by the person or by a failure that nothing can follow.
    void End(eCopyEnd end) { end_ = IsStopped() ? end_ : end; }
    eCopyEnd GetEnd() const;
    bool IsStopped() const { return GetEnd() != eCopyEnd::Complete; }

    // Before each object. Answers where everything goes from now on, when the person has changed that.
    std::optional<_guardchar<char16_t>> Begin(std::u16string_view path, uint64_t size,
                                              const _guardchar<char16_t> &target);
    // Of the current file. False when that one or everything is to end.
    bool ReportPercent(double percent) override;
    void ReportWaiting(bool isWaiting) override { owner_.OnWaitingForSource(isWaiting); }

    // What to do about a file that has the name: one of KeepExisting, Replace, KeepBoth and Abort.
    eConflictAnswer ResolveConflict(const platform::sFileInfo &existing, const cFSObject &object,
                                    std::u16string_view path);
    void TellConflict(std::u16string_view path, eResolved how);

    // What to do about a target that does not take an object. One that is lost is worth the question also
    // after "skip all".
    eSaveFailedAnswer AskAboutFailure(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                      std::u16string_view relativePath, eCopyResult result,
                                      bool isTargetLost);

private:
    void WaitWhilePaused();

    cCopyFilesJobOwner &owner_;
    cCopyControl &control_;
    sCopySeries own_;
    sCopySeries &series_;
    const bool tellsConflicts_;
    const int64_t startTime_;
    eCopyEnd end_ = eCopyEnd::Complete;
    uint64_t lastReport_ = 0;
};

} // namespace tessaro
