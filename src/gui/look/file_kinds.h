// What kind of file a name promises.

#pragma once

#include "base/text/text.h"

namespace tessaro {

enum class eFileKind { Folder, File, Archive, Audio, Document, Executable, Image, Video, DiskImage };

// File for a name without an extension, or with an unknown one. Never Folder.
eFileKind GetFileKindByExtension(std::u16string_view name);

} // namespace tessaro
