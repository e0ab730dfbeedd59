// Runs in as few bytes as they need: so they stand in the store, and so a saved scan holds them.
//
//   G, G bytes     the gap since the end of the run before, in the file
//   H, and then    0x08-0x0F  H - 7 bytes: the length of a run that lies nowhere
//                  else       (H & 7) + 1 bytes: the length of a run, and (H >> 4 & 7) + 1 bytes: how far it
//                             begins behind the end of the run before, on the volume; before it with H & 0x80
//   0xFF           after the last run; 0xFE in its place where the gaps are lost data, not holes

#pragma once

#include "base/byte_view.h"
#include "fs/core/reading/extent_map.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

constexpr uint8_t kEndOfRuns = 0xFF;
constexpr uint8_t kEndOfRunsWithLostGaps = 0xFE;

std::vector<uint8_t> PackRuns(const cExtentMap &runs);

// Takes them from anything that has `uint64_t Number(int bytes)` and, for the end that comes too early,
// HasFailed. Nothing when they are damaged.
template <class Source> std::optional<cExtentMap> UnpackRuns(Source &source)
{
    cExtentMap runs;
    uint64_t fileOffset = 0;
    uint64_t volumeOffset = 0;
    while (!source.HasFailed()) {
        const uint64_t gapBytes = source.Number(1);
        if (gapBytes == kEndOfRuns || gapBytes == kEndOfRunsWithLostGaps) {
            runs.SetGaps(gapBytes == kEndOfRuns ? eGaps::Holes : eGaps::Lost);
            return runs;
        }
        if (gapBytes > 8)
            return std::nullopt;
        fileOffset += source.Number(static_cast<int>(gapBytes));

        const int head = static_cast<int>(source.Number(1));
        const bool isSparse = (head & 8) != 0;
        if (isSparse && head > 15)
            return std::nullopt;
        const uint64_t length = source.Number((head & 7) + 1);
        if (!isSparse) {
            const uint64_t distance = source.Number((head >> 4 & 7) + 1);
            volumeOffset += (head & 0x80) != 0 ? 0 - distance : distance;
        }
        if (!runs.InsertRun(fileOffset, isSparse ? kSparse : static_cast<int64_t>(volumeOffset), length))
            return std::nullopt;
        fileOffset += length;
        volumeOffset += isSparse ? 0 : length;
    }
    return std::nullopt;
}

} // namespace tessaro
