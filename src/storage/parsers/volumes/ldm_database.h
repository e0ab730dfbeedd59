// The database of Windows' dynamic disks. Every disk of a group has a copy, which tells of all of them.
//
// A volume consists of components (two for a mirror, else one), a component of partitions, and a partition
// lies on a disk. They name each other by the numbers under which they stand in the maps below.

#pragma once

#include "base/byte_view.h"

#include <array>
#include <map>
#include <optional>
#include <string>

namespace tessaro {

using cLdmGuid = std::array<uint8_t, 16>;

// "00112233-4455-..."; nothing for any other text.
std::optional<cLdmGuid> ParseLdmGuid(cByteView text);

struct sLdmVolume {
    cLdmGuid guid{};
    std::string driveHint; // "E:"
};

struct sLdmComponent {
    enum eType : uint8_t { kStripe = 1, kPlain = 2, kRaid5 = 3 };

    uint8_t type = 0;
    uint8_t children = 0;
    uint64_t volume = 0;
    uint64_t stripeBlocks = 0;
    uint64_t columns = 0;
};

struct sLdmPartition {
    uint64_t first = 0; // counted from the disk's logical start
    uint64_t blocks = 0;
    uint64_t volumeOffset = 0;
    uint64_t component = 0;
    uint64_t disk = 0;
    uint8_t column = 0;
};

struct sLdmDatabase {
    std::map<uint64_t, sLdmVolume> volumes;
    std::map<uint64_t, sLdmComponent> components;
    std::map<uint64_t, sLdmPartition> partitions;
    std::map<uint64_t, std::optional<cLdmGuid>> disks;

    // A transaction is first begun on all disks of the group and then committed on all: two events. So a
    // disk that was away for one is two behind, and a power failure leaves none more than one behind.
    uint64_t eventCount = 0;

    // Some slots were none: they could not be read, or an image has zeros in their place. Most slots are
    // free.
    bool isDamaged = false;

    // Whether the partition, and the volume that it belongs to, are described well enough to tell how its
    // blocks are to be read. A piece of an array would be mounted with wrong contents.
    bool Describes(const sLdmPartition &partition) const;
    // Takes the records that are lost here from another disk's copy. False when that has no more than this
    // one.
    bool Complete(sLdmDatabase other);
};

sLdmDatabase ParseLdmDatabase(cByteView slots, uint32_t slotSize);

} // namespace tessaro
