#pragma once

#include "storage/parsers/raid/member.h"
#include "storage/parsers/raid/ordered_bytes.h"

#include <optional>

namespace tessaro {

extern const sPartFormat kLinuxMdFormat;

// For what a partition table or a volume manager has taken. The table may be the first block of an array over
// whole disks; and it, or the volume, may be left from before the array was made.
void ReadMDMemberBesideTable(const sPartStart &start, cPartTreeBuilder &builder);

struct sMdSuperblock : sOrderedBytes {
    uint64_t place; // counted from the start of the disk or partition

    uint32_t GetVersion() const { return U32(4); }
    int32_t GetLevel() const { return static_cast<int32_t>(U32(GetVersion() == 0 ? 28 : 72)); }
};

// A disk or partition whose superblock can be read. It shows how the other members of its array look.
struct sMdPattern {
    sMdSuperblock super;
    uint64_t blockCount;
};
std::optional<sMdPattern> ReadMdPattern(const sPartStart &member);
// The blocks of this disk or partition that the same array would use. 0 when it is too small, or has not lost
// what stands where its superblock would be. The info is that of the known member.
uint64_t CountBlocksOfLostMember(const sPartStart &start, const sMdPattern &known,
                                 const cPartSoftRAIDInfo &info);

} // namespace tessaro
