// The blocks by which volumes are known: boot sectors and superblocks, what they look like, where they stand
// and what they say of the volume's size. One table serves all who look for volumes without mounting them.

#pragma once

#include "base/byte_view.h"
#include "storage/fs_type.h"

#include <cstdint>
#include <functional>
#include <optional>

namespace tessaro {

class cBaseIO;

struct sVolumeAtSign {
    eFsType type = eFsType::Unknown;
    uint64_t firstSector = 0;
};
// The volume to which a block belongs that was found at a sector. Some signs need 1376 bytes of it.
std::optional<sVolumeAtSign> IdentifyVolume(uint64_t sector, cByteView block,
                                            const std::function<bool(eFsType)> &isWanted = {});

struct sVolumeClaim {
    eFsType type = eFsType::Unknown;
    uint64_t sectorCount = 0;
};
// What a partition that does not mount says that it is.
std::optional<sVolumeClaim> RecogniseVolume(cBaseIO &io, uint64_t firstSector);

// The sectors that a volume takes whose first 4096 bytes these are, at most `limit`. For finding lost
// partitions and disks without partitions, so a sign alone is not believed.
std::optional<uint64_t> FsSizeFromBootSector(cByteView start, uint64_t limit, uint64_t firstSector);
// The same for Btrfs, ZFS and VMFS, which begin far behind their first sector. No scan finds them.
struct sFarVolume {
    uint64_t sectorCount;
    uint64_t sign; // the sector where it begins, from its first
};
std::optional<sFarVolume> FindFarVolume(cBaseIO &io, uint64_t firstSector, uint64_t limit);
// Whether a volume of any kind begins at the sector; one that tells its size has so many sectors at most.
bool IsVolumeAt(cBaseIO &io, uint64_t firstSector, uint64_t limit);

// The ISO 9660 file system whose descriptor stands at the sector. Partition tables may lie before it, and
// list other volumes inside it.
struct sDisc {
    uint64_t firstSector;
    uint64_t sectorCount;
};
constexpr uint64_t kDiscDescriptor = 64; // in sectors, from the first
std::optional<sDisc> ReadDiscDescriptor(cBaseIO &io, uint64_t descriptorSector);
// Nothing where a volume begins by now, for it leaves an old descriptor in its first sector.
std::optional<sDisc> FindDiscAround(cBaseIO &io, uint64_t descriptorSector);

// Many volumes keep a copy of their first block far behind it. One disk of a striped array may begin like a
// volume, but has other blocks in that place. So this tells whether the volume, or the GPT, that begins at
// the sector is really there; nothing when it keeps no such copy, or it cannot be read. In the first stripe
// they all look the same.
std::optional<bool> HasCopyInPlace(cBaseIO &io, uint64_t firstSector, uint64_t stripeSectors);
// Whether a volume ends before the sector, which may have lost its first block: NTFS has a copy in its last.
bool IsVolumeBefore(cBaseIO &io, uint64_t sector);

} // namespace tessaro
