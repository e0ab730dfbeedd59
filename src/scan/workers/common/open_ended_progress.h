// Progress of work whose amount is not known before it ends, such as a walk through folders. After n steps it
// shows 200 / pi * atan((n / h)^2) percent: 50 after h steps, 99.4 after ten times as many, never 100.

#pragma once

#include "base/job.h"

#include <cmath>
#include <cstdint>
#include <numbers>

namespace tessaro {

class cOpenEndedProgress {
public:
    cOpenEndedProgress(cProgressNotifyTarget &whole, uint64_t stepsAtHalf)
        : whole_(whole), stepsAtHalf_(stepsAtHalf)
    {
    }

    // False asks the work to stop.
    bool Step(uint64_t steps = 1)
    {
        steps_ += steps;
        const double share = static_cast<double>(steps_) / static_cast<double>(stepsAtHalf_);
        return whole_.ReportPercent(200 / std::numbers::pi * std::atan(share * share));
    }

private:
    cProgressNotifyTarget &whole_;
    const uint64_t stepsAtHalf_;
    uint64_t steps_ = 0;
};

} // namespace tessaro
