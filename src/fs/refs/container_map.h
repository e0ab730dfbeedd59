// ReFS 3 names clusters by virtual numbers. The volume is cut into containers of 64 MiB, which may lie in any
// order; container c has the numbers from c x 2 x (its clusters) on, so every other stretch of numbers is
// unused. The container table says where each one lies:
//
//   a row   16  u64  the container     its last 16 bytes   u64 first cluster, u64 clusters

#pragma once

#include "fs/refs/node.h"

#include <cstdint>
#include <map>
#include <optional>

namespace tessaro {

struct sContainerRun {
    uint64_t container = 0;
    uint64_t firstCluster = 0;
    uint64_t clusterCount = 0;

    friend bool operator==(const sContainerRun &, const sContainerRun &) = default;
};

std::optional<sContainerRun> ReadContainerRow(const cReFsRow &row);

class cContainerMap {
public:
    cContainerMap() = default;
    explicit cContainerMap(uint32_t clusterSize) : band_(0x4000000 / clusterSize) {}

    // Containers that follow each other by number and on the disk become one run.
    void Add(const sContainerRun &row);
    // For a table that has lost rows: containers between two others lie between them when there is just room
    // for them, as on nearly every volume.
    void CloseGaps();
    const std::map<uint64_t, sContainerRun> &GetRuns() const { return runs_; }

    // The cluster behind the last one of any container.
    uint64_t GetEnd() const;
    // Where so many clusters lie from a virtual one on; nothing when their container is not known.
    std::optional<uint64_t> TranslateRun(uint64_t cluster, uint64_t count) const;
    // For pages, which tell whether they are the right ones: a cluster of no known container is taken as it
    // is.
    uint64_t TranslateCluster(uint64_t cluster) const { return TranslateRun(cluster, 1).value_or(cluster); }

private:
    uint64_t band_ = 1;                      // clusters of a container
    std::map<uint64_t, sContainerRun> runs_; // by their first container
};

} // namespace tessaro
