// How an exFAT folder goes on when a sector of the FAT is lost. There is only one FAT, and its first sector
// is written most.
//
// The end of a cluster mostly cuts an entry set. The rest of that set begins the folder's next cluster, and
// the sum of the set proves that the two belong together. A folder that a cluster's end cuts between two sets
// ends there.

#pragma once

#include "base/byte_view.h"
#include "fs/fat/cluster_chains.h"

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace tessaro {

class cExFatLostLinks {
public:
    // Gives the chain of a folder, which breaks off, all clusters that can be found.
    void Mend(sClusterChain &chain, cClusterChains &chains, cBaseIO &volume);

private:
    std::vector<uint32_t> FindLooseClusters(const sClusterLayout &layout, cBaseIO &volume) const;
    uint32_t FindNext(uint32_t cluster, const sClusterLayout &layout, cBaseIO &volume);

    std::map<uint32_t, uint32_t> next_;          // by the cluster before it; 0 where none was found
    std::optional<std::vector<uint32_t>> loose_; // clusters in use to which no other one leads
};

} // namespace tessaro
