// Where films end, and what the cameras that write them say.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

// QuickTime, MP4 and their kin are rows of boxes: a size of 4 bytes, a name of 4, and, when that size is 1,
// the true one in 8.
struct sIsoBoxes {
    uint64_t size = 0;    // of the boxes that were walked
    bool isWhole = false; // the index and the data are among them, so the file ends there
    uint64_t lastBox = 0; // where it begins
    friend bool operator==(const sIsoBoxes &, const sIsoBoxes &) = default;
};
sIsoBoxes WalkIsoBoxes(cFileIOTarget &stream);

// Whether the stream, the beginning of an AVI, ends with the head of a chunk that holds a picture.
bool EndsWithAviFrameHead(cFileIOTarget &stream);

// A camcorder's transport stream: packets of 192 bytes, each with the time of its arrival and a sync byte. A
// clip ends where that time jumps.
class cTransportWalk {
public:
    // Goes on where it stood, so the stream may have grown since. False when a read failed.
    bool Walk(cFileIOTarget &stream);
    uint64_t GetValidLength() const { return length_; }

private:
    uint64_t length_ = 0;
    uint32_t stamp_ = 0;
};

// The name and the time of a REDCODE clip, from its first 4096 bytes.
sContentName ReadRedClip(cByteView head);

} // namespace tessaro
