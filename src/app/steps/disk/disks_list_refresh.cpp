#include "app/steps/disk/disks_list_refresh.h"

#include "base/guards/guarded_call.h"
#include "fs/core/partition/diagnostics.h"

namespace tessaro {

bool cDisksListRefreshChild::StartRefresh(cQRNLStorageManager &storages, std::chrono::milliseconds leastTime)
{
    if (IsBusy())
        return false;
    storages_ = &storages;
    return StartWork(leastTime);
}

void cDisksListRefreshChild::Work()
{
    storages_->Rescan();
    const cDiskWait::cScope isHurried(storages_->GetDiskWait());
    if (assembly)
        GuardedCall([&] { AssembleVirtualRaids(*storages_, *assembly); });
    for (const sStorage &storage : storages_->GetStorages())
        GuardedCall([&] { AttachLeafDiagnostics(storage.tree); });
}

} // namespace tessaro
