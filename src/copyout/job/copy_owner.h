// Whom a copy tells what happens, and asks what to do. Everything comes on the copy's own thread.

#pragma once

#include "base/text/text.h"
#include "copyout/copy_result.h"

#include <cstdint>

namespace tessaro {

// What becomes of a file whose name is taken by another file. One that this very copy has written is never
// touched: then both are kept, and so it is when a folder or a link has the name.
enum class eConflictAnswer {
    Ask = 0,
    KeepExisting = 1,
    Replace = 2,
    KeepBoth = 3, // the new one gets a free name
    ReplaceSmaller = 4,
    ReplaceOfOtherSize = 5,
    Abort = 6,
    ReplaceOlder = 7, // one that was changed before the new one, or since the copy began
};

enum class eResolved { Replaced = 0, Skipped = 1, GotNewName = 2 };

struct sOverwriteAnswer {
    eConflictAnswer answer; // Ask is no answer, and ends the copy as Abort does
    bool isForAll = false;
};

enum class eSaveFailedAnswer {
    Skip = 0,
    Retry = 1, // perhaps with another target or name
    Abort = 2,
    SkipAll = 3, // this one, and without a question all that fail later
};

enum class eHoldAnswer { GoOn, Abort };

enum class eCopyEnd {
    Complete,   // every object was tried
    Stopped,    // the job was asked to stop
    Aborted,    // the answer to a question
    SourceLost, // the disk itself is no longer there
    TargetLost,
};

// A question may take as long as the person does, but has to be given up when the copy is asked to stop; a
// cSignal does. What is answered then does not matter.
class cCopyFilesJobOwner {
public:
    virtual ~cCopyFilesJobOwner() = default;

    virtual void OnSizePassStarted() {}
    // While the sizes are summed up, and when that is done.
    virtual void OnTotalSize(uint64_t /*bytes*/) {}
    // Of the current file, 0 to 100; or of the sizes, which never get there.
    virtual void OnProgress(double /*percent*/) {}
    virtual void OnObjectStarted(std::u16string_view /*path*/, uint64_t /*size*/) {}
    // `isFile` is false for a folder, and for a failure that belongs to no object.
    virtual void OnObjectResult(eCopyResult result, std::u16string_view path, uint64_t size, bool isFile) = 0;
    // A file with this result does not count any more: the target may have lost it. What becomes of it is
    // told anew.
    virtual void OnObjectLost(eCopyResult /*result*/, uint64_t /*size*/) {}
    virtual void OnConflictResolved(std::u16string_view /*path*/, eResolved /*how*/) {}
    // The copy stands still now, and goes on.
    virtual void OnPaused() {}
    virtual void OnResumed() {}
    // The copy waits until the disk that it reads is connected again, and goes on.
    virtual void OnWaitingForSource(bool /*isWaiting*/) {}
    // The last call of a run.
    virtual void OnCopyFinished(eCopyEnd /*end*/) {}

    // A file stands where a new one would. An unknown time is kNoTime.
    virtual sOverwriteAnswer AskOverwrite(std::u16string_view path, uint64_t newSize, uint32_t newTime) = 0;
    // A folder or a file could not be made or written. The owner may change where everything goes from now
    // on, and the name of this object.
    virtual eSaveFailedAnswer AskSaveFailed(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                            std::u16string_view relativePath, eCopyResult result) = 0;
    // After HoldBeforeNext. The target may be changed here, too.
    virtual eHoldAnswer AskOnHold(_guardchar<char16_t> & /*target*/) { return eHoldAnswer::GoOn; }
};

} // namespace tessaro
