// What Office and OpenDocument files say of themselves. Each reader gets the beginning of one entry of the
// archive, as it is packed.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

// The first run of text in "word/document.xml".
_guardchar<char16_t> ReadDocxFirstText(cByteView packed);
// From "docProps/core.xml", to the minute; or 0.
uint32_t ReadOoxmlModifiedTime(cByteView packed);
// The title and the date in "meta.xml", which may also be stored as it is.
sContentName ReadOdfMeta(cByteView packed);

} // namespace tessaro
