// Tries a start and a cluster size on MFT records. A record tells in which cluster its folder's index or its
// file's data begins; if a volume has that shape, this is what stands there.

#pragma once

#include "scan/core/scan_settings.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/record_groups.h"
#include "storage/part_record.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace tessaro::ntfs_scan {

struct sTally {
    uint32_t asked = 0;
    uint32_t found = 0;

    bool HasHalf() const { return 2 * found >= asked; }
    // Of so many, one would be found by now if the shape were right.
    bool Refutes() const { return found == 0 && asked >= 8; }
};

class cRecordMatcher {
public:
    // The file types may be null: then no file is known by its header.
    cRecordMatcher(const cFoundStructures &found, const sPartRecord &source,
                   const cFileByTypeInfoProvider *fileTypes);

    // The folders whose index begins in its cluster, and the files that begin with any known header there.
    struct sStarts {
        sTally folders;
        sTally files;
    };
    sStarts CountStarts(uint32_t first, uint32_t end, sShape shape) const;
    // Of the files that begin with a known header, those with that of the type that their name promises.
    sTally CountNamedHeaders(uint32_t first, uint32_t end, sShape shape) const;
    // Of the files that can tell, those whose data ends where their record says. Each is a read.
    sTally CountEnds(uint32_t first, uint32_t end, sShape shape) const;

    // The shapes with which most folders of a group find their indexes, in ascending order, and how many do.
    struct sVote {
        std::vector<sShape> shapes;
        uint32_t folders = 0;
    };
    sVote VoteByIndexes(const sRecordGroup &group) const;

private:
    const cFoundStructures &found_;
    const cFoundRecords &records_;
    const sPartRecord &source_;
    const cFileByTypeInfoProvider *const fileTypes_;
    std::vector<std::pair<uint64_t, uint64_t>> firstIndexes_; // reference to the folder, sector; ascending
};

} // namespace tessaro::ntfs_scan
