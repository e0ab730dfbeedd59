// Copies objects of file systems to a folder of this machine, on a thread of its own and without a window.
//
//   cCopyFilesJob job;
//   job.Configure(owner, {.sources = {root}, .target = u"/home/anna/Found"});
//
// The owner hears what happens and decides what a person has to decide. The source is only read; nothing that
// was in the target before is touched unless the owner says so.

#pragma once

#include "copyout/job/copy_control.h"
#include "copyout/job/copy_task.h"

#include <map>
#include <memory>

namespace tessaro {

class cCopyFilesJob final : public cJob {
public:
    ~cCopyFilesJob() override { Stop(); }

    // Begins to copy; a run that is going on is stopped first. The owner must outlive the run. False when
    // there is nothing to copy, or no place for it.
    bool Configure(cCopyFilesJobOwner &owner, sCopyTask task);
    // For a person who wants to pause or skip. It stops by RequestStop.
    cCopyControl &Control() { return control_; }

private:
    int Run() override;
    void OnFinished(int result) override;

    cCopyFilesJobOwner *owner_ = nullptr;
    sCopyTask task_;
    std::map<cVFS *, std::unique_ptr<cVFS>> clones_; // the file systems serve another thread
    cCopyControl control_;
    eCopyEnd end_ = eCopyEnd::Stopped;
};

} // namespace tessaro
