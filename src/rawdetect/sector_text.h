// Whether a sector is a piece of a text file. It is when it holds text up to its end, or text and then zeros,
// and when that text has a blank somewhere: tables of small numbers pass the first test, but rarely the
// second.
//
// All answer how many bytes of text the sector holds; 0 when it is no text.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// Any byte but the control characters may stand in it.
size_t MeasureText(cByteView sector);
// The same for its further sectors. They may lack blanks, for a picture inside a web page is a word of many
// sectors. But they need two different characters, for erased flash memory is full of FF.
size_t MeasureNextText(cByteView sector);
// Of a sector behind a text, whatever follows in it: up to the last end of a line, a tag or a group before
// the first control character. It errs by some bytes when old data happens to go on like that.
size_t MeasureLastText(cByteView sector);
// Little-endian UTF-16: any unit but the two that are no characters, and a byte-order mark only in front.
// Nearly all data could be such a text, so every sector of it needs a blank.
size_t MeasureWideText(cByteView sector);

} // namespace tessaro
