// Marked positions in a file, "*.hplst".
//
//   0   8   "HPLST001"
//   then, up to the end of the file, for each position in ascending order:
//   0   8   the position
//   8   2   the length of its comment, at most 4095
//   10      the comment in UTF-8, each half of a surrogate pair by itself

#pragma once

#include "io/streams/file_io_target.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {

// Longer comments are cut. It does not close the file.
bool WriteMarks(cFileIOTarget &file, const cMarkedPositions &marks);

bool ReadMarksSignature(cFileIOTarget &file);
// What follows the signature, over the marks that are there. False at a damaged record; those before it stay.
bool ReadMarks(cFileIOTarget &file, cMarkedPositions &marks);

} // namespace tessaro
