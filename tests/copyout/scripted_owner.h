// A person in front of a copy, as a test wants them: every question has its answer ready, and everything that
// was told is kept.

#pragma once

#include "copyout/job/copy_files_job.h"

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace tessaro {

class cScriptedOwner : public cCopyFilesJobOwner {
public:
    // Of files, and of whatever went wrong.
    using cResults = std::vector<std::pair<std::u16string, eCopyResult>>;

    void OnTotalSize(uint64_t bytes) override { totalSize = bytes; }
    void OnProgress(double percent) override { onProgress(percent); }
    void OnObjectStarted(std::u16string_view path, uint64_t) override { onStarted(path); }
    void OnObjectResult(eCopyResult result, std::u16string_view path, uint64_t, bool) override
    {
        (result == eCopyResult::Done ? done : problems).emplace_back(path, result);
    }
    void OnConflictResolved(std::u16string_view path, eResolved how) override
    {
        conflicts.emplace_back(path, how);
    }
    void OnPaused() override { onPaused(); }
    void OnObjectLost(eCopyResult, uint64_t size) override { lost.push_back(size); }
    void OnCopyFinished(eCopyEnd how) override
    {
        end = how;
        finished.Signal();
    }

    sOverwriteAnswer AskOverwrite(std::u16string_view path, uint64_t, uint32_t) override
    {
        return onOverwrite(path);
    }
    eSaveFailedAnswer AskSaveFailed(_guardchar<char16_t> &target, _guardchar<char16_t> &name,
                                    std::u16string_view relativePath, eCopyResult result) override
    {
        failures.emplace_back(relativePath, result);
        return onFailure(target, name);
    }
    eHoldAnswer AskOnHold(_guardchar<char16_t> &target) override { return onHold(target); }

    std::function<void(double)> onProgress = [](double) {};
    std::function<void(std::u16string_view)> onStarted = [](std::u16string_view) {};
    std::function<void()> onPaused = [] {};
    std::function<sOverwriteAnswer(std::u16string_view)> onOverwrite = [](std::u16string_view) {
        return sOverwriteAnswer{eConflictAnswer::Abort};
    };
    std::function<eSaveFailedAnswer(_guardchar<char16_t> &, _guardchar<char16_t> &)> onFailure =
        [](auto &, auto &) { return eSaveFailedAnswer::Skip; };
    std::function<eHoldAnswer(_guardchar<char16_t> &)> onHold = [](auto &) { return eHoldAnswer::GoOn; };

    cResults done;
    cResults problems;
    cResults failures; // that were asked about, with their paths in the target
    std::vector<std::pair<std::u16string, eResolved>> conflicts;
    std::vector<uint64_t> lost; // sizes of files that had to be copied again
    uint64_t totalSize = 0;
    eCopyEnd end = eCopyEnd::Complete;
    cSignal finished;
};

} // namespace tessaro
