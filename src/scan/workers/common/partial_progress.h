// Shows a part of the work as a part of the whole.

#pragma once

#include "base/job.h"

namespace tessaro {

class cPartialProgress : public cProgressNotifyTarget {
public:
    // In percent of the whole.
    cPartialProgress(cProgressNotifyTarget &whole, double from, double to)
        : whole_(whole), from_(from), to_(to)
    {
    }

    bool ReportPercent(double percent) override
    {
        return whole_.ReportPercent(from_ + (to_ - from_) * percent / 100);
    }

private:
    cProgressNotifyTarget &whole_;
    const double from_;
    const double to_;
};

} // namespace tessaro
