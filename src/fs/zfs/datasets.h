// From the labels of a pool to its datasets: the newest uberblock leads to the meta object set (MOS), in
// which a tree of DSL directories names the file systems and volumes, each with an object set of its own.

#pragma once

#include "fs/zfs/zfs_handle.h"

namespace tessaro {

struct sZfsDataset {
    std::string name;                     // empty for the pool's own
    size_t parent = 0;                    // datasets are numbered from 1
    std::optional<cZfsDnode> dnodes = {}; // nothing when it is lost or locked
    bool isLocked = false;
    bool lacksChildren = false;
    std::vector<size_t> children = {};
    std::vector<uint64_t> volumes = {};
};

struct sZfsVolume {
    std::string name;
    size_t parent;
    cZfsDnode data;
    uint64_t size;
    bool isLocked;
};

struct sZfsContents {
    static constexpr size_t kMostDatasets = 0x7FFF;

    uint64_t guidSum = 0;
    std::optional<cZfsDnode> newestMos; // nothing when only an older state of the pool can be read
    std::vector<sZfsDataset> datasets;
    std::map<uint64_t, sZfsVolume> volumes; // by their DSL dataset
};

// Costs some ten reads, and a pool may have thousands of datasets: it is asked when one is entered.
std::optional<uint64_t> FindRootDirectory(cZfsPool &pool, const sZfsDataset &dataset);

// Whether that object of the MOS is a list of what a disk lacks (DTL), and empty.
bool IsEmptyMissingList(cZfsPool &pool, const cZfsDnode &mos, uint64_t object);

// Tries the uberblocks of the disks from the newest on. Nothing when none leads to a dataset.
std::optional<sZfsContents> ReadZfsContents(cZfsPool &pool, std::span<const std::shared_ptr<cBaseIO>> disks);

} // namespace tessaro
