// Dates and times as FAT and exFAT keep them: what a clock on the wall showed, in two 16-bit numbers. What no
// calendar has gives kNoTime.
//
//   date   year - 1980 in 7 bits, month in 4, day in 5
//   time   hour in 5 bits, minute in 6, half the second in 5

#pragma once

#include <cstdint>

namespace tessaro {

struct sDosTime {
    uint16_t date = 0;
    uint16_t time = 0;
    uint8_t hundredths = 0; // up to 199, because the time knows only even seconds
};

// What Windows shows: read with the offset in force now, whatever the season of the file.
uint32_t TimeFromDos(const sDosTime &stamp);
// Of a clock whose offset from UTC is known.
uint32_t TimeFromDos(const sDosTime &stamp, int32_t offsetSeconds);
// The midnight at which a day began.
uint32_t TimeFromDosDay(uint16_t date);
// The inverse of TimeFromDos(stamp): the date in the upper half, the time in the lower one. 0 for kNoTime.
uint32_t DosFromTime(uint32_t time);

} // namespace tessaro
