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
};

} // namespace tessaro
