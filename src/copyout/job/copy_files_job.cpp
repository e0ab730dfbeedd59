#include "copyout/job/copy_files_job.h"

#include "copyout/job/size_pass.h"
#include "copyout/job/tree_copy.h"
#include "copyout/source_facts.h"
#include "fs/core/vfs.h"
#include "io/disk_wait.h"

#include <algorithm>

namespace tessaro {

bool cCopyFilesJob::Configure(cCopyFilesJobOwner &owner, sCopyTask task)
{
    Stop();
    if (task.sources.empty() || task.target.empty())
        return false;
    owner_ = &owner;
    task_ = std::move(task);
    clones_.clear();
    for (cFSObject &source : task_.sources) {
        std::unique_ptr<cVFS> &clone = clones_[source.fileSystem];
        if (!clone)
            clone = source.fileSystem->Clone();
        if (clone)
            source.fileSystem = clone.get();
    }
    control_.Reset();
    end_ = eCopyEnd::Stopped; // also when the run is thrown out
    return Start();
}

int cCopyFilesJob::Run()
{
    cCopyDialogue dialogue(task_, *owner_, control_);
    cDiskWait wait(&dialogue);
    const cDiskWait::cScope waits(wait.Share());
    if (!task_.sumsUpFirst || SumUpSizes(task_, dialogue))
        cTreeCopy(task_, dialogue).Run();
    end_ = dialogue.GetEnd();
    if (end_ == eCopyEnd::Stopped && std::ranges::any_of(task_.sources, IsSourceGone))
        end_ = eCopyEnd::SourceLost; // the person stopped waiting for the disk
    return 0;
}

void cCopyFilesJob::OnFinished(int)
{
    task_ = {};
    clones_.clear();
    owner_->OnCopyFinished(end_);
}

} // namespace tessaro
