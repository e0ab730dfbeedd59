#include "app/steps/disk/disks_list_refresh.h"

#include "base/guards/aside.h"
#include "base/guards/guarded_call.h"
#include "fs/core/partition/diagnostics.h"
#include "platform/program.h"

namespace tessaro {

bool cDisksListRefreshChild::StartRefresh(cQRNLStorageManager &storages, std::chrono::milliseconds leastTime,
                                          bool mayAskForRights)
{
    if (IsBusy())
        return false;
    storages_ = &storages;
    mayAskForRights_ = mayAskForRights;
    return StartWork(leastTime);
}

void cDisksListRefreshChild::Work()
{
    if (mayAskForRights_ && storages_->LacksRights())
        CallAside(platform::AskForRights);
    WatchTime(); // not that of typing the password
    lacksRights_ = storages_->LacksRights();
    storages_->Rescan();
    knowsOfDisks_ = storages_->KnowsOfDisks();
    const cDiskWait::cScope isHurried(storages_->GetDiskWait());
    if (assembly)
        GuardedCall([&] { AssembleVirtualRaids(*storages_, *assembly); });
    for (const sStorage &storage : storages_->GetStorages())
        GuardedCall([&] { AttachLeafDiagnostics(storage.tree); });
}

} // namespace tessaro
