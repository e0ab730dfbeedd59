// Collects what is ticked, in a job, and shows a picture meanwhile whose tiles light up one after the other.

#pragma once

#include "copyout/selection/copy_selection.h"
#include "gui/core/child_element.h"

namespace tessaro {

class cNVWCopyEnumeratorChild : public cChildElement, private cJob {
public:
    static constexpr int kCollected = 7; // for its parent: the list and the summary are filled

    cNVWCopyEnumeratorChild();
    ~cNVWCopyEnumeratorChild() override { Cancel(); }

    // Of whole tiles. The element has it from the start.
    static sSize GetPictureSize();

    // Empties the list and the summary, which are the job's until kCollected or Cancel, and shows the
    // element. False while it collects already, and when there is no thread to be had.
    bool StartEnumeration(cCopySelectionSource &source, sCopySelectionSummary &summary,
                          cCopySelectionList &list);
    bool IsCollecting() const { return isCollecting_; }
    // Stops the job and waits for it. No kCollected follows.
    void Cancel();

private:
    int Run() override;
    void OnFinished(int result) override;

    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnPaint(cCanvas &canvas) override;

    cCopySelectionSource *source_ = nullptr;
    sCopySelectionSummary *summary_ = nullptr;
    cCopySelectionList *list_ = nullptr;
    std::atomic<bool> hasEnded_ = false;
    bool isCollecting_ = false;

    int frame_ = -1; // counts the ticks
    cChildUpdaterJob ticker_;
};

} // namespace tessaro
