// The built-in kinds of files: three trees, one for each eRawContent. Any thread may use them.

#pragma once

#include "rawdetect/types/detect_type.h"

namespace tessaro {

// In the order in which they claim their extensions: binary files, 8-bit text, UTF-16 text.
std::span<const cIRawDetectType> GetRawTypes();
// Null for an id that is not built in.
const cIRawDetectType *FindRawType(uint32_t id);

// What Detect on the top of that tree answers, but fast enough for every sector of a disk.
sRawMatch DetectRawType(eRawContent content, cByteView data, cChunkSearch &search);

// An Office document says in this entry what it is. No more of it is read, or inflated, than so many bytes.
constexpr std::string_view kContentTypesEntry = "[Content_Types].xml";
constexpr uint64_t kMostContentTypes = 0x10000;
// The extension of the document that has this entry, or none.
std::u16string_view ClassifyOoxmlContentTypes(cByteView deflated, uint64_t inflatedSize);

} // namespace tessaro
