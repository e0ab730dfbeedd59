// Looks for the machine's storages and assembles their arrays, in a job. All that the first two steps show is
// read from the disks here, so that the window never waits for one.

#pragma once

#include "app/steps/common/animated_job_child.h"
#include "storage/raid/assembly.h"

namespace tessaro {

class cDisksListRefreshChild : public cAnimatedJobChild {
public:
    cDisksListRefreshChild() : cAnimatedJobChild(eArt::RefreshScene) {}
    ~cDisksListRefreshChild() override { Cancel(); }

    // The storages are the job's until kEnded or Cancel. Where there are disks that the person may not read,
    // it first asks for an administrator's password if it may. See StartWork.
    bool StartRefresh(cQRNLStorageManager &storages, std::chrono::milliseconds leastTime,
                      bool mayAskForRights = false);
    // Whether the last refresh left such disks out.
    bool LacksRights() const { return lacksRights_; }
    // Whether it saw any disk, even if none could be opened.
    bool KnowsOfDisks() const { return knowsOfDisks_; }

    // Nothing: no array is assembled. Not to be changed while the job runs.
    std::optional<sAssemblyOptions> assembly = sAssemblyOptions();

private:
    void Work() override;

    cQRNLStorageManager *storages_ = nullptr;
    bool mayAskForRights_ = false;
    bool lacksRights_ = false;
    bool knowsOfDisks_ = false;
};

} // namespace tessaro
