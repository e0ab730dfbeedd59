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

// From record to record, for as long as each says where the next one stands.
struct sZipWalk {
    bool isWhole = false;
    bool isStreamed = false; // it ended at an entry whose size follows its data
    // The end of the archive, or else the start of the last record that was in its place.
    uint64_t end = 0;
    std::vector<uint64_t> sectorHeaders; // the local headers that begin a sector, and so look like archives
};
sZipWalk WalkZipRecords(cFileIOTarget &stream);
// Whether the stream ends with the sizes of such an entry: then the archive goes on.
bool EndsWithZipDescriptor(cFileIOTarget &stream);

// To the end of its comment. Nothing unless the end record was seen.
std::optional<uint64_t> ZipArchiveSize(cFileIOTarget &stream);

} // namespace tessaro
