// The preview of a file that is no picture: a sheet of paper with its first lines.

#pragma once

#include "base/text/text.h"
#include "gui/draw/picture.h"
#include "io/streams/file_io_target.h"

namespace tessaro {

// Of a file that is no text, 160 bytes in lines of 16.
_guardchar<char16_t> ReadTextOfPage(cFileIOTarget &stream);

cPicture BuildTextPage(std::u16string_view text);

} // namespace tessaro
