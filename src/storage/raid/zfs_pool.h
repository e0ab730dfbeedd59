// A ZFS pool of several disks as one item. Its device is a concatenation of the top-level vdevs in the order
// of their numbers: a disk, a cRaid1IO, a cRaidZIO, or a placeholder for one that is missing.

#pragma once

#include "io/raid/span_io.h"
#include "storage/part_marks.h"
#include "storage/part_record.h"

#include <memory>

namespace tessaro {

class cZFSAssembledPoolInfo : public cPartFact<cZFSAssembledPoolInfo, eExtension::ZfsPool> {
public:
    struct sDisks {
        std::unique_ptr<cRaidJIO> io;
        sPartRecord record;
    };

    std::shared_ptr<sDisks> disks; // once GetRangeToScan has made them
};

// The device as an array of that level, or null.
const cRaidIO *AsArray(const cBaseIO *device, eRaidLevel level);

// The disks that the vdevs of a concatenation are made of, each with its labels; the missing ones are left
// out.
cNestedIOResourceChain ListPoolDisks(const cRaidIO &stripe);

// Whether the item is a pool with a RAID-Z set among its vdevs.
bool IsStripeOfRaidZ(const sPartRecord &record);
// The disks of such a pool one behind the other, or null.
std::unique_ptr<cRaidJIO> BuildRaidJFromStripe(const cBaseIO &stripe);

// What a scan of the range reads, and its results lie on: the range itself, but of a pool with RAID-Z the
// disks, where the data is less cut up. It lives as long as the range, and is empty when it cannot be made.
sPartRecord &GetRangeToScan(sPartRecord &range);

} // namespace tessaro
