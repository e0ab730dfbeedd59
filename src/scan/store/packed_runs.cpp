#include "scan/store/packed_runs.h"

#include <bit>

namespace tessaro {
namespace {

int BytesOf(uint64_t number) { return (static_cast<int>(std::bit_width(number | 1)) + 7) / 8; }

void Append(std::vector<uint8_t> &packed, uint64_t number, int bytes)
{
    for (int i = 0; i < bytes; ++i)
        packed.push_back(static_cast<uint8_t>(number >> 8 * i));
}

} // namespace

std::vector<uint8_t> PackRuns(const cExtentMap &runs)
{
    std::vector<uint8_t> packed;
    uint64_t fileOffset = 0;
    int64_t volumeOffset = 0;
    for (const sExtent &run : runs.GetExtents()) {
        const uint64_t gap = run.fileOffset - fileOffset;
        const int gapBytes = gap == 0 ? 0 : BytesOf(gap);
        Append(packed, static_cast<uint64_t>(gapBytes), 1);
        Append(packed, gap, gapBytes);

        const int lengthBytes = BytesOf(run.length);
        if (run.IsSparse()) {
            Append(packed, static_cast<uint64_t>(7 + lengthBytes), 1);
            Append(packed, run.length, lengthBytes);
        } else {
            const bool isBefore = run.volumeOffset < volumeOffset;
            const auto distance = static_cast<uint64_t>(isBefore ? volumeOffset - run.volumeOffset
                                                                 : run.volumeOffset - volumeOffset);
            const int distanceBytes = BytesOf(distance);
            const int head = (distanceBytes - 1) << 4 | (lengthBytes - 1) | (isBefore ? 0x80 : 0);
            Append(packed, static_cast<uint64_t>(head), 1);
            Append(packed, run.length, lengthBytes);
            Append(packed, distance, distanceBytes);
            volumeOffset = run.volumeOffset + static_cast<int64_t>(run.length);
        }
        fileOffset = run.End();
    }
    packed.push_back(runs.GetGaps() == eGaps::Holes ? kEndOfRuns : kEndOfRunsWithLostGaps);
    return packed;
}

} // namespace tessaro
