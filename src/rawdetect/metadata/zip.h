// ZIP archives, and the documents that are such archives.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

// A number for each extension whose files are ZIP archives; 0 for the others.
int ZipFamilyKind(std::u16string_view extension);

struct sZipEntry {
    uint64_t start; // of its data
    uint32_t packedSize;
    uint32_t size;
};
// The stream should end where the archive does: that is where its directory is found.
std::optional<sZipEntry> ZipFindEntry(cFileIOTarget &stream, std::string_view name);

// To the end of its comment. Nothing unless the end record was seen.
std::optional<uint64_t> ZipArchiveSize(cFileIOTarget &stream);

} // namespace tessaro
