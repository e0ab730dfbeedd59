// Whether a sector is a piece of a text file. It is when it holds text up to its end, or text and then zeros,
// and when that text has a blank somewhere: tables of small numbers pass the first test, but rarely the
// second. The price is that a text is taken to end at a word of more than 512 letters.
//
// All answer how many bytes of text the sector holds; 0 when it is no text.

#pragma once

#include "base/byte_view.h"

namespace tessaro {

// Any byte but the control characters may stand in it.
size_t MeasureText(cByteView sector);
// Of a sector behind a text, whatever follows in it: up to the last end of a line, a tag or a group before
// the first control character. It errs by some bytes when old data happens to go on like that.
size_t MeasureLastText(cByteView sector);
// Little-endian UTF-16: any unit but the two that are no characters, and a byte-order mark only in front.
size_t MeasureWideText(cByteView sector);

} // namespace tessaro
