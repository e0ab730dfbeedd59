// A JPEG is a row of markers, FF and a code. Most are followed by a segment that begins with its length, in
// two bytes. Behind the segment of a scan comes the coded picture, in which no other marker can occur; a
// progressive picture has many scans.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

enum class eJpegWalk { NoJpeg, Broken, EndsEarly, ScanFound };

struct sJpegSegments {
    eJpegWalk result = eJpegWalk::NoJpeg;
    uint64_t scanStart = 0;
    // The TIFF inside the EXIF segment; of no bytes when there is none.
    uint64_t exifStart = 0;
    uint64_t exifLength = 0;
};

// Up to the first scan.
sJpegSegments ReadJpegSegments(cFileIOTarget &stream);
// Reads all the scans from there on. Nothing when the stream ends within one.
std::optional<uint64_t> FindJpegEnd(cFileIOTarget &stream, uint64_t scanStart);

} // namespace tessaro
