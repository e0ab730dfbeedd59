// What the storages ask of the file systems, which stand above them.

#pragma once

#include "storage/part_record.h"

namespace tessaro {

class cFileSystemDetector {
public:
    virtual ~cFileSystemDetector() = default;
    // Mounts what the partition holds, hangs it on the record and tells the log. False when nothing is known
    // there.
    virtual bool DetectAndAttach(sPartRecord &record) = 0;
    // Some of the blocks that the mounted volume uses, spread evenly over all of them, and counted from its
    // first. None when nothing is mounted, it does not tell, or it is older than that time (Unix, UTC).
    virtual std::vector<uint64_t> SampleUsedBlocks(const sPartRecord & /*record*/, uint64_t /*most*/,
                                                   uint32_t /*madeAfter*/) const
    {
        return {};
    }
    // Adds how many files and folders the volume lists in its first folders, of whatever the partition holds.
    // False when one of them is damaged.
    virtual bool CountObjects(sPartRecord & /*record*/, uint64_t & /*count*/) const { return true; }
};

} // namespace tessaro
