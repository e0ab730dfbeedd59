#include "storage/raid/zfs_pool.h"

#include "io/raid/raidz_io.h"

#include <algorithm>

namespace tessaro {

const cRaidIO *AsArray(const cBaseIO *device, eRaidLevel level)
{
    const auto *array = dynamic_cast<const cRaidIO *>(device);
    return array && array->GetRaidLevel() == level ? array : nullptr;
}

cNestedIOResourceChain ListPoolDisks(const cRaidIO &stripe)
{
    constexpr int64_t kLabels = cRaidZIO::kLabelBlocks;
    cNestedIOResourceChain disks;
    for (const auto &[index, vdev] : stripe.GetMembers().GetMembers()) {
        if (const cRaidIO *set = AsArray(vdev.io.get(), eRaidLevel::RaidZ)) {
            for (const auto &[column, disk] : set->GetMembers().GetMembers()) {
                if (!set->IsMissing(column) && disk.firstBlock >= kLabels)
                    disks.AddMember(*disk.io, disk.firstBlock - kLabels, disk.blockCount + kLabels);
            }
        } else if (const cRaidIO *mirror = AsArray(vdev.io.get(), eRaidLevel::Raid1)) {
            for (const auto &[half, disk] : mirror->GetMembers().GetMembers())
                disks.AddMember(*disk.io, disk.firstBlock, disk.blockCount);
        } else if (!stripe.IsMissing(index)) {
            disks.AddMember(*vdev.io, vdev.firstBlock, vdev.blockCount);
        }
    }
    return disks;
}

bool IsStripeOfRaidZ(const sPartRecord &record)
{
    const cRaidIO *stripe = AsArray(record.GetIO(), eRaidLevel::Span);
    return stripe && record.Find<cZFSAssembledPoolInfo>() &&
           std::ranges::any_of(stripe->GetMembers().GetMembers(), [](const auto &vdev) {
               return AsArray(vdev.second.io.get(), eRaidLevel::RaidZ) != nullptr;
           });
}

std::unique_ptr<cRaidJIO> BuildRaidJFromStripe(const cBaseIO &stripe)
{
    const cRaidIO *vdevs = AsArray(&stripe, eRaidLevel::Span);
    auto disks = std::make_unique<cRaidJIO>();
    return vdevs && disks->Open(ListPoolDisks(*vdevs), true) ? std::move(disks) : nullptr;
}

sPartRecord &GetRangeToScan(sPartRecord &range)
{
    if (!IsStripeOfRaidZ(range))
        return range;
    auto &disks = range.Find<cZFSAssembledPoolInfo>()->disks;
    if (!disks) {
        disks = std::make_shared<cZFSAssembledPoolInfo::sDisks>();
        disks->io = BuildRaidJFromStripe(*range.GetIO());
        if (disks->io)
            disks->record = sPartRecord(*disks->io, 0, static_cast<uint64_t>(disks->io->GetBlockCount()));
    }
    return disks->record;
}

} // namespace tessaro
