// The update sequence ("fix-ups"): a record that must not be half written has the same number at the end of
// each of its sectors. What belongs there stands in an array near its start:
//
//   4  u16  where the array stands
//   6  u16  its entries, u16 each: the number, then what belongs at the end of sector 0, 1, ...
//
// File records and the blocks of folder indexes are such records. A sector has 512 bytes here, whatever the
// disk says.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <span>

namespace tessaro {

// Puts back what belongs at the sectors' ends. The numbers there are not compared: what a half written record
// still tells is worth having. False when the array does not lie inside the record.
bool RestoreSectorEnds(std::span<uint8_t> record);

// How much stands before the first sector that was not written together with the rest: one that was lost, or
// half of an older state. To be asked before the ends are restored. Windows has records in its memory with
// their ends in place, so in a page file or a hibernated system those count as whole.
size_t CountWholeBytes(cByteView record);

} // namespace tessaro
