// Reading what lies on bad sectors: a person can choose that such a sector arrives full of a marker instead
// of ending the read.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <span>

namespace tessaro {

enum class eBadSectors {
    AsSet, // what SetBadSectorReadPolicy says
    Short, // the read ends there
    Mark,  // tried once more, then full of kBadSectorMarker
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

// How many bytes came from the offset on; marked ones count. A read ends at the device's end.
size_t ReadBytesTolerant(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer,
                         eBadSectors policy = eBadSectors::AsSet);

} // namespace tessaro
