// Every change of an inode is written to the log first, with its whole list of extents if that has changed,
// and stays there until the log comes round again. So the log knows who had a place after a deleted file,
// also when that one's inode has long been given to another.
//
//   record      a head of a sector for each 32 KiB of the largest record, then operations
//   head        0  FEEDBABE    16  u64 position in the log       40  u32 operations
//               4  u32 round   20  its lower half, the sector    44  64 x u32
//              12  u32 bytes   36  u32 that of the record before
//             304  UUID       320  u32 largest record
//   next heads  4  64 x u32
//   operation   0  u32 transaction   4  u32 bytes   9  u8 flags   12  so many bytes
//   inode       an operation for each part: the core and the extents come behind this
//               0  3B 12        4  u32 which parts                16  u64 number
//               2  u16 parts   10  u16 bytes of the extents
//
// Each sector behind the heads begins with the round. What belongs there stands in the heads' lists. All that
// is in an operation has the byte order of the machine, but for the extents.

#pragma once

#include "base/byte_view.h"

#include <functional>
#include <vector>

namespace tessaro {

constexpr uint32_t kXfsLogRecord = 0xFEEDBABE; // is never the number of a round
uint64_t CountXfsLogHeads(cByteView record);

// A file or folder, as it was when the record was written.
struct sXfsLoggedInode {
    uint64_t number = 0;
    uint32_t generation = 0; // as in the inode
    uint64_t size = 0;       // blocks behind it were reserved and not written
    uint64_t extentCount = 0;
    cByteView extents = {}; // records; empty when they have not changed
    uint64_t logPosition = 0;
    cByteView volumeUuid = {};
};

// Reads records in the order of the disk. An inode that has no room in one goes on in the next.
class cXfsLogReader {
public:
    using cVisit = std::function<void(const sXfsLoggedInode &)>;

    // False when no record begins here. Tells of inodes on version 5 only; before that, one on the disk does
    // not know its own place in this order.
    bool Read(cByteView bytes, const cVisit &visit);

private:
    bool TakeOperation(cByteView head, cByteView data);

    uint32_t lastRecord_ = 0;
    uint32_t transaction_ = 0;
    std::vector<uint8_t> inode_; // as many of its parts as have come, and how many these are
    uint16_t parts_ = 0;
};

} // namespace tessaro
