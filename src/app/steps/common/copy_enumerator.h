// Collects what is ticked, in a job.

#pragma once

#include "app/steps/common/animated_job_child.h"
#include "copyout/selection/copy_selection.h"

namespace tessaro {

class cNVWCopyEnumeratorChild : public cAnimatedJobChild {
public:
    static constexpr int kCollected = kEnded; // the list and the summary are filled

    // It has the size of its picture.
    cNVWCopyEnumeratorChild();
    ~cNVWCopyEnumeratorChild() override { Cancel(); }

    // Empties the list and the summary, which are the job's until kCollected or Cancel, and shows the
    // element. False while it collects already, and when there is no thread to be had.
    bool StartEnumeration(cCopySelectionSource &source, sCopySelectionSummary &summary,
                          cCopySelectionList &list);

private:
    void Work() override { source_->Collect(*list_, *summary_); }

    cCopySelectionSource *source_ = nullptr;
    sCopySelectionSummary *summary_ = nullptr;
    cCopySelectionList *list_ = nullptr;
};

} // namespace tessaro
