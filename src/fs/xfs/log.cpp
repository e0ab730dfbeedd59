// The log of XFS is a ring of sectors. Each begins with the number of the round in which it was written; it
// stands there in place of what belongs there (log_record.h). So the end of the log is where that number
// changes. Unmounting writes a record of its own. When that is not the last one, there are changes.

#include "fs/core/reading/tolerant_read.h"
#include "fs/xfs/log_record.h"
#include "fs/xfs/vxfs.h"

namespace tessaro {
namespace {

uint32_t RoundOf(cByteView sector) { return sector.U32Be(sector.U32Be(0) == kXfsLogRecord ? 4 : 0); }

} // namespace

bool cVXFS::HasChangesInLog()
{
    constexpr uint64_t kLongestRecord = 520; // sectors
    constexpr uint8_t kUnmount = 0x20;
    const auto start = Geometry().PositionOfBlocks(superblock_.logStart, superblock_.logBlocks);
    const uint64_t count = uint64_t{superblock_.logBlocks} * Geometry().blockSize / kBlockSize;
    if (superblock_.logStart == 0 || !start || count == 0)
        return false;
    const cEndAtBadSectors hearsOfThem;
    bool isReadable = true; // zeros from the first failure on, for each can take seconds
    const auto read = [&](uint64_t sector) {
        std::array<uint8_t, kBlockSize> bytes;
        const uint64_t place = static_cast<uint64_t>(*start) + sector % count * kBlockSize;
        isReadable = isReadable && ReadMetadata(place, bytes);
        return isReadable ? bytes : std::array<uint8_t, kBlockSize>();
    };

    const uint32_t round = RoundOf(read(0));
    uint64_t end = count;
    if (RoundOf(read(count - 1)) != round) {
        for (uint64_t first = 0; end - first > 1;) {
            const uint64_t middle = first + (end - first) / 2;
            (RoundOf(read(middle)) == round ? first : end) = middle;
        }
    }
    for (uint64_t back = 1; isReadable && back <= std::min(kLongestRecord, count); ++back) {
        const uint64_t at = end + count - back;
        const auto bytes = read(at);
        const cByteView head = bytes;
        if (head.U32Be(0) != kXfsLogRecord)
            continue;
        return head.U32Be(40) != 1 || (cByteView(read(at + CountXfsLogHeads(head))).U8(9) & kUnmount) == 0;
    }
    return !isReadable;
}

} // namespace tessaro
