// Reading files from a disk with bad sectors: what to do where nothing can be read is a policy.

#pragma once

#include "io/base_io.h"

#include <cstdint>

namespace tessaro {

enum class eBadSectors {
    Global = -1,   // what the person's settings say
    Short = 0,     // the read ends there
    DefectMap = 1, // ask the device which sectors it knows to be empty or bad; without such a map, end there
    Mark = 2,      // a sector that cannot be read arrives full of 0xFE
};

// Sets what eBadSectors::Global stands for.
void SetBadSectorReadPolicy(eBadSectors policy);

// A block in which every byte is the marker.
constexpr uint8_t kBadSectorMarker = 0xFE;

// How many blocks, or bytes, were delivered from the device's position on; marked ones count.
uint32_t ReadSectorsTolerant(uint8_t *buffer, uint64_t firstBlock, uint32_t count, cBaseIO &io,
                             eBadSectors policy);
size_t ReadBytesTolerant(uint8_t *buffer, uint64_t offset, size_t length, cBaseIO &io, eBadSectors policy);

} // namespace tessaro
