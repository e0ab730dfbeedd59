// A panel that runs a piece of work as its job, and shows a bar with a Stop button above a line with the time
// that it has taken and may still take. The derived class brings Run, which reports to the panel, and calls
// Stop in its destructor. When the work has ended the panel posts a cProgressAction.

#pragma once

#include "gui/core/child_element.h"

#include <map>

namespace tessaro {

class cProgressChild;
class cStaticElement;
class cToolBarChild;

class cStdBasicProgressChild : public cChildElement, public cJob, public cProgressNotifyTarget {
public:
    static constexpr int kFinished = 6; // cProgressAction
    struct cProgressAction : cChildAction {
        explicit cProgressAction(int ofRun) : cChildAction(kFinished), result(ofRun) {}
        const int result;
    };

    cStdBasicProgressChild();

    // Shows the panel and starts the work. Without a name it keeps the one that it has.
    bool Start(std::u16string_view name = {});
    // What the work is called from ReportStage(stage) on. Not while it runs.
    void SetStageName(int stage, std::u16string_view name) { stageNames_[stage] = name; }

    // For the work.
    bool ReportPercent(double percent) override;
    void ReportStage(int stage) override;

protected:
    // Asked when Stop is pressed.
    virtual bool MayStop() { return true; }

    void OnInit() override;
    void OnFinished(int result) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    bool CanCloseSelf() override { return !IsRunning(); }
    std::string_view GetLangSectionName() const override { return "wyom::progress"; }

private:
    using cClock = std::chrono::steady_clock;

    cProgressChild &bar_;
    cToolBarChild &stop_;
    cStaticElement &status_;

    // Of the job while it runs.
    std::map<int, _guardchar<char16_t>> stageNames_;
    _guardchar<char16_t> name_;
    std::u16string_view usualName_;
    std::u16string_view pattern_; // of the line
    cClock::time_point started_;
    std::optional<cClock::time_point> lastShown_;
};

} // namespace tessaro
