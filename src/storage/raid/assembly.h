// Joins the members of arrays, which the parsers have marked in the partition trees of all storages, and adds
// each array as a storage of its own. An array may hold members of further ones.

#pragma once

#include "io/raid/raid_io.h"
#include "storage/raid/soft_raid_info.h"
#include "storage/storage_manager.h"

namespace tessaro {

struct sAssemblyOptions {
    bool fillMissing = true; // a member that has turned up goes into the array that was made without it
    bool parallel = false;   // the arrays read their members at the same time
    bool allowIncomplete = false;
    bool jbodOnly = false;
};

// Counts of arrays.
struct sAssemblyStats {
    int created = 0;
    int rejected = 0; // their members disagree, or describe what cannot be
    int updated = 0;
    int incomplete = 0;

    bool operator==(const sAssemblyStats &) const = default;
};

// After every rescan; the arrays of earlier calls stay as they are. Spares are left out, and so are members
// that dropped out of their array while it was still written to.
sAssemblyStats AssembleVirtualRaids(cQRNLStorageManager &storages, const sAssemblyOptions &options = {});

// Opened for reading; null when the record describes no array that these members can make.
std::unique_ptr<cRaidIO> CreateArrayFromInfo(const cNestedIOResourceChain &members,
                                             const cPartSoftRAIDInfo &info, bool parallel);

} // namespace tessaro
