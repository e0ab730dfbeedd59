// TIFF, which is also the form of a JPEG's EXIF block and of most cameras' raw photos.
//
//   header      0  2  "II" or "MM": the byte order     directory   2        count
//               2  2  42                                           12 each  tag u16, type u16, count u32,
//               4  4  first directory                                       the values if they fit in
//                                                                           4 bytes, else where they stand
//                                                                  4        next directory

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

struct sTiffEntry {
    static constexpr size_t kSize = 12;
    static constexpr uint16_t kAscii = 2, kShort = 3, kLong = 4;
    static constexpr uint16_t kExifDirectory = 34665, kMakerNote = 37500;

    explicit sTiffEntry(cOrderedView bytes)
        : tag(bytes.U16(0)), type(bytes.U16(2)), count(bytes.U32(4)), value(bytes.U32(8))
    {
    }
    bool HasKnownType() const { return type <= 13 || type == 16 || type == 17; }

    uint16_t tag;
    uint16_t type;
    uint32_t count;
    uint32_t value;
};

// As the camera wrote them.
struct sPhotoNames {
    _guardchar<char> make;
    _guardchar<char> model;
    _guardchar<char> date;
};

enum class eRawKind { Tiff = 1, Orf, Dng, Cr2, Kdc, Nef, Pef, Srw, Arw, Iiq, Hasselblad, Mos, Mef };

struct sTiffInfo {
    eRawKind kind = eRawKind::Tiff;
    uint64_t end = 0; // of all that the directories point to; it may lie behind the stream's
    sPhotoNames names;
    // Where the last page has a header of its own, or would have it if the stream went on.
    std::optional<uint64_t> appendedPage;
};

std::optional<sTiffInfo> ReadTiffInfo(cFileIOTarget &stream);
std::u16string_view RawKindExtension(eRawKind kind);

} // namespace tessaro
