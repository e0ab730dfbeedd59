#include "copyout/job/size_pass.h"

#include "base/interval.h"
#include "copyout/source_facts.h"
#include "fs/core/walk.h"
#include "platform/machine.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace tessaro {
namespace {

class cSizePass : public cFolderVisitor {
public:
    cSizePass(const sCopyTask &task, cCopyDialogue &dialogue) : task_(task), dialogue_(dialogue) {}

    uint64_t GetTotal() const { return total_; }

    void Add(const cFSObject &source)
    {
        wholeFolders_ = {false};
        if (Add(source, 0) != eWalk::Continue)
            return;
        WalkFolders(*source.fileSystem, source, *this);
    }

private:
    // The source itself stands above the first level of the walk.
    eWalk Visit(const sWalkStep &step) override { return Add(step.object, step.level + 1); }

    // A hard-linked folder counts as often as it will be copied.
    bool WantsAgain(const cFSObject &folder) override
    {
        return (task_.flags & copy_flag::kLinkFolders) == 0 && HasSeveralNames(folder);
    }

    eWalk Add(const cFSObject &object, size_t level)
    {
        wholeFolders_.resize(level + 1);
        const auto chosen = ChoiceOf(task_, object, wholeFolders_[level]);
        if (chosen == cFileCopyFilter::eChosen::No)
            return eWalk::Skip;
        wholeFolders_.push_back(chosen == cFileCopyFilter::eChosen::Whole);
        if (object.kind == eFsObject::File)
            total_ += std::min(object.size, UINT64_MAX - total_);
        Report();
        return dialogue_.IsStopped() ? eWalk::Stop : eWalk::Continue;
    }

    // The total is not known yet, so the percentage is a curve that passes 50 at 10 GB and never reaches 100.
    void Report()
    {
        constexpr std::chrono::milliseconds kInterval{300};
        if (IsTimeAgain(lastReport_, kInterval))
            dialogue_.Owner().OnTotalSize(total_);
        dialogue_.ReportPercent(200 / std::numbers::pi * std::atan(static_cast<double>(total_) * 1e-10));
    }

    const sCopyTask &task_;
    cCopyDialogue &dialogue_;
    std::vector<bool> wholeFolders_; // of the folders around the next object: whether each was chosen whole
    uint64_t total_ = 0;
    uint64_t lastReport_ = platform::MonotonicMicroseconds();
};

} // namespace

bool SumUpSizes(const sCopyTask &task, cCopyDialogue &dialogue)
{
    dialogue.Owner().OnSizePassStarted();
    cSizePass pass(task, dialogue);
    for (const cFSObject &source : task.sources)
        if (!dialogue.IsStopped())
            pass.Add(source);
    dialogue.Owner().OnTotalSize(pass.GetTotal());
    return !dialogue.IsStopped();
}

} // namespace tessaro
