// The label with which every disk of a ZFS pool begins, twice: at byte 0 and at 256 KiB. From its 16th KiB
// on, 112 KiB hold a list of names and values in XDR, so big-endian:
//
//   header   1, the byte order of who wrote it, 0, 0; then as every list: u32 0, u32 1
//   pair     encoded size u32, decoded size u32, name (length u32, bytes padded to 4), type u32,
//            count u32, value
//   end      8 zeros

#pragma once

#include "storage/tree_builder.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace tessaro {

enum class eZfsVdev { Disk = 0, Mirror = 1, RaidZ = 2 };

// A member of a pool, and the top-level vdev that it is or belongs to.
class cZFSComponentInfo : public cPartFact<cZFSComponentInfo, eExtension::ZfsComponent> {
public:
    uint32_t sectorSize = 0;
    uint64_t memberGuid = 0;
    uint64_t poolGuid = 0;
    uint32_t vdevId = 0;
    uint32_t children = 1; // these three of RAID-Z
    uint32_t parity = 1;
    uint32_t memberIndex = 0;
    std::string poolName;
    eZfsVdev vdevType = eZfsVdev::Disk;
};

// Marks the item as a member, unless it is known as a member or a pool already.
bool ReadZFSLabel(const sPartStart &start);
// The same for a member that begins with the device and has no item.
std::optional<cZFSComponentInfo> ReadZfsComponent(cBaseIO &member);
// When the pool that begins here was last written to, in Unix seconds; 0 when there is none.
uint64_t FindPoolTime(const sPartStart &start);

struct sNvValue;
using cNvList = std::map<std::string, sNvValue, std::less<>>;

struct sNvValue {
    enum eType : uint32_t { Number = 8, Text = 9, List = 19, Lists = 20 }; // others are not decoded

    uint32_t type = 0;
    uint64_t number = 0;
    std::string text;
    std::vector<cNvList> lists;
};

// Decodes pairs up to their end marker, and leaves the bytes that follow it.
bool DecodeNvList(cByteView &bytes, cNvList &list, int depth = 0);

} // namespace tessaro
