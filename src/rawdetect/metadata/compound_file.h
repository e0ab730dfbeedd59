// OLE compound files: a small file system in a file, in which Office before 2007 and many others keep their
// documents. All begin alike, so they are told apart by the names of their streams.

#pragma once

#include "rawdetect/metadata/file_length.h"

#include <string_view>

namespace tessaro {

enum class eOleKind {
    None = -1, // no compound file
    Unknown,
    Word,
    Excel,
    PowerPoint,
    Thumbnails,
    Installer,
    Hancom,
    JustSystem,
    JustSystemCompressed,
    Message,
    SolutionOptions,
};

// Where the directory is damaged or lies behind the end of the stream, by what was seen of it until then.
eOleKind ClassifyCompoundFile(cFileIOTarget &stream);
// To its last sector in use. Each stream begins a sector, so a picture or an archive in one looks like the
// next file.
sFileLength CompoundFileLength(cFileIOTarget &stream);
// Empty for None.
std::u16string_view OleKindExtension(eOleKind kind);

} // namespace tessaro
