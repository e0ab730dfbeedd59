// Looks for the machine's storages, in a job. All that the first two steps show is read from the disks here,
// so that the window never waits for one.

#pragma once

#include "app/steps/common/animated_job_child.h"

namespace tessaro {

class cQRNLStorageManager;

class cDisksListRefreshChild : public cAnimatedJobChild {
public:
    cDisksListRefreshChild() : cAnimatedJobChild(eArt::RefreshScene) {}
    ~cDisksListRefreshChild() override { Cancel(); }

    // The storages are the job's until kEnded or Cancel. See StartWork.
    bool StartRefresh(cQRNLStorageManager &storages, std::chrono::milliseconds leastTime);

private:
    void Work() override;

    cQRNLStorageManager *storages_ = nullptr;
};

} // namespace tessaro
