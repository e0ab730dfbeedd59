#include "fs/refs/container_map.h"

#include <algorithm>

namespace tessaro {
namespace {

// Numbers below it are physical ones.
constexpr uint64_t kFirstContainer = 2;
// Of containers and of clusters; no sum or product here overflows below it.
constexpr uint64_t kTooMany = uint64_t{1} << 46;

} // namespace

std::optional<sContainerRun> ReadContainerRow(const cReFsRow &row)
{
    const cByteView bytes = row.Bytes();
    if (!row.IsValid() || bytes.Size() < 40 || bytes.Size() != uint64_t{16} + row.GetValueLength())
        return std::nullopt;
    return sContainerRun{bytes.U64(16), bytes.U64(bytes.Size() - 16), bytes.U64(bytes.Size() - 8)};
}

void cContainerMap::Add(const sContainerRun &row)
{
    if (std::max({row.container, row.firstCluster, row.clusterCount}) >= kTooMany)
        return;
    if (const auto next = runs_.upper_bound(row.container); next != runs_.begin()) {
        sContainerRun &run = std::prev(next)->second;
        const uint64_t distance = (row.container - run.container) * band_;
        if (distance <= run.clusterCount && run.firstCluster + distance == row.firstCluster) {
            run.clusterCount = std::max(run.clusterCount, distance + row.clusterCount);
            return;
        }
    }
    runs_[row.container] = row;
}

void cContainerMap::CloseGaps()
{
    for (auto run = runs_.begin(); run != runs_.end();) {
        const auto next = std::next(run);
        if (next == runs_.end())
            return;
        const uint64_t distance = (next->first - run->first) * band_;
        if (run->second.firstCluster + distance == next->second.firstCluster) {
            run->second.clusterCount = distance + next->second.clusterCount;
            runs_.erase(next);
        } else {
            run = next;
        }
    }
}

uint64_t cContainerMap::GetEnd() const
{
    uint64_t end = 0;
    for (const auto &[container, run] : runs_)
        end = std::max(end, run.firstCluster + run.clusterCount);
    return end;
}

std::optional<uint64_t> cContainerMap::TranslateRun(uint64_t cluster, uint64_t count) const
{
    const uint64_t container = cluster / (2 * band_);
    const auto next = runs_.upper_bound(container);
    if (next == runs_.begin())
        return container < kFirstContainer ? std::optional(cluster) : std::nullopt;
    const sContainerRun &run = std::prev(next)->second;
    const uint64_t distance = (container - run.container) * band_ + cluster % (2 * band_);
    if (distance >= run.clusterCount || count > run.clusterCount - distance)
        return std::nullopt;
    return run.firstCluster + distance;
}

} // namespace tessaro
