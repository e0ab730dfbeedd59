// What the structure of a found file says of its length. A header inside a file looks like the next one, so
// this is what tells whether the file goes on behind it.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

struct sFileLength {
    static constexpr uint64_t kEndIsMissing = UINT64_MAX;

    uint64_t size = 0; // 0 when the structure does not tell
    // A part of the file stands here, where another part says that it does. 0 when none was checked.
    uint64_t seen = 0;
    // What should follow at that size does not: the rest of the file is lost.
    bool isBroken = false;
    friend bool operator==(const sFileLength &, const sFileLength &) = default;
};

// Of songs only where the tag ends, which may hold a cover.
sFileLength SongLength(cFileIOTarget &stream);
// With the chunks behind the first one that a film above a gigabyte has.
sFileLength AviLength(cFileIOTarget &stream);
sFileLength MatroskaLength(cFileIOTarget &stream);
sFileLength PngLength(cFileIOTarget &stream);
sFileLength GifLength(cFileIOTarget &stream);
sFileLength PhotoshopLength(cFileIOTarget &stream);
sFileLength CabinetLength(cFileIOTarget &stream);
sFileLength RarLength(cFileIOTarget &stream);
sFileLength SevenZipLength(cFileIOTarget &stream);
sFileLength SqliteLength(cFileIOTarget &stream);
sFileLength VmdkLength(cFileIOTarget &stream);
sFileLength VhdLength(cFileIOTarget &stream);
sFileLength VhdxLength(cFileIOTarget &stream);

// Nothing when the end is not in the stream. All of it is read up to there.
std::optional<uint64_t> PdfSize(cFileIOTarget &stream);
// Whether the stream, the beginning of a document, ends where the data of a picture or another part follows.
bool EndsWithPdfStreamHead(cFileIOTarget &stream);

} // namespace tessaro
