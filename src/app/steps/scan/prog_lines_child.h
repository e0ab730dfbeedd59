// How far a scan has come:
//
//   v  A stage that is done
//      The one that runs
//     (=========------------)
//      42.0%. Elapsed: ...       its text

#pragma once

#include "gui/core/child_element.h"
#include "platform/machine.h"

#include <map>

namespace tessaro {

class cProgLinesChild : public cChildElement {
public:
    cProgLinesChild();

    void SetStageName(int stage, std::u16string_view name) { names_[stage] = name; }
    std::u16string_view GetStageName(int stage) const;

    void Reset();
    // The times are in microseconds. The stage that runs begins anew, unless it is still at 0 %.
    void SetStage(int stage, uint64_t now = platform::MonotonicMicroseconds());
    void SetPercent(double percent, uint64_t now = platform::MonotonicMicroseconds());
    // Stands in place of the percents until it is empty.
    void SetNotice(std::u16string_view notice);

    // Those that are done, and last the one that runs.
    const std::vector<int> &GetStages() const { return stages_; }
    _guardchar<char16_t> GetText() const override { return notice_.empty() ? status_ : notice_; }

private:
    std::string_view GetLangSectionName() const override { return "nvw::progl"; }
    void OnPaint(cCanvas &canvas) override;

    _guardchar<char16_t> FormatStatus(uint64_t elapsed) const;
    sRect GetBarRect() const;
    void DrawBar(cCanvas &canvas) const;

    std::map<int, _guardchar<char16_t>> names_;
    std::vector<int> stages_;
    double percent_ = 0;
    uint64_t stageStart_ = 0;
    _guardchar<char16_t> status_;
    _guardchar<char16_t> notice_;
};

} // namespace tessaro
