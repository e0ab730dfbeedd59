// Makes one notice of many: the element gets an action 200 ms after the first of a burst of calls.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cUpdateStatusJob : public cJob {
public:
    cUpdateStatusJob(cChildElement &element, int kind) : element_(element), kind_(kind) {}
    ~cUpdateStatusJob() override { Stop(); }

    void Schedule()
    {
        wanted_.Signal();
        if (!IsRunning())
            Start();
    }

private:
    int Run() override
    {
        constexpr std::chrono::milliseconds kDelay{200};
        for (cSignal never; wanted_.Wait();) {
            never.WaitFor(kDelay);
            wanted_.Reset();
            element_.PostDirectAction(std::make_shared<cChildAction>(kind_));
        }
        return 0;
    }

    cChildElement &element_;
    const int kind_;
    cSignal wanted_;
};

} // namespace tessaro
