// The label with which every disk of a ZFS pool begins, twice: at byte 0 and at 256 KiB. From its 16th KiB
// on, 112 KiB hold a list of names and values in XDR, so big-endian:
//
//   header   1, the byte order of who wrote it, 0, 0; then as every list: u32 0, u32 1
//   pair     encoded size u32, decoded size u32, name (length u32, bytes padded to 4), type u32,
//            count u32, value
//   end      8 zeros
//
// The second half of a label is a ring of uberblocks. Every transaction adds one, the same on all disks of a
// top-level vdev: 0 magic u64, 16 transaction u64, 24 sum of the guids u64, 32 time u64, 40 pointer to the
// MOS

#pragma once

#include "base/containers/ordered_view.h"
#include "storage/tree_builder.h"

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace tessaro {

enum class eZfsVdev { Disk = 0, Mirror = 1, RaidZ = 2 };

// The state in which a transaction left the pool.
struct sZfsState {
    uint64_t transaction = 0;
    uint64_t sum = 0;  // of the metadata: two copies of a pool that were both in use differ in it
    uint64_t time = 0; // Unix, UTC

    bool operator==(const sZfsState &other) const
    {
        return transaction == other.transaction && sum == other.sum;
    }
};

// A member of a pool, and the top-level vdev that it is or belongs to.
class cZFSComponentInfo : public cPartFact<cZFSComponentInfo, eExtension::ZfsComponent> {
public:
    uint32_t sectorSize = 0;
    uint64_t memberGuid = 0;
    uint64_t poolGuid = 0;
    uint32_t vdevId = 0;
    uint64_t vdevCount = 0; // of the pool, when the disk was last written to
    uint32_t children = 1;  // these three of RAID-Z
    uint32_t parity = 1;
    uint32_t memberIndex = 0;
    std::string poolName;
    eZfsVdev vdevType = eZfsVdev::Disk;
    // Not while a new disk is filled with the data of others. Nothing but ZFS knows how far it got.
    bool isWhole = true;
    // The object of the pool that lists what this disk of a mirror lacks (DTL), or 0. With such a list
    // isWhole is false, until the reader of the pool finds the list empty, as it is after each scrub.
    uint64_t missingList = 0;
    std::array<sZfsState, 2> states = {}; // the last ones that this disk knows of, the newest first
};

// Marks the item as a member, unless it is known as a member or a pool already.
bool ReadZFSLabel(const sPartStart &start);
// The same for a member that begins with the device and has no item.
std::optional<cZFSComponentInfo> ReadZfsComponent(cBaseIO &member);
// Whether a member may begin at that block. It errs on one whose first label is lost.
bool HasZfsLabel(cBaseIO &io, uint64_t firstBlock);
// When the pool of that member was last written to; 0 when there is none. Unix, UTC.
uint64_t FindLastUseOfPool(cBaseIO &io, uint64_t firstBlock);
// Shows what may be an uberblock in the first two labels of a member, each with all bytes of the ring behind
// it, and its offset on the member.
void VisitUberblocks(cBaseIO &io, uint64_t firstBlock,
                     const std::function<void(cOrderedView uberblock, uint64_t offset)> &visit);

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
