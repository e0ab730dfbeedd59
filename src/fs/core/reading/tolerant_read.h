// Reading what lies on bad sectors: a person can choose that such a sector of a file arrives full of a marker
// instead of ending the read. In metadata a bad sector costs what stood in it, and no more.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <span>

namespace tessaro {

enum class eBadSectors {
    AsSet,      // what SetBadSectorReadPolicy says
    Short,      // the read ends there
    Mark,       // tried once more, then full of kBadSectorMarker
    Zeros,      // for a node or a record, which its first sector describes: behind that, full of zeros
    TableZeros, // for a table, of which each sector stands for itself: full of zeros
    // As the device's defect map says: zeros where it has no data, the marker where it knows the sector to be
    // bad. Short for a device that offers no map, Mark for one whose map is not in use.
    ByDefectMap,
};

constexpr uint8_t kBadSectorMarker = 0xFE;

// What eBadSectors::AsSet stands for; Short until it is set.
void SetBadSectorReadPolicy(eBadSectors policy);

// For a caller that has to know what could not be read: while it lives, AsSet is Short on this thread.
class cEndAtBadSectors {
public:
    cEndAtBadSectors();
    cEndAtBadSectors(const cEndAtBadSectors &) = delete;
    cEndAtBadSectors &operator=(const cEndAtBadSectors &) = delete;
    ~cEndAtBadSectors();
};

// How many bytes came from the offset on; marked ones and zeros for bad sectors count. A read ends at the
// device's end. `lost` becomes how many bytes are such zeros.
size_t ReadBytesTolerant(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer,
                         eBadSectors policy = eBadSectors::AsSet, size_t *lost = nullptr);

} // namespace tessaro
