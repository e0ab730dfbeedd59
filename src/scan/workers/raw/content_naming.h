// Reads a little of a found file to learn where it ends, what it really is, and what it was called.

#pragma once

#include "rawdetect/metadata/tiff.h"
#include "scan/workers/raw/found_file.h"

namespace tessaro::raw_scan {

// What a found file is listed as.
struct sNaming {
    uint32_t type; // 0 drops the file
    _guardchar<char16_t> extension;
    sContentName content = {};
    sPhotoNames camera = {};
    // Where in the file its own structure looks like the start of another one. Those are not listed.
    std::vector<uint64_t> innerHeaders = {};
    // Something else may lie in the place of its end, or of a part of it.
    bool isDoubtful = false;
};

// Corrects the extents of the file, and the naming, which comes with what the header said.
void NameFromContent(cFoundFile &file, sNaming &naming, const cIRawDetect &detector);

} // namespace tessaro::raw_scan
